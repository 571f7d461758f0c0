// What the input itself says about a step, before any model looks at the ink: a typed space forbids a join, a line
// break allows a space, two boxes hold two characters. Only within a group, or beside an item, is the step left open.
#pragma once

#include "lattice/lattice_builder.h"

namespace tavorine {

/// For one step. A check that refuses makes the step's cost impossible; one that accepts may have added to it.
class StepPrecheck {
 public:
  StepPrecheck(Context&, const LatticeParameters&, const LatticeSources&, const LatticeGraph&, PathStep&);

  Precheck join();
  Precheck lineBreak();
  Precheck space() { return anySpace(StepKind::Space); }
  Precheck noBreakSpace() { return anySpace(StepKind::NoBreakSpace); }
  Precheck gap();

 private:
  Precheck joinAcrossGroups();
  Precheck anySpace(StepKind);
  Precheck spaceAcrossGroups(StepKind);
  Precheck besideItem() const;

  bool inSameGroup() const { return previous_.group == current_.group; }
  bool bothInk() const { return previous_.isInk() && current_.isInk(); }
  bool bothAreCharacters() const;
  const InkSegment& groupOf(const LatticeNode& node) const { return *sources_.view.segment(ctx, node.group); }
  InkGroupClass strokeGroupClass() const;
  bool labelsHaveNoCase() const;
  bool inPattern() const { return step_.groupKind == SearchGroupKind::Pattern; }

  Precheck refuse();
  Precheck add(Cost);
  Precheck addProbability(f32);
  Precheck addFromTable(const StepTable<Cost>&, Cost cap = CostImpossible);

  Context& ctx;
  const LatticeParameters& parameters_;
  const LatticeSources& sources_;
  PathStep& step_;
  const SeparatorInfo& separators_;
  const LatticeNode &previous_, &current_;
};

}  // namespace tavorine
