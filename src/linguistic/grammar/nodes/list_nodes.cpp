/*
 * Holds and expands the nodes with several children. A sequence hands the states reached by one
 * child to the next as sources, while an alternation gives all its children the same sources and
 * ends. Either can also take in another list of its own kind in place of one child, so that a
 * growing definition stays flat. Those operations reserve all memory before they move a child, and
 * they set the height anew.
 */
#include "linguistic/grammar/nodes/list_nodes.h"

#include "core/remove_if.h"
#include "linguistic/grammar/nodes/automaton_builder.h"
#include "linguistic/grammar/nodes/leaf_nodes.h"
#include "linguistic/grammar/nodes/unary_nodes.h"

namespace tavorine {

// ---- both kinds ----

bool RegexListNode::init(Context& ctx, RegexNode* first, RegexNode* second) {
  // All that can fail comes before the children get their owners, so after a failure both still
  // belong to the caller.
  if (!riseAbove(ctx, first) || !riseAbove(ctx, second) || !children_.reserve(ctx, 2)) return false;
  children_.appendReserved({ctx, first});
  children_.appendReserved({ctx, second});
  return true;
}

RegexListNode* RegexListNode::of(RegexNode& node) {
  const bool isList = node.as<RegexSequenceNode>() || node.as<RegexAlternationNode>();
  return isList ? static_cast<RegexListNode*>(&node) : nullptr;
}

bool RegexListNode::appendChild(Context& ctx, RegexNode* child) {
  return spliceChildren(ctx, children_.count(), 0, &child, 1);
}

bool RegexListNode::adopt(Context& ctx, RegexTree& child) {
  // For a moment the list and `child` both own the node. Without the `give` that follows, it would
  // be freed twice.
  if (!appendChild(ctx, child.get())) return false;
  (void)child.give();
  return true;
}

// All checks and the reservation come before the first change, so a failure leaves the children as
// they were. The height only rises here, and after a removal it may be greater than needed until
// `measureHeight` runs.
bool RegexListNode::spliceChildren(Context& ctx, u32 position, u32 removeCount, RegexNode* const* items, u32 count) {
  if (position > children_.count()) return ctx.fail(ErrorInvalidArgument, position);
  // With 10 children, position 8 and a count of 5, only 2 are removed.
  removeCount = std::min(removeCount, children_.count() - position);
  for (u32 i = 0; items && i < count; i++) {
    if (items[i] && !riseAbove(ctx, items[i])) return false;
  }
  if (!children_.reserve(ctx, u64(children_.count() - removeCount) + count)) return false;
  // Lets go of the nodes without destroying them, since they are the caller's from now on.
  for (RegexTree& removed : children_.all().subspan(position, removeCount)) (void)removed.give();
  children_.remove(position, removeCount);
  for (u32 i = 0; i < count; i++) children_.insertReserved(position + i, {ctx, items ? items[i] : nullptr});
  return true;
}

void RegexListNode::dropNullChildren(Context&) {
  removeIf(children_, [](const RegexTree& child) { return !child; });
}

void RegexListNode::measureHeight() {
  height_ = 1;
  for (const RegexTree& child : children_) height_ = std::max(height_, child->height() + 1);
}

bool RegexListNode::hasOnlyStrings(Context& ctx) {
  return std::ranges::all_of(children_, [&](RegexTree& child) { return child->isStringSet(ctx); });
}

// ---- one after the other ----

namespace {

/// Where all that came before may be missing, the child has the first symbols of the sequence and gets its level.
bool expandLaterChild(Context& ctx, RegexNode& child, const NodeExpansion& at, const SortedIntSet& sequenceSources) {
  if (at.level == 0) return child.expandInto(ctx, at);
  // A state that is also a source of the sequence means that nothing has been read yet. With
  // sequence sources {0} and reached states {0, 4}, the child's arcs from 0 get the level and
  // those from 4 get level 0. At level 0 both halves would be alike, so no split is made.
  SortedIntSet atStart, later;
  for (i32 state : at.sources) {
    if (!(sequenceSources.contains(state) ? atStart : later).insert(ctx, state)) return false;
  }
  return child.expandInto(ctx, at.between(atStart, at.ends)) &&
         child.expandInto(ctx, at.between(later, at.ends).atLevel(0));
}

/// The children of a sequence whose strings are still to be entered, and what follows the last.
struct RestOfSequence {
  std::span<RegexTree> children;
  RegexNode::StringEnd atEnd;
  void* user;

