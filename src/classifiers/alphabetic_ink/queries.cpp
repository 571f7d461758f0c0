// What decoders ask: labels and their costs on a segment, and the cost of going from one segment to the next. Costs
// between segments compare places and sizes, measured by the height that the line must have if the labels are right.
#include <cmath>

#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/alphabetic_ink/line_heights.h"
#include "classifiers/common_answers.h"
#include "classifiers/ink_interfaces.h"
#include "classifiers/step_costs.h"

namespace tavorine {

namespace {

constexpr i32 LineHeight = 8192;

/// The least gap between two words, by the categories of the label before and after it.
constexpr i32 wordGaps[6][6] = {
    {12288, 12288, 1638, 4096, 1638, 12288}, {1638, 1638, 1638, 4096, 1638, 1638},
    {12288, 12288, 1638, 4096, 1638, 12288}, {4096, 4096, 4096, 4096, 4096, 4096},
    {12288, 12288, 1638, 4096, 1638, 12288}, {-1638, -1638, -1638, -1638, -1638, -1638},
};
constexpr i32 WidestLetterGap = LineHeight * 3 / 2, DeepestOverlap = -LineHeight / 4, NextLine = 2 * LineHeight;

}  // namespace

// ---- segments ----

/// Null for a segment that was given up.
const AlphabeticInkClassifier::Segment* AlphabeticInkClassifier::readSegment(i32 position, i32 span) const {
  if (position < 0 || position >= positionCount_ || span < 0 || span >= spanCountAt(position)) return nullptr;
  const Segment& segment = segmentAt(position, span);
  return segment.isSkipped ? nullptr : &segment;
}

/// Costs of older positions have made way for newer ones.
bool AlphabeticInkClassifier::holdsCosts(i32 position, i32 span) const {
  return readSegment(position, span) && (layout_.ringSize == 0 || position >= positionCount_ - layout_.ringSize);
}

/// `LabelNone` for what no segment can be.
Label AlphabeticInkClassifier::labelOnInk(Label label) const {
  if (label < layout_.labelCount) return label;
  return label == layout_.labelCount + 1   ? special_[Apostrophe]
         : label == layout_.labelCount + 2 ? special_[Quote]
                                           : LabelNone;
}

i32 AlphabeticInkClassifier::getSpanCount(Context&, i32 position) {
  if (position >= 0) return spanCountAt(position);
  return positionCount_ == 0 && pipeline ? pipeline->segmentSpan : layout_.spanCount;
}

bool AlphabeticInkClassifier::selectSegment(Context&, i32 position, i32 span, u8, LinguisticGraph*) {
  selected_ = holdsCosts(position, span) ? costIndex(position, span) : NothingSelected;
  return true;
}

bool AlphabeticInkClassifier::isQueryLabelEnabled(Context&, const PathStep* step) {
  const Label label = labelOnInk(step->label);
  return label != LabelNone && selected_ != NothingSelected && costs_[selected_ + label] < CostImpossible;
}

bool AlphabeticInkClassifier::checkSegmentLabel(Context&, PathStep* step) {
  const Label label = labelOnInk(step->label);
  if (label == LabelNone || selected_ == NothingSelected || !readSegment(step->position, step->hypothesis)) {
    return refuseStep(*step);
  }
  i64 cost = costs_[selected_ + label];
  if (guideCosts_.span == step->hypothesis && positionCount_ - 1 == step->hypothesis) cost += guideCosts_.costs[label];
  return chargeStep(*step, cost);
}

f32 AlphabeticInkClassifier::getLabelProbability(Context&, i32 position, i32 span, Label label) {
  label = labelOnInk(label);
  if (label == LabelNone || !holdsCosts(position, span)) return 0;
  return probabilities_[costIndex(position, span) + label];
}

f32 AlphabeticInkClassifier::getSegmentProbability(Context&, i32 position, i32 span) {
  return layout_.valueCount && readSegment(position, span) ? confidences_[confidenceIndex(position, span)] : 0;
}

Label AlphabeticInkClassifier::getRankedLabel(Context&, i32 position, i32 span, u32 rank) {
  const Segment* segment = readSegment(position, span);
  return segment && rank < RankCount ? segment->ranked[rank] : LabelNone;
}

f32 AlphabeticInkClassifier::getRankedLabelScore(Context&, i32 position, i32 span, Label label) {
  const Segment* segment = readSegment(position, span);
  label = labelOnInk(label);
  if (!segment || label == LabelNone || pipeline->candidateTableSelector >= layout_.valueCount) return 0;
  const Label* const found = std::ranges::find(segment->ranked, label);
  if (found == std::end(segment->ranked)) return 0;
  return confidences_[confidenceIndex(position, span) + pipeline->candidateTableSelector * RankCount +
                      size_t(found - segment->ranked)];
}

// ---- from segment to segment ----

/// A step's segment and the one before it.
struct AlphabeticInkClassifier::Neighbours {
  const Segment &current, &previous;
  const Reference &currentShape, &previousShape;
  f32 previousLeft, previousRight;  ///< with the strokes between both segments
  bool haveShapes;                  ///< else a line's height and place are not to be compared
};

const AlphabeticInkClassifier::Reference& AlphabeticInkClassifier::referenceOf(i8 shape) const {
  const u32 noShape = model_->noShape();
  return model_->references[shape < 0 ? noShape : std::min(u32(shape), noShape)];
}

/// Nothing when one of them was given up.
std::optional<AlphabeticInkClassifier::Neighbours> AlphabeticInkClassifier::findNeighbours(const PathStep& step) const {
  const Segment* current = readSegment(step.position, step.hypothesis);
  const Segment* previous = readSegment(step.previousPosition, step.previousHypothesis);
  if (!current || !previous || !model_) return {};
  Neighbours found = {.current = *current,
                      .previous = *previous,
                      .currentShape = referenceOf(step.currentClass),
                      .previousShape = referenceOf(step.previousClass),
                      .previousLeft = previous->left,
                      .previousRight = previous->right,
                      .haveShapes = step.currentClass >= 0 && step.previousClass >= 0};
  for (i32 stroke = step.previousPosition + 1; stroke < step.position - step.hypothesis; stroke++) {
    const Box box = placeOf(stroke, 0);
    found.previousLeft = std::min(found.previousLeft, box.minX);
    found.previousRight = std::max(found.previousRight, box.maxX);
  }
  return found;
}

/// How two segments lie to each other, in line heights of 8192.
struct AlphabeticInkClassifier::Gaps {
  i32 after, before;  ///< from the previous segment to the right and to the left
  i32 rise;           ///< between the base lines

