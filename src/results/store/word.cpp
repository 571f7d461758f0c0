/*
 * Reads and extends a word as a chain of entries in the store's key tree. The head is the word's
 * last label, and each entry's `nextKey` leads one step towards the first, so whatever concerns
 * the beginning of the word has to walk the whole chain. The word owns none of the entries: its
 * methods need the store whose tree made the keys. Two small walkers do the stepping, one by
 * entries and one by single labels, since an entry may stand for several labels.
 */
#include "results/store/word.h"

#include <utility>

#include "results/store/label_store.h"

namespace tavorine {

// Callers of these slots see plain functions: the object comes as a pointer, and a bool result is
// declared as i32. The order follows the struct's declaration.
constinit const LabelHelper630::Statics LabelHelper630::statics = {
    .resetWord = slot<&LabelHelper630::resetWord>,
    .lastKeyOfChain = slot<&LabelHelper630::lastKeyOfChain>,
    .chainLength = slot<&LabelHelper630::chainLength>,
    .wordLabelCount = slot<&LabelHelper630::wordLabelCount>,
    .addWordKey = slot<&LabelHelper630::addWordKey>,
    .setWordLastLabel = slot<&LabelHelper630::setWordLastLabel>,
    .wordRange = slot<&LabelHelper630::wordRange>,
    .wordKeyAt = slot<&LabelHelper630::wordKeyAt>,
    .wordFirstLabel = slot<&LabelHelper630::wordFirstLabel>,
    .wordLastLabel = slot<&LabelHelper630::wordLastLabel>,
    .sameWord = slot<&LabelHelper630::sameWord>,
};

namespace {

/// Walks a word's labels from the last to the first.
class Chain {
 public:
  // The walk stands on the head as soon as it is made, so a loop tests it before the first step.
  // An empty word gives a walk that is over at once.
  Chain(Context& ctx, const LabelHelper627& store, PackedLabelKey head) : ctx_(ctx), tree_(store.keyTree) { go(head); }
  explicit operator bool() const { return entry_ != nullptr; }
  const LabelEntry& operator*() const { return *entry_; }
  PackedLabelKey key() const { return key_; }
  // Needs a current entry; past the end there is none to read the next key from.
  void step() { go(entry_->nextKey); }

 private:
  void go(PackedLabelKey key) {
    key_ = key;
    // The walk ends at a key that is none, and just the same at one for which the tree gives no
    // entry. The none key is caught here and not looked up.
    entry_ = key.isNone() ? nullptr : tree_.labelEntryOfKey(ctx_, key);
  }
  Context& ctx_;
  const LabelKeyTree& tree_;
  PackedLabelKey key_;
  const LabelEntry* entry_;
};

/// The same, one label at a time.
class LabelsBackwards {
 public:
  LabelsBackwards(Context& ctx, const LabelHelper627& store, PackedLabelKey head)
      : ctx_(ctx), store_(store), chain_(ctx, store, head) {}
  /// False at the word's beginning.
  bool next(Label& label) {
    // Loads entries until one has labels to give; an entry that counts zero labels is passed over.
    // The step comes after the label and its count are saved, so the chain already stands on the
    // following entry while the saved label is handed out. An entry with count 3 answers three
    // calls with the same label.
    for (; left_ == 0; chain_.step()) {
      // Here `label` is left as it was, and later calls give false again.
      if (!chain_) return false;
      left_ = labelCountOfEntry(ctx_, *chain_);
      label_ = codeOfResultItem(ctx_, *chain_, store_);
    }
    left_--;
    label = label_;
    return true;
  }

