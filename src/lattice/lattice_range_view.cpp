/*
 * Reads a run of neighbouring nodes as one hypothesis, whose index is the number of nodes before
 * its last one. Most questions go to the inner lattice at the run's last node, the one about
 * separators at its first, `position - hypothesis`, and with hypothesis 0, since a chain has no
 * other. The position for the end of the text exists in this view alone. `positionCount` sets
 * `endPosition_`, so it must be asked before the methods that compare a position with it.
 */
#include "lattice/lattice_range_view.h"

#include "lattice/label_keys.h"

namespace tavorine {

bool LatticeRangeView::init(Context& ctx, const LatticeRangeView& source) {
  spanCount_ = source.spanCount_;
  return Decorator::init(ctx, source);
}

bool LatticeRangeView::init(Context& ctx, const Parameters& block) {
  spanCount_ = u8(block.spanCount);
  return Decorator::init(ctx, Decorator::Parameters{block.inner});
}

u32 LatticeRangeView::positionCount(Context& ctx) {
  const u32 count = inner() ? inner()->positionCount(ctx) : 0;
  // Noted even while the end is hidden. Seven nodes give an end position of 7 and a count of 8, or
  // of 7 when it is hidden; an empty lattice gets no position for the end.
  endPosition_ = count > 0 ? i32(count) : -1;
  return count > 0 && !hidesEnd_ ? count + 1 : count;
}

template <auto Slot>
i32 LatticeRangeView::ofLastNode(Context& ctx, i32 position, u32) {
  // The end is no position of the chain, so the inner lattice must not be asked about it.
  return position == endPosition_ ? -1 : i32((inner()->methods().*Slot)(ctx, inner(), position, 0));
}

// One key for each position that the hypothesis covers.
u32 LatticeRangeView::packLabelKey(Context&, i32 position, i32 hypothesis, u8, SegmentEntry* out, u32 capacity) {
  // The full count is returned even when `capacity` cuts the output short, so a caller can tell
  // that keys are missing. Position 5 with hypothesis 2 gives three keys, for positions 3, 4 and
  // 5.
  const u32 count = u32(hypothesis + 1);
  for (u32 i = 0; i < std::min(count, capacity); i++) out[i] = segmentEntry(position - hypothesis + i32(i), 0);
  return count;
}

bool LatticeRangeView::groupLabelKind(Context& ctx, i32 position, i32, InkMark* mark, f32* weight) {
  if (position != endPosition_) return inner()->groupLabelKind(ctx, position, 0, mark, weight);
  *mark = NoInkMark;
  *weight = 0;
  return false;
}

i32 LatticeRangeView::separatorLabelsBefore(Context& ctx, Label* labels, i32 end, i32 previousPosition, u16,
                                            Label previousLabel, i32 position, u16 hypothesis, Label label,
                                            MarkerKind kind) {
  // Position 8 with hypothesis 2 asks at node 6. The previous run ends at `previousPosition`
  // whatever its length, so that needs no shift.
  return inner()->separatorLabelsBefore(ctx, labels, end, previousPosition, 0, previousLabel, position - hypothesis, 0,
                                        label, kind);
}

template <auto Slot>
i8 LatticeRangeView::precheck(Context& ctx, PathStep& step) {
  // The chain must be shown hypothesis 0, but the step belongs to the caller, so both numbers are
  // put back below. The position is left alone: a run is checked by its last node and is not
  // split.
  const u16 hypothesis = std::exchange(step.hypothesis, 0), previous = std::exchange(step.previousHypothesis, 0);
  const i8 answer = (inner()->methods().*Slot)(ctx, inner(), step);
  step.hypothesis = hypothesis;
  step.previousHypothesis = previous;
  return answer;
}

constinit const HypothesisLattice::Methods LatticeRangeView::table = [] {
  Methods methods = forwardedMethods();
  methods.object = objectMethods<LatticeRangeView>();
  methods.positionCount = slot<&LatticeRangeView::positionCount>;
  // No run can begin before position 0: with a `spanCount` of 4, position 1 has 2 hypotheses and
  // position 9 has 4. The same number serves as the hypothesis count, as the index is the span.
  methods.spanLimitAt = slot<&LatticeRangeView::spanLimitAt>;
  methods.spanClassesAt = slot<&LatticeRangeView::spanClassesAt>;
  methods.hypothesisCount = slot<&LatticeRangeView::spanLimitAt>;
  methods.predecessorCount = always<65535>;  // it keeps no such lists
  methods.predecessorAt = always<65535>;
  methods.nodeOf = slot<&LatticeRangeView::ofLastNode<&Methods::nodeOf>>;
  methods.startKeyOf = slot<&LatticeRangeView::ofLastNode<&Methods::startKeyOf>>;
  methods.endKeyOf = slot<&LatticeRangeView::ofLastNode<&Methods::endKeyOf>>;
  methods.packLabelKey = slot<&LatticeRangeView::packLabelKey>;
  methods.groupLabelKind = slot<&LatticeRangeView::groupLabelKind>;
  methods.startsAtStrokeStart = slot<&LatticeRangeView::startsAtStrokeStart>;
  methods.precheckStep0 = slot<&LatticeRangeView::precheck<&Methods::precheckStep0>>;
  methods.precheckStep1 = slot<&LatticeRangeView::precheck<&Methods::precheckStep1>>;
  methods.precheckStep2 = slot<&LatticeRangeView::precheck<&Methods::precheckStep2>>;
  methods.precheckStep3 = slot<&LatticeRangeView::precheck<&Methods::precheckStep3>>;
  methods.precheckStep4 = slot<&LatticeRangeView::precheck<&Methods::precheckStep4>>;
  methods.separatorLabelsBefore = slot<&LatticeRangeView::separatorLabelsBefore>;
  // Takes the place of the shared table's entry, which ignores the option.
  methods.setEndOption = slot<&LatticeRangeView::setEndOption>;
  return methods;
}();

constinit const InterfaceEntry LatticeRangeView::interfaces[] = {
    {Persistable::interfaceId, &persistable<LatticeRangeView>}, {SingleRunInterface::interfaceId, &latticeViewRun}, {}};

}  // namespace tavorine
