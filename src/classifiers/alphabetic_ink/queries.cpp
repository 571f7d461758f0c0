// What decoders ask: labels and their costs on a segment, and the cost of going from one segment to the next. Costs
// between segments compare places and sizes, measured by the height that the line must have if the labels are right.
#include <cmath>

#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/alphabetic_ink/line_heights.h"
#include "classifiers/common/common_answers.h"
#include "classifiers/common/enclosure.h"
#include "classifiers/common/ink_interfaces.h"
#include "classifiers/common/step_costs.h"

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
  return scores_.isRead(position, span) ? &segments_.at(position, span) : nullptr;
}

i32 AlphabeticInkClassifier::getSpanCount(Context&, i32 position) {
  if (position >= 0) return scores_.spanCountAt(position);
  return scores_.positionCount() == 0 && pipeline ? pipeline->segmentSpan : scores_.layout().spanCount;
}

bool AlphabeticInkClassifier::selectSegment(Context&, i32 position, i32 span, u8, LinguisticGraph*) {
  scores_.select(position, span);
  leastLabelCosts = scores_.selectedCosts();
  return true;
}

bool AlphabeticInkClassifier::checkSegmentLabel(Context&, PathStep* step) {
  i64 cost = selectedCost(step->label);
  if (cost >= CostImpossible || !scores_.isRead(step->position, step->hypothesis)) return refuseStep(*step);
  const bool isAllInk = guideCosts_.span == step->hypothesis && scores_.positionCount() - 1 == step->hypothesis;
  if (isAllInk) cost += guideCosts_.costs[labels_.onInk(step->label)];
  return chargeStep(*step, cost);
}

f32 AlphabeticInkClassifier::getLabelProbability(Context&, i32 position, i32 span, Label label) {
  return scores_.probability(position, span, labels_.onInk(label));
}

f32 AlphabeticInkClassifier::getSegmentProbability(Context&, i32 position, i32 span) {
  return scores_.confidence(position, span, scores_.rankedLabel(position, span, 0), 0);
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
  const Reference &currentShape = referenceOf(step.currentClass), &previousShape = referenceOf(step.previousClass);
  Neighbours found = {.current = *current,
                      .previous = *previous,
                      .currentShape = currentShape,
                      .previousShape = previousShape,
                      .previousLeft = previous->left,
                      .previousRight = previous->right,
                      .haveShapes = currentShape.isShape && previousShape.isShape};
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
GuidedInk::Parting AlphabeticInkClassifier::partingOf(const PathStep& step) const {
  return ink_.partingOf(step.previousPosition - step.previousHypothesis, step.previousPosition,
                        step.position - step.hypothesis, step.position);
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
  const bool isEnclosing = step->label != LabelNone && step->label == labels_[SpecialLabel::Enclosing];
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
  switch (partingOf(step)) {
    case GuidedInk::Parting::Inside:
      return CostImpossible;
    case GuidedInk::Parting::Between:
      return 0;
    case GuidedInk::Parting::None:
      break;
  }
  if (ink_.groupOf(step.position).kind == GuidedInk::Word) return CostImpossible;
  if (pair->current.right < pair->previousLeft) return 0;
  if (!hasWordCategories(step)) return CostImpossible;
  return partingCost(Gaps(*pair), wordGaps[step.row][step.column]);
}

/// Within a word, or where ink without text lies between.
i64 AlphabeticInkClassifier::boundaryCost(const PathStep& step) const {
  const std::optional<Neighbours> pair = findNeighbours(step);
  if (!pair) return CostImpossible;
  const bool joins = step.kind == StepKind::Join;
  switch (partingOf(step)) {
    case GuidedInk::Parting::Inside:
      return CostImpossible;
    case GuidedInk::Parting::Between:
      return joins ? CostImpossible : 0;
    case GuidedInk::Parting::None:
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
    const f32 lineHeight = other.lineHeight(otherShape);
    i64 cost = truncateTo<i32>(std::abs(inLineHeights(segment.height, lineHeight) - f32(shape.height))) / 3;
    if (hasOwnWidth(shape.code)) {
      const f32 less = shape.code == DotShape ? f32(shape.height) : 64;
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

/// The step names the first enclosed stroke by its key.
i64 AlphabeticInkClassifier::enclosingCost(const PathStep& step) const {
  const Segment* symbol = readSegment(step.position, step.hypothesis);
  if (!symbol) return CostImpossible;
  const i32 start = std::clamp(step.previousPosition >> 1, 0, step.position);
  const auto boxOf = [&](i32 first, i32 last) { return placeOf(last, last - first); };
  const auto misfit = enclosureMisfit(boxOf, start, step.position - step.hypothesis, step.position, symbol->height, 64);
  return misfit ? 640 * *misfit : CostImpossible;
}

// ---- for results ----

void AlphabeticInkClassifier::getInputRange(Context&, i32 firstKey, i32 lastKey, u8, CallerItemBuffer* out) {
  writeInputRange(
      firstKey, lastKey, *out, [this](i32 stroke) { return ink_.startOf(stroke); },
      [this](i32 stroke) { return ink_.endOf(stroke); });
}

i32 AlphabeticInkClassifier::writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition,
                                                u16 previousSpan, Label, i32 position, u16 span, Label,
                                                MarkerKind kind) {
  const Segment* previous = readSegment(previousPosition, previousSpan);
  const Segment* current = readSegment(position, span);
  const bool isNewLine = previousPosition > 0 && previous && current && previous->left > current->right;
  return prependLabel(labels, end, isNewLine && writesLineBreaks() ? LabelLineBreak : labelOfMarker(kind));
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
