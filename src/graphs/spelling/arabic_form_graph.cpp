/*
 * Replaces each arc of the inner graph by arcs for those positional forms of its letter that fit
 * what was read before. Binding sorts the labels into kinds once. Expansion looks up the kind of
 * an arc's label, and addForms picks the matching columns of the Joinings table. The row travels
 * in the state word of the arcs made, so state ids reach the inner graph unchanged. Until a
 * binding has succeeded, expansions answer -1.
 */
#include "graphs/spelling/arabic_form_graph.h"

#include "core/remove_prefix.h"

namespace tavorine {

namespace {

// Indexes the four forms that ligatureParts fills in, so the order is fixed.
enum Form : u32 { Isolated, Initial, Medial, Final };

/// How a label is read.
enum Column : u32 {
  // The order is that of the columns of Joinings. This column leads each row to itself, so a
  // transparent label leaves the joining as it was.
  AsTransparent,
  AsNotJoining,
  DualIsolated,
  DualInitial,
  DualMedial,
  DualFinal,
  RightIsolated,
  RightFinal,
  AsHamza,
  AsShadda,
  ColumnCount
};

/// The joining state after a label; -1: it cannot be read so. A row is named for what was read last.
// clang-format off
constexpr i8 Joinings[][ColumnCount] = {
    {0,  0,  2,  1, -1, -1,  3, -1,  0, -1},  // nothing, a hamza, or what does not join
    {1, -1, -1, -1,  4,  5, -1,  6, -1,  1},  // an initial form
    {2,  0, -1, -1, -1, -1, -1, -1,  0,  2},  // the isolated form of a letter that joins on both sides
    {3,  0,  2,  1, -1, -1,  3, -1,  0,  3},  // that of a letter that joins only the one before
    {4, -1, -1, -1,  4,  5, -1,  6, -1,  4},  // a medial form
    {5,  0, -1, -1, -1, -1, -1, -1,  0,  5},  // the final form of a letter that joins on both sides
    {6,  0,  2,  1, -1, -1,  3, -1,  0,  6},  // that of a letter that joins only the one before
};
// clang-format on
constexpr bool MayEndWord[std::size(Joinings)] = {true, false, true, true, false, true, true};

constexpr i32 Hamza = 0x0621;

// A number beyond the last row is taken for row 0, which keeps the index into Joinings in range
// whatever the state word holds.
u32 joiningOf(GraphState state) {
  const u32 joining = JoiningBits::of(state.stateWord);
  return joining < std::size(Joinings) ? joining : 0;
}

}  // namespace

// ---- binding ----

bool ArabicFormGraph::describeLabel(Context& ctx, const HostAlphabet& alphabet, Label label, LabelEntry& entry) {
  // Reserved labels leave entry.forms unset. That does no harm, because both kinds given here make
  // addForms use the arc's own label.
  if (label >= FirstReservedLabel) {
    const bool isSeparator = label >= LabelLineBreak && label <= LabelNoBreakSpace;
    // An arc and a candidate differ in two points: a separator breaks the joining only in an arc,
    // and a class label does so for certain only as a candidate.
    const bool isNoLabel = label > LabelSilent;
    entry.ofArc = isSeparator || isNoLabel ? Kind::NotJoining : Kind::Transparent;
    entry.ofCandidate = isClassLabel(label) || isNoLabel ? Kind::NotJoining : Kind::Transparent;
    return true;
  }
  if (!alphabet.ligatureParts(ctx, label, entry.forms)) return false;
  // The order of the tests matters: hamza and shadda are told by their labels before any form is
  // looked at. An initial form then means that the letter joins on both sides, and a final form
  // without an initial one that it joins only the letter before.
  entry.ofArc = label == hamzaLabel_                ? Kind::Hamza
                : label == shaddaLabel_             ? Kind::Doubling
                : entry.forms[Initial] != LabelNone ? Kind::DualJoining
                : entry.forms[Final] != LabelNone   ? Kind::RightJoining
                                                    : Kind::NotJoining;
  const bool hasForms = alphabet.hasPositionalForms(ctx, label);
  // A candidate without positional forms breaks the joining, even where the same label in an arc
  // is hamza or shadda.
  entry.ofCandidate = hasForms ? entry.ofArc : Kind::NotJoining;
  for (Label& form : entry.forms) {
    if (hasForms && !widening_.allow(ctx, label, form)) return false;
    if (form == LabelNone) form = label;  // a form that the alphabet lacks is read as the letter itself
  }
  return true;
}

bool ArabicFormGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  // Stays null until all the steps have succeeded, so that a failed binding leaves a graph that
  // refuses to expand.
  alphabet_ = nullptr;
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie)) return false;
  // Both labels must be known before the table is built, since describeLabel compares each label
  // with them.
  hamzaLabel_ = labelOfCodePoint(ctx, *alphabet, Hamza);
  shaddaLabel_ = labelOfCodePoint(ctx, *alphabet, Shadda);
  const u32 labelCount = alphabet->labelCount(ctx);
  const auto describe = [&](Label label, LabelEntry& entry) { return describeLabel(ctx, *alphabet, label, entry); };
  // The widening is reset first, because describeLabel adds to it while the table is being built.
  if (!widening_.reset(ctx, labelCount) || !labels_.build(ctx, labelCount, describe)) return false;
  alphabet_ = alphabet;
  // What the slots have read belongs to the earlier binding. With their progress at -1 no request
  // can continue, and each starts again from its first arc.
  slots_.abandonAll();
  classSlot_.progress.abandon();
  return true;
}

