/*
 * Turns the present alternative into what the host asks for: its text, a single score or an
 * iterator over its parts. All of it is built on the `labels`, `scores` and `openChild` slots that
 * the subclass fills, so the caller must stand on an alternative and not at the end.
 */
#include "results/iterators/scored_result_iterator.h"

#include "results/iterators/label_result_iterator.h"
#include "results/store/reserved_label_text.h"
#include "tavorine/api.h"

namespace tavorine {

constinit const ScoredResultIterator::Methods ScoredResultIterator::table = {
    .base = {.object = objectMethods<ScoredResultIterator>()}};
constinit const InterfaceEntry ScoredResultIterator::interfaces[] = {
    {HostIteratorInterfaceId, nullptr}, {ScoredIteratorApi::interfaceId, nullptr}, {}};
constinit const ScoredResultIterator::Statics ScoredResultIterator::statics = {
    .writeCandidateLabel = slot<&ScoredResultIterator::writeCandidateLabel>,
    .firstScore = slot<&ScoredResultIterator::firstScore>,
    .secondScore = slot<&ScoredResultIterator::secondScore>,
};

Owned<LabelResultIterator> ScoredResultIterator::openChild(Context& ctx) {
  return {ctx, methods().openChild(ctx, this)};
}

bool ScoredResultIterator::writeCandidateLabel(Context& ctx, HostTextEncoding* encoding, CallerTextBuffer* buffer) {
  const HostAlphabet* alphabet = this->alphabet();
  if (!alphabet) return ctx.fail(ErrorNotReady, this);

  Array<Label> present;
  // Two passes: a null `out` asks for the size in bytes, which is divided into a label count, and
  // the second call fills the array. A negative size means failure and must be caught before the
  // cast to unsigned.
  const i32 bytes = labels(ctx, nullptr);
  if (bytes < 0 || !present.resize(ctx, u32(bytes) / sizeof(Label))) return false;
  if (!present.empty() && labels(ctx, present.data()) < 0) return false;
  OwnedText text(ctx);
  for (Label label : present) {
    // A missing label in a store that has lost texts ends the call before the caller's buffer is
    // touched.
    if (label == LabelNone && store()->textLost) return false;
    if (!appendLabelText(ctx, *alphabet, label, text)) return false;
  }
  return writeCallerText(ctx, text, encoding, *buffer);
}

f32 ScoredResultIterator::firstScore(Context& ctx) {
  f32 score;
  // The null pointer marks the score that is not wanted. `score` is read only when the call
  // succeeded.
  return scores(ctx, &score, nullptr) ? score : -1;
}

f32 ScoredResultIterator::secondScore(Context& ctx) {
  f32 score;
  return scores(ctx, nullptr, &score) ? score : -1;
}

}  // namespace tavorine
