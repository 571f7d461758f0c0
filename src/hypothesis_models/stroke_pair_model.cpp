/*
 * Prices hypotheses and steps for writing in which each stroke is a segment of its own. Attaching
 * sets up the pair costs if there are weights, and starting a group empties their cache and fixes
 * the range of strokes. A hypothesis pays for the joins within it and, if it is the first on a
 * guide, for its size and place; a step pays for the break between two characters, for their gap
 * and for how badly their sizes and heights agree. Without weights the stroke lists stay empty and
 * pairs cost 0, while the prices from boxes still apply.
 */
#include "hypothesis_models/stroke_pair_model.h"

#include <cmath>

#include "engines/networks/stored_blob.h"
#include "hypothesis_models/shared/cost_curves.h"

namespace tavorine {

namespace {

constexpr f32 EnclosureWeight = 5;

/// No new line can begin within such a group.
bool liesOnOneLine(const InkSegment& group) {
  return group.groupClass == InkGroupClass::Word || group.groupClass == InkGroupClass::Line;
}

}  // namespace

// The copy shares the weights through the pointer in its parameters and borrows the classes, so
// whatever owns these has to outlive it.
bool HypothesisModel579::init(Context&, const HypothesisModel579& source) {
  parameters_ = source.parameters_;
  classes_.borrow(source.classes_);
  return true;
}

bool HypothesisModel579::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  // From here ownWeights_ holds the blob, while the pointer in the parameters is what the other
  // methods read.
  ownWeights_ = {ctx, block.pairWeights};
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

// Reading and writing run through this one sequence, so its order is the stored format. A field
// that is moved or added without a version check makes stored models unreadable.
template <class Form>
bool HypothesisModel579::storedForm(Form& form) {
  Parameters& p = parameters_;
  return storedNumbers(form, p.pairFeatureMask, p.pairFeatureShift) && storedWeights(form) &&
         storedNumbers(form, p.alwaysCentre, p.alwaysScale, p.pairTargetSize, p.limitMinSpan, p.pairCostLimit) &&
         classes_.storedForm(form, attached_.labelSource) &&
         storedNumbers(form, p.positionWeight, p.sizeWeight, p.offsetCap) &&
         storedSince(form, 265, p.useStepCosts, 1) &&
         storedNumbers(form, p.wideGapThreshold, p.narrowGapThreshold, p.backThreshold, p.offsetThreshold) &&
         storedStepTable(form, p.breakGapThresholds) && storedNumbers(form, p.gapPenaltySlope, p.narrowGapSlope);
}

template <class Form>
bool HypothesisModel579::storedWeights(Form& form) {
  u8 present = parameters_.pairWeights != nullptr;
  if (!form.number(present)) return false;
  if constexpr (Form::reading) {
    // The network was made from the old weights and must go before they do.
    pairs_.release();
    ownWeights_.reset();
    const bool loaded = !present || storedBlob(form, ownWeights_);
    // Set even when loading failed, so that the parameters never point to the blob just released.
    parameters_.pairWeights = ownWeights_.get();
    return loaded;
  } else {
    // Written through the parameters, as a copy has weights to store but owns none.
    return !present || storedBlob(form, parameters_.pairWeights);
  }
}

u32 HypothesisModel579::memorySize(Context& ctx) {
  return classes_.memorySize() + (parameters_.pairWeights ? parameters_.pairWeights->blobMemorySize(ctx) : 0);
}

bool HypothesisModel579::attach(Context& ctx, const ModelAttachment& attachment) {
  const Parameters& p = parameters_;
  noPruning_ = attachment.noPruning != 0;
  return CachedModelBase::attach(ctx, attachment) &&
         (!p.pairWeights || pairs_.setUp(ctx, *p.pairWeights, p.pairFeatureMask, p.pairFeatureShift,
                                         {p.alwaysCentre != 0, p.alwaysScale != 0, p.pairTargetSize}));
}

bool HypothesisModel579::beginGroup(Context& ctx, u32 group) {
  // The cache knows strokes by number alone, so costs from another ink would be taken for this
  // one's.
  pairs_.forget();
  const InkSegment& strokes = *attached_.view.segment(ctx, group);
  firstStroke_ = strokes.firstStroke;
  // Both ends belong to the group: strokes 3 to 5 make 3 segments.
  strokeCount_ = strokes.lastStroke - strokes.firstStroke + 1;
  return true;
}

// ---- pairs of strokes ----

std::span<const Piece> HypothesisModel579::pairedStrokes(Context& ctx, i32 position, u32 hypothesis) const {
  if (!pairs_.isSetUp() || position == StartPosition) return {};
  HypothesisLattice& lattice = *attached_.lattice;
  const u32 node = lattice.nodeOf(ctx, position, hypothesis);
  return lattice.nodeKind(ctx, node) == NodeKind::Ink ? lattice.nodePieces(ctx, node) : std::span<const Piece>();
}

Cost HypothesisModel579::breakCost(Context& ctx, std::span<const Piece> before, std::span<const Piece> after) {
  if (before.empty() || after.empty()) return 0;
  // Only the two strokes that meet at the border are compared, the last one before it and the
  // first one after it.
  return pairs_.strokePairCosts(ctx, attached_.ink(ctx), before.back().stroke, after.front().stroke).breakCost;
}

/// Takes the dearest break on each side.
bool HypothesisModel579::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  HypothesisLattice& lattice = *attached_.lattice;
  const u8 span = lattice.spanOf(ctx, position, hypothesis);
  // A span counts the segments beyond the first, so a hypothesis of a single stroke has span 0.
  if (noPruning_ || span < parameters_.limitMinSpan) return false;
  const std::span<const Piece> strokes = pairedStrokes(ctx, position, hypothesis);
  Cost before = 0, after = 0;
  for (u16 i = 0, count = lattice.predecessorCount(ctx, position, hypothesis); i < count; i++) {
    const u16 predecessor = lattice.predecessorAt(ctx, position, hypothesis, i);
    // Predecessors end just before this hypothesis starts. At position 4 with span 1 it covers
    // segments 3 and 4, and they end at 4 - 1 - 1 = 2.
    before = std::max(before, breakCost(ctx, pairedStrokes(ctx, position - 1 - span, predecessor), strokes));
  }
  for (u16 i = 0, count = lattice.successorCount(ctx, position, hypothesis, 0); i < count; i++) {
    const u16 successor = lattice.successorAt(ctx, position, hypothesis, 0, i);
    after = std::max(after, breakCost(ctx, strokes, pairedStrokes(ctx, position + 1, successor)));
  }
  // A single neighbour with a dear break is enough to drop the hypothesis, however cheap the
  // others are. A sum equal to the limit is kept.
  return before + pairs_.innerJoinCost(ctx, attached_.ink(ctx), strokes) + after > parameters_.pairCostLimit;
}