  // Serves as the callback at the end of each child's strings, and so enters every combination:
  // for (a|b)(c|d) it goes on to c and d once after a and once after b. `rest` lives on the stack,
  // which is enough because the callbacks run before `insertStrings` returns.
  static i32 enter(Context& ctx, AutomatonBuilder* trie, u32 node, void* self) {
    const auto& [children, atEnd, user] = *static_cast<const RestOfSequence*>(self);
    if (children.empty()) return atEnd(ctx, trie, node, user);
    RestOfSequence rest = {children.subspan(1), atEnd, user};
    return children[0]->insertStrings(ctx, trie, node, &enter, &rest);
  }
};

}  // namespace

bool RegexSequenceNode::takeIn(Context& ctx, u32 place, RegexSequenceNode& other) {
  // The other list is the long one, and stays where it is.
  Array<RegexTree>& list = other.children_;
  if (!list.reserve(ctx, u64(list.count()) + children_.count())) return false;
  height_ = other.height_;
  // Own children before `place` go to the front one by one, and those after it to the end. [A,
  // ref, B] with `place` 1 and [X, Y] gives [A, X, Y, B]. The child at `place` is dropped, and its
  // height no longer counts.
  for (u32 i = 0; i < children_.count(); i++) {
    if (i == place) continue;
    height_ = std::max(height_, children_[i]->height() + 1);
    list.insertReserved(i < place ? i : list.count(), std::move(children_[i]));
  }
  children_ = std::move(list);
  return true;
}

bool RegexSequenceNode::expand(Context& ctx, const NodeExpansion& where, bool repeat) {
  return where.withLoops(ctx, repeat, [&](const NodeExpansion& at) {
    SortedIntSet reached;
    for (u32 i = 0; i < children_.count(); i++) {
      SortedIntSet next;
      // The last child writes straight into the ends of the whole sequence; the others fill a set
      // that becomes the sources of the next.
      SortedIntSet& ends = i + 1 == children_.count() ? at.ends : next;
      const NodeExpansion later = at.between(reached, ends).atLevel(repeat ? 0 : at.level);
      const bool done = i == 0 ? children_[i]->expandInto(ctx, at.between(at.sources, ends))
                               : expandLaterChild(ctx, *children_[i], later, at.sources);
      if (!done) return false;
      reached = std::move(next);
    }
    return true;
  });
}

bool RegexSequenceNode::enterStrings(Context& ctx, AutomatonBuilder* trie, u32 node, StringEnd atEnd, void* user) {
  // Each child calls the next.
  if (children_.count() > MaxHeight) return ctx.fail(ErrorSyntaxTooComplex, children_.count());
  RestOfSequence all = {children_, atEnd, user};
  return RestOfSequence::enter(ctx, trie, node, &all) != 0;
}

// ---- one of them ----

namespace {

/// Expands a long list. Its texts share their beginnings, in one trie for each level, so that whatever leads into the
/// list needs an arc for each first symbol and not for each text.
class LongListExpansion {
 public:
  LongListExpansion(Context& ctx, const NodeExpansion& at) : ctx_(ctx), at_(at) {}

  // Everything but the texts is expanded during the first walk. The texts are then sorted by
  // level, and each run of equal levels gets one trie: levels 3, 0, 3 give a trie for the second
  // text and one for the first and third. The place as second key keeps texts of one level in
  // their order.
  bool run(RegexNode& list) {
    if (!expandAllButTexts(list, at_.level)) return false;
    std::ranges::sort(texts_, {}, [](const Text& text) { return std::pair(text.level, text.place); });
    for (const Text* text = texts_.begin(); text != texts_.end();) {
      const i8 level = text->level;
      const Owned<AutomatonBuilder> trie = create<AutomatonBuilder>(ctx_);
      if (!trie) return false;
      for (; text != texts_.end() && text->level == level; text++) {
        if (!at_.automaton.spend(ctx_, text->node->labels().size()) || !trie->addTrieString(ctx_, text->node)) {
          return false;
        }
      }
      if (!trie->expandInto(ctx_, at_.atLevel(level))) return false;
    }
    return true;
  }

 private:
  struct Text {
    i8 level;
    u32 place;
    RegexSymbolNode* node;
  };

  bool expandAllButTexts(RegexNode& node, i8 level) {
    if (!at_.automaton.spend(ctx_, 1)) return false;
    if (auto* text = node.as<RegexSymbolNode>()) return texts_.append(ctx_, {level, texts_.count(), text});
    // The inner weight replaces the level from outside and is not added to it. Under a weight of
    // level 4, a text with its own weight of level 7 is collected with 7, its plain neighbours
    // with 4.
    if (auto* weighted = node.as<RegexUnaryNode554>()) return expandAllButTexts(*weighted->child(), weighted->level());
    auto* list = node.as<RegexAlternationNode>();
    if (!list) return node.expandInto(ctx_, at_.atLevel(level));
    return std::ranges::all_of(list->children(), [&](RegexTree& child) { return expandAllButTexts(*child, level); });
  }

