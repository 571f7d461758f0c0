// For decorators that make several states of each inner one, so that a letter and its variants lead to different
// states: the id is the inner id with a few low bits added.
#pragma once

#include "graphs/graph_decorator.h"
#include "graphs/label_table.h"

namespace tavorine {

class SplitStateGraph : public GraphDecorator {
 public:
  using Arguments = void(LinguisticGraph* inner);

  void unbindRecognizer(Context& ctx) {
    alphabet_ = nullptr;
    widening_ = {};
    inner()->unbindRecognizer(ctx);
  }
  u32 stateIdLimit(Context& ctx, u32 member) {
    return clampTo<u32>(i64(inner()->stateIdLimit(ctx, member)) << ownBits_);
  }
  GraphState nextWordState(Context& ctx, WordEndRecord end) {
    end.state = innerState(end.state);
    GraphState next = inner()->nextWordState(ctx, end);
    if (next.id != NoStateId) next.id <<= ownBits_;
    return next;
  }
  /// The candidates of a class have no variants.
  i32 expandLabelClass(Context& ctx, ClassRequest request) {
    request.state = innerState(request.state);
    const i32 count = inner()->expandLabelClass(ctx, request);
    for (i32 i = 0; i < count; i++) request.arcs[i].state.id <<= ownBits_;
    return count;
  }
  void restrictLabels(Context& ctx, const u8* mask) { inner()->restrictLabels(ctx, widening_.widened(mask)); }

  GraphState innerState(GraphState state) const {
    if (state.id != NoStateId) state.id >>= ownBits_;
    return state;
  }

 protected:
  u32 ownBits_ = 0;
  const HostAlphabet* alphabet_ = nullptr;  ///< while bound
  MaskWidening widening_;
};

namespace kit {

/// Hands a call on with the inner graph's state in place of this one's.
template <auto Slot>
struct WithInnerState {
  template <class Result, class... Arguments>
  constexpr operator TableFunction<Result, LinguisticGraph*, Arguments...>() const {
    return [](Context& ctx, LinguisticGraph* self, Arguments... arguments) -> Result {
      const auto& graph = *static_cast<SplitStateGraph*>(self);
      const auto passed = [&]<class T>(T argument) {
        if constexpr (std::is_same_v<T, GraphState>) argument = graph.innerState(argument);
        return argument;
      };
      return (graph.inner()->methods().*Slot)(ctx, graph.inner(), passed(arguments)...);
    };
  }
};

template <auto... Slots>
constexpr void passInnerState(LinguisticGraph::Methods& methods) {
  ((methods.*Slots = WithInnerState<Slots>{}), ...);
}

}  // namespace kit

template <class T>
constexpr LinguisticGraph::Methods splitStateMethods() {
  using M = LinguisticGraph::Methods;
  M methods = memberDecoratorMethods<T>();
  methods.unbindRecognizer = slot<&T::unbindRecognizer>;
  methods.forEachLabel = slot<&T::forEachLabel>;
  methods.stateIdLimit = slot<&T::stateIdLimit>;
  methods.nextWordState = slot<&T::nextWordState>;
  methods.expandLabelClass = slot<&T::expandLabelClass>;
  methods.restrictLabels = slot<&T::restrictLabels>;
  kit::passInnerState<&M::groupOfState, &M::classOfState, &M::stateBaseScore, &M::stateScore, &M::classScore,
                      &M::classPairBaseScore, &M::classPairScore, &M::stateExtraScore>(methods);
  return methods;
}

}  // namespace tavorine
