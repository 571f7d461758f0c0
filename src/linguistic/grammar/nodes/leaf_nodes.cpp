/*
 * Expands the nodes without children. A text becomes a chain of states, a class a single state,
 * and a ready automaton is copied in. In texts and classes the arcs that leave the sources go
 * through `addFirstArcs`, which puts the level on them, and the state reached last is entered in
 * the ends for whatever follows.
 */
#include "linguistic/grammar/nodes/leaf_nodes.h"

#include "core/labels/text_services.h"
#include "core/unicode/utf8.h"
#include "linguistic/grammar/grammar_symbols.h"
#include "linguistic/grammar/nodes/automaton_builder.h"

namespace tavorine {

// ---- a text ----

bool RegexSymbolNode::isSameTextAs(RegexNode& other) const {
  const auto* text = other.as<RegexSymbolNode>();
  return text && std::ranges::equal(labels_, text->labels_);
}

bool RegexSymbolNode::expand(Context& ctx, const NodeExpansion& where, bool repeat) {
  if (labels_.empty()) return ctx.fail(ErrorNotReady, this);
  return where.withLoops(ctx, repeat, [&](const NodeExpansion& at) {
    i32 state = at.automaton.addStates(ctx, i32(labels_.count()));
    if (state < 0 || !at.addFirstArcs(ctx, labels_[0], state)) return false;
    // For three labels and a first new state 5, the sources lead to 5, then arcs go from 5 to 6
    // and from 6 to 7. `state` is then 7, the end.
    for (u32 i = 1; i < labels_.count(); i++, state++) {
      if (!at.automaton.appendArc(ctx, state, labels_[i], state + 1)) return false;
    }
    return at.ends.insert(ctx, state);
  });
}

bool RegexSymbolNode::enterStrings(Context& ctx, AutomatonBuilder* trie, u32 node, StringEnd atEnd, void* user) {
  if (labels_.empty()) return ctx.fail(ErrorNotReady, this);
  for (Label label : labels_) {
    node = trie->findOrAddTrieChild(ctx, node, label);
    // No child can be the root, so 0 is free to mean failure.
    if (node == 0) return false;
  }
  return atEnd(ctx, trie, node, user) != 0;
}

// ---- a class ----

bool RegexNode560::addClassLabel(Context& ctx, Label label) {
  // Keeps the labels ascending and without duplicates, which the walk in `addArcsOfOthers` needs.
  // Adding 5 to {3, 8} inserts it at position 1; adding 8 again succeeds and changes nothing.
  const Label* at = std::lower_bound(labels_.begin(), labels_.end(), label);
  return (at != labels_.end() && *at == label) || labels_.insert(ctx, u32(at - labels_.begin()), label);
}

bool RegexNode560::expand(Context& ctx, const NodeExpansion& where, bool repeat) {
  return where.withLoops(ctx, repeat, [&](const NodeExpansion& at) -> bool {
    // The same follows all the labels, so one state is enough for them.
    const i32 state = at.automaton.addStates(ctx);
    const u32 arcsBefore = at.automaton.arcs.count();
    const auto addArcs = [&](Label label) { return at.addFirstArcs(ctx, label, state); };
    if (state < 0 || !(isNegated_ ? addArcsOfOthers(ctx, at, state) : std::ranges::all_of(labels_, addArcs))) {
      return false;
    }
    // A class that gave no arc could never be passed, as when it is empty or its negation leaves
    // nothing over. That is reported as an error.
    if (at.automaton.arcs.count() == arcsBefore) return ctx.fail(ErrorProcessingFailed, labels_.count());
    return at.ends.insert(ctx, state);
  });
}

bool RegexNode560::addArcsOfOthers(Context& ctx, const NodeExpansion& at, i32 to) const {
  const u32 count = at.alphabet.labelCount(ctx);
  if (!at.automaton.spend(ctx, count)) return false;
  const Label* member = labels_.begin();
  // Labels and members are both ascending, so one pass is enough. With members {2, 5}, `member`
  // waits at 2 until label 2 is skipped, then at 5.
  for (u32 label = 0; label < count; label++) {
    if (member != labels_.end() && *member == label) {
      member++;
      continue;
    }
    OwnedText text(ctx);
    if (!at.alphabet.textOfLabel(ctx, Label(label), text)) return false;
    u32 position = 0;
    // Only a label whose whole text is one such code point is left out. A longer text that merely
    // begins with a newline still gets its arc.
    const bool steers = steersGrammar(decodeUtf8(text.data, text.length, &position)) && position == text.length;
    if (!steers && !at.addFirstArcs(ctx, Label(label), to)) return false;
  }
  return true;
}

// ---- a reference ----

bool RegexReferenceNode::init(Context& ctx, const DefinitionEntry* entry) {
  if (!entry || !*entry) return ctx.fail(ErrorInvalidArgument);
  // Expansion goes on into the target, so its height counts as a child's would.
  if (!riseAbove(ctx, (**entry).get())) return false;
  entry_ = *entry;
  return true;
}

// ---- an automaton ----

bool RegexNode553::init(Context& ctx, MutableAutomaton* automaton) {
  if (!automaton) return ctx.fail(ErrorInvalidArgument);
  if (!automaton->isolateStart(ctx)) return false;
  automaton_ = {ctx, automaton};
  return true;
}

Owned<MutableAutomaton> RegexNode553::build(Context& ctx, const HostAlphabet&) {
  // After the automaton has been given away, another build or an expansion ends with this error.
  // `expand` only copies, and so can run many times.
  if (!automaton_) ctx.fail(ErrorNotReady, this);
  return std::move(automaton_);
}

bool RegexNode553::expand(Context& ctx, const NodeExpansion& where, bool repeat) {
  if (!automaton_) return ctx.fail(ErrorNotReady, this);
  return where.withLoops(ctx, repeat, [&](const NodeExpansion& at) {
    return at.automaton.addCopy(ctx, *automaton_, at.sources, at.ends);
  });
}

// ---- tables ----

constinit const RegexSymbolNode::Statics RegexSymbolNode::statics = {slot<&RegexSymbolNode::appendSymbolLabel>};
constinit const RegexNode560::Statics RegexNode560::statics = {slot<&RegexNode560::addClassLabel>};
constinit const RegexNode::Methods RegexSymbolNode::table = methodsFor<RegexSymbolNode>();
constinit const RegexNode::Methods RegexNode560::table = methodsFor<RegexNode560>();
constinit const RegexNode::Methods RegexReferenceNode::table = methodsFor<RegexReferenceNode>();
constinit const RegexNode::Methods RegexNode553::table = methodsFor<RegexNode553>();

}  // namespace tavorine
