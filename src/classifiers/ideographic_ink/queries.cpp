// What decoders ask: labels and their costs on a segment, and the cost of going from one segment to the next. Places
// and sizes are compared in scales, the size of the writing.
#include <cmath>

#include "classifiers/common/common_answers.h"
#include "classifiers/common/enclosure.h"
#include "classifiers/common/step_costs.h"
#include "classifiers/ideographic_ink/classifier.h"

namespace tavorine {

namespace {

/// The cost of a misfit of one 256th of a scale, at weight 1.
constexpr i64 MisfitCost = CostUnit / 256;

/// The least gap between two words as a share of the usual one, by the categories of the label before and after it.
constexpr f32 wordGapShares[6][6] = {
    {1, 1, 0.15f, 0.33f, 0.15f, 1}, {0.15f, 0.15f, 0.15f, 0.33f, 0.15f, 0.15f},
    {1, 1, 0.15f, 0.33f, 0.15f, 1}, {0.33f, 0.33f, 0.33f, 0.33f, 0.33f, 0.33f},
    {1, 1, 0.15f, 0.33f, 0.15f, 1}, {-0.15f, -0.15f, -0.15f, -0.15f, -0.15f, -0.15f},
};

/// Just enough to win a tie.
constexpr i64 Preferred = -1;

i64 whole(f32 value) {
  return truncateTo<i32>(value);
}

}  // namespace

// ---- segments ----

/// Null for a segment that was given up.
const IdeographicInkClassifier::Segment* IdeographicInkClassifier::readSegment(i32 position, i32 span) const {
  return scores_.isRead(position, span) ? &segments_.at(position, span) : nullptr;
}

/// Null for a label without a shape.
const IdeographicInkClassifier::PositionClass* IdeographicInkClassifier::positionClass(i8 shape) const {
  return shape >= 0 && u32(shape) < positionClasses_.count() ? &positionClasses_[u32(shape)] : nullptr;
}

i32 IdeographicInkClassifier::getSpanCount(Context&, i32 position) {
  if (position >= 0) return scores_.spanCountAt(position);
  return scores_.positionCount() == 0 && pipeline ? pipeline->segmentSpan : scores_.layout().spanCount;
}

bool IdeographicInkClassifier::selectSegment(Context&, i32 position, i32 span, u8, LinguisticGraph*) {
  scores_.select(position, span);
  const bool misfitsCost = resource_ && resource().tuning.sizeWeight >= 0 && resource().tuning.offsetWeight >= 0;
  leastLabelCosts = misfitsCost ? scores_.selectedCosts() : std::span<const Cost>();
  return true;
}

bool IdeographicInkClassifier::checkSegmentLabel(Context&, PathStep* step) {
  const Label label = step->label;
  const Cost cost = selectedCost(label);
  if (cost >= CostImpossible || !scores_.isRead(step->position, step->hypothesis)) return refuseStep(*step);
  const bool hasAnySize = label >= labels_.count() || label == labels_[SpecialLabel::EnclosureBegin] ||
                          label == labels_[SpecialLabel::Enclosing];
  const PositionClass* shape = hasAnySize || (flags_ & NoContextCost) ? nullptr : positionClass(step->currentClass);
  return chargeStep(*step, cost + (shape ? classCost(*step, *shape) : 0));
}

/// How badly a segment has the size of a shape. The first character is measured by the guide, if there is one, and
/// must have its place on it too; a character is three times as high as the guide, and has two thirds above the line.
i64 IdeographicInkClassifier::classCost(const PathStep& step, const PositionClass& shape) const {
  const Segment& segment = segments_.at(step.position, step.hypothesis);
  const ClassifierResource517::Tuning& tuning = resource().tuning;
  const auto sizeMisfit = [&](f32 scale) {
    return whole(tuning.sizeWeight * std::abs(segment.height / scale - f32(shape.height))) +
           whole(tuning.sizeWeight * std::abs(segment.width / scale - f32(shape.width)));
  };
  if (step.hypothesis == step.position && ink_.groups()[0].guide.isGiven) {
    const WritingGuide& guide = groupOf(step.position).guide;
    if (const f32 size = f32(whole(3 * guide.height)); size > 0) {
      const f32 top = f32(whole(Fine * (guide.baseline - 2 * guide.height)));
      const f32 distance = std::abs(top - segment.topOffset(shape, units_.scale()));
      return MisfitCost * (sizeMisfit(size) + whole(tuning.offsetWeight * distance / size));
    }
  }
  return MisfitCost * sizeMisfit(units_.scale());
}

f32 IdeographicInkClassifier::getLabelProbability(Context& ctx, i32 position, i32 span, Label label) {
  const Cost cost = scores_.cost(position, span, labels_.onInk(label));
  if (cost >= CostImpossible) return 0;
  const Segment& segment = segments_.at(position, span);
  return segment.mass > 0 ? f32(IdeographicCosts::probabilityOf(ctx, cost / segment.spanFactor) / f64(segment.mass))
                          : 0;
}

// ---- from segment to segment ----

/// A step's segment and the one before it.
struct IdeographicInkClassifier::Neighbours {
  const Segment &current, &previous;
  bool isNewLine() const { return previous.box.minX > current.box.maxX; }
};

/// Nothing when one of them was given up.
std::optional<IdeographicInkClassifier::Neighbours> IdeographicInkClassifier::findNeighbours(
    const PathStep& step) const {
  const Segment* current = readSegment(step.position, step.hypothesis);
  const Segment* previous = readSegment(step.previousPosition, step.previousHypothesis);
  if (!current || !previous) return {};
  return Neighbours{*current, *previous};
}

/// A unit is in the group of its first stroke.
GuidedInk::Parting IdeographicInkClassifier::partingOf(const PathStep& step) const {
  const auto stroke = [this](i32 unit) { return i32(units_.firstStroke(unit)); };
  return ink_.partingOf(stroke(step.previousPosition - step.previousHypothesis), stroke(step.previousPosition),
                        stroke(step.position - step.hypothesis), stroke(step.position));
}

bool IdeographicInkClassifier::addBoundaryCost(Context&, PathStep* step) {
  return chargeStep(*step, wordBreakCost(*step));
}

bool IdeographicInkClassifier::checkBoundary(Context&, PathStep* step) {
  return chargeStep(*step, boundaryCost(*step));
}

bool IdeographicInkClassifier::addContextCost(Context&, PathStep* step) {
  if (flags_ & NoContextCost) return chargeStep(*step, 0);
  const bool isEnclosing = step->label != LabelNone && step->label == labels_[SpecialLabel::Enclosing];
  return chargeStep(*step, isEnclosing ? enclosingCost(*step) : contextCost(*step));
}

/// Segments that part pay for what their gap lacks of that between words, those that join for what it has more.
i64 IdeographicInkClassifier::gapCost(const Neighbours& pair, bool joins, f32 share) const {
  const i32 gap = truncateTo<i32>(f32(MisfitCost) * (pair.current.box.minX - pair.previous.box.maxX) / units_.scale());
  const i32 slope = std::max(truncateTo<i32>(resource().costTermSlope), -INT32_MAX);
  return hingeCost(truncateTo<i32>(CostUnit * resource().costTermOffset * share), joins ? -slope : slope, gap);
}

/// Between two words. As a rule they follow each other without a gap.
i64 IdeographicInkClassifier::wordBreakCost(const PathStep& step) const {
  const std::optional<Neighbours> pair = findNeighbours(step);
  if (!pair || (step.kind == StepKind::LineBreak && !pair->isNewLine())) return CostImpossible;
  const GuidedInk::Parting parting = partingOf(step);
  if (parting != GuidedInk::Parting::None) return parting == GuidedInk::Parting::Between ? 0 : CostImpossible;
  if (groupOf(step.position).kind == GuidedInk::Word) return CostImpossible;
  if (pair->isNewLine()) return Preferred;

  const bool joins = step.kind == StepKind::Join;
  if (!resource().costTermMode) return joins ? Preferred : gapCost(*pair, false);
  if (joins) return gapCost(*pair, true);
  return hasWordCategories(step) ? gapCost(*pair, false, wordGapShares[step.row][step.column]) : CostImpossible;
}

/// Within a word, or where ink without text lies between.
i64 IdeographicInkClassifier::boundaryCost(const PathStep& step) const {
  const std::optional<Neighbours> pair = findNeighbours(step);
  if (!pair) return CostImpossible;
  const GuidedInk::Parting parting = partingOf(step);
  if (parting != GuidedInk::Parting::None) return parting == GuidedInk::Parting::Between ? 0 : CostImpossible;
  return !resource().costTermMode || pair->isNewLine() ? 0 : gapCost(*pair, step.kind == StepKind::Join);
}

/// Neighbours on a row agree about its top and height, and keep their distance.
i64 IdeographicInkClassifier::contextCost(const PathStep& step) const {
  const std::optional<Neighbours> pair = findNeighbours(step);
  if (!pair) return CostImpossible;
  // Units between both segments count for the previous one.
  const i32 lastBefore = std::max(step.previousPosition, step.position - step.hypothesis - 1);
  const f32 left = lastBefore == step.previousPosition
                       ? pair->previous.box.minX
                       : placeOf(step.previousPosition - step.previousHypothesis, lastBefore).minX;
  if (left > pair->current.box.maxX) return 0;
  return MisfitCost * (horizontalMisfit(*pair) + verticalMisfit(step, *pair));
}

i64 IdeographicInkClassifier::verticalMisfit(const PathStep& step, const Neighbours& pair) const {
  const PositionClass *shape = positionClass(step.currentClass), *previousShape = positionClass(step.previousClass);
  if (!shape || !previousShape) return 0;
  const f32 scale = units_.scale();
  const f32 byTop = std::abs(pair.previous.topOffset(*previousShape, scale) - pair.current.topOffset(*shape, scale));
  const f32 byHeight = shape->height == 0 || previousShape->height == 0
                           ? 0
                           : std::abs(pair.previous.heightRatio(*previousShape) - pair.current.heightRatio(*shape));
  const ClassifierResource517::Tuning& tuning = resource().tuning;
  return roundTo<i32>(tuning.sizeWeight * (byHeight / scale) * 0.25f + tuning.offsetWeight * (byTop / scale) * 0.75f);
}

/// Negative for a gap that is wider than the ideal one.
i64 IdeographicInkClassifier::horizontalMisfit(const Neighbours& pair) const {
  const ClassifierResource517::Tuning& tuning = resource().tuning;
  const f32 before = pair.previous.box.minX - pair.current.box.maxX;
  const f32 overlap = pair.previous.box.maxX - pair.current.box.minX;
  const f32 gap = std::min(std::abs(before), std::abs(overlap));
  const i64 closeness = before <= 0 && overlap >= 0 ? whole(overlap / units_.scale())
                                                    : whole(f32(whole(Fine * tuning.idealGap)) - gap / units_.scale());
  return whole(f32(closeness) * (closeness > 0 ? tuning.closenessWeight : tuning.gapWeight));
}

/// The step names the first enclosed unit by its key.
i64 IdeographicInkClassifier::enclosingCost(const PathStep& step) const {
  constexpr i64 Weight = 5;
  const Segment* symbol = readSegment(step.position, step.hypothesis);
  if (!symbol) return CostImpossible;
  const i32 start = std::clamp(step.previousPosition >> 1, 0, step.position);
  const auto boxOf = [this](i32 first, i32 last) { return placeOf(first, last); };
  const auto misfit =
      enclosureMisfit(boxOf, start, step.position - step.hypothesis, step.position, symbol->height, i32(Fine));
  return misfit ? Weight * MisfitCost * *misfit : CostImpossible;
}

// ---- for results ----

void IdeographicInkClassifier::getInputRange(Context&, i32 firstKey, i32 lastKey, u8, CallerItemBuffer* out) {
  writeInputRange(
      firstKey, lastKey, *out, [this](i32 unit) { return ink_.startOf(i32(units_.firstStroke(unit))); },
      [this](i32 unit) { return ink_.endOf(i32(units_.firstStroke(unit + 1)) - 1); });
}

i32 IdeographicInkClassifier::writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition,
                                                 u16 previousSpan, Label, i32 position, u16 span, Label,
                                                 MarkerKind kind) {
  const auto exists = [this](i32 last, i32 more) { return last >= more && last < units_.count(); };
  const bool isNewLine =
      previousPosition > 0 && exists(previousPosition, previousSpan) && exists(position, span) &&
      placeOf(previousPosition - previousSpan, previousPosition).minX > placeOf(position - span, position).maxX;
  return prependLabel(labels, end, isNewLine && writesLineBreaks() ? LabelLineBreak : labelOfMarker(kind));
}

// ---- table ----

constinit const CharacterRecognizer::Methods IdeographicInkClassifier::table = [] {
  Methods methods = classifierMethods<IdeographicInkClassifier>();
  addNetworkAccess<IdeographicInkClassifier>(methods);
  addClusterAccess<IdeographicInkClassifier>(methods);
  methods.classifyStrokeRange = slot<&IdeographicInkClassifier::classifyStrokeRange>;
  methods.closeInputGroup = slot<&IdeographicInkClassifier::closeInputGroup>;
  return methods;
}();

}  // namespace tavorine
