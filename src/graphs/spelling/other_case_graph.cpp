/*
 * Gives each letter with case a second arc in its other case, at the cost of a variant. Ids are
 * the inner ids shifted up by ownBits_, and the low bits tell whether a word starts here and
 * whether a variant led here, so the two arcs reach different states. Binding prepares the table
 * of other cases and the widening that expansion and restrictLabels rely on.
 */
#include "graphs/spelling/other_case_graph.h"

namespace tavorine {

/// The small letter and the capital, in all of the alphabet's sets of variants.
template <class Visit>
bool StateCacheGraph657::forEachCase(Context& ctx, const HostAlphabet& alphabet, Label label, Visit visit) {
  // A label found in several sets is visited once for each. False means that either the alphabet
  // or the visitor failed.
  for (u32 set = 0; set < 3; set++) {
    Label variants[3];
    if (!alphabet.labelPairOf(ctx, label, set, variants)) return false;
    for (Label variant : {variants[0], variants[1]}) {
      if (variant != LabelNone && !visit(variant)) return false;
    }
  }
  return true;
}

bool StateCacheGraph657::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  alphabet_ = nullptr;
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie) || !knowsRelations(ctx, *alphabet)) return false;
  const u32 labelCount = alphabet->labelCount(ctx);
  const auto describe = [&](Label label, Label& otherCase) {
    // Reserved labels and letters without case keep this, and get no second arc.
    otherCase = LabelNone;
    if (label >= labelCount || !alphabet->labelTest(ctx, label)) return true;
    Label variants[3];
    if (!alphabet->labelPairOf(ctx, label, 0, variants)) return false;
    // The small letter gets the capital, anything else the small letter. Just the first set counts
    // here, while the widening takes in all three.
    otherCase = variants[variants[0] == label ? 1 : 0];
    return forEachCase(ctx, *alphabet, label, [&](Label variant) { return widening_.allow(ctx, label, variant); });
  };
  if (!widening_.reset(ctx, labelCount) || !otherCase_.build(ctx, labelCount, describe)) return false;
  hyphenLabel_ = labelOfCodePoint(ctx, *alphabet, '-');
  // Set last, so that a binding that failed midway refuses to expand.
  alphabet_ = alphabet;
  slots_.abandonAll();
  return true;
}

bool StateCacheGraph657::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  const u32 labelCount = alphabet_ ? alphabet_->labelCount(ctx) : 0;
  const auto report = [&](Label label) { return visit(ctx, label, user) != 0; };
  return forEachInnerLabel(ctx, [&](Label label) {
    // The count is 0 while unbound, so the null alphabet is never asked.
    const bool hasCase = label < labelCount && alphabet_->labelTest(ctx, label);
    return hasCase ? forEachCase(ctx, *alphabet_, label, report) : report(label);
  });
}

i32 StateCacheGraph657::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  if (!alphabet_) return -1;
  // The start state is compared by its whole id, before any bits are read from it.
  const u32 mode = request.state.id == StartStateId ? StartsWord : request.state.id & ModeMask;
  const auto arcsOf = [&](GraphArc arc, auto& out) {
    // Must come before the flags are put in. Inner target 5 becomes 40, or 41 after a space; the
    // other case of a letter leads to 44. Shifted back, all are 5.
    arc.target <<= ownBits_;
    if (arc.label == LabelSpace || arc.label == LabelNoBreakSpace || arc.label == hyphenLabel_) {
      arc.target |= StartsWord;
    } else if (arc.label >= LabelPrivate8) {
      // These labels pass on the mode of the state being left, so a word that has yet to start
      // still does. Ordinary letters leave it at 0.
      arc.target |= mode;
    }
    out.add(arc);
    // ByVariant is set on the copy alone, and is not inherited later, since ModeMask leaves it
    // out.
    if (const Label other = otherCase_[arc.label]; other != LabelNone) out.addVariant(arc, other).target |= ByVariant;
  };
  return slots_.slotFor(request).expand<2>(ctx, *inner(), request, innerState(request.state).id, arcsOf);
}

constinit const LinguisticGraph::Methods StateCacheGraph657::table = splitStateMethods<StateCacheGraph657>();

}  // namespace tavorine
