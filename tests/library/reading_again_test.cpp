// Ink that is added after a run is read with the last result. A fresh recognizer tells what must come out.
#include <random>

#include "component.h"
#include "families/recognition_pipeline.h"
#include "library_fixture.h"
#include "recognizer/reuse/candidate_decoder.h"
#include "support/small_bundle.h"
#include "word_list.h"

namespace tavorine {
namespace {

// Checks that a recognizer which gets more ink after a run reuses its last result and still gives
// what a fresh one would. add() writes strokes and runs; from then on the front's pipeline can
// hold a CandidateDecoder, which keeps the earlier words and answers for nodes already read, while
// the front's own model reads the new ones. ReadingAgainTest compares whole runs and looks at
// which words were kept and which positions were read. KeptWordsTest puts a search's questions
// directly to that decoder, after its SetUp has made sure that both words are kept.
std::vector<u8> storedBundle(const SmallBundle& wanted) {
  // This engine ends with the function, so the bundle reaches the tests' engines as saved bytes
  // alone and is loaded there like any other.
  TestEngine engine{TavorineHWR};
  host::Object bundle = makeSmallBundle(engine, wanted);
  return engine.save(bundle).value();
}

class ReadingAgainTest : public LibraryTest {
 protected:
  using Resources = std::vector<host::Object*>;
  // Stops at the first step that fails and then gives an empty object. add() turns that into
  // "failed", so the callers need no check of their own.
  host::Object recognizerWith(const Resources& resources) {
    host::Object made = engine.create(TypeId::FullRecognizer);
    const auto add = [&](host::Object* each) { return engine.addResource(made, *each); };
    return made && std::ranges::all_of(resources, add) && setGuideLine(engine, made) ? std::move(made) : host::Object();
  }
  /// Adds the strokes and gives the best text.
  std::string add(host::Object& reader, std::span<const DrawnStroke> ink) {
    const auto write = [&](const DrawnStroke& each) { return engine.input(reader).stroke<f32>(each); };
    if (!reader || !std::ranges::all_of(ink, write) || !engine.run(reader)) return "failed";
    const std::vector<host::Candidate> texts = engine.candidates(reader);
    // An empty text means that the run succeeded without candidates, which is distinct from
    // "failed".
    return texts.empty() ? "" : texts[0].text;
  }
  // Runs after each stroke, so the last text covers all the ink so far. The loop ends on "failed",
  // which a later stroke would otherwise overwrite.
  std::string addOneByOne(host::Object& reader, std::span<const DrawnStroke> ink) {
    std::string text;
    for (size_t i = 0; i < ink.size() && text != "failed"; i++) text = add(reader, ink.subspan(i, 1));
    return text;
  }
  // The yardstick: a new recognizer gets all the strokes before its one run and so has no earlier
  // result to lean on.
  std::string fresh(const Resources& resources, std::span<const DrawnStroke> ink) {
    host::Object reader = recognizerWith(resources);
    return add(reader, ink);
  }
  /// New input that changes no ink.
  std::string readAgain(host::Object& reader) {
    // The closed group counts as input, and the empty list of strokes makes add() do nothing but
    // run.
    return engine.input(reader).endGroup(u32(InkGroupClass::Text)) ? add(reader, {}) : "refused";
  }

