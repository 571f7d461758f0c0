// TerminalLabelCandidateModel: lets a text and its ink differ in length. It works on a lattice view whose hypothesis h
// covers h + 1 positions: the label is read on the last of them, and the others are ink that the text leaves out. A
// step may also skip letters that have no ink. Both cost something, struck-out ink hardly anything. After the last
// position comes one more, on which only the end of the text may stand.
#pragma once

#include "candidate_models/candidate_decorator.h"

namespace tavorine {

class TerminalLabelCandidateModel final : public CandidateDecorator {
 public:
  static constexpr u32 typeId = TypeId::TerminalLabelCandidateModel;
  struct Parameters {
    CandidateModel* inner;  ///< taken over
    u8 tableRows;
    u8 skipSlots;  ///< a step skips fewer letters than this
    u32 reserved;
  };

  bool init(Context&) { return true; }
  bool init(Context&, const TerminalLabelCandidateModel& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const CandidateModelAttachment&);
  /// The number of positions that the lattice does not show itself: 1 when it hides the final one.
  void setEndOption(Context&, const u8* hideEnd) { finalExtra_ = *hideEnd; }
  bool reset(Context&);

  bool stateWeight(Context&, i32 position, u32 hypothesis, f32* weight);
  /// The steps that follow are priced for this position and span.
  bool evaluatePosition(Context&, i32 position, u8 span, u8 reuse, LinguisticGraph*, HypothesisFilter accept,
                        void* user);
  void allowedLabels(Context&, i32 position, u32 hypothesis, u8* mask, i32 count);
  bool addStepCost(Context&, PathStep&);
  bool addStepCostCapped(Context&, PathStep&);
  Label candidateLabel(Context&, i32 position, u32 hypothesis, u16 rank);
  f32 candidateProbability(Context&, i32 position, u32 hypothesis, Label);
  f32 candidateDetail(Context&, i32 position, u32 hypothesis, Label, u8 index);
  Cost labelCost(Context&, const LabelCostQuery&);
  f32 firstCandidateDetail(Context&, i32 position, u32 hypothesis);
  /// The lattice's entries, with flags on ink that is left out, struck out or retraced.
  u32 packLabelKey(Context&, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out, u32 capacity);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  static constexpr Cost CoveredCost = 15 * CostUnit;        ///< a skipped letter that stands for left-out ink
  static constexpr Cost ExtraCost = 20 * CostUnit;          ///< one that has no ink at all
  static constexpr Cost PlainPositionCost = 20 * CostUnit;  ///< ink that stands for no letter
  static constexpr i32 NoPosition = -1;

  /// What it costs to leave the ink of a position out.
  struct PositionCost {
    Cost cost = PlainPositionCost;
    bool isStruckOut = false, isRetraced = false;
  };
  /// The positions that a hypothesis covers before its last one, the cheapest first; of equal ones the earlier.
  struct Window {
    i32 positions[UINT8_MAX];
    u32 count;
  };

  bool isFinal(i32 position) const { return u32(position) + 1 == positionLimit_; }
  PositionCost costAt(i32 position) const {
    return u32(position) < positionCosts_.count() ? positionCosts_[u32(position)] : PositionCost{};
  }
  PositionCost measurePosition(Context&, i32 position) const;
  Window windowBefore(i32 position, u8 span) const;
  void priceSkips(i32 position, u8 span);
  template <class Price>
  bool addSkipAndLabelCost(PathStep&, Price price) const;
  void forgetPositions();

  u8 tableRows_ = 0, skipSlots_ = 0;
  HypothesisLattice* lattice_ = nullptr;
  Label terminalLabel_ = LabelNone;
  u8 finalExtra_ = 1;
  u32 positionLimit_ = UINT32_MAX;
  Array<PositionCost> positionCosts_;
  i32 lastPosition_ = NoPosition;  ///< with `lastSpan_`: what `skipCosts_` are for
  u8 lastSpan_ = 0;
  Array<Cost, GrowExactly> skipCosts_;  ///< by the number of skipped letters
};
static_assert(sizeof(void*) != 4 || sizeof(TerminalLabelCandidateModel::Parameters) == 12);

}  // namespace tavorine
