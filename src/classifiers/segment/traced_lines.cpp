#include "classifiers/segment/traced_lines.h"

namespace tavorine {

void TracedLines::clear() {
  lines_.clear();
  trace_.clear();
}

bool TracedLines::rebuild(Context& ctx, const Source& source, Changes& changes) {
  u32 restartStroke = findRestartStroke(source.openPositions);
  lines_.swap(previousLines_);
  std::swap(trace_, previousTrace_);
  clear();
  if (!lines_.reserve(ctx, source.breaks.size() + 1) ||
      !reserveWideSequenceList(ctx, trace_.strokes, previousTrace_.strokes.points.capacity(), source.ink.count())) {
    return false;
  }

  bool reuses = true;
  for (u32 index = 0; index <= source.breaks.size(); index++) {
    lines_.appendReserved({.firstStroke = index == 0 ? 0 : source.breaks[index - 1],
                           .endStroke = index < source.breaks.size() ? source.breaks[index] : source.ink.count()});
    LineRecord& line = lines_.last();
    const bool isOpen = line.endStroke > restartStroke;
    if (isOpen && line.firstStroke <= restartStroke && index > 0) {
      // A line that has parted from the one before was traced in a frame that was never its own.
      const u32 match = matchOf(line.firstStroke);
      reuses = match == previousLines_.count() || line.firstStroke <= previousLines_[match].firstStroke;
      if (!reuses) restartStroke = line.firstStroke;
    }

    LineRecord* previous = reuses ? counterpartOf(line) : nullptr;
    if (previous && previous->firstStroke == line.firstStroke && previous->endStroke == line.endStroke) {
      line.frame = previous->frame;
      line.items = std::move(previous->items);
      line.items.firstNewStroke = line.endStroke;
      for (u32 stroke = line.firstStroke; stroke < line.endStroke; stroke++) {
        if (!keepStroke(ctx, stroke, line.frame)) return false;
      }
      describePositions(index);
      continue;
    }
    if (isOpen) changes.firstRetraced = std::min(changes.firstRetraced, i32(trace_.positions.count()));
    if (!renewLine(ctx, source, line, previous, restartStroke)) return false;
  }
  const TracePosition end = {
      .line = lines_.count(), .point = trace_.strokes.points.count(), .stroke = coveredStrokes()};
  if (!trace_.positions.append(ctx, end)) return false;
  changes.firstReplaced = compareWithPrevious();
  return true;
}

/// The first stroke that has only open positions. Where there is none, all ink is open.
u32 TracedLines::findRestartStroke(i32 openPositions) const {
  const i32 count = trace_.positionCount();
  for (i32 position = std::max(count - openPositions, 0); position < count; position++) {
    if (trace_[position].has(TracePosition::StrokeStart)) return trace_[position].stroke;
  }
  return 0;
}

// ---- old lines and new ones ----

/// The previous line whose start is nearest to a stroke; their end counts as one more.
u32 TracedLines::matchOf(u32 stroke) const {
  const LineRecord* line = std::ranges::upper_bound(previousLines_, stroke, {}, &LineRecord::endStroke);
  const bool isNearerToNext = line != previousLines_.end() && line->endStroke - stroke < stroke - line->firstStroke;
  return u32(line - previousLines_.begin()) + isNearerToNext;
}

/// The previous line that both ends of a line point to, if there is one.
LineRecord* TracedLines::counterpartOf(const LineRecord& line) {
  const u32 match = matchOf(line.firstStroke);
  return matchOf(line.endStroke) == match + 1 ? &previousLines_[match] : nullptr;
}

bool TracedLines::renewLine(Context& ctx, const Source& source, LineRecord& line, LineRecord* previous,
                            u32 restartStroke) {
  const u32 first = line.firstStroke, end = line.endStroke;
  if (!findLineFrame(ctx, source.ink, first, end, source.guide, source.normalizer, line.frame)) return false;
  if (previous && (source.guide.mode != RuledGuide::None || !line.frame.isNear(previous->frame))) previous = nullptr;
  if (previous) line.frame = previous->frame;

  const auto isKept = [&](u32 stroke) {
    return stroke < restartStroke || (previous && stroke >= previous->firstStroke && stroke < previous->endStroke);
  };
  for (u32 stroke = first; stroke < end; stroke = coveredStrokes()) {
    u32 newEnd = stroke;
    while (newEnd < end && !isKept(newEnd)) newEnd++;
    const bool isAdded = newEnd == stroke ? keepStroke(ctx, stroke, line.frame)
                                          : tracer_.trace(ctx, source.ink, stroke, newEnd, line.frame, trace_);
    if (!isAdded) return false;
  }
  describePositions(lines_.count() - 1);

  const bool inheritsItems = previous && previous->firstStroke == first;
  if (inheritsItems) line.items = std::move(previous->items);
  return source.gaps.findItems(ctx, trace_, first, inheritsItems ? previous->endStroke : first, end, line.items);
}

// ---- positions ----

/// Copies points and positions from the previous trace.
bool TracedLines::keepStroke(Context& ctx, u32 stroke, const LineFrame& frame) {
  const u32 firstPoint = trace_.strokes.points.count(), oldFirstPoint = previousTrace_.strokes.startOf(stroke);
  if (!trace_.strokes.points.appendAll(ctx, previousTrace_.strokes.sequence(stroke)) ||
      !trace_.strokes.ends.append(ctx, trace_.strokes.points.count())) {
    return false;
  }
  const TracePosition* old = &previousTrace_.positions[previousTrace_.firstPositionOf(stroke)];
  if (const LineFrame& oldFrame = previousLines_[old->line].frame; oldFrame != frame) {
    for (Point<f32>& point : trace_.strokes.sequence(stroke)) point = frame.fromInk(oldFrame.toInk(point));
  }
  for (; old->stroke == stroke; old++) {
    if (!trace_.positions.append(ctx, *old)) return false;
    trace_.positions.last().point = old->point - oldFirstPoint + firstPoint;
  }
  return true;
}

/// For the line that the trace ends with.
void TracedLines::describePositions(u32 line) {
  const u32 first = trace_.firstPositionOf(lines_[line].firstStroke), end = trace_.positions.count();
  const auto& points = trace_.strokes.points;
  for (u32 index = first; index < end; index++) {
    TracePosition& position = trace_.positions[index];
    const u32 endPoint = index + 1 < end ? trace_.positions[index + 1].point : points.count();
    position.line = line;
    position.flags = u8((position.flags & ~TracePosition::LineStart) | (index == first ? TracePosition::LineStart : 0));
    position.box = boundsOfPointsF32(points.all().subspan(position.point, endPoint - position.point));
    position.reach =
        index == first ? position.box.maxX : std::max(position.box.maxX, trace_.positions[index - 1].reach);
  }
}

/// Scores are kept by the number of their position. So they count no more where a position has moved to another number,
/// or has other neighbours on its line. Gives the first position that is another place.
i32 TracedLines::compareWithPrevious() {
  const i32 common = std::min(trace_.positionCount(), previousTrace_.positionCount());
  const auto isSamePlace = [&](i32 position) {
    const TracePosition &now = trace_[position], &before = previousTrace_[position];
    return now.stroke == before.stroke && now.inkPoint == before.inkPoint &&
           !((now.flags ^ before.flags) & TracePosition::KindBits);
  };
  i32 samePlaces = 0, sameLines = 0;
  while (samePlaces < common && isSamePlace(samePlaces)) samePlaces++;
  const auto startsLine = [&](const InkTrace& trace) { return trace[sameLines].has(TracePosition::LineStart); };
  while (sameLines < samePlaces && startsLine(trace_) == startsLine(previousTrace_)) sameLines++;
  for (TracePosition& position : trace_.positions.all().subspan(u32(sameLines))) {
    position.flags &= u8(~TracePosition::Finished);
  }
  return samePlaces;
}

}  // namespace tavorine
