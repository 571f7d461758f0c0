// GraphDecorator: a graph that owns another one and answers with it, but for what its class answers itself.
#pragma once

#include "families/decorator.h"
#include "families/linguistic_graph.h"

namespace tavorine {

class GraphDecorator : public Decorator<LinguisticGraph> {
 public:
  /// Takes the graph over. An `init` that can fail calls this last, so that the caller keeps the graph then.
  bool init(Context& ctx, LinguisticGraph* graph) {
    return graph ? Decorator::init(ctx, Parameters{graph}) : ctx.fail(ErrorInvalidArgument);
  }
  bool init(Context& ctx, const Parameters& block) { return init(ctx, block.inner); }

  bool findProperty(Context& ctx, u32 id, const PropertyRecord** record, void** target) {
    return findInnerProperty(ctx, id, record, target);
  }

 protected:
  /// Calls `bool visit(Label)` for the labels of the inner graph.
  template <class Visit>
  bool forEachInnerLabel(Context& ctx, Visit visit) {
    const VisitLabel call = [](Context&, Label label, void* user) -> i32 {
      return (*static_cast<Visit*>(user))(label);
    };
    return inner()->forEachLabel(ctx, call, &visit);
  }
};

/// The abstract parent of all decorators as the host knows it: it forwards everything.
class GraphDecoratorBase final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::GraphDecorator;
  using Arguments = void(LinguisticGraph* inner);
  static const Methods table;
};

/// Lays a new decorator over a graph; `arguments` follow the graph in its `init`. Null: failed, and the graph stays.
template <class T, class... Arguments>
T* wrapIn(Context& ctx, Owned<LinguisticGraph>& graph, const Arguments&... arguments) {
  Owned<T> decorator = create<T>(ctx, graph.get(), arguments...);
  T* made = decorator.get();
  if (made) {
    static_cast<void>(graph.give());
    graph = std::move(decorator);
  }
  return made;
}

/// The table of a decorator, for it to replace what it answers itself.
template <class T>
constexpr LinguisticGraph::Methods decoratorMethods() {
  using M = LinguisticGraph::Methods;
  return {
      .object = objectMethods<T>(),
      .bindRecognizer = forwarded<&M::bindRecognizer>,
      .unbindRecognizer = forwarded<&M::unbindRecognizer>,
      .groupCount = forwarded<&M::groupCount>,
      .groupResource = forwarded<&M::groupResource>,
      .searchGroup = forwarded<&M::searchGroup>,
      .forEachLabel = forwarded<&M::forEachLabel>,
      .stateIdLimit = forwarded<&M::stateIdLimit>,
      .groupOfState = forwarded<&M::groupOfState>,
      .expandStateArcs = forwarded<&M::expandStateArcs>,
      .expandWordEndArcs = forwarded<&M::expandWordEndArcs>,
      .expandAlternateArcs = forwarded<&M::expandAlternateArcs>,
      .nextWordState = forwarded<&M::nextWordState>,
      .expandLabelClass = forwarded<&M::expandLabelClass>,
      .isFinalPosition = forwarded<&M::isFinalPosition>,
      .classCount = forwarded<&M::classCount>,
      .groupOfClass = forwarded<&M::groupOfClass>,
      .classOfState = forwarded<&M::classOfState>,
      .stateBaseScore = forwarded<&M::stateBaseScore>,
      .stateScore = forwarded<&M::stateScore>,
      .classScore = forwarded<&M::classScore>,
      .classPairBaseScore = forwarded<&M::classPairBaseScore>,
      .classPairScore = forwarded<&M::classPairScore>,
      .stateExtraScore = forwarded<&M::stateExtraScore>,
      .restrictLabels = forwarded<&M::restrictLabels>,
  };
}

/// The same for a decorator of one resource. It binds and expands states itself, and knows nothing of word ends.
template <class T>
constexpr LinguisticGraph::Methods memberDecoratorMethods() {
  LinguisticGraph::Methods methods = decoratorMethods<T>();
  methods.bindRecognizer = slot<&T::bindRecognizer>;
  methods.expandStateArcs = slot<&T::expandStateArcs>;
  methods.expandWordEndArcs = methods.expandAlternateArcs = always<-1>;
  methods.isFinalPosition = always<0>;
  return methods;
}

}  // namespace tavorine
