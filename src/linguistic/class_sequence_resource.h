// Sequences of labels by their classes. A label of the first kind of class stands alone; labels of the second kind
// follow each other, at a cost for each pair of classes. State 0 is the start, every other state one label of one
// class.
#pragma once

#include "core/labels/label_index_map.h"
#include "linguistic/linguistic_resource.h"

namespace tavorine {

class AutomatonResource316 final : public LinguisticResource {
 public:
  static constexpr u32 typeId = TypeId::ClassSequenceResource;
  static constexpr u32 formatVersion = 514;
  using Parameters = NoParameters;

  AutomatonResource316() { modeWord = u32(MatchMode::Exact); }
  bool init(Context&, Parameters) { return true; }

  bool setExactMatch(Context&, const u8*);
  bool setMatchMode(Context&, const u32*);

  u32 stateCount(Context&, u32) const { return stateLabels_.count() + 1; }
  CostTable* createCostTable(Context&, ClassifierKind);
  Label stateLabel(Context&, u32 state) const { return state == 0 ? LabelNone : stateLabels_[state - 1]; }
  bool stateIsFinal(Context&, u32 state) const;
  bool isSuccessorInRange(Context&, u32 state, u32 other) const;
  i32 maxSuccessorCount(Context&, u8* consecutive) const;
  i32 expandState(Context&, ResourceExpansion*) const;
  Cost finalCost(Context&, const CostTable*, u32 state) const;

  template <class Form>
  bool storedForm(Form&);
  u32 resourceMemorySize(Context&) const;

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  bool readContents(FormReader&, LabelIndexMap& labels);
  template <class Form>
  bool storedContents(Form&);
  template <class Form>
  bool storedCosts(Form&, bool hasEndCosts);

  // Classes are numbered through: first those whose labels stand alone, then those whose labels follow each other.
  bool isChained(u32 classIndex) const { return classIndex >= singleCount_; }
  u32 classOf(u32 state) const;

  // Where a cost is among those of one kind of classifier.
  u64 startCost(u32 classIndex) const { return classIndex + (isChained(classIndex) ? singleCount_ : 0); }
  u64 endCost(u32 classIndex) const {
    return startCost(classIndex) + (isChained(classIndex) ? chainedCount_ : singleCount_);
  }
  u64 stepCost(u32 from, u32 to) const {
    return 2u * (singleCount_ + chainedCount_) + (from - singleCount_) + u64(to - singleCount_) * chainedCount_;
  }

  /// Whatever the kind of classifier.
  bool isPossible(u64 cost) const { return costs_[0][size_t(cost)] < f32(CostImpossible / CostUnit); }

  u8 optionByte_ = 0;  ///< loaded and written back unchanged
  u16 singleCount_ = 0, chainedCount_ = 0;
  Array<u8, GrowExactly> classSizes_;
  Array<u8, GrowExactly> chainedBytes_;  ///< one for each class of the second kind, loaded and written back unchanged
  Array<f32, GrowExactly> costs_[3];     ///< by kind of classifier
  Array<u16, GrowExactly> labelCodes_;   ///< as stored, class by class
  Array<Label, GrowExactly> stateLabels_;
  Array<u32, GrowExactly> firstStates_;  ///< of each class, and where the last one ends
};

}  // namespace tavorine