  Context& ctx_;
  const NodeExpansion& at_;
  Array<Text> texts_;
};

}  // namespace

bool RegexAlternationNode::addAlternative(Context& ctx, RegexTree& other) {
  if (auto* list = other->as<RegexAlternationNode>()) {
    // A nested list is taken over child by child. A failure midway leaves the earlier children in
    // this list.
    return std::ranges::all_of(list->children_, [&](RegexTree& child) { return addAlternative(ctx, child); });
  }
  const auto* text = other->as<RegexSymbolNode>();
  // A known text counts as success but is not taken over, so it stays with its owner. With 33
  // children or more the comparison is skipped.
  const bool isKnown = text && children_.count() <= FewChildren &&
                       std::ranges::any_of(children_, [&](RegexTree& child) { return text->isSameTextAs(*child); });
  return isKnown || adopt(ctx, other);
}

void RegexAlternationNode::putBehind(Array<RegexTree> list, u32 heightAboveList, u32 droppedPlace) {
  // The dropped child must go before the height is measured, or it would still count. The appends
  // after that take no memory, so `list` must already have room for the remaining children.
  children_.remove(droppedPlace);
  measureHeight();
  height_ = std::max(height_, heightAboveList);
  for (RegexTree& child : children_) list.appendReserved(std::move(child));
  children_ = std::move(list);
}

bool RegexAlternationNode::takeIn(Context& ctx, u32 place, RegexAlternationNode& other) {
  if (!other.children_.reserve(ctx, u64(other.children_.count()) + children_.count())) return false;
  // The other list's children stay at the front, so its count of weighted ones holds here too.
  weightedAtFront_ = other.weightedAtFront_;
  putBehind(std::move(other.children_), other.height_, place);
  return true;
}

/// Whatever has a level of its own takes no notice of one around it. So a list that grows word by word, each with a
/// weight, need not nest.
bool RegexAlternationNode::takeInWeighted(Context& ctx, u32 place, RegexTree& weighted, RegexAlternationNode& other) {
  const u32 count = other.children_.count();
  // Children known to have a weight need no second look, so repeated growth does not walk them
  // each time.
  u32 kept = std::min(other.weightedAtFront_, count);
  Array<RegexTree> plain;
  // Room for the worst case: either all children have weights, or at least one plain child makes
  // way for the weight node that is appended.
  if (!plain.reserve(ctx, count - kept) || !other.children_.reserve(ctx, u64(count) + children_.count())) return false;

  Array<RegexTree> list = std::move(other.children_);
  // From [w1 a, b, w2 c] with one known at the front, b goes to `plain` and w2 c moves to place 1.
  // The result is [w1 a, w2 c, weight over (b)], followed by this node's own children, and the new
  // count at the front is 3.
  for (u32 i = kept; i < count; i++) {
    if (list[i]->as<RegexUnaryNode554>()) {
      list[kept++] = std::move(list[i]);
    } else {
      plain.appendReserved(std::move(list[i]));
    }
  }
  list.truncate(kept);
  u32 heightAboveList = other.height_;
  if (!plain.empty()) {
    other.children_ = std::move(plain);
    other.weightedAtFront_ = 0;
    // The order matters: the weight's height follows from that of the list below it, and this
    // node's from the weight's.
    other.measureHeight();
    weighted->as<RegexUnaryNode554>()->measureHeight();
    heightAboveList = std::max(heightAboveList, weighted->height() + 1);
    list.appendReserved(std::move(weighted));
  }
  weightedAtFront_ = list.count();
  putBehind(std::move(list), heightAboveList, place);
  return true;
}

bool RegexAlternationNode::expand(Context& ctx, const NodeExpansion& where, bool repeat) {
  return where.withLoops(ctx, repeat, [&](const NodeExpansion& at) {
    if (children_.count() > FewChildren) return LongListExpansion(ctx, at).run(*this);
    return std::ranges::all_of(children_, [&](RegexTree& child) { return child->expandInto(ctx, at); });
  });
}

bool RegexAlternationNode::enterStrings(Context& ctx, AutomatonBuilder* trie, u32 node, StringEnd atEnd, void* user) {
  // Each child starts from the same trie node, so equal beginnings fall on the same path.
  return std::ranges::all_of(children_,
                             [&](RegexTree& child) { return child->insertStrings(ctx, trie, node, atEnd, user); });
}

// ---- tables ----

constinit const RegexListNode::Statics RegexListNode::statics = {
    .appendChild = slot<&RegexListNode::appendChild>,
    .spliceChildren = slot<&RegexListNode::spliceChildren>,
    .dropNullChildren = slot<&RegexListNode::dropNullChildren>,
};
constinit const RegexNode::Methods RegexSequenceNode::table = methodsFor<RegexSequenceNode>();
constinit const RegexNode::Methods RegexAlternationNode::table = methodsFor<RegexAlternationNode>();

}  // namespace tavorine
