// What is left of a settled position: one record for each label of the paths that may still win, pointing at the label
// before it. Results are read from these alone. Positions are settled in batches, and only whole batches are taken
// back.
#pragma once

#include "core/array.h"
#include "families/labels.h"

namespace tavorine {

inline constexpr i32 NoBackPointer = -1;

/// What a label has to do with the ink that its record names.
enum class InkRole : u8 {
  Read,       ///< it was read there
  Replaced,   ///< the ink shows another letter
  LeftOut,    ///< no label: ink that the text leaves out,
  StruckOut,  ///< or that is struck out
  Between,    ///< a reserved label before that ink
  Missing,    ///< a letter before that ink, which the ink lacks
  After,      ///< a label at the end of a word, after that ink
  Candidate,  ///< on no path: one of the labels that the recognizer finds best there
};

struct BackPointer {
  i64 cost;  ///< of the path up to the end of the step that wrote the label
  i32 previous;
  i32 wordBefore;  ///< where `endsWord`: the end of the word before, if that is not what `previous` leads to
  i16 position;    ///< where the step ends
  i16 inkPosition;
  u16 inkHypothesis;
  Label label;  ///< LabelNone: ink without a label; LabelSilent: nothing at all
  InkRole role;
  u8 confidence;  ///< in 255ths
  u8 group;
  bool endsWord : 1;
  bool endsAlternative : 1;  ///< the last label of one of the best words on its ink
  bool isOtherClass : 1;     ///< the label was not read in its first class
  bool isRetraced : 1;

  bool hasInk() const { return role <= InkRole::StruckOut; }
  bool hasLabel() const { return role != InkRole::LeftOut && role != InkRole::StruckOut; }
};

class BackPointers {
 public:
  /// Positions below this one are settled.
  i32 settledCount() const { return i32(positions_.count()); }
  /// The first position of the batch that settled this one, or that will.
  i32 batchStart(i32 position) const {
    return position < settledCount() ? positions_[u32(position)].batchStart : settledCount();
  }
  /// The records of a settled position are those from `first(position)` up to `first(position + 1)`.
  i32 first(i32 position) const { return position < settledCount() ? positions_[u32(position)].first : count(); }

  i32 count() const { return i32(records_.count()); }
  BackPointer& operator[](i32 index) { return records_[u32(index)]; }

  bool beginPosition(Context& ctx, i32 batchStart) { return positions_.append(ctx, {count(), batchStart}); }
  bool append(Context& ctx, const BackPointer& record) { return records_.append(ctx, record); }
  /// Takes back everything from the start of a batch on.
  void rollBack(i32 position) {
    records_.truncate(u32(first(position)));
    positions_.truncate(u32(position));
  }
  void release() {
    records_.release();
    positions_.release();
  }

 private:
  struct Position {
    i32 first, batchStart;
  };
  Array<BackPointer> records_;
  Array<Position> positions_;
};

}  // namespace tavorine
