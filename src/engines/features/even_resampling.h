// Ink as points of about equal distance. The ink is moved to the origin and scaled by a power of two, so that small and
// large writing gives alike points and integer maths has room for them: coordinates take 15 bits at most.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

/// How the resampled ink came out of the original.
struct EvenScale {
  i32 minX = 0, minY = 0;  ///< of the original; they became 0
  i32 shift = 0;           ///< the ink grew by this power of two; negative: it shrank
  i32 step = 0;            ///< Q10 distance of the points; 0: ink without length, which keeps one point a stroke
  bool onlyDots = true;    ///< no stroke of the original leads anywhere
};

/// Appends the strokes [first, end) to `to`, with about `pointCount` points altogether. Strokes without points are left
/// out. A stroke's first and last point always stay. After a failure `to` must be cleared.
bool resampleEvenly(Context&, const PointSequenceList& ink, i32 first, i32 end, i32 pointCount, PointSequenceList& to,
                    EvenScale&);

}  // namespace tavorine
