// What decoders ask: labels and their costs on a segment, and the cost of going from one segment to the next, which
// depends on the gap between them alone.
#include "classifiers/common/common_answers.h"
#include "classifiers/common/step_costs.h"
#include "classifiers/segment/classifier.h"

namespace tavorine {

// ---- positions ----

i32 SegmentClassifier::getSpanCount(Context&, i32 position) {
  // While nothing is scored the pipeline's span is the limit, afterwards that of the score table.
  // No segment can begin before position 0, so with a limit of 8 position 2 has three spans: 0, 1
  // and 2. A negative position gets the bare limit.
  const i32 limit = scores_.positionCount() == 0 && pipeline ? pipeline->segmentSpan : scores_.layout().spanCount;
  return position >= 0 && position < limit ? position + 1 : limit;
}

// The cast turns a negative position into a huge one, so a single comparison catches both ends.
// The -1 for a position outside also ends the backward walk in enclosingCost.
i32 SegmentClassifier::lineOf(i32 position) const {
  return u32(position) < trace().positions.count() ? i32(trace()[position].line) : -1;
}

/// A search that prunes begins no word within a stroke.
bool SegmentClassifier::checkPosition(Context&, i32 position) {
  if ((flags_ & NoClassPreselection) || !pipeline || !prunes()) return true;
  // The line is asked first because it guards the index into the trace.
  return lineOf(position) >= 0 && trace()[position].has(TracePosition::StrokeStart);
}

// ---- segments ----

const SegmentClassifier::Segment* SegmentClassifier::segmentAt(i32 position, i32 span) const {
  // Spans are bounded per position, so the position must be tested before spanCountAt is asked.
  // Callers treat null as a refusal or as probability 0.
  const bool isThere =
      position >= 0 && position < scores_.positionCount() && span >= 0 && span < scores_.spanCountAt(position);
  return isThere ? &segments_.at(position, span) : nullptr;
}

bool SegmentClassifier::checkSegmentLabel(Context&, PathStep* step) {
  return chargeStep(*step, selectedCost(step->label));
}

bool SegmentClassifier::checkSegmentLabelSecondary(Context&, PathStep* step) {
  const Segment* segment = segmentAt(step->position, step->hypothesis);
  if (!segment) return refuseStep(*step);
  // The fallback has the form of the costs from writeCosts, the prior once and then a share for
  // each stroke, with CostFloor in place of the label's own. Three strokes with a prior of 0.5
  // give half a CostUnit plus three floors. The 64 bits keep product and sum from overflowing.
  const i64 fallback = roundTo<Cost>(CostUnit * f64(segment->prior)) + i64(segment->strokeCount) * CostFloor;
  return chargeStep(*step, std::min<i64>(selectedCost(step->label), fallback));
}

// Undoes writeCosts: takes off the prior, divides by the strokes and returns from the logarithm to
// a score, which the normaliser makes a share of all scores. A cost of 5 units with prior 1 and
// two strokes gives (5 - 1) / 2 = 2, so exp(-2), about 0.135, before normalising.
f32 SegmentClassifier::getLabelProbability(Context& ctx, i32 position, i32 span, Label label) {
  const Cost cost = scores_.cost(position, span, scoredLabel(label));
  if (cost >= CostImpossible) return 0;
  const Segment& segment = segments_.at(position, span);
  const f64 perStroke = (f64(cost) / CostUnit - f64(segment.prior)) / segment.strokeCount;
  return f32(ctx.maths->hostExp(-perStroke)) * segment.normaliser;
}

f32 SegmentClassifier::getSegmentProbability(Context&, i32 position, i32 span) {
  const Segment* segment = segmentAt(position, span);
  return segment ? segment->bestConfidence : 0;
}

// ---- from segment to segment ----

/// Within a line.
bool SegmentClassifier::mayBreakBefore(Context& ctx, const PathStep& step) {
  // Only the two kinds of space are tested, at the segment's first position, which is its last one
  // less the span.
  const bool isSpace = step.kind == StepKind::Space || step.kind == StepKind::NoBreakSpace;
  return !isSpace || checkPosition(ctx, step.position - step.hypothesis);
}

bool SegmentClassifier::checkBoundary(Context& ctx, PathStep* step) {
  const Segment* segment = segmentAt(step->position, step->hypothesis);
  if (!segment) return refuseStep(*step);
  // The gap costs hold within a line only, so a change of line is settled before they are read:
  // the kinds up to NoBreakSpace are free there, except Join, which is impossible like the rest.
  if (lineOf(step->previousPosition) != lineOf(step->position)) {
    const bool parts = step->kind != StepKind::Join && step->kind <= StepKind::NoBreakSpace;
    return chargeStep(*step, parts ? 0 : CostImpossible);
  }
  if (!mayBreakBefore(ctx, *step)) return refuseStep(*step);
  const SegmentGapCosts& gap = segment->gapBefore;
  // Loose ink is decided by the column before the kind of step is looked at, so it has the same
  // cost for Join as for a break.
  if (step->column == u32(LabelCategory::Gap)) return chargeStep(*step, gap.beforeLooseInk);
  return chargeStep(*step, step->kind == StepKind::Join ? gap.withinWord : gap.atBreak);
}

bool SegmentClassifier::addBoundaryCost(Context& ctx, PathStep* step) {
  if (step->kind == StepKind::Join) return checkBoundary(ctx, step);
  const Segment* segment = segmentAt(step->position, step->hypothesis);
  if (!segment) return refuseStep(*step);
  if (lineOf(step->previousPosition) != lineOf(step->position)) return chargeStep(*step, 0);
  // A line break without a change of line is only accepted where the segment's first position is
  // marked as the start of a line.
  const bool startsLine = trace()[step->position - step->hypothesis].has(TracePosition::LineStart);
  if ((step->kind == StepKind::LineBreak && !startsLine) || !mayBreakBefore(ctx, *step) || !hasWordCategories(*step)) {
    return refuseStep(*step);
  }
  // Row and column choose the cost, so hasWordCategories must have accepted them before this
  // point.
  return chargeStep(*step, segment->gapBefore.betweenWordsOf(step->row, step->column));
}

bool SegmentClassifier::addContextCost(Context&, PathStep* step) {
  const bool isEnclosing = step->label != LabelNone && step->label == labels_[SpecialLabel::Enclosing];
  return chargeStep(*step, isEnclosing ? enclosingCost(*step) : 0);
}

/// The symbol must lie close around the text, and hold nothing that was written earlier on its line. The step names the
/// first enclosed position by its key.
i64 SegmentClassifier::enclosingCost(const PathStep& step) const {
  if (!segmentAt(step.position, step.hypothesis)) return CostImpossible;
  // The key carries the position above its lowest bit, so 12 and 13 both mean position 6. The
  // clamp keeps the start within the trace up to the symbol's last position.
  const i32 symbolStart = step.position - step.hypothesis,
            start = std::clamp(step.previousPosition >> 1, 0, step.position);
  // The text runs up to the position before the symbol. If that lies before the start, the box is
  // that of the start alone.
  const Box inner = trace().boxOf(start, std::max(start, symbolStart - 1));
  const Box outer = trace().boxOf(symbolStart, step.position);
  // The least overlap of the two boxes over the four directions. With x from 0 to 100 outside and
  // 90 to 150 inside, and more overlap in y, the depth is 10. Below zero the boxes are apart.
  const auto depthIn = [&](const Box& box) {
    return std::min({outer.maxX - box.minX, box.maxX - outer.minX, outer.maxY - box.minY, box.maxY - outer.minY});
  };
  if (depthIn(inner) < 0) return CostImpossible;

  // What sticks out costs much, room inside little.
  constexpr f32 Height = LineFrame::BodyHeight, RoomDivisor = 15;
  // A side that sticks out by 50 costs 50 / 100 = 0.5, while 150 of room costs only 150 / 1500 =
  // 0.1.
  const auto side = [](f32 outside) { return outside > 0 ? outside / Height : -outside / (RoomDivisor * Height); };
  const f32 misfit = side(outer.minX - inner.minX) + side(inner.maxX - outer.maxX) + side(outer.minY - inner.minY) +
                     side(inner.maxY - outer.maxY);
  f32 deepest = 0;
  // Walks back to the beginning of the line; before position 0 lineOf gives -1, which ends the
  // loop. As the depth starts at 0, ink clear of the symbol adds nothing.
  for (i32 earlier = start - 1; lineOf(earlier) == lineOf(start); earlier--) {
    deepest = std::max(deepest, depthIn(trace()[earlier].box) / Height);
  }
  return i64(toCost(f64(misfit) / 2)) + toCost(f64(deepest) / 2);
}

// ---- for results ----

SourcePosition SegmentClassifier::placeOf(i32 position) const {
  const TracePosition& place = trace()[position];
  return {0, clampTo<u16>(place.stroke), clampTo<u16>(place.inkPoint)};
}

SourcePosition SegmentClassifier::pointBefore(i32 position) const {
  const TracePosition& place = trace()[position];
  // The first point of a stroke is preceded by the last point of the stroke before. At the very
  // first point the -1 is clamped to 0, so the answer is that point itself. The subtraction is
  // done in 64 bits so that it can go below zero.
  if (place.inkPoint > 0 || place.stroke == 0)
    return {0, clampTo<u16>(place.stroke), clampTo<u16>(i64(place.inkPoint) - 1)};
  return {0, clampTo<u16>(place.stroke - 1), clampTo<u16>(i64(ink_.sequence(place.stroke - 1).size()) - 1)};
}

/// Keys in falling order ask for what lies between two segments.
void SegmentClassifier::getInputRange(Context&, i32 firstKey, i32 lastKey, u8, CallerItemBuffer* out) {
  // The count is the room on entry and the number of items on return, so the room must be read
  // before the count is overwritten. A caller without room still learns that one item is needed.
  const bool hasRoom = out->items && out->count > 0;
  out->count = 1;
  if (!hasRoom) return;
  ResultItem& range = out->items[0];
  if (trace().positions.empty()) {
    range = {};
    return;
  }
  // The upper bound is the position count itself, so that the place after the last position can be
  // asked for.
  const auto onTrace = [this](i32 position) { return std::clamp(position, 0, trace().positionCount()); };
  const i32 first = onTrace(firstKey >> 1), next = onTrace((lastKey >> 1) + 1);
  // Keys 4 and 9 cover positions 2 to 4: from the place of 2 to the point before 5. If both places
  // are the same point, the point before would lie ahead of the start, so that point is given
  // twice.
  if (firstKey <= lastKey) {
    const bool isOnePoint =
        trace()[first].stroke == trace()[next].stroke && trace()[first].inkPoint == trace()[next].inkPoint;
    range = {placeOf(first), isOnePoint ? placeOf(first) : pointBefore(next)};
  } else if (lastKey >> 1 == firstKey >> 1) {
    // Falling keys of one position, such as 7 and 6, ask for the spot after it: the place of
    // position 4, as both ends.
    range = {placeOf(next), placeOf(next)};
  } else {
    // Otherwise the range is the gap before the first key's position. A negative last key means
    // that nothing precedes it, so both ends are the same place.
    range = {lastKey < 0 ? placeOf(first) : pointBefore(first), placeOf(first)};
  }
}

i32 SegmentClassifier::writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16, Label,
                                          i32 position, u16, Label, MarkerKind kind) {
  // Position 0 is left out because its predecessor has no line, which would otherwise count as a
  // change of line.
  const bool isNewLine = position >= 1 && lineOf(previousPosition) != lineOf(position);
  if (isNewLine && writesLineBreaks()) return prependLabel(labels, end, LabelLineBreak);
  // Kinds beyond WordBreak have no marker label and write 0.
  return prependLabel(labels, end, u32(kind) <= u32(MarkerKind::WordBreak) ? labelOfMarker(kind) : Label(0));
}

// ---- table ----

constinit const CharacterRecognizer::Methods SegmentClassifier::table = [] {
  using Self = SegmentClassifier;
  // The common methods come first, since the assignments below replace single entries of them.
  Methods methods = classifierMethods<Self>();
  methods.classifyStrokeRange = slot<&Self::classifyStrokeRange>;
  methods.segmentHook = [](Context&, CharacterRecognizer*, u32) { return 0u; };
  methods.positionGroupAt = slot<&Self::positionGroupAt>;
  methods.checkPosition = slot<&Self::checkPosition>;
  methods.checkSegmentLabelSecondary = slot<&Self::checkSegmentLabelSecondary>;
  methods.hasRecognizerParameters = [](Context&, CharacterRecognizer*) { return 1u; };
  methods.parameterHook = methods.parameterHookSecondary = [](Context&, CharacterRecognizer*, u32) { return 1; };
  methods.getResourceParameter = slot<&Self::getResourceParameter>;
  methods.getRecognizerParameter = slot<&Self::getRecognizerParameter>;
  return methods;
}();

}  // namespace tavorine
