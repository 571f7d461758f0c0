/*
 * Lets a search read gaps as labels by filtering the grammar graph's walk and by keeping prepared
 * arcs for the moments between two words. Binding asks the grammar for its start arcs several
 * times and sorts them into boundary lists. nextWordState then picks a list by how the last word
 * ended, and expandStateArcs copies that list's arcs, or walks the grammar for states inside a
 * word. Binding must come before expanding, because it fills the gap labels, the lattice and the
 * lists that expansion reads. The filter on the shared grammar graph is set for one walk and taken
 * off afterwards.
 */
#include "graphs/grammar_cursor_graph.h"

#include "families/class_model.h"
#include "families/front_stand_in.h"
#include "families/hypothesis_lattice.h"
#include "graphs/label_path_trie.h"
#include "graphs/label_table.h"

namespace tavorine {

namespace {

// Never keeps an arc out of a list altogether, while Rarely is an ordinary cost that is added to
// the arc.
constexpr Cost Never = CostImpossible, Rarely = CostCap;

/// What it costs to begin a word without a gap. Rows: the LabelCategory that the word before ends with, columns: that
/// of the first letter.
constexpr Cost BoundaryCosts[7][6] = {
    {Never, Rarely, 0, 0, 0, Never},             // plain
    {0, 0, 0, 0, 0, Never},                      // opening
    {Rarely, Rarely, 0, Rarely, 0, Never},       // closing
    {0, Rarely, 0, 0, 0, Never},                 // joiner
    {Rarely, Rarely, 0, Rarely, Rarely, Never},  // separator
    {0, 0, 0, 0, 0, Never},                      // quote read as closing
    {0, 0, 0, 0, 0, Never},                      // gap
};

/// Class labels and labels without a group are plain.
u32 categoryOf(const ClassModel& classes, Label label) {
  // A label beyond the table gets ~0u, which cannot be below the group count, so the next line
  // falls back to Plain.
  const u32 group = label < classes.labelGroup.count() ? u8(classes.labelGroup[label]) : ~0u;
  return group < classes.groupValues.count() ? classes.groupValues[group] : u32(LabelCategory::Plain);
}

}  // namespace

// The type check has to come first: grammar() casts the inner graph without looking at its type
// again.
bool GrammarCursorGraph::init(Context& ctx, LinguisticGraph* inner) {
  if (!ctx.isInstanceOf(inner, TypeId::GrammarGraph)) return ctx.fail(ErrorArgumentMismatch, inner);
  return GraphDecorator::init(ctx, inner);
}

// ---- walking the grammar ----

template <GrammarCursorGraph::Separators separators>
u32 GrammarCursorGraph::filterArc(Context& ctx, ArcFilterRecord* record, void* user) {
  const auto& self = *static_cast<GrammarCursorGraph*>(user);
  constexpr bool areGiven = separators == Separators::Listed || separators == Separators::Shown;
  GraphArc crossed = {.kind = *record->kindRef};
  if (self.grammar().isRealLabel(record->label)) {
    // A letter ends the walk in every mode. Where separators are given as arcs, a letter behind
    // one is held back, because it is reached later through the gap's own target state.
    record->emit = !areGiven || crossed.endKind() == EndKind::None;
    return false;
  }
  const EndKind separator = endKindOfLabel(record->label);
  // Silent steps are walked through but not given.
  if (separator == EndKind::None) return true;

  if constexpr (areGiven) {
    // The kind covers the whole chain so far, so a second separator in a row is given with the
    // stronger of the two.
    crossed.setEndKind(strongerOf(crossed.endKind(), separator));
    *record->kindRef = crossed.kind;
    // Listed gives separators without a gap label too, since asGap may still put the label for a
    // space on a no-break space. Shown keeps each kind's own label, so it has to drop them here.
    record->emit = separators == Separators::Listed || self.gapLabels_[u8(crossed.endKind())] != LabelNone;
  } else if constexpr (separators == Separators::Soft) {
    // The separator's node is replaced by a soft break under the same parent. The arc's kind stays
    // as it was, so letters behind it carry no end kind from this separator.
    LabelPathNode*& path = *record->pathRef;
    path = record->pathTrie->cacheCellForLabel(ctx, path->parent, LabelSoftBreak);
    return path != nullptr;
  }
  // Here NotCrossed stops at the separator, so it yields just the letters that can be reached
  // without one.
  return areGiven;
}

// A filter can only stop the walk, not report a failure, so running out of memory for a soft break
// node is read from the trie afterwards and becomes -1.
template <GrammarCursorGraph::Separators separators>
i32 GrammarCursorGraph::expandGrammar(Context& ctx, ExpansionRequest& request) {
  grammar().setStateArcFilter(ctx, &filterArc<separators>, this);
  const i32 count = grammar().expandStateArcs(ctx, request);
  grammar().setStateArcFilter(ctx, nullptr, nullptr);
  return separators == Separators::Soft && request.pathTrie->outOfMemory ? -1 : count;
}

/// A separator arc as the recognizer sees it: a gap, after which the word goes on.
GraphArc GrammarCursorGraph::asGap(GraphArc arc, EndKind kind, EndKind label) const {
  arc.label = gapLabels_[u8(label)];
  arc.setEndKind(kind);
  arc.targetWord &= ~Accepting;
  SeparatorKindBits::set(arc.targetWord, u32(kind));
  return arc;
}

// ---- listing what lies between words ----

template <GrammarCursorGraph::Separators separators, class Visit>
bool GrammarCursorGraph::forEachStartArc(Context& ctx, LabelPathTrie& trie, LabelPathNode* pathParent, Visit visit) {
  // The filter stays on until forEachArc is through, and comes off even when a visit has stopped
  // it early.
  GraphArc arcs[ArcBufferSize];
  ExpansionRequest request = {.pathTrie = &trie, .pathParent = pathParent, .arcs = arcs, .capacity = ArcBufferSize};
  grammar().setStateArcFilter(ctx, &filterArc<separators>, this);
  const bool done = forEachArc(ctx, grammar(), request, visit);
  grammar().setStateArcFilter(ctx, nullptr, nullptr);
  return done;
}

/// Gaps that the alphabet has no label for are left out.
bool GrammarCursorGraph::listArc(Context& ctx, u32 list, const GraphArc& arc) {
  return arc.label == LabelNone || boundaryLists_[list].append(ctx, arc);
}

/// The gap that may follow any word, whatever the grammar says.
bool GrammarCursorGraph::listGap(Context& ctx, u32 list, EndKind kind, LabelPathNode* path) {
  const u32 target = stateIdOf(kind == EndKind::LineBreak ? InNewLine : InNewWord);
  return listArc(ctx, list, {.target = target, .path = path, .label = gapLabels_[u8(kind)], .kind = u8(kind)});
}

// Adds the letter to the seven lists for words without a separator, each time with that row's
// cost. After a plain label, a plain letter is Never and is skipped, a closing one costs 0 and an
// opening one costs Rarely.
bool GrammarCursorGraph::listFirstLetter(Context& ctx, const ClassModel& classes, bool gapIsSpace,
                                         const GraphArc& letter) {
  const u32 column = categoryOf(classes, letter.label);
  for (u32 list = 0; list <= LastCategory; list++) {
    Cost cost = column < std::size(BoundaryCosts[list]) ? BoundaryCosts[list][column] : 0;
    // The cap comes before the test for Never, so forbidden pairs are capped as well.
    if (!gapIsSpace) cost = std::min(cost, CostUnit);
    if (cost == Never) continue;
    GraphArc arc = letter;
    addCost(arc.cost, cost);
    if (!listArc(ctx, list, arc)) return false;
  }
  return true;
}

// The grammar is bound first: its label count decides which labels the filter takes for letters,
// and it fails without an alphabet, which the next line dereferences.
bool GrammarCursorGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  using enum EndKind;
  if (!grammar().bindRecognizer(ctx, recognizer, trie)) return false;
  const HostAlphabet& alphabet = *alphabetOf(ctx, recognizer);
  gapLabels_[u8(LineBreak)] = labelOfCodePoint(ctx, alphabet, GapLineBreak);
  gapLabels_[u8(Space)] = labelOfCodePoint(ctx, alphabet, GapSpace);
  gapLabels_[u8(NoBreakSpace)] = labelOfCodePoint(ctx, alphabet, GapNoBreakSpace);
  lattice_ = latticeOf(ctx, recognizer);
  for (auto& list : boundaryLists_) list.clear();
  const ClassModel* classes = recognizer.getLabelClasses(ctx);
  // Without classes the lists stay empty, so the states between words have no arcs.
  if (!classes) return true;

