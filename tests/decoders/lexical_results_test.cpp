// What the lexical decoder makes of each kind of label, and the numbers of its results.
#include "decoders/lexical_fixture.h"

namespace tavorine {
namespace {

// Checks what a result says of its texts: costs, scores, flags, key ranges and alternatives. The
// tests give the positions known costs, so that an expected number can be added up by hand.
class LexicalResultsTest : public LexicalDecoderTest {
 protected:
  using Flags = std::vector<u8>;

  // Refers into store, so it ends with the next read or build.
  const WordSegment& wordOfBest(u32 index) { return store->candidates[0].segments[index]; }
  Flags flagsOf(const LabelHelper630& word) {
    Flags flags;
    for (PackedLabelKey key : word.keys) flags.push_back(entryOf(key).flags);
    return flags;
  }
  // The score of a label: its cost as a probability, rounded down to steps of 1/255. A cost of 0
  // gives 1, and one CostUnit gives 93/255, as exp(-1) * 255 is 93.8.
  static f32 byteOf(Cost cost) { return std::floor(std::exp(-f32(cost) / CostUnit) * 255) / 255; }
  /// The resource answers otherwise from now on.
  ClassifierResource::Methods& resourceAnswers() {
    // What a test changes in answers, a copy of the scripted table, counts from here until
    // TearDown sets the static table again, before answers dies.
    classifier.get()->methodTable = &answers.base.object;
    return answers;
  }
  void TearDown() override { classifier.get()->methodTable = &ScriptedResource::table.base.object; }

