// The parts of grammars and lexicons as a host sees them: made by their numbers and driven through their tables.
#include <list>
#include <map>
#include <random>

#include "linguistic/lexicon_fixture.h"

namespace tavorine {
namespace {

// These tests drive the parts below the lexicon and grammar compilers through their method tables:
// sorted sets, automata, regex trees, the parser and word tries. Most build a small tree with
// text, turn it into an automaton with build and list its words with takeWords. Nodes and automata
// pass from hand to hand as plain pointers, and the call that takes one also owns it, so none may
// be used again after it was given away. Two tests pin down how states are numbered, one of them
// against a slow, simple algorithm.
class BuildingBlocksTest : public LexiconTest {
 protected:
  // The further types are registered after the base has set up the engine, since make finds a type
  // by its number.
  void SetUp() override {
    LexiconTest::SetUp();
    const ExtendedTypeDescriptor more[] = {describe<SortedIntSet>(KindConcrete, 3),
                                           describe<SortedArcSet>(KindConcrete, 3), describe<WordTrie>(KindConcrete, 3),
                                           describe<WordListCompiler>(KindConcrete, 3)};
    ASSERT_TRUE(engine.registerTypes(more));
  }
  template <class T>
  Owned<T> make() {
    return newObject<T>(ctx, T::typeId);
  }

  /// Labels are letters here.
  static void collect(const MutableAutomaton& automaton, i32 state, const std::string& word, Words& found) {
    if (automaton.finals.contains(state)) found.insert(word);
    // A loop in the automaton would give words without end, so the walk stops at three letters.
    // The state was asked for its end before, so words of just three letters still count.
    if (word.size() == 3) return;
    for (const ArcTriple& arc : automaton.arcs.from(state)) collect(automaton, arc.to, word + char(arc.label), found);
  }
  // The automaton is used up by this. Null gives no words, so a failed call shows as an empty set.
  Words takeWords(MutableAutomaton* made) {
    const Owned<MutableAutomaton> automaton(ctx, made);
    Words found;
    if (automaton) collect(*automaton, automaton->startState, "", found);
    return found;
  }
  RegexNode* text(std::string_view letters) {
    const auto& nodes = statics<RegexNode>(ctx);
    // There must be at least one letter. "abc" becomes ab joined with c, each call taking both of
    // its nodes.
    RegexNode* node = nodes.makeSymbolNode(ctx, Label(letters[0]));
    for (char c : letters.substr(1)) node = nodes.concatRegexNodes(ctx, node, nodes.makeSymbolNode(ctx, Label(c)));
    return node;
  }
  MutableAutomaton* build(RegexNode* node) {
    const RegexTree tree(ctx, node);
    // The tree owns the node and frees it on return. The alphabet lives just until the automaton
    // is made, and the automaton then belongs to the caller.
    return tree->buildAutomaton(ctx, *newObject<HostAlphabet>(ctx, HostAlphabet::growableId)).give();
  }

