// The lexical search finds what trying everything finds, however its positions come, and keeps within its beam.
#include <random>

#include "decoders/lexical_fixture.h"

namespace tavorine {
namespace {

/// A made-up number from `least` up, the same for the same values.
Cost madeUp(u32 seed, std::initializer_list<i64> values, Cost least, Cost range) {
  // The hash is changed after each value, so the order of the values counts too. Unsigned
  // arithmetic may wrap here without harm.
  u64 hash = seed;
  for (i64 value : values) hash = (hash ^ u64(value + 7)) * 0x9E3779B97F4A7C15u >> 5;
  // The remainder stays below `range`: from -15000 with a range of 18000 the results are -15000 to
  // 2999.
  return least + Cost(hash % u32(range));
}

// The words of the scored lexicon are numbered by their states; that of "a" is 1.
const std::vector<std::string> scoredWords = {"", "a", "ab", "abc", "b", "ba", "c", "cc", "ca"};
// State 6 is "c", which only leads to "cc" and "ca" and is no word itself. State 0 is the empty
// beginning, so it can also stand for "no word".
constexpr u32 ClassCount = 3, NotAWord = 6, NoWord = 0;
// Classes run from 0 to ClassCount - 1, so ClassCount itself says that there is no class to go by.
Cost gainOf(u32 word, u32 classBefore = ClassCount, u32 classBeforeThat = ClassCount) {
  return madeUp(1, {word, classBefore, classBeforeThat}, -15000, 18000);
}

// Checks the search in two ways: against `allCosts`, which walks through every allowed reading of
// a short input, and against the search itself when the same input comes differently. The walk and
// the search must ask the recognizer the same questions with the same step fields, because the
// made-up costs depend on those fields.
class LexicalSearchTest : public LexicalDecoderTest {
 protected:
  void SetUp() override {
    LexicalDecoderTest::SetUp();
    useAlphabet("abc");
    useClasses(
        [](Label of) {
          return LabelClass{i8(of == 1), u32(of == 2 ? LabelCategory::Joiner : LabelCategory::Plain)};
        },
        1);
  }

  DrawnResource& scoredLexicon(bool hasClasses) {
    std::vector<DrawnArc> arcs;
    std::set<u32> finals;
    for (u32 word = 1; word < scoredWords.size(); word++) {
      const std::string& text = scoredWords[word];
      // A word hangs on the state of the same text without its last letter: "abc" (3) is reached
      // from "ab" (2) by "c". So each beginning of a word must be in the list too, or there is no
      // state to start from.
      const auto stem = std::ranges::find(scoredWords, text.substr(0, text.size() - 1));
      arcs.push_back({u32(stem - scoredWords.begin()), text.substr(text.size() - 1), word});
      if (word != NotAWord) finals.insert(word);
    }
    DrawnResource& made = exactlyDrawn(arcs, finals);
    using Self = LabeledResource;
    made.classes = ClassCount;
    made.operations.wordCost = [](Context&, Self*, CostTable*, u32 word) { return gainOf(word); };
    made.operations.wordCostAfterClass = [](Context&, Self*, CostTable*, u8 a, u32 word) { return gainOf(word, a); };
    // The classes come with the older word first, while `gainOf` takes the nearer one first, hence
    // the swap.
    made.operations.wordCostAfterClasses = [](Context&, Self*, CostTable*, u8 a, u8 b, u32 word) {
      return gainOf(word, b, a);
    };
    // The class functions are set either way; without this answer only the plain gain of a word
    // may count, which is what `allCosts(false)` expects.
    if (hasClasses) made.operations.hasWordAttributeB = always<1>;
    return made;
  }

