// The key points of joined writing, and the two passes that settle them once the table has found them. y grows
// downwards. Points are counted over the whole ink, and distances along a stroke are numbers of points.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/stored_fields.h"

namespace tavorine {

struct KeyPointParameters {
  f32 pointStep, gridCellSize;
  /// A run of wiggles is flat, and one key point, when it is no higher than its width times the first or than the
  /// second. No wiggle of it is higher than the third or advances less than the fourth for each unit of its length.
  f32 flatHeightPerWidth, flatMinHeight, flatMaxHeight, flatMinAdvance;
  /// The cut after a bottom moves on while its score stays within the first; there is none when the stroke ends within
  /// the second.
  f32 bottomReachLimit, bottomEndLimit;
  f32 bottomRiseWeight;
  /// The unit of the rise: its range, and its value before the end of a stroke.
  f32 bottomUnitMin, bottomUnitMax, bottomEndUnit;
  f32 bottomFloorY, bottomUnitTop, bottomUnitFloor;
  f32 bottomLengthWeight;
  f32 bottomClipY;  ///< descenders are cut no lower than this
  /// The cut after a top goes where the stroke is most bent and highest above a sloping line.
  f32 topHeightWeight, topSlope, topSlopeCap, topCurvatureWeight;
  u8 curvatureSpan;
  f32 topEndCurvature, topStartCurvatureCap;
  u8 minFromStrokeStart, minToStrokeEnd, minTopAfterBottom, minTopBeforeBottom;
  u8 minFlatAfterKeyPoint, minFlatBeforeKeyPoint, minLoopBeforeKeyPoint;
  f32 loopTopDepth;  ///< how far the ink must sag before a loop for a cut there

  template <class Form>
  bool storedForm(Form& form) {
    return storedNumbers(form, pointStep, gridCellSize, flatHeightPerWidth, flatMinHeight, flatMaxHeight,
                         flatMinAdvance, bottomReachLimit, bottomEndLimit, bottomRiseWeight, bottomUnitMin,
                         bottomUnitMax, bottomEndUnit, bottomFloorY, bottomUnitTop, bottomUnitFloor, bottomLengthWeight,
                         bottomClipY, topHeightWeight, topSlope, topSlopeCap, topCurvatureWeight, curvatureSpan,
                         topEndCurvature, topStartCurvatureCap, minFromStrokeStart, minToStrokeEnd, minTopAfterBottom,
                         minTopBeforeBottom, minFlatAfterKeyPoint, minFlatBeforeKeyPoint, minLoopBeforeKeyPoint,
                         loopTopDepth);
  }
};
static_assert(sizeof(KeyPointParameters) == 108);

struct KeyPoint {
  enum Kind : u32 {
    // What a kind is made of.
    BottomTurn = 0x0001,
    TopTurn = 0x0002,
    Open = 0x0004,  ///< the pen moves on to the right through the turn
    Loop = 0x0008,  ///< it moves back to the left
    Boundary = 0x0020,
    Merged = 0x0040,
    EndsAtBottom = 0x1000,
    EndsAtTop = 0x2000,
    EndsAtBoundary = 0x4000,
    // The kinds.
    GroupEnd = 0x0020,
    StrokeStart = 0x0030,
    Bottom = 0x1205,
    LoopBottom = 0x1209,
    Top = 0x2106,
    LoopTop = 0x210a,
    FlatTopToBottom = 0x1144,
    FlatBottom = 0x1244,
    FlatTop = 0x2144,
    FlatBottomToTop = 0x2244,
  };
  static constexpr i32 NoPoint = -1;

  bool has(u32 bits) const { return (kind & bits) != 0; }

  u32 kind;
  i32 point;  ///< where it was found
  u32 stroke;
  i32 refined = NoPoint;  ///< where the cut goes
  /// The last, highest and lowest turn of a flat run; all three are `point` for a single turn.
  i32 spanEnd = point, spanHigh = point, spanLow = point;
  bool dropped = false;
};

/// Moves each cut from its turn to where letters are likely to meet, or drops it. Loops come with the point where they
/// close. The first key point is a stroke's start, the last the group's end.
void refineKeyPoints(const KeyPointParameters&, const WideSequenceList& ink, std::span<KeyPoint>);
/// Drops the cuts that lie too close to the ends of their stroke or to each other.
void filterKeyPoints(const KeyPointParameters&, const WideSequenceList& ink, std::span<KeyPoint>);

}  // namespace tavorine
