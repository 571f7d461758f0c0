/*
 * Builds a candidate's text from its end to its beginning, one word at a time. Each word is first
 * stored at the word position for its ink range, which candidates share, and the candidate then
 * keeps only a segment: a pointer to that position and the index of its word there. The positions
 * therefore have to outlive the candidate's use of its segments, and a word is read through the
 * position each time.
 */
#include "results/store/text_candidate.h"

#include <algorithm>

#include "results/store/ink_order.h"
#include "results/store/label_store.h"

namespace tavorine {

// Each slot wraps a method as a plain function that takes the object as a pointer after the
// context. The initializers have to stand in the order in which the struct declares its members.
constinit const ItemBoxHelper::Statics ItemBoxHelper::statics = {
    .addWordToCandidate = slot<&ItemBoxHelper::addWordToCandidate>,
    .segmentCount = slot<&ItemBoxHelper::segmentCount>,
    .segmentAt = slot<&ItemBoxHelper::segmentAt>,
};

WordSegment* ItemBoxHelper::addWordToCandidate(Context& ctx, LabelHelper627& store, const LabelHelper630& word,
                                               i32 last, bool byInk) {
  KeyRange range;
  word.wordRange(ctx, store, range);
  // Only the end is replaced; the beginning still comes from the word's first label. A word
  // without labels starts from the range {0, 0}.
  if (last != -1) range.last = last;
  WordPositionNode* position = store.wordPositions.wordPositionFor(ctx, range.first, range.last);
  // Room for the segment is made before the word is added to the position. After that the
  // insertion can't fail, so a word isn't left in the position for want of a segment to point to
  // it.
  if (!position || !segments.reserve(ctx, u64(segments.count()) + 1)) return nullptr;
  // The copy's index is kept and not its address, since the position's array of words may move as
  // it grows.
  const i32 chosen = position->addWordAlternative(ctx, store, word, byInk);
  if (chosen < 0) return nullptr;

  // Without `byInk` the new word goes to the front, which gives reading order as long as words
  // arrive from last to first. With it, the place is the number of segments that come before the
  // word; the stored copy is passed because its keys are already in order.
  const u32 place = byInk ? countWordsLeftOf(ctx, store, position->words[u32(chosen)], segments) : 0;
  segments.insertReserved(place, {position, chosen});
  // The space that was to follow the word comes before it now.
  WordSegment* begin = segments.data();
  // Only the segments before the new word turn, so its own place stays the same. With place 3,
  // [space, A, B, word] becomes [A, B, space, word]. At place 0 the space already follows the word
  // and nothing moves.
  if (place > 0 && begin->word().headKey.isDistance()) std::rotate(begin, begin + 1, begin + place);
  // This points into the array, so it holds only until the segments next change.
  return begin + place;
}

// Null for an index outside. The sign is tested before the cast, which would turn a negative index
// into a large one.
WordSegment* ItemBoxHelper::segmentAt(Context&, i32 index) {
  return index >= 0 && u32(index) < segments.count() ? &segments[u32(index)] : nullptr;
}

}  // namespace tavorine
