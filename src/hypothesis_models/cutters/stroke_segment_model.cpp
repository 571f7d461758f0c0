/*
 * Joins neighbouring pieces of ink into segments that are narrow in x. After some pieces are
 * dropped, fillCell finds the cheapest grouping up to each kept piece, and a walk back from the
 * last cell marks where the groups start, while refineSegment may split them again. Cells, flags
 * and marks count kept pieces only, so listGroupStarts gets the same filter along with the marks.
 */
#include "hypothesis_models/cutters/stroke_segment_model.h"

#include "engines/grouping/group_starts.h"
#include "engines/grouping/softened_edge.h"

namespace tavorine {

static constexpr f32 Largest = std::numeric_limits<f32>::max();

constinit const StrokeSegmentModel::Methods StrokeSegmentModel::table = {
    .object = objectMethods<StrokeSegmentModel>(),
    .segmentPieces = slot<&StrokeSegmentModel::segmentPieces>,
    .getSegmentCount = slot<&StrokeSegmentModel::getSegmentCount>,
    .getSegmentBoundary = slot<&StrokeSegmentModel::getSegmentBoundary>,
};
constinit const InterfaceEntry StrokeSegmentModel::interfaces[] = {
    {Persistable::interfaceId, &persistable<StrokeSegmentModel>}, {}};

bool StrokeSegmentModel::segmentPieces(Context& ctx, const WideSequenceList& pieces, f32 lineHeight,
                                       std::span<const u8> cutFlags, std::span<const f32> values) {
  cutFlags_.clear();
  pieceValues_.clear();
  segmentBoundaries_.clear();
  clearWideSequenceList(keptPieces_);
  shapeSet_.resetShapeDescriptorSet();
  // Flags belong to the borders of pieces, so 4 pieces need 5 of them.
  if (cutFlags.size() <= pieces.count() || (!values.empty() && values.size() < pieces.count())) {
    return ctx.fail(ErrorInvalidArgument, &pieces);
  }
  if (!shapeSet_.addWideSequencesToShapeSet(ctx, pieces) || !shapeSet_.computeShapeDescriptors(ctx)) return false;

  const auto isKept = [&](u32 piece) {
    // Only a piece with flags on both sides can go, so the border that its kept neighbours then
    // share is flagged too.
    return shapeSet_.shapeDescriptor(piece) == 0 || !cutFlags[piece] || !cutFlags[piece + 1];
  };
  for (u32 piece = 0; piece < pieces.count(); piece++) {
    if (!isKept(piece)) continue;
    if (!cutFlags_.append(ctx, cutFlags[piece]) || (!values.empty() && !pieceValues_.append(ctx, values[piece])) ||
        !insertWideSequence(ctx, keptPieces_, keptPieces_.count(), pieces.sequence(piece))) {
      return false;
    }
  }
  const u32 keptCount = keptPieces_.count();
  if (!cutFlags_.append(ctx, cutFlags[pieces.count()]) || !pieceCells_.assign(ctx, keptCount, {Largest, 0}) ||
      !segmentStartMarks_.assign(ctx, keptCount, 0)) {
    return false;
  }

  for (u32 piece = 0; piece < keptCount; piece++) fillCell(ctx, piece);
  if (keptCount > 0 && pieceCells_.last().cost < Largest) {
    // With 5 kept pieces and a span of 1 in the last cell, the last group is pieces 3 and 4, and
    // the walk goes on at cell 2.
    for (u32 end = keptCount; end > 0;) {
      const u32 first = end - 1 - pieceCells_[end - 1].span;
      segmentStartMarks_[first] = 1;
      refineSegment(ctx, first, end, lineHeight);
      end = first;
    }
  }
  return listGroupStarts(ctx, pieces.count(), segmentStartMarks_, isKept, segmentBoundaries_);
}

std::span<const Point<f32>> StrokeSegmentModel::keptPoints(u32 first, u32 end) const {
  return {wideSequenceBegin(keptPieces_, first), wideSequenceEnd(keptPieces_, end - 1)};
}

// Lets the group that ends at this piece grow backwards, adding to running sums. Its cost is the
// standard deviation in x to the power of spreadExponent: points at x = 0 and 4 give a variance of
// (2 * 16 - 16) / 4 = 4, and so 2 to that power. On equal costs the shorter group stays.
void StrokeSegmentModel::fillCell(Context& ctx, u32 piece) {
  f64 count = 0, sum = 0, squares = 0;
  for (u32 span = 0; span < parameters_.maxGroupPieces && span <= piece; span++) {
    const u32 first = piece - span;
    for (const Point<f32> point : keptPieces_.sequence(first)) {
      count++;
      sum += f64(point.x);
      squares += f64(point.x) * f64(point.x);
    }
    const bool hasValues = !pieceValues_.empty();
    // With values, a group of several pieces needs a flag at both ends; a single piece does not.
    // The sums must be updated before this, as wider groups build on them.
    if (hasValues && span > 0 && !(cutFlags_[first] && cutFlags_[piece + 1])) continue;
    // Rounding can leave the variance of an upright line just below 0.
    const f64 variance = std::max(0.0, (count * squares - sum * sum) / (count * count));
    f32 cost = f32(ctx.maths->hostPow(variance, f64(parameters_.spreadExponent) * 0.5));
    if (hasValues && span == 0) cost *= pieceValues_[piece];
    if (first > 0) cost += pieceCells_[first - 1].cost;
    if (cost < pieceCells_[piece].cost) pieceCells_[piece] = {cost, u8(span)};
  }
}

/// Splits at every gap, and once where the halves overlap least if that is little enough.
void StrokeSegmentModel::refineSegment(Context& ctx, u32 first, u32 end, f32 lineHeight) {
  f32 leastOverlap = Largest;
  u32 leastAt = 0;
  for (u32 split = first + 1; split < end; split++) {
    if (!cutFlags_[split]) continue;
    const std::span<const Point<f32>> head = keptPoints(first, split);
    const Box tailBox = boundsOfPointsF32(keptPoints(split, end));
    const f32 headEdge = softenedEdge(ctx, head, boundsOfPointsF32(head), tailBox, true);
    if (tailBox.minX > headEdge) {
      segmentStartMarks_[split] = 1;
    } else if (headEdge - tailBox.minX < leastOverlap) {
      leastOverlap = headEdge - tailBox.minX;
      leastAt = split;
    }
  }
  if (leastOverlap == Largest) return;
  f32 ratio = parameters_.overlapRatioAtOne;
  // The value of the piece before the split blends the two ratios: with 0.1 at one, 0.3 at zero
  // and a value of 0.25, the ratio is 0.1 + 0.2 * 0.75 = 0.25, so at a line height of 40 an
  // overlap below 10 splits.
  if (!pieceValues_.empty()) ratio += (parameters_.overlapRatioAtZero - ratio) * (1 - pieceValues_[leastAt - 1]);
  if (leastOverlap < lineHeight * ratio) segmentStartMarks_[leastAt] = 1;
}

}  // namespace tavorine