  /// Segments of one and two positions, now and then of three; `twins` have the same span.
  std::vector<ScriptedSegment> randomPosition(i32 position, bool twins) {
    std::vector<ScriptedSegment> segments;
    // A segment reaches back `span` positions from its own, so it cannot span more than
    // `position`. The limit is drawn anew at each turn, which gives a third length about one time
    // in four.
    for (i32 span = 0; span <= std::min(position, random() % 4 ? 1 : 2); span++) {
      // With twins the loop starts at 0 or 1 and makes two segments or one; without them it steps
      // by 2 and makes exactly one.
      for (u32 i = twins ? random() % 2 : 0; i < 2; i += twins ? 1 : 2) {
        ScriptedSegment segment{.span = span};
        const u32 first = u32(random() % letterCount);
        Cost cost = 0;
        for (u32 rank = 0; rank < 2; rank++) {
          // The cost is added up from rank to rank, so the labels stand best first, and
          // neighbouring numbers keep the two labels different.
          segment.labels.push_back({Label((first + rank) % letterCount), cost += Cost(random() % 20000)});
        }
        // A random place keeps the number of a hypothesis from telling its span.
        segments.insert(segments.begin() + random() % (segments.size() + 1), segment);
      }
    }
    return segments;
  }
  void randomInput(u32 count, bool twins) {
    recognizer->positions.clear();
    for (i32 position = 0; position < i32(count); position++) {
      recognizer->positions.push_back(randomPosition(position, twins));
    }
    // Drawn once and copied into the functions below, so that search and walk get the same answer
    // to the same question.
    const u32 seed = u32(random());
    recognizer->boundaryCost = [=](const PathStep& step) {
      return madeUp(seed, {step.position, step.previousHypothesis, i32(step.kind), step.row, step.column}, -3000,
                    20000);
    };
    // These costs go from -8192 to 3807, so a sum can fall as the reading goes on and a dearer
    // beginning may still win.
    recognizer->contextCost = [=](const PathStep& step) {
      return madeUp(seed,
                    {step.position, step.hypothesis, step.previousPosition, step.previousHypothesis, step.currentClass,
                     step.previousClass},
                    -8192, 12000);
    };
    // With twins about one in eight pairs of neighbours is refused; without them any segment may
    // follow.
    recognizer->follows = [=](const PathStep& step, u32 hypothesis) {
      return !twins || madeUp(seed, {step.position, step.previousStartHypothesis, hypothesis}, 0, 8) > 0;
    };
  }

  // ---- trying everything ----

  struct Way {
    // The start: no position is read yet, and 65535 takes the place of a hypothesis before the
    // first.
    i32 position = -1;
    u16 hypothesis = 65535;
    LabelClass labelClass = {};
    Cost cost = 0;
    // `text` is all that was read, with spaces; `word` holds only the letters of the word still
    // open.
    std::string text, word;
    u32 before = NoWord, beforeThat = NoWord;  ///< scored words; NoWord also for one of the grammar
  };

