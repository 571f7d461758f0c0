// WordEndJoinerGraph: for Korean, where endings follow a word without a space. Wherever a word may end there is one
// more arc, with a zero-width joiner, to a state that has no arcs. The grammar graph makes a word end of it.
#pragma once

#include "graphs/graph_decorator.h"

namespace tavorine {

class WordEndJoinerGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::WordEndJoinerGraph;

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  /// The joiner's arc comes first, and alone.
  i32 expandStateArcs(Context&, ExpansionRequest&);

  static const Methods table;

 private:
  Label joinerLabel_ = LabelNone;
};

}  // namespace tavorine
