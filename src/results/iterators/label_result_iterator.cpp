/*
 * Serves the host's calls that are the same for all iterators over parts. The work goes through
 * the method table that each subclass fills; the table here holds just the object methods.
 */
#include "results/iterators/label_result_iterator.h"

#include "tavorine/api.h"

namespace tavorine {

constinit const LabelResultIterator::Methods LabelResultIterator::table = {
    .base = {.object = objectMethods<LabelResultIterator>()}};
constinit const InterfaceEntry LabelResultIterator::interfaces[] = {
    {HostIteratorInterfaceId, nullptr}, {LabelIteratorApi::interfaceId, nullptr}, {}};
constinit const LabelResultIterator::Statics LabelResultIterator::statics = {
    .copyLabelItems = slot<&LabelResultIterator::copyLabelItems>,
    .chosenAlternativeScore = slot<&LabelResultIterator::chosenAlternativeScore>,
};

i32 LabelResultIterator::writeScore(Context& ctx, f32 score, i32* out) {
  // Written as a negation so that NaN is refused along with negative scores.
  if (!(score >= 0)) return ctx.fail(ErrorInvalidOperation, this);
  constexpr f64 one = 65536;
  // Fixed point with 16 fraction bits: a score of 0.75 becomes 49152.
  if (out) *out = roundTo<i32>(f64(score) * one);
  return sizeof *out;
}

bool LabelResultIterator::copyLabelItems(Context& ctx, CallerItemBuffer* buffer) {
  // A count of zero skips the check, so `items` is not looked at here. The size is multiplied in
  // 64 bits to keep a large count from wrapping.
  if (buffer->count != 0 && !ctx.isWritable(buffer->items, u64(buffer->count) * sizeof(ResultItem))) {
    return ctx.fail(ErrorBadBuffer, buffer->items);
  }
  return copyItems(ctx, buffer) != -1;
}

f32 LabelResultIterator::chosenAlternativeScore(Context& ctx) {
  const i32 rank = chosenRank(ctx);
  if (rank < 0) return ctx.fail(ErrorNotReady, this);
  const Owned<ScoredResultIterator> alternatives = openAlternatives(ctx);
  if (!alternatives) return -1;
  // A fresh iterator stands at rank 0, so rank 2 takes two steps. This relies on `chosenRank` and
  // the opened iterator using the same order.
  for (i32 i = 0; i < rank; i++) alternatives->next(ctx);
  const f32 score = alternatives->secondScore(ctx);
  return score == -1 ? ctx.fail(ErrorNotReady, this) : score;
}

}  // namespace tavorine
