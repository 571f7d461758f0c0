/*
 * Builds new ink beside the source and bounds how far it may outgrow the input. `beginStroke`
 * opens a stroke, which `add` then fills from room that `makeRoom` reserves in blocks. The
 * allowance is set at construction and shrinks with each block, so a rewrite with a step near 0
 * ends in an error.
 */
#include "ink/processor/ink_writer.h"

namespace tavorine {

namespace {

// Far more than any writing needs. Only a step or a line height near 0 asks for more.
constexpr u64 AllowanceForAnyInk = 1 << 18, AllowanceForEachPoint = 64;
constexpr u64 LeastRoom = 256;

}  // namespace

InkWriter::InkWriter(Context& ctx, const WideSequenceList& from, u32 givenPoints, WideSequenceList& ink,
                     Array<u32>& pointMap)
    : source(from),
      ctx_(ctx),
      ink_(ink),
      pointMap_(pointMap),
      allowance_(AllowanceForAnyInk + AllowanceForEachPoint * givenPoints) {}

bool InkWriter::beginStroke() {
  return reserveMoreInk(ctx_, ink_, 0, 1) && openWideSequence(ctx_, ink_);
}

bool InkWriter::copyStroke(u32 stroke) {
  if (!beginStroke()) return false;
  for (u32 point = source.startOf(stroke); point < source.ends[stroke]; point++) {
    if (!add(source.points[point], point)) return false;
  }
  return true;
}

// `add` appends without a check, so ink and map must both have the room before `room_` is raised.
// With 1000 source points a block is 1256 points, or whatever is left of the allowance.
bool InkWriter::makeRoom() {
  if (allowance_ == 0) return ctx_.fail(ErrorCapacityExhausted, ink_.points.count());
  const u64 more = std::min(allowance_, LeastRoom + source.points.count());
  if (!reserveMoreInk(ctx_, ink_, more, 0) || !pointMap_.reserve(ctx_, pointMap_.count() + more)) return false;
  allowance_ -= more;
  room_ = more;
  return true;
}

bool findLinesOfStrokes(Context& ctx, const ProcessedInk& record, Array<i32>& lines) {
  if (!lines.assign(ctx, record.strokeCount(), -1)) return false;
  for (const InkSegment& segment : record.segments) {
    // Segments that are not stroke groups have an empty range here, so their strokes stay at -1.
    for (u32 stroke = segment.firstStroke; stroke < endStrokeOf(segment); stroke++) lines[stroke] = segment.lineIndex;
  }
  return true;
}

}  // namespace tavorine
