/*
 * Turns a trie of texts into states and arcs of an automaton. Texts get in through their own
 * `insertStrings`, which walks down from a trie node and calls `markStringEnd` where a text ends;
 * expansion then makes those nodes ends.
 */
#include "linguistic/grammar/nodes/automaton_builder.h"

#include "linguistic/grammar/nodes/leaf_nodes.h"

namespace tavorine {

i32 AutomatonBuilder::markStringEnd(Context&, AutomatonBuilder* trie, u32 node, void*) {
  trie->words_[node].isWord = true;
  return 1;
}

bool AutomatonBuilder::addTrieString(Context& ctx, RegexSymbolNode* text) {
  return text->insertStrings(ctx, this, 0, &markStringEnd, nullptr);
}

bool AutomatonBuilder::expand(Context& ctx, const NodeExpansion& where, bool repeat) {
  return where.withLoops(ctx, repeat, [&](const NodeExpansion& at) {
    // The sources stand for the root.
    const i32 offset = at.automaton.addStates(ctx, i32(nodeCount() - 1)) - 1;
    // With 4 trie nodes 3 states are added; if the first is 10, the offset is 9, and nodes 1 to 3
    // become states 10 to 12.
    if (offset < 0) return false;
    for (u32 i = 1; i < nodeCount(); i++) {
      const WordTrie::Node& node = words_[i];
      const i32 state = offset + i32(i);
      // Arcs of the root's children leave every source and carry the level, while deeper arcs get
      // the bare label.
      const bool isReached = node.parent == 0
                                 ? at.addFirstArcs(ctx, node.label, state)
                                 : at.automaton.appendArc(ctx, offset + i32(node.parent), node.label, state);
      if (!isReached || (node.isWord && !at.ends.insert(ctx, state))) return false;
    }
    return true;
  });
}

constinit const AutomatonBuilder::Statics AutomatonBuilder::statics = {
    .addTrieString = slot<&AutomatonBuilder::addTrieString>,
    .mergeTries = slot<&AutomatonBuilder::mergeTries>,
    .findOrAddTrieChild = slot<&AutomatonBuilder::findOrAddTrieChild>,
};
constinit const RegexNode::Methods AutomatonBuilder::table = methodsFor<AutomatonBuilder>();

}  // namespace tavorine