// ---- hypotheses ----

/// Only the first character is held to a guide; the others follow from step to step.
HypothesisModel579::Placement HypothesisModel579::placementOf(Context& ctx, i32 position, u32 hypothesis) {
  Placement placement;
  // Without a box the join cost stays 0 and the line unknown, so each shape costs 0.
  if (!attached_.findBox(ctx, position, hypothesis, placement.box)) return placement;
  placement.joinCost = pairs_.innerJoinCost(ctx, attached_.ink(ctx), pairedStrokes(ctx, position, hypothesis));
  // Span and position are equal only if the hypothesis starts at segment 0: one at position 2 with
  // span 2 covers segments 0 to 2.
  if (attached_.lattice->spanOf(ctx, position, hypothesis) != position) return placement;
  const InkSegment& group = attached_.groupOfHypothesis(ctx, position, hypothesis);
  // A line that does not come from a guide is passed over, and the guide cell is tried instead.
  if (const LineMetrics* line = attached_.lineOf(ctx, group); line && line->fromGuide) {
    placement.line = GlyphLine::of(*line);
  } else if (const GapGuide* cell = guideOf(ctx, group)) {
    placement.line = GlyphLine::of(*cell);
  }
  return placement;
}

Cost HypothesisModel579::costAsShape(const Placement& placement, u8 shape) const {
  // This is a copy, so adding to the cost leaves the placement fit for the next shape.
  auto [cost, box, line] = placement;
  const ShapeBand* band = bandOfShape(*classes_.get(), shape);
  if (!band || !line.known()) return cost;
  // The box's middle is measured from the base in line heights. A box from 70 to 90 on a line with
  // base 100 and height 50 lies at (80 - 100) / 50 = -0.4, which is held against the middle of the
  // band.
  const f32 placeError = std::abs(((box.maxY + box.minY) / 2 - line.base) / line.height - middleOfBand(*band));
  f32 sizeError = std::abs((box.maxY - box.minY) / line.height - band->height);
  // A dot should be about as wide as it is high, so its width is held to the band's height as
  // well. This sets it apart from a flat stroke of the same height.
  if (classes_.get()->shapeCodes[shape] == ShapeDot)
    sizeError += std::abs((box.maxX - box.minX) / line.height - band->height);
  addCost(cost, roundedCost(sizeError * parameters_.sizeWeight + placeError * parameters_.positionWeight));
  return cost;
}

