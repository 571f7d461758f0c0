/*
 * Prices hypotheses and steps for characters in rows or columns, with sizes taken in units of the
 * ink's typical size. Starting a group copies its strokes, scaled if need be, and feeds them to
 * the stroke statistics, which attaching must have made beforehand. Each hypothesis is then held
 * to the box that its shape should fill, and each step to the gap and to the cell that both
 * neighbours suggest. Boxes are reduced to stretches along the writing, so most of the step code
 * is the same for both directions.
 */
#include "hypothesis_models/stroke_stats_model.h"

#include <cmath>

#include "core/ink/geometry.h"
#include "engines/features/stroke_fitting.h"
#include "hypothesis_models/shared/cost_curves.h"

namespace tavorine {

namespace {

/// What this model reads in a shape's band.
struct CellShare {
  // This model reads the band's fields in its own way: `bottom` is the distance from the cell's
  // top to the shape's, and `reserved` is the width. All three are shares of the cell's size.
  explicit CellShare(const ShapeBand& band) : top(band.bottom), height(band.height), width(band.reserved) {}
  f32 top, height, width;
};

/// A box along the writing.
struct Stretch {
  Stretch(const Box& box, bool horizontal)
      : min(horizontal ? box.minX : box.minY), max(horizontal ? box.maxX : box.maxY) {}
  f32 min, max;
};

// The added 1 counts both edges, so a single point has size 1 and the ratios of width to height
// never divide by 0.
f32 widthOf(const Box& box) {
  return box.maxX - box.minX + 1;
}
f32 heightOf(const Box& box) {
  return box.maxY - box.minY + 1;
}

/// Copies strokes into the square that the statistics work in, and tells by how much they grew. Whole numbers that fit
/// are at most moved.
bool copyNormalised(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, WideSequenceList& copy,
                    f32& factor) {
  constexpr f32 Side = 8192;
  constexpr f32 identity[] = {1, 0, 0, 0, 1, 0};
  if (!transformWideSequences(ctx, identity, ink, first, end, copy)) return false;
  const StrokeExtent extent(copy.points);
  const Box box = extent.bounds();
  const f32 width = box.maxX - box.minX, height = box.maxY - box.minY;
  factor = 1;
  if (width > Side || height > Side || !extent.isWhole) {
    // The longer side becomes 8192: ink of 16384 by 4096 gets the factor 0.5 and shrinks to 8192
    // by 2048. Ink without width or height keeps the factor 1 and is only moved.
    if (width != 0 && height != 0) factor = Side / std::max(width, height);
    for (auto& [x, y] : copy.points) x = (x - box.minX) * factor, y = (y - box.minY) * factor;
  } else if (box.minX < 0 || box.minY < 0 || box.maxX > Side || box.maxY > Side) {
    for (auto& [x, y] : copy.points) x = x - box.minX - width / 2, y = y - box.minY - height / 2;
  }
  return true;
}

}  // namespace

// The classes stay with the source, which has to outlive the copy. The statistics are not copied;
// attaching makes them.
bool StrokeStatsModel::init(Context&, const StrokeStatsModel& source) {
  parameters_ = source.parameters_;
  classes_.borrow(source.classes_);
  return true;
}

bool StrokeStatsModel::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool StrokeStatsModel::storedForm(Form& form) {
  Parameters& p = parameters_;
  return storedNumbers(form, p.splitFactor, p.minSpan, p.minExtent, p.maxAspect) &&
         classes_.storedForm(form, attached_.labelSource) &&
         storedNumbers(form, p.positionWeight, p.sizeWeight, p.spanGapOffset, p.spanGapWeightClose, p.spanGapWeightFar,
                       p.containWeight, p.overlapWeight, p.gapCostForKind0, p.kind0GapCentre) &&
         storedStepTable(form, p.gapCentres) && form.number(p.gapSlope);
}

bool StrokeStatsModel::attach(Context& ctx, const ModelAttachment& attachment) {
  noPruning_ = attachment.noPruning != 0;
  // Dropped first, so that a failed attachment leaves no old statistics behind and beginGroup
  // reports that it is not ready.
  statsHelper_.reset();
  return CachedModelBase::attach(ctx, attachment) &&
         statsHelper_.init(ctx, &parameters_.splitFactor, sizeof parameters_.splitFactor);
}

bool StrokeStatsModel::beginGroup(Context& ctx, u32 group) {
  if (!statsHelper_) return ctx.fail(ErrorNotReady, this);
  statsHelper_->resetStrokeStats();
  const InkSegment& strokes = *attached_.view.segment(ctx, group);
  currentFirstStroke_ = strokes.firstStroke;
  WideSequenceList copy;
  f32 factor;
  if (!copyNormalised(ctx, attached_.ink(ctx), strokes.firstStroke, strokes.lastStroke + 1, copy, factor)) return false;
  // The typical size has to shrink or grow with the copy: 100 becomes 50 when the strokes were
  // halved. It is set before the strokes are handed over.
  statsHelper_->setStrokeStatsScale(factor * attached_.view.typicalSize(ctx));
  return statsHelper_->updateStrokeStats(ctx, copy, strokes.horizontal != 0);
}

// ---- hypotheses ----

bool StrokeStatsModel::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  HypothesisLattice& lattice = *attached_.lattice;
  if (noPruning_ || lattice.spanOf(ctx, position, hypothesis) < parameters_.minSpan) return false;
  const u32 node = lattice.nodeOf(ctx, position, hypothesis);
  Box box;
  // Items and enclosing strokes are exempt, as a long thin box is no sign of a wrong cut there.
  if (lattice.nodeKind(ctx, node) != NodeKind::Ink || attached_.isEnclosingStroke(ctx, node) ||
      !attached_.findNodeBox(ctx, node, box)) {
    return false;
  }
  const f32 width = widthOf(box), height = heightOf(box);
  const f32 extent = attached_.groupOfNode(ctx, node).horizontal ? width : height;
  // Both tests must hold, so the box has to be long along the writing and thin as well. In a row
  // of typical size 50, a box of 200 by 20 has extent 4 and aspect 10, and is dropped for a
  // minExtent of 3 and a maxAspect of 8.
  return extent / attached_.view.typicalSize(ctx) > parameters_.minExtent &&
         std::max(width / height, height / width) > parameters_.maxAspect;
}

