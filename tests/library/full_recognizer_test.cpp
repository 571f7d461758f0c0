// The full recognizer through the built library: a bundle's road from joined strokes to words, and ink among typed
// text.
#include <functional>
#include <random>

#include "component.h"
#include "families/recognition_pipeline.h"
#include "families/recognizer_attachment.h"
#include "host/words.h"
#include "labelled_ink.h"
#include "library_fixture.h"
#include "support/small_bundle.h"
#include "support/stored_form_sweep.h"
#include "word_list.h"

namespace tavorine {
namespace {

using Bytes = std::vector<u8>;

// The engine that made the bundle ends here, so the tests get bytes and no object that shares
// anything with theirs.
Bytes storedBundle(const SmallBundle& wanted) {
  TestEngine engine{TavorineHWR};
  host::Object bundle = makeSmallBundle(engine, wanted);
  return engine.save(bundle).value();
}

class FullRecognizerTest : public LibraryTest {
 protected:
  // Adds the resources in the order given and stops at the first one refused; the caller then gets
  // an empty handle. The list holds pointers, so the handles stay with the caller.
  host::Object recognizerWith(std::initializer_list<host::Object*> resources) {
    host::Object made = engine.create(TypeId::FullRecognizer);
    const auto add = [&](host::Object* each) { return engine.addResource(made, *each); };
    return made && std::ranges::all_of(resources, add) ? std::move(made) : host::Object();
  }
  // Runs on whatever input the reader has, without clearing it. A run that fails gives "failed",
  // and one that succeeds without a candidate gives an empty string, so the two cannot be mixed
  // up.
  std::string textOf(host::Object& reader) {
    if (!engine.run(reader)) return "failed";
    const std::vector<host::Candidate> texts = engine.candidates(reader);
    return texts.empty() ? "" : texts[0].text;
  }
  template <class T = f32>
  std::string read(host::Object& reader, const DrawnInk& ink) {
    // "refused" means that the input was not taken, while "failed" comes from the run. `T` is the
    // type in which the coordinates are handed over.
    return engine.clearInput(reader) && writeOnLine<T>(engine, reader, ink) ? textOf(reader) : "refused";
  }
  // The caller owns this handle apart from the reader, which lets a test hold a result while the
  // reader changes or closes.
  host::Object resultOf(host::Object& reader) {
    return {user, api<ResultProviderApi>().getRecognitionResult(user, reader.handle())};
  }

  /// Each character of the best text with the ends of its input, as "l0.0-0.23". Asking completes the result.
  std::string charactersOf(const host::Object& result) {
    const auto& parts = api<LabelIteratorApi>();
    std::string all;
    const host::Object texts(user, api<ResultApi>().resultOpenIterator(user, result.handle()));
    // Two levels with one function: at depth 0 a row holds the words, and each word's alternatives
    // are opened again at depth 1, where the row holds its characters. The lambda gets itself as
    // an argument because it cannot name itself.
    const auto walk = [&](const auto& self, u32 alternatives, u32 depth) -> void {
      const host::Object row(user, api<ScoredIteratorApi>().scoredIteratorOpenChild(user, alternatives));
      for (; parts.labelIteratorIsAtEnd(user, row.handle()) == 0; parts.labelIteratorNext(user, row.handle())) {
        const host::Object inner(user, parts.labelIteratorOpenCandidates(user, row.handle()));
        if (depth == 0) {
          self(self, inner.handle(), 1);
          continue;
        }
        all += textAt(inner.handle());
        // Room for four ranges a character. The caller's buffer goes in with its capacity and
        // comes back with the number filled in.
        ResultItem items[4];
        CallerItemBuffer buffer = {items, std::size(items)};
        // A space is added to the text but has no ink, so it gets no range: the string for "lo
        // vol" has a bare space between the ranges of o and v.
        if (textAt(inner.handle()) == " " || !parts.labelIteratorGetItems(user, row.handle(), &buffer)) continue;
        for (const auto& [start, end] : std::span(items, buffer.count)) {
          all += std::to_string(start.input) + "." + std::to_string(start.point) + "-" + std::to_string(end.input) +
                 "." + std::to_string(end.point) + ",";
        }
      }
    };
    walk(walk, texts.handle(), 0);
    return all;
  }

