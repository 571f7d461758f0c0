/*
 * Prices whole groups and typed items by how well they sit on the line, how their sizes and places
 * agree, and how far apart typed items are. Attaching finds the gap labels first, because they
 * decide which steps are priced at all. A hypothesis is placed against a cell or a line and then
 * compared with the band of a shape. Step costs go through the step cache, which does not tell
 * labels apart.
 */
#include "hypothesis_models/special_label_model.h"

#include <cmath>

#include "core/labels/text_services.h"
#include "hypothesis_models/shared/cost_curves.h"

namespace tavorine {

/// A pair that fits perfectly gains so much, and no pair loses more.
static constexpr Cost GeometryRange = 4 * CostUnit;

bool SpecialLabelModel::init(Context&, const SpecialLabelModel& source) {
  parameters_ = source.parameters_;
  // The copied block holds the same class model pointer as the source, but here the classes are
  // borrowed and not adopted.
  classes_.borrow(source.classes_);
  return true;
}

bool SpecialLabelModel::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool SpecialLabelModel::storedForm(Form& form) {
  Parameters& p = parameters_;
  // Forms older than 264 lack several of these fields. The vertical weight is then 2 and geometry
  // is on, while the gap thresholds and their weight are not touched and keep the values they had.
  return classes_.storedForm(form, attached_.labelSource) && storedSince(form, 264, p.lineCostForAll) &&
         storedSince(form, 264, p.verticalWeight, 2) && storedSince(form, 264, p.geometryOn, 1) &&
         storedNumbers(form, p.positionWeight, p.sizeWeight) && storedSince(form, 264, p.gapCostOn) &&
         (form.version < 264 ||
          (form.number(p.joinGapThreshold) && storedStepTable(form, p.breakGapThresholds) && form.number(p.gapWeight)));
}

bool SpecialLabelModel::attach(Context& ctx, const ModelAttachment& attachment) {
  const auto labelOf = [&](std::string_view text) {
    // Without a label source all three become LabelNone, so nothing stays from an earlier
    // attachment.
    return attachment.labelSource ? labelOfUtf8(ctx, *attachment.labelSource, text) : LabelNone;
  };
  labelF0009_ = labelOf("\U000F0009");
  labelF000A_ = labelOf("\U000F000A");
  labelF000B_ = labelOf("\U000F000B");
  return CachedModelBase::attach(ctx, attachment);
}

// ---- hypotheses ----

SpecialLabelModel::Placement SpecialLabelModel::placementOf(Context& ctx, i32 position, u32 hypothesis) const {
  Placement placement;
  if (!attached_.findBox(ctx, position, hypothesis, placement.box)) return placement;
  const InkSegment& group = attached_.groupOfHypothesis(ctx, position, hypothesis);
  // A span equal to the position reaches back to the start of the lattice: at position 2, a span
  // of 2 is first and a span of 1 is not.
  const bool isFirst = attached_.lattice->spanOf(ctx, position, hypothesis) == position;
  // A cell goes before the line, but only for the first hypothesis. Later ones are measured
  // against the line, and only if lineCostForAll is set.
  if (const GapGuide* cell = isFirst ? guideOf(ctx, group) : nullptr) {
    placement.line = GlyphLine::of(*cell);
  } else if (const LineMetrics* line = attached_.lineOf(ctx, group); line && (isFirst || parameters_.lineCostForAll)) {
    placement.line = GlyphLine::of(*line);
  }
  return placement;
}

Cost SpecialLabelModel::costAsShape(const Placement& placement, u8 shape) const {
  const auto& [box, line] = placement;
  const ShapeBand* band = bandOfShape(*classes_.get(), shape);
  if (!band || !line.known()) return 0;
  // Both edges are compared in line heights, with y growing downwards. With base 100, height 20
  // and a band of bottom 0 and height 1, a box from 80 to 104 is off by 0.2 at the bottom and 0 at
  // the top.
  const f32 bottom = (box.maxY - line.base) / line.height - band->bottom;
  const f32 top = (box.minY - line.base) / line.height - (band->bottom - band->height);
  return roundedCost(parameters_.verticalWeight * (std::abs(bottom) + std::abs(top)));
}

Cost SpecialLabelModel::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8 shape) {
  return costAsShape(placementOf(ctx, position, hypothesis), shape);
}

bool SpecialLabelModel::hypothesisCosts(Context& ctx, Cost* out, i32 position, u16 hypothesis) {
  // The placement does not depend on the shape, so it is found once for all of them. The caller's
  // array needs an entry for each class.
  const Placement placement = placementOf(ctx, position, hypothesis);
  for (u8 shape = 0; shape < classCount(ctx); shape++) out[shape] = costAsShape(placement, shape);
  return true;
}

// ---- steps ----

bool SpecialLabelModel::addStepGeometryCost(Context& ctx, PathStep& step) {
  // This test has to stay outside the cached call: the cache ignores labels, so a gap label would
  // otherwise share its answer with a character on the same step.
  const bool isGap = step.label == labelF0009_ || step.label == labelF000A_ || step.label == labelF000B_;
  return isGap || !parameters_.geometryOn ||
         stepCache_.addCost(ctx, step, StepCostCache::Part::Geometry, [&] { return priceGeometry(ctx, step); });
}

