/*
 * Supplies the method table of the always-ended iterator, and an `openAlternatives` that fails
 * with an empty handle.
 */
#include "results/iterators/parts_of_label.h"

namespace tavorine {

constinit const LabelResultIterator626::Methods LabelResultIterator626::table =
    labelIteratorMethods<LabelResultIterator626>();

Owned<ScoredResultIterator> LabelResultIterator626::openAlternatives(Context& ctx) {
  refuse(ctx);
  return {};
}

}  // namespace tavorine
