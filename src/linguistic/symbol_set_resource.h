// A linguistic resource that answers with another one, for classes that change some of the answers. It cannot be
// stored.
#pragma once

#include "families/labeled_resource.h"

namespace tavorine {

class SymbolSetResource : public LabeledResource {
 public:
  static constexpr u32 typeId = TypeId::SymbolSetResource;
  using Arguments = void(LabeledResource* wrapped);

  /// The wrapped resource stays alive, with its words, as long as this one exists.
  bool init(Context&, LabeledResource* wrapped);
  ~SymbolSetResource();

  /// Whether anything but a view, such as a recognizer, uses the resource or a view of it.
  static bool isInUseBeyondViews(Context&, LabeledResource&);

  LabeledResource& wrapped() const { return *wrapped_; }
  u32 resourceMemorySize(Context&) const;
  bool findProperty(Context&, u32 id, const PropertyRecord**, void** target);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Used<LabeledResource> wrapped_;
  SymbolSetResource* nextView_ = nullptr;  ///< of the same resource
};

namespace kit {

/// Hands a call on to the same operation of the wrapped resource.
template <auto Slot>
struct ForwardingSlot {
  template <class Result, class... Arguments>
  constexpr operator TableFunction<Result, LabeledResource*, Arguments...>() const {
    return [](Context& ctx, LabeledResource* self, Arguments... arguments) -> Result {
      LabeledResource& wrapped = static_cast<SymbolSetResource*>(self)->wrapped();
      return (wrapped.methods().*Slot)(ctx, &wrapped, arguments...);
    };
  }
};

template <auto... Slots>
constexpr void forward(LabeledResource::Methods& methods) {
  ((methods.*Slots = ForwardingSlot<Slots>{}), ...);
}

}  // namespace kit

/// The table of a member, for it to fill in what it answers itself.
template <class T>
constexpr LabeledResource::Methods forwardingMethods() {
  using M = LabeledResource::Methods;
  M methods{};
  methods.base.object = objectMethods<T>();
  methods.base.resourceMemorySize = slotOf<T, &T::resourceMemorySize>;
  kit::forward<&M::resourceAlphabet, &M::forEachLabel, &M::matchMode, &M::stateCount, &M::createCostTable,
               &M::freeCostTable, &M::isAutomaton, &M::costTableFlag, &M::hasWordAttributeA, &M::hasWordAttributeB,
               &M::hasClassTrigrams, &M::stateLabel, &M::stateIsFinal, &M::isSuccessorInRange, &M::maxSuccessorCount,
               &M::expandState, &M::classCount, &M::stateAttributeB, &M::attributeACost, &M::wordCost,
               &M::wordCostAfterClass, &M::classPairCost, &M::wordCostAfterClasses, &M::finalCost, &M::optionByte,
               &M::unitScaleA, &M::unitScaleB>(methods);
  return methods;
}

}  // namespace tavorine