  /// Only while the front is the one that gets the ink.
  static CharacterRecognizer& frontOf(host::Object& reader) {
    return *static_cast<CharacterRecognizer*>(reader.as<HostRecognizerRoot>()->target);
  }
  // The cast below checks nothing, hence the question about the type. The exception makes the test
  // fail where reuse was expected and did not take place.
  CandidateDecoder& standInOf(CharacterRecognizer& front) {
    if (!engine.ctx.isInstanceOf(front.pipeline->recognizer, TypeId::CandidateDecoder))
      throw std::logic_error("no reuse");
    return *static_cast<CandidateDecoder*>(front.pipeline->recognizer);
  }
  /// "k" for each word of the run before that was kept, "o" for one that was open.
  std::string keptWords(CharacterRecognizer& front) {
    std::string all;
    for (const WordSpan& word : standInOf(front).words()) {
      // An entry that starts at -1 is no word of the ink and gets no letter; this is why
      // KeptWordsTest finds its first word at index 1.
      if (word.start != -1) all += word.kept ? 'k' : 'o';
    }
    return all;
  }
  /// The positions at which the front's candidate model has read a node in the last run.
  std::vector<i32> positionsRead(CharacterRecognizer& front) {
    // Positions come out in rising order, once for each hypothesis that has a best label, so the
    // first element is the earliest place that was read anew.
    std::vector<i32> all;
    for (i32 position = 0; position < front.getPositionCount(engine.ctx); position++) {
      for (u16 hypothesis = 0; hypothesis < front.hypothesisCount(engine.ctx, position); hypothesis++) {
        if (front.getRankedLabel(engine.ctx, position, hypothesis, 0) != LabelNone) all.push_back(position);
      }
    }
    return all;
  }

