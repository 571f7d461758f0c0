/*
 * Keeps one bit per label for what a filter allows, and builds the bits again when the alphabet's
 * label count no longer matches.
 */
#include "classifiers/allowed_labels.h"

namespace tavorine {

bool AllowedLabels::update(Context& ctx, const HostAlphabet& alphabet) {
  forget();
  if (!filter_) return true;
  const u32 count = alphabet.labelCount(ctx);
  if (!bits_.assign(ctx, (count + 7) / 8, 0) ||
      !filter_->applyMaskMode(ctx, &alphabet, HostFilterSet::Set, bits_.data())) {
    return false;
  }
  labelCount_ = count;
  return true;
}

bool AllowedLabels::isLabelAllowed(Context& ctx, const HostAlphabet& alphabet, Label label, Label apostrophe,
                                   Label quote) {
  const u32 count = alphabet.labelCount(ctx);
  if (!filter_) return label < count || label == count + 1 || label == count + 2;
  if (labelCount_ != count && !update(ctx, alphabet)) return false;
  // The two labels after the alphabet's last become real ones here, before the bits are read: with
  // 100 labels, 101 and 102.
  if (label == count + 1) label = apostrophe;
  if (label == count + 2) label = quote;
  return label < count && has(label);
}

}  // namespace tavorine
