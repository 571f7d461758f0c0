// Finds the slope of a line of writing and levels it. Four parallel lines are fitted to the turning points of the
// strokes: two to the low ones, two to the high ones. y grows downwards, so that the usual presets make line 0 the one
// of the descenders, 1 the base line, 2 the top of small letters and 3 the one of the ascenders.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

/// What the fit expects before it sees the ink. Distances and variances are in those of the turning points' y.
struct InkNormalizer {
  u32 presetFlags = 0;  ///< the word that filled this record
  f64 slopePriorMean = 0;
  f64 lineOffsetFactors[4] = {};  ///< of each line from the mean y; all 0: the caller gives the lines
  f64 slopePriorVariance = 0;
  f64 lineOffsetPriorVariance[4] = {};
  f64 lineResidualVariance[4] = {};  ///< of points around their line
  f64 lineWeights[4] = {};
  f64 acceptanceFactor = 0;  ///< how near to a line a point must lie to belong to it
};

/// Bits 0 and 2 choose the preset, bit 1 is the owner's.
void presetNormalizer(u32 presetFlags, InkNormalizer&);

/// Fits strokes [first, end). Each line is given by its y at x = 0, all have the slope dy / dx. `count` becomes the
/// number of turning points; with `withStrokeEnds` the ends of strokes are such points too. Without any point the ink
/// counts as level, and the lines stay. False: no memory.
bool estimateInkSkew(Context&, const WideSequenceList& ink, i32 first, i32 end, const InkNormalizer&, f64& slope,
                     f64 (&lines)[4], u32& count, bool withStrokeEnds);

/// Appends the strokes to `target`, turned so that line 1 becomes level, and tells where the lines lie then.
bool rotateInk(Context&, const WideSequenceList& source, i32 first, i32 end, WideSequenceList& target, f64 slope,
               const f64 (&lines)[4], f64 (&rotatedLines)[4]);

}  // namespace tavorine
