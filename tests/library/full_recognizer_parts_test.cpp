// What the full recognizer's parts do behind its results: the composite's costs between groups, a change of reader,
// and bundles as older versions stored them.
#include "component.h"
#include "core/maths/fixed_maths.h"
#include "families/recognition_pipeline.h"
#include "ink/processor/ink_processor.h"
#include "library_fixture.h"
#include "support/small_bundle.h"
#include "support/small_mixed_models.h"
#include "support/stored_bytes.h"
#include "word_list.h"

namespace tavorine {
namespace {

using Bytes = std::vector<u8>;

// Makes an object in an engine of its own and returns its stored form. Nothing but bytes leaves
// that engine, so a test that loads them depends on the stored form alone.
template <class Make>
Bytes stored(Make make) {
  TestEngine engine{TavorineHWR};
  host::Object made = make(engine);
  return engine.save(made).value();
}

class FullRecognizerPartsTest : public LibraryTest {
 protected:
  // Built at the first call and then shared by the tests, so it must stay as it is: some of them
  // compare a newly saved bundle with it byte for byte.
  static const Bytes& latin() {
    static const Bytes bytes = stored([](TestEngine& maker) { return makeSmallBundle(maker, {}); });
    return bytes;
  }
  // Looked up anew at each call, because a test may put another reader into the fixture. The cast
  // is unchecked and holds for readers whose target is a CharacterRecognizer.
  CharacterRecognizer& target() { return *static_cast<CharacterRecognizer*>(reader.as<HostRecognizerRoot>()->target); }
  // A failed run gives the word "failed", so tests can compare one string. A run that succeeds
  // without candidates throws from `at` and fails the test.
  std::string text() { return engine.run(reader) ? engine.candidates(reader).at(0).text : "failed"; }

