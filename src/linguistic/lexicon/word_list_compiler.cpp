#include "linguistic/lexicon/word_list_compiler.h"

#include <algorithm>

#include "core/labels/text_services.h"

namespace tavorine {

namespace {

std::string_view withoutBlanksAround(Context& ctx, std::string_view text) {
  TextCursor cluster;
  const TextRef whole = utf8Text(ctx, text);
  if (!statics<HostTextIterator>(ctx).startCursor(ctx, &whole, &cluster)) return {};
  u32 begin = 0, end = 0;
  while (advanceGraphemeCluster(ctx, cluster) != 0) {
    if (isBlankCluster(cluster)) continue;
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

bool WordListCompiler::init(Context& ctx, const HostAlphabet& alphabet, const PackedGraph& graph) {
  labels_ = newObjectWith<HostAlphabet>(ctx, HostAlphabet::growableId, &alphabet, 0);
  Array<u32> nodeInTrie;
  if (!labels_ || !trie_.init(ctx) || !trie_.reserve(ctx, graph.nodeCount()) ||
      !nodeInTrie.resize(ctx, graph.nodeCount())) {
    return false;
  }
  for (u32 parent = 0; parent < graph.nodeCount(); parent++) {
    const u32 end = graph.firstChild(parent + 1);
    for (u32 i = graph.firstChild(parent); i < end; i++) {
      const PackedGraph::Node child = graph.node(i);
      nodeInTrie[i] = trie_.childOf(nodeInTrie[parent], child.label);
      trie_[nodeInTrie[i]].isWord |= child.isFinal;
    }
  }
  wordCount_ = graph.wordCount();
  longestWord_ = graph.longestWord();
  return true;
}

bool WordListCompiler::addWord(Context& ctx, std::string_view text, PackedGraph::WordValues values) {
  const std::string_view word = withoutBlanksAround(ctx, text);
  if (word.empty()) return ctx.fail(ErrorInvalidArgument, text.data());
  OwnedLabels labels(ctx);
  if (!textToLabels(ctx, *labels_, utf8Text(ctx, word), true, labels)) return false;
  const u32 last = trie_.add(ctx, {labels.data, labels.count});
  if (last == 0) return false;
  WordTrie::Node& end = trie_[last];
  if (end.isWord) return true;
  end.isWord = true;
  end.level = values.level;
  end.wordClass = values.wordClass;
  hasLevels_ |= values.level != 0;
  hasClasses_ |= values.wordClass != 0;
  longestWord_ = std::max(longestWord_, labels.count);
  wordCount_++;
  return true;
}

Owned<HostAlphabet> WordListCompiler::makeAlphabet(Context& ctx) const {
  return newObjectWith<HostAlphabet>(ctx, HostAlphabet::compactId, labels_.get(), 0);
}

bool WordListCompiler::compile(Context& ctx, PackedGraph& graph) const {
  Array<u32> nodes;
  if (!trie_.listByLevel(ctx, nodes)) return false;
  u32 next = 1, largestOffset = 0;
  for (u32 i = 0; i < nodes.count(); next += trie_[nodes[i++]].childCount) {
    largestOffset = std::max(largestOffset, next - i);
  }
  const PackedGraph::Header header = {u16(labels_->labelCount(ctx)), nodes.count(), u8(std::bit_width(largestOffset))};
  if (!graph.init(ctx, header, header.layout(0, hasLevels_, hasClasses_))) return false;
  next = 1;
  for (u32 i = 0; i < nodes.count(); i++) {
    const WordTrie::Node& node = trie_[nodes[i]];
    graph.setNode(i, {next, node.label, node.isWord}, {node.level, node.wordClass});
    next += node.childCount;
  }
  return graph.finish(ctx);
}

}  // namespace tavorine