  static const std::vector<u8>& latin() {
    // Made once for the whole run of the program, since gtest builds a new fixture for each test.
    static const std::vector<u8> stored = storedBundle({.hasTuningTable = true});
    return stored;
  }
  host::Object bundle = engine.load(latin());
  host::Object lexicon = compileWordList(engine, std::vector<CountedWord>{{"lo"}, {"vol"}, {"vool"}, {"lool"}, {"l"}});
  host::Object language = makeLanguage(engine, "en_US");
  // These lists point to the members above and do not own them. Comparing a list with `plain`
  // therefore compares addresses.
  const Resources plain = {&bundle}, lexical = {&bundle, &lexicon, &language};
  const std::string line = "lo vol vool lo lool vol lo";
  const DrawnInk ink = joinedText(line);  // a stroke a word
  // A view into `ink`, which has to be declared before it.
  const std::span<const DrawnStroke> strokes = ink;
};

TEST_F(ReadingAgainTest, readsOnlyTheInkThatIsNew) {
  for (const Resources& resources : {plain, lexical}) {
    SCOPED_TRACE(resources.size());
    host::Object reader = recognizerWith(resources);
    ASSERT_EQ(add(reader, strokes.first(1)), "lo");
    CharacterRecognizer& front = frontOf(reader);
    for (size_t count = 2; count <= strokes.size(); count++) {
      // Taken before the new stroke is added. All of these positions must then count as unchanged,
      // and the front's model may read nothing that lies before their end.
      const i32 oldPositions = front.getPositionCount(engine.ctx);
      ASSERT_EQ(add(reader, strokes.subspan(count - 1, 1)), fresh(resources, strokes.first(count)));
      EXPECT_EQ(standInOf(front).currentWorkspace().unchangedPositions, oldPositions);
      EXPECT_GE(positionsRead(front).at(0), oldPositions);
    }
    const std::string kept = keptWords(front);
    // The last two words are still open, as more ink could change them. With the lexicon and the
    // language the first words are kept already; without these, words remain open and only the
    // reading of their nodes is reused.
    EXPECT_TRUE(kept.starts_with(resources == plain ? "oooo" : "kk") && kept.ends_with("oo")) << kept;

    const std::vector<host::Candidate> before = engine.candidates(reader);
    for (u32 round = 0; round < 2; round++) {
      EXPECT_EQ(readAgain(reader), line);
      EXPECT_EQ(engine.candidates(reader), before);
      // With no new ink the front's model must not be asked at all, even for the plain recognizer,
      // whose seven words all stay open.
      EXPECT_TRUE(positionsRead(front).empty());
      EXPECT_EQ(keptWords(front), resources == plain ? "ooooooo" : "kkkkkkk");
    }
  }
}

// Each stroke is one letter here, so most of them extend the last word: what was read as a whole
// word has to be opened again and must end as in a single run.
TEST_F(ReadingAgainTest, goesOnWithinAWord) {
  const DrawnInk letters = joinedText("vool lo", true);
  for (const Resources& resources : {plain, lexical}) {
    host::Object reader = recognizerWith(resources);
    EXPECT_EQ(addOneByOne(reader, letters), fresh(resources, letters));
  }
}

// Closes the recognizer's last handle from inside its own run, at the first call of the callback,
// then at the second, and so on, until a run ends before the chosen call comes. This is done for a
// first run and for one that reuses a result, each with a callback that goes on or stops.
TEST_F(ReadingAgainTest, mayBeClosedWhileItReads) {
  for (const auto& [isFirstRun, goesOn] : {std::pair{true, true}, {true, false}, {false, true}, {false, false}}) {
    u32 place = 0;
    for (bool isClosed = true; isClosed;) {  // in each call of the callback in turn
      std::optional<host::Object> reader = recognizerWith(lexical);
      ASSERT_TRUE(isFirstRun || add(*reader, strokes.first(1)) == "lo");
      ASSERT_TRUE(engine.input(*reader).stroke<f32>(strokes[1]));
      isClosed = false;
      // Reaches 0 at the chosen call. If the run goes on after that, the counter wraps to the
      // largest u32 and the remaining calls simply return true.
      u32 left = ++place;
      const bool isRead = engine.run(*reader, [&](i32, i32) {
        if (--left != 0) return true;
        reader.reset();
        isClosed = true;
        EXPECT_EQ(engine.liveObjects(TypeId::FullRecognizer), 1u) << "it ended during its run";
        return goesOn;
      });
      // A run that was closed but told to go on still has to succeed; a run that the callback
      // stopped must not.
      EXPECT_EQ(isRead, goesOn || !isClosed);
    }
    // The last round is the one without a closing, so more than 3 rounds mean at least three calls
    // of the callback.
    EXPECT_GT(place, 3u);
  }
}

/// Asks the candidate decoder what a search would, after a run in which all words were kept.
class KeptWordsTest : public ReadingAgainTest {
 protected:
  // The runs without new ink let both words become kept, and the assertion makes sure of it. The
  // two word spans are copies, so they stay as they are when a test runs the reader again.
  void SetUp() override {
    ASSERT_EQ(add(reader, strokes.first(2)), "lo vol");
    front = &frontOf(reader);
    readAgain(reader);
    readAgain(reader);
    ASSERT_EQ(keptWords(*front), "kk");
    standIn = &standInOf(*front);
    first = standIn->words()[1];
    second = standIn->words().back();
  }
  /// Whether the step is possible, and its cost when that was 100 before.
  using Answer = std::pair<bool, Cost>;
  // The step is taken by value, so that one step can be put to both recognizers without the first
  // changing it for the second. The bound is set to CostImpossible to keep it from deciding the
  // answer.
  template <class Question>
  Answer ask(CharacterRecognizer* asked, Question question, PathStep step) {
    Cost cost = 100;
    step.cost = &cost, step.bound = CostImpossible, step.recognizer = asked;
    const bool possible = (asked->*question)(ctx, step);
    return {possible, cost};
  }
  // A refusal has two parts: a false answer and a cost of CostImpossible. Leaving the cost at 100
  // would not be equal to this.
  const Answer refused = {false, CostImpossible};