  /// Of every text that the scored lexicon and the grammar "c+b" allow.
  std::map<std::string, Cost> allCosts(bool withClasses) {
    // The recursion reads `classesCount` and fills `best`, so both are set before it starts from
    // an empty way.
    classesCount = withClasses;
    best.clear();
    goOn({});
    return best;
  }
  // Gives the ways on which the open word may end here, with its gain taken off and `word` emptied
  // for the next one. The list is empty where the letters are only a beginning, as with "c".
  std::vector<Way> endsOf(const Way& way) const {
    std::vector<Way> ends;
    Way end = way;
    end.word = "";
    // A word of the grammar has no class, so a scored word after it counts as having none before
    // it.
    end.before = end.beforeThat = NoWord;
    const size_t length = way.word.size();
    // The length is tested first: "b" alone lacks the "c" that the grammar demands, and an empty
    // word would make `length - 1` wrap.
    if (length > 1 && way.word == std::string(length - 1, 'c') + "b") ends.push_back(end);
    const u32 word = u32(std::ranges::find(scoredWords, way.word) - scoredWords.begin());
    if (word == scoredWords.size() || word == NotAWord) return ends;
    const auto classOf = [&](u32 of) { return classesCount && of != NoWord ? of % ClassCount : ClassCount; };
    // Looks at the whole text, not at the word: "a" at the very beginning gains nothing, but the
    // "b" of "ab b" does, as the text then has four characters.
    const bool isLoneLetter = way.text.size() == 1;
    if (!isLoneLetter) end.cost -= gainOf(word, classOf(way.before), classOf(way.beforeThat));
    end.before = word;
    // The history moves on by one word. After a word of the grammar `way.before` is NoWord, so
    // nothing older shows through.
    end.beforeThat = way.before;
    ends.push_back(end);
    return ends;
  }
  void goOn(const Way& way) {
    const i32 count = i32(recognizer->positions.size());
    // Before the first letter there is no word that could end.
    const std::vector<Way> ends = way.position < 0 ? std::vector<Way>() : endsOf(way);
    for (const Way& end : ends) {
      if (way.position + 1 < count) continue;
      // Several segmentations and label readings lead to the same text; the cheapest stands for
      // it. Only ways that reach the last position get here.
      const auto known = best.try_emplace(end.text, end.cost).first;
      known->second = std::min(known->second, end.cost);
    }
    // The next segment must begin right after the way: from position 0 to position 2 it has a span
    // of 1 and covers 1 and 2.
    for (i32 position = way.position + 1; position < count; position++) {
      PathStep step = {.position = position,
                       .previousPosition = way.position,
                       .previousHypothesis = way.hypothesis,
                       .previousStartHypothesis = way.hypothesis,
                       .previousClass = way.labelClass.shape,
                       .span = position - way.position - 1};
      for (u32 hypothesis : recognizer->followers(step)) {
        step.hypothesis = u16(hypothesis);
        // Each letter is tried as the next of the open word and, for each way the word can end, as
        // the first of a new one. At the start `ends` is empty, so the first letter only opens a
        // word.
        readLetters(way, step, false);
        for (const Way& end : ends) readLetters(end, step, true);
      }
    }
  }
  void readLetters(const Way& way, PathStep step, bool startsWord) {
    for (const ScriptedLabel& letter : recognizer->segment(step.position, step.hypothesis).labels) {
      const std::string word = way.word + char('a' + letter.label);
      // Drops words that can no longer become anything, which keeps the walk short. The first test
      // works because the list holds all beginnings; the second lets through "c", "cc" and so on
      // with one more letter. "cca" passes as well, but can neither end nor go on.
      const bool goesOn =
          std::ranges::count(scoredWords, word) || (word[0] == 'c' && way.word.find_first_of("ab") == word.npos);
      // A label may have a second class to be read with; a negative shape says that this reading
      // does not exist.
      for (u32 reading = 0; goesOn && reading < 2; reading++) {
        Way next = way;
        next.labelClass = classOfLabel(recognizer->getLabelClasses(ctx), letter.label, reading);
        if (next.labelClass.shape < 0) continue;
        step.currentClass = next.labelClass.shape;
        step.kind = startsWord ? StepKind::Space : StepKind::Join;
        // The categories on both sides count only across a space; a join asks with 0 and 0, or the
        // made-up cost would be another one.
        step.row = startsWord ? way.labelClass.category : 0;
        step.column = startsWord ? next.labelClass.category : 0;
        // The first letter has nothing before it and pays only its own cost.
        next.cost +=
            letter.cost + (way.position < 0 ? 0 : recognizer->boundaryCost(step) + recognizer->contextCost(step));
        next.position = step.position;
        next.hypothesis = step.hypothesis;
        next.word = word;
        next.text += (startsWord ? " " : "") + word.substr(word.size() - 1);
        goOn(next);
      }
    }
  }

