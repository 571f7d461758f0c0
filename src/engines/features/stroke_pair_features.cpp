// How two strokes lie to each other, for networks that tell whether strokes belong together.
#include "engines/features/ink_feature_extractor.h"

namespace tavorine {

// Writes one_ and then one value for each set bit of pairMask_, lowest bit first, so `out` needs
// room for one more value than the mask has bits set.
void InkFeatureExtractor::measureStrokePair(i16* out, const PointSequenceList* ink, i32 a, i32 b) const {
  struct Stroke {
    BoxOf<i32> box;
    bool isSmall;
    explicit Stroke(std::span<const Point<i16>> points) {
      const BoxI16 bounds = boundsOfPointsI16(points);
      box = {bounds.minX, bounds.minY, bounds.maxX, bounds.maxY};
      isSmall = width() < 4 && height() < 4;
    }
    i32 width() const { return box.maxX - box.minX; }
    i32 height() const { return box.maxY - box.minY; }
  };
  const std::span<const Point<i16>> pointsA = ink->sequence(u32(a)), pointsB = ink->sequence(u32(b));
  const Stroke strokeA(pointsA), strokeB(pointsB);
  Point<i16> endOfA{}, startOfB{};
  // A small stroke counts as a dot, and its first point stands for its end. An empty stroke leaves
  // the point at (0, 0).
  if (!pointsA.empty()) endOfA = strokeA.isSmall ? pointsA.front() : pointsA.back();
  if (!pointsB.empty()) startOfB = pointsB.front();

  const BoxOf<i32>&boxA = strokeA.box, &boxB = strokeB.box;
  BoxOf<i32> both = boxA;
  unionBox(both, boxB);
  const i64 one = one_, width = both.maxX - both.minX, height = both.maxY - both.minY;
  // Yields 0 where the pair has no extent, which avoids a division by zero. With part = 2 * one *
  // 50, whole = 100 and less = one the result is 0, so places in the common box run from -one at
  // one edge to one at the other.
  const auto share = [](i64 part, i64 whole, i64 less) { return whole < 1 ? 0 : part / whole - less; };
  // The index of an entry is its bit in pairMask_, so the order must stay. The first two compare
  // the sides: equal sides give about -3/4 of one, four times the other gives 0, and eight times
  // or more reaches one.
  const i64 features[19] = {
      std::clamp(one / 4 * (height + 1) / (width + 1) - one, -one, one),
      std::clamp(one / 4 * (width + 1) / (height + 1) - one, -one, one),
      share(one * (boxB.minX - boxA.maxX), width, 0),
      share(one * (startOfB.x - endOfA.x), width, 0),
      share(one * (startOfB.y - endOfA.y), height, 0),
      share(2 * one * (boxA.minX - both.minX), width, one),
      share(2 * one * (boxA.maxX - both.minX), width, one),
      share(2 * one * (boxA.minY - both.minY), height, one),
      share(2 * one * (boxA.maxY - both.minY), height, one),
      width < 1 ? 0 : 2 * one * (strokeA.width() + 1) / (width + 1) - one,
      height < 1 ? 0 : 2 * one * (strokeA.height() + 1) / (height + 1) - one,
      share(2 * one * (boxB.minX - both.minX), width, one),
      share(2 * one * (boxB.maxX - both.minX), width, one),
      share(2 * one * (boxB.minY - both.minY), height, one),
      share(2 * one * (boxB.maxY - both.minY), height, one),
      width < 1 ? 0 : 2 * one * (strokeB.width() + 1) / (width + 1) - one,
      height < 1 ? 0 : 2 * one * (strokeB.height() + 1) / (height + 1) - one,
      strokeA.isSmall ? one : -one,
      strokeB.isSmall ? one : -one,
  };
  *out++ = i16(one);
  // Each round clears the lowest set bit. A mask of binary 1010 writes feature 1, then feature 3.
  // A bit beyond the table still writes a 0, so the number of values depends on the mask alone.
  for (u32 mask = pairMask_; mask != 0; mask &= mask - 1) {
    const u32 bit = u32(std::countr_zero(mask));
    *out++ = bit < std::size(features) ? i16(features[bit]) : i16(0);
  }
}

}  // namespace tavorine
