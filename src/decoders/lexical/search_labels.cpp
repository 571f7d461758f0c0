/*
 * Looks up the labels that the search treats specially, and builds the tables by which it compares
 * texts and lets unlabelled ink follow a letter. `learn` comes first, since the virtual labels are
 * counted on from the `labelCount` it sets. `useClasses` then finds the slots of the lone quotes,
 * and can be called again for another model without learning anew.
 */
#include "decoders/lexical/search_labels.h"

#include "decoders/decoding.h"
#include "families/recognition_pipeline.h"
#include "graphs/label_table.h"

namespace tavorine {

namespace {

/// A ring climbs to its largest label and goes on at its smallest.
Label smallestOfRing(Context& ctx, const HostAlphabet& alphabet, Label label) {
  // With a ring 3, 7, 9, label 7 climbs to 9, whose next is 3, and 3 is returned. A label that is
  // its own next returns itself.
  for (;;) {
    const Label next = alphabet.nextInRing(ctx, label);
    if (next <= label) return next;
    if (next == LabelNone) return label;
    label = next;
  }
}

}  // namespace

bool SearchLabels::learn(Context& ctx, const HostAlphabet& alphabet, const RecognitionPipeline& pipeline) {
  const auto find = [&](i32 codePoint) { return labelOfCodePoint(ctx, alphabet, codePoint); };
  labelCount = alphabet.labelCount(ctx);
  apostrophe = find('\'');
  quote = find('"');
  hyphen = find('-');
  // With LabelNone here, `overHyphen` leads no word over a hyphen at a line's end.
  softHyphen = pipeline.option6a ? LabelNone : find(SoftHyphen);
  enclosingSymbol = find(EnclosingSymbol);
  joiner = find(ZeroWidthJoiner);
  shadda = find(Shadda);
  endOfText = find(EndOfText);
  lineBreakGap = find(GapLineBreak);
  spaceGap = find(GapSpace);
  noBreakSpaceGap = find(GapNoBreakSpace);
  writtenGap = alphabet.reservedLabel2;
  std::ranges::transform(std::string_view(":;!?"), highPunctuation_, find);

  // Left empty, the table makes `takesGap` false for every label.
  takesGap_.clear();
  if (writtenGap != LabelNone) {
    if (!learnRelations(ctx, alphabet) || !takesGap_.resize(ctx, labelCount)) return false;
    for (u32 label = 0; label < labelCount; label++)
      takesGap_[label] = alphabet.mayTakeUnlabelledInk(ctx, Label(label));
  }
  return learnFolding(ctx, alphabet, pipeline);
}

bool SearchLabels::learnFolding(Context& ctx, const HostAlphabet& alphabet, const RecognitionPipeline& pipeline) {
  const bool foldsCase = pipeline.pipelineFlag4 != 0, foldsRings = pipeline.pipelineFlag8 != 0;
  folded_.clear();
  if (!foldsCase && !foldsRings) return true;
  if (!learnRelations(ctx, alphabet) || !folded_.resize(ctx, labelCount)) return false;
  for (u32 i = 0; i < labelCount; i++) {
    Label label = Label(i);
    HostAlphabet::CaseTriple cases;
    // Only the first label of a triple is replaced; the others stay as they are.
    if (foldsCase && alphabet.labelPairOf(ctx, label, 0, cases.data()) && cases[0] == label && cases[1] != LabelNone) {
      label = cases[1];
    }
    // Rings come after case, so that both cases of a letter end at the same label.
    folded_[i] = foldsRings ? smallestOfRing(ctx, alphabet, label) : label;
  }
  return true;
}

void SearchLabels::useClasses(const ClassModel* classes, bool quotesStandAlone) {
  // Set before the slots are sought, because `slotOf` and `classOf` read it.
  classes_ = classes;
  // A model that knows nothing of them has them in a class of letters, and those must go on in their words.
  const auto ownSlot = [&](Label label) {
    const i8 slot = slotOf(label);
    // With -1, `readingsOf` falls back to the label's secondary class.
    return quotesStandAlone && classOf(slot).category != u32(LabelCategory::Plain) ? slot : i8(-1);
  };
  loneSlots_[0] = ownSlot(loneApostrophe());
  loneSlots_[1] = ownSlot(loneQuote());
}

}  // namespace tavorine
