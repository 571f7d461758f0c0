/*
 * Walks the word segments of one text, held as a span whose first element is the present one.
 * `init` takes the span from a scored iterator and `next` shortens it from the front; both
 * complete the word position they arrive at, so that the decoder has had its chance to add words
 * before ranks or alternatives are read.
 */
#include "results/iterators/words_of_text.h"

#include "results/iterators/text_alternatives.h"
#include "results/iterators/word_alternatives.h"

namespace tavorine {

constinit const LabelResultIterator625::Methods LabelResultIterator625::table =
    labelIteratorMethods<LabelResultIterator625>();

// Without a source the span stays empty, which counts as success and as being at the end.
bool LabelResultIterator625::init(Context& ctx, Object* source) {
  if (!ResultIterator::init(ctx, source)) return false;
  if (!source) return true;
  if (!ctx.isInstanceOf(source, ScoredResultIterator623::typeId)) return ctx.fail(ErrorInvalidArgument, source);
  text_ = static_cast<ScoredResultIterator623*>(source)->row();
  return completePresent(ctx);
}

bool LabelResultIterator625::completePresent(Context& ctx) {
  return text_.empty() || store()->completeWordPosition(ctx, *present().position);
}

// Must not be called at the end, since `subspan(1)` needs at least one element.
bool LabelResultIterator625::next(Context& ctx) {
  text_ = text_.subspan(1);
  return completePresent(ctx);
}

i32 LabelResultIterator625::chosenRank(Context& ctx) {
  AlternativeOrder order;
  present().position->orderWordAlternatives(ctx, *store(), present().chosen, order);
  return order.chosenRank;
}

Owned<ScoredResultIterator> LabelResultIterator625::openAlternatives(Context& ctx) {
  return create<ScoredResultIterator622>(ctx, this);
}

i32 LabelResultIterator625::copyItems(Context&, CallerItemBuffer* out) {
  if (out) tavorine::copyItems(present().position->items, *out);
  return RecordWritten;
}

i32 LabelResultIterator625::inkRange(Context&, CharacterRecognizer*, KeyRange* out) {
  if (out) *out = present().position->range;
  return RecordWritten;
}

i32 LabelResultIterator625::score(Context& ctx, i32* out) {
  return writeScore(ctx, present().position->score, out);
}

}  // namespace tavorine
