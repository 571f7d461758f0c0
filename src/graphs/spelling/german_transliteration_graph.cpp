/*
 * Beside the stored arc of a German letter, offers one for the first letter of its longer
 * spelling. That arc has the same target, with a note in the state word of what is owed. Expanding
 * a state with such a note yields just the owed letter, made here without asking the inner graph,
 * and leads back to the same id with the note changed. The labels' cases and spellings are worked
 * out while binding, and nothing expands before that has succeeded.
 */
#include "graphs/spelling/german_transliteration_graph.h"

namespace tavorine {

// ---- binding ----

bool GermanTransliterationGraph::describeGermanLetters(Context& ctx, const HostAlphabet& alphabet) {
  struct Spelling {
    Transliteration owes;
    std::string_view letters;  ///< any of them allows the German letter; the first takes its place
  };
  // Runs parallel to GermanLetters: entry i spells letter i, so both must be changed together.
  static constexpr Spelling Spellings[std::size(GermanLetters)] = {{OwesS, "sS"},
                                                                   {OwesE, "aeAE"},
                                                                   {OwesE, "oeOE"},
                                                                   {OwesE, "ueUE"},
                                                                   {OwesEAfterCapital, "AE"},
                                                                   {OwesEAfterCapital, "OE"},
                                                                   {OwesEAfterCapital, "UE"}};
  const auto labelOf = [&](i32 codePoint) { return labelOfCodePoint(ctx, alphabet, codePoint); };
  smallS_ = labelOf('s');
  smallE_ = labelOf('e');
  capitalE_ = labelOf('E');
  for (u32 i = 0; i < std::size(GermanLetters); i++) {
    const auto [owes, letters] = Spellings[i];
    const Label label = labelOf(GermanLetters[i]), first = labelOf(letters[0]);
    // Without the German letter or the first letter of its spelling, the entry stays Ordinary and
    // no second reading is offered.
    if (label == LabelNone || first == LabelNone) continue;
    labels_[label].owes = owes;
    labels_[label].first = first;
    // The mask is widened only if the alphabet has all the letters of the spelling. The entry in
    // labels_ stays as set above either way.
    if (std::ranges::any_of(letters, [&](char letter) { return labelOf(letter) == LabelNone; })) continue;
    for (char letter : letters) {
      if (!widening_.allow(ctx, label, labelOf(letter))) return false;
    }
  }
  return true;
}

bool GermanTransliterationGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  isBound_ = false;
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie)) return false;
  const u32 labelCount = alphabet->labelCount(ctx);
  const auto findCase = [&](Label label, LabelEntry& entry) {
    Label variants[3] = {label};
    if (label < labelCount && !alphabet->labelPairOf(ctx, label, 0, variants)) return false;
    // A label is upper case if the small letter of its pair is another label. Labels beyond the
    // alphabet are compared with themselves and come out as not upper case.
    entry.isUpperCase = variants[0] != label;
    return true;
  };
  slots_.abandonAll();
  // The order is needed: describeGermanLetters writes into both the widening and the finished
  // table.
  isBound_ = widening_.reset(ctx, labelCount) && labels_.build(ctx, labelCount, findCase) &&
             describeGermanLetters(ctx, *alphabet);
  return isBound_;
}

bool GermanTransliterationGraph::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  return forEachInnerLabel(ctx, [&](Label label) {
    // While unbound, the default entry is Ordinary, so just the label itself is reported.
    const LabelEntry entry = isBound_ ? labels_[label] : LabelEntry{};
    if (entry.owes != Ordinary && !visit(ctx, entry.first, user)) return false;
    // For ß nothing is left to report, as its second letter is the same s as its first.
    if (entry.owes > OwesS && !visit(ctx, entry.owes == OwesE ? smallE_ : capitalE_, user)) return false;
    return visit(ctx, label, user) != 0;
  });
}

// ---- arcs ----

/// After a capital the e is a capital too, or small where the umlaut began the word.
i32 GermanTransliterationGraph::expandOwedLetter(Context& ctx, const ExpansionRequest& request, u32 transliteration) {
  // The twins for the end of a word are the even numbers: OwesE is 3, and 4 is the same debt at
  // the last letter.
  const bool endsWord = transliteration % 2 == 0;
  // Only the group bits are kept, which also clears the old note. Accepting, taken away when the
  // first letter was read, is given back for a twin.
  const u32 word = (request.state.stateWord & GroupBits::mask) | (endsWord ? u32(Accepting) : 0);
  ArcWriter out(ctx, request);
  i32 produced = 0;
  const auto offer = [&](Label label, Transliteration next) {
    // A letter that the alphabet lacks is not counted, so request.skip counts just the arcs that
    // can be made.
    if (label == LabelNone || produced++ < request.skip || out.count() >= request.capacity) return;
    // The first letter has already gone to the stored arc's target, so the owed one stays at this
    // state's id.
    GraphArc& arc = out.addAs({.target = request.state.id, .targetWord = word, .tag = u8(request.tag)}, label);
    TransliterationBits::set(arc.targetWord, next);
  };
  if (transliteration < OwesEAfterCapital) {
    offer(transliteration < OwesE ? smallS_ : smallE_, Ordinary);
  } else {
    offer(capitalE_, AfterCapitalE);
    // The note tells the next expansion which case must follow: capitals after AE, none after Ae.
    if (request.state.has(WordInitial)) offer(smallE_, AfterSmallE);
  }
  return out.failed() ? -1 : out.count();
}

i32 GermanTransliterationGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  if (!isBound_) return -1;
  if (request.state.isNone()) return 0;
  const u32 transliteration = TransliterationBits::of(request.state.stateWord);
  // The numbers 1 to 6 owe a letter. 7 and 8 owe nothing and merely restrict the inner graph's
  // arcs below.
  if (transliteration >= OwesS && transliteration < AfterSmallE) return expandOwedLetter(ctx, request, transliteration);

  const auto arcsOf = [&](const GraphArc& arc, auto& out) {
    const LabelEntry& entry = labels_[arc.label];
    // After a small e the upper case labels are dropped, after a capital E all the others. A
    // dropped arc adds nothing, and the expansion goes on with the next one.
    if (transliteration == (entry.isUpperCase ? AfterSmallE : AfterCapitalE)) return;
    out.add(arc);
    if (entry.owes == Ordinary) return;
    GraphArc& first = out.addAs(arc, entry.first);
    // Whether the word ends is read from the stored arc, since the next line clears the flag in
    // the new one. An ä that ends a word gives 3 + 1 = 4, and the e then gets Accepting back.
    TransliterationBits::set(first.targetWord, entry.owes + (arc.state().has(Accepting) ? 1u : 0u));
    first.targetWord &= ~Accepting;
    // The unit is charged with the first letter, on top of the stored cost.
    first.cost = truncateTo<Cost>(f64(f32(arc.cost) + f32(CostUnit)));
  };
  // Two at most: the stored arc and the first letter of the other spelling.
  return slots_.slotFor(request).expand<2>(ctx, *inner(), request, request.state.id, arcsOf);
}

constinit const LinguisticGraph::Methods GermanTransliterationGraph::table = [] {
  auto methods = memberDecoratorMethods<GermanTransliterationGraph>();
  methods.forEachLabel = slot<&GermanTransliterationGraph::forEachLabel>;
  methods.restrictLabels = slot<&GermanTransliterationGraph::restrictLabels>;
  return methods;
}();

}  // namespace tavorine