  Context& ctx = engine.ctx;
  host::Object bundle = engine.load(latin()), reader = engine.create(TypeId::FullRecognizer);
  // Declared after `reader`, as members are initialised in this order. It belongs to the reader
  // made here: a test that assigns another reader has to ask for a new input.
  host::Input input = engine.input(reader);
};

// The seven positions are o, l, the two letters of "o l", o, l and o. The empty group between the
// last two has no position of its own, yet it shows in the price of the boundary before position
// 6.
TEST_F(FullRecognizerPartsTest, pricesTheBoundariesBetweenGroups) {
  using enum InkGroupClass;
  host::Object letters = engine.load(stored([](TestEngine& maker) { return makeSmallInkModel(maker, {"o", "l"}); }));
  ASSERT_TRUE(engine.addResource(reader, letters));
  const auto group = [&](InkGroupClass kind, std::string_view typed) {
    return input.beginGroup(u32(kind)) && (typed.empty() || input.text(typed));
  };
  // One position for each letter.
  ASSERT_TRUE(group(Character, "o") && group(Character, "l") && group(Word, "o l") && group(Word, "o") &&
              group(Character, "l") && group(Character, "") && group(Character, "o") && engine.run(reader));
  ASSERT_EQ(target().getPositionCount(ctx), 7);

  constexpr Cost Never = CostImpossible;
  // Asks one boundary question of the composite, given as a pointer to a member function. The cost
  // starts at zero, so what is returned is just what that question put there.
  const auto costOf = [&](auto question, i32 position, StepKind kind) {
    Cost cost = 0;
    PathStep step = {
        .position = position, .previousPosition = position - 1, .kind = kind, .cost = &cost, .bound = Never};
    (target().*question)(ctx, step);
    return cost;
  };
  // Two neighbouring Character groups (1) join for nothing and cannot be parted. Between a
  // Character and a Word group (2 and 5) joining costs 8192 and a space nothing. Two Word groups
  // (4), or Character groups with an empty one between them (6), cannot be joined at all.
  const struct {
    i32 position;
    Cost joined, parted, asWords;
  } boundaries[] = {{1, 0, Never, Never}, {2, 8192, 0, 0}, {4, Never, 0, 0}, {5, 8192, 0, 0}, {6, Never, 0, 0}};
  for (const auto& [position, joined, parted, asWords] : boundaries) {
    SCOPED_TRACE(position);
    EXPECT_EQ(costOf(&CharacterRecognizer::checkBoundary, position, StepKind::Join), joined);
    EXPECT_EQ(costOf(&CharacterRecognizer::checkBoundary, position, StepKind::Space), parted);
    EXPECT_EQ(costOf(&CharacterRecognizer::addBoundaryCost, position, StepKind::Space), asWords);
  }
  EXPECT_EQ(costOf(&CharacterRecognizer::addBoundaryCost, 3, StepKind::Space), Never) << "inside a word's group";
}

TEST_F(FullRecognizerPartsTest, readsNoLetterAcrossGroups) {
  host::Object letters = engine.load(stored([](TestEngine& maker) {
    return makeSmallInkModel(maker, {"t", "o", "l"});
  }));
  // The test needs a letter of two strokes, so that a group can begin in the middle of it.
  const DrawnInk t = drawnText("t");
  ASSERT_TRUE(t.size() == 2 && engine.addResource(reader, letters));
  for (const bool parted : {false, true}) {
    ASSERT_TRUE(engine.clearInput(reader) && input.beginGroup(u32(InkGroupClass::Word)) && input.stroke<f32>(t[0]));
    // The second group begins only in the parted round; otherwise `!parted` is true and the call
    // is skipped, which leaves both strokes in one group.
    ASSERT_TRUE((!parted || input.beginGroup(u32(InkGroupClass::Word))) && input.stroke<f32>(t[1]) &&
                engine.run(reader));
    const std::vector<host::Candidate> texts = engine.candidates(reader);
    // The count is compared with a bool: exactly one "t" when the strokes share a group, and none
    // at all, not even as a poor candidate, when they do not.
    EXPECT_EQ(std::ranges::count(texts, "t", &host::Candidate::text), !parted);
  }
  // The spans that a reader has with this small ink model. With the bundle, the next test expects
  // a word span of 8.
  const RecognitionPipeline& pipeline = *target().pipeline;
  EXPECT_TRUE(pipeline.segmentSpan == 3 && pipeline.wordSpan == 6) << pipeline.segmentSpan << " " << pipeline.wordSpan;
}

TEST_F(FullRecognizerPartsTest, keepsTheFrontToItsBundleAndSettings) {
  ASSERT_TRUE(engine.addResource(reader, bundle));
  constexpr u32 Line = u32(InkGroupClass::Line);
  // "vol" is one joined stroke. It is moved 400 down, and the guide lines below move by the same
  // 400, so it lies on its own line as the first group's ink lies on its line.
  DrawnStroke below = joinedText("vol")[0];
  for (auto& point : below) point.y += 400;
  ASSERT_TRUE(input.beginGroup(Line) && writeOnLine(engine, reader, joinedText("lo")));
  ASSERT_TRUE(input.beginGroup(Line) &&
              input.guideLines(1, small_bundle::Baseline + 400, 400, small_bundle::LineHeight) &&
              input.stroke<f32>(below));
  ASSERT_TRUE(engine.set(reader, Option65Property, u8(1)));
  EXPECT_EQ(text(), "lo vol") << "as raw results have it";
  ASSERT_TRUE(engine.set(reader, Option65Property, u8(0)));
  // First 1 and then 0, so the second round also shows that the setting can be taken back after a
  // run. The ink is not written again for either.
  for (const u8 asSpaces : {u8(1), u8(0)}) {
    ASSERT_TRUE(engine.set(reader, Flag4InvertedProperty, asSpaces));
    EXPECT_EQ(text(), asSpaces ? "lo vol" : "lo\nvol");
  }

  CharacterRecognizer& front = target();
  EXPECT_TRUE(front.pipeline->settleLag == 120 && front.pipeline->wordSpan == 8);
  u32 wordStarts = 0;
  for (i32 position = 0; position < front.getPositionCount(ctx); position++)
    wordStarts += front.checkPosition(ctx, position);
  EXPECT_EQ(wordStarts, 2u) << "one for each stroke";

  host::Object other = engine.load(latin());
  // No run follows the exchange. The front must have dropped the candidate model by the time this
  // call returns, because the model came from the bundle that has just been replaced.
  ASSERT_TRUE(engine.addResource(reader, other));
  EXPECT_FALSE(statics<FrontOperations>(ctx).candidateModel(ctx, &front)) << "it borrowed from the first bundle";
}

TEST_F(FullRecognizerPartsTest, handsSettingsToTheFilters) {
  host::Object words = engine.loadFile(TAVORINE_SOURCE_DIR "/models/latin_words.res");
  // Zero stands for a reader with neither option. Both expectations are checked for each of the
  // three readers, so an option that also changed the other's value would show.
  for (const u32 setting : {0u, Option68Property, Option69Property}) {
    // A new reader for each round, since an option set on the last one would still hold.
    reader = engine.create(TypeId::FullRecognizer);
    ASSERT_TRUE(engine.addResource(reader, words) && (setting == 0 || engine.set(reader, setting, u8(1))));
    ASSERT_TRUE(writeOnLine(engine, reader, joinedText("lo vol lo")) && engine.run(reader));
    const ProcessedInk& ink = statics<FrontOperations>(ctx).inkProcessor(ctx, &target())->record();
    EXPECT_EQ(ink.lineMetrics[0].estimatedHeight != 0, setting == Option68Property) << "fitted though it is known";
    EXPECT_EQ(ink.gapUnit == -1, setting == Option69Property) << "not estimated";
  }
}

TEST_F(FullRecognizerPartsTest, changesItsReaderAfterARunThatFailedHalfway) {
  host::Object mixed = engine.load(stored([](TestEngine& maker) { return makeSmallMixedModel(maker, {"t", "o"}); }));
  host::Object words = compileWordList(engine, std::vector<CountedWord>{{"lo"}, {"to"}});
  // The fixture's bundle is replaced by one of the mixed kind, and the assignment closes the
  // first.
  bundle =
      engine.load(stored([](TestEngine& maker) { return makeSmallBundle(maker, {.kind = ClassifierKind::Mixed}); }));
  ASSERT_TRUE(engine.addResource(reader, bundle) && engine.addResource(reader, words));
  ASSERT_TRUE(writeOnLine(engine, reader, joinedText("lo")));
  ASSERT_EQ(text(), "lo");
  // Mode 0x20 finds no target among these resources, so the run fails after the input has been
  // changed and a model exchanged. Taking the mode back is then enough: the typed "to" is still
  // there and is not given again.
  ASSERT_TRUE(engine.clearInput(reader) && engine.addResource(reader, mixed) && input.modeFlags(0x20) &&
              input.text("to"));
  ASSERT_TRUE(text() == "failed" && engine.lastError() == ErrorNoTarget);
  ASSERT_TRUE(input.modeFlags(0));
  EXPECT_EQ(text(), "to");
}

TEST_F(FullRecognizerPartsTest, getsItsLoadedScaleBack) {
  ASSERT_TRUE(engine.set(bundle, ClassifierScaleProperty, 7.0f));
  // This shows that the scale is part of the stored form. Without it, the equality after the reset
  // would prove nothing.
  EXPECT_NE(engine.save(bundle), latin());
  ASSERT_TRUE(engine.reset(bundle, ClassifierScaleProperty));
  EXPECT_EQ(engine.save(bundle), latin());
}

TEST_F(FullRecognizerPartsTest, scalesATuningTableByTheGapThreshold) {
  using small_bundle::hostArray;
  ASSERT_TRUE(engine.addResource(reader, bundle) && engine.set(reader, Tolerance50Property, u8(50)) &&
              engine.set(reader, StrokeGapThresholdProperty, u8(1)) && writeOnLine(engine, reader, joinedText("l")));
  ASSERT_EQ(text(), "l");
  // One table with the single value 5. With a tolerance of 50 the factor is 51 / 255, a fifth, so
  // the scaled value is 1 and the expected cost the negated logarithm of 1.
  const TuningTable::Parameters block = {1, 1, 1, hostArray(ctx, {hostArray(ctx, {5.0f})})};
  host::Object made = engine.create(TypeId::TuningTable, &block, sizeof block);
  // The table gets the addresses of the owning handles. Two of them are empty here: this step has
  // to get along with a candidate model alone.
  Owned<HypothesisModel> noModel;
  Owned<HypothesisLattice> noLattice;
  Owned<CandidateModel> candidates = newObject<CandidateModel>(ctx, TypeId::InkCandidateModel);
  auto* table = made.as<TuningTable>();
  ASSERT_TRUE(table->applyTuning(ctx, {target().pipeline, &noModel, &noLattice, &candidates}));
  EXPECT_EQ(table->costRows()[0], -fixedLog(1)) << "5 times (1 + 50) / 255";
}

// ---- older bundles ----

constexpr u16 LabelCount = 5;  ///< of the small bundle
// The length of what stands before an object's own fields in its stored form. Parts stored without
// a header, and the base taken from the newer bundle, are cut off by this much.
constexpr u32 HeaderSize = 16;

/// A model of special labels, a lattice and a candidate model without networks. From version 264 on
/// they have headers; before, a byte chooses the model and two more ask for the views that split lam-alef.
void addModels(Context& ctx, StoredBytes& bytes, u16 version, u8 selector) {
  // The parts have version numbers of their own. The lattice and the candidate model stop at 263
  // and the label model below at 264, so a bundle of version 267 holds parts of 263, 264 and 263.
  const u16 own = std::min<u16>(version, 263);
  // Each part is built with its header and loses it here for bundles before 264, so one
  // description of the fields serves both forms.
  const auto add = [&](const StoredBytes& model) {
    const Bytes all = model.bytes();
    bytes.addAll(std::span(all).subspan(version >= 264 ? 0 : HeaderSize));
  };
  ClassModelHolder<CompactModel512> holder;
  const std::vector<i8> first(LabelCount + 3, 0), none(LabelCount + 3, -1);
  const u32 zero[] = {0};
  const ShapeBand band[] = {{0, 1, 0}};
  const u8 reliable[] = {1};
  CompactModel512& classes = *holder.make(ctx, LabelCount);
  ASSERT_TRUE(classes.build(ctx, {zero, first, first, none, zero, band, reliable}));

  // The first argument of `fill` is a count, so a condition there writes one byte or none. The
  // same trick selects fields by version further down.
  bytes.fill(version < 264, selector);
  StoredBytes model(TypeId::SpecialLabelModel, std::min<u16>(version, 264));
  // Pads up to a multiple of four, counted over the bundle and the part together. With 10 bytes so
  // far, -10 as an unsigned number leaves 2 when divided by 4, and two bytes make it 12. A header
  // that is cut off later does not disturb this, as its 16 bytes are a multiple of four.
  const auto aligned = [&]() -> StoredBytes& {
    return model.fill(-u32(bytes.bytes().size() + model.bytes().size()) % 4);
  };
  model.add(u16(512));
  if (version >= 264) model.add(LabelCount);
  model.add(u8(1));
  aligned().addAll(zero).addAll(classes.labelGroup).add(u8(1));
  aligned()
      .addAll(zero)
      .addAll(classes.labelPrimaryShape)
      .addAll(classes.labelSecondaryShape)
      .add(band[0], reliable[0]);
  for (const Array<i8>& slots : classes.labelSlots) model.addAll(slots);
  if (version >= 264) model.add(u8(0), 2.0f, u8(1));
  model.add(1.0f, 2.0f);
  add(version >= 264 ? model.fill(1 + 2 * sizeof(f32) + sizeof(StepTable<f32>)) : model);

  // Versions 260 to 263 have a byte in front of the lattice and another in front of the candidate
  // model. Set to 1, they make the loader wrap both for lam-alef, which the test checks by their
  // types.
  const bool hasWrapFlags = version >= 260 && version < 264;
  bytes.fill(hasWrapFlags, 1);
  StoredBytes lattice(TypeId::PositionLattice, own);
  lattice.add(u8(3), u8(1)).fill(2 * sizeof(StepTable<Cost>));
  if (own >= 259) lattice.add(LatticeParameters().reorderDelayed, LatticeParameters().delayedReach);
  add(lattice);

  bytes.fill(hasWrapFlags, 1);
  StoredBytes candidates(TypeId::InkCandidateModel, own);
  candidates.add(u8(1), u8(2), u16(300), u8(0)).fill(own >= 259).add(u8(0)).fill(own >= 262).add(u16(0));
  add(candidates.fill(6 * sizeof(f32)).add(u16(0), 80000, u16(11), u16(12), u8(1), 1.0f, u8(0), 0u));
  if (version >= 264) bytes.add(0u);  // tuning objects
}

TEST_F(FullRecognizerPartsTest, loadsBundlesOfEveryVersion) {
  // All before the bundle's own fields has a version of its own.
  const u8 ownFields[] = {309 % 256, 309 / 256, 0, 0, u8(ClassifierIndex::AlphabeticInk)};
  // The own fields are found by searching for their first five bytes, where 309 is stored low byte
  // first as 53 and 1. What lies between the header and that place is taken over unchanged.
  const std::span base(latin().begin() + HeaderSize, std::ranges::search(latin(), ownFields).begin());

  for (u16 version = 256; version <= 267; version++) {
    SCOPED_TRACE(version);
    // Even versions have a segmenter and odd ones do not, except 267. So the old inline form, the
    // nested object from 265 on and the defaults without either are each loaded at least once.
    const bool hasSegmenter = version % 2 == 0 || version == 267;
    StoredBytes bytes(TypeId::ModelBundle, version);
    bytes.addAll(base).add(310u, i8(2));
    if (version >= 259) bytes.add(u8(1), 0.75f, 2.0f, 3.0f).fill(7, 4);
    bytes.add(i8(-3), u8(1)).fill(version >= 257, 2).fill(version >= 259, 3);
    if (version >= 261) bytes.add(u16(8));
    if (version >= 266) bytes.add(Label(1));
    if (version >= 267) bytes.add(0.5f, 0.6f, 0.7f, 30.0f);
    bytes.add(u8(hasSegmenter), u8(0), u8(0));
    if (version >= 258) bytes.add(0.125f);
    if (hasSegmenter && version >= 265) {
      host::Object segmenter = engine.create(TypeId::SpreadLineSegmenter);
      bytes.addAll(engine.save(segmenter).value());
    } else if (hasSegmenter) {
      bytes.add(200u, 10.0f, 2.0f, 9.0f).fill(version >= 259 ? 2 + 6 * sizeof(f32) : 0);
    }
    bytes.add(u8(0), u8(1), 4.0f, u8(1), 0.5f).fill(version >= 259, 1).add(0u);
    // Selector 7 is used for version 263 alone, the one for which a LamAlefModelView is expected
    // below.
    addModels(ctx, bytes, version, version == 263 ? 7 : 0);
    // A tail of 186 bytes whose last two hold the number 6, which is looked for again after
    // saving.
    bytes.fill(186 - 2).add(u16(6));

    host::Object loaded = engine.load(bytes.bytes());
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    auto* old = loaded.as<ClassifierResource>();
    const ClassifierResource::Methods& parts = old->methods();
    ClassifierOptionRecord options;
    InkProcessorParams ink;
    parts.fillClassifierOptions(ctx, old, &options);
    parts.fillInkBlock(ctx, old, &ink);
    using Floats = std::vector<f32>;
    // Before 259 the file has no option values, and six built-in ones must take their place. The
    // other expectations follow the same pattern: the stored value from the version that
    // introduced the field, and a default before it.
    EXPECT_EQ(Floats(options.optionValues, options.optionValues + options.optionValueCount),
              (version >= 259 ? Floats{0.75f} : Floats{0.005f, 0.0025f, 0.001f, 0.0005f, 0.00025f, 0.0001f}));
    EXPECT_EQ(options.optionFloatA, version >= 259 ? 2 : 0.5f);
    EXPECT_EQ(parts.memberConstant(ctx, old), -3);
    // The sum checks two settings at once: 2 + 3 from version 259 on, 2 + 0 for 257 and 258, and 0
    // for 256, where neither was stored.
    EXPECT_EQ(parts.modelSettingB1(ctx, old) + parts.modelSettingC(ctx, old), version >= 259   ? 5u
                                                                              : version >= 257 ? 2u
                                                                                               : 0u);
    EXPECT_EQ(parts.listLength(ctx, old), version >= 261 ? 8u : 5u);
    EXPECT_EQ(parts.grammarLabel(ctx, old), version >= 266 ? 1u : LabelNone);
    EXPECT_EQ(ink.sizeMargin, version >= 267 ? 0.7f : 2.1f);
    EXPECT_EQ(ink.sizeInkScale, version >= 267 ? 30.0f : hasSegmenter ? 9.0f : 20.0f);
    EXPECT_EQ(ink.orderingTolerance, version >= 258 ? 0.125f : hasSegmenter ? 0.25f : 1.5f);
    EXPECT_EQ(ink.reorderStrokes, version >= 259);
    const bool wraps = version >= 260 && version < 264;
    EXPECT_EQ(ctx.isInstanceOf(parts.hypothesisModel(ctx, old), TypeId::LamAlefModelView), version == 263);
    EXPECT_EQ(ctx.isInstanceOf(parts.lattice(ctx, old), TypeId::LamAlefLatticeView), wraps);
    EXPECT_EQ(ctx.isInstanceOf(parts.candidateModel(ctx, old), TypeId::SpecialLabelCandidateModel), wraps);
    // An old bundle is saved in the present form and must load again from that. The low byte of
    // the last field stands second from the end and must still be 6.
    const Bytes again = engine.save(loaded).value();
    EXPECT_TRUE(again.end()[-2] == 6 && engine.load(again));
  }
}

}  // namespace
}  // namespace tavorine
