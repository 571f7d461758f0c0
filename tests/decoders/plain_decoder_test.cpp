/*
 * Runs PlainDecoder on scripted input and checks the texts, costs, scores and alternatives it
 * publishes. The fixture links a scripted resource, a recognizer, a pipeline and a decoder; a test
 * fills in the recognizer's positions and costs, runs the decoder, builds a store from the search
 * and reads words back through the store's key tree. Random rounds compare the outcome with an
 * exhaustive search over the same cost functions, or with a second run that is given lower bounds.
 * Later tests fix results by hand and cover resuming, cancelling, failed allocations and a lacking
 * resource. A run has to come before the build that shows its result.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

#include "decoders/plain/decoder.h"
#include "families/decorator.h"
#include "results/store/label_store.h"
#include "support/scripted_recognizer.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

// Holds one complete decoding setup per test. The position of a text in the alphabet is its label,
// so with the default alphabet label 0 is "a", 1 is "b" and 2 is "A".
class PlainDecoderTest : public testing::Test {
 protected:
  // Replaces the resource, so settings made on the old one, such as keptHypotheses, are gone and
  // must be made again afterwards. The recognizer's pointer and the symbols change together with
  // it, as labels are indices into both.
  void useAlphabet(std::initializer_list<std::string_view> texts) {
    resource = makeScriptedResource(engine, texts);
    recognizer.resource = resource.as<ClassifierResource>();
    symbols.assign(texts.begin(), texts.end());
  }
  void SetUp() override {
    ASSERT_TRUE(pipeline.init(ctx));
    // Twenty is also the number of readings that the exhaustive comparison asks for; change both
    // together.
    pipeline->candidateCountA = pipeline->candidateCountB = pipeline->candidateCountC = 20;
    pipeline->attachPipelineRecognizer(&recognizer);
    useAlphabet({"a", "b", "A"});
    renewDecoder();
  }
  // A decoder keeps the positions it has searched, so a test that swaps the input takes a new one
  // instead of running the old one again. The pipeline holds a plain pointer to its consumer and
  // is therefore given the new decoder at once.
  bool renewDecoder() {
    decoder = create<PlainDecoder>(ctx);
    if (!decoder) return false;
    pipeline->attachPipelineConsumer(decoder.get());
    return decoder->attachRecognizer(ctx, &recognizer);
  }
  // Takes a new store each time, which ends the life of candidates and nodes from the build
  // before. The search itself stays in the decoder, so one run can be built more than once, for
  // instance with other options.
  bool build() {
    store = create<LabelHelper627>(ctx);
    return store && decoder->buildResult(ctx, store.get(), 1, 0);
  }

  std::string textOf(const LabelHelper630& word) {
    std::string text;
    for (PackedLabelKey key : word.keys) {
      // A key is only an address: the tree leads to its entry, and the entry to the label.
      // LabelSpace has no symbol of its own and is written as a blank; another label outside the
      // alphabet makes at() throw.
      const Label label = codeOfResultItem(ctx, *store->keyTree.labelEntryOfKey(ctx, key), *store);
      text += label == LabelSpace ? " " : symbols.at(label);
    }
    return text;
  }
  std::vector<std::string> wordsOf(const ItemBoxHelper& candidate) {
    std::vector<std::string> words;
    for (const WordSegment& segment : candidate.segments) words.push_back(textOf(segment.word()));
    return words;
  }
  /// All that its ink may be, the best first.
  std::vector<std::string> wordsAt(WordPositionNode& place) {
    // The other readings of a place are there only after it has been completed, so this comes
    // before they are put in order.
    EXPECT_TRUE(store->completeWordPosition(ctx, place));
    AlternativeOrder order;
    place.orderWordAlternatives(ctx, *store, -1, order);
    std::vector<std::string> words;
    for (i32 i = 0; i < order.count; i++) words.push_back(textOf(place.words[u32(order.indices[i])]));
    return words;
  }
  /// The candidates with their costs.
  std::vector<std::pair<Cost, std::string>> texts() {
    std::vector<std::pair<Cost, std::string>> found;
    for (const ItemBoxHelper& candidate : store->candidates) {
      std::string text;
      for (const std::string& word : wordsOf(candidate)) text += word;
      found.emplace_back(costIn(candidate.attribute, decoder->positionCount(ctx)), text);
    }
    return found;
  }
  // Turns a published cost, which is a mean per position in units of CostUnit, back into a whole
  // sum. A sum of 100 over 3 positions is published as 100 / (3 * CostUnit); the product is
  // rounded because the float may fall just short of 100.
  static Cost costIn(f32 published, i32 positions) { return Cost(std::lround(f64(published) * CostUnit * positions)); }

  // Declared first and so destroyed last: the store, decoder, pipeline and resource below are
  // released while the engine still exists. The context reference that follows also needs it to be
  // there already.
  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                    describe<ScriptedResource>(KindConcrete, TypeId::ClassifierResource),
                    describe<LabelHelper627>(KindConcrete, 3),
                    describe<PlainDecoder>(KindConcrete, 3),
                    describe<TaskRunner>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
  host::Object resource;
  std::vector<std::string> symbols;
  // Built on a handle that is still empty; useAlphabet fills it during SetUp and sets the
  // recognizer's resource pointer.
  ScriptedRecognizer recognizer{resource};
  LightPart<RecognitionPipeline> pipeline;
  Owned<PlainDecoder> decoder;
  Owned<LabelHelper627> store;
};

// ---- against every possible reading ----

/// How an Arabic label joins its neighbours.
struct Joining {
  // Whether the form connects to the label before it and to the one after it. The form used inside
  // a word has both, the one that stands alone has neither.
  bool back, forward;
};

/// Tries all ways to cut and to read the input, and keeps the cheapest for each text.
class AllReadings {
 public:
  // Does the whole search at once, so positions and cost functions must be set before, and later
  // changes have no effect on the stored costs. At least one position is needed, since the walk
  // ends by looking up the joining of the last label read.
  AllReadings(ScriptedRecognizer& recognizer, std::vector<std::string> symbols, std::vector<Joining> joining)
      : recognizer_(recognizer), symbols_(std::move(symbols)), joining_(std::move(joining)) {
    extend(-1, 0, LabelNone, 0, "");
  }
  std::vector<std::pair<Cost, std::string>> best(size_t count) const {
    std::vector<std::pair<Cost, std::string>> all;
    for (const auto& [text, cost] : costs_) all.emplace_back(cost, text);
    // Pairs sort by cost and then by text, which gives ties a fixed order. The smaller of both
    // sizes is taken so that a short list is not padded with empty texts.
    std::ranges::sort(all);
    all.resize(std::min(all.size(), count));
    return all;
  }
  Cost costOf(const std::string& text) const { return costs_.at(text); }

 private:
  // Extends one partial reading that ends at position `before` by each segment that may follow,
  // and calls itself for the longer reading. The cost is passed by value, so the branches do not
  // disturb each other. The work grows exponentially with the positions, hence the short inputs.
  void extend(i32 before, u16 hypothesisBefore, Label last, Cost cost, const std::string& text) {
    const i32 end = i32(recognizer_.positions.size()) - 1;
    if (before == end) {
      // A last letter that still reaches forward finds no neighbour and pays for it.
      if (joining_[last].forward) cost += JoiningForms::Penalty;
      const auto [known, isNew] = costs_.try_emplace(text, cost);
      // Different cuts and hypotheses can spell the same text; the cheapest of them counts.
      if (!isNew) known->second = std::min(known->second, cost);
      return;
    }
    for (i32 position = before + 1; position <= end; position++) {
      const auto& segments = recognizer_.positions[size_t(position)];
      for (u16 hypothesis = 0; hypothesis < segments.size(); hypothesis++) {
        // A segment must begin right after the last one ended. With `before` at 0, a segment at
        // position 2 fits if its span is 1, as it then covers positions 1 and 2.
        if (segments[hypothesis].span != position - before - 1) continue;
        for (const ScriptedLabel& read : segments[hypothesis].labels) {
          const bool back = joining_[read.label].back;
          if (before < 0) {
            // The first label has no step leading to it, so it pays neither for a join or space
            // nor for boundary and context. It is charged if its form expects a letter before it.
            const Cost penalty = back ? JoiningForms::Penalty : 0;
            extend(position, hypothesis, read.label, read.cost + penalty, symbols_[read.label]);
            continue;
          }
          const bool forward = joining_[last].forward;
          for (StepKind kind : {StepKind::Join, StepKind::Space}) {
            // In a join both sides must agree, so a form that reaches forward misfits before one
            // that does not reach back. Across a space neither may reach out. Even if both do, the
            // penalty is added once.
            const bool misfit = kind == StepKind::Join ? forward != back : forward || back;
            PathStep step{};
            step.position = position;
            step.previousPosition = step.previousStartPosition = before;
            step.hypothesis = hypothesis;
            step.previousHypothesis = step.previousStartHypothesis = hypothesisBefore;
            step.span = position - before - 1;
            step.label = read.label;
            step.previousLabel = last;
            step.kind = kind;
            const Cost whole = cost + read.cost + (misfit ? JoiningForms::Penalty : 0) +
                               (kind == StepKind::Join ? recognizer_.joinCost : recognizer_.spaceCost) +
                               recognizer_.boundaryCost(step) + recognizer_.contextCost(step);
            extend(position, hypothesis, read.label, whole,
                   text + (kind == StepKind::Join ? "" : " ") + symbols_[read.label]);
          }
        }
      }
    }
  }

  ScriptedRecognizer& recognizer_;
  std::vector<std::string> symbols_;
  std::vector<Joining> joining_;
  std::map<std::string, Cost> costs_;
};

TEST_F(PlainDecoderTest, FindsTheBestOfAllReadings) {
  pipeline->option65 = 1;  // absolute costs, and labels as they were read
  std::mt19937 random(5);
  for (u32 round = 0; round < 200; round++) {
    SCOPED_TRACE("round " + std::to_string(round));
    std::vector<Joining> joining(2, Joining{});
    if (round % 2 == 0) {
      // Together with the switch of getPositionCost below, the remainder by four runs through all
      // pairings of the two alphabets with the two ways of asking for costs.
      useAlphabet({"a", "b"});
    } else {
      useAlphabet({"\u0628", "\uFE91", "\uFE92", "\uFE90"});  // one letter, alone, first, inside and last
      joining = {{false, false}, {false, true}, {true, true}, {true, false}};
    }
    // Has to follow useAlphabet, which has just made a new resource.
    resource.as<ScriptedResource>()->keptHypotheses = 40;
    // The recognizer knows its costs itself, or is asked for every label.
    recognizer.operations.getPositionCost = round % 4 < 2 ? ScriptedRecognizer::table.getPositionCost : nullptr;
    renewDecoder();

    recognizer.positions.assign(1 + random() % 3, {});
    for (i32 position = 0; position < i32(recognizer.positions.size()); position++) {
      // Each length that fits is offered, from the position alone up to everything since the
      // start, so that the input can be cut in every possible way.
      for (i32 span = 0; span <= position; span++) {
        ScriptedSegment segment{.span = span};
        Label first = Label(random() % symbols.size());
        for (u32 i = 0; i < 2; i++) {
          // The two labels are neighbours in the alphabet, wrapping at its end, and so never the
          // same: of four symbols, a first label of 3 is followed by 0. Their costs are in no
          // order.
          segment.labels.push_back({Label((first + i) % symbols.size()), Cost(random() % 100000)});
        }
        auto& segments = recognizer.positions[size_t(position)];
        // A random place in the list keeps the index of a hypothesis from telling its span.
        segments.insert(segments.begin() + random() % (segments.size() + 1), segment);
      }
    }
    recognizer.joinCost = Cost(random() % 10000);
    recognizer.spaceCost = Cost(random() % 50000);
    // Gives a cost from 0 to 59999 that depends on nothing but the round's seed and the values.
    // The decoder and the exhaustive search must get the same answer for the same step, however
    // often and in whatever order they ask.
    const auto costFrom = [seed = random()](std::initializer_list<i64> values) {
      u64 hash = seed;
      for (i64 value : values) hash = (hash ^ u64(value + 7)) * 0x9E3779B97F4A7C15u >> 5;
      return Cost(hash % 60000);
    };
    // Both functions copy costFrom, since the recognizer keeps them longer than this round's
    // locals live. This one tells a join from a space; the next one depends on the places of the
    // two segments and not on the kind of step.
    recognizer.boundaryCost = [=](const PathStep& step) {
      return costFrom({step.previousLabel, step.label, step.position, i32(step.kind)});
    };
    recognizer.contextCost = [=](const PathStep& step) {
      return costFrom({step.position, step.hypothesis, step.previousPosition, step.previousHypothesis,
                       step.previousStartPosition, step.previousStartHypothesis, step.span});
    };

    ASSERT_TRUE(decoder->run(ctx) && build());
    const AllReadings readings(recognizer, symbols, joining);
    const auto found = texts();
    const auto expected = readings.best(20);
    ASSERT_EQ(found.size(), expected.size());
    for (size_t i = 0; i < found.size(); i++) {
      // Published costs are floats, and two texts may cost the same.
      ASSERT_NEAR(found[i].first, expected[i].first, 1) << i;
      // Compares the text's own cheapest cost, because among ties the rank does not say which text
      // belongs there. A text that no reading spells makes the lookup throw.
      ASSERT_NEAR(found[i].first, readings.costOf(found[i].second), 1) << i;
    }
  }
}

/// Like a classifier: any label may be asked about, and it may tell what those of the selected segment cost at least.
struct VouchingRecognizer : ScriptedRecognizer {
  explicit VouchingRecognizer(const host::Object& resource) : ScriptedRecognizer(resource) {
    operations.getPositionCost = nullptr;
    operations.selectSegment = slot<&VouchingRecognizer::selectSegment>;
  }
  // Fills the bounds anew for each selected segment; leastLabelCosts points into this object's
  // array, so it holds for the latest selection. With leastStepCost at CostLowest the span is
  // empty and the recognizer promises nothing.
  bool selectSegment(Context&, i32 position, i32 span, u8, LinguisticGraph*) {
    for (Label label = 0; label < std::size(costs); label++) costs[label] = segment(position, span).costOf(label);
    leastLabelCosts = std::span(costs).first(leastStepCost == CostLowest ? 0 : std::size(costs));
    return true;
  }
  // Five bounds for an alphabet of six, so label 5 lies beyond the span and the decoder has to
  // cope without a bound for it.
  Cost costs[5];  ///< of the last label nothing is said
};

TEST_F(PlainDecoderTest, FindsTheSameWithFewerQuestionsWhenTheRecognizerVouches) {
  useAlphabet({"a", "b", "c", "d", "e", "f"});
  pipeline->option65 = 1;
  VouchingRecognizer vouching(resource);
  std::mt19937 random(11);
  u32 questions[2] = {};
  for (u32 round = 0; round < 200; round++) {
    resource.as<ScriptedResource>()->keptHypotheses = u16(1 + round % 4);
    vouching.positions.assign(1 + random() % 4, {});
    for (i32 position = 0; position < i32(vouching.positions.size()); position++) {
      for (i32 span = 0; span <= std::min(position, 1); span++) {
        // Few different costs make many ties, and some labels are ranked twice.
        ScriptedSegment segment = {span, {}};
        // The cost never falls along the list, as a ranked list demands, and rises by 0 or 1024
        // after each label.
        for (Cost cost = 0; segment.labels.size() < 6; cost += 1024 * Cost(random() % 2)) {
          segment.labels.push_back({Label(random() % 6), cost});
        }
        vouching.positions[size_t(position)].push_back(segment);
      }
    }
    std::vector<std::pair<Cost, std::string>> found[2];
    for (const u32 vouches : {0u, 1u}) {
      // -1024 is the true minimum of the context cost below, which yields -1024, 0 or 1024. A
      // higher bound would be a false promise and could hide the best text.
      vouching.leastStepCost = vouches ? -1024 : CostLowest;
      vouching.contextCost = [&](const PathStep& step) {
        questions[vouches]++;
        // For example, round 0 with label 1 after label 1 and span 0 gives 6 % 3 = 0, and so a
        // cost of -1024.
        return 1024 * Cost((round + step.label * 5u + step.previousLabel + u32(step.span)) % 3) - 1024;
      };
      // renewDecoder attaches the fixture's own recognizer, so the vouching one must be attached
      // after it and before the run.
      ASSERT_TRUE(renewDecoder() && decoder->attachRecognizer(ctx, &vouching) && decoder->run(ctx) && build());
      found[vouches] = texts();
    }
    ASSERT_FALSE(found[0].empty());
    // Order and ties have to agree too: bounds may save questions but must not change the result.
    ASSERT_EQ(found[0], found[1]) << round;
  }
  EXPECT_LT(questions[1], questions[0]);
}

/// Where only the segment's own label matters for a step, the best hypothesis of each position is all that the best
/// text needs. So lists that are full at once must still find it, also when a step takes off more than its label costs.
TEST_F(PlainDecoderTest, FindsTheBestWithFullListsAndNegativeSteps) {
  pipeline->option65 = 1;
  std::mt19937 random(7);
  for (u32 round = 0; round < 200; round++) {
    SCOPED_TRACE("round " + std::to_string(round));
    // Lists of one to three hypotheses, fewer than the labels and spans on offer at later
    // positions.
    resource.as<ScriptedResource>()->keptHypotheses = u16(1 + round % 3);
    renewDecoder();
    recognizer.positions.assign(2 + random() % 3, {});
    for (i32 position = 0; position < i32(recognizer.positions.size()); position++) {
      for (i32 span = 0; span <= std::min(position, 1); span++) {
        const Cost cost = Cost(random() % 5000);
        recognizer.positions[size_t(position)].push_back({span, {{0, cost}, {1, cost + 1000}, {2, cost + 3000}}});
      }
    }
    recognizer.spaceCost = 20000;
    // Costs run from -8192 to 3807 and depend on the position, span and label, not on what came
    // before. That independence is what lets even a list of one keep the best path.
    recognizer.contextCost = [seed = u32(random())](const PathStep& step) {
      return Cost((seed ^ u32(step.position * 100 + step.span * 10 + step.label)) * 2654435761u % 12000) - 8192;
    };
    // Who vouches for the truth gets the same.
    recognizer.leastStepCost = round % 2 ? -8192 : CostLowest;

    ASSERT_TRUE(decoder->run(ctx) && build());
    const AllReadings readings(recognizer, symbols, std::vector<Joining>(3));
    // Costs are compared instead of texts, as several texts may be equally cheap; the next check
    // makes sure that the text found really has this cost.
    ASSERT_EQ(texts().at(0).first, readings.best(1)[0].first);
    ASSERT_EQ(texts()[0].first, readings.costOf(texts()[0].second));
  }
}

// ---- results ----

/// "ab a": three letters, the last one apart from the others.
std::vector<std::vector<ScriptedSegment>> twoWords() {
  return {{{.labels = {{0, 100}, {1, 2000}}}}, {{.labels = {{1, 200}, {0, 5000}}}}, {{.labels = {{0, 300}, {2, 400}}}}};
}
Cost spaceBeforeTheLast(const PathStep& step) {
  // Free for a join inside the first word and for a space before position 2; the opposite choice
  // costs 50000, which keeps such cuts behind the intended one.
  return (step.kind == StepKind::Space) == (step.position == 2) ? 0 : 50000;
}

TEST_F(PlainDecoderTest, MakesWordsAndTheirAlternatives) {
  using Words = std::vector<std::string>;
  // The best reading costs 100 + 200 + 300 for its letters and 1000 for the space, 1600 in all.
  // With "A" at the end it is 1700.
  recognizer.positions = twoWords();
  recognizer.spaceCost = 1000;
  recognizer.boundaryCost = spaceBeforeTheLast;
  pipeline->candidateCountC = 2;
  ASSERT_TRUE(decoder->run(ctx) && build());

  ASSERT_EQ(store->candidateCount(ctx), 2);
  const ItemBoxHelper &best = store->candidates[0], &second = store->candidates[1];
  EXPECT_EQ(wordsOf(best), (Words{"ab", " ", "a"}));
  EXPECT_EQ(wordsOf(second), (Words{"ab", " ", "A"}));
  // Without option65 costs are relative to the best candidate, so the two have 0 and 100.
  EXPECT_EQ(best.attribute, 0);
  EXPECT_EQ(costIn(second.attribute, 3), 100);
  const f32 ratio = std::exp(-100.0f / CostUnit);
  // The scores are shares that add up to 1: each candidate weighs exp(-cost / CostUnit), which is
  // 1 for the best.
  EXPECT_FLOAT_EQ(best.score, 1 / (1 + ratio));
  EXPECT_FLOAT_EQ(second.score, ratio / (1 + ratio));

  const LabelHelper630 &word = best.segments[0].word(), &space = best.segments[1].word(),
                       &last = best.segments[2].word();
  EXPECT_EQ(costIn(word.attribute, 2), 300);
  EXPECT_FLOAT_EQ(word.score, std::exp(-300.0f / CostUnit));
  EXPECT_EQ(space.attribute, 0);
  EXPECT_EQ(space.score, 1);
  // The word after a space bears its cost, 300 + 1000, while the space itself has cost 0 and score
  // 1.
  EXPECT_EQ(costIn(last.attribute, 1), 1300);
  const KeyRange range = best.segments[0].position->range, gap = best.segments[1].position->range;
  EXPECT_EQ(range.first, 0);
  EXPECT_EQ(range.last, 3);
  // A space covers no ink, which is shown by a range whose first key lies behind its last.
  EXPECT_GT(gap.first, gap.last);
  EXPECT_EQ(store->items.count(), 1u);
  const f32 weakest = std::exp(-300.0f / CostUnit);
  EXPECT_FLOAT_EQ(store->score, weakest);
  // The place is scored by its letter's 300 alone, without the 1000 for the space that the word's
  // cost contains.
  EXPECT_FLOAT_EQ(best.segments[2].position->score, weakest);
  const LabelEntry& entry = *store->keyTree.labelEntryOfKey(ctx, word.keys[1]);
  EXPECT_EQ(entry.cost, 200);
  // The score is rounded down to a step of 1/255, while secondScore keeps the full value.
  EXPECT_FLOAT_EQ(entry.score, std::floor(std::exp(-200.0f / CostUnit) * 255) / 255);
  EXPECT_FLOAT_EQ(entry.secondScore, std::exp(-200.0f / CostUnit));

  // What else the first word and its first letter may be
  EXPECT_EQ(wordsAt(*best.segments[0].position), (Words{"ab", "bb", "aa", "ba"}));

  LabelNode& letter = *store->keyTree.findLabelNode(ctx, word.keys[0]);
  ASSERT_TRUE(store->completeLabelNode(ctx, letter));
  AlternativeOrder order;
  letter.orderAlternatives(-1, order);
  ASSERT_EQ(order.count, 2);
  EXPECT_EQ(letter.entries[u32(order.indices[0])].label, 0);
  EXPECT_EQ(letter.entries[u32(order.indices[1])].label, 1);
  EXPECT_EQ(letter.items.count(), 1u);

  // Keys that name nothing are answered, not followed.
  for (const PackedLabelKey key :
       {PackedLabelKey::ofHypothesis(3, 0), PackedLabelKey::ofHypothesis(-1, 0), PackedLabelKey::ofHypothesis(0, 1)}) {
    LabelNode wrong(key);
    // An unknown key is no failure: the call succeeds and leaves the node without entries and
    // items.
    EXPECT_TRUE(decoder->fillItemCandidates(ctx, store.get(), &wrong));
    EXPECT_TRUE(wrong.entries.empty() && wrong.items.empty());
  }
}

TEST_F(PlainDecoderTest, TakesCaseVariantsForOneLabel) {
  recognizer.positions = {{{.labels = {{0, 3000}, {2, 4000}, {1, 9000}}}}};
  pipeline->pipelineFlag4 = 1;
  ASSERT_TRUE(decoder->run(ctx) && build());
  // "A" is taken into "a", the cheaper of the two, and gets no candidate of its own. "b" follows
  // at 9000 - 3000 = 6000.
  EXPECT_EQ(texts(), (std::vector<std::pair<Cost, std::string>>{{0, "a"}, {6000, "b"}}));
  LabelNode& letter = *store->keyTree.all()[0];
  ASSERT_TRUE(store->completeLabelNode(ctx, letter));
  const auto confidence = [](Cost cost) { return std::floor(std::exp(-f32(cost) / CostUnit) * 255); };
  const auto merged = std::ranges::max(letter.entries, {}, &LabelEntry::score);
  // The variants' confidences are rounded down one by one, then added and capped at 255, so that
  // the merged score cannot exceed 1.
  EXPECT_FLOAT_EQ(merged.score, std::min(255.0f, confidence(3000) + confidence(4000)) / 255);
}

TEST_F(PlainDecoderTest, WritesGapsOnlyWhenAskedTo) {
  useAlphabet({"a", "b", "-"});
  resource.as<ScriptedResource>()->labelSet->reservedLabel2 = 2;
  // The label just past the three symbols stands for a gap. When gaps are written, it appears as
  // reservedLabel2, here "-".
  const Label gap = 3;
  recognizer.positions = {{{.labels = {{0, 0}}}}, {{.labels = {{gap, 0}}}}, {{.labels = {{1, 0}}}}};
  recognizer.gapCost = 500;
  ASSERT_TRUE(decoder->run(ctx) && build());
  EXPECT_EQ(texts(), (std::vector<std::pair<Cost, std::string>>{{0, "ab"}}));
  pipeline->option65 = 1;
  // Builds again without a new run: the option decides how the finished search is written, not
  // what is searched.
  ASSERT_TRUE(build());
  EXPECT_EQ(texts(), (std::vector<std::pair<Cost, std::string>>{{500, "a-b"}}));

  // Where a resource allows no gap after a gap, the dearer letter has to be read.
  recognizer.positions.insert(recognizer.positions.begin() + 1, {{.labels = {{gap, 0}, {1, 5000}}}});
  ClassifierResource::Methods answers = ScriptedResource::table;
  // The resource now answers from a local copy of its table, so that one answer can be changed.
  // The shared table is put back at the end, before the copy goes out of scope.
  resource.get()->methodTable = &answers.base.object;
  for (const std::string_view best : {"a--b", "ab-b"}) {
    ASSERT_TRUE(renewDecoder() && decoder->run(ctx) && build());
    EXPECT_EQ(texts().at(0).second, best);
    // Takes effect in the second pass, where two gaps in a row are refused and the "b" for 5000 is
    // read instead.
    answers.modelSettingB1 = always<1>;
  }
  resource.get()->methodTable = &ScriptedResource::table.base.object;
}

TEST_F(PlainDecoderTest, OfEqualCostsAJoinWinsOverASpace) {
  recognizer.positions = {{{.labels = {{0, 0}, {1, 50}}}}, {{.labels = {{1, 0}}}}};
  // "ab" and "a b" now both cost 100. That the first word has two letters shows that the join was
  // chosen.
  recognizer.joinCost = recognizer.spaceCost = 100;
  pipeline->candidateCountC = 1;
  ASSERT_TRUE(decoder->run(ctx) && build());
  EXPECT_EQ(wordsAt(*store->candidates[0].segments[0].position), (std::vector<std::string>{"ab", "bb"}));
}

TEST_F(PlainDecoderTest, JoinsArabicLettersAcrossAShadda) {
  const std::string first = "\uFE91", last = "\uFE90", shadda = "\u0651";
  useAlphabet({first, last, shadda, "\u0628"});
  pipeline->option65 = 1;
  const auto read = [&](std::initializer_list<Label> labels) {
    recognizer.positions.clear();
    for (const Label label : labels) recognizer.positions.push_back({{.labels = {{label, 100}}}});
    EXPECT_TRUE(renewDecoder() && decoder->run(ctx) && build());
    return texts();
  };
  using Texts = std::vector<std::pair<Cost, std::string>>;
  EXPECT_EQ(read({0, 2, 1}), (Texts{{300, first + shadda + last}}));
  EXPECT_EQ(read({0, 1, 2}), (Texts{{300, first + last + shadda}}));
  // Two labels at 100 each, and the penalty of 40960 for the open form: the shadda passes the
  // connection on but does not satisfy it.
  EXPECT_EQ(read({0, 2}), (Texts{{200 + 40960, first + shadda}})) << "the letter still waits for the next one";
  EXPECT_EQ(read({2, 3}), (Texts{{200, shadda + "\u0628"}}));
  // With joins ruled out, the shadda could only start a new word, and no reading is left.
  recognizer.joinCost = CostImpossible;
  recognizer.spaceCost = 0;
  EXPECT_EQ(read({3, 2}), Texts{}) << "it begins no later word";
}

TEST_F(PlainDecoderTest, FlagsLabelsOnInkThatIsMarked) {
  recognizer.positions.assign(3, {{.labels = {{0, 0}}}});
  recognizer.operations.getLatticeData = [](Context&, CharacterRecognizer*, i32 position, i32, InkMark* mark, f32*) {
    *mark = position == 0 ? InkMark::StruckOut : InkMark::Retraced;
    // At position 2 a mark is written but 0 is returned, so it must be ignored; this is why the
    // last flag is 0.
    return i32(position < 2);
  };
  ASSERT_TRUE(decoder->run(ctx) && build());
  std::vector<u32> flags;
  for (PackedLabelKey key : store->candidates[0].segments[0].word().keys) {
    flags.push_back(store->keyTree.labelEntryOfKey(ctx, key)->flags & 0x30u);
  }
  EXPECT_EQ(flags, (std::vector<u32>{0x10, 0x20, 0}));
}

TEST_F(PlainDecoderTest, PartsWordsAtGapsThatTheAlphabetNames) {
  useAlphabet({"a", "b", "\U000F0009", "\U000F000A"});
  recognizer.positions = {{{.labels = {{0, 0}}}}, {{.labels = {{3, 700}}}}, {{.labels = {{1, 0}}}}};
  recognizer.spaceCost = 10;
  ASSERT_TRUE(decoder->run(ctx) && build());
  ASSERT_EQ(store->candidateCount(ctx), 1);
  // The label at 700 comes out as a blank between two words and not as its own symbol.
  EXPECT_EQ(wordsOf(store->candidates[0]), (std::vector<std::string>{"a", " ", "b"}));
}

// ---- runs ----

TEST_F(PlainDecoderTest, GoesOnWhereItStopped) {
  recognizer.positions = twoWords();
  recognizer.spaceCost = 1000;
  ASSERT_TRUE(decoder->run(ctx) && build());
  const auto whole = texts();
  ASSERT_GT(whole.size(), 5u);

  renewDecoder();
  // Raises the limit by one position at a time; the result must match that of a single run.
  for (i32 limit = 0; limit <= 3; limit++) {
    EXPECT_TRUE(decoder->runWithLimit(ctx, limit));
    EXPECT_EQ(decoder->positionCount(ctx), limit);
  }
  EXPECT_TRUE(decoder->runWithLimit(ctx, 99)) << "there are no more positions";
  ASSERT_TRUE(build());
  EXPECT_EQ(texts(), whole);

  decoder->setPositionCount(ctx, 99, 0, 0);
  // The count cannot be raised past what was searched. A lower count, as in the next call, drops
  // the later positions, and the run then searches them again.
  EXPECT_EQ(decoder->positionCount(ctx), 3);
  decoder->setPositionCount(ctx, 1, 3, 0);
  ASSERT_TRUE(decoder->run(ctx) && build());
  EXPECT_EQ(texts(), whole);

  // Longer lists do not fit into the old memory: the search begins again.
  decoder->setPositionCount(ctx, 2, 3, 0);
  resource.as<ScriptedResource>()->keptHypotheses = 100;
  ASSERT_TRUE(decoder->run(ctx) && build());
  EXPECT_EQ(texts(), whole);

  for (u16 strangeLength : {0, 0xFFFF}) {
    resource.as<ScriptedResource>()->keptHypotheses = strangeLength;
    decoder->reset(ctx, 1);
    ASSERT_TRUE(decoder->run(ctx) && build());
    // Only the best text is compared, since the length of the lists may change how many others
    // survive.
    EXPECT_EQ(texts()[0], whole[0]);
  }

  for (i32 keep : {1, 0}) {
    decoder->reset(ctx, keep);
    // After a reset a build still succeeds, but with no candidates until the decoder has run
    // again.
    ASSERT_TRUE(build());
    EXPECT_EQ(store->candidateCount(ctx), 0);
    ASSERT_TRUE(decoder->run(ctx) && build());
    EXPECT_EQ(texts(), whole);
  }
}

TEST_F(PlainDecoderTest, ReportsProgressAndStops) {
  recognizer.positions = twoWords();
  struct Watch {
    std::vector<i32> seen;
    i32 stopAt;
  } watch{{}, 60};
  const Progress callback = [](i32 progress, i32, void* user) -> i32 {
    Watch& watch = *static_cast<Watch*>(user);
    watch.seen.push_back(progress);
    // Zero asks to stop. With stopAt at 60, the report of 33 goes on and that of 67 ends the run.
    return progress < watch.stopAt;
  };
  i32 all = -1;
  {
    Owned<TaskRunner> runner = create<TaskRunner>(ctx, callback, static_cast<void*>(&watch));
    ASSERT_TRUE(runner->addTask(ctx, decoder.get()));
    EXPECT_FALSE(runner->runTask(ctx, decoder.get(), &all));
    EXPECT_EQ(engine.lastError(), ErrorCancelled);
    EXPECT_EQ(pipeline->runState, RecognitionPipeline::Cancelled);
    // A cancelled run leaves no searched positions behind, so the next one reports 33, 67 and 100
    // from the beginning.
    EXPECT_EQ(decoder->positionCount(ctx), 0);
    EXPECT_EQ(watch.seen, (std::vector<i32>{33, 67}));
  }
  watch = {{}, 200};
  Owned<TaskRunner> runner = create<TaskRunner>(ctx, callback, static_cast<void*>(&watch));
  ASSERT_TRUE(runner->addTask(ctx, decoder.get()));
  EXPECT_TRUE(runner->runTask(ctx, decoder.get(), &all));
  EXPECT_EQ(decoder->positionCount(ctx), 3);
  EXPECT_EQ(watch.seen, (std::vector<i32>{33, 67, 100}));
}

TEST_F(PlainDecoderTest, SurvivesFailedAllocations) {
  recognizer.positions = twoWords();
  recognizer.spaceCost = 1000;
  // Released first, so that each pass below makes these objects itself and meets their failures
  // too.
  decoder.reset();
  resource.close();
  forEachFailingAllocation(engine, [&] {
    useAlphabet({"a", "b", "A"});
    bool done = renewDecoder() && decoder->runWithLimit(ctx, 1) && decoder->run(ctx) && build();
    // `done` is tested first because the store may be null after a failure. The size is read again
    // at each step, so places added meanwhile are completed as well.
    for (u32 i = 0; done && i < store->wordPositions.all().size(); i++) {
      done = store->completeWordPosition(ctx, *store->wordPositions.all()[i]);
    }
    for (u32 i = 0; done && i < store->keyTree.all().size(); i++) {
      done = store->completeLabelNode(ctx, *store->keyTree.all()[i]);
    }
    // Runs after success and failure alike, so that the next pass starts with nothing left over.
    store.reset();
    decoder.reset();
    resource.close();
    return done;
  });
}

TEST_F(PlainDecoderTest, RefusesToRunWithoutAResource) {
  recognizer.resource = nullptr;
  EXPECT_FALSE(decoder->run(ctx));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  // Without a resource the build has to fail too, unlike after a reset, where it succeeds and is
  // empty.
  EXPECT_FALSE(build());
}

}  // namespace
}  // namespace tavorine
