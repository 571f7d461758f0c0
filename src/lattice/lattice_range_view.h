// LatticeRangeView: offers every run of up to `spanCount` nodes of a chain as one hypothesis, which is known by the
// node that it ends with, and can show one more position behind the last for the end of the text.
#pragma once

#include <algorithm>

#include "lattice/lattice_view.h"

namespace tavorine {

class LatticeRangeView final : public LatticeView {
 public:
  static constexpr u32 typeId = TypeId::LatticeRangeView;

  struct Parameters {
    HypothesisLattice* inner;  ///< taken over
    u32 spanCount;             ///< its low byte; it is not stored
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 8);

  bool init(Context&) { return true; }
  bool init(Context&, const LatticeRangeView& source);
  bool init(Context&, const Parameters&);

  u32 positionCount(Context&);
  u8 spanLimitAt(Context&, i32 position) { return u8(std::min<u32>(u32(position) + 1, spanCount_)); }
  u8 spanClassesAt(Context& ctx, i32 position) {
    return position == StartPosition ? spanCount_ : spanLimitAt(ctx, position);
  }
  u32 packLabelKey(Context&, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out, u32 capacity);
  bool groupLabelKind(Context&, i32 position, i32 hypothesis, InkMark* mark, f32* weight);
  bool startsAtStrokeStart(Context& ctx, i32 position, u32) { return inner()->startsAtStrokeStart(ctx, position, 0); }
  i32 separatorLabelsBefore(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousHypothesis,
                            Label previousLabel, i32 position, u16 hypothesis, Label label, MarkerKind kind);
  void setEndOption(Context&, const u8* hideEnd) { hidesEnd_ = *hideEnd != 0; }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// What the inner lattice says of the position's one hypothesis; -1 at the end.
  template <auto Slot>
  i32 ofLastNode(Context&, i32 position, u32 hypothesis);
  template <auto Slot>
  i8 precheck(Context&, PathStep&);

  u8 spanCount_ = 0;
  bool hidesEnd_ = true;
  i32 endPosition_ = -2;  ///< none until `positionCount` has been asked
};

}  // namespace tavorine
