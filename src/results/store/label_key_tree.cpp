/*
 * Keeps label alternatives in nodes that are found by key through a balanced search tree, while a
 * list holds the nodes in the order in which they were added. An entry packs either one symbol or
 * a run of equal blanks into its label, and its kind says which of them and in whose alphabet.
 * Entries are added first and given their labels afterwards by key. `copyTreeSymbols` moves them
 * to the store's own alphabet, after which `codeOfResultItem` takes the blanks from there too.
 */
#include "results/store/label_key_tree.h"

#include <utility>

#include "results/store/label_store.h"
#include "results/store/reserved_label_text.h"

namespace tavorine {

namespace {

constexpr u32 BlankBits = 2, BlankMask = 3;
// The run length shares a 16-bit label with two bits for the blank, so it ends at 16383. Three
// line breaks are stored as 3 << 2 | 0 = 12.
constexpr u32 MaximumRun = 0xFFFF >> BlankBits;

constexpr Label blankOf(const LabelEntry& entry) {
  return Label(LabelLineBreak + (entry.label & BlankMask));
}
constexpr bool isBlank(Label label) {
  return label >= LabelLineBreak && label <= LabelNoBreakSpace;
}

/// Takes labels of one alphabet over into another.
class SymbolCopier {
 public:
  SymbolCopier(Context& ctx, const HostAlphabet* from, HostAlphabet& to)
      : ctx_(ctx), from_(from), fromCount_(from ? from->labelCount(ctx) : 0), to_(to), text_(ctx) {}

  /// `LabelNone` for a label that is in no alphabet and has no text of its own.
  Label copy(Label label) {
    text_.length = 0;
    if (label < fromCount_) {
      if (!from_->textOfLabel(ctx_, label, text_)) return lose();
      if (text_.length == 0) return textlessLabel();
    } else {
      const i32 codePoint = codePointOfReservedLabel(label);
      // With a source alphabet, a label that is neither in it nor reserved becomes `LabelNone`
      // without counting as lost. With no source its text cannot be known, so it is a loss.
      if (codePoint < 0) return from_ ? LabelNone : lose();
      if (!emitCodePoint(ctx_, text_, codePoint)) return lose();
    }
    const Label copied = to_.addSymbol(ctx_, wholeTextCursor(utf8Text(ctx_, text_)));
    return copied == LabelNone ? lose() : copied;
  }

  bool lostText() const { return lost_; }

 private:
  Label lose() {
    lost_ = true;
    return LabelNone;
  }
  /// One for all of them.
  Label textlessLabel() {
    if (to_.reservedLabel2 == LabelNone) to_.reservedLabel2 = to_.addReservedLabel(ctx_);
    return to_.reservedLabel2 == LabelNone ? lose() : to_.reservedLabel2;
  }

