/*
 * Lays ligatures over a chain that has one hypothesis at each position. A hypothesis is known by
 * the position where it ends, so questions about its beginning go to the inner lattice at
 * `firstPosition` and those about its end at the position itself, in both cases with hypothesis 0.
 * Steps that touch a ligature are split into steps between single letters. The split needs the
 * labels that `attach` reads, so `attach` has to come before the prechecks.
 */
#include "lattice/lam_alef_lattice_view.h"

#include "lattice/label_keys.h"

namespace tavorine {
namespace {

constexpr u16 Ligature = LamAlefSplitter::LigatureHypothesis;

/// Where a hypothesis begins.
i32 firstPosition(i32 position, u32 hypothesis) {
  // A ligature at position 5 covers nodes 4 and 5 and so begins at 4. `hypothesisCount` offers
  // none at position 0, which keeps the result from falling below 0.
  return hypothesis == Ligature ? position - 1 : position;
}

}  // namespace

bool LamAlefLatticeView::attach(Context& ctx, const LatticeAttachment& attachment) {
  labels_ = LamAlefLabels::of(ctx, attachment.labelSource);
  // The other methods use the inner lattice without a test, so a view that has none must fail
  // here.
  return inner() && inner()->attach(ctx, attachment);
}

u16 LamAlefLatticeView::predecessorCount(Context& ctx, i32 position, u32 hypothesis) {
  return inner()->predecessorCount(ctx, firstPosition(position, hypothesis), 0);
}

u16 LamAlefLatticeView::predecessorAt(Context& ctx, i32 position, u32 hypothesis, u16 index) {
  return inner()->predecessorAt(ctx, firstPosition(position, hypothesis), 0, index);
}

u32 LamAlefLatticeView::nodeOf(Context& ctx, i32 position, u32 hypothesis) {
  // No single node of the chain stands for both letters.
  return hypothesis == 0 ? inner()->nodeOf(ctx, position, 0) : NoNode;
}

i32 LamAlefLatticeView::startKeyOf(Context& ctx, i32 position, u32 hypothesis) {
  return inner()->startKeyOf(ctx, firstPosition(position, hypothesis), 0);
}

i32 LamAlefLatticeView::endKeyOf(Context& ctx, i32 position, u32) {
  return inner()->endKeyOf(ctx, position, 0);
}

bool LamAlefLatticeView::groupLabelKind(Context& ctx, i32 position, i32 hypothesis, InkMark* mark, f32* weight) {
  // The chain knows no ligature, so this one is answered here and the inner lattice is not asked.
  if (hypothesis != Ligature) return inner()->groupLabelKind(ctx, position, hypothesis, mark, weight);
  *mark = NoInkMark;
  *weight = 0;
  return true;
}

bool LamAlefLatticeView::startsAtStrokeStart(Context& ctx, i32 position, u32 hypothesis) {
  return inner()->startsAtStrokeStart(ctx, firstPosition(position, hypothesis), 0);
}

i32 LamAlefLatticeView::separatorLabelsBefore(Context& ctx, Label* labels, i32 end, i32 previousPosition, u16,
                                              Label previousLabel, i32 position, u16 hypothesis, Label label,
                                              MarkerKind kind) {
  // Asked for at the node that the ligature begins with. The previous hypothesis goes in as 0
  // because it ends at `previousPosition` whether it is a ligature or not.
  return inner()->separatorLabelsBefore(ctx, labels, end, previousPosition, 0, previousLabel,
                                        firstPosition(position, hypothesis), 0, label, kind);
}

// A step that is split needs a clear yes for each of its parts.
template <auto Slot>
i8 LamAlefLatticeView::precheck(Context& ctx, PathStep& step) {
  const auto check = [&](PathStep& part) { return (inner()->methods().*Slot)(ctx, inner(), part); };
  // Without a ligature at either end the inner answer is handed on as it is, so it need not be one
  // of the two values that a split step returns.
  if (step.hypothesis != Ligature && step.previousHypothesis != Ligature) return check(step);
  const LamAlefSplitter splitter(labels_,
                                 {.movesPreviousPosition = true, .clearsPreviousHypothesis = true, .joins = false});
  // A part that gets any answer but PrecheckAccepted makes the whole step refused.
  const bool accepted = splitter.split(ctx, step, [&](PathStep& part) { return check(part) == PrecheckAccepted; });
  return accepted ? PrecheckAccepted : PrecheckRefused;
}

constinit const HypothesisLattice::Methods LamAlefLatticeView::table = [] {
  Methods methods = forwardedMethods();
  methods.object = objectMethods<LamAlefLatticeView>();
  methods.attach = slot<&LamAlefLatticeView::attach>;
  // The index of a hypothesis is its span, so one function serves both slots: spans 0 and 1 make a
  // limit of 2, and position 0 has span 0 alone.
  methods.spanLimitAt = slot<&LamAlefLatticeView::hypothesisCount>;
  methods.hypothesisCount = slot<&LamAlefLatticeView::hypothesisCount>;
  methods.predecessorCount = slot<&LamAlefLatticeView::predecessorCount>;
  methods.predecessorAt = slot<&LamAlefLatticeView::predecessorAt>;
  methods.nodeOf = slot<&LamAlefLatticeView::nodeOf>;
  methods.startKeyOf = slot<&LamAlefLatticeView::startKeyOf>;
  methods.endKeyOf = slot<&LamAlefLatticeView::endKeyOf>;
  // One key is enough for a ligature, since its index goes into the key: position 5 with
  // hypothesis 1 gives 1 << 21 | 5, which is 2097157.
  methods.packLabelKey = slot<&packSingleKey>;
  methods.groupLabelKind = slot<&LamAlefLatticeView::groupLabelKind>;
  methods.startsAtStrokeStart = slot<&LamAlefLatticeView::startsAtStrokeStart>;
  methods.precheckStep0 = slot<&LamAlefLatticeView::precheck<&Methods::precheckStep0>>;
  methods.precheckStep1 = slot<&LamAlefLatticeView::precheck<&Methods::precheckStep1>>;
  methods.precheckStep2 = slot<&LamAlefLatticeView::precheck<&Methods::precheckStep2>>;
  methods.precheckStep3 = slot<&LamAlefLatticeView::precheck<&Methods::precheckStep3>>;
  methods.precheckStep4 = slot<&LamAlefLatticeView::precheck<&Methods::precheckStep4>>;
  methods.separatorLabelsBefore = slot<&LamAlefLatticeView::separatorLabelsBefore>;
  return methods;
}();

constinit const InterfaceEntry LamAlefLatticeView::interfaces[] = {
    {Persistable::interfaceId, &persistable<LamAlefLatticeView>},
    {SingleRunInterface::interfaceId, &latticeViewRun},
    {}};

}  // namespace tavorine