void ArabicFormGraph::unbindRecognizer(Context& ctx) {
  // From here on forEachLabel counts no labels of the alphabet and reports the inner graph's
  // labels as they are.
  alphabet_ = nullptr;
  labels_.release();
  widening_ = {};
  inner()->unbindRecognizer(ctx);
}

// ---- labels ----

bool ArabicFormGraph::visitForms(Context& ctx, Label label, VisitLabel visit, void* user) {
  Label forms[4];
  return alphabet_->ligatureParts(ctx, label, forms) &&
         std::ranges::all_of(forms, [&](Label form) { return visit(ctx, form, user) != 0; });
}

/// The ligature of lam and an alef may also be read as its two letters.
bool ArabicFormGraph::visitLamAlefParts(Context& ctx, Label label, VisitLabel visit, void* user) {
  constexpr std::string_view Lam = "\u0644", Alefs[] = {"\u0627", "\u0623", "\u0625", "\u0622", "\u0671"};
  OwnedText text(ctx);
  if (!alphabet_->textOfLabel(ctx, label, text)) return false;
  std::string_view alef = text;
  // Any other text is no failure, there is just nothing to add. A lone lam leaves an empty rest,
  // which is not among the alefs, and ends here too.
  if (!removePrefix(alef, Lam) || std::ranges::count(Alefs, alef) == 0) return true;
  return std::ranges::all_of(std::array{Lam, alef}, [&](std::string_view letter) {
    const Label part = labelOfUtf8(ctx, *alphabet_, letter);
    // A letter that the alphabet lacks is passed over; the other one is still reported.
    return part == LabelNone || visitForms(ctx, part, visit, user);
  });
}

bool ArabicFormGraph::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  const u32 labelCount = alphabet_ ? alphabet_->labelCount(ctx) : 0;
  return forEachInnerLabel(ctx, [&](Label label) {
    if (label >= labelCount || !alphabet_->hasPositionalForms(ctx, label)) return visit(ctx, label, user) != 0;
    return visitForms(ctx, label, visit, user) && visitLamAlefParts(ctx, label, visit, user);
  });
}

// ---- arcs ----

template <class Arc, class Writer>
void ArabicFormGraph::addForms(const Arc& arc, Kind kind, u32 joining, Writer& out) {
  // Makes one arc if the table allows the column in this row. From row 0 a letter that joins on
  // both sides gets its isolated form (row 2) and its initial form (row 1). From row 1 it gets the
  // medial form (row 4) and the final form (row 5).
  const auto add = [&](Column column, Label label) {
    const i8 next = Joinings[joining][column];
    if (next < 0) return;
    // The arc's own label keeps the path that it came with; another label needs a path of its own,
    // which addAs looks up.
    u32& word = stateWordOf(label == arc.label ? out.add(arc) : out.addAs(arc, label));
    JoiningBits::set(word, u32(next));
    // After an initial or medial form a letter must still follow, so the word cannot end there
    // even if the inner graph accepts. Records of a class keep their flag.
    if (std::is_same_v<Arc, GraphArc> && !MayEndWord[next]) word &= ~Accepting;
  };
  const Label* forms = labels_[arc.label].forms;
  switch (kind) {
    case Kind::DualJoining:
      add(DualIsolated, forms[Isolated]);
      add(DualInitial, forms[Initial]);
      add(DualMedial, forms[Medial]);
      return add(DualFinal, forms[Final]);
    case Kind::RightJoining:
      add(RightIsolated, forms[Isolated]);
      return add(RightFinal, forms[Final]);
    case Kind::Hamza:
      return add(AsHamza, arc.label);
    case Kind::Doubling:
      return add(AsShadda, arc.label);
    case Kind::NotJoining:
      return add(AsNotJoining, arc.label);
    case Kind::Transparent:
      return add(AsTransparent, arc.label);
  }
}

i32 ArabicFormGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  if (!alphabet_) return -1;
  // Four is the number of forms that a letter can be offered in. The row is that of the state
  // being left, not of the arc's target.
  return slots_.slotFor(request).expand<4>(ctx, *inner(), request, request.state.id, [&](auto& arc, auto& out) {
    addForms(arc, labels_[arc.label].ofArc, joiningOf(request.state), out);
  });
}

i32 ArabicFormGraph::expandLabelClass(Context& ctx, ClassRequest& request) {
  if (!alphabet_) return -1;
  // Here the row comes from the state in the record itself. All class requests share one slot, so
  // one that was interrupted by another begins again and skips what it has.
  return classSlot_.expand<4>(ctx, *inner(), request, request.state.id, [&](auto& arc, auto& out) {
    addForms(arc, labels_[arc.label].ofCandidate, joiningOf(arc.state), out);
  });
}

constinit const LinguisticGraph::Methods ArabicFormGraph::table = [] {
  auto methods = memberDecoratorMethods<ArabicFormGraph>();
  methods.unbindRecognizer = slot<&ArabicFormGraph::unbindRecognizer>;
  methods.forEachLabel = slot<&ArabicFormGraph::forEachLabel>;
  methods.expandLabelClass = slot<&ArabicFormGraph::expandLabelClass>;
  methods.restrictLabels = slot<&ArabicFormGraph::restrictLabels>;
  return methods;
}();

}  // namespace tavorine
