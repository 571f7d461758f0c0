// GapModel: what lies around a segment. The dot of an i and the bar of a t are often written after the word, so they
// are no part of the letter's segment. A small network therefore looks at each stroke, and each pair of neighbours, by
// itself; those that it takes for such a piece become items. A segment's context tells for each class of pieces how
// surely one lies near it, and the segment's networks read that beside its own ink.
#pragma once

#include "classifiers/segment/trace.h"
#include "resources/segment_resource.h"

namespace tavorine {

struct GapItem {
  u32 firstStroke;
  f32 meanX;
};

/// The items of one line.
struct GapItems {
  struct List {
    Array<GapItem> items;  ///< in the order of their strokes
    Array<f32> scores;     ///< for each item those of all classes
  };
  List singles, pairs;
  u32 firstNewStroke = 0;  ///< items from here on came with the newest ink

  bool hasNewOnes() const {
    const auto endsNew = [this](const List& list) {
      return !list.items.empty() && list.items.last().firstStroke >= firstNewStroke;
    };
    return endsNew(singles) || endsNew(pairs);
  }
};

class GapModel {
 public:
  static constexpr u32 InputCount = 16;

  /// The resource must outlive this.
  bool init(Context&, const SegmentClassifierResource&);
  u32 classCount() const { return context_.count(); }

  /// For the line of strokes [first, end). Those before `firstUnseen` have their items already; items beyond the end
  /// are dropped.
  bool findItems(Context&, const InkTrace&, u32 first, u32 firstUnseen, u32 end, GapItems&);

  /// Finds the context of positions [first, last]. Answers whether a new item has a part in it.
  bool gapContext(Context&, const InkTrace&, i32 first, i32 last, const GapItems&);
  /// For each class from -1, there is none, to 1.
  std::span<const f32> context() const { return context_; }

 private:
  bool judge(Context&, const WideSequenceList& strokes, u32 first, u32 end, f32 reachBefore, GapItems::List&);
  f32 weightAt(Context&, f32 offset, f32 fullReach) const;

  Owned<NeuralNetwork> network_;
  f32 leftVariance_ = 0, rightVariance_ = 0, leftReach_ = 0;
  Array<f32> context_;
};

}  // namespace tavorine
