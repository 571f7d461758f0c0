/*
 * Keeps the rival words of one place, makes their scores comparable, and lists them for display. A
 * word comes in as a chain and is stored with its keys also laid out in an array. Ranking then
 * rewrites the scores of one pass in place and marks repeated words as taken out, and ordering
 * reads those scores and skips the marked words. No word is removed from the array, so the indices
 * that candidates hold stay good.
 */
#include "results/store/word_position.h"

#include "results/store/ink_order.h"
#include "results/store/label_store.h"

namespace tavorine {

// The slots pass `byInk` as u8 where the method takes a bool. The initializers keep the order of
// the declaration.
constinit const LabelHelper629::Statics LabelHelper629::statics = {
    .addWordAlternative = slot<&LabelHelper629::addWordAlternative>,
    .rankWordAlternatives = slot<&LabelHelper629::rankWordAlternatives>,
    .orderWordAlternatives = slot<&LabelHelper629::orderWordAlternatives>,
};

namespace {

// Kept in the score itself, so no real score may have this value.
constexpr f32 TakenOut = -1;

bool isFromSecondPass(Context& ctx, const LabelHelper630& word, const LabelHelper627& store) {
  const LabelEntry* head = store.keyTree.labelEntryOfKey(ctx, word.headKey);
  // Either mark is enough: the word's own flag or that of its head entry. A word without a head
  // entry is judged by its own flag alone.
  return ((word.flags | (head ? head->flags : 0)) & LabelEntry::SecondPass) != 0;
}

}  // namespace

// Copies the fields one by one and rebuilds the keys from the chain, so whatever stood in the
// given word's `keys` is ignored. The copy joins `words` only as the last step, and a failure
// before that leaves the position unchanged.
i32 LabelHelper629::addWordAlternative(Context& ctx, LabelHelper627& store, const LabelHelper630& word, bool byInk) {
  LabelHelper630 copy;
  copy.headKey = word.headKey;
  copy.score = word.score;
  copy.attribute = word.attribute;
  copy.resourceIndex = word.resourceIndex;
  copy.flags = word.flags;
  if (!copy.keys.resizeForOverwrite(ctx, u32(word.chainLength(ctx, store)))) return -1;
  PackedLabelKey key = word.headKey;
  // The chain gives the last label first, so the array is filled from its end: for three keys, the
  // indices 2, 1, 0. An empty word skips the loop.
  for (u32 i = copy.keys.count(); i-- > 0;) {
    copy.keys[i] = key;
    // Needs no test for null, because `chainLength` counted just the keys that had an entry. The
    // key read after the last of them is not looked up.
    key = store.keyTree.labelEntryOfKey(ctx, key)->nextKey;
  }
  // Only the array is put in another order; the chain from `headKey` stays as it was, and
  // `sameWord` and the label counts still follow that.
  if (byInk && !orderKeysByInk(ctx, store, copy.keys)) return -1;
  return words.append(ctx, std::move(copy)) ? i32(words.count()) - 1 : -1;
}

// Works only on the words of the pass that the tree is now in; words of the other pass keep their
// scores.
void LabelHelper629::rankWordAlternatives(Context& ctx, LabelHelper627& store) {
  const bool secondPass = store.keyTree.markNew != 0;
  const auto takesPart = [&](i32 i) {
    return words[u32(i)].score != TakenOut && isFromSecondPass(ctx, words[u32(i)], store) == secondPass;
  };
  AlternativeOrder order;
  order.fill(
      words.count(), -1, [&](i32 i) { return takesPart(i) ? words[u32(i)].score : AlternativeOrder::NotShown; },
      [&](i32 a, i32 b) { return words[u32(a)].sameWord(ctx, words[u32(b)], store); });
  if (order.count == 0) return;
  for (i32 i = 0; i < i32(words.count()); i++) {
    // A word that takes part but was not given a place in the order is taken out. This has to come
    // before the scores are turned into shares, while they still say who takes part.
    if (takesPart(i) && !order.contains(i)) words[u32(i)].score = TakenOut;
  }

  // Gives a reference, so writing through it changes the word itself.
  const auto scoreAt = [&](i32 rank) -> f32& { return words[u32(order.indices[rank])].score; };
  const f32 best = scoreAt(0);
  // The best raw score is mapped below 1 before it is overwritten: 0.5 gives 0.45, 2 gives 0.95,
  // and both branches meet at 0.9 for a score of 1. The position's score can only fall here.
  score = std::min(score, best < 1 ? best * 0.9f : 1 - 0.1f / best);
  // A word without a rival gets the full share, and there is no second score to read below.
  if (order.count == 1) {
    scoreAt(0) = 1;
    return;
  }
  // Only the first two make up the total, and it is taken before the loop overwrites them. Scores
  // 3, 1 and 1 become 0.75, 0.25 and 0.25, so the shares of more than two words may exceed 1
  // together.
  const f32 total = best + scoreAt(1);
  for (i32 rank = 0; rank < order.count; rank++) {
    f32& share = scoreAt(rank);
    // A score of zero or less becomes 0. That avoids a division when the total is zero, and keeps
    // a negative score from ending up as the mark of a word taken out.
    share = share > 0 ? share / total : 0;
  }
}

// Changes no word; the result is a list of indices into `words`.
i32 LabelHelper629::orderWordAlternatives(Context& ctx, const LabelHelper627& store, i32 chosen,
                                          AlternativeOrder& order) const {
  constexpr f32 firstPassBonus = 10;
  const auto scoreOf = [&](i32 i) {
    const LabelHelper630& word = words[u32(i)];
    if (word.score == TakenOut) return AlternativeOrder::NotShown;
    // The bonus works because it is far larger than a share: a first-pass word with 0.1 counts as
    // 10.1 and goes before a second-pass word with 0.9. It would fail for second-pass scores that
    // are larger by 10 or more. The stored score is not touched.
    return isFromSecondPass(ctx, word, store) ? word.score : word.score + firstPassBonus;
  };
  order.fill(words.count(), chosen, scoreOf,
             [&](i32 a, i32 b) { return words[u32(a)].sameWord(ctx, words[u32(b)], store); });
  return order.count;
}

}  // namespace tavorine
