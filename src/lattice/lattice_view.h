// What the views of a lattice share. Both lie over a chain, a lattice with one hypothesis at each position, and make up
// longer hypotheses whose index is their span.
#pragma once

#include "families/decorator.h"
#include "families/hypothesis_lattice.h"

namespace tavorine {

// Gives the views their common base: a `run` that builds the lattice underneath and a method table
// that passes most questions on to it. A view copies the table and then replaces the slots whose
// answer changes with longer hypotheses. What the table answers by itself rests on one rule, that
// the index of a hypothesis equals its span, so a view that numbers its hypotheses otherwise
// cannot use it unchanged.
class LatticeView : public Decorator<HypothesisLattice> {
 public:
  /// Builds the inner lattice.
  bool run(Context& ctx, Progress, void*) {
    // A missing inner lattice, or one that offers no SingleRunInterface, makes the run fail. The
    // progress argument is not handed on.
    const auto* building = inner() ? interfaceOf<SingleRunInterface>(ctx, inner()) : nullptr;
    return building && building->run(ctx, inner(), nullptr, nullptr) != 0;
  }

 protected:
  /// A table to start from: everything is the inner lattice's, except for what follows from the numbering.
  static constexpr Methods forwardedMethods() {
    // Since index and span are the same, there is one successor for each span and its index is
    // that span: after position 4, the successor of span 2 covers 5 to 7 and is hypothesis 2 at
    // position 7. Forwarded slots get the view's own numbers, so a view must replace those where
    // the chain has to be asked about hypothesis 0 or another position.
    return {
        .attach = forwarded<&Methods::attach>,
        .clear = forwarded<&Methods::clear>,
        .positionCount = forwarded<&Methods::positionCount>,
        .spanLimitAt = forwarded<&Methods::spanLimitAt>,
        .spanClassesAt = forwarded<&Methods::spanClassesAt>,
        .hypothesisCount = forwarded<&Methods::hypothesisCount>,
        .predecessorCount = forwarded<&Methods::predecessorCount>,
        .predecessorAt = forwarded<&Methods::predecessorAt>,
        .successorCount = always<1>,
        .successorAt = [](Context&, Self*, i32, u32, u8 span, u16) -> u16 { return span; },
        .nodeCount = forwarded<&Methods::nodeCount>,
        .nodeOf = forwarded<&Methods::nodeOf>,
        .spanOf = [](Context&, Self*, i32, u32 hypothesis) { return u8(hypothesis); },
        .nodeGroup = forwarded<&Methods::nodeGroup>,
        .nodeSecondGroup = forwarded<&Methods::nodeSecondGroup>,
        .nodeKind = forwarded<&Methods::nodeKind>,
        .nodePieces = forwarded<&Methods::nodePieces>,
        .nodeBox = forwarded<&Methods::nodeBox>,
        .nodeFlags = forwarded<&Methods::nodeFlags>,
        .nodeItem = forwarded<&Methods::nodeItem>,
        .startKeyOf = forwarded<&Methods::startKeyOf>,
        .endKeyOf = forwarded<&Methods::endKeyOf>,
        .packLabelKey = forwarded<&Methods::packLabelKey>,
        .groupLabelKind = forwarded<&Methods::groupLabelKind>,
        .positionOfKey = forwarded<&Methods::positionOfKey>,
        .startsAtStrokeStart = forwarded<&Methods::startsAtStrokeStart>,
        .isAlternative = always<0>,
        .directSeparatorCosts = forwarded<&Methods::directSeparatorCosts>,
        .separatorMarkAt = forwarded<&Methods::separatorMarkAt>,
        .precheckStep0 = forwarded<&Methods::precheckStep0>,
        .precheckStep4 = forwarded<&Methods::precheckStep4>,
        .precheckStep1 = forwarded<&Methods::precheckStep1>,
        .precheckStep2 = forwarded<&Methods::precheckStep2>,
        .precheckStep3 = forwarded<&Methods::precheckStep3>,
        .inkPointsBetween = forwarded<&Methods::inkPointsBetween>,
        .boxBetween = forwarded<&Methods::boxBetween>,
        .separatorLabelsBefore = forwarded<&Methods::separatorLabelsBefore>,
        .setEndOption = ignored,
        .stepGeometry = forwarded<&Methods::stepGeometry>,
        .nodeEndPoints = forwarded<&Methods::nodeEndPoints>,
        .setHypothesisMark = forwarded<&Methods::setHypothesisMark>,
        .forEachHypothesis = forwarded<&Methods::forEachHypothesis>,
    };
  }
};

// Both views list this one object, as `run` needs nothing beyond the base class.
inline constexpr SingleRunInterface latticeViewRun = {.run = slot<&LatticeView::run>};

}  // namespace tavorine
