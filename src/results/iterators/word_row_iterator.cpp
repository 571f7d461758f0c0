/*
 * Computes labels, flags and scores for a row of words, for texts and single words alike.
 * `forEachEntry` visits the entry behind each key in reading order; nothing is cached, so every
 * call looks the entries up again.
 */
#include "results/iterators/word_row_iterator.h"

namespace tavorine {

template <class Visit>
void WordRowIterator::forEachEntry(Context& ctx, const Visit& visit) {
  for (const WordSegment& segment : row_) {
    for (PackedLabelKey key : segment.word().keys) visit(*store()->keyTree.labelEntryOfKey(ctx, key));
  }
}

i32 WordRowIterator::labels(Context& ctx, Label* out) {
  u64 count = 0;
  forEachEntry(ctx, [&](const LabelEntry& entry) {
    const u32 length = labelCountOfEntry(ctx, entry);
    // `count` is where the next entry's labels start, and it grows in the sizing pass as well.
    if (out) std::fill_n(out + count, length, codeOfResultItem(ctx, entry, *store()));
    count += length;
  });
  const u64 bytes = count * sizeof(Label);
  // Counted in 64 bits, so a size that does not fit the return type is reported as -1.
  return bytes <= INT32_MAX ? i32(bytes) : -1;
}

i32 WordRowIterator::flags(Context& ctx) {
  u8 flags = 0;
  for (const WordSegment& segment : row_) flags |= segment.word().flags;
  forEachEntry(ctx, [&](const LabelEntry& entry) { flags |= entry.flags; });
  return flags;
}

f32 WordRowIterator::flagValue(Context& ctx) {
  u32 flagged = 0, all = 0;
  forEachEntry(ctx, [&](const LabelEntry& entry) {
    flagged += entry.isFlagged();
    all++;
  });
  return f32(flagged) / f32(all);
}

f32 WordRowIterator::lowestSecondScore(Context& ctx) {
  f32 lowest = 1;
  forEachEntry(ctx, [&](const LabelEntry& entry) {
    // Masked entries are passed over: 0.9, 0.4 and a masked 0.1 give 0.4.
    if ((entry.flags & LabelEntry::NoSecondScoreMask) == 0) lowest = std::min(lowest, entry.secondScore);
  });
  return lowest;
}

}  // namespace tavorine