/// Only the first character is held to the line or cell; the others follow from step to step.
StrokeStatsModel::Placement StrokeStatsModel::placementOf(Context& ctx, i32 position, u32 hypothesis) const {
  Placement placement;
  placement.typicalSize = attached_.view.typicalSize(ctx);
  placement.hasBox = attached_.findBox(ctx, position, hypothesis, placement.box);
  // Equal span and position mean that the hypothesis starts at the group's first segment.
  if (!placement.hasBox || attached_.lattice->spanOf(ctx, position, hypothesis) != position) return placement;
  const InkSegment& group = attached_.groupOfHypothesis(ctx, position, hypothesis);
  // A column has no text line to use and goes straight to the guide cell, as does a row for which
  // no line is found.
  if (const LineMetrics* line = group.horizontal ? attached_.lineOf(ctx, group) : nullptr) {
    placement.line = GlyphLine::of(*line);
  } else if (const GapGuide* cell = guideOf(ctx, group)) {
    // A tenth of the cell is left free at the top and at the bottom: a cell with top 100 and gap
    // 50 gives a base of 105 and a height of 40.
    placement.line = {cell->top + 0.1f * cell->gap, 0.8f * cell->gap};
  }
  return placement;
}

Cost StrokeStatsModel::costAsShape(const Placement& placement, u8 shape) const {
  const ShapeBand* band = bandOfShape(*classes_.get(), shape);
  if (!band || !placement.hasBox) return 0;
  const CellShare share(*band);
  const GlyphLine& line = placement.line;
  // Without a line the typical size stands in for the cell's height, and only the errors in size
  // are charged.
  const f32 size = line.known() ? line.height : placement.typicalSize;
  const f32 widthError = std::abs(widthOf(placement.box) / size - share.width);
  const f32 heightError = std::abs(heightOf(placement.box) / size - share.height);
  const Parameters& p = parameters_;
  if (!line.known()) return roundedCost(p.sizeWeight * (widthError + heightError));
  // The box's top less the shape's share gives the cell's top that the box suggests. With minY
  // 120, size 40 and a share of 0.25 that is 110; against a base of 105 the error is 5, or 0.125
  // of the size.
  const f32 topError = std::abs(line.base - (placement.box.minY - size * share.top));
  return roundedCost(p.sizeWeight * widthError + p.sizeWeight * heightError + p.positionWeight * topError / size);
}

Cost StrokeStatsModel::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8 shape) {
  return costAsShape(placementOf(ctx, position, hypothesis), shape);
}

bool StrokeStatsModel::hypothesisCosts(Context& ctx, Cost* out, i32 position, u16 hypothesis) {
  // Worked out once, as nothing in it depends on the shape.
  const Placement placement = placementOf(ctx, position, hypothesis);
  for (u8 shape = 0; shape < classCount(ctx); shape++) out[shape] = costAsShape(placement, shape);
  return true;
}

// ---- steps ----

bool StrokeStatsModel::addStepCost(Context& ctx, PathStep& step) {
  return stepCache_.addCost(ctx, step, StepCostCache::Part::SpacingAndLineJoin,
                            [&] { return priceSpacing(ctx, step); });
}

