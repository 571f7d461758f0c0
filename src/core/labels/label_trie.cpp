/*
 * Grows a tree of label paths, merges other tries into it and can flatten it into a chain. Nodes
 * keep their addresses, so they link to each other by plain pointers. Insertion and merging go
 * down through `childFor`, which keeps siblings sorted and enters new labels in the alphabet;
 * merging, counting and measuring share the walk of `nextBelow`. `init` must come first, and
 * `linearizeTrie` last, since it reuses the sibling links.
 */
#include "core/labels/label_trie.h"

#include <algorithm>

namespace tavorine {

bool LabelTrie::init(Context& ctx, u8 layout) {
  layout_ = std::min<u8>(layout, 2);
  root_ = takeNode(ctx);
  return root_ != nullptr;
}

TrieNode* LabelTrie::takeNode(Context& ctx) {
  // A pool gets all its room at once and is left when full, so an append does not move nodes that
  // others point to. The 51st node opens the second pool.
  if (pools_.empty() || pools_.last().count() == PoolSize) {
    Pool pool;
    if (!pool.reserve(ctx, PoolSize) || !pools_.append(ctx, std::move(pool))) return nullptr;
  }
  Pool& pool = pools_.last();
  return pool.append(ctx, {}) ? &pool.last() : nullptr;
}

bool LabelTrie::addTrieLabel(Context& ctx, Label label, u16& position) {
  const Label* at = std::lower_bound(alphabet_.begin(), alphabet_.end(), label);
  position = u16(at - alphabet_.begin());
  if (at != alphabet_.end() && *at == label) return true;
  if (alphabet_.count() == MaxLabels) return ctx.fail(ErrorCapacityExhausted, MaxLabels);
  // One place stays free.
  return alphabet_.reserve(ctx, alphabet_.count() + 2) && alphabet_.insert(ctx, position, label);
}

/// The parent's child of that label, made when there is none.
TrieNode* LabelTrie::childFor(Context& ctx, TrieNode* parent, Label label, bool& isNew) {
  // `link` is the pointer that leads to the current child, in the parent or in a sibling, so one
  // assignment inserts at any place. With children 3 and 7, label 5 stops at the link inside 3 and
  // goes between them.
  TrieNode** link = &parent->firstChild;
  while (*link && (*link)->label < label) link = &(*link)->nextSibling;
  isNew = !*link || (*link)->label != label;
  if (!isNew) return *link;
  u16 position;
  // Both steps that can fail come before the tree is changed; a failure leaves at most an alphabet
  // entry without a node.
  if (!addTrieLabel(ctx, label, position)) return nullptr;
  TrieNode* node = takeNode(ctx);
  if (!node) return nullptr;
  node->parent = parent;
  node->label = label;
  node->nextSibling = *link;
  return *link = node;
}

void LabelTrie::setValues(TrieNode& node, u8 valueA, u8 valueB) const {
  if (layout_ >= 1) node.valueA = valueA;
  if (layout_ >= 2) node.valueB = valueB;
}

TrieNode* LabelTrie::insertTrieWord(Context& ctx, TrieNode* node, std::span<const Label> word, bool endOfWord,
                                    u8 valueA, u8 valueB) {
  if (word.empty()) return ctx.fail(ErrorInvalidArgument);
  if (!root_ || isChain_) return ctx.fail(ErrorInvalidOperation);
  if (!node) node = root_;
  bool isNew = false;
  for (Label label : word) {
    node = childFor(ctx, node, label, isNew);
    if (!node) return nullptr;
  }
  if (endOfWord) node->flags |= TrieNode::EndOfWord;
  // Inserting a word again replaces its values. A mere beginning sets them only if its last node
  // is new.
  if (endOfWord || isNew) setValues(*node, valueA, valueB);
  return node;
}

/// The next node of a walk through everything below `top`: children before siblings. `level` counts from `top`.
static const TrieNode* nextBelow(const TrieNode* top, const TrieNode* node, u32& level) {
  if (node->firstChild) {
    level++;
    return node->firstChild;
  }
  // From a leaf, climb until a node has a sibling. The climb stops at `top`, so the siblings of
  // `top` are not visited.
  for (; node != top; node = node->parent, level--) {
    if (node->nextSibling) return node->nextSibling;
  }
  return nullptr;
}

bool LabelTrie::mergeTrie(Context& ctx, TrieNode* node, const LabelTrie& other, const TrieNode* otherNode) {
  if (other.layout_ != layout_) return ctx.fail(ErrorNotReady, other.layout_);
  if (!root_ || isChain_ || !other.root_ || other.isChain_) return ctx.fail(ErrorInvalidOperation);
  // The whole alphabet is taken over, even labels that occur only outside the merged part.
  for (Label label : other.alphabet_) {
    u16 position;
    if (!addTrieLabel(ctx, label, position)) return false;
  }
  const TrieNode* top = otherNode ? otherNode : other.root_;
  TrieNode* own = node ? node : root_;  // stands for the other trie's node and goes up and down with it
  u32 level = 0, ownLevel = 0;
  for (const TrieNode* theirs = top; (theirs = nextBelow(top, theirs, level));) {
    // `own` must stand one level above the node to be matched. Going from level 3 to a node at
    // level 2 climbs twice, to level 1.
    for (; ownLevel >= level; ownLevel--) own = own->parent;
    bool isNew;
    own = childFor(ctx, own, theirs->label, isNew);
    if (!own) return false;
    ownLevel = level;
    own->flags |= theirs->flags;
    if (isNew) setValues(*own, theirs->valueA, theirs->valueB);
  }
  return true;
}

u32 LabelTrie::countTrieWords(const TrieNode* node) const {
  if (!root_ || isChain_) return 0;
  const TrieNode* top = node ? node : root_;
  u32 words = 0, level = 0;
  // The walk leaves `top` in its first step, so a word that ends at `top` itself is not counted.
  for (node = top; (node = nextBelow(top, node, level));) words += (node->flags & TrieNode::EndOfWord) != 0;
  return words;
}

u32 LabelTrie::trieDepth(const TrieNode* node) const {
  if (!root_ || isChain_) return 0;
  const TrieNode* top = node ? node : root_;
  u32 deepest = 0, level = 0;
  for (const TrieNode* below = top; (below = nextBelow(top, below, level));) deepest = std::max(deepest, level);
  // A given node counts as a level of its own, but the root carries no label. For a single word of
  // three labels, both null and the word's first node give 3.
  return node ? deepest + 1 : deepest;
}

u32 LabelTrie::linearizeTrie(Context& ctx) {
  if (!root_ || isChain_) return 0;
  u32 level = 0;
  // All child counts are checked before the first change, so a failure leaves the tree usable.
  for (const TrieNode* node = root_; node; node = nextBelow(root_, node, level)) {
    u32 children = 0;
    for (const TrieNode* child = node->firstChild; child; child = child->nextSibling) children++;
    if (children >= TrieNode::EndOfWord) {  // the flags have no room for more
      ctx.fail(ErrorCapacityExhausted, children);
      return 0;
    }
  }

  u32 nodes = 0;
  TrieNode* tail = root_;
  // `tail` is the end of the chain so far, and `node` follows behind it, hanging its children on
  // at `tail`. With children a and b of the root, c below a and d below b, the chain becomes root,
  // a, b, c, d.
  for (TrieNode* node = root_; node; node = node->nextSibling, nodes++) {
    if (node != root_) {
      // Each node is passed once, so its label is converted once: in an alphabet of 10, 20, 40,
      // label 40 becomes 2. The root has no label to convert.
      node->label = u16(std::lower_bound(alphabet_.begin(), alphabet_.end(), node->label) - alphabet_.begin());
    }
    if (!node->firstChild) continue;
    tail->nextSibling = node->firstChild;
    u16 children = 0;
    for (; tail->nextSibling; tail = tail->nextSibling) children++;
    node->flags |= children;
  }
  isChain_ = true;
  return nodes;
}

u32 LabelTrie::memorySize() const {
  u32 size = alphabet_.memorySize();
  for (const Pool& pool : pools_) size += pool.memorySize();
  return size;
}

}  // namespace tavorine
