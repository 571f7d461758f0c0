// The operations through which a graph walks a lexicon, a grammar, a sequence of classes, or any of them in the labels
// of another alphabet. A state is the resource's own number; 0 is the start.
#pragma once

#include "families/resource_base.h"
#include "families/search_records.h"

namespace tavorine {

/// Costs prepared for one kind of classifier; opaque and the resource's own.
struct CostTable;
class SymbolSetResource;

struct ResourceExpansion {
  u32 state;
  u32* targets;   ///< only the first one when `consecutive` comes out as 1
  Label* labels;  ///< resource labels; may be null
  CostTable* costTable;
  Cost* costs;
  u8* consecutive;
};
static_assert(sizeof(void*) != 4 || sizeof(ResourceExpansion) == 24);

/// What all resources about language have in common: nothing but their name.
struct PropertyResource : ResourceBase {
  static constexpr u32 familyId = TypeId::PropertyResource;
  static constexpr u32 typeId = familyId;
  static const Methods table;
};

struct LabeledResource : PropertyResource {
  static constexpr u32 familyId = TypeId::LabeledResource;
  static constexpr u32 typeId = familyId;
  using VisitLabel = i32 (*)(Context&, Label, void* user);

  struct Methods {
    using Self = LabeledResource;
    ResourceBase::Methods base;
    HostAlphabet* (*resourceAlphabet)(Context&, Self*);                               // 8
    i32 (*forEachLabel)(Context&, Self*, VisitLabel, void* user);                     // 9
    i32 (*matchMode)(Context&, Self*, u32* word);                                     // 10
    u32 (*stateCount)(Context&, Self*, u32 ignored);                                  // 11
    CostTable* (*createCostTable)(Context&, Self*, ClassifierKind);                   // 12
    void (*freeCostTable)(Context&, Self*, CostTable*);                               // 13
    u32 (*isAutomaton)(Context&, Self*);                                              // 14
    u32 (*costTableFlag)(Context&, Self*, CostTable*);                                // 15
    u32 (*hasWordAttributeA)(Context&, Self*);                                        // 16
    u32 (*hasWordAttributeB)(Context&, Self*);                                        // 17
    u32 (*hasClassTrigrams)(Context&, Self*);                                         // 18
    u32 (*stateLabel)(Context&, Self*, u32 state);                                    // 19
    u32 (*stateIsFinal)(Context&, Self*, u32 state);                                  // 20
    i32 (*isSuccessorInRange)(Context&, Self*, u32 state, u32 other);                 // 21
    i32 (*maxSuccessorCount)(Context&, Self*, u8* consecutive);                       // 22
    i32 (*expandState)(Context&, Self*, ResourceExpansion*);                          // 23
    u32 (*classCount)(Context&, Self*);                                               // 24
    u32 (*stateAttributeB)(Context&, Self*, CostTable*, u32 state);                   // 25
    i32 (*attributeACost)(Context&, Self*, CostTable*, u32 state);                    // 26
    i32 (*wordCost)(Context&, Self*, CostTable*, u32 state);                          // 27
    i32 (*wordCostAfterClass)(Context&, Self*, CostTable*, u8 previous, u32 state);   // 28
    i32 (*classPairCost)(Context&, Self*, CostTable*, u8 a, u8 b, u32 state);         // 29
    i32 (*wordCostAfterClasses)(Context&, Self*, CostTable*, u8 a, u8 b, u32 state);  // 30
    i32 (*finalCost)(Context&, Self*, CostTable*, u32 state);                         // 31
    u32 (*optionByte)(Context&, Self*);                                               // 32
    u32 (*unitScaleA)(Context&, Self*);                                               // 33
    u32 (*unitScaleB)(Context&, Self*);                                               // 34
  };
  static const Methods table;

  SymbolSetResource* firstView = nullptr;  ///< of those that wrap this resource; they keep the list

  const Methods& methods() const { return methodsOf(*this); }

