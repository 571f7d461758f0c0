/*
 * Gives the four nodes with a single child their two ways into an automaton. Building lets the
 * child make a whole automaton and then changes that in place; expanding hands the child an
 * automaton under construction, with further ends, a repetition or another level. The tables at
 * the end connect both ways to the calls in RegexNode.
 */
#include "linguistic/grammar/nodes/unary_nodes.h"

namespace tavorine {

bool RegexUnaryNode::init(Context& ctx, RegexNode* child) {
  // Checked before the child is taken, so after a refusal it still belongs to the caller.
  if (!riseAbove(ctx, child)) return false;
  child_ = {ctx, child};
  return true;
}

RegexUnaryNode* RegexUnaryNode::of(RegexNode& node) {
  // as() compares method tables and so matches exact classes only: a further class with one child
  // has to be added here.
  const bool isUnary = node.as<RegexOptionalNode>() || node.as<RegexPlusNode>() || node.as<RegexStarNode>() ||
                       node.as<RegexUnaryNode554>();
  return isUnary ? static_cast<RegexUnaryNode*>(&node) : nullptr;
}

template <class Change>
Owned<MutableAutomaton> RegexUnaryNode::buildChanged(Context& ctx, const HostAlphabet& alphabet, Change change) {
  Owned<MutableAutomaton> automaton = child_->buildAutomaton(ctx, alphabet);
  if (!automaton || !automaton->spend(ctx, automaton->arcs.count()) || !change(*automaton)) return {};
  return automaton;
}

Owned<MutableAutomaton> RegexOptionalNode::build(Context& ctx, const HostAlphabet& alphabet) {
  return buildChanged(ctx, alphabet, [&](MutableAutomaton& built) { return built.makeOptional(ctx); });
}

bool RegexOptionalNode::expand(Context& ctx, const NodeExpansion& at, bool repeat) {
  // Skipping the child means ending where it would begin: with sources {3} and a child that ends
  // in 7, the ends are 3 and 7.
  return at.ends.insertAll(ctx, at.sources) && child_->expandInto(ctx, at, repeat);
}

Owned<MutableAutomaton> RegexPlusNode::build(Context& ctx, const HostAlphabet& alphabet) {
  return buildChanged(ctx, alphabet, [&](MutableAutomaton& built) { return built.makePlus(ctx); });
}

bool RegexPlusNode::expand(Context& ctx, const NodeExpansion& at, bool) {
  // The child repeats anyway, so a repetition asked for from outside adds nothing: (a+)+ is a+.
  return child_->expandInto(ctx, at, true);
}

Owned<MutableAutomaton> RegexStarNode::build(Context& ctx, const HostAlphabet& alphabet) {
  return buildChanged(ctx, alphabet, [&](MutableAutomaton& built) { return built.makeStar(ctx); });
}

bool RegexStarNode::expand(Context& ctx, const NodeExpansion& at, bool) {
  return at.ends.insertAll(ctx, at.sources) && child_->expandInto(ctx, at, true);
}

bool RegexUnaryNode554::init(Context& ctx, RegexNode* child, i32 value) {
  // The sign turns, so a value of 127 becomes level -127. The value must not be -128, whose
  // opposite does not fit into an i8.
  level_ = i8(-i8(value));
  return RegexUnaryNode::init(ctx, child);
}

Owned<MutableAutomaton> RegexUnaryNode554::build(Context& ctx, const HostAlphabet& alphabet) {
  return buildChanged(ctx, alphabet, [&](MutableAutomaton& built) {
    // With level 0 the start's arcs keep what the child gave them.
    if (level_ != 0) built.setStartLevel(level_);
    return true;
  });
}

bool RegexUnaryNode554::expand(Context& ctx, const NodeExpansion& at, bool repeat) {
  // The level from outside is dropped here, which is why the innermost weight holds.
  return child_->expandInto(ctx, at.atLevel(level_), repeat);
}

constinit const RegexNode::Methods RegexOptionalNode::table = methodsFor<RegexOptionalNode>();
constinit const RegexNode::Methods RegexPlusNode::table = methodsFor<RegexPlusNode>();
constinit const RegexNode::Methods RegexStarNode::table = methodsFor<RegexStarNode>();
constinit const RegexNode::Methods RegexUnaryNode554::table = methodsFor<RegexUnaryNode554>();

}  // namespace tavorine
