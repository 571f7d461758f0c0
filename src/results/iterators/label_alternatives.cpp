/*
 * Walks the labels that may stand at one position of a word. `init` takes the node from a
 * LabelKeyIterator and has it fill `order_`; `rank_` then steps through that order, and `present`
 * turns the rank into an entry of the node.
 */
#include "results/iterators/label_alternatives.h"

#include "results/iterators/labels_of_word.h"
#include "results/iterators/parts_of_label.h"

namespace tavorine {

constinit const CandidateIterator::Methods CandidateIterator::table = scoredIteratorMethods<CandidateIterator>();

bool CandidateIterator::init(Context& ctx, Object* source) {
  if (!ResultIterator::init(ctx, source)) return false;
  if (!source) return true;
  if (!ctx.isInstanceOf(source, LabelKeyIterator::typeId)) return ctx.fail(ErrorInvalidArgument, source);
  const auto* labels = static_cast<LabelKeyIterator*>(source);
  node_ = labels->present();
  // A source at its end has a null node and no key left, so this test also keeps `chosen()` from
  // reading `keys_[0]`.
  if (node_) node_->orderAlternatives(labels->chosen(), order_);
  return true;
}

bool CandidateIterator::next(Context&) {
  rank_++;
  return true;
}

Owned<LabelResultIterator> CandidateIterator::openChild(Context& ctx) {
  return create<LabelResultIterator626>(ctx);
}

i32 CandidateIterator::labels(Context& ctx, Label* out) {
  const u32 count = labelCountOfEntry(ctx, present());
  // An entry may count for several labels, and its code is then repeated: a count of 3 writes
  // three equal codes.
  if (out) std::fill_n(out, count, codeOfResultItem(ctx, present(), *store()));
  return i32(count * sizeof(Label));
}

bool CandidateIterator::scores(Context&, f32* first, f32* second) {
  if (first) *first = present().score;
  if (second) *second = present().secondScore;
  return true;
}

}  // namespace tavorine
