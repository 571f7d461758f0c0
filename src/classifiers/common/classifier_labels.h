// ClassifierLabels: the labels of a classifier's alphabet that have rules of their own, and which labels are worth
// scoring. A label is allowed when the user's filter has nothing against it, and usable when the decoder can do
// something with it too.
#pragma once

#include <algorithm>

#include "classifiers/common/allowed_labels.h"
#include "families/recognition_decoder.h"

namespace tavorine {

enum class SpecialLabel : u32 {
  Apostrophe,
  Quote,
  Hyphen,
  LowLine,
  LongVowelMark,  ///< of kana
  IdeographOne,
  BarLeft,  ///< a bar that was drawn to the left
  BarRight,
  EnclosureBegin,
  Enclosing,
  FullStop,
  SmallO,
  CapitalO,
  Zero,
  Count
};

/// Networks have one class for all horizontal bars, the alphabet's `dashClass`. These labels share it.
using Bars = std::span<const SpecialLabel>;
inline constexpr SpecialLabel AlphabeticBars[] = {SpecialLabel::Hyphen, SpecialLabel::LowLine, SpecialLabel::BarLeft,
                                                  SpecialLabel::BarRight};
inline constexpr SpecialLabel IdeographicBars[] = {SpecialLabel::Hyphen,        SpecialLabel::LowLine,
                                                   SpecialLabel::LongVowelMark, SpecialLabel::IdeographOne,
                                                   SpecialLabel::BarLeft,       SpecialLabel::BarRight};

class ClassifierLabels {
 public:
  ClassifierLabels() { std::ranges::fill(special_, LabelNone); }

  /// Null: no alphabet, and no labels.
  void bind(Context&, const HostAlphabet*, Bars);
  bool isBoundTo(const HostAlphabet* alphabet) const { return alphabet && alphabet == alphabet_; }
  const HostAlphabet& alphabet() const { return *alphabet_; }
  u32 count() const { return count_; }

  /// `LabelNone` where the alphabet lacks it.
  Label operator[](SpecialLabel which) const { return special_[u32(which)]; }
  Bars bars() const { return bars_; }
  /// What a decoder's label is on ink: the two virtual ones are apostrophe and quotation mark. Else `LabelNone`.
  Label onInk(Label label) const {
    if (label < count_) return label;
    return label == count_ + 1   ? (*this)[SpecialLabel::Apostrophe]
           : label == count_ + 2 ? (*this)[SpecialLabel::Quote]
                                 : LabelNone;
  }
  /// The class of the networks that stands for a label. Only where ink is cut has the enclosing symbol one.
  Label classOf(Label, bool withRoundClass) const;

  // ---- allowed ----

  AllowedLabels& allowed() { return allowed_; }
  bool isAllowed(Context&, Label);

  // ---- usable ----

  /// For a step. Labels without a text are not usable, but for the class of the bars when one of them is.
  bool markUsable(Context&, RecognitionDecoder*);
  /// For classes with rules of their own; nothing happens for `LabelNone`.
  void setUsable(Label label, bool isUsable) {
    if (label < usable_.count()) usable_[label] = isUsable;
  }
  bool isUsable(Label label) const { return label < usable_.count() && usable_[label]; }
  bool isUsable(SpecialLabel which) const { return isUsable((*this)[which]); }
  /// A byte for each label, as networks take it.
  std::span<const u8> usable() const { return usable_; }
  /// It has no text. After `markUsable`.
  bool isHidden(Label label) const { return isHidden_[label]; }

 private:
  const HostAlphabet* alphabet_ = nullptr;
  u32 count_ = 0;
  Label special_[u32(SpecialLabel::Count)];
  Bars bars_;
  AllowedLabels allowed_;
  Array<u8> usable_;
  Array<bool> isHidden_;
};

}  // namespace tavorine