  HostAlphabet* resourceAlphabet(Context& ctx) { return methods().resourceAlphabet(ctx, this); }
  /// Stops at a 0 from `visit`.
  bool forEachLabel(Context& ctx, VisitLabel visit, void* user) {
    return methods().forEachLabel(ctx, this, visit, user) != 0;
  }
  /// Bits 0 to 2 MatchMode, 3 and 4 CaseMode.
  bool matchMode(Context& ctx, u32* word) { return methods().matchMode(ctx, this, word) != 0; }
  /// Every state is below it.
  u32 stateCount(Context& ctx) { return methods().stateCount(ctx, this, 0); }
  /// Null: no costs.
  CostTable* createCostTable(Context& ctx, ClassifierKind kind) { return methods().createCostTable(ctx, this, kind); }
  void freeCostTable(Context& ctx, CostTable* costs) { methods().freeCostTable(ctx, this, costs); }
  bool isAutomaton(Context& ctx) { return methods().isAutomaton(ctx, this) != 0; }
  /// The table can lower a path's cost.
  bool costTableFlag(Context& ctx, CostTable* costs) { return methods().costTableFlag(ctx, this, costs) != 0; }
  bool hasWordAttributeA(Context& ctx) { return methods().hasWordAttributeA(ctx, this) != 0; }
  bool hasWordAttributeB(Context& ctx) { return methods().hasWordAttributeB(ctx, this) != 0; }
  bool hasClassTrigrams(Context& ctx) { return methods().hasClassTrigrams(ctx, this) != 0; }
  Label stateLabel(Context& ctx, u32 state) { return Label(methods().stateLabel(ctx, this, state)); }
  bool stateIsFinal(Context& ctx, u32 state) { return (methods().stateIsFinal(ctx, this, state) & 1) != 0; }
  bool isSuccessorInRange(Context& ctx, u32 state, u32 other) {
    return methods().isSuccessorInRange(ctx, this, state, other) != 0;
  }
  /// The largest number of arcs of a state. `consecutive` 1: targets are numbered in a row and arcs have no costs.
  i32 maxSuccessorCount(Context& ctx, u8* consecutive) { return methods().maxSuccessorCount(ctx, this, consecutive); }
  /// The arcs of a state, -1 on failure.
  i32 expandState(Context& ctx, ResourceExpansion& expansion) { return methods().expandState(ctx, this, &expansion); }
  u16 classCount(Context& ctx) { return u16(methods().classCount(ctx, this)); }
  /// The class of the word that ends there.
  u16 stateAttributeB(Context& ctx, CostTable* costs, u32 state) {
    return u16(methods().stateAttributeB(ctx, this, costs, state));
  }
  // Gains in cost units: the decoder subtracts them.
  i32 attributeACost(Context& ctx, CostTable* costs, u32 state) {
    return methods().attributeACost(ctx, this, costs, state);
  }
  i32 wordCost(Context& ctx, CostTable* costs, u32 state) { return methods().wordCost(ctx, this, costs, state); }
  i32 wordCostAfterClass(Context& ctx, CostTable* costs, u8 previous, u32 state) {
    return methods().wordCostAfterClass(ctx, this, costs, previous, state);
  }
  i32 classPairCost(Context& ctx, CostTable* costs, u8 a, u8 b, u32 state) {
    return methods().classPairCost(ctx, this, costs, a, b, state);
  }
  i32 wordCostAfterClasses(Context& ctx, CostTable* costs, u8 a, u8 b, u32 state) {
    return methods().wordCostAfterClasses(ctx, this, costs, a, b, state);
  }
  i32 finalCost(Context& ctx, CostTable* costs, u32 state) { return methods().finalCost(ctx, this, costs, state); }
  u8 optionByte(Context& ctx) { return u8(methods().optionByte(ctx, this)); }
  /// Shares of the beam kept for, and open to, this resource; 65536 is all.
  u32 unitScaleA(Context& ctx) { return methods().unitScaleA(ctx, this); }
  u32 unitScaleB(Context& ctx) { return methods().unitScaleB(ctx, this); }
};
static_assert(offsetof(LabeledResource::Methods, unitScaleB) == 34 * sizeof(void*));

}  // namespace tavorine
