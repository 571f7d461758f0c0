// The hypotheses that survived at the newest positions. They lie in a ring, so that the memory does not grow with the
// input: before a position is overwritten it must be settled.
#pragma once

#include "decoders/lexical/hypothesis.h"
#include "decoders/lexical/store_shape.h"
#include "decoders/position_blocks.h"

namespace tavorine {

/// A way to read the input up to a position that asks no graph.
struct FreeReading {
  Cost score;
  i32 labelPosition;  ///< these as in a hypothesis
  u16 labelHypothesis, hypothesis;
  Label label;
  i8 slot;
};

/// Hypotheses within words have the indices from 0, word ends those from the beam's width.
class StoredPosition {
 public:
  SearchHypothesis& operator[](u32 index) { return records_[index]; }
  PathAlternatives texts(u32 index) { return {texts_ + index * textCount_, textCount_}; }
  /// Only hypotheses within words have these.
  PathAlternatives words(u32 index) { return {words_ + index * wordCount_, wordCount_}; }

  bool isWordEnd(u32 index) const { return index >= firstWordEnd; }
  template <class Visit>
  void forEachIndex(const Visit& visit) const {
    for (u32 index = 0; index < inWordEnd; index++) visit(index);
    for (u32 index = firstWordEnd; index < end; index++) visit(index);
  }

  u32 inWordEnd, firstWordEnd, end;
  u32 startersEnd;  ///< word ends from here on differ from one before only in their classes, and start no words
  bool triedWordEnds;

  static constexpr u32 MostFreeReadings = 10;
  FreeReading freeReadings[MostFreeReadings];  ///< the best first
  u32 freeReadingCount;
  Cost firstFreeScore;  ///< of the best one when it was made, or 0

  i64 offset;       ///< taken off its scores, but for those of words
  i64 offsetAfter;  ///< what the next position's was

  // Of settling.
  bool endsLiveWord;  ///< a path that may go on ends a word here
  bool mayGoOn;       ///< false: only what such paths pass through was settled

  /// A text's score as results count it: from the start of the input, or against the best free reading.
  i64 costOfText(Cost score) const { return freeReadingCount ? i64(score) - freeReadings[0].score : score + offset; }

 private:
  friend class PositionStore;
  SearchHypothesis* records_;
  PathAlternative *texts_, *words_;
  u32 textCount_, wordCount_;
};

class PositionStore {
 public:
  /// Forgets all positions. The memory is kept if the shape is the same.
  void begin(const StoreShape&);
  void release();
  const StoreShape& shape() const { return shape_; }
  /// Room for the positions below this one.
  bool reserve(Context&, i32 limit);

  /// Empties the place of a position, and so overwrites the oldest one.
  StoredPosition& enter(i32 position);
  StoredPosition& operator[](i32 position) {
    TAVORINE_CHECK(position >= oldest_);
    return ring_[u32(position % shape_.ringSize)];
  }
  /// Whether work can go on from this position, with all that it reads before.
  bool holdsFrom(i32 position) const { return std::max(position - shape_.lookBack, 0) >= oldest_; }

  // Scores are kept small by taking the same offset off all that are compared with each other.

  /// For the positions after this one.
  void raiseOffset(i32 position, Cost more) { (*this)[position].offsetAfter += more; }
  /// An earlier position, with its scores counted like those of `present`.
  StoredPosition& seenFrom(i32 position, const StoredPosition& present);

 private:
  StoreShape shape_;
  i32 oldest_ = 0;  ///< position that is not overwritten
  Array<StoredPosition> ring_;
  PositionBlocks<SearchHypothesis> records_;
  PositionBlocks<PathAlternative> alternatives_;
};

}  // namespace tavorine
