// The word positions of a result, in the order of the ink.
#pragma once

#include "results/store/stable_list.h"
#include "results/store/word_position.h"

namespace tavorine {

/// A word position of a store. It stays where it is until the positions are cleared.
struct WordPositionNode final : LabelHelper629 {
  using LabelHelper629::LabelHelper629;
};

class LabelHelper632 final : public Object {
 public:
  static constexpr u32 typeId = TypeId::WordPositions;

  LabelHelper632() : Object{} {}
  bool init(Context&) { return true; }

  /// By last position, then by first.
  std::span<WordPositionNode* const> all() const { return nodes_.all(); }

  void clearWordPositions(Context&);
  /// Whether there is a node for exactly this range. Gives that and its neighbours where they are asked for, null for
  /// those that are missing.
  bool findWordPosition(Context&, i32 first, i32 last, WordPositionNode** before, WordPositionNode** same,
                        WordPositionNode** after);
  /// The node for exactly this range, a new one when it is missing; null without memory.
  WordPositionNode* wordPositionFor(Context&, i32 first, i32 last);

  struct Statics {
    void (*clearWordPositions)(Context&, LabelHelper632*);
    /// Four slots for callers that search a linked list in different ways; a binary search serves them all.
    i32 (*findWordPosition[4])(Context&, LabelHelper632*, i32 first, i32 last, WordPositionNode** before,
                               WordPositionNode** same, WordPositionNode** after);
    WordPositionNode* (*wordPositionFor)(Context&, LabelHelper632*, i32 first, i32 last);
  };
  static const Statics statics;

 private:
  /// `place` is where the node of a range is or belongs.
  WordPositionNode* find(i32 first, i32 last, u32& place) const;

  StableList<WordPositionNode> nodes_;
};

}  // namespace tavorine
