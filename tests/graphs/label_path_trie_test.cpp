/*
 * Checks that a trie of label paths hands out one node for each distinct path and admits when it
 * could not make one. The first test grows random paths from a null root, reads them back through
 * the parent links and compares the nodes in a map. The second makes two insertions, the second
 * below the first, while allocations fail.
 */
#include "graphs/label_path_trie.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

std::vector<Label> labelsOf(const LabelPathNode* node) {
  std::vector<Label> labels;
  for (; node; node = node->parent) labels.insert(labels.begin(), node->label);
  return labels;
}

TEST(LabelPathTrie, KeepsEachPathOnce) {
  TestEngine engine;
  std::mt19937 random(1);
  LabelPathTrie trie;
  for (u32 labelCount : {0u, 1u, 100u, 223u, 224u, 10000u, MaximumLabelCount}) {
    ASSERT_TRUE(trie.reset(engine.ctx, labelCount));
    // The highest ordinary label accepted is labelCount + 2: with a count of 100, 102 has a place
    // and 103 is refused below.
    const Label labels[] = {0, Label(labelCount), Label(labelCount + 2), FirstReservedLabel, LabelSpace, LabelNone};
    std::map<std::vector<Label>, LabelPathNode*> known;
    for (u32 i = 0; i < 2000; i++) {
      std::vector<Label> path;
      LabelPathNode* node = nullptr;
      for (u32 length = 1 + random() % 4; length > 0; length--) {
        path.push_back(labels[random() % std::size(labels)]);
        node = trie.cacheCellForLabel(engine.ctx, node, path.back());
      }
      ASSERT_EQ(labelsOf(node), path);
      ASSERT_EQ(known.try_emplace(path, node).first->second, node);
    }
    if (labelCount + 3 >= FirstReservedLabel) continue;
    EXPECT_EQ(trie.cacheCellForLabel(engine.ctx, nullptr, Label(labelCount + 3)), nullptr) << "no such label";
    EXPECT_EQ(trie.cacheCellForLabel(engine.ctx, nullptr, FirstReservedLabel - 1), nullptr);
    EXPECT_FALSE(trie.outOfMemory);
  }
  trie.release();
}

TEST(LabelPathTrie, TellsThatItRefusedAPath) {
  TestEngine engine;
  forEachFailingAllocation(engine, [&] {
    LabelPathTrie trie;
    if (!trie.reset(engine.ctx, 100)) return false;
    LabelPathNode* node = trie.cacheCellForLabel(engine.ctx, nullptr, 1);
    if (node) node = trie.cacheCellForLabel(engine.ctx, node, 2);
    // A null node must come with the flag here, so that a caller can tell lack of memory from an
    // unknown label.
    EXPECT_EQ(node == nullptr, trie.outOfMemory);
    return !trie.outOfMemory;
  });
}

}  // namespace
}  // namespace tavorine
