/*
 * Prices ink that has been cut into upright slices. Attaching hands the gap settings to the
 * spacing engine, and each group is then cut and its scratch space reserved before any of its
 * hypotheses are priced. Gaps between the pieces of one hypothesis are priced here, in line
 * heights. Gaps between hypotheses are left to the engine, and only enclosing steps get a geometry
 * cost.
 */
#include "hypothesis_models/slice_model.h"

#include "hypothesis_models/shared/box_costs.h"
#include "hypothesis_models/shared/cost_curves.h"

namespace tavorine {

bool HypothesisModel582::init(Context&, const HypothesisModel582& source) {
  parameters_ = source.parameters_;
  classes_.borrow(source.classes_);
  return true;
}

bool HypothesisModel582::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool HypothesisModel582::storedForm(Form& form) {
  Parameters& p = parameters_;
  // The order of this chain is the order of the stored numbers, and the first one that fails ends
  // it.
  return classes_.storedForm(form, attached_.labelSource) &&
         storedNumbers(form, p.boxFitWeight, p.overlapWeight, p.innerGapCentre, p.joinGapCentre, p.edgeGapCentre) &&
         storedStepTable(form, p.gapCentres) && form.number(p.gapSlope);
}

bool HypothesisModel582::attach(Context& ctx, const ModelAttachment& attachment) {
  const Parameters& p = parameters_;
  // The table of centres goes in by address, so it must stay in place while the engine is in use.
  // No leftward centres are given, so this model has no right-to-left costs.
  return attachWith(ctx, attachment,
                    {.curves = {.shape = GapCurves::Shape::Hinge,
                                .gapSlope = p.gapSlope,
                                .defaultGapUnit = p.joinGapCentre,
                                .edgeGapCentre = p.edgeGapCentre,
                                .gapCentres = &p.gapCentres},
                     .withinGroupOnly = true,
                     .breaksOnlyBetweenStrokes = false,
                     .openAtItemAccepts = true});
}

bool HypothesisModel582::beginGroup(Context& ctx, u32 group) {
  // Comes before the checks, so that a refused group does not keep the slices of the one before.
  cutter_.clear();
  const InkSegment& strokes = *attached_.view.segment(ctx, group);
  if (!requireLine(ctx, attached_.view, group) || i32(strokes.lastStroke) < i32(strokes.firstStroke) ||
      !cutter_.cut(ctx, attached_.ink(ctx), strokes.firstStroke, strokes.lastStroke)) {
    return false;
  }
  // Room for any hypothesis, since pricing one cannot report a failure.
  u32 mostPieces = UINT8_MAX;
  // The room starts at 255 and grows with the largest slice: slices of 3 and 300 pieces reserve
  // 300.
  for (u32 slice = 0; slice < cutter_.sliceCount(); slice++)
    mostPieces = std::max(mostPieces, cutter_.pieceCount(slice));
  return extents_.reserve(ctx, mostPieces);
}

/// Every stretch of x between the pieces that none of them covers.
Cost HypothesisModel582::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8) {
  HypothesisLattice& lattice = *attached_.lattice;
  const u32 node = lattice.nodeOf(ctx, position, hypothesis);
  if (lattice.nodeKind(ctx, node) != NodeKind::Ink) return 0;
  const std::span<const Piece> pieces = lattice.nodePieces(ctx, node);
  if (pieces.size() < 2) return 0;
  // Gaps are divided by the line height, so a hypothesis of several pieces cannot be priced
  // without a line.
  const LineMetrics* line = attached_.lineOf(ctx, attached_.groupOfNode(ctx, node));
  if (!line || !extents_.resizeForOverwrite(ctx, pieces.size())) return CostImpossible;

  std::ranges::transform(pieces, extents_.begin(), [&, &ink = attached_.ink(ctx)](const Piece& piece) {
    const Box box = boxOfPiece(ink, piece);
    return Extent{box.minX, box.maxX};
  });
  // The sweep below needs the pieces by left edge, whatever order they were written in.
  std::ranges::sort(extents_, {}, &Extent::left);
  Cost sum = 0;
  f32 reach = extents_[0].right;
  for (const Extent& extent : extents_) {
    const f32 gap = extent.left - reach;
    if (gap > 0) addCost(sum, hingeCost(parameters_.gapSlope, parameters_.innerGapCentre, gap / line->height));
    // A short piece inside a long one must not pull the reach back. With pieces 0 to 10, 2 to 4
    // and 13 to 20 the only gap is 3, not 9.
    reach = std::max(reach, extent.right);
  }
  return sum;
}

bool HypothesisModel582::addStepGeometryCost(Context& ctx, PathStep& step) {
  return step.kind != StepKind::Enclose ||
         addReferenceBoxFitOnLine(ctx, attached_, step, {parameters_.boxFitWeight, parameters_.overlapWeight});
}

constinit const HypothesisModel::Methods HypothesisModel582::table = hypothesisModelMethods<HypothesisModel582>();
constinit const InterfaceEntry HypothesisModel582::interfaces[] = {
    {Persistable::interfaceId, &persistable<HypothesisModel582>}, {}};

}  // namespace tavorine
