// The rules that give the points of one stroke their kinds, in the order in which they are applied.
#pragma once

#include <limits>

#include "hypothesis_models/cutters/recutting/trace.h"

namespace tavorine {

/// Lengths are in line heights.
struct RecutParameters {
  f32 runMaxSlope;     ///< of the steps of a flat run
  f32 flatMaxSlope;    ///< runs count once the stroke has had a step as flat as this
  f32 runMinLength;    ///< a shorter run is left alone
  f32 runSplitLength;  ///< a longer one is cut in its middle too
  u8 lastSplitOnly;    ///< of the cuts of a run only the last stays
  f32 minPieceLength;
  f32 loopRiseMin;          ///< a loop that begins so far below the last turn is cut there
  f32 turnSpacingFactor;    ///< bottoms of a run that are closer than this part of its width are thinned out
  f32 endZoneLength;        ///< no cut lies so close to an end of its stroke
  f32 descenderDepth;       ///< a cut so far below the base line moves up to it
  f32 reversalMinDistance;  ///< smaller wobbles within a loop do not count
};

/// A stroke with more cuts than both allow loses its weakest.
struct CutLimit {
  u8 maxCutsPerStroke;
  f32 cutsPerLineHeight;
};

/// For a stroke that has points.
class StrokeRules {
 public:
  static constexpr f32 NoBase = std::numeric_limits<f32>::max();

  StrokeRules(Context& ctx, const RecutParameters& parameters, Trace& trace, u32 stroke, f32 base, f32 lineHeight)
      : ctx_(ctx), p_(parameters), trace_(trace), stroke_(stroke), base_(base), lineHeight_(lineHeight) {}

  bool hasBase() const { return base_ != NoBase; }

  void markTurns();
  void markLoops();
  void splitFlatRuns();
  void cutLoopsAfterBottoms();
  void cutRepeatedLoopStarts();
  void cutAfterLoops();
  void raiseDescenderCuts();
  void cutLowLoopStarts();
  void cutBar();
  void clearEndZones();
  /// False: no memory.
  bool limitCuts(const CutLimit&);

 private:
  /// From one point to another, both included.
  struct Run {
    u32 first, last;
  };

  u32 first() const { return trace_.first(stroke_); }
  u32 last() const { return trace_.last(stroke_); }
  f32 inInk(f32 lineHeights) const { return lineHeights * lineHeight_; }

  bool markLoopFrom(u32 step);
  void markLoopInterior(Run interior, bool clockwise);
  bool leavesChord(u32 bottom, u32 loopStart) const;
  void cutBetweenLoopAndTop(u32 loopEnd, u32 top, TracePoint& turnBefore);

  void splitRun(Run);
  bool splitRunOfOneTurn(Run&, f32 length, PointKind turn, PointKind split);
  void splitRunOfBothTurns(Run&);
  void splitRunWithoutTurns(Run&);
  void cleanRun(Run, bool keepTurns);

  /// Strictly between two points; the second when there is none.
  u32 firstAboveBase(u32 from, u32 to) const;
  /// The nearest cuts, or the ends of the stroke.
  u32 cutBefore(u32 at) const;
  u32 cutAfter(u32 at) const;

  Context& ctx_;
  const RecutParameters& p_;
  Trace& trace_;
  u32 stroke_;
  f32 base_, lineHeight_;
};

}  // namespace tavorine
