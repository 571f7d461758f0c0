/*
 * Builds at compile time the method table that forwards graph calls inward.
 */
#include "graphs/graph_decorator.h"

namespace tavorine {

constinit const LinguisticGraph::Methods GraphDecoratorBase::table = decoratorMethods<GraphDecoratorBase>();

}  // namespace tavorine
