/*
 * Searches a tree depth-first for the first reference whose target is the former tree, and puts
 * that tree in its place. A node that is itself the reference is simply replaced. Under a list, a
 * former tree of the same kind gives its children to that list instead, which saves a level.
 * Heights are measured again on the way back up through the ancestors.
 */
#include "linguistic/grammar/definition_extension.h"

#include "linguistic/grammar/nodes/leaf_nodes.h"
#include "linguistic/grammar/nodes/list_nodes.h"
#include "linguistic/grammar/nodes/unary_nodes.h"

namespace tavorine {

namespace {

enum class Outcome { NotFound, Moved, Failed };

bool refersTo(RegexNode& node, const RegexTree& target) {
  // Compares identity, not content: an equal tree elsewhere is no match.
  const auto* reference = node.as<RegexReferenceNode>();
  return reference && &reference->target() == target.get();
}

/// Where the former tree is a list of the same kind as the one that refers to it, the two become one.
Outcome joinLists(Context& ctx, RegexListNode& list, u32 place, RegexTree& former) {
  const auto outcome = [](bool done) { return done ? Outcome::Moved : Outcome::Failed; };
  if (auto* sequence = list.as<RegexSequenceNode>()) {
    auto* other = former->as<RegexSequenceNode>();
    return other ? outcome(sequence->takeIn(ctx, place, *other)) : Outcome::NotFound;
  }
  auto& alternation = *list.as<RegexAlternationNode>();
  auto* weighted = former->as<RegexUnaryNode554>();
  auto* other = (weighted ? weighted->child() : former)->as<RegexAlternationNode>();
  if (!other) return Outcome::NotFound;
  return outcome(weighted ? alternation.takeInWeighted(ctx, place, former, *other)
                          : alternation.takeIn(ctx, place, *other));
}

Outcome moveInto(Context& ctx, RegexTree& tree, RegexTree& former) {
  if (refersTo(*tree, former)) {
    tree = std::move(former);
    return Outcome::Moved;
  }
  if (auto* unary = RegexUnaryNode::of(*tree)) {
    const Outcome outcome = moveInto(ctx, unary->child(), former);
    unary->measureHeight();
    return outcome;
  }
  auto* list = RegexListNode::of(*tree);
  for (u32 place = 0; list && place < list->children().size(); place++) {
    RegexTree& child = list->children()[place];
    Outcome outcome = refersTo(*child, former) ? joinLists(ctx, *list, place, former) : Outcome::NotFound;
    // A join replaces the list's array of children, so `child` must not be used after one. The
    // join has also set the list's height, which is why only the recursive case measures it.
    if (outcome == Outcome::NotFound) {
      outcome = moveInto(ctx, child, former);
      if (outcome == Outcome::Moved) list->measureHeight();
    }
    if (outcome != Outcome::NotFound) return outcome;
  }
  return Outcome::NotFound;
}

}  // namespace

bool extendDefinition(Context& ctx, RegexTree& tree, RegexTree& former) {
  // Only a join can fail. A tree without the reference counts as success, and `former` then still
  // holds its nodes.
  return moveInto(ctx, tree, former) != Outcome::Failed;
}

}  // namespace tavorine
