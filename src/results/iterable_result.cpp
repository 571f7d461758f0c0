/*
 * Gives the host the candidates of a recognition, a score for the best one, and a way to cut the
 * result loose. Labels are read through the owner's alphabet until `detachResult` runs, and
 * through the store's own symbol set from then on; `alphabet` makes that choice.
 */
#include "results/iterable_result.h"

#include "results/iterators/text_alternatives.h"
#include "tavorine/api.h"

namespace tavorine {

constinit const IterableResult::Statics IterableResult::statics = {
    .firstCandidateScore = slot<&IterableResult::firstCandidateScore>,
    .openResultIterator = slot<&IterableResult::openResultIterator>,
    .detachResult = slot<&IterableResult::detachResult>,
};
constinit const InterfaceEntry IterableResult::interfaces[] = {{ResultApi::interfaceId, nullptr}, {}};

bool IterableResult::init(Context& ctx, ClassifierResource* resource) {
  owner = Used(ctx, resource);
  return store.init(ctx);
}

const HostAlphabet* IterableResult::alphabet() const {
  if (detached) return store->symbolSet.get();
  return owner ? owner->labelSet.get() : nullptr;
}

f32 IterableResult::firstCandidateScore(Context& ctx) {
  const Owned<ScoredResultIterator> texts = openResultIterator(ctx);
  if (!texts) return -1;
  // The end must be tested first: with no candidate the row is empty, and an empty row scores 1,
  // not -1.
  const f32 score = texts->isAtEnd(ctx) ? -1 : texts->secondScore(ctx);
  return score == -1 ? ctx.fail(ErrorNotReady, this) : score;
}

Owned<ScoredResultIterator> IterableResult::openResultIterator(Context& ctx) {
  return create<ScoredResultIterator623>(ctx, this);
}

void IterableResult::detachResult(Context& ctx) {
  if (detached) return;
  store->completeAll(ctx);
  // `alphabet()` must be called while `detached` is still 0 and the owner is held; after that it
  // would answer with the store's own symbol set.
  store->detachStoreSymbols(ctx, alphabet());
  store->recognizer = nullptr;
  store->decoder = nullptr;
  detached = 1;
  owner.reset();
}

}  // namespace tavorine
