// Operations on small random automata, against the words that they accept before and after.
#include "linguistic/automata/mutable_automaton.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <string>

#include "support/test_engine.h"

namespace tavorine {
namespace {

// Loops accept endlessly many words, so both sides of each comparison leave out those of more than
// 5 letters.
constexpr size_t Length = 5;
using Words = std::set<std::string>;

class MutableAutomatonTest : public testing::Test {
 protected:
  /// Any arcs, also into the start and several with one label.
  MutableAutomaton random() {
    // One to four states, up to seven arcs and up to two final states; without a final one the
    // automaton accepts nothing, which has to work too.
    MutableAutomaton automaton;
    const auto pick = [this](i32 n) { return i32(random_() % unsigned(n)); };
    automaton.addStates(ctx, 1 + pick(4));
    automaton.startState = pick(automaton.stateCount);
    const auto state = [&] { return pick(automaton.stateCount); };
    // The compiler chooses the order in which the arguments draw, so automata may differ between
    // builds; the comparisons hold for whichever comes out.
    for (i32 arcs = pick(8); arcs > 0; arcs--) automaton.addArc(ctx, state(), "ab"[pick(2)], state());
    for (i32 finals = pick(3); finals > 0; finals--) automaton.finals.insert(ctx, state());
    automaton.finishArcs();
    return automaton;
  }

  static void collect(const MutableAutomaton& automaton, i32 state, const std::string& word, Words& words) {
    if (automaton.finals.contains(state)) words.insert(word);
    // The length bounds the recursion, as a cycle of arcs would never end by itself.
    if (word.size() == Length) return;
    for (const ArcTriple& arc : automaton.arcs.from(state)) collect(automaton, arc.to, word + char(arc.label), words);
  }
  static Words wordsOf(const MutableAutomaton& automaton) {
    Words words;
    collect(automaton, automaton.startState, "", words);
    return words;
  }
  static Words join(const Words& first, const Words& second) {
    Words words;
    for (const std::string& a : first) {
      for (const std::string& b : second) {
        if (a.size() + b.size() <= Length) words.insert(a + b);
      }
    }
    return words;
  }

  TestEngine engine;
  Context& ctx = engine.ctx;
  std::minstd_rand random_{1};
};

TEST_F(MutableAutomatonTest, CombinesAndReduces) {
  for (int round = 0; round < 3000; round++) {
    SCOPED_TRACE(round);
    MutableAutomaton a = random(), b = random();
    const Words wordsA = wordsOf(a), wordsB = wordsOf(b);
    Words expected = wordsA;
    bool done = false;
    switch (round % 6) {
      case 0:
        done = a.unite(ctx, b);
        expected.insert(wordsB.begin(), wordsB.end());
        break;
      case 1:
        done = a.concatenate(ctx, b);
        expected = join(wordsA, wordsB);
        break;
      case 2:
        done = a.makeOptional(ctx);
        expected.insert("");
        break;
      case 3:
      case 4:
        done = round % 6 == 3 ? a.makePlus(ctx) : a.makeStar(ctx);
        if (round % 6 == 4) expected.insert("");
        // Each pass appends one more word of `a`: the first adds pairs, the next triples. Five
        // passes are enough, as every word that is not empty adds at least one letter. For the
        // star, "" was put in before.
        for (size_t i = 0; i < Length; i++) expected.merge(join(expected, wordsA));
        break;
      default:
        done = a.minimize(ctx);
        break;
    }
    ASSERT_TRUE(done);
    ASSERT_EQ(wordsOf(a), expected);
    // The result of each operation is reduced further, and neither determinizing nor minimizing
    // may change the words.
    ASSERT_TRUE(a.determinize(ctx) && a.deterministic);
    ASSERT_EQ(wordsOf(a), expected);
    ASSERT_TRUE(a.minimize(ctx));
    ASSERT_EQ(wordsOf(a), expected);
  }
}

}  // namespace
}  // namespace tavorine
