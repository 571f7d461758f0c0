// What the lexical search knows about the recognizer's labels: which have rules of their own, in which classes each is
// read, and which count as one when texts are compared.
#pragma once

#include "decoders/lexical/hypothesis.h"
#include "families/class_model.h"
#include "graphs/label_path_trie.h"

namespace tavorine {

struct HostAlphabet;
class RecognitionPipeline;

class SearchLabels {
 public:
  /// At the start of a search. False: no memory.
  bool learn(Context&, const HostAlphabet&, const RecognitionPipeline&);

  // Each is LabelNone when the alphabet lacks it.
  Label apostrophe = LabelNone, quote = LabelNone, hyphen = LabelNone, softHyphen = LabelNone;
  Label enclosingSymbol = LabelNone, joiner = LabelNone, shadda = LabelNone, endOfText = LabelNone;
  Label lineBreakGap = LabelNone, spaceGap = LabelNone, noBreakSpaceGap = LabelNone;
  Label writtenGap = LabelNone;  ///< stands for ink without a label in raw results; without it there is no such ink

  // The three labels after the alphabet's own.
  u32 labelCount = 0;
  Label gap() const { return Label(labelCount); }
  Label loneApostrophe() const { return Label(labelCount + 1); }
  Label loneQuote() const { return Label(labelCount + 2); }
  u32 withVirtualLabels() const { return labelCount + 3; }

  bool isLoneQuote(Label label) const { return label == loneApostrophe() || label == loneQuote(); }
  Label withoutLoneQuotes(Label label) const {
    return label == loneApostrophe() ? apostrophe : label == loneQuote() ? quote : label;
  }
  /// A gap between words for which the alphabet has a label.
  bool isInkGap(Label label) const {
    return label != LabelNone && (label == lineBreakGap || label == spaceGap || label == noBreakSpaceGap);
  }
  bool needsLetterBefore(Label label) const { return label == enclosingSymbol || label == shadda; }
  /// French sets these marks off from the word before.
  bool isHighPunctuation(Label label) const {
    return std::ranges::find(highPunctuation_, label) != std::end(highPunctuation_);
  }
  /// Whether ink without a label may follow it.
  bool takesGap(Label label) const { return label < takesGap_.count() && takesGap_[label]; }

  // ---- classes: slots of the class model, -1 for none. Without a model there is one. ----

  /// For each run and each result. Where quotes may stand alone, the ones that end a word have a class of their own.
  void useClasses(const ClassModel*, bool quotesStandAlone);

  enum Reading : u32 { Primary, Secondary, Neutral };
  i8 slotOf(Label label, Reading reading = Primary) const {
    if (!classes_ || label >= classes_->labelSlots[reading].count()) return reading == Secondary ? -1 : 0;
    return classes_->labelSlots[reading][label];
  }
  /// The one or two classes in which a label is tried.
  std::array<i8, 2> readingsOf(Label label, bool endsWord) const {
    const i8 lone = !endsWord ? i8(-1) : label == apostrophe ? loneSlots_[0] : label == quote ? loneSlots_[1] : i8(-1);
    return {slotOf(label), lone >= 0 ? lone : slotOf(label, Secondary)};
  }
  /// Nothing follows a label of such a class in its word.
  bool isLoneSlot(i8 slot) const { return slot == loneSlots_[0] || slot == loneSlots_[1]; }
  /// What a label is written as when it was read in this class.
  Label inSlot(Label label, i8 slot) const {
    if (label == apostrophe && slot == loneSlots_[0]) return loneApostrophe();
    return label == quote && slot == loneSlots_[1] ? loneQuote() : label;
  }
  LabelClass classOf(i8 slot) const {
    if (slot < 0) return {-1, 0};
    if (!classes_ || u32(slot) >= classes_->slotShape.count()) return {0, 0};
    return {i8(classes_->slotShape[u32(slot)]), classes_->slotGroupValue[u32(slot)]};
  }

  // ---- texts ----

  /// The same for all labels that differ only in what the settings say is no difference.
  Label folded(Label label) const { return label < folded_.count() ? folded_[label] : label; }
  TextKey extend(TextKey text, const LabelPathNode* path) const {
    if (!path) return text;
    if (path->parent) text = extend(text, path->parent);
    text.append(folded(path->label));
    return text;
  }

 private:
  bool learnFolding(Context&, const HostAlphabet&, const RecognitionPipeline&);

  Label highPunctuation_[4] = {LabelNone, LabelNone, LabelNone, LabelNone};
  Array<bool> takesGap_;  ///< these two are empty where they would say nothing
  Array<Label> folded_;
  const ClassModel* classes_ = nullptr;
  i8 loneSlots_[2] = {-1, -1};  ///< of apostrophe and quote
};

}  // namespace tavorine
