// What makes the lexical search fast gives the same as the plain way.
#include <gtest/gtest.h>

#include <random>

#include "decoders/lexical/arc_memory.h"
#include "decoders/lexical/key_sort.h"
#include "host/engine.h"

namespace tavorine {
namespace {

TEST(KeySorter, LeavesEqualKeysWhereTheSortOfWholeKeysDoes) {
  using Key = SortKey<3>;
  // The bits in which keys differ: none, a few, as many as fit beside a place, one more, and all.
  constexpr std::array<u32, 3> cases[] = {
      {0, 0, 0}, {0x80000101, 0, 0x30}, {~0u, 0, 0xFFFFFF00}, {~0u, 1, 0xFFFFFF00}, {~0u, ~0u, ~0u}};
  host::Engine engine;
  std::mt19937 random(5);
  for (const auto& differing : cases) {
    std::vector<Key> keys;
    for (u32 i = 0; i < 200; i++) {
      Key key = {{0x12345678, 0x9ABCDEF0, 0x0F0F0F0F}, i};
      for (size_t word = 0; word < 3; word++) key.words[word] ^= u32(random()) & differing[word];
      // Many begin like an earlier one, or are equal to it.
      if (i > 0) std::copy_n(keys[random() % i].words.begin(), random() % 4, key.words.begin());
      keys.push_back(key);
    }
    std::vector<Key> expected = keys;
    hoareSort(std::span(expected), [](const Key& key) { return key.words; });
    KeySorter<3> sorter;
    ASSERT_TRUE(sorter.reserve(engine.context(), u32(keys.size())));
    sorter.sort(keys);
    EXPECT_TRUE(std::ranges::equal(keys, expected, {}, &Key::index, &Key::index))
        << differing[0] << " " << differing[1];
  }
}

TEST(ArcMemory, GivesTheArcsOfEachStateAlsoAfterItWasFull) {
  // A state has as many arcs as its word says, to the states after it.
  static constexpr LinguisticGraph::Methods methods = {
      .expandStateArcs = [](Context&, LinguisticGraph*, ExpansionRequest& request) {
        const i32 count = std::min(i32(request.state.stateWord) - request.skip, request.capacity);
        for (i32 i = 0; i < count; i++) request.arcs[i] = {.target = request.state.id + u32(request.skip + i)};
        return count;
      }};
  LinguisticGraph graph{};
  graph.methodTable = &methods.object;
  host::Engine engine;
  std::mt19937 random(5);
  GraphArc buffer[8];
  for (const u32 mostArcs : {3, 60}) {  // too many states, and too many arcs
    ArcMemory memory;
    u32 knownCount = 0;
    for (u32 i = 0; i < 10000; i++) {
      const GraphState state = {i / 4 + u32(random() % 3), i / 50 % mostArcs + u32(random() % 2)};
      ExpansionRequest request = {.state = state, .arcs = buffer, .capacity = i32(std::size(buffer))};
      std::span<const GraphArc> arcs;
      const bool isKnown = memory.find(state, arcs);
      knownCount += isKnown;
      ASSERT_TRUE(isKnown || memory.learn(engine.context(), graph, request, arcs));
      ASSERT_EQ(arcs.size(), state.stateWord);
      for (u32 arc = 0; arc < arcs.size(); arc++) ASSERT_EQ(arcs[arc].target, state.id + arc);
    }
    EXPECT_GT(knownCount, 4000u);
    std::span<const GraphArc> arcs;
    for (u32 id = 0; id < 5; id++) EXPECT_FALSE(memory.find({id, 0}, arcs) || memory.find({id, 1}, arcs));
  }
}

}  // namespace
}  // namespace tavorine
