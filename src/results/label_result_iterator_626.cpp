/*
 * Wires an iterator's methods into its table slot by slot, and answers a request for alternatives
 * with a refusal and an empty owner.
 */
#include "results/label_result_iterator_626.h"

namespace tavorine {

constinit const LabelResultIterator626::Methods LabelResultIterator626::table = {
    .base = {.object = objectMethods<LabelResultIterator626>(),
             .isAtEnd = slot<&LabelResultIterator626::isAtEnd>,
             .next = slot<&LabelResultIterator626::next>},
    .chosenRank = slot<&LabelResultIterator626::chosenRank>,
    .openAlternatives = slot<&LabelResultIterator626::openAlternatives>,
    .copyItems = slot<&LabelResultIterator626::copyItems>,
    .inkRange = slot<&LabelResultIterator626::inkRange>,
    .hasScore = slot<&LabelResultIterator626::hasScore>,
    .score = slot<&LabelResultIterator626::score>,
};

// The caller gets an empty owner in every case, so the result must be tested before use.
Owned<ScoredResultIterator> LabelResultIterator626::openAlternatives(Context& ctx) {
  refuse(ctx);
  return {};
}

}  // namespace tavorine