bool StrokeStatsModel::priceSpacing(Context& ctx, PathStep& step) const {
  if (step.kind > StepKind::Gap) return true;
  const i8 answer = attached_.lattice->precheckStep(ctx, step);
  // A step that is open at an item is priced here too; other answers settle it at once.
  if (answer != PrecheckOpen && answer != PrecheckOpenAtItem) return answer != PrecheckRefused;
  if (step.kind == StepKind::Gap) return forbidStep(step);
  StepBoxes boxes;
  if (!findStepBoxes(ctx, step, boxes)) return true;
  const bool horizontal = groupOfStep(ctx, step).horizontal != 0;
  if (step.kind != StepKind::LineBreak) return addGapCost(ctx, step, boxes, horizontal);
  // A line break is forbidden if the new box still reaches beyond the start of the previous one,
  // by x in a row and by y in a column.
  const bool goesOn = Stretch(boxes.previous, horizontal).min < Stretch(boxes.current, horizontal).max;
  return !goesOn || forbidStep(step);
}

bool StrokeStatsModel::addGapCost(Context& ctx, PathStep& step, const StepBoxes& boxes, bool horizontal) const {
  const Parameters& p = parameters_;
  const Stretch previous(boxes.previous, horizontal), current(boxes.current, horizontal);
  const bool joins = step.kind == StepKind::Join;
  if (current.max < previous.min) {
    // Back to the start of a new line. A space there wins the tie with a join.
    if (joins) step.lineBreakJoined = 1;
    if (!joins) addCost(*step.cost, -1);
    return true;
  }
  // Measured in typical sizes: from 100 to 130 with size 60 is 0.5. It is negative when the boxes
  // overlap.
  const f32 gap = (current.min - previous.max) / attached_.view.typicalSize(ctx);
  if (joins) return !p.gapCostForKind0 || addToStep(step, hingeCost(p.gapSlope, p.kind0GapCentre, gap));
  if (!fitsStepTables(step)) return forbidStep(step);
  // The negated slope turns the hinge round: a join pays for a gap that is too wide, a break for
  // one that is too narrow.
  return addToStep(step, hingeCost(-p.gapSlope, p.gapCentres[step.row][step.column], gap));
}

bool StrokeStatsModel::addStepGeometryCost(Context& ctx, PathStep& step) {
  return stepCache_.addCost(ctx, step, StepCostCache::Part::Geometry, [&] { return priceGeometry(ctx, step); });
}

bool StrokeStatsModel::priceGeometry(Context& ctx, PathStep& step) const {
  const Parameters& p = parameters_;
  if (step.kind == StepKind::Enclose) return addEnclosureCost(ctx, step, {p.containWeight, p.overlapWeight});
  const ShapeBand* previousBand = bandOfShape(*classes_.get(), step.previousClass);
  const ShapeBand* band = bandOfShape(*classes_.get(), step.currentClass);
  StepBoxes boxes;
  if (!previousBand || !band || !findStepBoxes(ctx, step, boxes)) return true;
  const bool horizontal = groupOfStep(ctx, step).horizontal != 0;
  const Stretch previous(boxes.previous, horizontal), current(boxes.current, horizontal);
  // The new box lies wholly before the previous one, as at the start of a new line, so neither
  // cell nor distance is compared.
  if (previous.min > current.max) return true;

  // Both should suggest the same cell, and in a row the same top of it.
  const CellShare previousShare(*previousBand), share(*band);
  const f32 size = attached_.view.typicalSize(ctx);
  // Each height divided by its share gives the cell that the shape suggests. Heights of 30 and 44
  // with shares 0.6 and 0.8 suggest 50 and 55, an error of 5.
  const f32 sizeError = heightOf(boxes.previous) / previousShare.height - heightOf(boxes.current) / share.height;
  const f32 topError = (boxes.previous.minY - size * previousShare.top) - (boxes.current.minY - size * share.top);
  f32 mismatch = 0.25f * p.sizeWeight * std::abs(sizeError) / size;
  // In a column the tops differ by nature, so they count only in a row.
  if (horizontal) mismatch += 0.75f * p.positionWeight * std::abs(topError) / size;

  const bool apart = previous.max < current.min;
  const f32 distance = std::abs(previous.max - current.min) / size;
  // With a spanGapOffset of 0.3, a gap of 0.1 gives 0.2 and is priced by the close weight. A gap
  // of 0.5 gives -0.2 and takes the far weight, which lowers the cost if that weight is positive.
  // Overlapping boxes are priced by the overlap itself.
  const f32 closeness = apart ? p.spanGapOffset - distance : distance;
  const Cost closenessCost = roundedCost(closeness * (closeness > 0 ? p.spanGapWeightClose : p.spanGapWeightFar));
  // Added in 64 bits, so that two large costs are clamped instead of overflowing.
  return addToStep(step, clampTo<Cost>(i64(roundedCost(mismatch)) + closenessCost));
}

constinit const HypothesisModel::Methods StrokeStatsModel::table = hypothesisModelMethods<StrokeStatsModel>();
// The last entry is empty and marks the end of the list.
constinit const InterfaceEntry StrokeStatsModel::interfaces[] = {
    {Persistable::interfaceId, &persistable<StrokeStatsModel>}, {}};

}  // namespace tavorine
