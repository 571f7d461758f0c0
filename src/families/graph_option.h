// An option of a classifier resource that lays a decorator of its own over the lexical decoder's graphs.
#pragma once

#include "core/object/held.h"
#include "families/linguistic_graph.h"

namespace tavorine {

class RecognitionPipeline;

struct GraphStackHolder {
  RecognitionPipeline* pipeline;
  Owned<LinguisticGraph>* topGraph;  ///< the decoder's; null where there is no lexical decoder
};

struct GraphFactoryOption {
  static constexpr u32 interfaceId = TypeId::GraphFactoryOption;
  /// Replaces the top graph by a decorator over it, unless the option has nothing to add. On failure it stays.
  i32 (*wrapGraph)(Context&, Object* option, const GraphStackHolder&);
};

}  // namespace tavorine
