/*
 * Reads recognition results through their nested iterators, from texts to words to letters and
 * their alternatives, and compares what they give. The result asks the decoder's two hooks for
 * alternatives when a place is first opened, and detaching it fetches what is still missing so
 * that it can live without recognizer and resource. The tests also cover failing memory, hooks
 * that refuse, and iterators or buffers that do not fit.
 */
#include "results/iterable_result.h"

#include <cmath>

#include "result_fixture.h"

namespace tavorine {
namespace {

class IterableResultTest : public ResultFixture {
 protected:
  /// Another word where there is "cd", another letter where there is 'a', and items everywhere.
  void knowMore() {
    // Both hooks capture the fixture and are called while a result is read or detached, not when
    // they are set here.
    decoder.words = [this](LabelHelper627& store, WordPositionNode& place) {
      const auto askRange = [&](CallerItemBuffer* out) {
        recognizer.getInputRange(ctx, place.range.first, place.range.last, 0, out);
      };
      if (!fetchItems(ctx, place.items, askRange)) return false;
      // Restricts the second spelling to words that end in d, so "ab" and the space keep a single
      // alternative.
      if (place.words[0].wordLastLabel(ctx, store) == labelOf('d')) {
        LabelHelper630 word;
        word.score = 0.5f;
        if (!spell(store, word, "ce", place.range.last >> 1, 100)) return false;
        if (place.addWordAlternative(ctx, store, word, false) < 0) return false;
      }
      // The new word was added behind the others, so the ranking has to come after it.
      place.rankWordAlternatives(ctx, store);
      return true;
    };
    decoder.labels = [this](LabelHelper627& store, LabelNode& node) {
      if (node.entries[0].label != labelOf('a')) return true;
      // The new entry goes behind the existing one and is found by its index. A negative index
      // means that it could not be added, and the hook then reports failure.
      const i32 index = store.keyTree.addLabelEntry(ctx, node.key, 1000);
      if (index < 0) return false;
      const Label label = labelOf('X');
      store.keyTree.setLabelEntryLabel(ctx, node.key.withAlternative(index), {&label, 1});
      node.entries[u32(index)].score = 2;  // it comes first
      return true;
    };
  }
};

TEST_F(IterableResultTest, IsReadAsATreeOfAlternatives) {
  knowMore();
  const Owned<IterableResult> result = makeResult({"ab cd", "ab"});
  // X stands before a because its score of 2 ranks it first, though it was added second. The word
  // spelled "ce" reads as cé, since the letter e has é as its text here.
  EXPECT_EQ(readAll(*result),
            "ab cd([0,1:ab([1,0:X a][0,0:b])][0,0: ([0,0: ])][0,1:cd([0,0:c][0,0:d \xC3\xA9])"
            " c\xC3\xA9([0,0:c][1,0:d \xC3\xA9])])"
            " ab([0,1:ab([1,0:X a][0,0:b])])");
  EXPECT_FALSE(failed);
  EXPECT_EQ(result->firstCandidateScore(ctx), 0.5f);
}

TEST_F(IterableResultTest, OutlivesEverythingItWasReadFrom) {
  knowMore();
  // A letter without text, one of two bytes, and a break that has no text of its own.
  const auto texts = {std::string_view("a_e cd|ab"), std::string_view("1")};
  // Read from a result of its own, while recognizer, decoder and resource are still there, to
  // compare with after they are gone.
  const std::string expected = readAll(*makeResult(texts));
  ASSERT_NE(expected.find("a\xC3\xA9 cd\nab("), std::string::npos) << expected;

  const Owned<IterableResult> result = makeResult(texts);
  // Opened before the detaching, to show that an iterator already in use goes on working as well.
  const Owned<ScoredResultIterator> opened = result->openResultIterator(ctx);
  result->detachResult(ctx);
  EXPECT_TRUE(result->detached);
  resource.close();
  // Shows that neither the result nor the open iterator still holds the resource.
  EXPECT_EQ(engine.liveObjects(ScriptedResource::typeId), 0u);
  EXPECT_EQ(result->uses, 2u) << "ours, and the iterator that is still open";
  recognizer.positions.clear();  // would throw when it is asked
  // With the hooks gone, the alternatives below can come only from what the detaching has stored.
  decoder.words = nullptr;
  decoder.labels = nullptr;
  EXPECT_EQ(readAll(*result), expected);
  EXPECT_EQ(readAll(opened.get()), expected);
  EXPECT_FALSE(failed);
  // Detaching again must do no harm, even with nothing left to ask.
  result->detachResult(ctx);
  EXPECT_EQ(readAll(*result), expected);
}

TEST_F(IterableResultTest, NeverGivesWrongTextWithoutMemory) {
  knowMore();
  const std::string expected = readAll(*makeResult({"ae cd"}));
  for (const bool detach : {false, true}) {
    forEachFailingAllocation(engine, [&] {
      // Reset for each attempt, because an earlier one that ran out of memory may have set it.
      failed = false;
      const Owned<IterableResult> result = makeResult({"ae cd"});
      if (!result) return false;
      if (detach) result->detachResult(ctx);
      const Owned<ScoredResultIterator> best = result->openResultIterator(ctx);
      const auto text = best ? textOf(*best) : std::nullopt;
      // A missing text is allowed when memory runs out, a wrong one is not: value_or lets the
      // first pass and still compares any text that was given.
      EXPECT_EQ(text.value_or("a\xC3\xA9 cd"), "a\xC3\xA9 cd");
      return text && readAll(*result) == expected && !failed;
    });
  }
}

TEST_F(IterableResultTest, AsksOnceForWhatIsMissing) {
  i32 words = 0, labels = 0;
  // Each hook refuses its first call and would agree to later ones, so the counters tell whether
  // the result asks again.
  decoder.words = [&](auto&, auto&) { return ++words > 1; };
  decoder.labels = [&](auto&, auto&) { return ++labels > 1; };
  const Owned<IterableResult> result = makeResult({"a"});
  const Owned<ScoredResultIterator> texts = result->openResultIterator(ctx);
  EXPECT_FALSE(texts->openChild(ctx)) << "refused";
  const Owned<LabelResultIterator> place = texts->openChild(ctx);
  ASSERT_TRUE(place);
  const Owned<ScoredResultIterator> word = place->openAlternatives(ctx);
  EXPECT_FALSE(word->openChild(ctx)) << "refused";
  EXPECT_TRUE(word->openChild(ctx));
  EXPECT_TRUE(word->openChild(ctx));
  // The refused words are not asked for again. The second openChild succeeds with the word that
  // the result already had.
  EXPECT_EQ(words, 1);
  // The first call was refused and the second succeeded. The third openChild finds the label
  // complete and does not ask.
  EXPECT_EQ(labels, 2) << "a label that was refused is asked for again";
}

TEST_F(IterableResultTest, GivesScoresAndFlags) {
  const Owned<IterableResult> result = makeResult({"ab cd"});
  LabelKeyTree& tree = result->store->keyTree;
  // Gives direct access to the first entry at a position, so that scores and flags can be set
  // without a decoder.
  const auto entryAt = [&](i32 position) -> LabelEntry& {
    return tree.findLabelNode(ctx, PackedLabelKey::ofHypothesis(position, 0))->entries[0];
  };
  entryAt(0).secondScore = 0.25f;
  entryAt(1).secondScore = 0;
  entryAt(1).flags = LabelEntry::LeftOut;
  entryAt(3).secondScore = 0.125f;
  entryAt(3).flags = LabelEntry::IsStruckOut;
  const Owned<ScoredResultIterator> text = result->openResultIterator(ctx);
  EXPECT_EQ(text->firstScore(ctx), 0.75f);
  EXPECT_EQ(text->secondScore(ctx), 0.25f);
  // The text joins the flags of its letters, while the word "cd" further down has just its own.
  EXPECT_EQ(text->flags(ctx), LabelEntry::LeftOut | LabelEntry::IsStruckOut);
  EXPECT_FLOAT_EQ(text->flagValue(ctx), 0.2f);
  EXPECT_FALSE(text->hasExtra());

  const Owned<LabelResultIterator> places = text->openChild(ctx);
  // Two steps lead from "ab" over the space to "cd".
  places->next(ctx);
  places->next(ctx);
  const Owned<ScoredResultIterator> word = places->openAlternatives(ctx);
  EXPECT_EQ(word->secondScore(ctx), 0.5f);
  EXPECT_EQ(word->flags(ctx), LabelEntry::IsStruckOut);
  ASSERT_TRUE(word->hasExtra());
  EXPECT_EQ(word->extra(ctx), nullptr) << "this decoder has no resources";
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  const Owned<LabelResultIterator> letters = word->openChild(ctx);
  EXPECT_EQ(letters->chosenAlternativeScore(ctx), 0.5f);

  i32 score = 7;
  EXPECT_FALSE(letters->hasScore(ctx));
  EXPECT_EQ(letters->score(ctx, &score), -1);
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
  // Set in the store while the iterator is open, and seen by it at once.
  tree.findLabelNode(ctx, PackedLabelKey::ofHypothesis(2, 0))->score = 0.5f;
  EXPECT_TRUE(letters->hasScore(ctx));
  EXPECT_EQ(letters->score(ctx, &score), 4);
  // The score comes out as a whole number in units of 1/65536, so 0.5 gives 32768.
  EXPECT_EQ(score, 32768);

  // A text without words
  result->store->addCandidate(ctx);
  const Owned<ScoredResultIterator> texts = result->openResultIterator(ctx);
  texts->next(ctx);
  EXPECT_EQ(textOf(*texts), "");
  EXPECT_EQ(texts->secondScore(ctx), 1);
  // NaN is not equal to itself, so it cannot be compared with EXPECT_EQ.
  EXPECT_TRUE(std::isnan(texts->flagValue(ctx)));
}

TEST_F(IterableResultTest, DoesNotAskAboutPlacesWithoutEntries) {
  const Owned<IterableResult> result = makeResult({});
  LabelKeyTree& tree = result->store->keyTree;
  const PackedLabelKey dropped = PackedLabelKey::ofHypothesis(0, 0), kept = PackedLabelKey::ofHypothesis(1, 0);
  ASSERT_TRUE(tree.addLabelEntry(ctx, dropped, -1) == 0 && tree.addLabelEntry(ctx, kept, -1) == 0);
  // Leaves a node without entries in the tree. Completing the whole store must pass over it and
  // still reach the next one.
  tree.dropLastLabelEntry(ctx, dropped);
  result->store->completeAll(ctx);
  EXPECT_FALSE(tree.findLabelNode(ctx, dropped)->complete);
  EXPECT_TRUE(tree.findLabelNode(ctx, kept)->complete);
}

TEST_F(IterableResultTest, RefusesWhatIsNotThere) {
  const Owned<IterableResult> empty = makeResult({});
  EXPECT_EQ(empty->firstCandidateScore(ctx), -1);
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  // An iterator over nothing may be created and is at its end from the start. An object of the
  // wrong type, as in the next check, is refused.
  const Owned<ScoredResultIterator623> unbound = create<ScoredResultIterator623>(ctx, nullptr);
  EXPECT_TRUE(unbound->isAtEnd(ctx));
  EXPECT_FALSE(create<ScoredResultIterator623>(ctx, resource.get()));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  EXPECT_FALSE(create<LabelKeyIterator>(ctx, unbound.get())) << "not an iterator over words";

  LabelHelper627& store = *empty->store;
  CallerItemBuffer items{};
  EXPECT_EQ(store.copyStoreItems(ctx, nullptr, &items), -1);
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
  ASSERT_TRUE(addText(store, "ab cd", 1));
  EXPECT_EQ(store.copyStoreItems(ctx, unbound.get(), &items), -1);

  KeyRange range;
  EXPECT_EQ(store.storeLabelRange(ctx, nullptr, nullptr, &range), RecordWritten);
  EXPECT_EQ(range.first, 0);
  EXPECT_EQ(range.last, 7);
  const Owned<ScoredResultIterator> text = empty->openResultIterator(ctx);
  const Owned<LabelResultIterator> words = text->openChild(ctx);
  ASSERT_TRUE(words->next(ctx));
  EXPECT_EQ(store.storeLabelRange(ctx, words.get(), nullptr, &range), RecordWritten);
  // A range whose first number is greater than its last is empty.
  EXPECT_GT(range.first, range.last) << "a space";

  ResultItem room[1];
  for (CallerItemBuffer bad : {CallerItemBuffer{nullptr, 1}, CallerItemBuffer{room, 0xFFFFFFFF}}) {
    if (bad.items && sizeof(void*) == 8) continue;  // only a small machine's memory ends before that
    // Cleared first, so that the error checked below cannot be one left from an earlier call.
    engine.clearError();
    EXPECT_FALSE(words->copyLabelItems(ctx, &bad));
    EXPECT_EQ(engine.lastError(), ErrorBadBuffer);
  }
  CallerTextBuffer noText{nullptr, 5};
  engine.clearError();
  EXPECT_FALSE(text->writeCandidateLabel(ctx, nullptr, &noText));
  EXPECT_EQ(engine.lastError(), ErrorBadBuffer);

  const Owned<LabelResultIterator626> none = create<LabelResultIterator626>(ctx);
  EXPECT_TRUE(none->isAtEnd(ctx));
  EXPECT_FALSE(none->next(ctx));
  EXPECT_EQ(engine.lastError(), ErrorIteratorAtEnd);
}

}  // namespace
}  // namespace tavorine