  // Saved once and then loaded anew by each test, so a setting changed on one test's bundle does
  // not reach another test.
  static const Bytes& latin() {
    static const Bytes stored = storedBundle({.hasTuningTable = true});
    return stored;
  }
  // Each word is one joined stroke, so "lo" is input 0 and "vol" is input 1 in the expected
  // ranges.
  const DrawnInk loVol = joinedText("lo vol");
  host::Object bundle = engine.load(latin());
  // "oval" and "vool" are there as close rivals of "vol".
  host::Object lexicon = compileWordList(engine, std::vector<CountedWord>{{"lo"}, {"vol"}, {"oval"}, {"vool"}});
  host::Object language = makeLanguage(engine, "en_US");
};

// ---- joined writing ----

TEST_F(FullRecognizerTest, readsJoinedLettersWithEachDecoder) {
  host::Object mixed = engine.load(storedBundle({.kind = ClassifierKind::Mixed}));
  // The same bundle without and with words, then a bundle of the mixed kind with words, which also
  // takes two passes.
  host::Object readers[] = {recognizerWith({&bundle}), recognizerWith({&bundle, &lexicon, &language}),
                            recognizerWith({&mixed, &lexicon, &language})};
  ASSERT_TRUE(engine.set(readers[2], TwoPassProperty, u8(1)));
  for (host::Object& reader : readers) {
    SCOPED_TRACE(&reader - readers);
    EXPECT_EQ(read(reader, loVol), "lo vol") << std::hex << engine.lastError();
    // Letters meet at the points 25 of the first stroke, 30 and 65 of the second; cuts lie in the level stretch there.
    const std::string characters = charactersOf(resultOf(reader));
    u32 cuts[6];
    // The fixed text in the pattern checks the letters, the strokes and their outer ends; the six
    // numbers are where one letter stops and the next one starts.
    ASSERT_EQ(std::sscanf(characters.c_str(), "l0.0-0.%u,o0.%u-0.60, v1.0-1.%u,o1.%u-1.%u,l1.%u-1.90,", cuts, cuts + 1,
                          cuts + 2, cuts + 3, cuts + 4, cuts + 5),
              6)
        << characters;
    // The cuts come in pairs, the end of one letter and the start of the next, so i / 2 picks the
    // meeting point: 25 for the first two, 30 for the next, 65 for the last. Four points either
    // way are allowed.
    for (u32 i = 0; i < 6; i++) EXPECT_NEAR(cuts[i], (std::array{25, 30, 65}[i / 2]), 4) << characters;

    // Whole candidates are compared from here on and not just texts. They must not change with a
    // second run, a restart, another number type for the coordinates or either way of clearing.
    const std::vector<host::Candidate> first = engine.candidates(reader);
    EXPECT_TRUE(engine.run(reader) && engine.candidates(reader) == first) << "twice in a row";
    EXPECT_TRUE(engine.restart(reader) && engine.run(reader) && engine.candidates(reader) == first);
    EXPECT_TRUE(read<i16>(reader, loVol) == "lo vol" && engine.candidates(reader) == first);
    EXPECT_TRUE(engine.clearInput(reader, false) && read<i32>(reader, loVol) == "lo vol" &&
                engine.candidates(reader) == first);
  }
  // Without a word list any sequence of letters can be read. The second reader has one that lacks
  // "lov", so it must settle for something else.
  EXPECT_EQ(read(readers[0], joinedText("lov")), "lov");
  EXPECT_NE(read(readers[1], joinedText("lov")), "lov") << "that is no word";
  // This bundle is of the ink kind. Asked for two passes, the reader has to fail with
  // ErrorNotReady and not quietly read in one.
  ASSERT_TRUE(engine.set(readers[1], TwoPassProperty, u8(1)) && engine.removeResource(readers[1], language));
  EXPECT_TRUE(read(readers[1], loVol) == "failed" && engine.lastError() == ErrorNotReady)
      << "two passes need a mixed kind";
}

/// The number holds for x86-64 and 32-bit ARM. It changes with the features and with the small bundle.
TEST_F(FullRecognizerTest, costsTheSameOnEveryProcessor) {
  host::Object reader = recognizerWith({&bundle});
  ASSERT_EQ(read(reader, loVol), "lo vol");
  auto& front = *static_cast<CharacterRecognizer*>(reader.as<HostRecognizerRoot>()->target);
  // Unsigned, so that overflow wraps around and is defined. Multiplying by 31 before each addition
  // makes the order of the costs count as well as their values.
  u32 checksum = 0;
  for (i32 position = 0; position < front.getPositionCount(engine.ctx); position++) {
    for (u16 hypothesis = 0; hypothesis < front.hypothesisCount(engine.ctx, position); hypothesis++) {
      for (Label label = 0; label < 3; label++) {
        const LabelCostQuery query = {&front, position, hypothesis, 65535, label, 0, 1};
        checksum = checksum * 31 + u32(front.getPositionCost(engine.ctx, query));
      }
    }
  }
  EXPECT_EQ(checksum, 267721163u);
}

TEST_F(FullRecognizerTest, keepsAHeldResultWhenASettingRebuildsTheFront) {
  for (host::Object& reader : std::array{recognizerWith({&bundle}), recognizerWith({&bundle, &lexicon, &language})}) {
    for (const u32 setting :
         {Flag4InvertedProperty, PipelineFlag5Property, StrokeGapThresholdProperty, Option68Property}) {
      SCOPED_TRACE(setting);
      ASSERT_EQ(read(reader, loVol), "lo vol");
      // Walking through a result completes it, so this one serves only to get the expected string.
      // The result that is tested comes from a second run and is left untouched until the setting
      // has changed.
      const std::string whole = charactersOf(resultOf(reader));
      ASSERT_TRUE(engine.restart(reader) && engine.run(reader));
      const host::Object unread = resultOf(reader);
      // At this point the front that the unread result came from is rebuilt. The result must still
      // be able to complete itself, with the same cuts as before.
      ASSERT_TRUE(engine.set(reader, setting, u8(100)));
      EXPECT_EQ(charactersOf(unread), whole);
      EXPECT_EQ(textOf(reader), "lo vol") << "with the ink that it had";
    }
    EXPECT_FALSE(engine.set(reader, AltPathProperty, u8(1))) << "the composite sets that itself";
  }
}

TEST_F(FullRecognizerTest, wrapsItsModelsUnderATuningTable) {
  host::Object reader = recognizerWith({&bundle, &lexicon, &language});
  ASSERT_TRUE(engine.set(reader, Tolerance50Property, u8(150)));
  // Its views take each group for one letter.
  const auto readLetters = [&](std::string_view text) {
    EXPECT_TRUE(engine.clearInput(reader));
    for (const DrawnStroke& letter : joinedText(text, true)) {
      EXPECT_TRUE(engine.input(reader).beginGroup(u32(InkGroupClass::Character)) &&
                  writeOnLine(engine, reader, {letter}));
    }
    return textOf(reader);
  };
  EXPECT_EQ(readLetters("lo vol"), "lo vol");
  // Two boxes are read as a word of three letters, and in the next line three boxes as a word of
  // two. Neither "vl" nor "lov" is in the word list.
  EXPECT_EQ(readLetters("vl"), "vol") << "a letter may be missing";
  EXPECT_EQ(readLetters("lov"), "lo") << "or too many";
  Context& ctx = engine.ctx;
  auto* front = static_cast<CharacterRecognizer*>(reader.as<HostRecognizerRoot>()->target);
  const auto& parts = statics<FrontOperations>(ctx);
  // The front does not hold the bundle's bare models now, but a view around the model and another
  // candidate model. They are what allows for the missing and the surplus letter above.
  EXPECT_TRUE(ctx.isInstanceOf(parts.hypothesisModel(ctx, front), TypeId::SpecialLabelModelView) &&
              ctx.isInstanceOf(parts.candidateModel(ctx, front), TypeId::TerminalLabelCandidateModel));
  EXPECT_EQ(parts.lattice(ctx, front)->spanLimitAt(ctx, 9), 4) << "band 4 of four rows";
  auto* resource = bundle.as<ClassifierResource>();
  // The bundle was stored with a tuning table, which is its object 0. The first four costs are
  // compared as exact numbers.
  const auto costs = static_cast<TuningTable*>(resource->methods().tuningObject(ctx, resource, 0))->costRows();
  EXPECT_EQ(std::vector(costs.begin(), costs.begin() + 4), (std::vector<Cost>{4096, -4096, 1, CostImpossible}));

  // The new tolerance takes effect with a run: 150 gave a span limit of 4, and 50 gives 2. After
  // the reset the lattice must be the plain one again, with no wrapper left around it.
  ASSERT_TRUE(engine.set(reader, Tolerance50Property, u8(50)) && engine.run(reader));
  EXPECT_EQ(parts.lattice(ctx, front)->spanLimitAt(ctx, 9), 2);
  ASSERT_TRUE(engine.reset(reader, Tolerance50Property) && engine.run(reader));
  EXPECT_TRUE(ctx.isInstanceOf(parts.lattice(ctx, front), TypeId::PositionLattice));
}

TEST_F(FullRecognizerTest, readsArabicFromRightToLeftInItsJoinedForms) {
  // Seen, lam with alef and meem. Only the forms that the word needs have a glyph.
  host::Object arabic = engine.load(storedBundle(
      {.labels =
           {{"\u0633", 0}, {"\uFEB3", 'v'}, {"\u0644\u0627", 0}, {"\uFEFC", 'l'}, {"\u0645", 'j'}, {"\uFEE2", 'o'}},
       .direction = -1}));
  // The second word has the same three units in the opposite order, with lam and alef kept
  // together. It is what reading from the wrong end would give, so the word list alone cannot save
  // a mistake in direction.
  const std::string salam = "\u0633\u0644\u0627\u0645", other = "\u0645\u0644\u0627\u0633";
  host::Object words = compileWordList(engine, std::vector<CountedWord>{{other}, {salam}});
  host::Object reader = recognizerWith({&arabic, &words});
  // The ink shows joined forms, but the text must come back in the plain letters of the word list.
  EXPECT_EQ(read(reader, joinedText("vlj", true, -1)), salam);
  EXPECT_EQ(charactersOf(resultOf(reader)),
            "\u0633"
            "0.0-0.30,\u0644\u0627"
            "1.0-1.25,\u0645"
            "2.0-2.25,");
}

TEST_F(FullRecognizerTest, readsTwoBoxesAsTheLigatureOfLamAndAlef) {
  // The networks know only the single letters, and the words have only the ligatures.
  const std::string lam = "\u0644", alef = "\u0627", hamzaAlef = "\u0623", dal = "\u062F", waw = "\u0648";
  host::Object words = compileWordList(
      engine, std::vector<CountedWord>{
                  {dal + lam + alef + dal}, {alef + dal + lam}, {lam + alef}, {waw + lam + hamzaAlef}, {hamzaAlef}});
  // Dal and waw share the glyph o, so only the words can tell them apart. The two ligatures have
  // no glyph, which leaves the reader to build them from two boxes.
  host::Object arabic = engine.load(storedBundle(
      {.labels =
           {{lam, 'l'}, {alef, 'v'}, {hamzaAlef, 'j'}, {dal, 'o'}, {waw, 'o'}, {lam + alef, 0}, {lam + hamzaAlef, 0}},
       .direction = -1,
       .splitsLamAlef = true}));
  host::Object reader = recognizerWith({&arabic, &words});
  // With `runsAfterEach` the reader runs after each box and goes on from there. The answer must be
  // the same as when all boxes come at once.
  const auto readBoxes = [&](std::string_view glyphs, bool runsAfterEach = false) {
    EXPECT_TRUE(engine.clearInput(reader));
    for (const DrawnStroke& letter : joinedText(glyphs, true, -1)) {
      EXPECT_TRUE(engine.input(reader).beginGroup(u32(InkGroupClass::Character)) &&
                  writeOnLine(engine, reader, {letter}) && (!runsAfterEach || engine.run(reader)));
    }
    return textOf(reader);
  };
  // Here lam is last and alef first, so nothing may be put together although both are present.
  EXPECT_EQ(readBoxes("vol"), alef + dal + lam);
  for (const bool runsAfterEach : {false, true}) {
    EXPECT_EQ(readBoxes("olvo", runsAfterEach), dal + lam + alef + dal) << runsAfterEach;
    // Inputs are counted within their group, so each box begins at 0.0. The ligature is one
    // character with one range, whose end lies in the box after the one where it starts.
    EXPECT_EQ(charactersOf(resultOf(reader)), dal + "0.0-0.35," + lam + alef + "0.0-0.30," + dal + "0.0-0.35,");
  }
  EXPECT_EQ(readBoxes("olj"), waw + lam + hamzaAlef) << "after a dal the other ligature was asked about";
  ASSERT_EQ(readBoxes("lv"), lam + alef);
  const std::vector<ResultItem> ink = wordsOfBestReading(engine, reader).at(0).input;
  EXPECT_TRUE(ink.at(0).start.group == 0 && ink.back().end.group == 1) << "it lies in both boxes";
}

TEST_F(FullRecognizerTest, picksTheBundleThatTheModeAsksFor) {
  host::Object forInk = engine.load(storedBundle({.groupWord = 7}));
  // The two bundles answer the same drawing with different characters: v, l and o are read as 7, 1
  // and 0 here. So "lov" read as "107" shows which of them was at work.
  host::Object forBoxes = engine.load(
      storedBundle({.labels = {{"7", 'v'}, {"1", 'l'}, {"0", 'o'}}, .kind = ClassifierKind::Mixed, .groupWord = 7}));
  host::Object reader = recognizerWith({&forInk, &forBoxes});
  EXPECT_EQ(read(reader, joinedText("lov")), "107");
  // No ink is written again: the change of mode alone must make the reader turn to the other
  // bundle.
  ASSERT_TRUE(engine.input(reader).modeFlags(0x20));
  EXPECT_EQ(textOf(reader), "lov");
  ASSERT_TRUE(engine.removeResource(reader, forInk));
  // The reader has let go of the bundle, and now the test does too. The run after this must not
  // fall back to a model that is gone, nor to the one for the other mode.
  forInk.close();
  EXPECT_TRUE(textOf(reader) == "failed" && engine.lastError() == ErrorNoTarget);
  ASSERT_TRUE(engine.addResource(reader, bundle));  // of no group: it pushes the other out
  forBoxes.close();
  EXPECT_EQ(textOf(reader), "lov");
}

// ---- ink among typed text ----

class CompositeTest : public FullRecognizerTest {
 protected:
  static Bytes storedLetters() {
    TestEngine engine{TavorineHWR};
    host::Object model = makeSmallInkModel(engine, {"t", "o", "l", "s"});
    return engine.save(model).value();
  }
  bool draw(std::string_view text) {
    // Each call begins where the last one ended, at 130 units a character: after "lo" the pen
    // stands 260 further on. `std::exchange` hands over the old place while it stores the new one.
    const DrawnInk ink = drawnText(text, std::exchange(pen, pen + 130 * f32(text.size())));
    return std::ranges::all_of(ink, [&](const DrawnStroke& each) { return input.stroke<f32>(each); });
  }
  // `reader` needs `letters`, and `input` needs `reader`, so the order of these members matters.
  host::Object letters = engine.load(storedLetters()), reader = recognizerWith({&letters});
  host::Input input = engine.input(reader);
  f32 pen = 0;
};

TEST_F(CompositeTest, readsTextAndInkInTheirOrder) {
  // Five inputs: the typed "to " is 0, the strokes of l and o are 1 and 2, the typed "s" is 3 and
  // " so" is 4.
  ASSERT_TRUE(input.text("to ") && draw("lo") && input.text("s") && input.text(" so"));
  EXPECT_EQ(textOf(reader), "to los so");
  std::string units;
  for (const host::Word& word : wordsOfBestReading(engine, reader)) {
    if (word.text != " ")
      units += std::to_string(word.input.at(0).start.input) + std::to_string(word.input[0].end.input) + " ";
  }
  // First and last input of each word. "to" lies in input 0 and "so" in input 4, while "los" runs
  // from 1 to 3, across two strokes and a typed letter.
  EXPECT_EQ(units, "00 13 44 ");
  // The reader has already run and is not cleared, so the new stroke must be joined to the word
  // "so" that was last.
  ASSERT_TRUE(draw("l"));
  EXPECT_EQ(textOf(reader), "to los sol") << "it goes on where it stopped";
}

TEST_F(CompositeTest, partsWordsWhereGroupsSaySo) {
  using enum InkGroupClass;
  const auto group = [&](InkGroupClass kind, std::string_view text) {
    return input.beginGroup(u32(kind)) && draw(text);
  };
  // The extra 900 units leave wide gaps between s and o and again before the s of "los". Neither
  // may part a word, since the groups say that the letters belong together. The commas move the
  // pen before the next drawing starts.
  ASSERT_TRUE(group(Character, "s") && (pen += 900, group(Character, "o")) && group(Word, "lo") &&
              (pen += 900, draw("s")) && group(Word, "") && group(Word, "") && group(Word, "l") && input.endSection() &&
              group(Word, "o"));
  // Two empty Word groups lie between "los" and "l" and bring one more space than a plain change
  // of group does. The ended section gives the line break.
  EXPECT_EQ(textOf(reader), "so los  l\no");
  // The space counts as a word of its own, so "los" is at 2. Its three strokes are the inputs 0 to
  // 2 of group 2.
  const ResultItem los = wordsOfBestReading(engine, reader).at(2).input.at(0);
  EXPECT_TRUE(los.start.group == 2 && los.start.input == 0 && los.end.group == 2 && los.end.input == 2);
}

TEST_F(CompositeTest, letsTypedSeparatorsStandBetweenGroups) {
  const auto group = [&] { return input.beginGroup(u32(InkGroupClass::Text)); };
  // Where typed text already has spaces or a line break at the border of a group, no further space
  // is put in: "to  " keeps its two. Where there is none, as between "so" and "l", the border
  // itself gives one.
  ASSERT_TRUE(group() && input.text("to  ") && group() && draw("lo") && group() && input.text("\nso") && group() &&
              draw("l") && group() && input.text("to") && input.endGroup(u32(InkGroupClass::Text)) &&
              input.endSection() && group() && draw("o"));
  EXPECT_EQ(textOf(reader), "to  lo\nso l to\no");
}

TEST_F(CompositeTest, answersForAllItsChildrenAboutInkAndFilter) {
  Context& ctx = engine.ctx;
  host::Object filter = engine.create(TypeId::LabelFilter);
  const auto& filters = api<LabelFilterApi>();
  ASSERT_TRUE(filters.labelFilterOpB(user, filter.handle()) &&
              filters.labelFilterClusterOpC(user, filter.handle(), "l", 1) && engine.addResource(reader, filter));
  // The lines lie in two sections. The top comes from the first and the bottom from the second, so
  // neither section alone could give the right extent. 20.4 is reported as 20 and 260.5 as 261.
  const DrawnStroke high = {{0, 20.4f}, {0, 150}}, low = {{300, 100}, {300, 260.5f}};
  ASSERT_TRUE(input.stroke<f32>(high) && input.endSection() && input.stroke<f32>(low) && engine.run(reader));
  auto& composite = *static_cast<CharacterRecognizer*>(reader.as<HostRecognizerRoot>()->target);
  i32 top, bottom;
  ASSERT_TRUE(composite.getInkVerticalExtent(ctx, &top, &bottom));
  EXPECT_EQ(std::pair(top, bottom), std::pair(20, 261));
  // The labels follow the order of the stored letters t, o, l and s, so the l that the filter lets
  // through is label 2.
  for (const Label label : {0, 1, 2, 3}) EXPECT_EQ(composite.isLabelAllowed(ctx, label), label == 2);
}

// ---- runs ----

struct Attachment final : SharedObject {
  static constexpr u32 typeId = 0x9101;
  bool init(Context&) { return true; }
  // Static, so shared by both attachments of the test: the string shows the order of the calls but
  // not which object got them. Each check empties it with `std::exchange`.
  static inline std::string calls;
  static inline char refused = 0;
  // Makes one function for each letter, whatever its further parameters are. It writes the letter
  // down before it answers, so a stage that refuses is in the record too.
  template <char Name, class... Arguments>
  static i32 note(Context&, Object*, Arguments...) {
    calls += Name;
    return Name != refused;
  }
  static constexpr RecognizerAttachment operations = {note<'a'>, note<'d'>, note<'1'>, note<'2'>, note<'3'>, note<'4'>};
  static constexpr InterfaceEntry interfaces[] = {{RecognizerAttachment::interfaceId, &operations}, {}};
};

TEST_F(FullRecognizerTest, tellsItsAttachmentOfEachStage) {
  ASSERT_TRUE(engine.registerType(describe<Attachment>(KindConcrete, SharedObject::typeId)));
  host::Object first = engine.create(Attachment::typeId), second = engine.create(Attachment::typeId);
  host::Object reader = recognizerWith({&bundle, &first});
  EXPECT_EQ(read(reader, loVol), "lo vol");
  ASSERT_TRUE(engine.addResource(reader, second));
  // One run calls the four stages in order. Adding the second attachment sends the first one away,
  // d, before the new one is told, a.
  EXPECT_EQ(std::exchange(Attachment::calls, ""), "a1234da");
  // The last letter is the stage that refuses. The run fails, and the later stages must not be
  // called: after a refusal by 2 the record ends at "12".
  for (const std::string calls : {"1", "12", "123", "1234"}) {
    Attachment::refused = calls.back();
    EXPECT_EQ(read(reader, loVol), "failed");
    EXPECT_EQ(std::exchange(Attachment::calls, ""), calls);
  }
  Attachment::refused = 0;
  ASSERT_TRUE(engine.removeResource(reader, second));
  EXPECT_EQ(read(reader, loVol), "lo vol");
  ASSERT_TRUE(engine.addResource(reader, first));
  reader.close();
  // d for the second attachment when it is removed, nothing for the run without one, a for the
  // first when it comes back, and d when the reader closes.
  EXPECT_EQ(std::exchange(Attachment::calls, ""), "dad");
}

TEST_F(FullRecognizerTest, reportsGrowingProgressAndEndsCleanlyWhenCancelled) {
  host::Object reader = recognizerWith({&bundle, &lexicon, &language});
  ASSERT_TRUE(writeOnLine(engine, reader, loVol));
  std::vector<i32> reports;
  ASSERT_TRUE(engine.run(reader, [&](i32 done, i32) { return reports.push_back(done), true; }));
  ASSERT_GT(reports.size(), 2u);
  // Looks for two neighbours where the first is greater than or equal to the second. Finding none
  // means that the progress grows strictly, with no report given twice.
  EXPECT_EQ(std::ranges::adjacent_find(reports, std::greater_equal()), reports.end());
  // Cancels at each report in turn, the first one included when nothing is allowed. `allowed`
  // stays below the number of reports, so each of these runs is certain to be stopped.
  for (size_t allowed = 0; allowed < reports.size(); allowed++) {
    size_t left = allowed;
    ASSERT_TRUE(engine.restart(reader));
    EXPECT_TRUE(!engine.run(reader, [&](i32, i32) { return left-- > 0; }) && engine.lastError() == ErrorCancelled);
    // The same reader then finishes an ordinary run with the ink it has, so a cancelled run may
    // leave nothing half done behind.
    EXPECT_EQ(textOf(reader), "lo vol") << allowed;
  }
}

TEST_F(FullRecognizerTest, failsCleanlyWithoutMemory) {
  // Makes its own reader each time, so a failed attempt leaves nothing to the next. The tolerance
  // brings the bundle's tuning table into play as well.
  const auto scenario = [&] {
    host::Object reader = recognizerWith({&bundle});
    return reader && engine.set(reader, Tolerance50Property, u8(150)) && read<i16>(reader, joinedText("l")) == "l";
  };
  ASSERT_TRUE(scenario());  // the engine's own tables grow once
  forEachFailingAllocation(engine, scenario);
}

TEST_F(CompositeTest, failsCleanlyWithoutMemory) {
  // Typed text, a stroke and typed text again, so memory can also run out where the composite
  // deals with both kinds of input.
  const auto scenario = [&] {
    host::Object own = recognizerWith({&letters});
    host::Input in = engine.input(own);
    return own && in.text("t") && in.stroke<f32>(drawnText("o")[0]) && in.text(" s") && textOf(own) == "to s";
  };
  ASSERT_TRUE(scenario());
  forEachFailingAllocation(engine, scenario);
}

TEST_F(FullRecognizerTest, keepsItsPromisesInAnyOrder) {
  host::Object second = engine.load(latin());
  for (u32 seed = 0; seed < 25 && !HasFailure(); seed++) {
    // The seed alone decides the course of a round, and the trace names seed and step, so a
    // failure can be repeated.
    std::mt19937 random(seed);
    host::Object reader = recognizerWith({&bundle, &language});
    std::vector<std::pair<host::Object, std::string>> held;
    bool hasInk = false;
    for (u32 step = 0; step < 30; step++) {
      SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
      const u32 choice = random() % 8;
      // Written only when there is none, as a second copy would change the text that is expected.
      // A successful clearing below sets `hasInk` back to false.
      if (choice == 0 && !hasInk) hasInk = writeOnLine(engine, reader, loVol);
      if (choice == 1) hasInk = !engine.clearInput(reader, random() % 2);
      // A toggle: removing fails when the word list is not attached, and then it is added. The
      // expected text is the same with and without it.
      if (choice == 2 && !engine.removeResource(reader, lexicon)) engine.addResource(reader, lexicon);
      if (choice == 3) engine.addResource(reader, random() % 2 ? bundle : second);
      if (choice == 4)
        engine.set(reader, random() % 2 ? Flag4InvertedProperty : PipelineFlag5Property, u8(random() % 2));
      if (choice == 5) {
        held.clear();  // they may lose their texts
        // One of the next 200 allocations fails, and the progress callback cancels about one time
        // in eight. What this run returns is ignored; what counts is that later steps still read
        // correctly. The 0 afterwards ends the failures.
        engine.failAllocation(1 + random() % 200);
        engine.run(reader, [&](i32, i32) { return random() % 8 != 0; });
        engine.failAllocation(0);
      }
      // Two of the eight choices lead to a check, provided that there is ink.
      if (choice < 6 || !hasInk) continue;
      ASSERT_EQ(textOf(reader), "lo vol") << std::hex << engine.lastError();
      const std::string whole = charactersOf(resultOf(reader));
      ASSERT_TRUE(engine.restart(reader) && engine.run(reader));
      held.emplace_back(resultOf(reader), whole);  // into this one nobody has looked
    }
    // Closed before the held results are looked into, so they must complete themselves without
    // their reader.
    reader.close();
    for (const auto& [result, expected] : held) EXPECT_EQ(charactersOf(result), expected) << seed;
  }
}

// ---- the bundle's stored form ----

TEST_F(FullRecognizerTest, refusesOrSurvivesADamagedBundle) {
  // The reading is not compared with anything, since a damaged bundle may still load and then read
  // something else. What the test asks is that the reader gets through it.
  sweepStoredForm(engine, bundle, [&](host::Object& damaged) {
    if (host::Object reader = recognizerWith({&damaged})) read(reader, joinedText("l"));
  });
}

TEST_F(FullRecognizerTest, fillsUnsetSettingsFromTheLevelTables) {
  // Entry 4 of the level tables gets numbers that are easy to recognise, and the tests below look
  // for them: 77 as the last list setting, 6 as the last stepping setting and 9 as the tuning
  // word.
  CompositeParameterBlock block = {.reportedKind = ClassifierKind::Ink};
  block.levels.levelOptionMasks[4] = NoClassifierGroupA;
  block.levels.levelRecordDefaults[4] = 77;
  block.levels.levelPipelineWords[4] = 9;
  block.levels.levelBoxThreshold = 4;
  block.precisionBoxDefaults[2] = 6;
  host::Object bare = engine.create(TypeId::ModelBundle, &block, sizeof block), reader = recognizerWith({&bare});
  // The run fails for want of models, but by then the settings have been filled in, and they can
  // be asked for below.
  EXPECT_TRUE(read(reader, loVol) == "failed" && engine.lastError() == ErrorNotReady) << "it has no models";
  auto& front = *static_cast<CharacterRecognizer*>(reader.as<HostRecognizerRoot>()->target);
  EXPECT_EQ(front.getRecognizerFlags(engine.ctx), 0x1603u);
  EXPECT_EQ((engine.get<std::array<i32, 4>>(reader, SteppingSettingProperty)), (std::array{1, -1, -1, 6}));
  EXPECT_EQ((engine.get<std::array<i32, 5>>(reader, ListSettingProperty)), (std::array{0, 0, -1, -1, 77}));
  EXPECT_EQ(front.pipeline->pipelineTuningWord, 9);
  // Two refusals: a bundle without models cannot be saved, and a block that is one byte too short
  // makes no object.
  EXPECT_FALSE(engine.save(bare) || engine.create(TypeId::ModelBundle, &block, sizeof block - 1));
}

// ---- the shipped files ----

/// The numbers hold for x86-64 and 32-bit ARM. They change when the files are trained again.
// The scores were taken from a run on x86-64: they show that other targets compute the same.
TEST_F(FullRecognizerTest, readsTheSamplesWithTheShippedFiles) {
  host::Object words = engine.loadFile(TAVORINE_SOURCE_DIR "/models/latin_words.res");
  host::Object english = engine.loadFile(TAVORINE_SOURCE_DIR "/models/english.res");
  host::Object reader = recognizerWith({&words, &english});
  const std::tuple<std::string, std::string, f32> samples[] = {{"sentence", "No one will see them.", 0.63559538f},
                                                               {"two_lines", "hello\nink", 0.92102975f},
                                                               {"year", "2026", 0.95124143f}};
  for (const auto& [name, text, score] : samples) {
    ASSERT_TRUE(engine.clearInput(reader));
    for (const Stroke& stroke : readInk(TAVORINE_SOURCE_DIR "/samples/" + name + ".txt")) {
      ASSERT_TRUE(engine.input(reader).stroke<f32>(stroke));
    }
    // An ASSERT, so that a wrong or missing text ends the test before the first candidate is read
    // for its score.
    ASSERT_EQ(textOf(reader), text);
    EXPECT_FLOAT_EQ(engine.candidates(reader)[0].score, score) << name;
  }
}

TEST_F(FullRecognizerTest, readsAfterAnyPageLikeANewRecognizer) {
  // Adds a sample to what the reader already has and runs. The slant moves each point left by its
  // height in the page times the factor, so at 0.7 a point with y = 100 goes 70 to the left.
  // `resize` takes the smaller number and can only shorten the ink.
  const auto add = [&](host::Object& reader, const char* sample, f32 slant = 0, size_t strokeCount = SIZE_MAX) {
    std::vector<Stroke> ink = readInk(std::string(TAVORINE_SOURCE_DIR "/samples/") + sample + ".txt");
    ink.resize(std::min(ink.size(), strokeCount));
    for (Stroke& stroke : ink) {
      for (auto& point : stroke) point.x -= slant * point.y;
      if (!engine.input(reader).stroke<f32>(stroke)) return false;
    }
    return engine.run(reader);
  };
  // Each page leaves the reader without ink, but with whatever it remembers from earlier runs.
  // That memory is what must not show in the next reading.
  const std::pair<const char*, std::function<bool(host::Object&)>> pages[] = {
      {"slanted, with an addition",
       [&](auto& reader) {
         return add(reader, "ink", 0.7f) && add(reader, "year", 0.7f) && engine.clearInput(reader);
       }},
      {"without ink", [&](auto& reader) { return engine.clearInput(reader) && engine.run(reader); }},
  };
  // The second file gets just the first stroke of "hello"; for the first one, SIZE_MAX means the
  // whole sample.
  for (const auto& [file, strokeCount] : {std::pair("latin_words.res", SIZE_MAX), {"latin.res", size_t(1)}}) {
    host::Object model = engine.loadFile(std::string(TAVORINE_SOURCE_DIR "/models/") + file);
    host::Object fresh = recognizerWith({&model}), reader = recognizerWith({&model});
    ASSERT_TRUE(add(fresh, "hello", 0, strokeCount));
    for (const auto& [name, readPage] : pages) {
      // One reader goes through both pages, so the second comparison comes after more history than
      // the first. The second page clears the "hello" of the round before.
      ASSERT_TRUE(readPage(reader) && add(reader, "hello", 0, strokeCount)) << name;
      EXPECT_EQ(engine.candidates(reader), engine.candidates(fresh)) << file << " after a page " << name;
    }
  }
}

}  // namespace
}  // namespace tavorine
