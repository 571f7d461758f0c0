/*
 * Builds the two masks step by step, each step working on what the one before left: the decoder's
 * answer, the user's filter, positional forms, hidden labels, then classes that stand for several
 * labels. The order is part of the result, since later steps overrule earlier ones.
 */
#include "candidate_models/ink/label_masks.h"

#include <algorithm>

#include "families/recognition_decoder.h"

namespace tavorine {

namespace {

void askDecoder(Context& ctx, RecognitionDecoder* decoder, std::span<u8> allowed) {
  std::ranges::fill(allowed, u8(0));
  // A missing decoder, a missing method and a failed call all end the same way: every label is
  // allowed, whatever was written before.
  if (!decoder || !decoder->has(&RecognitionDecoder::Methods::labelMask) || !decoder->labelMask(ctx, allowed.data())) {
    std::ranges::fill(allowed, u8(1));
  }
}

void applyFilter(std::span<const u8> bits, LabelMasks& masks) {
  for (u32 label = 0; label < masks.wanted.count(); label++) {
    // Labels beyond the filter's end are wanted, so an empty filter lets all through. Label 10 is
    // read from byte 1, bit 2.
    masks.wanted[label] = label / 8 >= bits.size() || (bits[label / 8] >> label % 8 & 1) != 0;
    masks.allowed[label] = masks.allowed[label] && masks.wanted[label];
  }
}

/// Filters and graphs name letters; the networks know their forms.
bool addPositionalForms(Context& ctx, const HostAlphabet& alphabet, LabelMasks& masks) {
  for (u32 label = 0; label < masks.wanted.count(); label++) {
    const auto add = [&](Label form) {
      masks.wanted[form] = 1;
      // Or-ed, so a form that is allowed itself stays so when its letter is not.
      masks.allowed[form] |= masks.allowed[label];
    };
    if (masks.wanted[label] && !forEachPositionalForm(ctx, alphabet, Label(label), add)) return false;
  }
  return true;
}

/// A class without text is needed when one of the labels that it speaks for is.
void deriveClass(std::span<u8> mask, Label networkClass, std::span<const Label> members) {
  if (networkClass == LabelNone) return;
  // Overwrites what decoder and filter said about the class itself; its members alone decide.
  mask[networkClass] = std::ranges::any_of(members, [&](Label label) { return label != LabelNone && mask[label]; });
}

}  // namespace

bool buildLabelMasks(Context& ctx, const HostAlphabet& alphabet, const SpecialLabels& labels, const LabelChoice& choice,
                     bool markLabelsOn, LabelMasks& masks) {
  askDecoder(ctx, choice.decoder, masks.allowed);
  // Done before the filter, which can still take these marks away.
  if (markLabelsOn) {
    masks.admit(labels.barDrawnRight);
    masks.admit(labels.inkSymbol4);
  }
  applyFilter(choice.filterBits, masks);
  if (alphabet.hasLigatures(ctx) && !addPositionalForms(ctx, alphabet, masks)) return false;
  // Comes after the forms, which could otherwise bring a hidden label back, and before the
  // classes, which must not count hidden members.
  for (u32 label = 0; label < labels.labelCount; label++) {
    if (alphabet.isHiddenLabel(ctx, Label(label))) masks.allowed[label] = masks.wanted[label] = 0;
  }
  for (std::span<u8> mask : {masks.allowed.all(), masks.wanted.all()}) {
    deriveClass(mask, labels.dashClass, labels.bars());
    deriveClass(mask, labels.roundClass, {&labels.enclosingSymbol, 1});
  }
  // Admitted last, so that neither the decoder, the filter nor hiding can remove them.
  for (Label label :
       {labels.gapClass, labels.junkClass, labels.gapLineBreak, labels.gapSpace, labels.gapNoBreakSpace}) {
    masks.admit(label);
  }
  return true;
}

}  // namespace tavorine
