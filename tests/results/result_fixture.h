// A result written by hand: one segment for each letter, words parted by spaces.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "results/iterators/label_alternatives.h"
#include "results/iterators/labels_of_word.h"
#include "results/iterators/parts_of_label.h"
#include "results/iterators/text_alternatives.h"
#include "results/iterators/word_alternatives.h"
#include "results/iterators/words_of_text.h"
#include "support/scripted_decoder.h"
#include "support/scripted_recognizer.h"
#include "support/test_engine.h"

namespace tavorine {

class ResultFixture : public testing::Test {
 protected:
  // Twenty positions with two entries each, so up to 20 letters have a position of their own;
  // breaks take none.
  ResultFixture() { recognizer.positions.assign(20, {{.labels = {{0}}}, {.labels = {{1}}}}); }

  /// Labels by the first byte of their text; '_' is the label without text, '|' a break between words.
  Label labelOf(char letter) const { return Label(Letters.find(letter)); }

  /// Adds a word as decoders do, from its last letter to its first. `end` is the position of the last one.
  bool spell(LabelHelper627& store, LabelHelper630& word, std::string_view letters, i32 end, i32 tag = 0) {
    // Key of the letter after the current one; none for the word's last letter, which is spelled
    // first.
    PackedLabelKey previous;
    for (size_t i = letters.size(); i-- > 0; end--) {
      const bool isBreak = letters[i] == ' ' || letters[i] == '|';
      // A break lies between two letters, so its key counts in half steps: after a letter at
      // position 1 it is 2 * (1 + 1) = 4. Letters use their position as it is.
      const auto place = isBreak ? PackedLabelKey::ofDistance(2 * (end + 1), -1) : PackedLabelKey::ofHypothesis(end, 0);
      // The same letter at the same place with the same tag finds the entry that is there already,
      // so callers that want separate entries pass different tags.
      const i32 index = word.addWordKey(ctx, store, place, tag + letters[i]);
      if (index < 0) return false;
      const Label labels[] = {letters[i] == ' ' ? LabelSpace : isBreak ? LabelWordBreak : labelOf(letters[i])};
      const auto key = place.withAlternative(index);
      EXPECT_TRUE(store.keyTree.setLabelEntryLabel(ctx, key, labels));
      LabelEntry& entry = *store.keyTree.labelEntryOfKey(ctx, key);
      entry.secondScore = isBreak ? 1 : 0.5f;
      // The link runs against the reading order: the entry of a later letter names the one before
      // it.
      if (!previous.isNone()) store.keyTree.labelEntryOfKey(ctx, previous)->nextKey = key;
      previous = key;
    }
    return true;
  }

  bool addText(LabelHelper627& store, std::string_view text, f32 score, bool byInk = false) {
    ItemBoxHelper* candidate = store.addCandidate(ctx);
    if (!candidate) return false;
    candidate->score = score;
    // Only letters take positions, so "ab c" starts with end = 2: c goes to 2, the break is keyed
    // after 1, then b goes to 1 and a to 0.
    i32 end = i32(std::ranges::count_if(text, [](char c) { return c != ' ' && c != '|'; })) - 1;
    while (!text.empty()) {
      const size_t space = text.find_last_of(" |");
      // A separator at the end is added as a word of its own. Without any separator, npos cannot
      // equal size() - 1, as the text is not empty here.
      const bool isBreak = space == text.size() - 1;
      const size_t start = isBreak ? space : space == text.npos ? 0 : space + 1;
      LabelHelper630 word;
      word.score = score;
      if (!spell(store, word, text.substr(start), end) || !candidate->addWordToCandidate(ctx, store, word, -1, byInk)) {
        return false;
      }
      if (!isBreak) end -= i32(text.size() - start);
      text = text.substr(0, start);
    }
    return true;
  }