  ClassifierResource::Methods answers = ScriptedResource::table;
};

TEST_F(LexicalResultsTest, HaveWordsAlternativesAndConfidences) {
  write("ab_cd");
  recognizer->spaceCost = 1000;
  // The cheapest label, x, begins no word, so the search has to take a at 100. The o is 4 units
  // dearer and gives the second text.
  recognizer->positions[0][0].labels = {{label("x"), 50}, {label("a"), 100}, {label("o"), 100 + 4 * CostUnit}};
  recognizer->positions[2][0].labels[0].cost = 3000;
  pipeline->option65 = 0;
  pipeline->candidateCountA = 3;
  LabeledResource &small = exactLexicon({"cd"}), &large = exactLexicon({"ab", "ob", "abbot"});
  ASSERT_EQ(read({&small, &large}), "ab| |cd");

  EXPECT_EQ(readings(), (Readings{{0, "ab cd"}, {4 * CostUnit, "ob cd"}}));
  // The texts differ by 4 units over 4 positions, so by 1 for each: 1 / (1 + exp(-1)) is 0.731,
  // and 0.269 is left for the other.
  EXPECT_NEAR(store->candidates[0].score, 0.731, 0.001);
  EXPECT_NEAR(store->candidates[1].score, 0.269, 0.001);
  EXPECT_EQ(store->score, 0.9f) << "the geometric mean of the segments is more";
  EXPECT_EQ(store->items.count(), 1u);
  const LabelHelper630 &first = wordOfBest(0).word(), &space = wordOfBest(1).word(), &last = wordOfBest(2).word();
  EXPECT_EQ(costIn(first.attribute, 2), 100);
  // This is the 3000 of the c and the 1000 of the space before it: the word bears the cost of its
  // space, which itself shows 0. Over two positions it makes the 2000 in the score.
  EXPECT_EQ(costIn(last.attribute, 2), 4000);
  EXPECT_FLOAT_EQ(last.score, std::exp(-2000.0f / CostUnit));
  EXPECT_TRUE(space.score == 1 && space.attribute == 0);
  EXPECT_EQ(decoder->getLexicalDecoderItem(ctx, first.resourceIndex), &large);
  EXPECT_EQ(decoder->getLexicalDecoderItem(ctx, last.resourceIndex), &small);
  EXPECT_EQ(decoder->getLexicalDecoderItem(ctx, space.resourceIndex), language.get());
  EXPECT_EQ(decoder->getLexicalDecoderItem(ctx, 2), nullptr);
  EXPECT_EQ(decoder->resourceAt(ctx, 0), &small);
  const LabelEntry entry = entryOf(last.keys[0]);
  EXPECT_TRUE(entry.cost == 3000 && entry.flags == 0);
  EXPECT_FLOAT_EQ(entry.score, byteOf(3000));
  EXPECT_FLOAT_EQ(entry.secondScore, std::exp(-3000.0f / CostUnit));

  WordPositionNode &start = *wordOfBest(0).position, &end = *wordOfBest(2).position;
  // Position p has the keys 2 * p and 2 * p + 1, so positions 0 and 1 span 0 to 3, and positions 2
  // and 3 span 4 to 7.
  EXPECT_TRUE(start.range.first == 0 && start.range.last == 3 && end.range.first == 4 && end.range.last == 7);
  EXPECT_EQ(wordsAt(start), (Texts{"ab", "ob"}));
  EXPECT_NEAR(wordOfBest(0).word().score, 1 / (1 + std::exp(-2.0)), 1e-5);
  EXPECT_NEAR(start.score, 0.9 * std::exp(-50.0 / CostUnit), 1e-5);
  // The alternatives of the last word have not been asked for yet, so they are made with this new
  // cost: 2 units over two positions give exp(-1).
  recognizer->positions[2][0].labels[0].cost = 2 * CostUnit;
  EXPECT_EQ(wordsAt(end), Texts{"cd"});
  EXPECT_NEAR(end.score, std::exp(-1.0), 1e-5) << "the geometric mean of its segments";

  LabelNode& letter = *store->keyTree.findLabelNode(ctx, wordOfBest(0).word().keys[0]);
  ASSERT_TRUE(store->completeLabelNode(ctx, letter));
  AlternativeOrder order;
  letter.orderAlternatives(-1, order);
  ASSERT_EQ(order.count, 3);
  EXPECT_EQ(textOfEntry(letter.entries[u32(order.indices[0])]), "x") << "labels need be in no word";
  EXPECT_FLOAT_EQ(letter.score, std::exp(-50.0f / CostUnit));

  // A result that is older than the search gets nothing more.
  decoder->reset(ctx, 0);
  LabelNode late(PackedLabelKey::ofHypothesis(1, 0));
  WordPositionNode latePlace(0, 3);
  EXPECT_TRUE(decoder->fillItemCandidates(ctx, store.get(), &late) && late.entries.empty());
  EXPECT_TRUE(decoder->expandResultItem(ctx, store.get(), &latePlace) && latePlace.words.empty());
  EXPECT_TRUE(build() && store->candidates.empty());
}

TEST_F(LexicalResultsTest, TakeVariantsForOneText) {
  useLatinAnd("á");
  recognizer->positions = {
      {{.labels = {{label("a"), 9000}, {label("A"), 9100}, {label("á"), 9200}, {label("b"), 9300}}}}};
  pipeline->candidateCountC = pipeline->candidateCountA = 4;
  LabeledResource& letters = exactLexicon({"a", "A", "á", "b"});
  for (const auto& [byCase, byRing, expected] : {std::tuple{0, 0, "aAáb"}, {1, 0, "aáb"}, {0, 1, "aAb"}}) {
    // One flag folds the capital into a, the other the accented letter, and the cheapest variant,
    // a at 9000, is the one that stays.
    pipeline->pipelineFlag4 = u8(byCase);
    pipeline->pipelineFlag8 = u8(byRing);
    read({&letters});
    std::string found;
    for (const auto& [cost, text] : readings()) found += text;
    EXPECT_EQ(found, expected);
  }
  LabelNode& node = *store->keyTree.all()[0];
  ASSERT_TRUE(store->completeLabelNode(ctx, node));
  // The last round folded the accented letter, so the entry for a has the scores of both, 9000 and
  // 9200.
  EXPECT_FLOAT_EQ(std::ranges::max(node.entries, {}, &LabelEntry::score).score, byteOf(9000) + byteOf(9200));
}

TEST_F(LexicalResultsTest, CompleteWordsOnlyWhenAskedTo) {
  write("ab");
  LabeledResource& words = exactLexicon({"abc"});
  EXPECT_EQ(read({&words}), "?");
  EXPECT_EQ(read({&words}, 1), "ab");
  EXPECT_EQ(readings(), (Readings{{1, "ab"}}));

  DrawnResource& scored = exactlyDrawn({{0, "a", 1}, {1, "b", 2}, {2, "c", 3}}, {3});
  scored.operations.hasWordAttributeA = always<1>;
  read({&scored}, 1);
  // With hasWordAttributeA set, a word that is only begun costs a whole unit in place of the 1
  // above, and the name set next rules such words out.
  EXPECT_EQ(readings(), (Readings{{CostUnit, "ab"}}));
  setName(scored, "any.ool_lower");
  EXPECT_EQ(read({&scored}, 1), "?");

  write("abc_abc");
  EXPECT_EQ(read({&words}), "abc| |abc");
  // The spaces between words of a lexicon come from the language, so without it the two words no
  // longer make a text.
  language.close();
  EXPECT_EQ(read({&words}), "?");
  EXPECT_EQ(read({&exactGrammar("[a-c]+ \\p{Ll}+")}), "abc| |abc") << "a grammar needs no language for its spaces";
  EXPECT_EQ(wordsAt(*wordOfBest(2).position), Texts{"abc"});
  EXPECT_GT(wordOfBest(2).position->score, 0);
}

TEST_F(LexicalResultsTest, CountWordScoresAsModelAndOptionSay) {
  // A word that ends in state s gains 20000 + s.
  DrawnResource& words = exactlyDrawn({{0, "a", 1}, {0, "b", 2}, {1, "b", 3}}, {1, 2, 3});
  pipeline->candidateCountC = 1;
  write("a_ab");
  // The a ends in state 1 and the ab in state 3. At first 20003 alone counts; with modelSettingA
  // the 20001 of the first word joins it and makes 40004. After setOptionFlag neither counts.
  read({&words});
  EXPECT_EQ(readings(), (Readings{{-20003, "a ab"}})) << "a first word of one letter gains nothing";
  ASSERT_EQ(wordsAt(*wordOfBest(2).position), Texts{"ab"});
  EXPECT_EQ(costIn(wordOfBest(2).word().attribute, 2), -20003) << "among its alternatives a word has its gain too";
  resourceAnswers().modelSettingA = always<1>;
  read({&words});
  EXPECT_EQ(readings(), (Readings{{-40004, "a ab"}}));
  decoder->methods().setOptionFlag(ctx, decoder.get(), 1);
  decoder->reset(ctx, 1);
  ASSERT_TRUE(decoder->run(ctx) && build());
  EXPECT_EQ(readings(), (Readings{{0, "a ab"}}));

  words.operations.hasWordAttributeB = always<1>;
  words.operations.wordCost = [](Context&, LabeledResource*, CostTable*, u32 state) { return i32(state * 1000); };
  recognizer->positions = {{{.labels = {{label("a"), 10}, {label("b"), 20}}}}};
  // By its state the a would cost 1000 more, yet it is read for its ink of 10, with neither that
  // cost nor a gain.
  read({&words});
  EXPECT_EQ(readings(), (Readings{{10, "a"}})) << "with classes a lone letter is judged by its looks";
  EXPECT_EQ(pipeline->extraWindow, 120);
  write("ab");
  pipeline->listSetting[ListExtraWindow] = 3;
  EXPECT_EQ(read({&words}), "ab");
  pipeline->listSetting[ListExtraWindow] = 2;
  EXPECT_EQ(read({&words}), "?") << "the word is as long as the window";
}

TEST_F(LexicalResultsTest, SetMarksCloseToTheirWords) {
  useAlphabet("ab()?,'");
  useClasses([&](Label of) {
    using enum LabelCategory;
    // The categories follow the seven characters of the alphabet in order, and the last three are
    // for the virtual labels.
    const LabelCategory categories[] = {Plain,     Plain,     Opening, Closing,  Separator,
                                        Separator, Separator, Gap,     AltQuote, AltQuote};
    return LabelClass{0, u32(categories[of])};
  });
  LabeledResource& words = exactLexicon({"ab", "(", ")", "?", ",", "a'", "a'b", "(b"});
  // A name that holds a language, up to its end or a hyphen, decides before the number does: 2
  // keeps the space before the question mark when the name is a mere hyphen, but not for fr_CA. A
  // bracket that begins a longer word, as in (b, leaves the space after that word alone.
  const struct {
    const char *name, *ink, *expected;
    u16 number = 0;
  } cases[] = {{"en_US", "ab_(_ab_)_,_ab_?", "ab (ab), ab?"},
               {"fr_FR-lk", "ab_,_ab_?", "ab, ab ?"},
               {"-", "ab_?", "ab ?", 2},
               {"fr_CA", "ab_?", "ab?", 2},
               {"en_US", "(b_ab", "(b ab"},
               {"en_US", "a'b_a'_ab", "a'b a'ab"},
               {"ja_JP-x", "a'_ab", "a' ab"},
               {"ja_JPX", "a'_ab", "a'ab"},
               {"", "a'_ab", "a' ab", 11}};
  recognizer->contextCost = [](const PathStep& step) { return step.row == u32(LabelCategory::AltQuote) ? -1 : 0; };
  for (const auto& each : cases) {
    setName(*language.as<ResourceBase>(), each.name);
    language.as<SimpleResource317>()->value = each.number;
    write(each.ink);
    ASSERT_NE(read({&words}), "?") << each.ink;
    EXPECT_EQ(join(store->candidates[0]), each.expected) << each.name;
  }
}

TEST_F(LexicalResultsTest, PassOverInkWithoutALabel) {
  useAlphabet("ab-");
  classifier.as<ScriptedResource>()->labelSet->reservedLabel2 = 2;
  const ScriptedSegment a = {.labels = {{0, 0}}}, b = {.labels = {{1, 0}}}, gap = {.labels = {{3, 100}}};
  recognizer->positions = {{a}, {gap}, {gap}, {b}};
  recognizer->gapCost = 500;
  recognizer->wordSpan = 3;
  LabeledResource& words = exactLexicon({"ab"});
  read({&words});
  // Each of the two gaps costs its own 100 and the gapCost of 500. They are written with
  // reservedLabel2, the hyphen, which is left out once option65 is 0.
  EXPECT_EQ(readings(), (Readings{{1200, "a--b"}}));
  pipeline->option65 = 0;
  EXPECT_EQ(read({&words}), "ab");
  // With two gaps between them a and b lie three positions apart, which a wordSpan of 2 does not
  // reach.
  recognizer->wordSpan = 2;
  EXPECT_EQ(read({&words}), "?");

  // A model of segments allows one gap, and counts from what would be read without a lexicon.
  resourceAnswers().modelSettingB1 = always<1>;
  recognizer->wordSpan = 3;
  EXPECT_EQ(read({&words}), "?");
  pipeline->option65 = 1;
  recognizer->positions = {{a}, {gap}, {{.labels = {{0, 40}, {1, 2040}}}}};
  read({&words});
  // Without the lexicon the last position would be read as a for 40, after the same gap, so 2040 -
  // 40 is what counts.
  EXPECT_EQ(readings(), (Readings{{2000, "a-b"}}));
}

TEST_F(LexicalResultsTest, JoinWordsOverLines) {
  useAlphabet("ab-\u00AD");
  LabeledResource& words = exactLexicon({"ab"});
  write("a-b");
  recognizer->positions[2][0].line = 1;
  recognizer->spaceCost = CostImpossible;  // the step after the hyphen is one within a word
  // The hyphen at the end of the line comes out as a soft hyphen within the one word, and setting
  // option6a stops such joining.
  EXPECT_EQ(read({&words}), "a\u00ADb");
  pipeline->option6a = 1;
  EXPECT_EQ(read({&words}), "?");

  write("ab");
  recognizer->operations.checkBoundary = [](Context&, CharacterRecognizer*, PathStep* step) -> i32 {
    return step->lineBreakJoined = 1;
  };
  EXPECT_EQ(read({&words}), "a|/|b");
  pipeline->flags = 0;
  EXPECT_EQ(read({&words}), "a|b");

  // The recognizer hears of a break without a space by its marker, and the scripted one writes a line break for it.
  write("abab");
  recognizer->operations.addBoundaryCost = [](Context&, CharacterRecognizer*, PathStep* step) -> i32 {
    return step->labelsOutside = 1;
  };
  // With the scripted checkBoundary back in place, the break has to come from labelsOutside, set
  // above.
  recognizer->operations.checkBoundary = ScriptedRecognizer::table.checkBoundary;
  EXPECT_EQ(read({&words}), "ab|/|ab");
}

TEST_F(LexicalResultsTest, KeepTheStrongerOfTwoBlanks) {
  write("ab");
  recognizer->boundaryCost = [](const PathStep&) { return 0; };
  // A line break wins over a space, and a space over a no-break space, in either order, and one
  // blank is left of the two. Two no-break spaces leave the text a single word.
  const std::pair<const char*, const char*> cases[] = {{"a  b", "a| |b"},      {"a\u00A0 b", "a| |b"},
                                                       {"a \u00A0b", "a| |b"}, {"a\u00A0\u00A0b", "a~b"},
                                                       {"a \nb", "a|/|b"},     {"a\n b", "a|/|b"}};
  for (const auto& [pattern, expected] : cases) EXPECT_EQ(read({&exactGrammar(pattern)}), expected) << pattern;
}

TEST_F(LexicalResultsTest, JoinStemsAndEndingsWithoutInk) {
  useAlphabet("abc\u200D");
  LabeledResource& parts = exactLexicon({"a\u200D", "\u200Db", "c"});
  write("ab_c");
  EXPECT_EQ(read({&parts}), "ab| |c");
  // The stem is left waiting for an ending that begins with the joiner, and c does not.
  write("ac");
  EXPECT_EQ(read({&parts}), "?");
}

TEST_F(LexicalResultsTest, ReadGapsThatTheAlphabetNames) {
  useAlphabet("ab\U000F0009\U000F000A");
  useClasses([](Label) { return LabelClass{0, 0}; });
  write("ab\U000F000Aab");
  recognizer->boundaryCost = [](const PathStep&) { return 0; };
  recognizer->positions[2][0].labels[0].cost = 700;
  recognizer->positions[3][0].labels[0].cost = 30;
  // Both the gap and the letter after it are judged by the letter before.
  recognizer->contextCost = [](const PathStep& step) { return step.position == 3 && step.previousPosition != 1; };
  for (LabeledResource* resource : {&exactLexicon({"ab"}), &exactGrammar("ab ab")}) {
    ASSERT_EQ(read({resource}), "ab| |ab");
    EXPECT_EQ(readings()[0].first, 730);
    EXPECT_EQ(costIn(wordOfBest(2).word().attribute, 2), 30);
    // The gap at position 2 would have the keys 4 and 5. The range is turned round instead, from
    // the 6 that begins the next word to the 3 that ends the last one, and so holds no key.
    const KeyRange between = wordOfBest(1).position->range;
    EXPECT_TRUE(between.first == 6 && between.last == 3);
  }
}

TEST_F(LexicalResultsTest, ReadMarksAndEnclosures) {
  useAlphabet("ab\u0651\U000F0001");
  std::vector<i32> judgedBy;
  recognizer->contextCost = [&](const PathStep& step) {
    judgedBy.push_back(step.previousPosition);
    return 0;
  };
  DrawnResource& marked = exactlyDrawn({{0, "a", 1}, {1, "\u0651", 2}, {2, "b", 3}, {0, "\u0651", 3}}, {3});
  DrawnResource& enclosed =
      exactlyDrawn({{0, "a", 1}, {1, "\U000F0000", 2}, {2, "b", 3}, {3, "\U000F0001", 4}, {1, "\U000F0001", 4}}, {4});
  write("a\u0651b");
  EXPECT_EQ(read({&marked}), "a\u0651b");
  // Both the mark and the b are judged by the a at position 0, so a mark does not count as a
  // neighbour. The exchange empties the list for the next reading.
  EXPECT_EQ(std::exchange(judgedBy, {}), (std::vector<i32>{0, 0}));
  write("ab\U000F0001");
  // Three positions give four characters, as the opening has no ink of its own. A closing alone is
  // refused below, though the graph has an arc for it, and so is a mark without a letter.
  EXPECT_EQ(read({&enclosed}), "a<b\U000F0001");
  EXPECT_EQ(judgedBy, (std::vector<i32>{0, 2})) << "the key where the enclosed ink begins";
  write("a\U000F0001");
  EXPECT_EQ(read({&enclosed}), "?");
  write("\u0651");
  EXPECT_EQ(read({&marked}), "?");
}

TEST_F(LexicalResultsTest, TellWhereTextAndInkDiffer) {
  useAlphabet("abcdx\x03");
  static Object* option;
  constexpr u8 depth = 3;
  const host::Object lookahead = engine.create(TypeId::LookaheadOption, &depth, 1);
  option = lookahead.get();
  resourceAnswers().tuningObjectCount = always<1>;
  resourceAnswers().tuningObject = [](Context&, ClassifierResource*, u32) { return option; };
  pipeline->tolerance50 = 100;
  // One key for each position of a segment; the second position is struck out.
  recognizer->operations.getCandidateModelData = [](Context&, CharacterRecognizer* self, i32 position, i32 hypothesis,
                                                    u8, SegmentEntry* out, u32 room) {
    const i32 span = static_cast<ScriptedRecognizer*>(self)->segment(position, hypothesis).span;
    for (i32 i = 0; i <= span && u32(i) < room; i++) {
      const i32 at = position - span + i;
      out[i] = {.key = PackedLabelKey::ofHypothesis(at, 0).bits(), .flags = u8(at == 1 ? 3 : 0)};
    }
    return u32(span + 1);
  };
  write("axxd\x03");
  // The d spans positions 1 to 3, so the b and c of the word have to be matched with the ink of
  // the two x.
  recognizer->positions[3] = {{.labels = {}}, {.span = 2, .labels = {{label("d"), 0}}}};
  language.close();
  // Five keys stand for four letters: position 1 is struck out, position 2 is replaced by the b,
  // the c has no ink, and the d is as read. The range ends with key 7, so position 4 lies outside
  // the word.
  ASSERT_EQ(read({&exactLexicon({"abcd"})}), "abcd");
  EXPECT_EQ(flagsOf(wordOfBest(0).word()),
            (Flags{0, LabelEntry::IsStruckOut, LabelEntry::Replaced, LabelEntry::WithoutInk, 0}));
  EXPECT_TRUE(wordOfBest(0).word().keys[3].beforeInk());
  EXPECT_EQ(wordOfBest(0).position->range.last, 7);
  // Both go while lookahead still lives, as the resource hands it out by a bare pointer.
  store.reset();
  decoder.reset();
}

TEST_F(LexicalResultsTest, ClassesStandForTheRecognizersLabels) {
  write("7_8");
  recognizer->positions[0][0].labels = {{label("x"), 0}, {label("7"), 10}, {label("1"), 20}};
  recognizer->positions[1][0].labels = {{label("x"), 0}, {label("8"), 100}, {label("3"), 200}};
  pipeline->candidateCountC = 5;
  LabeledResource& digits = exactGrammar("\\p{Digit}");
  read({&digits});
  EXPECT_EQ(readings(), (Readings{{110, "7 8"}, {120, "1 8"}}))
      << "a later word begins only with the best of its class";
  EXPECT_FLOAT_EQ(entryOf(store->candidates[1].segments[0].word().keys[0]).score, byteOf(20));

  // Filled with 7 first, so that an entry left unwritten would show.
  std::vector<u8> mask(alphabet().labelCount(ctx), 7);
  ASSERT_TRUE(decoder->labelMask(ctx, mask.data()));
  EXPECT_EQ(size_t(std::ranges::count(mask, 1)), mask.size());
  ASSERT_TRUE(newDecoder({&exactLexicon({"ab"})}) && decoder->labelMask(ctx, mask.data()));
  EXPECT_TRUE(mask[0] == 1 && mask[1] == 1 && size_t(std::ranges::count(mask, 0)) == mask.size() - 2);
}

TEST_F(LexicalResultsTest, TellACandidateDecoderHowFarWordsReachBack) {
  write("ab_abc");
  ASSERT_TRUE(engine.registerType(familyOf(TypeId::CandidateDecoder, 3)));
  LabeledResource& words = exactLexicon({"ab", "abc"});
  const auto reach = [&] {
    const std::span<const i32> found = static_cast<LexicalDecoder&>(*decoder).candidateReach();
    return std::vector(found.begin(), found.end());
  };
  read({&words});
  EXPECT_TRUE(reach().empty());
  recognizer->operations.object.getClass = [](Context& ctx, const Object*) {
    return ctx.classOf(TypeId::CandidateDecoder);
  };
  read({&words});
  // For each position this is the one where its word begins: ab covers 0 and 1, and abc covers 2
  // to 4.
  EXPECT_EQ(reach(), (std::vector<i32>{0, 0, 2, 2, 2}));
}

TEST_F(LexicalResultsTest, OfTwoPassesListTheLexiconFirst) {
  write("ab");
  recognizer->positions[0][0].labels = {{label("x"), 0}, {label("y"), 10}, {label("z"), 20}, {label("a"), 900}};
  pipeline->candidateCountA = pipeline->candidateCountB = pipeline->candidateCountC = 10;
  ASSERT_TRUE(newDecoder({&exactLexicon({"ab"})}, TypeId::TwoPassDecoder));
  // Both direct calls are refused; the two passes run through the WeightedTask interface below.
  EXPECT_FALSE(decoder->run(ctx) || decoder->runWithLimit(ctx, 1));
  const WeightedTask& task = *interfaceOf<WeightedTask>(ctx, decoder.get());
  i32 all = -1;
  EXPECT_EQ(task.weight(ctx, decoder.get()), 300);
  ASSERT_TRUE(task.run(ctx, decoder.get(), nullptr, &all) && build());
  // The ab of the lexicon leads despite its 900, and the texts of the second pass follow by cost.
  EXPECT_EQ(readings(), (Readings{{900, "ab"}, {0, "xb"}, {10, "yb"}}));
  EXPECT_EQ(wordsAt(*wordOfBest(0).position), (Texts{"ab", "xb", "yb"}));
  EXPECT_EQ(flagsOf(store->candidates[1].segments[0].word()), Flags(2, LabelEntry::SecondPass));
  EXPECT_EQ(flagsOf(wordOfBest(0).word()), Flags(2, 0));
  decoder->setPositionCount(ctx, 1, 2, 2);
  EXPECT_EQ(decoder->positionCount(ctx), 2);
}

}  // namespace
}  // namespace tavorine
