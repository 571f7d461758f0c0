// StrokeStatsHelper: puts the strokes of growing ideographic ink into groups, the units that characters are made of,
// and estimates the size of the writing.
//
// A dynamic programme finds the cheapest division into runs of at most 20 strokes: a run should be about as large as a
// character, narrow along the writing, and not close to the run before it. Runs are then split where their halves lie
// apart or hardly overlap. A stroke that circles another takes no part and begins a group. An update looks only at the
// new strokes, at 20 x 20 candidates for each, and changes only the last few groups.
#pragma once

#include "core/ink/shape_descriptors.h"

namespace tavorine {

class StrokeStatsHelper final : public LightObject {
 public:
  static const LightClassRecord record;
  /// Takes one f32, the split factor: a group is split where its halves overlap by less than that many scales.
  bool init(Context&, InitCursor&);

  void resetStrokeStats();
  /// Between two resets the ink may only grow at its end: the strokes that were seen are not read again, so they must
  /// not be moved or scaled either. After a failure there are no groups, and the next update starts anew.
  bool updateStrokeStats(Context&, const WideSequenceList& ink, bool horizontal);

  /// While it is 0, the next update estimates it.
  void setStrokeStatsScale(f32 scale) { scale_ = scale; }
  f32 getStrokeStatsScale() const { return scale_; }

  u32 getStrokeStatsItemCount() const { return groupStarts_.empty() ? 0 : groupStarts_.count() - 1; }
  /// The first stroke of a group; for the count itself, the number of strokes.
  u32 getStrokeStatsItem(u32 group) const { return groupStarts_.empty() ? 0 : groupStarts_[group]; }
  /// How round a loop the group's first stroke draws around another; 0 for an ordinary stroke.
  f32 strokeStatsDescriptor(u32 group) const { return shapeSet_.shapeDescriptor(groupStarts_[group]); }
  /// So many of the newest groups may change with the next update.
  static constexpr u32 strokeStatsRevisionWindow() { return 4; }

 private:
  static constexpr u32 LongestRun = 20;

  /// The cheapest division of the kept strokes up to one of them whose last run has a given length.
  struct SegmentationCell {
    f32 cost;
    u16 previousSpan;  ///< strokes of the run before, less one
    Point<f32> mean;   ///< of the last run
    Point<f32> sum;    ///< of its points; with the box it is carried on by the run that is one stroke longer
    Box box;
  };
  /// What an update leaves as it is.
  struct Frozen {
    u32 keptCount = 0;   ///< the marks of so many kept strokes
    u32 groupCount = 0;  ///< so many runs are not refined again
  };

  bool isKept(u32 stroke) const { return shapeSet_.shapeDescriptor(stroke) == 0; }
  std::span<const Point<f32>> keptPoints(u32 first, u32 end) const;
  SegmentationCell& cell(u32 kept, u32 span) { return segmentationCells_[kept * LongestRun + span]; }

  void forgetStrokes();
  bool update(Context&, const WideSequenceList& ink);
  Frozen frozenPart() const;
  bool takeNewStrokes(Context&, const WideSequenceList& ink);
  bool estimateScale(Context&);
  void fillCell(Context&, u32 kept, u32 span);
  f32 closeness(Point<f32> mean, Point<f32> previousMean) const;
  void markCheapestRuns(const Frozen&);
  void refineRuns(Context&, const Frozen&);
  void refineRun(Context&, u32 first, u32 end);
  bool numberGroups(Context&);

  f32 splitFactor_ = 0;
  f32 scale_ = 0;
  bool horizontal_ = false;
  ShapeDescriptorSet shapeSet_;
  WideSequenceList keptInk_;   ///< the strokes that circle nothing
  Array<u8> groupStartMarks_;  ///< per kept stroke
  Array<SegmentationCell> segmentationCells_;
  Array<u32> groupStarts_;  ///< in the numbers of the input, and then the number of strokes
};

}  // namespace tavorine
