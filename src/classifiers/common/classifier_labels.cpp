/*
 * Finds the labels with special rules in an alphabet and works out which labels are worth scoring.
 * `bind` comes first and empties all that depended on the former alphabet. `markUsable` then fills
 * the flags that `isUsable` and `isHidden` read, from the filter, the decoder's mask and the
 * alphabet.
 */
#include "classifiers/common/classifier_labels.h"

#include "core/labels/text_services.h"

namespace tavorine {

void ClassifierLabels::bind(Context& ctx, const HostAlphabet* alphabet, Bars bars) {
  // In the order of `SpecialLabel`.
  constexpr std::string_view texts[] = {"'",          "\"",         "-",          "_", "\u30FC", "\u4E00", "\U000F0002",
                                        "\U000F0003", "\U000F0000", "\U000F0001", ".", "o",      "O",      "0"};
  static_assert(std::size(texts) == u32(SpecialLabel::Count));
  alphabet_ = alphabet;
  count_ = alphabet ? alphabet->labelCount(ctx) : 0;
  bars_ = bars;
  for (u32 i = 0; i < std::size(texts); i++) special_[i] = alphabet ? labelOfUtf8(ctx, *alphabet, texts[i]) : LabelNone;
  allowed_.forget();
  usable_.clear();
  isHidden_.clear();
}

Label ClassifierLabels::classOf(Label label, bool withRoundClass) const {
  const bool isBar = std::ranges::any_of(bars_, [&](SpecialLabel bar) { return (*this)[bar] == label; });
  const bool isRound = withRoundClass && label == (*this)[SpecialLabel::Enclosing];
  const Label shared = isBar ? alphabet_->dashClass : isRound ? alphabet_->roundClass : LabelNone;
  // An alphabet without the shared class leaves the label to stand for itself.
  return shared == LabelNone ? label : shared;
}

bool ClassifierLabels::isAllowed(Context& ctx, Label label) {
  return alphabet_ && allowed_.isLabelAllowed(ctx, *alphabet_, label, (*this)[SpecialLabel::Apostrophe],
                                              (*this)[SpecialLabel::Quote]);
}

bool ClassifierLabels::markUsable(Context& ctx, RecognitionDecoder* decoder) {
  // An alphabet must be bound by now. Hidden flags are worked out once and kept until the next
  // `bind`, while `usable_` starts from zeros on each call.
  if (!allowed_.updateIfForgotten(ctx, *alphabet_) || !isHidden_.reserve(ctx, count_) ||
      !usable_.assign(ctx, count_, 0)) {
    return false;
  }
  while (isHidden_.count() < count_) isHidden_.appendReserved(alphabet_->isHiddenLabel(ctx, Label(isHidden_.count())));

  // The decoder writes its mask straight into `usable_`, and the loop below narrows it in place.
  // Without a mask these bytes are ignored.
  const bool isRestricted =
      decoder && decoder->has(&RecognitionDecoder::Methods::labelMask) && decoder->labelMask(ctx, usable_.data());
  for (u32 label = 0; label < count_; label++) {
    usable_[label] = (!isRestricted || usable_[label]) && allowed_.has(Label(label)) && !isHidden_[label];
  }
  // This must follow the loop, which settles the bars and would overwrite the entry of the shared
  // class.
  setUsable(alphabet_->dashClass, std::ranges::any_of(bars_, [this](SpecialLabel bar) { return isUsable(bar); }));
  return true;
}

}  // namespace tavorine
