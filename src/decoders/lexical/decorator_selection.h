// Which decorators lie over the graph of one resource, and which over the grammar graph of all of them.
#pragma once

#include "core/object/held.h"
#include "families/linguistic_graph.h"

namespace tavorine {

struct ClassifierResource;
class RecognitionPipeline;

/// The graph of one resource under the decorators that its name, its alphabet and the modes call for: a member for the
/// union. `classifier` is the recognizer's, or null. Empty: no memory, or the resource has no alphabet.
Owned<LinguisticGraph> makeMemberGraph(Context&, LabeledResource&, const ClassifierResource* classifier,
                                       const RecognitionPipeline&);

/// Takes away what lies over `grammarGraph` in the stack `top`, and lays on what the classifier calls for. After a
/// failure `top` is still a whole stack. Requests need no care: what they remember of a graph that is gone is harmless.
bool rebuildTopDecorators(Context&, Owned<LinguisticGraph>& top, const LinguisticGraph* grammarGraph,
                          ClassifierResource& classifier, RecognitionPipeline&);

}  // namespace tavorine
