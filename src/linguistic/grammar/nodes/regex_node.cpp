/*
 * Joins small trees into larger ones and turns a finished tree into an automaton. The functions
 * that make trees own their operands: on success these become part of the result or are dropped as
 * no longer needed, and on failure they go too. Joining changes the left tree in place where it
 * can, which keeps trees low. The table at the end offers the same functions for raw pointers.
 */
#include "linguistic/grammar/nodes/regex_node.h"

#include "linguistic/grammar/nodes/automaton_builder.h"
#include "linguistic/grammar/nodes/leaf_nodes.h"
#include "linguistic/grammar/nodes/list_nodes.h"
#include "linguistic/grammar/nodes/unary_nodes.h"

namespace tavorine {

bool NodeExpansion::addFirstArcs(Context& ctx, Label label, i32 to) const {
  // Each source gets its own arc, so one label from three sources costs three arcs.
  return std::ranges::all_of(
      sources, [&](i32 from) { return automaton.appendArc(ctx, from, label | ArcTriple::levelBits(level), to); });
}

Owned<MutableAutomaton> RegexNode::build(Context& ctx, const HostAlphabet& alphabet) {
  Owned<MutableAutomaton> automaton = create<MutableAutomaton>(ctx);
  SortedIntSet start;
  // The start state is the only source, and the ends are written straight into the automaton's
  // finals. `finishArcs` must wait until the whole tree has appended its arcs.
  if (!automaton || !start.insert(ctx, automaton->startState) ||
      !expandInto(ctx, {alphabet, *automaton, start, automaton->finals, 0})) {
    return {};
  }
  automaton->finishArcs();
  return automaton;
}

// Called once for each child, it leaves the height one above the tallest: children of heights 1
// and 3 give 4. A child already at `MaxHeight` is refused, which limits how deep the recursion
// over a tree can go.
bool RegexNode::riseAbove(Context& ctx, const RegexNode* child) {
  if (!child) return ctx.fail(ErrorInvalidArgument);
  if (child->height_ >= MaxHeight) return ctx.fail(ErrorSyntaxTooComplex, child->height_);
  height_ = std::max(height_, child->height_ + 1);
  return true;
}

// ---- making trees ----

namespace {

template <class Unary, class... More>
RegexTree makeParent(Context& ctx, RegexTree child, More... more) {
  if (!child) return {};
  RegexTree parent = create<Unary>(ctx, child.get(), more...);
  // The parent owns the child only once it was made. If that fails, `child` still owns it and
  // frees it on return.
  if (parent) (void)child.give();
  return parent;
}

template <class List>
RegexTree makeList(Context& ctx, RegexTree a, RegexTree b) {
  RegexTree list = makeParent<List>(ctx, std::move(a), b.get());
  // `makeParent` has released `a` but knows `b` only as a further argument, so it must be released
  // here.
  if (list) (void)b.give();
  return list;
}

RegexTree keptIf(bool succeeded, RegexTree tree) {
  return succeeded ? std::move(tree) : RegexTree();
}

}  // namespace

RegexTree makeSymbolNode(Context& ctx, Label label) {
  Owned<RegexSymbolNode> node = create<RegexSymbolNode>(ctx);
  if (!node || !node->appendSymbolLabel(ctx, label)) return {};
  return node;
}

RegexTree makeReferenceNode(Context& ctx, const DefinitionEntry& entry) {
  return create<RegexReferenceNode>(ctx, &entry);
}

RegexTree makeOptionalNode(Context& ctx, RegexTree child) {
  return makeParent<RegexOptionalNode>(ctx, std::move(child));
}

RegexTree makePlusNode(Context& ctx, RegexTree child) {
  return makeParent<RegexPlusNode>(ctx, std::move(child));
}

RegexTree makeStarNode(Context& ctx, RegexTree child) {
  return makeParent<RegexStarNode>(ctx, std::move(child));
}

RegexTree makeWeightedNode(Context& ctx, RegexTree child, i32 value) {
  return makeParent<RegexUnaryNode554>(ctx, std::move(child), value);
}

RegexTree concatRegexNodes(Context& ctx, RegexTree first, RegexTree second) {
  if (!first || !second) return {};
  auto* sequence = first->as<RegexSequenceNode>();
  // The last child of a sequence can grow as well: a sequence of a class and the text ab, followed
  // by the text c, keeps two children, the second now abc.
  RegexNode* last = sequence && !sequence->children().empty() ? sequence->children().back().get() : first.get();
  auto* endingText = last ? last->as<RegexSymbolNode>() : nullptr;
  auto* text = second->as<RegexSymbolNode>();
  bool done;
  if (endingText && text) {
    done = endingText->appendText(ctx, *text);
  } else if (!sequence) {
    return makeList<RegexSequenceNode>(ctx, std::move(first), std::move(second));
  } else if (auto* more = second->as<RegexSequenceNode>()) {
    // The children move one at a time. If one fails, `keptIf` drops the first tree with all that
    // it has taken in so far.
    done = std::ranges::all_of(more->children(), [&](RegexTree& child) { return sequence->adopt(ctx, child); });
  } else {
    done = sequence->adopt(ctx, second);
  }
  return keptIf(done, std::move(first));
}

RegexTree alternateRegexNodes(Context& ctx, RegexTree a, RegexTree b) {
  if (!a || !b) return {};
  // A text goes into a list or a trie, and the smaller trie into the larger one.
  const auto trieOf = [](RegexTree& tree) { return tree->as<AutomatonBuilder>(); };
  // The order of alternatives does not matter for what is accepted, so the operands may change
  // places. Merging a trie of 5 nodes into one of 500 walks only the small one.
  if ((a->as<RegexSymbolNode>() && (b->as<RegexAlternationNode>() || trieOf(b))) ||
      (trieOf(a) && trieOf(b) && trieOf(a)->nodeCount() < trieOf(b)->nodeCount())) {
    std::swap(a, b);
  }
  // Must be read after the swap, since it concerns the tree that is now `b`.
  auto* text = b->as<RegexSymbolNode>();
  bool done;
  if (auto* alternation = a->as<RegexAlternationNode>()) {
    done = alternation->addAlternative(ctx, b);
  } else if (trieOf(a) && (text || trieOf(b))) {
    done = text ? trieOf(a)->addTrieString(ctx, text) : trieOf(a)->mergeTries(ctx, trieOf(b));
  } else if (text && text->isSameTextAs(*a)) {
    done = true;
  } else {
    return makeList<RegexAlternationNode>(ctx, std::move(a), std::move(b));
  }
  return keptIf(done, std::move(a));
}

// ---- tables ----

template <auto Make, class... Nodes>
static RegexNode* takingOver(Context& ctx, Nodes*... operands) {
  // The operands are owned from here on, even if the call fails; the caller must not use them
  // again. A failure gives null.
  return Make(ctx, RegexTree(ctx, operands)...).give();
}

constinit const RegexNode::Statics RegexNode::statics = {
    .makeWeightedNode =
        [](Context& ctx, RegexNode* child, i32 value) {
          return makeWeightedNode(ctx, {ctx, child}, value).give();
        },
    .makeOptionalNode = &takingOver<&makeOptionalNode, RegexNode>,
    .concatRegexNodes = &takingOver<&concatRegexNodes, RegexNode, RegexNode>,
    .makePlusNode = &takingOver<&makePlusNode, RegexNode>,
    .makeReferenceNode = [](Context& ctx, const DefinitionEntry* entry) -> RegexNode* {
      // The entry is only borrowed, so it gets no owner here; `init` of the reference checks it
      // for null.
      return create<RegexReferenceNode>(ctx, entry).give();
    },
    .makeClassNode = [](Context& ctx) -> RegexNode* { return create<RegexNode560>(ctx).give(); },
    .makeStarNode = &takingOver<&makeStarNode, RegexNode>,
    .makeSymbolNode = slot<&makeSymbolNode>,
    .alternateRegexNodes = &takingOver<&alternateRegexNodes, RegexNode, RegexNode>,
};

}  // namespace tavorine
