// Cuts a row of scored strokes into groups, and finds in each the marks: a range in the order of writing. What was
// written before them should lie under them, what came after should stand above as a correction does, and the group
// should keep clear of its neighbours. A group without marks costs 0, so only marks that cost less are found.
//
// Dynamic programming over the row, with branch and bound: for each last stroke the n groups that end there, and in
// each the runs of strokes that may be marks. What a run costs at least is known at once; only where that is less than
// the best so far is it worth measuring how much ink it covers, which takes time n. A row without any mark takes linear
// time.
#pragma once

#include "ink/analysis/analysis_result.h"
#include "ink/lines/intervals.h"

namespace tavorine {

struct StrokeRecord {
  f64 score = 0;  ///< the detectors' least cost
  i32 code = -1;  ///< the kind of mark that it belongs to
  Box box;
  Moments moments;
  i64 orderKey;  ///< when it was written
  u32 stroke;
  InkGroupClass groupClass;
  u32 segmentNumber;
};

struct PlannedGroup {
  f64 cost;  ///< with the groups before it
  u32 start;
  i64 lowKey = 0, highKey = -1;  ///< the order keys of its marks

  bool hasMarks() const { return lowKey <= highKey; }
};

struct GroupRules {
  f64 correctionTolerance = 1;  ///< divides what a misplaced correction costs; 0: there are none
  f64 reach = 1;                ///< a factor of the margins of a mark, and of what near neighbours cost
  f64 scale = 1;                ///< the size of the writing
  bool horizontal = false;
};

class GroupPlan {
 public:
  /// The row is sorted along the writing.
  bool make(Context&, std::span<const StrokeRecord> row, const GroupRules&);
  /// The last group of the best cut of the row up to this record.
  const PlannedGroup& groupEndingAt(u32 record) const { return plan_[record]; }

 private:
  struct Span {
    f64 lo, hi;
  };
  struct InkSum;

  bool isCutAfter(u32 record) const;
  void findNeighbours();
  void findLeastCover();
  void planGroupsUpTo(u32 last);
  PlannedGroup searchMarks(u32 start, u32 last, f64 limit);
  void searchMarksUpTo(u32 lastMark, u32 last, f64 limit, PlannedGroup& best);
  void addReachOf(const StrokeRecord&);
  f64 coverCost(const StrokeRecord&) const;
  f64 shareInReach(const StrokeRecord&) const;
  void addCorrectionCosts(f64& cost, u32 corrections, const InkSum& struck, const InkSum& correction) const;
  void addNeighbourCosts(f64& cost, u32 start, u32 last, Interval struck) const;

  Interval along(const Box& box) const { return extentAlong(box, rules_.horizontal); }
  f64 centreAcross(const Moments& m) const { return rules_.horizontal ? momentMeanY(m) : momentMeanX(m); }

  std::span<const StrokeRecord> row_;
  GroupRules rules_;
  Array<PlannedGroup> plan_;
  Array<Interval> room_;              ///< for each record: where all before it end, and where all after it begin
  Array<f64> leastCover_;             ///< for each record: what all before it cost at least when they are under marks
  Array<const StrokeRecord*> order_;  ///< the group, what was written last first
  Array<Span> reach_;                 ///< of the marks that are being tried; sorted and disjoint
};

}  // namespace tavorine