 private:
  Context& ctx_;
  const LabelHelper627& store_;
  Chain chain_;
  u32 left_ = 0;
  Label label_ = LabelNone;
};

// For a single key, without a walk. A missing entry gives LabelNone, which is how a word without
// labels answers.
Label codeOfKey(Context& ctx, const LabelHelper627& store, PackedLabelKey key) {
  const LabelEntry* entry = store.keyTree.labelEntryOfKey(ctx, key);
  return entry ? codeOfResultItem(ctx, *entry, store) : LabelNone;
}

}  // namespace

// Lets go of the chain without touching the tree: entries added for the previous word stay in the
// store, where copies of that word may still use them. With the head at none, the next
// `addWordKey` sets a new one.
void LabelHelper630::resetWord(Context&) {
  headKey = {};
  score = 1;
  keys.clear();
  resourceIndex = FromNowhere;
  flags = 0;
}

// Remembers each key before stepping on, so what remains is the key farthest from the head. For a
// word of one label that is the head itself, and for an empty word none.
PackedLabelKey LabelHelper630::lastKeyOfChain(Context& ctx, const LabelHelper627& store) const {
  PackedLabelKey last;
  for (Chain chain(ctx, store, headKey); chain; chain.step()) last = chain.key();
  return last;
}

// Counts entries and not labels: an entry that stands for three labels counts once here and three
// times in `wordLabelCount`. `addWordAlternative` relies on this number for the size of its key
// array.
i32 LabelHelper630::chainLength(Context& ctx, const LabelHelper627& store) const {
  i32 length = 0;
  for (Chain chain(ctx, store, headKey); chain; chain.step()) length++;
  return length;
}

u32 LabelHelper630::wordLabelCount(Context& ctx, const LabelHelper627& store) const {
  u32 count = 0;
  for (Chain chain(ctx, store, headKey); chain; chain.step()) count += labelCountOfEntry(ctx, *chain);
  return count;
}

i32 LabelHelper630::addWordKey(Context& ctx, LabelHelper627& store, PackedLabelKey key, i32 tag, u8* existed) {
  const i32 index = store.keyTree.addLabelEntry(ctx, key, tag, existed);
  // The index is known only after the entry is added, and the head must carry it to name this
  // alternative and not just the position. On failure the head stays as it was, so a later key can
  // still become the head.
  if (index >= 0 && headKey.isNone()) headKey = key.withAlternative(index);
  return index;
}

bool LabelHelper630::setWordLastLabel(Context& ctx, LabelHelper627& store, std::span<const Label> labels) {
  // The key written to is the far end of the chain, the first in reading order, and it is found by
  // a full walk on each call. Only in a word of one key is that also the head.
  return store.keyTree.setLabelEntryLabel(ctx, lastKeyOfChain(ctx, store), labels);
}

PackedLabelKey LabelHelper630::wordRange(Context& ctx, const LabelHelper627& store, KeyRange& range) const {
  const PackedLabelKey firstLabel = lastKeyOfChain(ctx, store);
  // An empty word gives {0, 0}, which could also be a real range; the returned none key tells them
  // apart.
  if (firstLabel.isNone()) {
    range = {};
    return firstLabel;
  }
  // The chain runs backwards, so the lower end comes from its last key and the upper end from its
  // head.
  range.first = inkRangeOfKey(ctx, firstLabel, store.recognizer).first;
  range.last = inkRangeOfKey(ctx, headKey, store.recognizer).last;
  // `inkRangeOfKey` gives a lone space in ascending order, say {4, 7}; it becomes {7, 4}, which
  // marks a separator. A space inside a longer word leaves the order alone.
  if (firstLabel == headKey && headKey.isDistance()) std::swap(range.first, range.last);
  return firstLabel;
}

// Reads the stored array and not the chain. A word that a decoder is still building has not had it
// filled, so it gives none for every index; a copy in a word position has its keys here, in ink
// order if that was asked for.
PackedLabelKey LabelHelper630::wordKeyAt(Context&, const LabelHelper627&, i32 index) const {
  return index >= 0 && u32(index) < keys.count() ? keys[u32(index)] : PackedLabelKey();
}

// Costs a walk over the chain, while `wordLastLabel` looks up just the head.
Label LabelHelper630::wordFirstLabel(Context& ctx, const LabelHelper627& store) const {
  return codeOfKey(ctx, store, lastKeyOfChain(ctx, store));
}

Label LabelHelper630::wordLastLabel(Context& ctx, const LabelHelper627& store) const {
  return codeOfKey(ctx, store, headKey);
}

// Compares the words as rows of single labels from the end, so one entry that stands for two
// labels equals two entries with that label. Scores, keys and resources play no part.
bool LabelHelper630::sameWord(Context& ctx, const LabelHelper630& other, const LabelHelper627& store) const {
  // The exclusive or leaves the bits in which the words differ. The same text with different
  // `SecondPass` flags counts as two words; flags of the entries are not looked at.
  if ((flags ^ other.flags) & LabelEntry::SecondPass) return false;
  LabelsBackwards mine(ctx, store, headKey), theirs(ctx, store, other.headKey);
  for (Label label = LabelNone, otherLabel = LabelNone;;) {
    const bool more = mine.next(label);
    // One word has run out before the other, as when one is the ending of the other. This is
    // tested before the labels, since a walk that is over leaves its label at the previous value.
    if (more != theirs.next(otherLabel)) return false;
    if (!more) return true;
    if (label != otherLabel) return false;
  }
}

}  // namespace tavorine