  const bool gapIsSpace = !lattice_ || lattice_->directSeparatorCosts(ctx) != 0;
  LabelPathNode* gapPath = trie.cacheCellForLabel(ctx, nullptr, gapIsSpace ? LabelSpace : LabelWordBreak);
  LabelPathNode* wordBreak = trie.cacheCellForLabel(ctx, nullptr, LabelWordBreak);
  if (!gapPath || !wordBreak) return false;
  for (u32 list = 0; list <= LastCategory; list++) {
    if (!listGap(ctx, list, Space, gapPath)) return false;
  }

  // A no-break space counts as a space here.
  const auto lineOrSpace = [](const GraphArc& arc) { return arc.endKind() == LineBreak ? LineBreak : Space; };
  const auto withoutGap = [&](const GraphArc& arc) {
    if (arc.endKind() == None) return listFirstLetter(ctx, *classes, gapIsSpace, arc);
    return listArc(ctx, AfterLineBreak, asGap(arc, arc.endKind(), lineOrSpace(arc)));
  };
  // Letters are passed over, as the first pass has already listed them.
  const auto withGap = [&](const GraphArc& arc) {
    return arc.endKind() == None || (listArc(ctx, AfterLineBreak, asGap(arc, LineBreak, LineBreak)) &&
                                     listArc(ctx, AfterSpace, asGap(arc, lineOrSpace(arc), lineOrSpace(arc))));
  };
  // Taken by value, because the same letter is listed twice with different end kinds.
  const auto afterGap = [&](GraphArc arc) {
    arc.setEndKind(LineBreak);
    if (!listArc(ctx, InNewLine, arc)) return false;
    arc.setEndKind(Space);
    return listArc(ctx, InNewWord, arc);
  };
  // The order of these calls fixes the order within the lists, and the first failure ends the
  // binding.
  return forEachStartArc<Separators::Listed>(ctx, trie, wordBreak, withoutGap) &&
         listGap(ctx, AfterLineBreak, LineBreak, gapPath) && listGap(ctx, AfterSpace, Space, gapPath) &&
         forEachStartArc<Separators::Listed>(ctx, trie, nullptr, withGap) &&
         forEachStartArc<Separators::NotCrossed>(ctx, trie, nullptr, afterGap);
}