Cost HypothesisModel579::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8 shape) {
  return costAsShape(placementOf(ctx, position, hypothesis), shape);
}

bool HypothesisModel579::hypothesisCosts(Context& ctx, Cost* out, i32 position, u16 hypothesis) {
  // Box, joins and line do not depend on the shape, so they are found once for all shapes.
  const Placement placement = placementOf(ctx, position, hypothesis);
  for (u8 shape = 0; shape < classCount(ctx); shape++) out[shape] = costAsShape(placement, shape);
  return true;
}

// ---- steps ----

bool HypothesisModel579::addStepCost(Context& ctx, PathStep& step) {
  // With the step costs switched off, the step passes at no cost.
  return !parameters_.useStepCosts || stepCache_.addCost(ctx, step, StepCostCache::Part::SpacingAndLineJoin,
                                                         [&] { return priceSpacing(ctx, step); });
}

bool HypothesisModel579::priceSpacing(Context& ctx, PathStep& step) const {
  // This relies on the order of the step kinds: those after Gap pass here without a price.
  if (step.kind > StepKind::Gap) return true;
  const i8 answer = attached_.lattice->precheckStep(ctx, step);
  if (answer != PrecheckOpen) return answer != PrecheckRefused;
  if (step.kind == StepKind::Gap) return forbidStep(step);
  StepBoxes boxes;
  if (!findStepBoxes(ctx, step, boxes)) return true;
  // A line break needs a new box that ends no farther right than the previous one begins. If that
  // one begins at 200, a box ending at 150 passes and one ending at 210 is forbidden.
  if (step.kind == StepKind::LineBreak) return !(boxes.previous.minX < boxes.current.maxX) || forbidStep(step);
  // The same move back rules out a join, while a break passes free.
  if (boxes.current.maxX < boxes.previous.minX) return step.kind != StepKind::Join || forbidStep(step);
  GlyphPair pair;
  return !pair.read(*classes_.get(), step, boxes.previous, boxes.current) || addGapPenalty(ctx, step, pair);
}

