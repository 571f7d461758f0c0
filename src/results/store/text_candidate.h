// One candidate of a result: a whole text, given as the word that it chooses at each of its word positions. The spaces
// between words are words of their own.
#pragma once

#include "results/store/word_positions.h"

namespace tavorine {

/// A word of a candidate.
struct WordSegment {
  WordPositionNode* position;
  i32 chosen;  ///< index into the position's words

  LabelHelper630& word() const { return position->words[u32(chosen)]; }
};

class ItemBoxHelper final : public Object {
 public:
  static constexpr u32 typeId = TypeId::TextCandidate;

  ItemBoxHelper() : Object{} {}
  bool init(Context&) { return true; }

  f32 score = 0;                ///< probability
  f32 attribute = 0;            ///< cost
  Array<WordSegment> segments;  ///< in reading order

  /// Puts a copy of the word before those that are there already. `last` is the vertex key where it ends, -1: where its
  /// labels do. `byInk` is for right-to-left text: digits, and words of scripts with capital letters, go where the ink
  /// has them. Null without memory; the segment stays there until another one is added.
  WordSegment* addWordToCandidate(Context&, LabelHelper627& store, const LabelHelper630& word, i32 last, bool byInk);
  i32 segmentCount(Context&) const { return i32(segments.count()); }
  WordSegment* segmentAt(Context&, i32 index);

  struct Statics {
    WordSegment* (*addWordToCandidate)(Context&, ItemBoxHelper*, LabelHelper627&, const LabelHelper630&, i32 last,
                                       u8 byInk);
    i32 (*segmentCount)(Context&, ItemBoxHelper*);
    WordSegment* (*segmentAt)(Context&, ItemBoxHelper*, i32 index);
  };
  static const Statics statics;
};

}  // namespace tavorine