  Context& ctx = engine.ctx;
};

TEST_F(BuildingBlocksTest, KeepSetsInOrder) {
  const auto& ints = statics<SortedIntSet>(ctx);
  const auto set = make<SortedIntSet>();
  // The second 5 succeeds too but adds nothing, so the set is -1, 3, 5. The copy below is made
  // before 3 is removed and must keep it.
  for (i32 value : {5, -1, 5, 3}) ASSERT_TRUE(ints.insertSortedInt(ctx, set.get(), value));
  const auto copy = create<SortedIntSet>(ctx, *set);
  ints.intSetRemove(ctx, set.get(), 3);
  u32 at = 9;
  EXPECT_FALSE(ints.intSetFind(ctx, set.get(), 3, &at));
  // When nothing is found, the place is still set: in -1, 5 the 3 would stand at 1.
  EXPECT_EQ(at, 1u);
  EXPECT_EQ(std::vector(copy->begin(), copy->end()), (std::vector{-1, 3, 5}));

  const auto& table = statics<SortedArcSet>(ctx);
  const auto arcs = make<SortedArcSet>();
  // The answer tells whether the arc agrees with those already there. {1,7,0} gets 0 because state
  // 1 already goes to 2 under label 7, yet it is inserted all the same. An arc that is there
  // already gets 1.
  for (const auto& [arc, keeps] : {std::pair(ArcTriple{1, 7, 2}, 1), {{1, 7, 2}, 1}, {{1, 7, 0}, 0}, {{0, 7, 2}, 1}}) {
    u8 answer = 9;
    ASSERT_TRUE(table.arcSetInsertRecordChecked(ctx, arcs.get(), &arc, &answer));
    EXPECT_EQ(answer, keeps);
  }
  // Appending keeps no order. The set is now {0,7,2}, {1,7,0}, {1,7,2} and again {0,7,2}.
  ASSERT_TRUE(table.arcSetAppend(ctx, arcs.get(), 0, 7, 2));
  // This sorts the places 1 to 3 and so brings the second {0,7,2} to place 1, next to its twin.
  // Sorting the whole then drops one of them and leaves three arcs, which is why the failed search
  // below ends at 3.
  table.arcSetSortRange(ctx, arcs.get(), 1, 3);
  EXPECT_EQ((*arcs)[1], (ArcTriple{0, 7, 2}));
  table.arcSetSortUnique(ctx, arcs.get());
  EXPECT_TRUE(table.arcSetLowerBound(ctx, arcs.get(), 1, 7, &at) && at == 1);
  EXPECT_TRUE(!table.arcSetLowerBound(ctx, arcs.get(), 1, 8, &at) && at == 3);
}

TEST_F(BuildingBlocksTest, CombineAutomata) {
  const auto& table = statics<MutableAutomaton>(ctx);
  // Both words begin with "a", so the new start has two arcs under one label and the automaton is
  // not deterministic.
  MutableAutomaton* both = table.unionAutomata(ctx, build(text("a")), build(text("ab")));
  EXPECT_FALSE(both->deterministic);
  EXPECT_EQ(table.arcCount(ctx, both, both->startState), 2u);
  ASSERT_TRUE(table.determinizeAutomaton(ctx, both));
  // The listing uses up what it gets, so it gets a copy; the automaton itself is needed once more.
  EXPECT_EQ(takeWords(create<MutableAutomaton>(ctx, *both).give()), (Words{"a", "ab"}));
  // The star allows any number of c, but the listing stops at three letters: "acc" is there,
  // "abcc" is not.
  EXPECT_EQ(takeWords(table.concatAutomata(ctx, both, table.starAutomaton(ctx, build(text("c"))))),
            (Words{"a", "ab", "ac", "abc", "acc"}));
  EXPECT_FALSE(table.unionAutomata(ctx, nullptr, build(text("a")))) << "and the other one is let go";

  // A node around a finished automaton can hand it out once. The second call has nothing left to
  // give.
  const auto ready = create<RegexNode553>(ctx, build(text("ab")));
  const auto alphabet = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  EXPECT_EQ(takeWords(ready->buildAutomaton(ctx, *alphabet).give()), Words{"ab"});
  EXPECT_FALSE(ready->buildAutomaton(ctx, *alphabet));
}

TEST_F(BuildingBlocksTest, RefuseArcsToStatesThatWereNeverMade) {
  const auto& table = statics<MutableAutomaton>(ctx);
  const Owned<MutableAutomaton> automaton(ctx, build(text("a")));
  // The automaton for "a" has the states 0 and 1, so this arc leads to a state that does not
  // exist. Appending does not look at that; the two calls below do, and refuse.
  ASSERT_TRUE(table.appendArc(ctx, automaton.get(), 1, 'b', 2));
  EXPECT_FALSE(table.determinizeAutomaton(ctx, automaton.get()));
  EXPECT_FALSE(table.minimizeAutomaton(ctx, automaton.get()));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  // This makes state 2, the very one the arc leads to, so the same automaton is now accepted.
  EXPECT_EQ(table.nextStateId(ctx, automaton.get()), 2);
  EXPECT_TRUE(table.determinizeAutomaton(ctx, automaton.get()));
}

TEST_F(BuildingBlocksTest, KeepLevelsUnderAWeightOfZero) {
  const auto& nodes = statics<RegexNode>(ctx);
  const Owned<MutableAutomaton> automaton(
      ctx, build(nodes.makeWeightedNode(ctx, nodes.makeWeightedNode(ctx, text("a"), 5), 0)));
  // The label still carries more than the letter: the outer weight of 0 has not wiped out what the
  // inner one of 5 put there.
  EXPECT_EQ(automaton->arcs[0].label, 0xFB0000u + 'a');
}

TEST_F(BuildingBlocksTest, MakeTrees) {
  const auto& nodes = statics<RegexNode>(ctx);
  const auto either = [&](RegexNode* a, RegexNode* b) { return nodes.alternateRegexNodes(ctx, a, b); };
  // Two equal texts are merged into one node with the labels of "abc", and no choice is left.
  const RegexTree same(ctx, either(text("abc"), text("abc")));
  EXPECT_EQ(same->as<RegexSymbolNode>()->labels().size(), 3u);
  RegexNode* three = either(either(text("a"), text("b")), either(text("b"), text("c")));
  auto* list = three->as<RegexAlternationNode>();
  // The nested choices are laid into one list and the double "b" is dropped: a, b, c.
  ASSERT_EQ(list->children().size(), 3u);

  const auto& lists = statics<RegexListNode>(ctx);
  // The tree takes over the node of "b" while the list still points to it. The splice then puts
  // null in its slot, so that the node has one owner, and dropping the nulls leaves a and c.
  const RegexTree detached(ctx, list->children()[1].get());
  ASSERT_TRUE(lists.spliceChildren(ctx, list, 1, 1, nullptr, 1));
  lists.dropNullChildren(ctx, list);

  RegexTree strings(ctx, nodes.concatRegexNodes(ctx, three, either(text("x"), text("y"))));
  auto trie = make<AutomatonBuilder>();
  ASSERT_TRUE(strings->isStringSet(ctx));
  // The tree is written into the trie as plain words: a or c followed by x or y gives ax, ay, cx
  // and cy. This works because the tree is a finite set of strings.
  ASSERT_TRUE(strings->insertStrings(ctx, trie.get(), 0, &AutomatonBuilder::markStringEnd, nullptr));
  // The empty builder beside "z" must add no word to the choice.
  RegexNode* small = either(text("z"), make<AutomatonBuilder>().give());
  EXPECT_EQ(takeWords(build(either(small, trie.give()))), (Words{"ax", "ay", "cx", "cy", "z"}));
  // The old tree gives up its node before it takes the new one that contains it. With q repeated
  // at will the words are no longer finite in number, so it is no set of strings.
  strings = {ctx, nodes.concatRegexNodes(ctx, strings.give(), nodes.makeStarNode(ctx, text("q")))};
  EXPECT_FALSE(strings->isStringSet(ctx));
}

TEST_F(BuildingBlocksTest, CompileAGrammarStepByStep) {
  const auto& table = statics<RegexParser>(ctx);
  const auto compiler = make<AutomatonCompiler>();
  RegexParser* parser = compiler->parser();
  const TextRef name = utf8Text(ctx, "x"), first = utf8Text(ctx, "ab"), more = utf8Text(ctx, "{x}|cb");
  ASSERT_EQ(table.lookupOrAddName(ctx, parser, name.bytes, name.length, name.codec), 1);
  RegexNode* tree = table.parseDefinition(ctx, parser, 1, first.bytes, first.length, first.codec);
  ASSERT_TRUE(table.setDefinition(ctx, parser, 1, tree, 0));
  RegexNode* taken = nullptr;
  // The text refers to x once, so the definition of x is not copied but handed out: the pointer is
  // the tree set above. It has to go back before the main text is parsed, as that names x again.
  ASSERT_TRUE(table.takeSoleSelfReference(ctx, parser, 1, more.bytes, more.length, more.codec, &taken));
  ASSERT_EQ(taken, tree);
  ASSERT_TRUE(table.setDefinition(ctx, parser, 1, taken, 0));
  ASSERT_TRUE(table.defineMain(ctx, parser, more.bytes, more.length, more.codec, 0));

  const auto& steps = statics<AutomatonCompiler>(ctx);
  const Owned<HostAlphabet> alphabet(ctx, steps.makeCompilerAlphabet(ctx, compiler.get()));
  const Owned<AutomatonTask572> grammar(ctx, steps.compileAutomaton(ctx, compiler.get(), alphabet.get(), {}, {}));
  ASSERT_TRUE(grammar);
  std::string stored;
  // Adding 'a' turns the labels, counted from 0, back into letters; node 0 is left out. The words
  // are "ab" and "cb": a and c lead to one shared state and b leads on from it, so three nodes are
  // enough.
  for (u32 i = 1; i < grammar->nodeCount(); i++) stored += char('a' + grammar->node(i).label);
  EXPECT_EQ(stored, "bac") << "the final state comes first";
}

/// Moore's algorithm with lists whose new members go to the front. The classes in their order.
std::vector<std::list<i32>> classesByPasses(const MutableAutomaton& automaton) {
  // The states where a word may end form class 0, the rest class 1. Should one of them be empty it
  // is removed, so that the numbers have no gap.
  std::vector<std::list<i32>> classes(2);
  for (i32 state = 0; state < automaton.stateCount; state++)
    classes[!automaton.finals.contains(state)].push_front(state);
  std::erase(classes, std::list<i32>());
  for (;;) {
    // This gives for each label the class that its arc leads to. A label without an arc is missing
    // from the map, so two states with different labels always differ.
    const auto follows = [&](i32 state) {
      std::map<u32, size_t> next;
      for (const ArcTriple& arc : automaton.arcs.from(state)) {
        while (!std::ranges::count(classes[next[arc.label]], arc.to)) next[arc.label]++;
      }
      return next;
    };
    std::vector<std::list<i32>> refined;
    for (const auto& members : classes) {
      // A class is split only within itself: each state is compared with the front members of the
      // classes made from its own, beginning here. If none fits, it opens a new one at the end.
      const size_t first = refined.size();
      for (i32 state : members) {
        size_t k = first;
        while (k < refined.size() && follows(refined[k].front()) != follows(state)) k++;
        refined.resize(std::max(refined.size(), k + 1));
        // Going to the front turns the members round at every pass. The next pass begins with
        // another state, and that decides which part gets the lower number.
        refined[k].push_front(state);
      }
    }
    // As many classes as before means that nothing was split, since a pass can never join two of
    // them.
    if (refined.size() == classes.size()) return classes;
    classes = refined;
  }
}

TEST_F(BuildingBlocksTest, NumberMinimalStatesPassByPass) {
  std::minstd_rand random(1);
  for (int round = 0; round < 300; round++) {
    MutableAutomaton automaton;
    automaton.startState = automaton.addStates(ctx, 14);
    automaton.finals.insert(ctx, 13);
    for (i32 state = 0; state < 14; state++) {
      if (random() % 4 == 0) automaton.finals.insert(ctx, state);
      for (u32 label : {0, 1}) {
        // States 0, 5 and 10 can have only an arc with label 1 and the others only one with label
        // 0. So no state has more than one arc and the automaton is deterministic, as the classes
        // require.
        if (random() % 3 != 0 && label == u32(state % 5 == 0)) automaton.addArc(ctx, state, label, i32(random() % 14));
      }
    }
    const auto classes = classesByPasses(automaton);
    std::vector<i32> numbers(14);
    for (size_t k = 0; k < classes.size(); k++) {
      // With 14 classes no two states are alike, and then they keep their own numbers instead of
      // being numbered by class.
      for (i32 state : classes[k]) numbers[size_t(state)] = classes.size() == 14 ? state : i32(k);
    }
    std::set<ArcTriple> expected;
    // The expected arcs must be worked out before minimizing, which changes the automaton in
    // place. The set sorts them and merges those that became equal.
    for (auto [from, label, to] : automaton.arcs) expected.insert({numbers[size_t(from)], label, numbers[size_t(to)]});
    ASSERT_TRUE(automaton.minimize(ctx));
    ASSERT_EQ(automaton.startState, numbers[0]) << round;
    ASSERT_TRUE(std::ranges::equal(automaton.arcs, expected)) << round;
  }
}

TEST_F(BuildingBlocksTest, NumberSubsetsInTheOrderOfTheirStates) {
  // {3} is found before {1, 2} but comes after it, and so do the sets that they lead to.
  MutableAutomaton automaton;
  automaton.startState = automaton.addStates(ctx, 6);
  for (auto [from, label, to] : {ArcTriple{0, 0, 3}, {0, 1, 1}, {0, 1, 2}, {3, 2, 4}, {1, 3, 5}}) {
    ASSERT_TRUE(automaton.addArc(ctx, from, label, to));
  }
  ASSERT_TRUE(automaton.determinize(ctx));
  // Numbers are given when a set is found: {3} gets 1 and {1,2} gets 2. The sets are then followed
  // in the order of their states, {1,2} first, so {5} gets 3 and {4}, reached from {3}, gets 4.
  EXPECT_TRUE(std::ranges::equal(automaton.arcs, std::vector<ArcTriple>{{0, 0, 1}, {0, 1, 2}, {1, 2, 4}, {2, 3, 3}}));
}

TEST_F(BuildingBlocksTest, CollectWords) {
  const auto& tries = statics<WordTrie>(ctx);
  const auto trie = make<WordTrie>();
  const Label word[] = {2, 1, 3, 0}, other[] = {1};
  u8 created = 0;
  EXPECT_EQ(tries.findTrieChild(ctx, trie.get(), 0, 2), 0u);
  // A length of -1 reads the labels up to the 0, here three of them.
  const u32 end = tries.addTrieWord(ctx, trie.get(), word, -1, &created);
  EXPECT_TRUE(created);
  EXPECT_EQ(tries.findTrieWord(ctx, trie.get(), word, 3), end);
  // The path 2, 1 exists, but no word ends there yet, so the answer is 0.
  EXPECT_EQ(tries.findTrieWord(ctx, trie.get(), word, 2), 0u);
  // The shorter word now ends on a node that was there already: it is added, but nothing new is
  // created.
  EXPECT_TRUE(tries.addTrieWord(ctx, trie.get(), word, 2, &created) && !created);
  ASSERT_TRUE(tries.addTrieWord(ctx, trie.get(), other, 1, &created));
  WordTrie::Statistics counted;
  ASSERT_TRUE(tries.trieStatistics(ctx, trie.get(), &counted));
  // The trie has a root and four further nodes, for 2, then 1 and 3 below it, and for 1 alone.
  // Three words end in it.
  EXPECT_EQ((std::bit_cast<std::array<u32, 6>>(counted)), (std::array<u32, 6>{5, 4, 2, 2, 2, 3}));
  PackedGraph graph;
  const PackedGraph::Header header = {4, 5, 2};
  ASSERT_TRUE(graph.init(ctx, header, header.layout(0, false, false)) &&
              tries.fillPackedGraph(ctx, trie.get(), &graph));

  const auto& table = statics<WordListCompiler>(ctx);
  const auto compiler = make<WordListCompiler>();
  ASSERT_TRUE(table.addCompilerWord(ctx, compiler.get(), reinterpret_cast<const u8*>("abcd"), 4, 0, 0));
  ASSERT_TRUE(table.importPackedGraph(ctx, compiler.get(), &graph));
  PackedGraph* all = table.compileWordList(ctx, compiler.get());
  ASSERT_TRUE(all);
  // The three words of the graph and "abcd" make four.
  EXPECT_EQ(all->wordCount(), 4u);
  // The graph lies in memory of the environment, so it is destroyed by hand first and its memory
  // is then given back there.
  all->~PackedGraph();
  ctx.environment->freeMemory(ctx, all);
}

}  // namespace
}  // namespace tavorine
