// StrokeUnits: the ink of the ideographic ink classifier in units, runs of strokes that no border between characters
// passes through. `StrokeStatsHelper` finds them; this keeps the ink in the one frame that it needs, and tells what an
// update has changed.
#pragma once

#include <optional>

#include "engines/features/stroke_fitting.h"
#include "engines/grouping/stroke_stats.h"

namespace tavorine {

class StrokeUnits {
 public:
  /// So many of the newest units are expected to change when strokes are added.
  static constexpr i32 OpenCount = i32(StrokeStatsHelper::strokeStatsRevisionWindow());

  /// Begins anew, without units.
  bool init(Context&, f32 splitFactor);
  void forget();
  /// The ink must be that of the last call, with any number of strokes added. The answer is how many of the first
  /// units are as they were; without one, for lack of memory, all are.
  std::optional<i32> update(Context&, const WideSequenceList& ink);

  i32 count() const { return i32(units_.count()); }
  u32 strokeCount() const { return firstStroke(count()); }
  /// Takes any number: beyond the last unit it is the number of strokes.
  u32 firstStroke(i32 unit) const {
    const i32 before = std::min(unit, count()) - 1;
    return before < 0 ? 0 : units_[u32(before)].endStroke;
  }
  /// Of the units from `first` to `last`, in the ink's own coordinates.
  StrokeExtent extentOf(i32 first, i32 last) const;
  /// The size of the writing in those coordinates. It is estimated once, from the ink of the first update.
  f32 scale() const { return scale_; }
  /// From 0 to 1: how round a loop the unit draws around other ink.
  f32 loopiness(i32 unit) const { return units_[u32(unit)].loopiness; }

 private:
  struct Unit {
    u32 endStroke;
    StrokeExtent extent;
    f32 loopiness;
  };
  /// A point is measured from `corner`, then from `centre`, and multiplied.
  struct Frame {
    Point<f32> corner{}, centre{};
    f32 factor = 1;
  };

  static Frame frameFor(const StrokeExtent&);
  bool frameNewStrokes(Context&, const WideSequenceList& ink);

  LightPart<StrokeStatsHelper> statistics_;
  Frame frame_;
  WideSequenceList framed_;
  Array<Unit> units_;
  f32 scale_ = 1;
};

}  // namespace tavorine
