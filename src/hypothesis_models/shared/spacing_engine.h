// SpacingEngine: joins and breaks between the hypotheses of a line, for all models that price them by the gap.
//
// The gap before a hypothesis is measured from its "lead": the furthest right that any path to it has come on its line.
// Each hypothesis takes that over from its predecessors, so one pass along the lattice finds all gaps, and all their
// costs are worked out then. A step of the decoder only reads one of them.
#pragma once

#include "hypothesis_models/shared/gap_costs.h"
#include "hypothesis_models/shared/lattice_ink.h"
#include "hypothesis_models/shared/per_hypothesis.h"

namespace tavorine {

/// Where the models differ.
struct SpacingRules {
  /// What a join inside a web address adds.
  enum class LooseJoin : u8 { Never, Instead, InAddition };
  /// A cost in whole units for a box that has moved on too little from the previous one.
  enum class Advance : u8 {
    None,
    Divided,
    MultipliedWhenTested,  ///< by a hundredth, which rounds otherwise, but only in steps with their tests
  };
  enum class GapStep : u8 {
    EdgeCost,
    EdgeCostBetweenStrokes,  ///< with their tests: only for ink that begins and ends with a stroke
    ImpossibleWhenOpen,      ///< after the pre-check
    ImpossibleWhenTested,    ///< without a pre-check; free in steps without their tests
  };

  GapCurves curves;
  /// Right to left, with its gaps measured from the furthest left that paths have come. Used when it has centres; then
  /// the lead does not pass through ink that is written that way.
  GapCurves leftwardCurves;
  bool withinGroupOnly = false;  ///< the lead comes from predecessors in the same group, not all on the same line
  bool edgeFromRight = false;

  LooseJoin looseJoin = LooseJoin::Never;
  bool testsLabels = false;  ///< between labels without case, join and space cost nearly the same
  bool breaksOnlyBetweenStrokes = true;
  bool openAtItemAccepts = false;  ///< that answer of the pre-check counts as a decision
  Advance advance = Advance::None;
  f32 advanceThreshold = 0;
  GapStep gapStep = GapStep::EdgeCost;
};

struct HypothesisSpacing {
  f32 lead;       ///< the largest right edge on the line up to and with this hypothesis
  f32 leftReach;  ///< the smallest left edge, likewise
  f32 reach;      ///< the left edge that its gap is measured to
  Box box;
  GapCosts costs;
};

class SpacingEngine {
 public:
  /// Whether breaks and gap labels are held to the ends of strokes.
  enum class Tests : u8 { With, Without };
  enum class Direction : u8 { Rightward, Leftward, Either };

  /// Forgets all records. `attached` is the model's own member.
  void attach(const LatticeInk& attached, const SpacingRules& rules);
  void clear();

  // A model makes its records in one of two ways.

  /// For the hypotheses of one span, after those of the positions before. Gaps reach to their own left edges.
  bool preparePosition(Context&, i32 position, u8 span);
  /// For all at once. Gaps reach to the leftmost ink that follows on the line, so that a bar which is drawn back over
  /// a gap closes it. Such records serve every decoding of the lattice and are not cleared between them.
  bool finishLattice(Context&);

  /// The lattice's pre-check, and where that leaves the step open its own cost; a hypothesis without a record has none.
  bool addStepCost(Context&, PathStep&, Tests, Direction = Direction::Rightward) const;

 private:
  struct Pricers;
  struct Edges;

  bool provide(Context&, i32 position);
  void findReaches(Context&, i32 position);
  void priceHypotheses(Context&, const Pricers&, i32 position, i32 onlySpan);
  void priceHypothesis(Context&, const Pricers&, i32 position, u32 hypothesis, u8 span, bool hasReach);
  Edges edgesBefore(Context&, i32 position, u32 hypothesis, u8 span, u32 node) const;
  bool hasLeftward() const { return rules_.leftwardCurves.gapCentres != nullptr; }

  bool passesStrokeTests(Context&, const PathStep&) const;
  Cost costOfGap(Context&, PathStep&, const GapCosts&) const;
  bool labelsHaveNoCase(Context&, const PathStep&) const;
  Cost advanceCost(const PathStep&, const Box& box, Tests) const;

  const LatticeInk* attached_ = nullptr;
  SpacingRules rules_;
  PerHypothesis<HypothesisSpacing> spacings_;
  PerHypothesis<GapCosts> leftwardCosts_;
  /// The hypotheses that were prepared last are free ink of the first group: the pre-check has nothing to say.
  bool plainLattice_ = false;
};

}  // namespace tavorine
