/*
 * Walks the label positions of a word by dropping keys from the front of a span. After `init` and
 * after each `next`, `findPresent` sets `node_` to the node of the first key left, so the node and
 * `chosen` speak of the same position.
 */
#include "results/iterators/labels_of_word.h"

#include "results/iterators/label_alternatives.h"
#include "results/iterators/word_alternatives.h"

namespace tavorine {

constinit const LabelKeyIterator::Methods LabelKeyIterator::table = labelIteratorMethods<LabelKeyIterator>();

bool LabelKeyIterator::init(Context& ctx, Object* source) {
  if (!ResultIterator::init(ctx, source)) return false;
  if (!source) return true;
  if (!ctx.isInstanceOf(source, ScoredResultIterator622::typeId)) return ctx.fail(ErrorInvalidArgument, source);
  const auto words = static_cast<ScoredResultIterator622*>(source)->row();
  // Only the first word of the row is taken. A source at its end shows an empty row, which leaves
  // `keys_` empty and this iterator at its end too.
  if (!words.empty()) keys_ = words[0].word().keys;
  return findPresent(ctx);
}

bool LabelKeyIterator::findPresent(Context& ctx) {
  node_ = keys_.empty() ? nullptr : store()->keyTree.findLabelNode(ctx, keys_[0]);
  // No node counts as success; a node is completed before anything reads its entries or score.
  return !node_ || store()->completeLabelNode(ctx, *node_);
}

bool LabelKeyIterator::next(Context& ctx) {
  // Needs at least one key left, so callers test `isAtEnd` first.
  keys_ = keys_.subspan(1);
  return findPresent(ctx);
}

i32 LabelKeyIterator::chosenRank(Context&) {
  AlternativeOrder order;
  // The same node and the same chosen number as in `CandidateIterator::init`, so the rank fits the
  // iterator that `openAlternatives` returns.
  node_->orderAlternatives(chosen(), order);
  return order.chosenRank;
}

Owned<ScoredResultIterator> LabelKeyIterator::openAlternatives(Context& ctx) {
  return create<CandidateIterator>(ctx, this);
}

i32 LabelKeyIterator::copyItems(Context&, CallerItemBuffer* out) {
  if (out) tavorine::copyItems(node_->items, *out);
  return RecordWritten;
}

i32 LabelKeyIterator::inkRange(Context& ctx, CharacterRecognizer* recognizer, KeyRange* out) {
  // Without a recognizer only a distance key can be turned into a range.
  if (!recognizer && !node_->key.isDistance()) return ctx.fail(ErrorNotReady, this);
  if (out) *out = inkRangeOfKey(ctx, node_->key, recognizer);
  return RecordWritten;
}

i32 LabelKeyIterator::score(Context& ctx, i32* out) {
  return writeScore(ctx, node_->score, out);
}

}  // namespace tavorine
