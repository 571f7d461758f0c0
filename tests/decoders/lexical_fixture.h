// A lexical decoder over a scripted recognizer, and its results as text.
#pragma once

#include <sstream>

#include "decoders/two_pass_decoder.h"
#include "graphs/graph_fixture.h"
#include "linguistic/language_resource.h"
#include "results/store/label_store.h"

namespace tavorine {

// Sets up a language, a pipeline and the scripted recognizer for a lexical decoder. A test
// describes the ink with write or by hand, calls read with its resources, and then looks into
// store. The helpers work on store, decoder and recognizer as they are at that moment, so their
// answers belong to the latest read or build.
class LexicalDecoderTest : public GraphTest {
 protected:
  using Readings = std::vector<std::pair<Cost, std::string>>;
  using Positions = std::vector<std::vector<ScriptedSegment>>;

  void SetUp() override {
    GraphTest::SetUp();
    const ExtendedTypeDescriptor types[] = {
        describe<SimpleResource317>(KindConcrete, 312), describe<LabelHelper627>(KindConcrete, 3),
        describe<TaskRunner>(KindConcrete, 3),          describe<PlainDecoder>(KindConcrete, 3),
        describe<LexicalDecoder>(KindConcrete, 3),      describe<TwoPassDecoder>(KindConcrete, 3)};
    ASSERT_TRUE(engine.registerTypes(types) && pipeline.init(ctx));
    language = engine.create(TypeId::Language, nullptr, 0);
    pipeline->attachPipelineRecognizer(&*recognizer);
    pipeline->option65 = 1;  // absolute costs
    recognizer->available = -1;
    recognizer->spaceCost = 0;
  }

  /// With the language, unless that was closed.
  bool newDecoder(std::vector<LabeledResource*> resources, u32 type = TypeId::LexicalDecoder) {
    // The old result goes before the decoder it came from, which is replaced in the next line.
    store.reset();
    decoder = newObject<RecognitionDecoder>(ctx, type);
    if (!decoder) return false;
    pipeline->attachPipelineConsumer(decoder.get());
    recognizer->configureStepping(ctx);
    // The first step to fail ends the chain. Resources are added in the order given, which is the
    // order resourceAt counts in, and prepare comes last, once the language is set too.
    return decoder->attachRecognizer(ctx, &*recognizer) &&
           std::ranges::all_of(resources, [&](LabeledResource* each) { return decoder->addResource(ctx, each); }) &&
           decoder->setLanguage(ctx, language.as<SimpleResource317>()) && decoder->prepare(ctx);
  }
  bool build(u8 kind = 0) {
    store = create<LabelHelper627>(ctx);
    return store && decoder->buildResult(ctx, store.get(), 1, kind);
  }
  /// The best text, with "|" between its words; "?" when there is none.
  std::string read(std::vector<LabeledResource*> resources, u8 kind = 0) {
    // A failure reads differently from a search that found nothing, so a test that expects a
    // question mark does not pass on an error.
    if (!newDecoder(std::move(resources)) || !decoder->run(ctx) || !build(kind)) return "failed";
    return store->candidates.empty() ? "?" : join(store->candidates[0], "|");
  }

  /// Words as they are listed.
  LabeledResource& exactLexicon(const Texts& list) {
    auto& made = static_cast<LexiconResource&>(lexicon(list));
    made.modeWord = u32(MatchMode::Exact);
    return made;
  }
  LabeledResource& exactGrammar(std::string_view pattern) {
    auto& made = static_cast<RegexResource&>(keep(compiled(pattern)));
    made.modeWord = u32(MatchMode::Exact);
    return made;
  }
  DrawnResource& exactlyDrawn(std::vector<DrawnArc> arcs, std::set<u32> finals) {
    DrawnResource& made = drawn(std::move(arcs), std::move(finals));
    made.operations.matchMode = always<0>;
    // The resource's own address serves as the table, so the function that frees it must do
    // nothing.
    made.operations.createCostTable = [](Context&, LabeledResource* self, ClassifierKind) {
      return reinterpret_cast<CostTable*>(self);  // nobody looks into it
    };
    made.operations.freeCostTable = [](Context&, LabeledResource*, CostTable*) {};
    return made;
  }
  /// A position for each character, which is all that it can be. Words part at each "_" and nowhere else.
  void write(std::string_view text) {
    std::set<i32> wordStarts;
    recognizer->positions.clear();
    for (const std::string& each : charactersOf(text)) {
      // A word start is the number of positions written before it: ab_cd gives four positions and
      // the start 2.
      if (each == "_") wordStarts.insert(i32(recognizer->positions.size()));
      if (each != "_") recognizer->positions.push_back({{.labels = {{label(each), 0}}}});
    }
    // A step is free when it is a space at a word start or no space elsewhere, and impossible
    // otherwise. The set is captured by value, as the function outlives this call.
    recognizer->boundaryCost = [=](const PathStep& step) {
      return (step.kind == StepKind::Space) == wordStarts.contains(step.position) ? 0 : CostImpossible;
    };
  }
  /// Gives each label, the three virtual ones too, a slot for its category and shape, and one for a second shape.
  void useClasses(const std::function<LabelClass(Label)>& classOf, i8 secondShape = -1) {
    ClassModel& model = classifier.as<ScriptedResource>()->compactModel = {};
    std::vector<LabelClass> slots;
    // Equal classes share a slot, whose number is its place in the list. A shape below 0 answers
    // -1 in place of a slot.
    const auto slotOf = [&](LabelClass wanted) {
      if (!std::ranges::count(slots, wanted)) slots.push_back(wanted);
      return wanted.shape < 0 ? i8(-1) : i8(std::ranges::find(slots, wanted) - slots.begin());
    };
    for (Label each = 0; each < alphabet().labelCount(ctx) + 3; each++) {
      const auto [shape, category] = classOf(each);
      const i8 second = each == 0 ? secondShape : -1;
      const LabelClass readings[] = {{shape, category}, {second, category}, {shape, 0}, {second, 0}};
      for (u32 i = 0; i < 4; i++) ASSERT_TRUE(model.labelSlots[i].append(ctx, slotOf(readings[i])));
    }
    // Written last, because the loop above may add slots up to its final label.
    for (const auto [shape, category] : slots) {
      ASSERT_TRUE(model.slotShape.append(ctx, u8(shape)) && model.slotGroupValue.append(ctx, category));
    }
  }

