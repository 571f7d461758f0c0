// What the plain search remembers of each position: its best hypotheses, and for each of them the best words and texts
// that end there. All lists of a position lie in one stretch of memory that never moves, so records point at each
// other.
#pragma once

#include <algorithm>
#include <limits>

#include "decoders/bounded_list.h"
#include "decoders/joining_forms.h"
#include "decoders/position_blocks.h"
#include "families/class_model.h"
#include "graphs/label_path_trie.h"

namespace tavorine {

/// What all steps from the start of the input cost together. No length of text makes that impossible.
using PathCost = i64;
constexpr PathCost NoPath = std::numeric_limits<PathCost>::max();

/// One way to read the ink that ends at a position, with the best way to get there.
struct PlainHypothesis {
  PathCost score;                   ///< `NoPath` ends a list
  const PlainHypothesis* previous;  ///< what it follows, in a list of the same kind; null at the start of the input
  LabelPathNode* path;              ///< the word or text up to here; null in lists of hypotheses
  i32 position;                     ///< where it ends
  u16 hypothesis;                   ///< the recognizer's index at the position
  Label label;
  LabelClass labelClass;
  JoiningForms forms;
  bool wordStart;
  bool transparent;  ///< a gap or a mark: what follows is judged by the label before it
  u8 confidence;     ///< of the label, in 255ths

  bool isEnd() const { return score == NoPath; }
  i32 span() const { return position - (previous ? previous->position : -1) - 1; }
};

/// A list of limited length, the lowest score first.
class NBestList : public BoundedList<PlainHypothesis> {
 public:
  using BoundedList::BoundedList;

  /// What a record must stay below to get in.
  PathCost worstScore() const { return isFull() && count() ? std::min(end()[-1].score, limit_) : limit_; }
  /// Empties the list for a search that finds at least these records again: nothing worse than they can stay then.
  void startOver() {
    const PathCost limit = isFull() && count() ? end()[-1].score + 1 : NoPath;
    while (count()) remove(end() - 1);
    limit_ = limit;
  }

  /// After those of equal score. Of two records with the same path the better one stays, at the place of the first.
  void insert(const PlainHypothesis& made) {
    PlainHypothesis* same = made.path ? std::ranges::find(*this, made.path, &PlainHypothesis::path) : end();
    if (same == end()) {
      BoundedList::insert(made, [&](const PlainHypothesis& item) { return item.score <= made.score; });
    } else if (made.score < same->score) {
      *same = made;
    }
  }
  /// Marks the end, once everything is in.
  void close() {
    if (!isFull()) end()->score = NoPath;
  }

 private:
  PathCost limit_ = NoPath;
};

class PlainLists {
 public:
  struct Lengths {
    u32 hypotheses = 0;                          ///< of a position
    u32 texts = 0, words = 0, alternatives = 0;  ///< of a hypothesis
  };
  const Lengths& lengths() const { return lengths_; }

  /// Drops all lists.
  void setLengths(const Lengths& lengths) {
    lengths_ = lengths;
    blocks_.setRecordsPerPosition(rowsEnd() + lengths.hypotheses);
  }
  void release() { blocks_.release(); }

  /// Room for this many positions. On failure those that are there stay.
  bool reserve(Context& ctx, i32 positions) { return blocks_.reserve(ctx, positions); }

  std::span<PlainHypothesis> hypotheses(i32 position) { return {recordsOf(position) + rowsEnd(), lengths_.hypotheses}; }
  /// Rows of a position: texts and words have one for each hypothesis, alternatives one for each segment.
  std::span<PlainHypothesis> texts(i32 position, u32 row) {
    return {recordsOf(position) + u64(row) * lengths_.texts, lengths_.texts};
  }
  std::span<PlainHypothesis> words(i32 position, u32 row) {
    return {recordsOf(position) + u64(lengths_.hypotheses) * lengths_.texts + u64(row) * lengths_.words,
            lengths_.words};
  }
  std::span<PlainHypothesis> alternatives(i32 position, u32 row) {
    return {recordsOf(position) + u64(lengths_.hypotheses) * (lengths_.texts + lengths_.words) +
                u64(row) * lengths_.alternatives,
            lengths_.alternatives};
  }
  /// A number for each record in the rows of a position; those of texts come first.
  i32 numberOf(const PlainHypothesis& record) { return i32(&record - recordsOf(record.position)); }
  i32 textNumbers() const { return i32(lengths_.hypotheses * lengths_.texts); }

 private:
  u64 rowsEnd() const { return u64(lengths_.hypotheses) * (lengths_.texts + lengths_.words + lengths_.alternatives); }
  PlainHypothesis* recordsOf(i32 position) { return blocks_.recordsOf(position); }

  Lengths lengths_;
  PositionBlocks<PlainHypothesis> blocks_;
};

}  // namespace tavorine
