/*
 * Drives a handwriting recognizer from ink to text with small models of single letters, and checks
 * what it keeps between runs. Writer adds strokes, a run reads the ink collected so far, and
 * results are read back as a best text or, through detailsOf, as the tree of parts and
 * alternatives. Results may be held while the recognizer goes on, so the random test records text
 * and details at the time of the run and compares them later. A separate test uses scripted
 * readers to watch how parts are replaced when the resource changes.
 */
#include "recognizer/simple_recognizer.h"

#include <random>

#include "recognizer_fixture.h"
#include "resources/label_filter_resource.h"
#include "results/iterators/label_result_iterator.h"
#include "scripted_parts.h"

namespace tavorine {
namespace {

class RecognizerBTest : public testing::Test {
 protected:
  IterableResult* result() { return interfaceOf<ResultProvider>(ctx, recognizer.get())->result(ctx, recognizer.get()); }
  std::string text() { return readText(engine, recognizer); }
  bool write(std::string_view text) { return writer.write(engine, recognizer, text); }

  /// What is completed only when it is asked for: each part of the present alternative with its ink and its own
  /// alternatives, and so on down.
  std::string detailsOf(ScoredResultIterator& whole) {
    std::string details;
    for (const auto parts = whole.openChild(ctx); parts && !parts->isAtEnd(ctx); parts->next(ctx)) {
      ResultItem items[100];
      CallerItemBuffer ink = {};
      ink.items = items;
      // The count goes in as the room there is and comes back as the number of items written.
      ink.count = std::size(items);
      EXPECT_TRUE(parts->copyLabelItems(ctx, &ink) && ink.count > 0);
      details += "(" + testing::PrintToString(std::vector(items, items + ink.count));
      const auto alternatives = parts->openAlternatives(ctx);
      if (!alternatives) return ADD_FAILURE(), "";
      // The recursion opens the alternative that the iterator is on, so it has to come before the
      // loop, which moves the iterator to its end.
      details += detailsOf(*alternatives);
      for (; !alternatives->isAtEnd(ctx); alternatives->next(ctx)) {
        char room[400];
        CallerTextBuffer label = {room, sizeof room};
        alternatives->writeCandidateLabel(ctx, statics<HostTextEncoding>(ctx).defaultTextEncoding(ctx, 1), &label);
        details += " " + std::string(room, label.length);
      }
      details += ")";
    }
    return details;
  }
  std::string detailsOf(IterableResult* whole) { return detailsOf(*whole->openResultIterator(ctx)); }
  /// The details that another recognizer gives at once.
  std::string expectedDetails(host::Object& itsModel, std::string_view written) {
    host::Object twin = engine.create(TypeId::SimpleRecognizer);
    // The details list the alternatives, so the twin needs the same candidate count to give the
    // same ones.
    EXPECT_TRUE(engine.set(twin, CandidateCountCProperty, *engine.get<u32>(recognizer, CandidateCountCProperty)));
    EXPECT_TRUE(engine.addResource(twin, itsModel));
    Writer hand;
    for (const char& letter : written) hand.write(engine, twin, {&letter, 1});
    EXPECT_TRUE(engine.run(twin));
    const std::string details = detailsOf(interfaceOf<ResultProvider>(ctx, twin.get())->result(ctx, twin.get()));
    EXPECT_GT(std::ranges::count(details, '('), std::ssize(written)) << "the word and each of its letters";
    return details;
  }

