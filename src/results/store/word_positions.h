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
  /// The node for exactly this range, a new one when it is missing; null without memory.
  WordPositionNode* wordPositionFor(Context&, i32 first, i32 last);

  struct Statics {
    void (*clearWordPositions)(Context&, LabelHelper632*);
    void* unused[4];
    WordPositionNode* (*wordPositionFor)(Context&, LabelHelper632*, i32 first, i32 last);
  };
  static const Statics statics;

 private:
  StableList<WordPositionNode> nodes_;
};

}  // namespace tavorine
