#include "host/runtime/label_relations.h"

#include <algorithm>
#include <set>
#include <string>
#include <unordered_map>

#include "core/unicode/case_variants.h"
#include "host/runtime/memory.h"
#include "host/runtime/text.h"

namespace tavorine::runtime {

namespace {

using CodePoints = std::span<const i32>;

Label labelOf(const TextTable& texts, CodePoints text) {
  const u32 label = texts.find(toUtf8(text));
  return label == TextTable::Unknown ? LabelNone : Label(label);
}

bool isArabic(CodePoints text) {
  return std::ranges::all_of(text, [](i32 codePoint) { return scriptOf(codePoint) == ScriptArabic; });
}

LabelRelations::CaseTriple casesOf(const TextTable& texts, CodePoints text, u32 flags) {
  std::vector<i32> room(text.size() * MaxVariantLength);
  const auto variant = [&](CaseVariant which) {
    return labelOf(texts, caseVariantOf(text, which, flags, room.data()));
  };
  return {variant(CaseVariant::Lower), variant(CaseVariant::Upper), variant(CaseVariant::UpperWithoutAccents)};
}

/// A presentation character stands for the letter that it shows, every other text for itself.
LabelRelations::PositionalForms formsOf(const TextTable& texts, Label label, CodePoints text) {
  constexpr u32 positional = DecompositionIsolated | DecompositionInitial | DecompositionMedial | DecompositionFinal;
  Decomposition shown;
  const bool isPresentation = text.size() == 1 && decompositionOf(text[0], &shown) && (shown.tag & positional) != 0;
  const CodePoints letter = isPresentation ? shown.mapping() : text;

  const auto form = [&](DecompositionTag tag) {
    const i32 character = presentationFormOf(letter, tag);
    return character < 0 ? LabelNone : labelOf(texts, {&character, 1});
  };
  LabelRelations::PositionalForms forms = {labelOf(texts, letter), form(DecompositionInitial),
                                           form(DecompositionMedial), form(DecompositionFinal)};
  if (forms[0] == LabelNone) forms[0] = form(DecompositionIsolated);
  // A letter that is there only as itself has no forms.
  if (forms == LabelRelations::PositionalForms{label, LabelNone, LabelNone, LabelNone}) forms.fill(LabelNone);
  return forms;
}

/// The labels of letters that differ in their accents alone, linked in a ring.
class Rings {
 public:
  explicit Rings(Array<LabelRelations::Relatives>& labels) : labels_(labels) {}

  void add(Label label, CodePoints text) {
    std::vector<i32> room(text.size() * MaxDecomposedLength);
    const auto [ring, isNew] = rings_.try_emplace(toUtf8(composeWithoutAccents(text, room.data())), Ring{label, label});
    if (isNew) return;
    labels_[ring->second.last].nextInRing = label;
    labels_[label].nextInRing = ring->second.first;
    ring->second.last = label;
  }

 private:
  struct Ring {
    Label first, last;
  };
  Array<LabelRelations::Relatives>& labels_;
  std::unordered_map<std::string, Ring> rings_;
};

}  // namespace

bool LabelRelations::relate(Context& ctx, const TextTable& texts) {
  if (!ofLabel.resizeForOverwrite(ctx, texts.count())) return false;
  return orOutOfMemory([&] {
    std::set<CaseTriple> triples;
    std::vector<i32> text;
    Rings rings(ofLabel);
    for (u32 i = 0; i < texts.count(); i++) {
      const Label label = Label(i);
      Relatives& relatives = ofLabel[label];
      std::ranges::fill(relatives.cases, CaseTriple{label, LabelNone, LabelNone});
      relatives.forms.fill(LabelNone);
      relatives.nextInRing = label;
      relatives.isCased = false;
      if (texts[label].empty() || !fromUtf8(texts[label], text)) continue;

      anyArabic |= isArabic(text);
      relatives.forms = formsOf(texts, label, text);
      rings.add(label, text);

      relatives.isCased = isCasedText(text);
      if (!relatives.isCased) continue;
      anyCased = true;
      for (u32 set = 0; set < CaseSets; set++) {
        const CaseTriple triple = relatives.cases[set] = casesOf(texts, text, set);
        if (triple[1] != LabelNone || triple[2] != LabelNone) triples.insert(triple);
      }
    }
    if (!caseTriples.reserve(ctx, triples.size())) return false;
    for (const CaseTriple& triple : triples) caseTriples.appendReserved(triple);
    return true;
  });
}

}  // namespace tavorine::runtime