  TestEngine engine{TavorineHWR};
  Context& ctx = engine.ctx;
  host::Object recognizer = engine.create(TypeId::SimpleRecognizer);
  host::Object model = makeSmallInkModel(engine, {"t", "o", "l", "s"});
  Writer writer;
};

TEST_F(RecognizerBTest, ReadsHandwriting) {
  ASSERT_TRUE(recognizer && model);
  EXPECT_FALSE(engine.run(recognizer));
  EXPECT_EQ(engine.lastError(), ErrorNoTarget);
  ASSERT_TRUE(engine.addResource(recognizer, model));
  ASSERT_TRUE(write("too"));
  ASSERT_TRUE(engine.run(recognizer));
  EXPECT_EQ(text(), "too");

  // Ink that comes later is added to what was read.
  ASSERT_TRUE(write("l"));
  i32 calls = 0;
  const auto count = [&](i32, i32) { return ++calls > 0; };
  ASSERT_TRUE(engine.run(recognizer, count));
  EXPECT_EQ(text(), "tool");
  // The counter is set back to 0 here, so that the next run is measured alone.
  EXPECT_GT(std::exchange(calls, 0), 0);
  ASSERT_TRUE(engine.run(recognizer, count));
  EXPECT_EQ(calls, 0) << "there was nothing to do";
  EXPECT_EQ(text(), "tool");

  // A callback that returns false stops the run. The result is gone then, but the ink is not: the
  // plain run below reads "tool" again.
  EXPECT_FALSE(engine.restart(recognizer) && engine.run(recognizer, [](i32, i32) { return false; }));
  EXPECT_EQ(engine.lastError(), ErrorCancelled);
  EXPECT_EQ(result(), nullptr);
  ASSERT_TRUE(engine.run(recognizer));
  EXPECT_EQ(text(), "tool");
  writer.newLine();
  ASSERT_TRUE(engine.clearInput(recognizer) && write("so") && engine.run(recognizer));
  EXPECT_EQ(text(), "so");
}

TEST_F(RecognizerBTest, AnswersForItsParts) {
  const auto& methods = methodsOf(*recognizer.as<RecognizerB>());
  host::Object ink = engine.create(HostInkInputId), mixed = engine.create(HostMixedInputId);
  EXPECT_TRUE(methods.acceptsHostObject(ctx, recognizer.as<RecognizerB>(), ink.get()));
  EXPECT_FALSE(methods.acceptsHostObject(ctx, recognizer.as<RecognizerB>(), mixed.get()));
  EXPECT_EQ(methods.recognizerClass(ctx, recognizer.as<RecognizerB>()), ctx.classOf(512));

  EXPECT_TRUE(engine.set(recognizer, AltPathProperty, u8(1)));
  EXPECT_EQ(engine.get<u8>(recognizer, AltPathProperty), 1);
  // With two passes asked for, the run stops as not ready instead of reading once. Resetting the
  // property makes the same recognizer usable again.
  EXPECT_TRUE(engine.set(recognizer, TwoPassProperty, u8(1)));
  ASSERT_TRUE(engine.addResource(recognizer, model));
  EXPECT_FALSE(engine.run(recognizer)) << "its classifier cannot read twice";
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  EXPECT_TRUE(engine.reset(recognizer, TwoPassProperty));

  ASSERT_TRUE(write("lot") && engine.run(recognizer));
  host::Object other = makeSmallInkModel(engine, {"t"});
  EXPECT_FALSE(engine.removeResource(recognizer, other));
  EXPECT_EQ(engine.lastError(), ErrorArgumentMismatch);
  EXPECT_TRUE(engine.run(recognizer));
  EXPECT_EQ(text(), "lot") << "a refused change leaves the result";
  EXPECT_FALSE(engine.addResource(recognizer, ink));
  EXPECT_EQ(text(), "lot");
  host::Object grammar = engine.create(TypeId::Grammar);
  EXPECT_FALSE(engine.addResource(recognizer, grammar)) << "it is not compiled";
  EXPECT_EQ(engine.lastError(), ErrorAttachRefused);
}

TEST(RecognizerBPartsTest, ChangesItsMember) {
  TestEngine engine{TavorineHWR,
                    {describe<ResourceA>(KindConcrete, TypeId::ClassifierResource),
                     describe<ResourceB>(KindConcrete, TypeId::ClassifierResource),
                     describe<ReaderA>(KindConcrete, TypeId::CharacterRecognizer),
                     describe<ReaderB>(KindConcrete, TypeId::CharacterRecognizer)}};
  host::Object recognizer = engine.create(TypeId::SimpleRecognizer);
  // Each resource gets an alphabet of one text. The scripted readers read label 0, so the result
  // shows which resource is in use. The second resource is added without removing the first, whose
  // place it takes.
  const auto expectText = [&](u32 resourceId, std::string_view text) {
    host::Object resource = engine.create(resourceId);
    resource.as<ClassifierResource>()->labelSet = {engine.ctx,
                                                   static_cast<HostAlphabet*>(makeAlphabet(engine, {text}).give())};
    ASSERT_TRUE(engine.addResource(recognizer, resource) && engine.run(recognizer));
    EXPECT_EQ(readText(engine, recognizer), text);
  };
  expectText(ResourceA::typeId, "a");
  expectText(ResourceB::typeId, "b");  // read by another class, and by the same decoder
  // ReaderA was let go when the resource changed, and the count of 1 shows that no second decoder
  // lives beside the first.
  EXPECT_EQ(engine.liveObjects(ReaderA::typeId), 0u);
  EXPECT_EQ(engine.liveObjects(PlainDecoder::typeId), 1u);

  // The value does not come back as written: 0xFFFFFFFF is read as 0xFFFFFFF0.
  EXPECT_TRUE(engine.setClassValue(300, BufferCapacityProperty, 0xFFFFFFFF));
  EXPECT_EQ(engine.classValue(300, BufferCapacityProperty), 0xFFFFFFF0);
  EXPECT_FALSE(engine.classValue(302, BufferCapacityProperty)) << "it belongs to the family";
}

TEST_F(RecognizerBTest, SurvivesAnyFailedAllocation) {
  // Each attempt builds a new recognizer and closes it, so that no half-filled one is carried into
  // the next attempt. The chain stops at the first step that fails.
  const auto readInk = [&] {
    recognizer = engine.create(TypeId::SimpleRecognizer);
    writer.newLine();
    const bool hasRead =
        recognizer && engine.addResource(recognizer, model) && write("lo") && engine.run(recognizer) && text() == "lo";
    recognizer.close();
    return hasRead;
  };
  ASSERT_TRUE(readInk()) << "the model keeps what it worked out once";
  forEachFailingAllocation(engine, readInk);
}

/// Whatever the user does, a run reads all that was written, and a result that somebody holds never changes.
TEST_F(RecognizerBTest, KeepsItsPromisesInAnyOrder) {
  constexpr std::string_view letters = "tols";
  // Both models are given the four letters that get written, the second in another order and with
  // an x. A held result thus has to keep its own labels when the model is exchanged.
  host::Object models[] = {std::move(model), makeSmallInkModel(engine, {"s", "l", "x", "o", "t"})};
  host::Object filter = engine.create(LabelFilterResource::typeId);
  for (u32 seed = 0; seed < 30; seed++) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    recognizer = engine.create(TypeId::SimpleRecognizer);
    std::string written;
    writer.newLine();
    bool hasModel = false;
    u32 lastModel = 0;
    struct Held {
      Used<IterableResult> result;
      std::string text, details;
    };
    std::vector<Held> held;
    for (i32 step = 0; step < 60 && !HasFailure(); step++) {
      // Writing and running take three of the twelve cases each, so ink builds up and is read
      // between the rarer changes.
      switch (random() % 12) {
        case 0:
        case 1:
        case 2: {
          const char letter = letters[random() % letters.size()];
          ASSERT_TRUE(write(std::string_view(&letter, 1)));
          written += letter;
          break;
        }
        case 3:
        case 4:
        case 5:
          ASSERT_EQ(engine.run(recognizer), hasModel);
          if (!hasModel || written.empty()) break;
          ASSERT_EQ(text(), written);
          // The details are worked out now by a twin, with the present model and candidate count,
          // because both may change before the held result is asked for them.
          held.push_back({Used(ctx, result()), written, expectedDetails(models[lastModel], written)});
          break;
        case 6:
          // The run may be cancelled at any call. The ink has to survive that, as a later run is
          // compared with the whole of written.
          engine.run(recognizer, [&](i32, i32) { return random() % 2 == 0; });
          break;
        case 7:
          ASSERT_TRUE(engine.clearInput(recognizer, random() % 2 == 0));
          written.clear();
          writer.newLine();
          break;
        case 8:
          lastModel = random() % 2;
          ASSERT_TRUE(engine.addResource(recognizer, models[lastModel]));
          hasModel = true;
          break;
        case 9:
          // Both are tried, as just the one attached can be removed. If neither is attached, both
          // calls refuse and hasModel stays false.
          for (host::Object& each : models) {
            if (engine.removeResource(recognizer, each)) hasModel = false;
          }
          break;
        case 10:
          // Works as a switch: removal fails when the filter is not attached, and then it is
          // added.
          ASSERT_TRUE(engine.removeResource(recognizer, filter) || engine.addResource(recognizer, filter));
          break;
        case 11:
          ASSERT_TRUE(engine.set(recognizer, CandidateCountCProperty, u32(1 + random() % 20)));
          break;
      }
      if (held.empty()) continue;
      const u32 any = random() % u32(held.size());
      ASSERT_EQ(bestTextOf(ctx, held[any].result.get()), held[any].text);
      if (random() % 3 != 0) continue;
      ASSERT_EQ(detailsOf(held[any].result.get()), held[any].details);
      // Asking for the details completes them, so a second look would not test late completion
      // again. The entry is dropped.
      held.erase(held.begin() + any);
    }
    // The results still held are compared after the recognizer is closed, so they may not depend
    // on it.
    recognizer.close();
    for (const Held& old : held) {
      ASSERT_EQ(bestTextOf(ctx, old.result.get()), old.text);
      ASSERT_EQ(detailsOf(old.result.get()), old.details);
    }
  }
}

}  // namespace
}  // namespace tavorine
