// What is special about a point of resampled ink. The features count these.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

enum PointTrait : u16 {
  XMaximum = 0x1,
  XMinimum = 0x2,
  YMinimum = 0x4,
  YMaximum = 0x8,
  StrokeStart = 0x10,
  StrokeEnd = 0x20,
  OwnCrossing = 0x40,    ///< beside a crossing of the stroke with itself
  OtherCrossing = 0x80,  ///< beside a crossing with another stroke
  InsideLoop = 0x100,
};
inline constexpr u32 PointTraitCount = 9;
inline constexpr u16 CrossingTraits = OwnCrossing | OtherCrossing | InsideLoop;  ///< a point has one of them at most

}  // namespace tavorine
