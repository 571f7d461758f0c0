// The walk along one stroke that finds its cuts. y grows downwards; step i leads from point i to point i + 1.
#pragma once

#include "hypothesis_models/cutters/stroke_cuts.h"

namespace tavorine {

/// What makes cuts answers false only when there is no memory.
class StrokeScan {
 public:
  /// Cuts are appended; `inserted` must be empty. What `steps` holds is replaced.
  StrokeScan(Context& context, const StrokeCutParameters& parameters, f32 groupHeight, u32 stroke,
             std::span<const Point<f32>> points, StepBoxes& steps, Array<StrokeCut>& cuts,
             Array<InsertedPoint>& inserted)
      : ctx(context),
        parameters_(parameters),
        groupHeight_(groupHeight),
        stroke_(stroke),
        p_(points),
        last_(u32(points.size()) - 1),
        steps_(steps),
        cuts_(cuts),
        inserted_(inserted) {}

  bool scanRightward();
  bool scanLeftward();

 private:
  /// A place on the stroke: a point of the step of that index.
  struct Place {
    u32 step;
    Point<f32> point;
  };
  enum class Course : u8 { Level, Up, Down };
  struct Run {
    bool isOpen = false;
    Place start{};
    Course entry = Course::Level;
  };

  Place at(u32 point) const { return {point, p_[point]}; }
  Course courseOf(u32 step) const;
  bool isFlat(f32 advance, u32 step) const;
  bool isFlatRightward(u32 step) const { return isFlat(p_[step + 1].x - p_[step].x, step); }
  bool isFlatLeftward(u32 step) const { return isFlat(p_[step].x - p_[step + 1].x, step); }
  f32 turnAt(u32 point) const;
  f32 distance(Point<f32> a, Point<f32> b) const;
  bool findCrossing(u32 step, Place& later) const;

  bool addStrokeCut(Place, CutKind);
  bool cutLeavesLongParts(Place) const;
  bool cutIfPartsAreLong(Place place, CutKind kind) { return !cutLeavesLongParts(place) || addStrokeCut(place, kind); }
  Place middleOf(Place start, Place end, bool leftward) const;

  bool cutAtRightwardCusp(u32 point);
  bool addMidpointCut(Place start, Place end) {
    return cutIfPartsAreLong(middleOf(start, end, false), CutKind::RightwardRun);
  }

  bool isLeftwardCusp(u32 point) const;
  bool isBulgingInflection(u32 point) const;
  f32 bulgeOver(u32 from, u32 to) const;
  bool entersSteeply(u32 step) const;
  Course entryBefore(u32 step) const;
  bool addLoopCuts(const Run&, Place end, Course exit);

  Context& ctx;
  const StrokeCutParameters& parameters_;
  const f32 groupHeight_;
  const u32 stroke_;
  const std::span<const Point<f32>> p_;
  const u32 last_;
  StepBoxes& steps_;
  Array<StrokeCut>& cuts_;
  Array<InsertedPoint>& inserted_;
};

}  // namespace tavorine
