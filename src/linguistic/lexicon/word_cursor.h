// Goes through the words of a packed graph: a word before its continuations, and the last label first.
#pragma once

#include "linguistic/lexicon/packed_graph.h"

namespace tavorine {

class WordCursor {
 public:
  /// On the first word. The graph must stay as it is.
  bool init(Context&, const PackedGraph&);

  bool isAtEnd() const { return length_ == 0; }
  void next();
  /// The nodes of the word, first letter first.
  std::span<const u32> word() const { return path_.all().first(length_); }

 private:
  const PackedGraph* graph_ = nullptr;
  Array<u32, GrowExactly> path_;  ///< room for the longest word
  u32 length_ = 0;
};

}  // namespace tavorine
