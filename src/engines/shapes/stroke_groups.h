// Brings ink to a fixed number of paths. When there are too many strokes, those with the shortest jumps between them
// are joined; when there are too few, they are cut at their sharpest corners, found by splitting at the point farthest
// from the chord, again and again.
#pragma once

#include "core/ink/geometry.h"
#include "engines/shapes/subset_record.h"

namespace tavorine {

class StrokeGroups {
 public:
  /// No stroke of the ink is empty.
  bool form(Context&, const PointSequenceList& ink, u32 groupCount);
  /// The last ones are empty when the ink has too few points to cut it at.
  PointRuns groups() const { return groups_; }

 private:
  /// The entries with the lowest ranks; among equal ones, those that came first.
  class Shortlist {
   public:
    bool reset(Context&, u32 capacity);
    void offer(u32 id, f64 rank);
    bool has(u32 id) const { return indexOf(id) < entries_.count(); }

   private:
    struct Entry {
      u32 id;
      f64 rank;
    };
    u32 indexOf(u32 id) const;
    u32 capacity_ = 0;
    Array<Entry> entries_;
  };
  struct Stretch {
    u32 first, count;
  };
  bool findJoins(Context&, const PointSequenceList&, u32 count);
  bool findCuts(Context&, const PointSequenceList&, u32 count);
  void offerCuts(const PointSequenceList&, Stretch stroke);
  void openGroup();
  void addPoint(Point<i16>);

  Shortlist joins_;  ///< strokes that go on in the group of the one before
  Shortlist cuts_;   ///< points that end one group and begin the next
  Array<Stretch> pending_;
  Array<Point<i16>> points_;
  Array<PointRun> groups_;
};

}  // namespace tavorine
