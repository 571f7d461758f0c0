// Typed text through the built library: a recognizer reads it back letter by letter, and a text recognizer says whether
// it can be read at all.
#include "library_fixture.h"

namespace tavorine {
namespace {

class TypedTextTest : public LibraryTest {
 protected:
  /// A recognizer for handwriting reads typed text with a punctuation resource.
  host::Object makeRecognizer() {
    host::Object recognizer = engine.create(302), signs = engine.create(502);
    return engine.addResource(recognizer, signs) ? std::move(recognizer) : host::Object();
  }
  bool read(host::Object& recognizer, std::string_view text) {
    return engine.clearInput(recognizer) && engine.input(recognizer).text(text) && engine.run(recognizer);
  }
  /// The best text; "-" when there is none.
  std::string bestText(host::Object& recognizer) {
    const std::vector<host::Candidate> candidates = engine.candidates(recognizer);
    return candidates.empty() ? "-" : candidates.front().text;
  }
  host::Object resultOf(const host::Object& recognizer) {
    return {user, api<ResultProviderApi>().getRecognitionResult(user, recognizer.handle())};
  }

  /// The best of the alternatives and in brackets its parts: words, and letters within them.
  std::string spell(const host::Object& alternatives) {
    const auto& parts = api<LabelIteratorApi>();
    std::string out = textAt(alternatives.handle()), inner;
    const host::Object each(user, api<ScoredIteratorApi>().scoredIteratorOpenChild(user, alternatives.handle()));
    for (; parts.labelIteratorIsAtEnd(user, each.handle()) == 0; parts.labelIteratorNext(user, each.handle())) {
      inner += (inner.empty() ? "" : ",") + spell({user, parts.labelIteratorOpenCandidates(user, each.handle())});
    }
    return inner.empty() ? out : out + "[" + inner + "]";
  }
  std::string spellResult(const host::Object& result) {
    return spell({user, api<ResultApi>().resultOpenIterator(user, result.handle())});
  }

  i32 canRead(const host::Object& recognizer, std::string_view text) {
    return api<TextRecognitionApi>().recognizeText(user, recognizer.handle(), text.data(), u32(text.size()));
  }
};

TEST_F(TypedTextTest, comesBackLetterByLetter) {
  host::Object recognizer = makeRecognizer();
  ASSERT_TRUE(read(recognizer, "hello world")) << std::hex << engine.lastError();
  EXPECT_EQ(spellResult(resultOf(recognizer)), "hello world[hello[h,e,l,l,o], [ ],world[w,o,r,l,d]]");

  const host::Candidate best = engine.candidates(recognizer).at(0);
  EXPECT_EQ(best.text, "hello world");
  EXPECT_NEAR(best.score, 1, 1e-5);
  EXPECT_EQ(best.secondScore, 1);

  const std::string manyBlanks(300, ' '), manyLetters(1000, 'm');
  const struct {
    std::string typed, read;
  } cases[] = {
      {"가각", "가각[가각[가,각]]"},  // Hangul syllables
      {"क्षक", "क्षक[क्षक[क्ष,क]]"},      // a virama joins two letters
      {"لاب", "لاب[لاب[لا,ب]]"},      // and so are lam and alef
      {"a\r\nb", "a\nb[a[a],\n[\n],b[b]]"},
      {" a ", "a[a[a]]"},
      {"a  b", "a  b[a[a],  [  ],b[b]]"},
  };
  for (const auto& each : cases) {
    ASSERT_TRUE(read(recognizer, each.typed)) << each.typed;
    EXPECT_EQ(spellResult(resultOf(recognizer)), each.read);
  }
  ASSERT_TRUE(read(recognizer, "a" + manyBlanks + "b"));
  EXPECT_EQ(bestText(recognizer).front(), 'a');
  EXPECT_EQ(bestText(recognizer).back(), 'b');
  ASSERT_TRUE(read(recognizer, manyLetters));
  EXPECT_EQ(bestText(recognizer), manyLetters);
  ASSERT_TRUE(read(recognizer, ""));
  EXPECT_EQ(bestText(recognizer), "-");
}

TEST_F(TypedTextTest, keepsAResultThatTheUserHolds) {
  host::Object recognizer = makeRecognizer();
  ASSERT_TRUE(read(recognizer, "one"));
  const host::Object held = resultOf(recognizer);
  const std::string before = spellResult(held);
  ASSERT_TRUE(read(recognizer, "two"));
  EXPECT_EQ(spellResult(held), before);
  EXPECT_EQ(bestText(recognizer), "two");
  recognizer.close();
  EXPECT_EQ(spellResult(held), "one[one[o,n,e]]");
}

TEST_F(TypedTextTest, isRefusedByAFilterWithoutOneOfItsLetters) {
  host::Object recognizer = engine.create(306), filter = engine.create(318);
  EXPECT_EQ(canRead(recognizer, "hello world"), 1);

  const auto& filters = api<LabelFilterApi>();
  ASSERT_TRUE(filters.labelFilterClusterOpD(user, filter.handle(), "h x", 3));
  ASSERT_TRUE(engine.addResource(recognizer, filter));
  EXPECT_EQ(canRead(recognizer, "hello world"), 0);
  EXPECT_EQ(canRead(recognizer, "yellow world"), 1) << "the blank was no part of the list";

  ASSERT_TRUE(engine.removeResource(recognizer, filter));
  EXPECT_EQ(canRead(recognizer, "hello world"), 1);
  ASSERT_TRUE(filters.labelFilterOpB(user, filter.handle()) &&
              filters.labelFilterTextOpC(user, filter.handle(), "h", 1) && engine.addResource(recognizer, filter));
  EXPECT_EQ(canRead(recognizer, "hh"), 1);
  EXPECT_EQ(canRead(recognizer, "he"), 0);
}

TEST_F(TypedTextTest, failsCleanlyWithoutMemory) {
  host::Object recognizer = makeRecognizer();
  ASSERT_TRUE(read(recognizer, "a b"));
  ASSERT_EQ(bestText(recognizer), "a b");
  forEachFailingAllocation(engine, [&] { return bestText(recognizer) == "a b"; });
  forEachFailingAllocation(engine, [&] {
    host::Object recognizer = engine.create(306);
    return recognizer && canRead(recognizer, "ab") == 1;
  });
}

}  // namespace
}  // namespace tavorine
