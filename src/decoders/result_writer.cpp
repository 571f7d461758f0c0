/*
 * Adds labels, words and texts to a label store step by step. beginResult empties the store and
 * ties it to a decoder; then addToWord chains labels onto word_, and addWord hands the finished
 * word to a text and starts the next. The fetch methods fill item buffers on demand and leave a
 * filled one as it is.
 */
#include "decoders/result_writer.h"

#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"

namespace tavorine {

Separators::Separators(Context& ctx, CharacterRecognizer& recognizer, const LabelOnInk& before, const LabelOnInk& next,
                       MarkerKind kind) {
  const i32 first = recognizer.writeSegmentLabels(ctx, room_, Room, before.position, before.hypothesis, before.label,
                                                  next.position, next.hypothesis, next.label, kind);
  // The labels lie at the end of the room: a first index of 253 leaves three, 256 leaves an empty
  // span. The clamp keeps labels() within the room.
  first_ = u32(std::clamp(first, 0, Room));
}

bool beginResult(Context& ctx, LabelHelper627& store, RecognitionDecoder& decoder, CharacterRecognizer* recognizer) {
  if (!store.resetLabelStore(ctx)) return false;
  store.recognizer = recognizer;
  store.decoder = &decoder;
  return true;
}

// Members are initialised in the order of their declaration, so isolatesForms_ must stay declared
// after isRaw_ and alphabet_, which it reads.
ResultWriter::ResultWriter(Context& ctx, LabelHelper627& store, CharacterRecognizer& recognizer,
                           ClassifierResource& resource, const RecognitionPipeline& pipeline)
    : ctx_(ctx),
      store_(store),
      recognizer_(recognizer),
      alphabet_(*resource.labelSet),
      isRaw_(pipeline.wantsRawResults()),
      digitsByInk_(resource.modelSettingC(ctx)),
      costScale_(resource.getResourceKind(ctx) == ClassifierKind::Segments ? -5.0f : -1.0f),
      isolatesForms_(!isRaw_ && alphabet_.hasLigatures(ctx)) {}

// ---- labels and words ----

PackedLabelKey ResultWriter::addAlternative(PackedLabelKey place, i32 tag, bool& isNew) {
  u8 existed = 0;
  const i32 index = store_.keyTree.addLabelEntry(ctx_, place, tag, &existed);
  isNew = !existed;
  return index < 0 ? PackedLabelKey() : place.withAlternative(index);
}

// The word is a list that starts at its last label. Adding t, a, c for "cat" makes headKey t,
// links t to a and a to c, and leaves firstKey_ at c. hasWord() goes by headKey alone.
PackedLabelKey ResultWriter::addToWord(PackedLabelKey place, i32 tag, bool& isNew) {
  const PackedLabelKey key = addAlternative(place, tag, isNew);
  if (key.isNone()) return key;
  (hasWord() ? entryOf(firstKey_).nextKey : word_.headKey) = key;
  return firstKey_ = key;
}

bool ResultWriter::toPlainLetter(Label& label) {
  if (!isolatesForms_ || label >= alphabet_.labelCount(ctx_)) return true;
  Label forms[4];
  // Only this call fills forms, so they may be read only after it succeeds. LabelNone in front
  // then leaves the label unchanged.
  if (!alphabet_.ligatureParts(ctx_, label, forms)) return false;
  if (forms[0] != LabelNone) label = forms[0];
  return true;
}

bool ResultWriter::addWord(ItemBoxHelper& text, i32 lastKey) {
  if (!text.addWordToCandidate(ctx_, store_, word_, lastKey, digitsByInk_)) return false;
  beginWord();
  return true;
}

bool ResultWriter::addSeparatorWord(ItemBoxHelper& text) {
  word_.score = 1;
  word_.attribute = 0;
  return addWord(text, -1);
}

void ResultWriter::beginWord() {
  word_.resetWord(ctx_);
}

// ---- texts ----

void ResultWriter::shareProbabilities(std::span<ItemBoxHelper> texts) {
  if (texts.empty()) return;
  const auto share = [](f32 own, f32 other) { return own > 0 ? own / (own + other) : 0; };
  // Kept aside because texts[0] is overwritten before the others are compared with it. Scores of
  // 0.6, 0.3 and 0.2 become 0.67, 0.33 and 0.25, so shares need not add up to 1.
  const f32 best = texts[0].score;
  texts[0].score = texts.size() > 1 ? share(best, texts[1].score) : 1;
  for (ItemBoxHelper& text : texts.subspan(1)) text.score = share(text.score, best);
}

// ---- input ----

bool ResultWriter::fetchTextItems() {
  return store_.candidates.empty() || !store_.items.empty() ||
         fetchItems(ctx_, store_.items, [&](CallerItemBuffer* out) { recognizer_.getFullInputRange(ctx_, out); });
}

bool ResultWriter::fetchWordItems(WordPositionNode& place) {
  return !place.items.empty() || fetchItems(ctx_, place.items, [&](CallerItemBuffer* out) {
    recognizer_.getInputRange(ctx_, place.range.first, place.range.last, 0, out);
  });
}

bool ResultWriter::fetchLabelItems(LabelNode& node) {
  KeyRange range = inkRangeOfKey(ctx_, node.key, &recognizer_);
  if (node.key.isDistance()) std::swap(range.first, range.last);  // the input is asked for as that of a separator
  return !node.items.empty() || fetchItems(ctx_, node.items, [&](CallerItemBuffer* out) {
    recognizer_.getInputRange(ctx_, range.first, range.last, node.key.beforeInk(), out);
  });
}

bool ResultWriter::isDecoded(PackedLabelKey place, i32 positionCount) {
  if (place.isDistance()) return positionCount > 0;
  const i32 position = place.position();
  // The position is checked first because hypothesisCount is asked about it. Hypothesis 2 needs a
  // count of at least three.
  return position >= 0 && position < positionCount && place.hypothesis() < recognizer_.hypothesisCount(ctx_, position);
}

}  // namespace tavorine
