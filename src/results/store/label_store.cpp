/*
 * Holds the parts of a result together: texts, word positions and the key tree are emptied in one
 * go, and places are filled in by the decoder when first looked at. `completeWordPosition` and
 * `completeLabelNode` guard such requests with the place's `complete` flag, and `completeAll` runs
 * through the words first and then the labels. Questions for items and ink go to a label iterator
 * when one is given, otherwise to the store's items and its first candidate.
 */
#include "results/store/label_store.h"

#include "results/iterators/label_result_iterator.h"

namespace tavorine {

constinit const LabelHelper627::Statics LabelHelper627::statics = {
    .resetLabelStore = slot<&LabelHelper627::resetLabelStore>,
    .addCandidate = slot<&LabelHelper627::addCandidate>,
    .candidateCount = slot<&LabelHelper627::candidateCount>,
    .candidateAt = slot<&LabelHelper627::candidateAt>,
    .copyStoreItems = slot<&LabelHelper627::copyStoreItems>,
    .storeLabelRange = slot<&LabelHelper627::storeLabelRange>,
    .detachStoreSymbols = slot<&LabelHelper627::detachStoreSymbols>,
};

bool LabelHelper627::init(Context& ctx) {
  return resetLabelStore(ctx);
}

bool LabelHelper627::resetLabelStore(Context& ctx) {
  // A new alphabet is made only if there is none or the present one holds labels. It comes before
  // the clearing, so that a failure leaves the old contents untouched.
  if (!symbolSet || symbolSet->labelCount(ctx) != 0) {
    Owned<HostAlphabet> empty = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
    if (!empty) return false;
    symbolSet = std::move(empty);
  }
  candidates.clear();
  wordPositions.clearWordPositions(ctx);
  keyTree.clearLabelKeyTree(ctx);
  score = -1;
  items.release();
  textLost = 0;
  return true;
}

ItemBoxHelper* LabelHelper627::addCandidate(Context& ctx) {
  return candidates.append(ctx, ItemBoxHelper()) ? &candidates.last() : nullptr;
}

ItemBoxHelper* LabelHelper627::candidateAt(Context&, i32 index) {
  return index >= 0 && u32(index) < candidates.count() ? &candidates[u32(index)] : nullptr;
}

i32 LabelHelper627::copyStoreItems(Context& ctx, ResultIterator* iterator, CallerItemBuffer* out) {
  if (iterator) {
    if (!ctx.isInstanceOf(iterator, LabelResultIterator::typeId)) return ctx.fail(ErrorInvalidOperation, iterator);
    return static_cast<LabelResultIterator*>(iterator)->copyItems(ctx, out);
  }
  if (candidates.empty()) return ctx.fail(ErrorInvalidOperation, this);
  if (out) copyItems(items, *out);
  return RecordWritten;
}

i32 LabelHelper627::storeLabelRange(Context& ctx, ResultIterator* iterator, CharacterRecognizer* source,
                                    KeyRange* out) {
  if (iterator) {
    if (!ctx.isInstanceOf(iterator, LabelResultIterator::typeId)) return ctx.fail(ErrorInvalidOperation, iterator);
    return static_cast<LabelResultIterator*>(iterator)->inkRange(ctx, source, out);
  }
  if (candidates.empty() || candidates[0].segments.empty()) return ctx.fail(ErrorInvalidOperation, this);
  const auto& text = candidates[0].segments;
  // Reaches from the start of the first segment to the end of the last; a text of one segment
  // gives just that segment's range.
  if (out) *out = {text[0].position->range.first, text.last().position->range.last};
  return RecordWritten;
}

bool LabelHelper627::detachStoreSymbols(Context& ctx, const HostAlphabet* source) {
  // Written on every call, so a later success clears an earlier loss.
  textLost = !keyTree.copyTreeSymbols(ctx, *symbolSet, source);
  return !textLost;
}

bool LabelHelper627::completeWordPosition(Context& ctx, WordPositionNode& position) {
  if (position.complete) return true;
  const bool asksDecoder = decoder && decoder->has(&RecognitionDecoder::Methods::expandResultItem);
  const bool completed = !asksDecoder || decoder->expandResultItem(ctx, this, &position);
  position.complete = 1;  // a second attempt would add the same words again
  return completed;
}

bool LabelHelper627::completeLabelNode(Context& ctx, LabelNode& node) {
  if (node.complete) return true;
  const bool asksDecoder = decoder && decoder->has(&RecognitionDecoder::Methods::fillItemCandidates);
  // Unlike with words, a failure leaves `complete` unset, and the next look asks the decoder
  // again.
  if (asksDecoder && !decoder->fillItemCandidates(ctx, this, &node)) return false;
  node.complete = 1;
  return true;
}

void LabelHelper627::completeAll(Context& ctx) {
  // Completing a word adds words and labels, so nothing is counted beforehand.
  for (u32 i = 0; i < wordPositions.all().size(); i++) completeWordPosition(ctx, *wordPositions.all()[i]);
  // Comes after the words, whose completion may still add nodes. Results are dropped, so a place
  // that fails does not stop the others.
  for (u32 i = 0; i < keyTree.all().size(); i++) {
    LabelNode& node = *keyTree.all()[i];
    if (!node.entries.empty()) completeLabelNode(ctx, node);  // no word leads to one whose entries were taken back
  }
}

}  // namespace tavorine
