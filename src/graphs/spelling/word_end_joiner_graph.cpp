/*
 * Puts one joiner arc before the inner arcs of each accepting state, provided the alphabet has the
 * joiner.
 */
#include "graphs/spelling/word_end_joiner_graph.h"

#include "graphs/label_path_trie.h"
#include "graphs/label_table.h"

namespace tavorine {

bool WordEndJoinerGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie)) return false;
  if (SearchGroup* group = inner()->searchGroup(ctx, 0)) group->flags |= GroupStartsAnywhere;
  joinerLabel_ = labelOfCodePoint(ctx, *alphabet, ZeroWidthJoiner);
  return true;
}

i32 WordEndJoinerGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  const GraphState state = request.state;
  if (state.isNone() || state.has(AfterJoiner) || request.capacity <= 0) return 0;
  if (!state.has(Accepting) || joinerLabel_ == LabelNone) return inner()->expandStateArcs(ctx, request);

  // The joiner counts as the first arc, so a skip of 3 becomes 2 for the inner graph. The caller's
  // value is put back afterwards.
  if (request.skip > 0) {
    request.skip--;
    const i32 count = inner()->expandStateArcs(ctx, request);
    request.skip++;
    return count;
  }
  LabelPathNode* path = request.pathTrie->cacheCellForLabel(ctx, request.pathParent, joinerLabel_);
  if (!path) return -1;
  // The target keeps the inner id, and AfterJoiner alone marks it as the state without arcs.
  request.arcs[0] = {.target = state.id,
                     .targetWord = (state.stateWord & ~WordInitial) | AfterJoiner,
                     .path = path,
                     .label = joinerLabel_};
  // One arc is returned even if there is room for more; the inner ones follow when the skip is
  // above 0.
  return 1;
}

constinit const LinguisticGraph::Methods WordEndJoinerGraph::table = memberDecoratorMethods<WordEndJoinerGraph>();

}  // namespace tavorine