  explicit Gaps(const Neighbours& pair) {
    const auto [current, previous, currentShape, previousShape, previousLeft, previousRight, haveShapes] = pair;
    const f32 currentHeight = current.lineHeight(currentShape), previousHeight = previous.lineHeight(previousShape);
    const f32 lineHeight = currentShape.isReliable == previousShape.isReliable ? (currentHeight + previousHeight) / 2
                           : currentShape.isReliable                           ? currentHeight
                                                                               : previousHeight;
    const i32 unit = std::max(truncateTo<i32>(f64(lineHeight)), 1);
    const auto measure = [&](f32 distance) {
      return clampTo<i32>(i64(truncateTo<i32>(f64(distance))) * LineHeight / unit);
    };
    after = measure(current.left - previousRight);
    before = measure(previousLeft - current.right);
    rise = haveShapes ? measure(std::abs(current.baseLine(currentShape) - previous.baseLine(previousShape))) : 0;
  }
};

/// What groups of ink say about a break between two segments: nothing within a group.
AlphabeticInkClassifier::GroupBreak AlphabeticInkClassifier::groupBreak(const PathStep& step) const {
  const i32 previousEnd = step.previousPosition, previousStart = previousEnd - step.previousHypothesis;
  const i32 currentEnd = step.position, currentStart = currentEnd - step.hypothesis;
  const u32 before = ink_.groupIndexOf(previousStart), after = ink_.groupIndexOf(currentEnd);
  if (before == after) return GroupBreak::None;
  return ink_.groupIndexOf(previousEnd) == before && ink_.groupIndexOf(currentStart) == after ? GroupBreak::Between
                                                                                              : GroupBreak::Inside;
}

template <i64 (AlphabeticInkClassifier::*costOf)(const PathStep&) const>
bool AlphabeticInkClassifier::answer(StepAnswers::Question question, PathStep& step) {
  const auto work = [&] { return Cost(std::min<i64>((this->*costOf)(step), CostImpossible)); };
  return chargeStep(step, ignoresGeometry() ? 0 : answers_.find(question, step, work));
}

bool AlphabeticInkClassifier::addBoundaryCost(Context&, PathStep* step) {
  return answer<&AlphabeticInkClassifier::wordBreakCost>(StepAnswers::WordBreak, *step);
}

bool AlphabeticInkClassifier::checkBoundary(Context&, PathStep* step) {
  return answer<&AlphabeticInkClassifier::boundaryCost>(StepAnswers::Boundary, *step);
}

bool AlphabeticInkClassifier::addContextCost(Context&, PathStep* step) {
  const bool isEnclosing = step->label != LabelNone && step->label == special_[Enclosing];
  if (isEnclosing && !ignoresGeometry()) return chargeStep(*step, enclosingCost(*step));
  return answer<&AlphabeticInkClassifier::contextCost>(StepAnswers::Context, *step);
}

/// One of three is enough: a gap after the previous segment, a place to its left, or another line.
i64 AlphabeticInkClassifier::partingCost(const Gaps& gaps, i32 leastGap) const {
  const i64 cost = std::min(hingeCost(leastGap, 10, gaps.after), hingeCost(0, 10, gaps.before));
  return isOneLine_ ? cost : std::min(cost, hingeCost(NextLine, 10, gaps.rise));
}

/// Between two words.
i64 AlphabeticInkClassifier::wordBreakCost(const PathStep& step) const {
  const std::optional<Neighbours> pair = findNeighbours(step);
  if (!pair) return CostImpossible;
  // A new line begins to the left.
  if (step.kind == StepKind::LineBreak && !(pair->previous.left > pair->current.right)) return CostImpossible;
  switch (groupBreak(step)) {
    case GroupBreak::Inside:
      return CostImpossible;
    case GroupBreak::Between:
      return 0;
    case GroupBreak::None:
      break;
  }
  if (ink_.groupOf(step.position).kind == GuidedInk::Word) return CostImpossible;
  if (pair->current.right < pair->previousLeft) return 0;
  if (step.row >= std::size(wordGaps) || step.column >= std::size(wordGaps)) return CostImpossible;
  return partingCost(Gaps(*pair), wordGaps[step.row][step.column]);
}

/// Within a word, or where ink without text lies between.
i64 AlphabeticInkClassifier::boundaryCost(const PathStep& step) const {
  const std::optional<Neighbours> pair = findNeighbours(step);
  if (!pair) return CostImpossible;
  const bool joins = step.kind == StepKind::Join;
  switch (groupBreak(step)) {
    case GroupBreak::Inside:
      return CostImpossible;
    case GroupBreak::Between:
      return joins ? CostImpossible : 0;
    case GroupBreak::None:
      break;
  }
  if (pair->previousLeft > pair->current.right) return CostImpossible;

  const Gaps gaps(*pair);
  if (!joins) return partingCost(gaps, WidestLetterGap);
  const i64 cost = std::max(hingeCost(WidestLetterGap, -10, gaps.after), hingeCost(DeepestOverlap, 4, gaps.after));
  return isOneLine_ ? cost : std::max(cost, hingeCost(NextLine, -10, gaps.rise));
}

/// Both segments must have the height and place that their labels have on the other one's line.
i64 AlphabeticInkClassifier::contextCost(const PathStep& step) const {
  const std::optional<Neighbours> pair = findNeighbours(step);
  if (!pair) return CostImpossible;
  const auto [current, previous, currentShape, previousShape, previousLeft, previousRight, haveShapes] = *pair;
  if (!haveShapes) return 0;
  const bool isNewLine = previousLeft > current.right;
  const i32 mostByPlace = isOneLine_ ? CostImpossible : 96;

  const auto misfit = [&](const Segment& segment, const Reference& shape, const Segment& other,
                          const Reference& otherShape) {
    // These shapes have a width of their own.
    constexpr u32 Dash = 11, Comma = 13, Dot = 14;
    const f32 lineHeight = other.lineHeight(otherShape);
    i64 cost = truncateTo<i32>(std::abs(inLineHeights(segment.height, lineHeight) - f32(shape.height))) / 3;
    if (shape.code == Dash || shape.code == Comma || shape.code == Dot) {
      const f32 less = shape.code == Dot ? f32(shape.height) : 64;
      cost += truncateTo<i32>(std::abs(inLineHeights(segment.width, lineHeight - less))) / 3;
    }
    if (isNewLine) return cost;
    const f32 place = inLineHeights(segment.centre - other.baseLine(otherShape), lineHeight);
    return cost + std::min(truncateTo<i32>(1.2f * std::abs(place - shape.centre())), mostByPlace);
  };
  // A line that only one of them tells is the measure of the other.
  i64 cost = 0;
  if (previousShape.isReliable || !currentShape.isReliable) {
    cost += misfit(current, currentShape, previous, previousShape);
  }
  if (currentShape.isReliable || !previousShape.isReliable) {
    cost += misfit(previous, previousShape, current, currentShape);
  }
  return cost * (currentShape.isReliable == previousShape.isReliable ? 128 : 256);
}

/// The enclosing symbol must lie close around the strokes that it encloses, and hold no earlier ones.
i64 AlphabeticInkClassifier::enclosingCost(const PathStep& step) const {
  const Segment* symbol = readSegment(step.position, step.hypothesis);
  if (!symbol) return CostImpossible;
  const i32 symbolStart = step.position - step.hypothesis;
  const i32 start = std::clamp(step.previousPosition >> 1, 0, step.position);
  const auto boxOf = [&](i32 first, i32 last) { return placeOf(last, last - first); };
  const Box inner = boxOf(start, std::max(start, symbolStart - 1)), outer = boxOf(symbolStart, step.position);
  if (outer.minX > inner.maxX || outer.maxX < inner.minX || outer.minY > inner.maxY || outer.maxY < inner.minY) {
    return CostImpossible;
  }

  // What sticks out costs much, room inside little.
  const auto parts = [&](f32 size) { return truncateTo<i32>(f64(size) * 64 / f64(symbol->height)); };
  const auto side = [&](f32 outside) { return i64(outside > 0 ? parts(outside) : parts(-outside / 15)); };
  i64 cost = side(outer.minX - inner.minX) + side(inner.maxX - outer.maxX) + side(outer.minY - inner.minY) +
             side(inner.maxY - outer.maxY);
  f32 deepest = 0;
  for (i32 stroke = 0; stroke < start; stroke++) {
    const Box box = boxOf(stroke, stroke);
    deepest = std::max(deepest, std::min({outer.maxX - box.minX, box.maxX - outer.minX, outer.maxY - box.minY,
                                          box.maxY - outer.minY}));
  }
  return 640 * (cost + parts(deepest));
}

// ---- for results ----

void AlphabeticInkClassifier::getInputRange(Context&, i32 firstKey, i32 lastKey, u8, CallerItemBuffer* out) {
  if (!out->items || out->count == 0) {
    out->count = 1;
    return;
  }
  const auto startOf = [](i32 stroke) { return SourcePosition{0, clampTo<u16>(stroke), 0}; };
  const auto endOf = [&](i32 stroke) {
    const bool exists = stroke >= 0 && stroke < ink_.strokeCount();
    const i64 points = exists ? i64(ink_.strokes().sequence(u32(stroke)).size()) : 0;
    return SourcePosition{0, clampTo<u16>(stroke), clampTo<u16>(points - 1)};
  };
  const i32 first = firstKey >> 1, last = lastKey >> 1;
  ResultItem& item = out->items[0];
  if (firstKey <= lastKey) {
    item = {startOf(first), endOf(last)};
  } else if (last >= first) {
    item = {endOf(first), endOf(first)};
  } else {  // what lies between two segments
    item = {last >= 0 ? endOf(last) : startOf(first), startOf(first)};
  }
  out->count = 1;
}

i32 AlphabeticInkClassifier::writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition,
                                                u16 previousSpan, Label, i32 position, u16 span, Label,
                                                MarkerKind kind) {
  if (end <= 0) return end;
  const bool writesLineBreaks =
      (pipeline->flags & RecognitionPipeline::LineBreaksOn) && resource_ && alphabet().lineBreakLabel != LabelNone;
  const Segment* previous = readSegment(previousPosition, previousSpan);
  const Segment* current = readSegment(position, span);
  Label marker = kind == MarkerKind::NoBreakSpace ? LabelNoBreakSpace
                 : kind == MarkerKind::Space      ? LabelSpace
                                                  : LabelNone;
  if (writesLineBreaks && previousPosition > 0 && previous && current && previous->left > current->right) {
    marker = LabelLineBreak;
  }
  if (marker == LabelNone) return end;
  labels[--end] = marker;
  return end;
}

// ---- table ----

constinit const CharacterRecognizer::Methods AlphabeticInkClassifier::table = [] {
  Methods methods = classifierMethods<AlphabeticInkClassifier>();
  methods.classifyStrokeRange = slot<&AlphabeticInkClassifier::classifyStrokeRange>;
  methods.closeInputGroup = slot<&AlphabeticInkClassifier::closeInputGroup>;
  return methods;
}();

constinit const InterfaceEntry AlphabeticInkClassifier::interfaces[] = {
    {InkInputFull, &inkInput<AlphabeticInkClassifier, InkInput<f32>>},
    {InkInputFullToo, &inkInput<AlphabeticInkClassifier, InkInput<f32>>},
    {InkInputFullThree, &inkInput<AlphabeticInkClassifier, InkInput<f32>>},
    {InkInputShortToo, &inkInput<AlphabeticInkClassifier, ShortInkInput<f32>>},
    {InkInputShort, &inkInput<AlphabeticInkClassifier, ShortInkInput<f32>>},
    {},
};

}  // namespace tavorine
