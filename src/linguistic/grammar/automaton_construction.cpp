// There are no arcs without a label: a part of the tree is put behind the states in which the parts before it end. It
// adds states of its own, with arcs to them from each of those, and tells in which states it ends itself.
#include "linguistic/grammar/automaton_construction.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "core/unicode/utf8.h"

namespace tavorine {

namespace {

using Kind = RegexNode::Kind;

// Turns one tree into states and arcs. build handles operators at the top of the tree by changing
// the finished automaton as a whole; from the first other node on, expand walks down and passes
// sets of states along: `sources` to start from, `ends` to add to. expand resolves optional,
// repeated, weighted and referring nodes, and expandOnce handles the rest. The step count and the
// list of ordinary labels are shared by the whole walk.
class Construction {
 public:
  Construction(Context& ctx, const HostAlphabet& alphabet, MutableAutomaton& automaton)
      : ctx_(ctx), alphabet_(alphabet), automaton_(automaton) {}

  /// Makes the whole automaton. A weighted tree changes just the start's arcs here, whatever lies below it.
  bool build(const RegexNode& node);

 private:
  /// Puts the node behind `sources`. Its first symbols get the level; `repeat`: it may follow itself.
  bool expand(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level, bool repeat);
  bool expandOnce(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level, bool repeat);
  bool expandText(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level);
  bool expandClass(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level);
  bool expandWords(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level);
  bool expandSequence(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level, bool repeat);

  /// Definitions that refer to others, over and over, can ask for any amount of work.
  bool spend(u64 steps) {
    constexpr u64 MaxSteps = 1 << 25;
    // The count runs through the whole build and is not reset between nodes, so many small
    // expansions reach the limit as surely as one large one.
    steps_ += steps;
    return steps_ <= MaxSteps || ctx_.fail(ErrorSyntaxTooComplex, automaton_.stateCount);
  }
  /// Arcs from all sources.
  bool addFirstArcs(const SortedIntSet& sources, Label label, i8 level, i32 to) {
    // The level is packed into the same word as the label. Stops at the first arc that cannot be
    // added.
    return std::ranges::all_of(
        sources, [&](i32 from) { return automaton_.addArc(ctx_, from, label | ArcTriple::levelBits(level), to); });
  }
  /// What a negated class may accept: all labels but those that steer the grammar.
  bool listOrdinaryLabels();