  Owned<IterableResult> makeResult(std::initializer_list<std::string_view> texts) {
    Owned<IterableResult> result = create<IterableResult>(ctx, recognizer.resource);
    if (!result) return {};
    ctx.uses->acquireUse(ctx, result.get());  // as the pipeline does; the end of the Owned takes it back
    // The store is given the addresses of the fixture's own members, so the result must be gone
    // before the fixture is.
    result->store->recognizer = &recognizer;
    result->store->decoder = &decoder;
    // Scores halve from text to text (0.75, 0.375, 0.1875), so the first text given has the best
    // one.
    f32 score = 0.75f;
    for (std::string_view text : texts) {
      if (!addText(*result->store, text, score)) return {};
      score /= 2;
    }
    return result;
  }

  /// Empty: failed.
  std::optional<std::string> textOf(ScoredResultIterator& iterator) {
    char room[200];
    CallerTextBuffer buffer{room, sizeof room};
    HostTextEncoding* utf8 = statics<HostTextEncoding>(ctx).defaultTextEncoding(ctx, 1);
    if (!iterator.writeCandidateLabel(ctx, utf8, &buffer)) return std::nullopt;
    return std::string(room, buffer.length);
  }

  /// Everything that can be read from the iterator's place on, as `text(parts)` for each alternative; a part is
  /// `[rank of the alternative in use, number of items: alternatives]`. Sets `failed` when anything is refused.
  std::string readAll(ScoredResultIterator* alternatives) {
    std::string out;
    if (!alternatives) failed = true;
    for (; !failed && !alternatives->isAtEnd(ctx); failed |= !alternatives->next(ctx)) {
      const auto text = textOf(*alternatives);
      const Owned<LabelResultIterator> parts = alternatives->openChild(ctx);
      failed |= !text || !parts;
      // Leaves before `text` or `parts` is dereferenced, as either may be empty.
      if (failed) break;
      out += (out.empty() ? "" : " ") + *text;
      std::string inner;
      for (; !failed && !parts->isAtEnd(ctx); failed |= !parts->next(ctx)) {
        CallerItemBuffer items{};
        failed |= !parts->copyLabelItems(ctx, &items);
        // The temporary iterator lives until the whole expression is done, so the recursive call
        // can use the bare pointer. A null one makes that call set `failed`, which ends the loops
        // at every level.
        inner += "[" + std::to_string(parts->chosenRank(ctx)) + "," + std::to_string(items.count) + ":" +
                 readAll(parts->openAlternatives(ctx).get()) + "]";
      }
      if (!inner.empty()) out += "(" + inner + ")";
    }
    return out;
  }
  std::string readAll(IterableResult& result) { return readAll(result.openResultIterator(ctx).get()); }

  // A letter's index is its label, so this must keep the order of the texts given to `resource`
  // below: 'e' is label 4, the accented letter, and '_' is label 7, the empty text.
  static constexpr std::string_view Letters = "abcde12_X";

  // Declared before the members that are made from it, since members are built in this order and
  // destroyed in reverse.
  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                    describe<ScriptedResource>(KindConcrete, TypeId::ClassifierResource),
                    describe<LabelHelper627>(KindConcrete, 3),
                    describe<IterableResult>(KindConcrete, 4),
                    describe<ResultIterator>(KindAbstract, 8),
                    describe<ScoredResultIterator>(KindAbstract, TypeId::ResultIterator),
                    describe<CandidateIterator>(KindConcrete, TypeId::ScoredResultIterator),
                    describe<ScoredResultIterator622>(KindConcrete, TypeId::ScoredResultIterator),
                    describe<ScoredResultIterator623>(KindConcrete, TypeId::ScoredResultIterator),
                    describe<LabelResultIterator>(KindAbstract, TypeId::ResultIterator),
                    describe<LabelKeyIterator>(KindConcrete, TypeId::LabelResultIterator),
                    describe<LabelResultIterator625>(KindConcrete, TypeId::LabelResultIterator),
                    describe<LabelResultIterator626>(KindConcrete, TypeId::LabelResultIterator)};
  Context& ctx = engine.ctx;
  host::Object resource = makeScriptedResource(engine, {"a", "b", "c", "d", "\xC3\xA9", "1", "2", "", "X"});
  ScriptedRecognizer recognizer{resource};
  ScriptedDecoder decoder;
  // `readAll` never clears it: once set, later calls in the same test return an empty string.
  bool failed = false;
};

}  // namespace tavorine
