/*
 * Collects words in a trie of label numbers and packs them into a graph. Words come in as text
 * through addWord or as nodes of another graph through importPackedGraph, and both end in
 * markWord, which keeps the counts. compile then lists the trie level by level and fills a new
 * graph from that order. The alphabet and the trie belong together, since the trie holds only
 * numbers that the alphabet explains.
 */
#include "linguistic/lexicon/word_list_compiler.h"

#include <algorithm>

#include "core/labels/text_services.h"

namespace tavorine {

namespace {

// The result points into the text. For " new york " it is bytes 1 to 9: blanks inside stay,
// because end moves on with each cluster that is not blank. Text of blanks alone gives an empty
// view.
std::string_view withoutBlanksAround(Context& ctx, std::string_view text) {
  TextCursor cluster;
  const TextRef whole = utf8Text(ctx, text);
  if (!statics<HostTextIterator>(ctx).startCursor(ctx, &whole, &cluster)) return {};
  u32 begin = 0, end = 0;
  while (advanceGraphemeCluster(ctx, cluster) != 0) {
    if (isBlankCluster(cluster)) continue;
    // An end of 0 means that no visible cluster has come yet, so begin is set just once.
    if (end == 0) begin = cluster.clusterStart;
    end = cluster.position;
  }
  return {text.data() + begin, end - begin};
}

}  // namespace

bool WordListCompiler::init(Context& ctx) {
  labels_ = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  return labels_ && trie_.init(ctx);
}

bool WordListCompiler::setWordListLabels(Context& ctx, const HostAlphabet* alphabet) {
  auto copy = newObjectWith<HostAlphabet>(ctx, HostAlphabet::growableId, alphabet, 0);
  if (!copy) return false;
  // Replaced only once the copy exists. Labels already in the trie keep their numbers and are from
  // now on read with the new alphabet.
  labels_ = std::move(copy);
  return true;
}

bool WordListCompiler::importPackedGraph(Context& ctx, const PackedGraph* graph) {
  struct Place {
    u32 inTrie, depth;  ///< both 0 where no word leads
  };
  Array<Place> places;
  // Room for the whole graph is made at once, because childOf relies on it.
  if (!trie_.reserve(ctx, graph->nodeCount()) || !places.resize(ctx, graph->nodeCount())) return false;
  for (u32 parent = 0; parent < graph->nodeCount(); parent++) {
    // A node other than the root with depth 0 was passed over, so its children are too. This
    // relies on parents having lower numbers than their children.
    if (parent != 0 && places[parent].depth == 0) continue;
    const u32 end = graph->firstChild(parent + 1);
    for (u32 i = graph->firstChild(parent); i < end; i++) {
      const PackedGraph::Node child = graph->node(i);
      if (child.label == LabelNone) continue;
      places[i] = {trie_.childOf(places[parent].inTrie, child.label), places[parent].depth + 1};
      if (child.isFinal) markWord(places[i].inTrie, places[i].depth, graph->wordValues(i));
    }
  }
  return true;
}

void WordListCompiler::markWord(u32 node, u32 length, PackedGraph::WordValues values) {
  WordTrie::Node& end = trie_[node];
  // Counts a word once, however often it is marked.
  wordCount_ += !end.isWord;
  longestWord_ = std::max(longestWord_, length);
  end.isWord = true;
  end.level = values.level;
  end.wordClass = values.wordClass;
}

bool WordListCompiler::addWord(Context& ctx, std::string_view text, PackedGraph::WordValues values) {
  const std::string_view word = withoutBlanksAround(ctx, text);
  if (word.empty()) return ctx.fail(ErrorInvalidArgument, text.data());
  OwnedLabels labels(ctx);
  if (!textToLabels(ctx, *labels_, utf8Text(ctx, word), true, labels)) return false;
  const u32 last = trie_.add(ctx, {labels.data, labels.count});
  // Number 0 is the root, which cannot be the end of a word.
  if (last == 0) return false;
  if (trie_[last].isWord) return true;
  markWord(last, labels.count, values);
  // One value other than 0 is enough for compile to ask for a layout with that field.
  hasLevels_ |= values.level != 0;
  hasClasses_ |= values.wordClass != 0;
  return true;
}

Owned<HostAlphabet> WordListCompiler::makeWordListAlphabet(Context& ctx) const {
  return newObjectWith<HostAlphabet>(ctx, HostAlphabet::compactId, labels_.get(), 0);
}

bool WordListCompiler::compile(Context& ctx, PackedGraph& graph) const {
  Array<u32> nodes;
  if (!trie_.listByLevel(ctx, nodes)) return false;
  const u32 largestOffset = trie_.statistics(nodes).largestOffset;
  // Offsets get just the bits that the largest one needs: 3 for a largest offset of 5.
  const PackedGraph::Header header = {u16(labels_->labelCount(ctx)), nodes.count(), u8(std::bit_width(largestOffset))};
  return graph.init(ctx, header, header.layout(0, hasLevels_, hasClasses_)) && trie_.fill(ctx, nodes, graph);
}

constinit const WordListCompiler::Statics WordListCompiler::statics = {
    .addCompilerWord = [](Context& ctx, Self* self, const u8* text, u32 length, u8 level, u8 wordClass) -> i32 {
      return self->addWord(ctx, {reinterpret_cast<const char*>(text), length}, {level, wordClass});
    },
    .makeWordListAlphabet = slot<&Self::makeWordListAlphabet>,
    .compileWordList = [](Context& ctx, Self* self) -> PackedGraph* {
      PackedGraph graph;
      // The graph is built on the stack first, so a block is allocated only after success, and
      // null stands for either failure.
      void* block = self->compile(ctx, graph) ? ctx.environment->allocate(ctx, sizeof graph, 1) : nullptr;
      return block ? new (block) PackedGraph(std::move(graph)) : nullptr;
    },
    .setWordListLabels = slot<&Self::setWordListLabels>,
    .importPackedGraph = slot<&Self::importPackedGraph>,
};

}  // namespace tavorine
