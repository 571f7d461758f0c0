// Writes into a label store for one request: what is the same whichever decoder found the labels. Words are written
// from their last label back to their first, texts from their last word back to their first.
#pragma once

#include "decoders/decoding.h"
#include "results/store/label_store.h"

namespace tavorine {

/// A label and the hypothesis that it was read on.
struct LabelOnInk {
  i32 position;
  u16 hypothesis;
  Label label;
};

/// The labels that the recognizer has between two hypotheses; of very many the last ones.
class Separators {
 public:
  Separators(Context&, CharacterRecognizer&, const LabelOnInk& before, const LabelOnInk& next, MarkerKind);
  std::span<const Label> labels() const { return std::span(room_).subspan(first_); }

 private:
  static constexpr i32 Room = 256;
  Label room_[Room];
  u32 first_;
};

/// Empties a store for a decoder's result.
bool beginResult(Context&, LabelHelper627&, RecognitionDecoder&, CharacterRecognizer*);

class ResultWriter {
 protected:
  /// `resource` is what `beginQuestions` gave.
  ResultWriter(Context&, LabelHelper627&, CharacterRecognizer&, ClassifierResource& resource,
               const RecognitionPipeline&);

  // ---- labels and words ----

  /// Puts the entry with this tag in front of the present word's labels. No key: no memory.
  PackedLabelKey addToWord(PackedLabelKey place, i32 tag, bool& isNew);
  /// The same for an alternative that is in no word.
  PackedLabelKey addAlternative(PackedLabelKey place, i32 tag, bool& isNew);
  LabelEntry& entryOf(PackedLabelKey key) { return *store_.keyTree.labelEntryOfKey(ctx_, key); }
  /// A label with joining forms becomes its plain letter, unless results are raw. False: no memory.
  bool toPlainLetter(Label&);

  bool hasWord() const { return !word_.headKey.isNone(); }
  /// Puts the present word in front of a text. `lastKey` is where it ends, -1: where its labels do.
  bool addWord(ItemBoxHelper& text, i32 lastKey);
  /// The same for what stands between two words; it costs nothing.
  bool addSeparatorWord(ItemBoxHelper& text);
  void beginWord();

  // ---- texts ----

  static f32 costByLength(i64 cost, i32 positions) { return f32(f64(cost) / (f64(CostUnit) * positions)); }
  /// Turns probabilities into shares: each against the best one, and that against the second.
  static void shareProbabilities(std::span<ItemBoxHelper> texts);

  // ---- the input that a part of the result stands on; each is fetched once ----

  bool fetchTextItems();
  bool fetchWordItems(WordPositionNode&);
  bool fetchLabelItems(LabelNode&);
  /// A result may be older than what the decoder has now.
  bool isDecoded(PackedLabelKey place, i32 positionCount);

  Context& ctx_;
  LabelHelper627& store_;
  CharacterRecognizer& recognizer_;
  const HostAlphabet& alphabet_;
  const bool isRaw_;  ///< labels as they were read, and absolute costs
  const bool digitsByInk_;
  const f32 costScale_;  ///< of a text's cost in the exponent of its probability
  LabelHelper630 word_;  ///< the one that labels are added to

 private:
  const bool isolatesForms_;
  PackedLabelKey firstKey_;  ///< of the label that was added last to the word
};

}  // namespace tavorine
