/*
 * Walks the words that may stand at one word position. `init` copies the present segment of the
 * source and orders its alternatives; each step puts another word number into that copy and shows
 * it as a row of one, so the base class can treat a word like a text.
 */
#include "results/iterators/word_alternatives.h"

#include "results/iterators/labels_of_word.h"
#include "results/iterators/words_of_text.h"

namespace tavorine {

constinit const ScoredResultIterator622::Methods ScoredResultIterator622::table = [] {
  Methods methods = scoredIteratorMethods<ScoredResultIterator622>();
  // `scoredIteratorMethods` leaves this slot null, and `hasExtra` tells by it whether `extra` may
  // be called.
  methods.extra = slot<&ScoredResultIterator622::extra>;
  return methods;
}();

bool ScoredResultIterator622::init(Context& ctx, Object* source) {
  if (!ResultIterator::init(ctx, source)) return false;
  if (!source) return true;
  if (!ctx.isInstanceOf(source, LabelResultIterator625::typeId)) return ctx.fail(ErrorInvalidArgument, source);
  const auto* words = static_cast<LabelResultIterator625*>(source);
  if (words->isAtEnd(ctx)) return true;
  // A copy, because `showWord` overwrites `chosen` while the candidate in the store must keep its
  // own choice.
  present_ = words->present();
  // Must come before `showWord`, as the order is made from the word that the text uses.
  present_.position->orderWordAlternatives(ctx, *store(), present_.chosen, order_);
  showWord();
  return true;
}

void ScoredResultIterator622::showWord() {
  if (rank_ >= order_.count) return show({});
  // With indices 2, 0, 1 the first step shows word 2, the next word 0.
  present_.chosen = order_.indices[rank_];
  // The row points into this object, so changing `present_` changes what the base class reads.
  show({&present_, 1});
}

bool ScoredResultIterator622::next(Context&) {
  rank_++;
  showWord();
  return true;
}

Owned<LabelResultIterator> ScoredResultIterator622::openChild(Context& ctx) {
  return create<LabelKeyIterator>(ctx, this);
}

bool ScoredResultIterator622::scores(Context& ctx, f32* first, f32* second) {
  if (first) *first = present_.word().score;
  if (second) *second = lowestSecondScore(ctx);
  return true;
}

Object* ScoredResultIterator622::extra(Context& ctx) {
  RecognitionDecoder* decoder = store()->decoder;
  const bool hasResources = decoder && decoder->has(&RecognitionDecoder::Methods::getLexicalDecoderItem);
  Object* resource = hasResources ? decoder->getLexicalDecoderItem(ctx, present_.word().resourceIndex) : nullptr;
  return resource ? resource : ctx.fail(ErrorNotReady, this);
}

}  // namespace tavorine
