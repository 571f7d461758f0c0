// Typed text end to end: checked by the recognizer for texts, and read by a recognizer that hands out its results.
#include "recognizer/text_recognizer.h"
#include "recognizer_fixture.h"

namespace tavorine {
namespace {

class TypedTextTest : public testing::Test {
 protected:
  // Answers 1 when the text can be read, 0 when it cannot and -1 when the check itself fails, as
  // for lack of memory.
  i32 check(std::string_view text) {
    return RecognizerHost::statics.recognizeTypedText(ctx, checker.as<RecognizerHost>(), text.data(), u32(text.size()));
  }
  host::Object filterWithout(u16 unit) {
    host::Object filter = engine.create(LabelFilterResource::typeId);
    // The mask compares all 16 bits, so exactly one code unit is unmarked.
    EXPECT_TRUE(filter.as<LabelFilterResource>()->unmarkMatching(ctx, {.mask = 0xFFFF, .value = unit}));
    return filter;
  }

  TestEngine engine{TavorineHWR};
  Context& ctx = engine.ctx;
  host::Object checker = engine.create(RecognizerHost::typeId);
};

TEST_F(TypedTextTest, IsCheckedWithTheNewestResources) {
  for (std::string_view text : {"hello world", "a\r\nb", "\u0644\u0627"}) EXPECT_EQ(check(text), 1) << text;
  for (std::string_view text : {"", " \n"}) EXPECT_EQ(check(text), 0) << "nothing to read";

  host::Object noH = filterWithout('h'), noW = filterWithout('w');
  ASSERT_TRUE(engine.addResource(checker, noH));
  EXPECT_EQ(check("hello"), 0);
  EXPECT_EQ(check("world"), 1);
  // The newer filter takes the place of the older one; they do not add up. That is why "hello"
  // passes again and removing noH is refused below.
  ASSERT_TRUE(engine.addResource(checker, noW));
  EXPECT_EQ(check("hello"), 1) << "this filter has left";
  EXPECT_EQ(check("world"), 0);
  EXPECT_FALSE(engine.removeResource(checker, noH));
  ASSERT_TRUE(engine.removeResource(checker, noW));
  EXPECT_EQ(check("hello world"), 1);

  host::Object tools = makeSmallInkModel(engine, {"t", "o", "l", "s"}),
               lots = makeSmallInkModel(engine, {"l", "o", "t"});
  ASSERT_TRUE(engine.addResource(checker, tools));
  // The f is not among t, o, l and s. Spaces and line breaks pass without being in the model, as
  // the next text shows.
  EXPECT_EQ(check("lots of"), 0);
  EXPECT_EQ(check("tools tools\ntool"), 1);
  ASSERT_TRUE(engine.addResource(checker, lots));
  // The newer model has no s, which "tools" needs and "tool" does not.
  EXPECT_EQ(check("tools"), 0);
  EXPECT_EQ(check("tool"), 1);
  EXPECT_EQ(checker.as<RecognizerHost>()->count(ctx), 1u);
  ASSERT_TRUE(engine.removeResource(checker, lots));
  EXPECT_EQ(check("hello world"), 1);

  EXPECT_FALSE(engine.addResource(checker, checker)) << "no resource";
}

TEST_F(TypedTextTest, LeavesNothingForTheNextText) {
  host::Object noH = filterWithout('h');
  ASSERT_TRUE(engine.addResource(checker, noH));
  bool failed = true;
  // Fails the first allocation, then the second and so on, until a check needs fewer than n and
  // finishes undisturbed. Then "oh" is answered with 0 because of its h, and the loop ends.
  for (u64 n = 1; failed; n++) {
    const u64 before = engine.allocationCount();
    engine.failAllocation(n);
    const i32 answer = check("oh");
    // Switched off before the next check, which has to find no trace of the failure.
    engine.failAllocation(0);
    failed = engine.allocationCount() - before >= n;
    ASSERT_EQ(answer, failed ? -1 : 0) << "allocation " << n;
    ASSERT_EQ(check("a b"), 1) << "after allocation " << n << " failed";
  }
}

TEST_F(TypedTextTest, KeepsAResultThatIsHeld) {
  host::Object reader = engine.create(TypeId::SimpleRecognizer), other = engine.create(TypeId::SimpleRecognizer);
  host::Object symbols = engine.create(PunctuationResource::typeId);
  ASSERT_TRUE(engine.addResource(reader, symbols) && engine.addResource(other, symbols));
  std::vector<std::pair<Used<IterableResult>, std::string>> held;
  // Adds to the input, runs, and then compares every result held so far, so a run that wrote into
  // an older result shows up at once.
  const auto readOn = [&](host::Object& reader, std::string_view text) {
    EXPECT_TRUE(engine.input(reader).text(text) && engine.run(reader)) << std::hex << engine.lastError();
    const auto* provider = interfaceOf<ResultProvider>(ctx, reader.get());
    held.emplace_back(Used(ctx, provider->result(ctx, reader.get())), readText(engine, reader));
    for (auto& [result, expected] : held) EXPECT_EQ(bestTextOf(ctx, result.get()), expected);
    return held.back().second;
  };
  EXPECT_EQ(readOn(reader, "hello world"), "hello world");
  EXPECT_EQ(readOn(other, "dlrow"), "dlrow") << "with the same resource";
  EXPECT_EQ(readOn(reader, "!\nx"), "hello world!\nx");
  host::Object filter = filterWithout('z');
  // A new resource does not clear the input: the next text is still joined to the earlier ones.
  ASSERT_TRUE(engine.addResource(reader, filter));
  EXPECT_EQ(readOn(reader, "  y"), "hello world!\nx  y");
  ASSERT_TRUE(engine.clearInput(reader));
  EXPECT_EQ(readOn(reader, "\u0915\u094D\u0937 \uAE00"), "\u0915\u094D\u0937 \uAE00");
  EXPECT_EQ(readOn(reader, "z"), "nothing");
  // With both recognizers and the resource they share closed, the results have to live on what
  // they hold themselves.
  reader.close();
  other.close();
  symbols.close();
  for (auto& [result, expected] : held) EXPECT_EQ(bestTextOf(ctx, result.get()), expected);
}

}  // namespace
}  // namespace tavorine
