/*
 * Grows expression trees by joining them in sequence or as alternatives, and simplifies while
 * doing so. Sequences and choices take in the parts of their own kind instead of nesting them,
 * which keeps trees low. Each new alternative goes through addPossibility, which drops known
 * words, moves long word lists into a trie and leaves weighted parts to addWeighted. Children are
 * added by adopt, which guards the height; only gatherWords puts one in directly.
 */
#include "linguistic/grammar/regex_node.h"

#include <algorithm>

namespace tavorine {

namespace {

/// A choice with more words than this keeps them in a tree: comparing each new one with all others would take too long.
constexpr u32 FewWords = 32;

bool addWord(Context& ctx, WordTrie& words, std::span<const Label> word) {
  // A result of 0 is a failure. Marking the end of a word a second time changes nothing, so
  // duplicates vanish here.
  const u32 end = words.add(ctx, word);
  return end != 0 && (words[end].isWord = true);
}

}  // namespace

RegexNode RegexNode::ofKind(Kind kind) {
  RegexNode node;
  node.kind = kind;
  return node;
}

bool RegexNode::refer(Context& ctx, const Counted<RegexNode>& target) {
  // Tested before the node is overwritten. A target of height 499 is the highest that fits; the
  // reference then has 500.
  if (target->height >= MaxHeight) return ctx.fail(ErrorSyntaxTooComplex, target->height);
  *this = ofKind(Kind::Reference);
  height = u16(target->height + 1);
  definition = target;
  return true;
}

bool RegexNode::adopt(Context& ctx, RegexNode child) {
  if (child.height >= MaxHeight) return ctx.fail(ErrorSyntaxTooComplex, child.height);
  // The height only rises: once a child has been removed it may be more than the tree needs, but
  // not less.
  height = std::max(height, u16(child.height + 1));
  return children.append(ctx, std::move(child));
}

bool RegexNode::wrap(Context& ctx, Kind outerKind, i8 outerLevel) {
  RegexNode outer = ofKind(outerKind);
  outer.level = outerLevel;
  // The node is moved away before adopt can refuse it, so a failure leaves it emptied.
  if (!outer.adopt(ctx, std::move(*this))) return false;
  *this = std::move(outer);
  return true;
}

bool RegexNode::addToClass(Context& ctx, Label label) {
  // The binary search relies on ascending labels, and inserting at the place it finds keeps them
  // so: 7 goes into {2, 5, 9} at index 2, while 5 is found and not added again.
  const Label* at = std::lower_bound(labels.begin(), labels.end(), label);
  return (at != labels.end() && *at == label) || labels.insert(ctx, u32(at - labels.begin()), label);
}

bool RegexNode::concatenate(Context& ctx, RegexNode next) {
  if (!next) return true;
  if (!*this) {
    *this = std::move(next);
    return true;
  }
  if (kind == Kind::Text && next.kind == Kind::Text) return labels.appendAll(ctx, next.labels);
  // Wrapping makes the present node the first child, so the list has a last child to look at
  // below.
  if (kind != Kind::Sequence && !wrap(ctx, Kind::Sequence)) return false;
  if (next.kind == Kind::Sequence) {
    return std::ranges::all_of(next.children, [&](RegexNode& child) { return adopt(ctx, std::move(child)); });
  }
  if (next.kind == Kind::Text && children.last().kind == Kind::Text) {
    return children.last().labels.appendAll(ctx, next.labels);
  }
  return adopt(ctx, std::move(next));
}

bool RegexNode::alternate(Context& ctx, RegexNode other) {
  if (!other) return true;
  if (!*this) {
    *this = std::move(other);
    return true;
  }
  // The longer list takes the other one in.
  if (other.kind == Kind::Choice && (kind != Kind::Choice || children.count() < other.children.count())) {
    std::swap(*this, other);
  }
  // The argument is complete before the call begins, so addPossibility already finds an empty
  // choice here and sorts the former node in like any other possibility.
  if (kind != Kind::Choice && !addPossibility(ctx, std::exchange(*this, ofKind(Kind::Choice)))) return false;
  if (other.kind == Kind::Choice) {
    return std::ranges::all_of(other.children, [&](RegexNode& child) { return addPossibility(ctx, std::move(child)); });
  }
  return addPossibility(ctx, std::move(other));
}

/// The words of a choice, where it has any, are its first child.
bool RegexNode::addPossibility(Context& ctx, RegexNode other) {
  if (other.kind == Kind::Weighted) return addWeighted(ctx, std::move(other));
  const bool hasWords = !children.empty() && children[0].kind == Kind::Words;
  if (other.kind == Kind::Text) {
    if (hasWords) return addWord(ctx, *children[0].words, other.labels);
    const bool isKnown = std::ranges::any_of(children, [&](const RegexNode& child) {
      return child.kind == Kind::Text && std::ranges::equal(child.labels, other.labels);
    });
    // All children count, not just texts: the text that becomes the 33rd child has the words
    // gathered. From then on new ones go straight into the trie, without the comparison above.
    return isKnown || (adopt(ctx, std::move(other)) && (children.count() <= FewWords || gatherWords(ctx)));
  }
  if (other.kind != Kind::Words) return adopt(ctx, std::move(other));
  if (!hasWords) {
    if (!adopt(ctx, std::move(other))) return false;
    // Adopted at the end, the words change places with the first child, where the other calls look
    // for them.
    std::swap(children[0], children.last());
    return true;
  }
  // The trie with fewer nodes is merged into the larger one, which leaves less to walk.
  if (children[0].words->nodeCount() < other.words->nodeCount()) std::swap(children[0], other);
  return children[0].words->merge(ctx, *other.words);
}

/// Whatever has a level of its own takes no notice of one around it. So one possibility for each level is enough, also
/// for a list that grows word by word, each with a weight.
bool RegexNode::addWeighted(Context& ctx, RegexNode other) {
  // Collects what has no weight of its own. With level -64 around the choice of a and a b of level
  // 32, b moves out into this choice and keeps 32, and only a is collected for -64.
  RegexNode weighted;
  const auto add = [&](RegexNode& part) {
    return part.kind == Kind::Weighted ? addWeighted(ctx, std::move(part)) : weighted.alternate(ctx, std::move(part));
  };
  RegexNode& inner = other.children[0];
  if (!(inner.kind == Kind::Choice ? std::ranges::all_of(inner.children, add) : add(inner))) return false;
  if (!weighted) return true;

  // Searched only now, as the nested calls above may have added or removed children. The
  // possibility found is taken out, joined with the new part and adopted again, so that its new
  // height is checked too: cat and then dog at the same level end up as one weighted choice of
  // both.
  RegexNode* known = std::ranges::find_if(
      children, [&](const RegexNode& child) { return child.kind == Kind::Weighted && child.level == other.level; });
  if (known != children.end()) {
    RegexNode before = std::move(known->children[0]);
    children.remove(u32(known - children.begin()));
    if (!before.alternate(ctx, std::exchange(weighted, {}))) return false;
    weighted = std::move(before);
  }
  return weighted.wrap(ctx, Kind::Weighted, other.level) && adopt(ctx, std::move(weighted));
}

bool RegexNode::gatherWords(Context& ctx) {
  RegexNode gathered = ofKind(Kind::Words);
  gathered.words = Counted<WordTrie>::make(ctx);
  if (!gathered.words || !gathered.words->init(ctx)) return false;
  u32 others = 0;
  for (RegexNode& child : children) {
    // Other children move to the front in their order, each changing places with a text that is
    // already in the trie, or with itself. From text, star, text, class remain star and class; the
    // rest is cut off and the words go in front.
    if (child.kind != Kind::Text) {
      std::swap(children[others++], child);
    } else if (!addWord(ctx, *gathered.words, child.labels)) {
      return false;
    }
  }
  children.truncate(others);
  return children.insert(ctx, 0, std::move(gathered));
}

}  // namespace tavorine