  Context& ctx_;
  const HostAlphabet* from_;
  u32 fromCount_;
  HostAlphabet& to_;
  OwnedText text_;
  bool lost_ = false;
};

}  // namespace

constinit const LabelKeyTree::Statics LabelKeyTree::statics = {
    .clearLabelKeyTree = slot<&LabelKeyTree::clearLabelKeyTree>,
    .findLabelNode = slot<&LabelKeyTree::findLabelNode>,
    .addLabelEntry = slot<&LabelKeyTree::addLabelEntry>,
    .labelEntryOfKey = slot<&LabelKeyTree::labelEntryOfKey>,
    .setLabelEntryLabel = slot<&LabelKeyTree::setLabelEntryLabel>,
    .writeEntryLabels = slot<&LabelKeyTree::writeEntryLabels>,
    .dropLastLabelEntry = slot<&LabelKeyTree::dropLastLabelEntry>,
    .copyTreeSymbols = slot<&LabelKeyTree::copyTreeSymbols>,
};

Label codeOfResultItem(Context&, const LabelEntry& entry, const LabelHelper627& store) {
  if (!entry.isBlanks()) return entry.label;
  const Label blank = blankOf(entry);
  if ((entry.kind & LabelEntry::KindMask) == LabelEntry::Blanks) return blank;
  // Even after the move to the store's alphabet an entry keeps the packed form of its blanks; only
  // here is it turned into one of the store's own labels.
  const HostAlphabet& own = *store.symbolSet;
  return blank == LabelLineBreak      ? own.lineBreakLabel
         : blank == LabelSpace        ? own.spaceLabel
         : blank == LabelNoBreakSpace ? own.markLabel
                                      : LabelNone;
}

u32 labelCountOfEntry(Context&, const LabelEntry& entry) {
  return entry.isBlanks() ? entry.label >> BlankBits : 1;
}

void LabelNode::orderAlternatives(i32 chosen, AlternativeOrder& order) const {
  order.fill(
      entries.count(), chosen, [&](i32 i) { return entries[u32(i)].score; },
      [&](i32 a, i32 b) {
        const LabelEntry &one = entries[u32(a)], &other = entries[u32(b)];
        // Only the kind bits are compared, so entries that differ just in `OtherShapeClass` are
        // equal: (4 ^ 0) & 3 is 0.
        return one.label == other.label && ((one.kind ^ other.kind) & LabelEntry::KindMask) == 0;
      });
}

void LabelKeyTree::clearLabelKeyTree(Context&) {
  nodes_.clear();
  root_ = nullptr;
  markNew = 0;
}

LabelNode* LabelKeyTree::findLabelNode(Context&, PackedLabelKey key) const {
  const u64 wanted = key.node().bits();
  LabelNode* node = root_;
  while (node && node->key.bits() != wanted) node = wanted < node->key.bits() ? node->left_ : node->right_;
  return node;
}

/// Keeps the tree balanced by levels: a left child is one level below its parent, a right child at most one, and no two
/// right steps in a row stay on one level.
void LabelKeyTree::put(LabelNode*& tree, LabelNode* node) {
  if (!tree) {
    tree = node;
    return;
  }
  put(node->key.bits() < tree->key.bits() ? tree->left_ : tree->right_, node);
  // Turns right when a left child has its parent's level. This comes first because it can create
  // the two right steps that the next check removes.
  if (LabelNode* left = tree->left_; left && left->level_ == tree->level_) {
    tree->left_ = std::exchange(left->right_, tree);
    tree = left;
  }
  // Turns left and raises the middle node: keys 1, 2, 3 added in this order first hang to the
  // right on level 1, then 2 becomes the root on level 2 above 1 and 3.
  if (LabelNode* right = tree->right_; right && right->right_ && right->right_->level_ == tree->level_) {
    tree->right_ = std::exchange(right->left_, tree);
    right->level_++;
    tree = right;
  }
}

LabelNode* LabelKeyTree::nodeFor(Context& ctx, PackedLabelKey key) {
  // `put` sends equal keys to the right without noticing them, so this search is what keeps keys
  // unique.
  if (LabelNode* node = findLabelNode(ctx, key)) return node;
  LabelNode* node = nodes_.append(ctx, key.node());
  if (node) put(root_, node);
  return node;
}

i32 LabelKeyTree::addLabelEntry(Context& ctx, PackedLabelKey key, i32 tag, u8* existed) {
  if (existed) *existed = 0;
  LabelNode* node = nodeFor(ctx, key);
  if (!node) return -1;
  const u32 count = node->entries.count();
  for (u32 i = 0; tag != -1 && i < count; i++) {
    if (node->entries[i].tag != tag) continue;
    if (existed) *existed = 1;
    return i32(i);
  }
  LabelEntry entry;
  entry.tag = tag;
  if (markNew) entry.flags = LabelEntry::SecondPass;
  constexpr u32 maximum = 0x7FFF;  // a key cannot name more
  // -1 also means that the position is full. A node made above stays in the tree even when no
  // entry could be added, so readers must expect nodes without entries.
  return count < maximum && node->entries.append(ctx, entry) ? i32(count) : -1;
}

LabelEntry* LabelKeyTree::labelEntryOfKey(Context& ctx, PackedLabelKey key) const {
  LabelNode* node = findLabelNode(ctx, key);
  const i32 index = key.alternative();
  return node && index >= 0 && u32(index) < node->entries.count() ? &node->entries[u32(index)] : nullptr;
}

bool LabelKeyTree::setLabelEntryLabel(Context& ctx, PackedLabelKey key, std::span<const Label> labels) {
  LabelEntry* entry = labelEntryOfKey(ctx, key);
  if (!entry) return false;
  u8 kind = LabelEntry::Blanks;
  if (labels.empty()) {
    entry->label = 0;
  } else if (isBlank(labels[0])) {
    // An entry holds one kind of blank. Of a mixed run the first stands for all, but no line may be lost or made up.
    const size_t lineBreaks = size_t(std::ranges::count(labels, LabelLineBreak));
    // Of a space and two line breaks only the line breaks are kept, stored as 2 << 2 = 8. Longer
    // runs are cut to `MaximumRun`.
    const u32 run = u32(std::min<size_t>(lineBreaks ? lineBreaks : labels.size(), MaximumRun));
    entry->label = Label((lineBreaks ? 0 : labels[0] - LabelLineBreak) | run << BlankBits);
  } else {
    entry->label = labels[0];
    kind = LabelEntry::Symbol;
  }
  entry->kind = u8((entry->kind & ~LabelEntry::KindMask) | kind);
  return true;
}

Label* LabelKeyTree::writeEntryLabels(Context& ctx, const LabelHelper627& store, PackedLabelKey key, Label* start,
                                      Label* end) const {
  const LabelEntry* entry = labelEntryOfKey(ctx, key);
  if (!entry) return nullptr;
  const u32 count = labelCountOfEntry(ctx, *entry);
  if (end - start < ptrdiff_t(count)) return nullptr;
  // Filling from the back lets the returned start serve as the `end` for the label before it. A
  // run of none returns `end` itself, which is not a failure.
  std::fill(end - count, end, codeOfResultItem(ctx, *entry, store));
  return end - count;
}

void LabelKeyTree::dropLastLabelEntry(Context& ctx, PackedLabelKey key) {
  LabelNode* node = findLabelNode(ctx, key);
  if (node && !node->entries.empty()) node->entries.truncate(node->entries.count() - 1);
}

bool LabelKeyTree::copyTreeSymbols(Context& ctx, HostAlphabet& own, const HostAlphabet* source) {
  SymbolCopier symbols(ctx, source, own);
  for (LabelNode* node : nodes_.all()) {
    for (LabelEntry& entry : node->entries) {
      const u32 kind = entry.kind & LabelEntry::KindMask;
      if (kind == LabelEntry::Blanks) {
        // The packed blank stays as it is; a failure here shows only in `lostText`.
        symbols.copy(blankOf(entry));  // the alphabet remembers the labels of blanks itself
      } else if (kind == LabelEntry::Symbol) {
        entry.label = symbols.copy(entry.label);
      } else {
        continue;
      }
      // Turns 0 into 2 and 1 into 3, so that a second pass over the tree skips the entry.
      entry.kind |= LabelEntry::OwnSymbol;
    }
  }
  return !symbols.lostText();
}

}  // namespace tavorine