  Context& ctx = engine.ctx;
  host::Object reader = recognizerWith(lexical);
  CharacterRecognizer* front;
  CandidateDecoder* standIn;
  WordSpan first, second;
};

TEST_F(KeptWordsTest, areNeitherBrokenNorJoined) {
  // A kept word can be entered or left at its two ends only; a search that stopped within it could
  // break it up.
  for (i32 position = second.start; position <= second.end; position++) {
    const bool isAtAnEnd = position == second.start || position == second.end;
    EXPECT_EQ(standIn->checkPosition(ctx, position), isAtAnEnd) << position;
  }
  const auto from = [](i32 previous, i32 position, i32 span, StepKind kind) {
    return PathStep{.position = position,
                    .previousPosition = previous,
                    .previousStartPosition = previous,
                    .kind = kind,
                    .span = span};
  };
  const auto breaks = &CharacterRecognizer::addBoundaryCost, joins = &CharacterRecognizer::checkBoundary;
  EXPECT_EQ(ask(standIn, breaks, from(first.start, first.end, 0, StepKind::Enclose)), refused);
  EXPECT_EQ(ask(standIn, joins, from(first.start, first.end, 0, StepKind::Join)), Answer(true, 100));
  // Two kept words must not grow together: joining is refused across the gap, although it costs
  // nothing within a word.
  EXPECT_EQ(ask(standIn, joins, from(first.end, second.start, 0, StepKind::Enclose)), refused);
  // A hypothesis belongs to the word in which it begins.
  EXPECT_EQ(ask(standIn, breaks, from(first.start, second.start, 1, StepKind::Enclose)), refused);
  EXPECT_EQ(ask(standIn, joins, from(first.start, second.start, 1, StepKind::Join)), Answer(true, 100));

  // At the real gap the decoder adds nothing and answers like the front. The last check is needed
  // because two refusals would be equal as well.
  const PathStep space = from(first.end, second.start, 0, StepKind::Space);
  EXPECT_EQ(ask(standIn, breaks, space), ask(front, breaks, space));
  EXPECT_TRUE(ask(standIn, breaks, space).first);
}

TEST_F(KeptWordsTest, offerWhatWasReadAtTheCostThatItHad) {
  // From the third word on a shape costs something, which must count once.
  HypothesisModel& geometry = *statics<FrontOperations>(ctx).hypothesisModel(ctx, front);
  // Static, because the model belongs to the fixture's reader and goes on pointing to this table
  // after the test body has ended.
  static HypothesisModel::Methods dearShapes;
  dearShapes = geometry.methods();
  // The comma sets the cost to 11 and then returns 1. Without captures the lambda converts to the
  // plain function pointer that the table holds.
  dearShapes.hypothesisCosts = [](Context&, HypothesisModel*, Cost* out, i32, u16) { return *out = 11, 1; };
  geometry.methodTable = &dearShapes.object;
  add(reader, strokes.subspan(2, 1));
  readAgain(reader);

  const auto labelCost = &CharacterRecognizer::checkSegmentLabel;
  std::string offered;
  for (const SnapshotHypothesis& each : standIn->currentWorkspace().hypotheses) {
    const i32 span = front->getSpanIndex(ctx, each.position, each.index);
    for (const Label label : {Label(0), Label(1), Label(2)}) {
      const PathStep step = {.position = each.position, .hypothesis = each.index, .span = span, .label = label};
      ASSERT_TRUE(front->selectSegment(ctx, each.position, span, 0, nullptr));
      const Answer fresh = ask(front, labelCost, step);
      // With 1 as the fourth argument the decoder prices labels that were not read too, and each
      // price must equal the front's. With 0, below, it admits only what it offers.
      ASSERT_TRUE(standIn->selectSegment(ctx, each.position, span, 1, nullptr));  // for costs only: all labels
      EXPECT_EQ(ask(standIn, labelCost, step), fresh);
      ASSERT_TRUE(standIn->selectSegment(ctx, each.position, span, 0, nullptr));
      if (!ask(standIn, labelCost, step).first) continue;
      EXPECT_EQ(ask(standIn, labelCost, step), fresh);
      offered += "lov"[label];
    }
  }
  // The labels 0, 1 and 2 stand for l, o and v. The result is "lo", "vol" and "vool" in a row, so
  // each node offers exactly the one letter that was read there.
  EXPECT_EQ(offered, "lovolvool");
}

TEST_F(KeptWordsTest, haveTwoLabelsForAQuoteAndAGapOnlyWhereOneWasRead) {
  host::Object quotes = engine.load(storedBundle({.labels = {{"l", 'l'}, {"'", 'o'}, {"\"", 'v'}}}));
  host::Object quoted = recognizerWith({&quotes});
  ASSERT_EQ(add(quoted, joinedText("olv", true)), "'l\"");
  front = &frontOf(quoted);
  readAgain(quoted);
  standIn = &standInOf(*front);
  // Extra labels are numbered behind the bundle's own. With three labels, 3 is the gap, and 4 and
  // 5 are the second labels of the quotes 1 and 2.
  const Label labelCount = Label(quotes.as<ClassifierResource>()->labelCount(ctx));

  std::string offered;
  for (const SnapshotHypothesis& each : standIn->currentWorkspace().hypotheses) {
    const NodeCandidates* known = standIn->currentWorkspace().lookupCandidates(each.position, each.index);
    const auto select = [&] {
      return standIn->selectSegment(ctx, each.position, front->getSpanIndex(ctx, each.position, each.index), 0,
                                    nullptr);
    };
    const auto asLabel = [&](u32 label) {
      return PathStep{.position = each.position, .hypothesis = each.index, .label = Label(label)};
    };
    const auto isOffered = [&](u32 label) { return standIn->isLabelOffered(ctx, std::array{asLabel(label)}.data()); };
    ASSERT_TRUE(known && select());
    for (const u32 quote : {1, 2}) {
      const auto cost = &CharacterRecognizer::checkSegmentLabel;
      // The second label of a quote must be as possible and as dear as the first, also at nodes
      // where no quote was read.
      EXPECT_EQ(ask(standIn, cost, asLabel(labelCount + quote)), ask(standIn, cost, asLabel(quote)));
      EXPECT_EQ(isOffered(labelCount + quote), isOffered(quote));
      if (isOffered(quote)) offered += "l'\""[quote];
    }
    for (const bool isClosed : {true, false}) {
      // Writes into the decoder's own workspace to produce both states. The node has to be
      // selected again before the question, which the order of the && ensures.
      const_cast<NodeCandidates*>(known)->extraClosed = isClosed;
      EXPECT_TRUE(select() && isOffered(labelCount) == !isClosed);
    }
  }
  EXPECT_TRUE(offered.starts_with("'") && offered.ends_with("\"")) << offered;
}

TEST_F(KeptWordsTest, areMeasuredInLineHeights) {
  const DecoderWorkspace& snapshot = standIn->currentWorkspace();
  f32 tallest = 0, top = 0;
  for (const SnapshotNode& node : snapshot.nodes) {
    tallest = std::max(tallest, node.box.height);
    // Starts at 0 and can only sink, so it finds the highest point above that level; upward is
    // negative.
    top = std::min(top, node.box.y);
  }
  EXPECT_FLOAT_EQ(tallest, 2);  // an l
  EXPECT_FLOAT_EQ(top, -2);
}

TEST_F(KeptWordsTest, keepToTheCostLimitsOfWordsOutsideTheLexicon) {
  const auto& all = standIn->currentWorkspace().hypotheses;
  const SnapshotHypothesis read = *std::ranges::find_if(
      all, [&](auto& each) { return standIn->getRankedLabel(ctx, each.position, each.index, 0) != LabelNone; });
  // A copy, because the later run may replace the candidates that the workspace holds.
  const CandidateItem item = *standIn->currentWorkspace().lookupCandidates(read.position, read.index)->offered(0);
  auto* model = static_cast<InkCandidateModel*>(statics<FrontOperations>(ctx).candidateModel(ctx, front));
  // The limits lie around the cost that was read. If it is 50, they are 49, 50 and 49: a cost
  // equal to its limit passes, one above it is refused. Ordinary and lexicon groups are not bound
  // by them.
  std::ranges::copy(std::array{item.cost - 1, item.cost, item.cost - 1},
                    const_cast<InkCandidateParameters&>(model->parameters()).costThresholds);
  // The limits are set before this run, so that the decoder has one in which to take them over.
  readAgain(reader);

  const i32 span = front->getSpanIndex(ctx, read.position, read.index);
  ASSERT_TRUE(standIn->selectSegment(ctx, read.position, span, 0, nullptr));
  using enum SearchGroupKind;
  for (const SearchGroupKind kind : {Ordinary, OutOfLexiconLower, OutOfLexiconUpper, OutOfLexiconAny, Lexicon}) {
    const PathStep step = {.position = read.position, .hypothesis = read.index, .label = item.label, .groupKind = kind};
    EXPECT_EQ(ask(standIn, &CharacterRecognizer::checkSegmentLabel, step) == refused,
              kind == OutOfLexiconLower || kind == OutOfLexiconAny);
  }
}

TEST_F(KeptWordsTest, takeTheSearchBackNoMoreThan120Positions) {
  static i32 decoded;
  static std::vector<i32> wentBackTo;  // empty: it was reset
  RecognitionDecoder& decoder = *front->pipeline->consumer;
  // A copy of the decoder's table in which three functions are replaced. They cannot capture
  // anything, which is why they report through the static variables above.
  RecognitionDecoder::Methods spy = decoder.methods();
  spy.positionCount = [](Context&, RecognitionDecoder*) { return decoded; };
  spy.reset = [](Context&, RecognitionDecoder*, i32) { wentBackTo.clear(); };
  spy.setPositionCount = [](Context&, RecognitionDecoder*, i32 a, i32 b, i32 c) { wentBackTo = {a, b, c}; };
  const auto table = std::exchange(decoder.methodTable, &spy.object);

  const i32 unchanged = front->getPositionCount(ctx), offset = 7;
  // Going back means setting the decoder to the unchanged positions plus the offset. If 40
  // positions are unchanged, a search that stands at 40 to 160 returns to 47, while one at 39 or
  // at 161 starts afresh.
  const std::vector<i32> rewound = {unchanged + offset, unchanged + offset, INT32_MAX}, reset;
  for (const auto& [further, expected] : {std::pair{-1, reset}, {0, rewound}, {120, rewound}, {121, reset}}) {
    decoded = unchanged + further;
    // A value that neither function leaves behind, so a call that does nothing is noticed too.
    wentBackTo = {-1};
    u8 done;
    EXPECT_TRUE(standIn->classifyInk(ctx, -1, offset, &done));
    EXPECT_EQ(wentBackTo, expected) << further;
  }
  // The spy table is local, while the decoder lives on with the reader, so the old table must be
  // back before the test ends. The EXPECTs above do not return early, so this line is reached.
  decoder.methodTable = table;
}

TEST_F(ReadingAgainTest, leavesTheTwoPassDecoderToReadAnew) {  // it cannot go back
  host::Object mixed = engine.load(storedBundle({.kind = ClassifierKind::Mixed}));
  host::Object reader = recognizerWith({&mixed, &lexicon, &language});
  ASSERT_TRUE(engine.set(reader, TwoPassProperty, u8(1)));
  EXPECT_EQ(addOneByOne(reader, strokes.first(3)), "lo vol vool");
  // The right text alone would not tell which way was taken. The live objects do: there is a
  // two-pass decoder and no port.
  EXPECT_EQ(engine.liveObjects(TypeId::TwoPassDecoder), 1u);
  EXPECT_EQ(engine.liveObjects(TypeId::DecoderPort), 0u);
}

TEST_F(ReadingAgainTest, refusesWrongBlocks) {
  const void* const empty[4] = {};
  // For the port the size is checked before the contents: a single pointer is no valid block,
  // while a block of the full size that holds null pointers gives ErrorNotReady.
  const std::tuple<u32, u32, u32> cases[] = {{TypeId::CandidateDecoder, 2 * sizeof(void*), ErrorInvalidArgument},
                                             {TypeId::CandidateDecoder, sizeof(void*), ErrorInvalidArgument},
                                             {TypeId::DecoderPort, sizeof(void*), ErrorBadInitArguments},
                                             {TypeId::DecoderPort, sizeof(DecoderPortBlock), ErrorNotReady}};
  for (const auto& [type, bytes, error] : cases) {
    engine.clearError();
    EXPECT_FALSE(engine.create(type, empty, bytes));
    EXPECT_EQ(engine.lastError(), error) << type << ", " << bytes;
  }
}

/// A host can only add input. Here the port's own copy is exchanged, as by one that can erase.
TEST_F(ReadingAgainTest, opensAChangedWordAndItsNeighbours) {
  host::Object reader = recognizerWith(lexical);
  const auto around = [](std::string text) {
    // Seven rounds put seven words on each side, so there are fifteen words with the exchanged one
    // at index 7.
    for (u32 i = 0; i < 7; i++) text = "lool " + text + " vool";
    return text;
  };
  ASSERT_EQ(add(reader, joinedText(around("vool"))), around("vool"));
  CharacterRecognizer& front = frontOf(reader);
  readAgain(reader);

  Context& ctx = engine.ctx;
  Object* recorder = reader.as<HostRecognizerRoot>()->target;
  const auto& input = *interfaceOf<InkInput<f32>>(ctx, recorder, InkInputFull);
  // The reset empties the input, so the guide line is given again with the same measures. Other
  // measures would change the words that are meant to stay the same.
  ASSERT_TRUE(input.resetInput(ctx, recorder, 1) &&
              input.setGuideRecord(ctx, recorder, 1, small_bundle::Baseline, 400, small_bundle::LineHeight, 0, 0));
  const std::string changed = around("lo");
  for (const DrawnStroke& stroke : joinedText(changed)) {
    // The coordinates lie alternately in the points, so both pointers advance by a whole point.
    constexpr i32 stride = sizeof stroke[0];
    ASSERT_TRUE(input.addStroke(ctx, recorder, &stroke[0].x, stride, &stroke[0].y, stride, i32(stroke.size())));
  }
  EXPECT_EQ(readAgain(reader), changed);
  // How many neighbours there are depends on how far back the search had words open; drawn words are short.
  const std::string kept = keptWords(front);
  // The letters stand for the words of the run before. Index 7 is the changed word, so 6 to 8 are
  // that word and its direct neighbours; the outer words must have been kept.
  EXPECT_TRUE(kept.starts_with("kkk") && kept.substr(6, 3) == "ooo" && kept.ends_with("kkk")) << kept;
}

TEST_F(ReadingAgainTest, reusesNothingOfALatticeWithMadeUpHypotheses) {
  host::Object tuned = recognizerWith(lexical);
  ASSERT_TRUE(engine.set(tuned, Tolerance50Property, u8(150)));
  std::string text;
  for (const DrawnStroke& letter : joinedText("vvol", true)) {
    ASSERT_TRUE(engine.input(tuned).beginGroup(u32(InkGroupClass::Character)));
    text = add(tuned, {&letter, 1});
  }
  // The ink survives this, as the next run gets no strokes and must still give the same text, now
  // read in one go.
  ASSERT_TRUE(engine.restart(tuned));
  EXPECT_EQ(text, add(tuned, {}));
}

TEST_F(ReadingAgainTest, readsJoinedArabicForms) {
  host::Object arabic = engine.load(storedBundle(
      {.labels =
           {{"\u0633", 0}, {"\uFEB3", 'v'}, {"\u0644\u0627", 0}, {"\uFEFC", 'l'}, {"\u0645", 'j'}, {"\uFEE2", 'o'}},
       .direction = -1}));
  // Four letters are expected from three strokes, because the middle one is a ligature of two. The
  // labels of the drawn forms must come out as plain letters.
  const std::string salam = "\u0633\u0644\u0627\u0645";
  // The second word is what the three strokes would give in the opposite order, so the lexicon
  // does not help a reading in the wrong direction.
  host::Object words = compileWordList(engine, std::vector<CountedWord>{{salam}, {"\u0645\u0644\u0627\u0633"}});
  host::Object reader = recognizerWith({&arabic, &words});
  EXPECT_EQ(addOneByOne(reader, joinedText("vlj", true, -1)), salam);
}

TEST_F(ReadingAgainTest, failsCleanlyWithoutMemory) {
  const DrawnInk three = joinedText("l l l");
  for (const Resources& resources : {plain, lexical}) {
    bool hasFailed = true;
    // Lets one allocation after another fail: each number up to 40, then 42, 44 and so on in
    // growing steps, to limit the time. It ends when a round needs fewer allocations than the
    // number chosen, so that nothing failed.
    for (u32 allocation = 1; hasFailed; allocation += 1 + allocation / 40) {
      host::Object reader = recognizerWith(resources);
      ASSERT_EQ(add(reader, std::span(three).first(1)), "l");
      u32 written = 1;
      // Counted from after the first run, so that only the work that adds ink and reuses a result
      // is hit.
      const u64 before = engine.allocationCount();
      engine.failAllocation(allocation);
      // A stroke is counted as soon as it is accepted, even when the run after it fails. It is
      // then not written a second time below, whereas a refused stroke is written again.
      while (written < 3 && engine.input(reader).stroke<f32>(three[written]) && (written++, engine.run(reader)))
        continue;
      hasFailed = engine.allocationCount() - before >= allocation;
      engine.failAllocation(0);
      // After the failure the same recognizer must take the remaining strokes and read the whole
      // line, so neither half a stroke nor a damaged result may remain.
      ASSERT_EQ(add(reader, std::span(three).subspan(written)), "l l l") << allocation;
    }
  }
}

TEST_F(ReadingAgainTest, keepsItsPromisesInAnyOrder) {
  host::Object second = engine.load(latin());
  for (u32 seed = 0; seed < 10 && !HasFailure(); seed++) {
    std::mt19937 random(seed);
    host::Object reader = recognizerWith({&bundle, &language});
    // Results are kept next to the text that was right when they were made, and are looked at only
    // after the reader is closed.
    std::vector<std::pair<host::Object, std::string>> held;
    size_t written = 0, length = 0;
    for (u32 step = 0; written < strokes.size(); step++) {
      SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
      // 0 to 3 change resources or settings and run nothing. 4 writes a stroke and starts a run
      // that may be stopped, 5 only writes, 6 to 9 write and read, and 10 and 11 read without new
      // ink.
      const u32 choice = random() % 12;
      if (choice == 0 && !engine.removeResource(reader, lexicon)) engine.addResource(reader, lexicon);
      if (choice == 1) engine.addResource(reader, random() % 2 ? bundle : second);  // refused when it is there
      if (choice == 2)
        engine.set(reader, random() % 2 ? Flag4InvertedProperty : PipelineFlag5Property, u8(random() % 2));
      if (choice == 3) engine.set(reader, CandidateCountCProperty, u32(1 + random() % 4));
      if (choice <= 3) continue;
      if (choice <= 9) {
        ASSERT_TRUE(engine.input(reader).stroke<f32>(strokes[written++]));
        // Moves to the end of the next word: 0 becomes 2 for "lo", then 6 for "lo vol". Behind the
        // last word find() gives npos, which the minimum turns into the length of the line.
        length = std::min(line.find(' ', length + 1), line.size());
      }
      if (choice == 4) engine.run(reader, [&](i32, i32) { return random() % 4 != 0; });
      if (choice <= 5 || written == 0) continue;
      ASSERT_TRUE(engine.run(reader)) << std::hex << engine.lastError();
      held.emplace_back(host::Object(user, api<ResultProviderApi>().getRecognitionResult(user, reader.handle())),
                        line.substr(0, length));
    }
    reader.close();
    for (const auto& [result, expected] : held) {
      const host::Object texts(user, api<ResultApi>().resultOpenIterator(user, result.handle()));
      // Later runs and the closed reader must not have changed a result. A refused one reads "?"
      // and fails here as well.
      EXPECT_EQ(textAt(texts.handle()), expected) << seed;
    }
  }
}

}  // namespace
}  // namespace tavorine