  Context& ctx_;
  const HostAlphabet& alphabet_;
  MutableAutomaton& automaton_;
  Array<Label> ordinaryLabels_;
  bool hasOrdinaryLabels_ = false;
  u64 steps_ = 0;
};

bool Construction::build(const RegexNode& node) {
  // The child has to be complete before the operator changes it. Its arcs are charged at each
  // operator, so stacked operators on a large automaton use up steps too.
  const auto buildChild = [&] { return build(node.children[0]) && spend(automaton_.arcs.count()); };
  switch (node.kind) {
    case Kind::Optional:
      return buildChild() && automaton_.makeOptional(ctx_);
    case Kind::Plus:
      return buildChild() && automaton_.makePlus(ctx_);
    case Kind::Star:
      return buildChild() && automaton_.makeStar(ctx_);
    case Kind::Weighted:
      if (!buildChild()) return false;
      automaton_.setStartLevel(node.level);
      return true;
    case Kind::Reference:
      return build(*node.definition);
    default:
      break;
  }
  // An ordinary node is put behind a single start state, and the states in which it ends go
  // straight into the automaton's finals. finishArcs comes last, when all arcs have been added.
  SortedIntSet start;
  if (!automaton_.addStart(ctx_) || !start.insert(ctx_, automaton_.startState) ||
      !expand(node, start, automaton_.finals, 0, false)) {
    return false;
  }
  automaton_.finishArcs();
  return true;
}

bool Construction::expand(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level,
                          bool repeat) {
  // Nothing leads here, so no states are made. This also ensures that there is a first source for
  // addLoops below.
  if (sources.empty()) return true;
  if (!spend(sources.count() + 1)) return false;
  switch (node.kind) {
    case Kind::Optional:
    case Kind::Star:
      // The node may be left out, so the sources count as ends as well. Star differs from Optional
      // only in that the child may repeat.
      return ends.insertAll(ctx_, sources) &&
             expand(node.children[0], sources, ends, level, repeat || node.kind == Kind::Star);
    case Kind::Plus:
      return expand(node.children[0], sources, ends, level, true);
    case Kind::Weighted:
      // The node's own level replaces the one from outside.
      return expand(node.children[0], sources, ends, node.level, repeat);
    case Kind::Reference:
      return expand(*node.definition, sources, ends, level, repeat);
    default:
      break;
  }
  if (!repeat) return expandOnce(node, sources, ends, level, false);
  // Arcs from this index on belong to this node. Its ends are collected apart, because `ends` may
  // already hold those of other alternatives, or the sources themselves under a star, and these
  // must not get loops. addFirstArcs treats all sources alike, so the first one can stand for
  // them.
  const u32 firstArc = automaton_.arcs.count();
  SortedIntSet ownEnds;
  return expandOnce(node, sources, ownEnds, level, true) &&
         automaton_.addLoops(ctx_, firstArc, *sources.begin(), ownEnds) && ends.insertAll(ctx_, ownEnds);
}

bool Construction::expandOnce(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level,
                              bool repeat) {
  switch (node.kind) {
    case Kind::Text:
      return expandText(node, sources, ends, level);
    case Kind::Class:
      return expandClass(node, sources, ends, level);
    case Kind::Words:
      return expandWords(node, sources, ends, level);
    case Kind::Sequence:
      return expandSequence(node, sources, ends, level, repeat);
    case Kind::Choice:
      // The children do not repeat by themselves: expand adds the loops for the choice as a whole.
      // In (a|b)+ this lets b follow a, where separate loops would only let a follow a and b
      // follow b.
      return std::ranges::all_of(node.children,
                                 [&](const RegexNode& child) { return expand(child, sources, ends, level, false); });
    default:
      return automaton_.addCopy(ctx_, *node.automaton, sources, ends);
  }
}

bool Construction::expandText(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level) {
  // One state for each label, numbered in a row. For "abc" behind state 0 with first = 1, the arcs
  // are 0 to 1, 1 to 2 and 2 to 3, and 3 is the end. Only the arcs from the sources carry the
  // level. The text must have at least one label.
  const i32 first = automaton_.addStates(ctx_, i32(node.labels.count()));
  if (first < 0 || !addFirstArcs(sources, node.labels[0], level, first)) return false;
  i32 state = first;
  for (u32 i = 1; i < node.labels.count(); i++, state++) {
    if (!automaton_.addArc(ctx_, state, node.labels[i], state + 1)) return false;
  }
  return ends.insert(ctx_, state);
}

bool Construction::expandClass(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level) {
  // The same follows all the labels, so one state is enough for them.
  const i32 state = automaton_.addStates(ctx_);
  if (state < 0 || (node.isNegated && !listOrdinaryLabels())) return false;
  bool acceptsAny = false;
  for (Label label : node.isNegated ? ordinaryLabels_ : node.labels) {
    // The binary search needs the labels of a negated class in ascending order.
    if (node.isNegated && std::ranges::binary_search(node.labels, label)) continue;
    acceptsAny = true;
    if (!addFirstArcs(sources, label, level, state)) return false;
  }
  // Happens for an empty class, or a negated one that excludes all ordinary labels. Its state
  // would be an end that no arc reaches.
  if (!acceptsAny) return ctx_.fail(ErrorProcessingFailed, node.labels.count());
  return ends.insert(ctx_, state);
}

bool Construction::expandWords(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level) {
  const WordTrie& words = *node.words;
  // The root gets no state, as the sources take its place, so node i becomes state offset + i. If
  // the new states begin at 5, offset is 4 and node 3 becomes state 7. A start state exists by
  // now, so a negative offset can only mean failure.
  const i32 offset = automaton_.addStates(ctx_, i32(words.nodeCount() - 1)) - 1;
  if (offset < 0) return false;
  for (u32 i = 1; i < words.nodeCount(); i++) {
    const i32 state = offset + i32(i);
    if (!(words[i].parent == 0 ? addFirstArcs(sources, words[i].label, level, state)
                               : automaton_.addArc(ctx_, offset + i32(words[i].parent), words[i].label, state)) ||
        (words[i].isWord && !ends.insert(ctx_, state))) {
      return false;
    }
  }
  return true;
}

bool Construction::expandSequence(const RegexNode& node, const SortedIntSet& sources, SortedIntSet& ends, i8 level,
                                  bool repeat) {
  // `reached` holds the states in which the parts so far end; each child is put behind them. Only
  // the last child writes to `ends`, and it does so inside the loop, so a sequence needs at least
  // two children.
  SortedIntSet reached;
  if (!expand(node.children[0], sources, reached, level, false)) return false;
  for (u32 i = 1; i < node.children.count(); i++) {
    const RegexNode& child = node.children[i];
    SortedIntSet next;
    SortedIntSet& target = i + 1 == node.children.count() ? ends : next;
    if (level == 0 || repeat) {
      if (!expand(child, reached, target, 0, false)) return false;
    } else {
      // Where all that came before may be missing, the child has the first symbols and gets the level.
      SortedIntSet atStart, later;
      // A source that is still in `reached` means that all parts so far can be left out. For a?b
      // with a level, behind state 0, `reached` is {0, 1}: b is built twice, with the level behind
      // 0 and without it behind 1, and the sequence ends in both copies.
      for (i32 state : reached) {
        if (!(sources.contains(state) ? atStart : later).insert(ctx_, state)) return false;
      }
      if ((!atStart.empty() && !expand(child, atStart, target, level, false)) ||
          (!later.empty() && !expand(child, later, target, 0, false))) {
        return false;
      }
    }
    reached = std::move(next);
  }
  return true;
}

bool Construction::listOrdinaryLabels() {
  // The list is made at the first negated class and then reused. The flag is set only after the
  // last label, so a list cut short by a failure does not count as complete.
  if (hasOrdinaryLabels_) return true;
  const u32 count = alphabet_.labelCount(ctx_);
  for (u32 label = 0; label < count; label++) {
    OwnedText text(ctx_);
    if (!alphabet_.textOfLabel(ctx_, Label(label), text)) return false;
    u32 position = 0;
    const i32 codePoint = decodeUtf8(text.data, text.length, &position);
    // Only a label whose whole text is a single code point can steer. For "ab" decoding stops at
    // position 1 of 2, so it is ordinary.
    const bool steers = position == text.length &&
                        (codePoint == 0 || codePoint == '\n' || (codePoint >= 0xF0005 && codePoint <= 0xF0007) ||
                         (codePoint >= 0xF0010 && codePoint <= 0xF0018));
    if (!steers && !ordinaryLabels_.append(ctx_, Label(label))) return false;
  }
  return hasOrdinaryLabels_ = true;
}

}  // namespace

// Each call has a Construction of its own, so the step limit and the list of ordinary labels hold
// for one tree. After a failure the automaton may be left partly filled.
bool buildAutomaton(Context& ctx, const HostAlphabet& labels, const RegexNode& tree, MutableAutomaton& automaton) {
  return Construction(ctx, labels, automaton).build(tree);
}

}  // namespace tavorine
