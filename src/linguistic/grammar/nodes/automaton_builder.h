// AutomatonBuilder: many texts as one node of an expression. They lie in a trie, so that they share the states of their
// beginnings.
#pragma once

#include "linguistic/grammar/nodes/regex_node.h"
#include "linguistic/word_trie.h"

namespace tavorine {

class RegexSymbolNode;

class AutomatonBuilder final : public RegexNode {
 public:
  static constexpr u32 typeId = TypeId::AutomatonBuilder;

  bool init(Context& ctx) { return words_.init(ctx); }

  bool addTrieString(Context&, RegexSymbolNode* text);
  bool mergeTries(Context& ctx, const AutomatonBuilder* other) { return words_.merge(ctx, other->words_); }
  /// Nodes are numbers. As a parent 0 is the root, as the result it means failure.
  u32 findOrAddTrieChild(Context& ctx, u32 parent, Label label) { return words_.insertTrieChild(ctx, parent, label); }
  /// For `insertStrings`.
  static i32 markStringEnd(Context&, AutomatonBuilder*, u32 node, void*);
  u32 nodeCount() const { return words_.nodeCount(); }

  bool expand(Context&, const NodeExpansion&, bool repeat);

  struct Statics {
    i32 (*addTrieString)(Context&, AutomatonBuilder*, RegexSymbolNode*);
    i32 (*mergeTries)(Context&, AutomatonBuilder*, const AutomatonBuilder* other);
    u32 (*findOrAddTrieChild)(Context&, AutomatonBuilder*, u32 parent, Label);
  };
  static const Statics statics;
  static const Methods table;

 private:
  WordTrie words_;
};

}  // namespace tavorine
