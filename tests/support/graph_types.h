// The types of all linguistic graphs and their options, for tests that do not load the whole component.
#pragma once

#include "graphs/grammar_cursor_graph.h"
#include "graphs/graph_union.h"
#include "graphs/label_mapped_graph.h"
#include "graphs/options/ligature_graph.h"
#include "graphs/options/lookahead_graph.h"
#include "graphs/spelling/arabic_form_graph.h"
#include "graphs/spelling/german_transliteration_graph.h"
#include "graphs/spelling/other_case_graph.h"
#include "graphs/spelling/transition_table_graph.h"
#include "graphs/spelling/variant_ring_graph.h"
#include "graphs/spelling/word_end_joiner_graph.h"
#include "host/engine.h"

namespace tavorine {

// Puts one table of type rows before the engine: the abstract graph family, its direct members,
// the abstract decorator base, the decorators, and two graph options. An abstract row stands ahead
// of the rows that name it as parent, so that order should be kept when a graph is added. The two
// options take 3 as their parent and so stand outside the family.
inline bool registerGraphTypes(host::Engine& engine) {
  constexpr i32 Family = TypeId::LinguisticGraph, Decorators = TypeId::GraphDecorator;
  // Static storage lets the rows outlive the call, whatever the engine keeps of them.
  static constexpr ExtendedTypeDescriptor types[] = {
      {4, 2, {KindAbstract, Family, 3, -1, nullptr, nullptr, nullptr}, UsualFlags, 0},
      describe<LabelMappedGraph>(KindConcrete, Family),
      describe<GraphUnion>(KindConcrete, Family),
      describe<GraphDecoratorBase>(KindAbstract, Family),
      describe<GrammarGraph>(KindConcrete, Decorators),
      describe<GrammarCursorGraph>(KindConcrete, Decorators),
      describe<WordEndJoinerGraph>(KindConcrete, Decorators),
      describe<GermanTransliterationGraph>(KindConcrete, Decorators),
      describe<TransitionTableGraph>(KindConcrete, Decorators),
      describe<StateCacheGraph657>(KindConcrete, Decorators),
      describe<StateCacheGraph659>(KindConcrete, Decorators),
      describe<ArabicFormGraph>(KindConcrete, Decorators),
      describe<LigatureGraph>(KindConcrete, Decorators),
      describe<LookaheadGraph>(KindConcrete, Decorators),
      describe<GraphOption669>(KindConcrete, 3),
      describe<GraphOption647>(KindConcrete, 3),
  };
  // One bool answers for the whole table; a false does not tell which row was refused.
  return engine.registerTypes(types);
}

}  // namespace tavorine