// ---- expanding ----

bool GrammarCursorGraph::isSoftBreak(Context& ctx, const ExpansionRequest& request) const {
  return lattice_ && lattice_->separatorMarkAt(ctx, i32(request.positionA)) != 0;
}

/// Where the ink has a soft break, the next word may also begin without a gap label.
i32 GrammarCursorGraph::expandList(Context& ctx, const ExpansionRequest& request, u32 list) {
  // `skip` counts the arcs already given, over both lists. With 5 arcs and room for 3, calls with
  // skip 0, 3 and 5 give 3 arcs, then 2, then the start of InNewWord if there is a soft break. A
  // call never joins the two lists, so fewer arcs than the capacity does not mean the end.
  u32 first = u32(request.skip);
  LabelPathNode* base = request.pathParent;
  if (first >= boundaryLists_[list].count()) {
    if (list > AfterSpace || !isSoftBreak(ctx, request)) return 0;
    first -= boundaryLists_[list].count();
    list = InNewWord;
    base = request.pathTrie->cacheCellForLabel(ctx, base, LabelSoftBreak);
    if (!base) return -1;
  }
  i32 written = 0;
  for (u32 i = first; i < boundaryLists_[list].count() && written < request.capacity; i++) {
    // The arc is a copy whose path is then put under the request's own, so the listed arc can
    // serve later requests.
    GraphArc& arc = request.arcs[written++] = boundaryLists_[list][i];
    arc.tag = u8(request.tag);
    if (!request.pathTrie->copyPathUnder(ctx, base, arc.path)) return -1;
  }
  return written;
}

