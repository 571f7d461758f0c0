// LamAlefLatticeView: offers every two neighbouring nodes of a chain as hypothesis 1 of the second one's position, to
// be read as an Arabic ligature of lam and alef. Steps to and from it are checked letter by letter.
#pragma once

#include "families/lam_alef_splitter.h"
#include "lattice/lattice_view.h"

namespace tavorine {

class LamAlefLatticeView final : public LatticeView {
 public:
  static constexpr u32 typeId = TypeId::LamAlefLatticeView;

  bool attach(Context&, const LatticeAttachment&);
  u16 hypothesisCount(Context&, i32 position) { return position == 0 ? 1 : 2; }
  u16 predecessorCount(Context&, i32 position, u32 hypothesis);
  u16 predecessorAt(Context&, i32 position, u32 hypothesis, u16 index);
  u32 nodeOf(Context&, i32 position, u32 hypothesis);
  i32 startKeyOf(Context&, i32 position, u32 hypothesis);
  i32 endKeyOf(Context&, i32 position, u32 hypothesis);
  bool groupLabelKind(Context&, i32 position, i32 hypothesis, InkMark* mark, f32* weight);
  bool startsAtStrokeStart(Context&, i32 position, u32 hypothesis);
  i32 separatorLabelsBefore(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousHypothesis,
                            Label previousLabel, i32 position, u16 hypothesis, Label label, MarkerKind kind);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  template <auto Slot>
  i8 precheck(Context&, PathStep&);

  LamAlefLabels labels_;
};

}  // namespace tavorine
