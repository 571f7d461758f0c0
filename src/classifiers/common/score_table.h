// ScoreTable: what a classifier has found out about the labels of its segments, as decoders ask for it. Costs take a
// row as long as the alphabet, so they are kept only for a window of the newest positions, which the decoder reads
// before the next step. The best labels and their confidences stay, for results.
//
//   table.arrange(layout);                  // at each step; true: all is forgotten, start again from position 0
//   table.open(ctx, end);
//   for each new segment: table.fill(position, span) and write the rows, or table.giveUp(position, span)
//   table.close(end);                       // now there are answers for the positions before `end`
//
// The questions take any numbers: what is not there is impossible, `LabelNone` or 0.
#pragma once

#include "classifiers/common/segment_rows.h"
#include "core/maths/numbers.h"
#include "families/search_records.h"

namespace tavorine {

class ScoreTable {
 public:
  struct Layout {
    i32 spanCount = 1;
    i32 window = 0;  ///< costs are kept for so many positions; 0: for all
    u32 labelCount = 0;
    u32 columnCount = 0;  ///< confidences of each ranked label
    bool hasProbabilities = false;
    bool operator==(const Layout&) const = default;
  };

  /// Of one segment. They begin as impossible, `LabelNone` and 0.
  struct Rows {
    std::span<Cost> costs;         ///< by label
    std::span<f32> probabilities;  ///< by label, if the layout has them
    std::span<Label> ranked;       ///< the `RankCount` best labels
    std::span<f32> confidences;    ///< of the ranked labels, column after column

    /// The first of a list that has the best label first.
    void rank(std::span<const Label> labels) const {
      std::ranges::copy(labels.first(std::min<size_t>(labels.size(), RankCount)), ranked.begin());
    }
    u32 columnCount() const { return u32(confidences.size() / RankCount); }
    f32& confidence(u32 rank, u32 column) const { return confidences[column * RankCount + rank]; }
    /// 1.0 in every column.
    void makeCertain(u32 rank) const {
      for (u32 column = 0; column < columnCount(); column++) confidence(rank, column) = 1;
    }
  };

  // ---- writing ----

  const Layout& layout() const { return layout_; }
  /// Whether that is another layout than before.
  bool arrange(const Layout&);
  /// Positions up to `end` are about to be written, at most a window of them.
  [[nodiscard]] bool open(Context&, i32 end);
  Rows fill(i32 position, i32 span);
  void giveUp(i32 position, i32 span) { isRead_.at(position, span) = false; }
  void close(i32 end) { positionCount_ = end; }
  void forget();
  void release();  ///< forgets, and gives the memory back

  // ---- questions ----

  i32 positionCount() const { return positionCount_; }
  i32 spanCountAt(i32 position) const { return position < layout_.spanCount ? position + 1 : layout_.spanCount; }
  /// The segment is there and was not given up.
  bool isRead(i32 position, i32 span) const {
    return position >= 0 && position < positionCount_ && span >= 0 && span < spanCountAt(position) &&
           isRead_.at(position, span);
  }
  /// And its costs have not made way for newer ones.
  bool holdsCosts(i32 position, i32 span) const {
    return isRead(position, span) && (layout_.window == 0 || position >= openedCount_ - layout_.window);
  }

  void select(i32 position, i32 span);
  std::span<const Cost> selectedCosts() const { return selected_; }
  Cost selectedCost(Label label) const { return label < selected_.size() ? selected_[label] : CostImpossible; }

  Cost cost(i32 position, i32 span, Label) const;
  f32 probability(i32 position, i32 span, Label) const;
  Label rankedLabel(i32 position, i32 span, u32 rank) const;
  f32 confidence(i32 position, i32 span, Label, u32 column) const;

 private:
  Layout layout_;
  i32 positionCount_ = 0;
  i32 openedCount_ = 0;  ///< how far writing has come, also by a step that failed
  SegmentRows<bool> isRead_;
  SegmentRows<Cost> costs_;
  SegmentRows<f32> probabilities_, confidences_;
  SegmentRows<Label> ranked_;
  std::span<const Cost> selected_;
};

}  // namespace tavorine
