/*
 * Keeps a filter's answers for a whole alphabet as bits, so that single labels are looked up
 * without asking it again. The label count is stored last and shows that the bits are valid; after
 * a failure it stays 0.
 */
#include "classifiers/common/allowed_labels.h"

#include "core/labels/text_services.h"
#include "families/lam_alef_splitter.h"

namespace tavorine {

bool AllowedLabels::update(Context& ctx, const HostAlphabet& alphabet) {
  forget();
  if (!filter_) return true;
  const u32 count = alphabet.labelCount(ctx);
  if (!bits_.assign(ctx, (count + 7) / 8, 0) ||
      !filter_->applyMaskMode(ctx, &alphabet, HostFilterSet::Set, bits_.data())) {
    return false;
  }
  if (allowsLigatureParts_) addLigatureParts(ctx, alphabet);
  labelCount_ = count;
  return true;
}

void AllowedLabels::addLigatureParts(Context& ctx, const HostAlphabet& alphabet) {
  for (u32 form = 0; form < LamAlefLabels::FormCount; form++) {
    const Label both = labelOfUtf8(ctx, alphabet, LamAlefLabels::LigatureTexts[form]);
    // Both letters are added only where the filter allows their ligature; bits that are already
    // set are never cleared.
    if (both == LabelNone || !has(both)) continue;
    for (const std::string_view part : {LamAlefLabels::LamText, LamAlefLabels::AlefTexts[form]}) {
      const Label letter = labelOfUtf8(ctx, alphabet, part);
      if (letter != LabelNone) bits_[letter / 8] |= u8(1 << letter % 8);
    }
  }
}

bool AllowedLabels::isLabelAllowed(Context& ctx, const HostAlphabet& alphabet, Label label, Label apostrophe,
                                   Label quote) {
  const u32 count = alphabet.labelCount(ctx);
  if (!filter_) return label < count || label == count + 1 || label == count + 2;
  if (!updateIfForgotten(ctx, alphabet)) return false;
  if (label == count + 1) label = apostrophe;
  if (label == count + 2) label = quote;
  return label < count && has(label);
}

}  // namespace tavorine