bool SpecialLabelModel::priceGeometry(Context& ctx, PathStep& step) const {
  if (step.kind == StepKind::Enclose) return false;
  Box previousBox, box;
  GlyphPair pair;
  if (!attached_.findBox(ctx, step.previousPosition, step.previousHypothesis, previousBox) ||
      !attached_.findBox(ctx, step.position, step.hypothesis, box) ||
      !pair.read(*classes_.get(), step, previousBox, box)) {
    // Without both boxes and a readable pair there is nothing to compare, and the step passes
    // free.
    return true;
  }
  const InkSegment& previousGroup = attached_.groupOfHypothesis(ctx, step.previousPosition, step.previousHypothesis);
  const InkSegment& group = groupOfStep(ctx, step);
  if (previousGroup.kind() == SegmentKind::StrokeGroup && group.kind() == SegmentKind::StrokeGroup &&
      (previousGroup.groupMark || group.groupMark)) {
    return true;
  }

  // A previous box that starts right of where this one ends means a new line: 500 to 540 followed
  // by 10 to 40. Heights are not comparable then, and only the sizes count.
  const bool sameLine = previousBox.minX <= box.maxX;
  const auto costBeside = [&](const Glyph& glyph, const Glyph& other) {
    const f32 size = parameters_.sizeWeight * glyph.sizeErrorBeside(other);
    return roundedCost(sameLine ? size + parameters_.positionWeight * glyph.placeErrorBeside(other) : size);
  };
  const i64 sum = pair.sumOfCosts(costBeside(pair.previous, pair.current), costBeside(pair.current, pair.previous));
  // A sum of 0 gives -4 units, a sum of 4 units gives 0, and a sum of 10 units is held at 4.
  return addToStep(step, clampTo<Cost>(std::min<i64>(sum - GeometryRange, GeometryRange)));
}

// Only the first of the three labels is asked for. If the alphabet has it, the lattice's pre-check
// is skipped too.
bool SpecialLabelModel::addStepCost(Context& ctx, PathStep& step) {
  // An alphabet with labels for gaps has them recognised like characters.
  return labelF0009_ != LabelNone ||
         stepCache_.addCost(ctx, step, StepCostCache::Part::Spacing, [&] { return priceSpacing(ctx, step); });
}

/// The lattice decides. Only what it leaves open at an item is the model's to price.
bool SpecialLabelModel::priceSpacing(Context& ctx, PathStep& step) const {
  if (step.kind > StepKind::Gap) return true;
  const i8 answer = attached_.lattice->precheckStep(ctx, step);
  // An open answer without an item is refused here, since this model has no cost for gaps in ink.
  if (answer == PrecheckOpen || answer == PrecheckRefused) return false;
  if (answer != PrecheckOpenAtItem || step.kind == StepKind::LineBreak || step.kind == StepKind::Gap ||
      !parameters_.gapCostOn) {
    return true;
  }
  return addGapCostOfItems(ctx, step);
}

/// The bound is not looked at.
bool SpecialLabelModel::addGapCostOfItems(Context& ctx, PathStep& step) const {
  if (step.previousPosition == StartPosition) return true;
  const InkSegment& previousGroup = attached_.groupOfHypothesis(ctx, step.previousPosition, step.previousHypothesis);
  const InkSegment& group = groupOfStep(ctx, step);
  const LineMetrics* line = attached_.lineOf(ctx, group);
  if (previousGroup.kind() != SegmentKind::TypedItem || group.kind() != SegmentKind::TypedItem || !line) return true;
  const bool joins = step.kind == StepKind::Join;
  // Only breaks read the threshold table, so only they must have a row and column inside it.
  if (!joins && !fitsStepTables(step)) return forbidStep(step);

  // For a typed item lastStroke is the number of its alternative list, so the kinds had to be
  // checked first.
  const AlternativeList& previous = *attached_.view.alternativeList(ctx, previousGroup.lastStroke);
  // From the right edge of the previous item to the left edge of this one: x 100 with width 30,
  // then x 145, at line height 50 gives 0.3.
  const f32 gap =
      (attached_.view.alternativeList(ctx, group.lastStroke)->x - previous.x - previous.width) / line->height;
  const Parameters& p = parameters_;
  // The negated weight turns the slope round, so that wide gaps count against joins and narrow
  // ones against breaks.
  addCost(*step.cost, joins ? hingeCost(p.gapWeight, p.joinGapThreshold, gap)
                            : hingeCost(-p.gapWeight, p.breakGapThresholds[step.row][step.column], gap));
  return true;
}

constinit const HypothesisModel::Methods SpecialLabelModel::table = hypothesisModelMethods<SpecialLabelModel>();
constinit const InterfaceEntry SpecialLabelModel::interfaces[] = {
    {Persistable::interfaceId, &persistable<SpecialLabelModel>}, {}};

}  // namespace tavorine
