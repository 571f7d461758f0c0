// The labels of one settled path, from its last back to its first, each with the key that names its place in a result.
#pragma once

#include "decoders/lexical/search.h"
#include "decoders/result_writer.h"

namespace tavorine {

struct ChainLabel {
  BackPointer record;    ///< its cost is that of the path when it leaves the position, with the gain of a word's end
  i32 index;             ///< of the record
  Label shown;           ///< in the result
  PackedLabelKey place;  ///< none: it is not shown

  LabelOnInk onInk() const { return {record.inkPosition, record.inkHypothesis, record.label}; }
};

class LabelChain {
 public:
  LabelChain(Context& ctx, Search& search, const RecognitionPipeline&);

  /// Follows the back pointers from this one. False: no memory.
  bool read(i32 last);

  u32 count() const { return labels_.count(); }
  const ChainLabel& operator[](u32 i) const { return labels_[i]; }

  /// Whether it stands between words and not in one.
  bool isSeparator(const ChainLabel&) const;
  /// The nearest label of a word before this one, or null.
  const ChainLabel* textBefore(u32 i) const;
  /// The last label of the steps before this one's, or null.
  const ChainLabel* stepBefore(u32 i) const;

 private:
  bool add(BackPointer, i32 index);
  Label shownLabel(u32 i) const;
  PackedLabelKey placeOf(u32 i, bool& hasInkAfter) const;
  i32 startKey(const ChainLabel&) const;
  i32 endKey(const ChainLabel&) const;

  Context& ctx_;
  Search& search_;
  const bool isRaw_, showsLineBreaks_;
  Array<ChainLabel> labels_;
};

}  // namespace tavorine