  // ---- results ----

  std::string textOfEntry(const LabelEntry& entry) {
    const Label code = codeOfResultItem(ctx, entry, *store);
    std::string text;
    // The count of an entry decides how often its label is written, so an entry need not give
    // exactly one character.
    for (u32 i = 0; i < labelCountOfEntry(ctx, entry); i++) text += code == LabelSpace ? " " : textOf(code);
    return text;
  }
  LabelEntry& entryOf(PackedLabelKey key) { return *store->keyTree.labelEntryOfKey(ctx, key); }
  std::string textOfWord(const LabelHelper630& word) {
    std::string text;
    for (PackedLabelKey key : word.keys) text += textOfEntry(entryOf(key));
    return text;
  }
  std::string join(const ItemBoxHelper& candidate, std::string_view between = "") {
    std::string text;
    for (const WordSegment& segment : candidate.segments) {
      text += std::string(&segment == candidate.segments.begin() ? "" : between) + textOfWord(segment.word());
    }
    return text;
  }
  // Undoes the publishing of a cost as an average per position in units of CostUnit: with two
  // positions a cost of 100 is published as 50 / CostUnit. Rounding takes away what the f32 lost.
  static Cost costIn(f32 published, i32 positions) { return Cost(std::lround(f64(published) * CostUnit * positions)); }
  Readings readings() {
    Readings found;
    for (const ItemBoxHelper& candidate : store->candidates) {
      found.emplace_back(costIn(candidate.attribute, decoder->positionCount(ctx)), join(candidate));
    }
    return found;
  }
  /// As a user sees them.
  Texts wordsAt(WordPositionNode& place) {
    // The alternatives are completed here, on demand. Their order is a list of indices, so the
    // words themselves stay where they are.
    EXPECT_TRUE(store->completeWordPosition(ctx, place));
    AlternativeOrder order;
    place.orderWordAlternatives(ctx, *store, -1, order);
    Texts found;
    for (i32 i = 0; i < order.count; i++) found.push_back(textOfWord(place.words[u32(order.indices[i])]));
    return found;
  }
  /// All that a new result says, down to the alternatives of its labels.
  std::string everything() {
    // Replaces store, so references into the former result end here. Two runs can be compared as
    // strings, but the stream writes floats with six digits, and a smaller difference does not
    // show.
    if (!build()) return "failed";
    std::ostringstream out;
    out << store->score << "\n";
    for (const ItemBoxHelper& text : store->candidates) {
      out << join(text) << " " << text.attribute << " " << text.score << "\n";
      for (const WordSegment& segment : text.segments) out << segment.word().attribute << " ";
    }
    for (const ItemBoxHelper& text : store->candidates) {
      for (const WordSegment& segment : text.segments) {
        for (const std::string& word : wordsAt(*segment.position)) out << "\n" << word;
        out << " " << segment.position->score << " " << segment.word().resourceIndex;
        for (PackedLabelKey key : segment.word().keys) {
          LabelNode& node = *store->keyTree.findLabelNode(ctx, key);
          EXPECT_TRUE(store->completeLabelNode(ctx, node));
          for (const LabelEntry& entry : node.entries) out << " " << textOfEntry(entry) << ":" << entry.score;
        }
      }
    }
    return out.str();
  }

  // Members are destroyed from the last to the first, so the result goes first, then the decoder,
  // the pipeline and the language.
  host::Object language;
  LightPart<RecognitionPipeline> pipeline;
  Owned<RecognitionDecoder> decoder;
  Owned<LabelHelper627> store;
};

}  // namespace tavorine
