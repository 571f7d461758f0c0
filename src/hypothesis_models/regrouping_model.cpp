#include "hypothesis_models/regrouping_model.h"

#include <cmath>

#include "core/object/making.h"
#include "hypothesis_models/shared/box_costs.h"
#include "hypothesis_models/shared/cost_curves.h"
#include "hypothesis_models/shared/inner_gaps.h"

namespace tavorine {
namespace {

constexpr u32 WholeStrokesInput = 1;  ///< input flags that say: letters are not joined
constexpr f32 NoStrokeValue = -1, NeutralStrokeValue = 1;

}  // namespace

// ---- life ----

bool HypothesisModel673::init(Context& ctx, const HypothesisModel673& source) {
  parameters_ = source.parameters_;
  classes_.borrow(source.classes_);
  pieceSource_ = createInnerObject(ctx, source.pieceSource_.get(), this);
  segmenter_ = createInnerObject(ctx, source.segmenter_.get(), this);
  return bool(pieceSource_) == bool(source.pieceSource_) && bool(segmenter_) == bool(source.segmenter_);
}

bool HypothesisModel673::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  pieceSource_ = {ctx, block.pieceSource};
  segmenter_ = {ctx, block.segmenter};
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool HypothesisModel673::storedForm(Form& form) {
  Parameters& p = parameters_;
  if (!Form::reading && (!pieceSource_ || !segmenter_)) return form.ctx.fail(ErrorNotReady, this);
  return form.object(pieceSource_, HypothesisModel::familyId) && form.object(segmenter_, StrokeSegmentModel::typeId) &&
         storedNumbers(form, p.wideMinSpan, p.wideMinRatio) && classes_.storedForm(form) &&
         storedNumbers(form, p.sameLineOffset, p.sameLineWeight, p.boxFitWeight, p.overlapWeight, p.usePositionCost,
                       p.positionWeight, p.useVerticalConsistency, p.consistencyWeight, p.consistencyOffset,
                       p.consistencyCap) &&
         storedSince(form, 257, p.lineChangeCost) &&
         storedNumbers(form, p.skipLabelTest, p.innerGapCentre, p.defaultGapUnit, p.edgeGapCentre,
                       p.advanceThreshold) &&
         storedStepTable(form, p.gapCentres) &&
         storedNumbers(form, p.gapSlope, p.edgeFromRight, p.gapUnitFactor, p.matrixUnitFactor, p.innerGapCap, p.spare,
                       p.joinCostCap, p.breakCostCap);
}

bool HypothesisModel673::attach(Context& ctx, const ModelAttachment& attachment) {
  using GapStep = SpacingRules::GapStep;
  const Parameters& p = parameters_;
  noPruning_ = attachment.noPruning != 0;
  const SpacingRules rules{.curves = gapCurvesOf(p),
                           .edgeFromRight = p.edgeFromRight != 0,
                           .looseJoin = SpacingRules::LooseJoin::Instead,
                           .testsLabels = p.skipLabelTest == 0,
                           .advance = SpacingRules::Advance::Divided,
                           .advanceThreshold = p.advanceThreshold,
                           .gapStep = p.edgeFromRight ? GapStep::EdgeCostBetweenStrokes : GapStep::EdgeCost};
  return attachWith(ctx, attachment, rules) && pieceSource_ && segmenter_ && pieceSource_->attach(ctx, attachment);
}

// ---- segments ----

bool HypothesisModel673::beginGroup(Context& ctx, u32 group) {
  clearWideSequenceList(pieces_);
  boundaries_.clear();
  pieceStartFlags_.clear();
  strokeValues_.clear();
  const LineMetrics* line = attached_.lineOf(ctx, *attached_.view.segment(ctx, group));
  if (!line) return true;
  const f32 lineHeight = line->height;

  const bool wholeStrokes = attached_.view.inputFlags(ctx) == WholeStrokesInput;
  if (!(wholeStrokes ? collectWholeStrokes(ctx, group) : collectSourcePieces(ctx, group))) return false;
  return boundaries_.empty() ||
         (pieceStartFlags_.append(ctx, 1) && boundaries_.append(ctx, {boundaries_.last().stroke + 1, 0}) &&
          segmenter_->segmentPieces(ctx, pieces_, lineHeight, pieceStartFlags_, strokeValues_));
}

bool HypothesisModel673::collectWholeStrokes(Context& ctx, u32 group) {
  const InkSegment& segment = *attached_.view.segment(ctx, group);
  for (u32 stroke = segment.firstStroke; stroke != segment.lastStroke + 1; stroke++) {
    if (!addPiece(ctx, {stroke, 0, u32(attached_.ink(ctx).sequence(stroke).size())})) return false;
  }
  return true;
}

bool HypothesisModel673::collectSourcePieces(Context& ctx, u32 group) {
  if (!pieceSource_->beginGroup(ctx, group)) return false;
  bool anyValue = false;
  const u32 count = pieceSource_->segmentCount(ctx);
  for (u32 segment = 0; segment < count; segment++) {
    Piece piece{};
    pieceSource_->segmentPiece(ctx, segment, 0, &piece);
    if (piece.first >= piece.end) continue;
    const f32 value = attached_.view.strokeWeight(ctx, piece.stroke);
    anyValue |= value != NoStrokeValue;
    if (!addPiece(ctx, piece) || !strokeValues_.append(ctx, value == NoStrokeValue ? NeutralStrokeValue : value)) {
      return false;
    }
  }
  if (!anyValue) strokeValues_.clear();
  return true;
}

bool HypothesisModel673::addPiece(Context& ctx, const Piece& piece) {
  return insertWideSequence(ctx, pieces_, pieces_.count(), pointsOfPiece(attached_.ink(ctx), piece)) &&
         pieceStartFlags_.append(ctx, piece.first == 0) && boundaries_.append(ctx, {piece.stroke, piece.first});
}

u32 HypothesisModel673::segmentCount(Context& ctx) {
  return boundaries_.empty() ? 0 : u32(std::max(segmenter_->getSegmentCount(ctx), 0));
}

// A source whose pieces are not in the order of writing may give a segment that ends before it begins: it is empty.
u32 HypothesisModel673::segmentPieceCount(Context& ctx, u32 segment) {
  const PieceBoundary &from = boundaryOf(ctx, segment), &to = boundaryOf(ctx, segment + 1);
  if (std::pair(to.stroke, to.first) < std::pair(from.stroke, from.first)) return 0;
  return u8(to.stroke - from.stroke + (to.first != 0));
}

void HypothesisModel673::segmentPiece(Context& ctx, u32 segment, u32 index, Piece* piece) {
  const PieceBoundary &from = boundaryOf(ctx, segment), &to = boundaryOf(ctx, segment + 1);
  const u32 stroke = from.stroke + index;
  *piece = {stroke, index == 0 ? from.first : 0,
            to.stroke == stroke ? to.first + 1 : u32(attached_.ink(ctx).sequence(stroke).size())};
}

// ---- costs ----

// A whole stroke with a loop may be as wide as it likes: it may be drawn round something.
bool HypothesisModel673::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  HypothesisLattice& lattice = *attached_.lattice;
  const u32 node = lattice.nodeOf(ctx, position, hypothesis);
  if (noPruning_ || lattice.spanOf(ctx, position, hypothesis) < parameters_.wideMinSpan ||
      lattice.nodeKind(ctx, node) != NodeKind::Ink || attached_.isEnclosingStroke(ctx, node)) {
    return false;
  }
  const LineMetrics* line = attached_.lineOf(ctx, attached_.groupOfNode(ctx, node));
  Box box;
  return line && attached_.findNodeBox(ctx, node, box) &&
         parameters_.wideMinRatio < (box.maxX - box.minX + 1) / line->height;
}

