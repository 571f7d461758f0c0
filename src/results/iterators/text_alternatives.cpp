/*
 * Walks the candidates of the store by index. Each move hands the segments of the present
 * candidate to the base class, whose label, flag and score methods work on that row.
 */
#include "results/iterators/text_alternatives.h"

#include "results/iterators/words_of_text.h"

namespace tavorine {

constinit const ScoredResultIterator623::Methods ScoredResultIterator623::table =
    scoredIteratorMethods<ScoredResultIterator623>();

bool ScoredResultIterator623::init(Context& ctx, Object* source) {
  if (!ResultIterator::init(ctx, source)) return false;
  showCandidate();
  return true;
}

const ItemBoxHelper* ScoredResultIterator623::candidate() const {
  // Null both without a store and past the last candidate; `isAtEnd` relies on it.
  return store() && index_ < store()->candidates.count() ? &store()->candidates[index_] : nullptr;
}

void ScoredResultIterator623::showCandidate() {
  if (const ItemBoxHelper* present = candidate()) {
    show(present->segments);
  } else {
    // Clears the row so that the base class does not go on reading the last candidate.
    show({});
  }
}

bool ScoredResultIterator623::next(Context&) {
  index_++;
  showCandidate();
  return true;
}

Owned<LabelResultIterator> ScoredResultIterator623::openChild(Context& ctx) {
  return create<LabelResultIterator625>(ctx, this);
}

bool ScoredResultIterator623::scores(Context& ctx, f32* first, f32* second) {
  if (first) *first = candidate()->score;
  // A text is rated by its weakest label, while the first score is stored with the candidate.
  if (second) *second = lowestSecondScore(ctx);
  return true;
}

}  // namespace tavorine