  // A fixed seed gives the same inputs in each run, so a failing round can be repeated.
  std::mt19937 random{3};
  u32 letterCount = 3;  ///< the labels that ink may be
  bool classesCount = false;
  std::map<std::string, Cost> best;
};

TEST_F(LexicalSearchTest, FindsTheBestOfAllThatIsAllowed) {
  LabeledResource* const lexicons[] = {&scoredLexicon(false), &scoredLexicon(true)};
  LabeledResource& grammar = exactGrammar("c+b");
  u32 texts = 0;
  for (u32 round = 0; round < 160; round++) {
    SCOPED_TRACE("round " + std::to_string(round));
    // Rounds with classes are odd and narrow ones even, so no round is both.
    const bool withClasses = round % 4 == 3, isNarrow = round % 10 == 0;
    randomInput(1 + random() % (withClasses ? 5 : 4), !withClasses);
    pipeline->candidateCountC = std::array<u16, 3>{1, 2, 6}[round % 3];
    pipeline->candidateCountB = u16(1 + random() % 3);
    recognizer->beamWidth = isNarrow ? 2 : 300;
    recognizer->settleLag = i32(random() % 4);
    ASSERT_TRUE(newDecoder({&grammar, lexicons[withClasses]}) && decoder->run(ctx) && build());

    const std::map<std::string, Cost> costs = allCosts(withClasses);
    const Readings found = readings();
    // Holds for a narrow beam too: it may miss the best way to a text, but may not invent a text
    // or report one below its true cost.
    for (const auto& [cost, text] : found) ASSERT_TRUE(costs.contains(text) && cost >= costs.at(text)) << text;
    if (isNarrow) continue;
    Readings expected;
    for (const auto& [text, cost] : costs) expected.emplace_back(cost, text);
    // Orders by cost and then by text, which also settles ties.
    std::ranges::sort(expected);
    // With classes only the best reading is compared, whatever `candidateCountC` is.
    expected.resize(std::min<size_t>(expected.size(), withClasses ? 1 : pipeline->candidateCountC));
    ASSERT_EQ(found, expected);
    texts += u32(found.size());
  }
  // Makes sure that the rounds really compared readings and did not pass on nearly empty lists.
  EXPECT_GT(texts, 250u);
}

TEST_F(LexicalSearchTest, ReadsAlikeWhenItMayRememberAnswers) {
  constexpr Label VirtualLabels = 6;
  useAlphabet("abc'-\u00AD");
  // The ink may be any of the first five letters; the soft hyphen, label 5, is never drawn.
  letterCount = 5;
  const auto classOf = [](Label of) {
    if (of > VirtualLabels) return LabelClass{1, u32(LabelCategory::AltQuote)};
    return LabelClass{i8(of == 1), u32(of == 2 ? LabelCategory::Joiner : LabelCategory::Plain)};
  };
  useClasses(classOf, 1);
  LabeledResource* const lexicons[] = {&scoredLexicon(false), &scoredLexicon(true)};
  LabeledResource &grammar = exactGrammar("[abc\\-]+'?"), &address = exactGrammar("[abc']+"),
                  &unlisted = exactGrammar("[ac]+b?");
  setName(address, "x.uri");
  setName(unlisted, "x.ool_lower");
  recognizer->operations.checkBoundary = [](Context& context, CharacterRecognizer* self, PathStep* step) {
    step->lineBreakJoined = step->position % 4 == 1;
    return ScriptedRecognizer::table.checkBoundary(context, self, step);
  };
  // The cost depends on the kind of group, so an answer remembered for one kind would be wrong for
  // another.
  recognizer->operations.checkSegmentLabel = [](Context& context, CharacterRecognizer* self, PathStep* step) {
    addCost(*step->cost, -700 * Cost(step->groupKind));
    return ScriptedRecognizer::table.checkSegmentLabel(context, self, step);
  };

  u32 questions[2] = {};
  for (u32 round = 0; round < 24; round++) {
    SCOPED_TRACE("round " + std::to_string(round));
    // The second half of the rounds has a single class, so that classes no longer tell the labels
    // apart.
    if (round == 12) useClasses([](Label) { return LabelClass{0, 0}; });
    // Labels of one kind must get the same answer. In round 1 "b" has kind 1 and "c" shares kind 0
    // with "a"; in round 3 "b" and "c" both have kind 1.
    const std::array<u8, VirtualLabels> kinds = {0, u8(round % 2), u8(round % 3 == 0), 2, 3, 3};
    Positions inputs[2];
    for (Positions& input : inputs) {
      randomInput(12, true);
      for (size_t position = 6; position < 12; position++) {
        for (ScriptedSegment& segment : recognizer->positions[position]) segment.line = 1;
      }
      input = recognizer->positions;
    }
    // A beam of 3 to 22 is narrow enough for one wrong cost to change which hypotheses survive.
    recognizer->beamWidth = 3 + i32(random() % 20);
    bool remembers = false;
    u32 input = 0;
    // The old function is copied before it is replaced; reached through the recognizer it would
    // call itself without end.
    recognizer->boundaryCost = [&, usual = recognizer->boundaryCost](const PathStep& step) {
      questions[remembers]++;
      const bool isAddress = step.groupKind == SearchGroupKind::Uri;
      // Labels enter only through their kinds, as remembering requires. `input` is mixed in so
      // that an answer kept from the first input shows up as wrong in the second. Of the numbers 0
      // to 9999, those below 500 refuse outright and the next 500 give one less than
      // CostImpossible.
      const Cost byKinds = madeUp(
          round, {step.position, step.hypothesis, kinds[step.previousLabel], kinds[step.label], input, isAddress}, 0,
          10000);
      // Some are refused, and some only where the sum so far is above 0.
      return byKinds < 500 ? CostImpossible : byKinds < 1000 ? CostImpossible - 1 : usual(step) + byKinds - 12000;
    };
    const auto readAll = [&] {
      recognizer->labelKinds = remembers ? std::span<const u8>(kinds) : std::span<const u8>();
      if (!newDecoder({&grammar, &address, &unlisted, lexicons[round % 4 == 3]})) return std::string();
      std::string found;
      // Counts with the outer `input`, since `boundaryCost` reads it by reference. One decoder
      // reads both inputs with only a reset between them.
      for (input = 0; input < 2; input++) {
        recognizer->positions = inputs[input];
        decoder->reset(ctx, 1);
        if (!decoder->run(ctx)) return std::string();
        found += everything();
      }
      return found;
    };
    const std::string asked = readAll();
    // An empty string means that a step failed; without this test two failures would count as
    // alike.
    ASSERT_FALSE(asked.empty());
    remembers = true;
    ASSERT_EQ(readAll(), asked);
  }
  // Equal results alone would also come from a search that remembers nothing, so at least a third
  // of the questions must be saved.
  EXPECT_LT(questions[true], questions[false] * 2 / 3);
}

TEST_F(LexicalSearchTest, ReadsAlikeHoweverThePositionsCome) {
  constexpr i32 Count = 110;  // scores are made small again twice on the way
  LabeledResource& grammar = exactGrammar("c+b");
  recognizer->beamWidth = 8;
  pipeline->listSetting[ListExtraWindow] = 8;
  for (const bool withClasses : {false, true}) {
    SCOPED_TRACE(withClasses ? "with classes" : "without");
    const std::vector<LabeledResource*> resources = {&grammar, &scoredLexicon(withClasses)};
    randomInput(Count, false);
    pipeline->option65 = 0;
    // Longer than the whole input; this reading at once is what the others are measured by.
    recognizer->settleLag = 1000;
    ASSERT_TRUE(newDecoder(resources) && decoder->run(ctx));
    const std::string atOnce = everything();
    ASSERT_GT(store->candidates[0].segments.count(), 40u);

    // The first two take all positions in one run with other lags; the rest come in parts of 1, 6
    // and 13.
    for (const auto& [lag, step] : {std::pair{0, Count}, {7, Count}, {5, 1}, {6, 6}, {20, 13}}) {
      recognizer->settleLag = lag;
      ASSERT_TRUE(newDecoder(resources));
      for (i32 done = 0; done < Count; done += step) {
        // The last part may be short: with 13 at a time the ninth run starts at 104 and gets 6.
        recognizer->available = std::min(done + step, Count);
        if (step > 1) decoder->setPositionCount(ctx, done, done + step, lag == 20 ? done - 4 : done + step);
        // Adding positions must not throw away any that were read before.
        ASSERT_EQ(decoder->positionCount(ctx), done);
        // Building a result between the parts must not disturb the search that goes on after it.
        ASSERT_TRUE(decoder->run(ctx) && (lag != 6 || build()));
      }
      EXPECT_EQ(everything(), atOnce) << "lag " << lag << ", " << step << " at a time";
    }

    // What a word costs does not show where scores were made small.
    const auto wordCosts = [&] {
      std::vector<f32> costs;
      EXPECT_TRUE(newDecoder(resources) && decoder->run(ctx) && build());
      for (const WordSegment& segment : store->candidates[0].segments) costs.push_back(segment.word().attribute);
      return costs;
    };
    recognizer->beamWidth = 100;
    const std::vector<f32> withOffsets = wordCosts();
    // The second reading differs from the first in this setting only; the beam stays at 100 for
    // both.
    pipeline->option65 = 1;
    EXPECT_EQ(withOffsets, wordCosts());
    // Back to the narrow beam for the next turn of the loop, which does not set it itself.
    recognizer->beamWidth = 8;
  }
}

TEST_F(LexicalSearchTest, GoesBackToAnyPosition) {
  constexpr i32 Count = 56;
  const std::vector<LabeledResource*> resources = {&exactGrammar("c+b"), &scoredLexicon(false)};
  pipeline->option65 = 0;
  recognizer->beamWidth = 6;
  // No word may begin at every fifth position, but the input may end before it.
  recognizer->operations.checkPosition = [](Context&, CharacterRecognizer*, i32 at) -> i32 { return at % 5 != 0; };
  u32 keptCount = 0;
  // Steps by 7 up to 42 and then by 1 to 56, so that going back a little is tried at each length.
  for (i32 kept = 0; kept <= Count; kept += kept < 40 ? 7 : 1) {
    SCOPED_TRACE("back to " + std::to_string(kept));
    // An odd `kept` gets a short lag, an even one a lag longer than the input.
    recognizer->settleLag = kept % 2 ? 12 : 100;
    randomInput(Count, false);
    ASSERT_TRUE(newDecoder(resources) && decoder->run(ctx) && build());
    recognizer->positions.resize(size_t(kept));
    // Adds 0, 2 or 4 new positions: none for 21, two for 7, four for 14.
    for (i32 position = kept; position < kept + kept % 3 * 2; position++) {
      recognizer->positions.push_back(randomPosition(position, false));
    }
    decoder->setPositionCount(ctx, kept, i32(recognizer->positions.size()), INT32_MAX);
    // With the long lag all kept positions must survive; with the short one the decoder may have
    // to start again from 0, but nothing in between is allowed.
    ASSERT_TRUE(decoder->positionCount(ctx) == kept || (kept % 2 && decoder->positionCount(ctx) == 0));
    keptCount += kept % 2 && decoder->positionCount(ctx) == kept;
    ASSERT_TRUE(decoder->run(ctx));
    const std::string afterGoingBack = everything();
    // A new decoder reads the same positions without any past to compare with.
    ASSERT_TRUE(newDecoder(resources) && decoder->run(ctx));
    ASSERT_EQ(afterGoingBack, everything());
  }
  EXPECT_GE(keptCount, 3u) << "the short ring still holds the newest positions";
  // A count beyond what was read cannot add positions.
  decoder->setPositionCount(ctx, 1000, 1000, 1000);
  EXPECT_EQ(decoder->positionCount(ctx), i32(recognizer->positions.size()));
}

TEST_F(LexicalSearchTest, StopsWhenAskedToAndGoesOnLater) {
  randomInput(30, false);
  recognizer->settleLag = 4;
  recognizer->beamWidth = 10;
  const std::vector<LabeledResource*> resources = {&scoredLexicon(false)};
  ASSERT_TRUE(newDecoder(resources) && decoder->run(ctx));
  const std::string whole = everything();

  for (i32 stopAt : {5, 100}) {
    ASSERT_TRUE(newDecoder(resources) && decoder->runWithLimit(ctx, 10) && build());
    // Goes on while `done` is below the limit. With 5 the run stops before it adds to the ten
    // positions already read.
    const Progress callback = [](i32 done, i32, void* limit) -> i32 { return done < *static_cast<i32*>(limit); };
    Owned<TaskRunner> runner = create<TaskRunner>(ctx, callback, static_cast<void*>(&stopAt));
    i32 all = -1;
    EXPECT_FALSE(runner->addTask(ctx, decoder.get()) && runner->runTask(ctx, decoder.get(), &all));
    // Tells a cancelled run from an `addTask` that failed.
    EXPECT_EQ(engine.lastError(), ErrorCancelled);
    EXPECT_EQ(decoder->positionCount(ctx), stopAt == 5 ? 10 : 0) << "later the ring has lost what it would go on from";
    // Whether it goes on from 10 or starts again from 0, the reading must be the same.
    ASSERT_TRUE(decoder->run(ctx));
    EXPECT_EQ(everything(), whole);
  }

  EXPECT_TRUE(decoder->runWithLimit(ctx, 10000));
  EXPECT_FALSE(decoder->runWithLimit(ctx, 10001));
  EXPECT_EQ(engine.lastError(), ErrorCountLimitExceeded);
}

TEST_F(LexicalSearchTest, FollowsChangesOfResourcesAndSettings) {
  randomInput(12, false);
  LabeledResource &scored = scoredLexicon(false), &anywhere = scoredLexicon(false), &grammar = exactGrammar("c+b");
  static_cast<DrawnResource&>(anywhere).operations.optionByte = always<1>;
  // Reads with a decoder that has no past. The one under test is set aside meanwhile, because
  // `newDecoder` puts its own into `decoder`, and is put back afterwards.
  const auto fresh = [&](std::vector<LabeledResource*> resources) {
    Owned<RecognitionDecoder> old = std::move(decoder);
    EXPECT_TRUE(newDecoder(std::move(resources)) && decoder->run(ctx));
    const std::string result = everything();
    decoder = std::move(old);
    return result;
  };
  const std::string withBoth = fresh({&scored, &grammar});
  ASSERT_TRUE(newDecoder({&scored, &grammar}) && decoder->run(ctx));
  decoder->removeResource(ctx, 1);
  EXPECT_EQ(everything(), withBoth) << "what was read stays until the next run";
  ASSERT_TRUE(decoder->prepare(ctx) && decoder->run(ctx));
  EXPECT_EQ(everything(), fresh({&scored}));

  // Memory is kept over a reset, but made for other sizes.
  ASSERT_TRUE(decoder->addResource(ctx, &anywhere));
  // The width shrinks, then grows past both earlier ones, while `candidateCountB` goes 4, 1, 5, so
  // memory kept from before fits neither way.
  for (const i32 width : {3, 0, 40}) {
    recognizer->beamWidth = width;
    pipeline->candidateCountB = u16(1 + width % 6);
    decoder->reset(ctx, 1);
    ASSERT_TRUE(decoder->run(ctx));
    EXPECT_EQ(everything(), fresh({&scored, &anywhere}));
    EXPECT_LE(store ? store->candidates.count() : 0, 1u);
  }

  // An index that does not exist is ignored.
  decoder->removeResource(ctx, 7);
  EXPECT_EQ(decoder->resourceCount(ctx), 2);
  // The higher index goes first, so that the lower one still names the same resource.
  for (i32 index : {1, 0}) decoder->removeResource(ctx, index);
  // `run` is asked only after `prepare` has failed, so this demands that both fail.
  EXPECT_FALSE(decoder->prepare(ctx) || decoder->run(ctx));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
}

TEST_F(LexicalSearchTest, SurvivesFailedAllocations) {
  randomInput(4, true);
  recognizer->settleLag = 1;
  recognizer->beamWidth = 4;
  const std::vector<LabeledResource*> resources = {&exactGrammar("c+b"), &scoredLexicon(false)};
  u32 type = 0;
  // Does everything once and says whether all of it worked. After a failure `done` skips the
  // remaining steps, but store and decoder are still released, so the next attempt starts from
  // nothing.
  const auto scenario = [&] {
    bool done = newDecoder(resources, type);
    // Reads positions 0 and 1 and then 2 and 3, so that allocations can also fail when a search is
    // continued.
    for (i32 limit : {2, 4}) {
      if (done) decoder->setPositionCount(ctx, limit - 2, limit, limit);
      done = done && interfaceOf<WeightedTask>(ctx, decoder.get())->run(ctx, decoder.get(), nullptr, &limit);
    }
    done = done && build();
    for (u32 i = 0; done && i < store->wordPositions.all().size(); i++) {
      done = store->completeWordPosition(ctx, *store->wordPositions.all()[i]);
    }
    for (u32 i = 0; done && i < store->keyTree.all().size(); i++) {
      done = store->completeLabelNode(ctx, *store->keyTree.all()[i]);
    }
    store.reset();
    decoder.reset();
    return done;
  };
  for (const u32 each : {TypeId::LexicalDecoder, TypeId::TwoPassDecoder}) {
    type = each;
    // Without a failure the scenario must succeed, or the failures below would prove nothing.
    ASSERT_TRUE(scenario());  // the alphabets keep what they work out
    forEachFailingAllocation(engine, scenario);
  }
}

// ---- the beam ----

TEST_F(LexicalSearchTest, SharesTheBeamAmongGroups) {
  // The beam is to keep 91 to 100 in all, and the shares are parts of that: a quarter is 23 to 25,
  // a half 46 to 50. Scores from 1000 are worse than all of the first group and get only their
  // least share; those from -1000 are better and take all that their greatest share allows.
  const struct {
    f32 minShare, maxShare;  ///< of the second group; the first has the scores 0 to 299
    Cost secondFrom, secondStep;
    i32 leastSecond, mostSecond;
  } cases[] = {{0, 1, 1000, 1, 0, 0},
               {0, 1, -1000, 1, 91, 100},
               {0, 1, INT32_MIN, 0, 300, 300},  // further apart than 32 bits can say
               {0.25f, 1, 1000, 1, 23, 25},
               {0, 0.5f, -1000, 1, 46, 50},
               {0.25f, 0.25f, -1000, 1, 23, 25},
               {0, 1, -1000, 0, 300, 300}};  // all alike: who keeps them stops at its limit
  for (const auto& each : cases) {
    const SearchGroup groups[] = {{.maxShare = 1}, {.minShare = each.minShare, .maxShare = each.maxShare}};
    Beam beam;
    // Room for both groups with 300 scores each.
    ASSERT_TRUE(beam.prepare(ctx, groups, 600));
    beam.beginPosition();
    for (i32 i = 0; i < 300; i++) {
      beam.add(i, 0);
      beam.add(each.secondFrom + i * each.secondStep, 1);
    }
    beam.findThresholds(90, 100);
    i32 first = 0, second = 0;
    for (i32 i = 0; i < 300; i++) {
      first += beam.admits(i, 0);
      second += beam.admits(each.secondFrom + i * each.secondStep, 1);
    }
    EXPECT_TRUE(second >= each.leastSecond && second <= each.mostSecond) << &each - cases << ": " << second;
    // Where 300 equal scores are let in, the sum may reach 300 but no more, so the first group
    // must then get nothing.
    EXPECT_TRUE(first + second > 90 && first + second <= std::max(100, each.mostSecond)) << &each - cases;
  }
}

}  // namespace
}  // namespace tavorine