/// The worst of up to three hinges.
bool HypothesisModel579::addGapPenalty(Context& ctx, PathStep& step, const GlyphPair& pair) const {
  const Parameters& p = parameters_;
  const InkSegment& group = groupOfStep(ctx, step);
  // On one line a difference in height cannot point to a new line, so it is left out there.
  const bool judgesOffset = !(group.kind() == SegmentKind::StrokeGroup && liesOnOneLine(group));
  const f32 unit = pair.unit(), slope = p.gapPenaltySlope;
  // A box that begins at 130 after one that ends at 100 has a gap of 0.5 for a unit of 60. Overlap
  // makes the gap negative.
  const f32 gap = (pair.current.box.minX - pair.previous.box.maxX) / unit;
  const f32 offset = std::abs(pair.current.baseline() - pair.previous.baseline()) / unit;
  if (step.kind == StepKind::Join) {
    return addToStep(step, std::max({hingeCost(slope, p.wideGapThreshold, gap),
                                     hingeCost(-p.narrowGapSlope, p.narrowGapThreshold, gap),
                                     judgesOffset ? hingeCost(slope, p.offsetThreshold, offset) : 0}));
  }
  // This has to come before the table is read, as row and column index it directly.
  if (!fitsStepTables(step)) return forbidStep(step);
  const f32 threshold = p.breakGapThresholds[step.row][step.column];
  // The difference is at most 0 here, because priceSpacing has already settled steps to a box
  // wholly to the left.
  const f32 back = (pair.previous.box.minX - pair.current.box.maxX) / unit;
  return addToStep(step, std::max({hingeCost(-slope, threshold, gap), hingeCost(-slope, p.backThreshold, back),
                                   judgesOffset ? hingeCost(-slope, p.offsetThreshold, offset) : 0}));
}

bool HypothesisModel579::addStepGeometryCost(Context& ctx, PathStep& step) {
  return stepCache_.addCost(ctx, step, StepCostCache::Part::Geometry, [&] { return priceGeometry(ctx, step); });
}

bool HypothesisModel579::priceGeometry(Context& ctx, PathStep& step) {
  const Parameters& p = parameters_;
  const bool encloses = step.kind == StepKind::Enclose;
  // After an enclosure the stroke to compare with comes from the hypothesis at which the enclosure
  // started, not from the one just before this step.
  const std::span<const Piece> before =
      encloses ? pairedStrokes(ctx, step.previousStartPosition, step.previousStartHypothesis)
               : pairedStrokes(ctx, step.previousPosition, step.previousHypothesis);
  if (!addToStep(step, breakCost(ctx, before, pairedStrokes(ctx, step.position, step.hypothesis)))) return false;
  if (encloses) return addEnclosureCost(ctx, step, {EnclosureWeight, EnclosureWeight});

  StepBoxes boxes;
  GlyphPair pair;
  if (!findStepBoxes(ctx, step, boxes) || !pair.read(*classes_.get(), step, boxes.previous, boxes.current)) return true;
  const bool oneLine = liesOnOneLine(groupOfStep(ctx, step));
  // On a new line the heights of the two characters have nothing to do with each other, so only
  // their sizes are compared.
  const bool newLine = !oneLine && boxes.previous.minX > boxes.current.maxX;
  const auto costBeside = [&](const Glyph& glyph, const Glyph& other) {
    const f32 size = glyph.sizeErrorBeside(other) * p.sizeWeight, place = glyph.placeErrorBeside(other);
    // Where the group may hold several lines, the place error is capped. With an offsetCap of 1,
    // an error of 3 counts as 1 there but as 3 on a single line.
    return roundedCost(newLine ? size : size + (oneLine ? place : std::min(place, p.offsetCap)) * p.positionWeight);
  };
  return addToStep(step, clampTo<Cost>(pair.sumOfCosts(costBeside(pair.previous, pair.current),
                                                       costBeside(pair.current, pair.previous))));
}

constinit const HypothesisModel::Methods HypothesisModel579::table = hypothesisModelMethods<HypothesisModel579>();
constinit const InterfaceEntry HypothesisModel579::interfaces[] = {
    {Persistable::interfaceId, &persistable<HypothesisModel579>}, {}};

}  // namespace tavorine