Cost HypothesisModel673::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8 shape) {
  Cost cost = 0;
  writeCosts(ctx, position, hypothesis, shape, {&cost, 1});
  return cost;
}

bool HypothesisModel673::hypothesisCosts(Context& ctx, Cost* out, i32 position, u16 hypothesis) {
  writeCosts(ctx, position, hypothesis, 0, {out, classCount(ctx)});
  return true;
}

// The inner gaps, and how far top and bottom are from where each shape has them on the line.
void HypothesisModel673::writeCosts(Context& ctx, i32 position, u32 hypothesis, u32 firstShape, std::span<Cost> costs) {
  const Parameters& p = parameters_;
  std::ranges::fill(costs,
                    innerGapCost(ctx, attached_, position, hypothesis, {p.innerGapCentre, p.gapSlope, p.innerGapCap}));
  Box box;
  if (!p.usePositionCost || !attached_.findBox(ctx, position, hypothesis, box)) return;
  const LineMetrics* line = attached_.lineOf(ctx, attached_.groupOfHypothesis(ctx, position, hypothesis));
  if (!line) return;
  const f32 bottom = (box.maxY - line->baseline) / line->height, top = (box.minY - line->baseline) / line->height;
  for (u32 i = 0; i < costs.size(); i++) {
    if (const ShapeBand* band = bandOfShape(*classes_.get(), i32(firstShape + i))) {
      const f32 deviation = std::abs(bottom - band->bottom) + std::abs(top - (band->bottom - band->height));
      addCost(costs[i], roundedCost(p.positionWeight * deviation));
    }
  }
}

bool HypothesisModel673::addStepGeometryCost(Context& ctx, PathStep& step) {
  const Parameters& p = parameters_;
  if (step.kind == StepKind::Enclose) {
    return addReferenceBoxFitOnLine(ctx, attached_, step, {p.boxFitWeight, p.overlapWeight});
  }
  if (!p.useVerticalConsistency) return true;
  return addVerticalConsistency(ctx, attached_, *classes_.get(), step,
                                {.enabled = true,
                                 .weight = p.consistencyWeight,
                                 .offset = p.consistencyOffset,
                                 .cap = p.consistencyCap,
                                 .lineChangeCost = p.lineChangeCost,
                                 .rounded = false,
                                 .passesBackwardSteps = true,
                                 .sameLineOffset = p.sameLineOffset,
                                 .sameLineWeight = p.sameLineWeight});
}

constinit const HypothesisModel::Methods HypothesisModel673::table = hypothesisModelMethods<HypothesisModel673>();
constinit const InterfaceEntry HypothesisModel673::interfaces[] = {
    {Persistable::interfaceId, &persistable<HypothesisModel673>}, {}};

}  // namespace tavorine