// The order of the cases matters: a soft break is asked about before the state's separator kind,
// so there separators are crossed even right after a gap.
i32 GrammarCursorGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  const GraphState state = request.state;
  if (state.isNone()) return 0;
  if (listOf(state) < ListCount) return expandList(ctx, request, listOf(state));
  if (state.id == StartStateId) {
    // The first word has no word before it, so the grammar's own rules apply and separators stay
    // hidden.
    grammar().setStateArcFilter(ctx, nullptr, nullptr);
    return grammar().expandStateArcs(ctx, request);
  }
  if (isSoftBreak(ctx, request)) return expandGrammar<Separators::Soft>(ctx, request);

  // After a gap no second separator is taken, and each letter gets the gap's kind. A count of -1
  // skips the loop and is passed on.
  if (state.separatorKind() != EndKind::None) {
    const i32 count = expandGrammar<Separators::NotCrossed>(ctx, request);
    for (i32 i = 0; i < count; i++) request.arcs[i].setEndKind(state.separatorKind());
    return count;
  }
  const i32 count = expandGrammar<Separators::Shown>(ctx, request);
  for (i32 i = 0; i < count; i++) {
    GraphArc& arc = request.arcs[i];
    if (arc.endKind() != EndKind::None) arc = asGap(arc, arc.endKind(), arc.endKind());
  }
  return count;
}

i32 GrammarCursorGraph::expandWordEndArcs(Context& ctx, ExpansionRequest& request) {
  // Between words there is no word that could end.
  return listOf(request.state) < ListCount ? 0 : grammar().expandWordEndArcs(ctx, request);
}

i32 GrammarCursorGraph::expandAlternateArcs(Context& ctx, ExpansionRequest& request) {
  if (listOf(request.state) < ListCount) return 0;
  grammar().setAlternateArcFilter(ctx, nullptr, nullptr);
  return grammar().expandAlternateArcs(ctx, request);
}

// A separator outweighs the word class: a word of class 2 goes to list 2, but to AfterSpace if it
// ended with a space. A joiner restart without a separator is left to the grammar.
GraphState GrammarCursorGraph::nextWordState(Context& ctx, const WordEndRecord& end) {
  u32 list = end.wordClass < ListCount ? end.wordClass : LastCategory;
  if (EndKind(end.endKind) != EndKind::None) {
    list = EndKind(end.endKind) == EndKind::LineBreak ? AfterLineBreak : AfterSpace;
  } else if (end.state.has(JoinerRestart)) {
    return inner()->nextWordState(ctx, end);
  }
  return {stateIdOf(list), AtWordStart};
}

constinit const LinguisticGraph::Methods GrammarCursorGraph::table = [] {
  auto methods = decoratorMethods<GrammarCursorGraph>();
  methods.bindRecognizer = slot<&GrammarCursorGraph::bindRecognizer>;
  methods.expandStateArcs = slot<&GrammarCursorGraph::expandStateArcs>;
  methods.expandWordEndArcs = slot<&GrammarCursorGraph::expandWordEndArcs>;
  methods.expandAlternateArcs = slot<&GrammarCursorGraph::expandAlternateArcs>;
  methods.nextWordState = slot<&GrammarCursorGraph::nextWordState>;
  methods.isFinalPosition = always<0>;
  return methods;
}();

}  // namespace tavorine
