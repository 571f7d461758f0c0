#include "hypothesis_models/shared/ink_rebuilder.h"

namespace tavorine {

bool InkRebuilder::reserve(Context& ctx, u32 morePoints) {
  const u64 points = u64(old_.points.count()) + morePoints;
  return reserveWideSequenceList(ctx, ink, points, old_.count()) && origins.reserve(ctx, points);
}

bool InkRebuilder::copyStrokes(Context& ctx, u32 first, u32 end) {
  for (u32 stroke = first; stroke < end; stroke++) {
    if (!openStroke(ctx) || !copyPoints(ctx, old_.startOf(stroke), old_.ends[stroke])) return false;
  }
  return true;
}

bool InkRebuilder::appendPoint(Context& ctx, Point<f32> point, u32 origin) {
  return origins.append(ctx, origin) && appendWidePointF32(ctx, ink, point.x, point.y);
}

bool InkRebuilder::copyPoints(Context& ctx, u32 first, u32 end) {
  const u32 count = end - first;
  if (!origins.reserve(ctx, u64(origins.count()) + count) ||
      !ink.points.appendAll(ctx, old_.points.all().subspan(first, count))) {
    return false;
  }
  ink.ends.last() = ink.points.count();
  for (u32 point = first; point < end; point++) origins.appendReserved(point);
  return true;
}

}  // namespace tavorine
