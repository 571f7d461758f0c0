// Histogram pruning: finds a score below which about as many hypotheses lie as may be kept. Any count between a least
// and a most will do, so halving the range of scores ends after a few rounds, each one pass over the scores.
//
// Each resource's hypotheses are a group, and a group may have a share of the beam kept for it (a floor under its
// threshold) or be limited to one (a cap on it). So a large lexicon cannot crowd out a small grammar.
#pragma once

#include "core/array.h"
#include "core/maths/numbers.h"
#include "families/linguistic_graph.h"

namespace tavorine {

class Beam {
 public:
  /// For a search with these groups and at most so many scores at a time.
  bool prepare(Context&, std::span<const SearchGroup>, u32 capacity);
  void release();

  /// Forgets the scores, and the thresholds that halving would start from.
  void beginPosition();
  /// The same, but the groups remember theirs.
  void beginWordEnds();
  /// Forgets the scores only; those that were kept are added again.
  void beginAgain();

  void add(Cost score, u32 group) {
    scores_.appendReserved(score);
    groupOf_.appendReserved(u8(group));
  }
  void findThresholds(i32 least, i32 most);
  bool admits(Cost score, u32 group) const { return score < thresholds_[group]; }
  /// Begins again with the first so many scores that it admits. Gives their number, and the indices that they had.
  u32 keepAdmitted(u32 most, std::span<u32> indices);

 private:
  struct Range {
    Cost best, worst;
    i32 count;
  };
  struct Group {
    f32 minShare, maxShare;
    Cost floor, cap;
    Range range;
  };

  template <class CountBelow>
  static Cost findThreshold(Range, Cost previous, i32 least, i32 most, const CountBelow&);
  Range measure();
  Cost thresholdOfShare(u32 group, f32 share, Cost previous, i32 least, i32 most) const;
  void findFloorAndCap(u32 group, i32 least, i32 most);
  void applyThreshold(Cost);

  Array<Cost, GrowExactly> scores_;
  Array<u8, GrowExactly> groupOf_;
  Array<Group, GrowExactly> groups_;
  Array<Cost, GrowExactly> thresholds_;  ///< of each group
  bool hasShares_ = false;
  Cost threshold_ = CostImpossible;  ///< before floors and caps
  Cost leastWorst_ = CostLowest;     ///< the range of scores is taken to go up to here at least
};

}  // namespace tavorine
