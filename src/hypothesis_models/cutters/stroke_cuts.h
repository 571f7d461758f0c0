// Where the stroke-geometry model cuts joined writing: in the middle of flat runs in the direction of writing, at cusps
// and where loops close; in writing from right to left also at inflections and at both ends of long runs.
//
// Each stroke is walked once, and from every step the rest of it is searched for a crossing, of which only what lies at
// the same place is looked at. A cut between two points becomes a new point, so the processed ink is replaced.
#pragma once

#include "families/hypothesis_lattice.h"
#include "families/processed_ink_view.h"
#include "hypothesis_models/cutters/step_boxes.h"

namespace tavorine {

/// Lengths are in heights of the group's box.
struct StrokeCutParameters {
  f32 runSlope;             ///< a step is flat when it rises or falls less than this
  f32 steepSlope;           ///< leftward writing is cut at a crossing that it enters falling more steeply
  f32 minPartRatio;         ///< so much of the stroke stays on both sides of a cut
  f32 loopLengthRatio;      ///< a longer leftward run is cut at its ends too
  f32 wavyLoopLengthRatio;  ///< the same for one that goes up and down
  f32 bulgeRatio;           ///< of the chord: an inflection counts beside an arc that bulges more
};

enum class CutKind : u32 {
  StrokeStart = 1,
  RightwardRun,
  // The middle of a leftward run, by how the pen comes and goes:
  RisingRun,
  FallingRun,
  ValleyRun,
  LongCrestRun,
  ShortCrestRun,
  RunEnd,  ///< either end of a long leftward run
  Inflection,
  BottomCusp,
  TopCusp,
  Crossing,
};

struct StrokeCut {
  CutKind kind;
  u32 stroke;
  u32 position;  ///< in the rebuilt stroke
};

/// A cut point that follows the old point of that index.
struct InsertedPoint {
  Point<f32> point;
  u32 index;
};

class StrokeCutter {
 public:
  /// False: the group has no line, or no memory; the ink is as it was then, and there are no cuts.
  bool buildStrokeCuts(Context&, const ProcessedInkView&, u32 group, const StrokeCutParameters&);

  std::span<const StrokeCut> cuts() const { return strokeCuts_; }
  /// From a cut to the next one of its stroke, both included.
  Piece pieceAt(const WideSequenceList& rebuiltInk, u32 cut) const;

 private:
  bool cutStrokes(Context&, const ProcessedInkView&, u32 group, const StrokeCutParameters&);
  void dropShortCrestsBetweenCuts();

  Array<StrokeCut> strokeCuts_;
  // Of the stroke at hand:
  Array<InsertedPoint> insertedPoints_;
  StepBoxes steps_;
};

}  // namespace tavorine
