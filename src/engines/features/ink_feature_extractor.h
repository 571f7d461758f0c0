// Turns a range of strokes into one vector of fixed-point features for the networks that read characters. The ink is
// drawn to a small square grid first, so place and size do not matter. The vector has up to four groups, in this order:
//
//   point    directions and positions along the path              layoutFlags 0x0001 long form, 0x0002 short form
//   global   seven features of the whole shape                    0x00F0
//   guide    nine features that relate the ink to a writing guide 0x0F00
//   raster   runs and profiles of a small picture                 0xF000; 0x2000: without the diagonals
//
// Networks take either the trajectory side of the vector, all but the raster group, or the raster side, all but the
// point group.
#pragma once

#include <bit>

#include "engines/features/ink_path.h"
#include "engines/features/ink_raster.h"

namespace tavorine {

class InkFeatureExtractor {
 public:
  /// `globalMask` switches global features 1 to 6, `pairMask` the features of stroke pairs. `pointCount` is the number
  /// of points of the path, the grid is zoneCount * zoneSize wide, and 1.0 is 2^fractionBits. With no layout flags only
  /// `measureStrokePair` works. `reserved` must be 0.
  bool initFeatureExtractor(Context&, u32 reserved, u16 layoutFlags, u32 globalMask, u32 pairMask, i16 pointCount,
                            i16 zoneCount, i16 zoneSize, i16 fractionBits);

  /// Writes `featureCountForFlags` features of strokes [first, end). A guide has a baseline and a height in the ink's
  /// units, none is 0, 0. With `lows` and `highs`, each as long as the vector, features are stretched so that these
  /// become -1.0 and 1.0. False: more than `mostStrokes`, or no memory.
  bool extractFeatures(Context&, i16* out, const PointSequenceList* ink, i32 first, i32 end, i16 baseline, i16 height,
                       const i16* lows, const i16* highs);

  /// Compares two strokes: `countMaskBitsPlusOne(pairMask)` features.
  void measureStrokePair(i16* out, const PointSequenceList* ink, i32 a, i32 b) const;

  void releaseExtractorWork();  ///< gives back what extraction allocates; it can go on all the same
  void freeFeatureExtractor() { *this = {}; }

  i32 mostStrokes() const { return path_.mostStrokes(); }
  i16 scale() const { return i16(one_); }  ///< 1.0

 private:
  i16* writePointFeatures(i16* out) const;
  i16* writeGlobalFeatures(i16* out) const;
  i16* writeGuideFeatures(i16* out, i32 baseline, i32 height) const;
  void writeDotFeatures(i16* out, i32 baseline, i32 height) const;
  i16* writeGuideFeaturesOfDot(i16* out, i32 baseline, i32 height) const;
  bool drawPath(Context&);
  void measurePenDown();

  u16 layoutFlags_ = 0;
  u32 globalMask_ = 0, pairMask_ = 0;
  i16 pointCount_ = 0;
  i32 side_ = 0;
  u32 fractionBits_ = 0;
  i32 one_ = 0;
  InkPath path_;
  InkRaster raster_;
  struct {
    i32 count, sumX, sumY, length;
  } penDown_ = {};
};

// ---- how long a vector is ----

/// The point group.
constexpr i16 basePointFeatureCount(u16 layoutFlags, i16 pointCount) {
  return i16(layoutFlags & 0x2 ? 5 * pointCount + 4 : layoutFlags & 0x1 ? 7 * pointCount : 0);
}
constexpr i16 globalFeatureCount(u16 layoutFlags) {
  return layoutFlags & 0x00F0 ? 7 : 0;
}
constexpr i16 guideFeatureCount(u16 layoutFlags) {
  return layoutFlags & 0x0F00 ? 9 : 0;
}
constexpr i16 rasterGroupFeatureCount(u16 layoutFlags, i16 zoneCount) {
  const u32 form = layoutFlags & 0xF000;
  return i16(form == 0 ? 0 : form == 0x2000 ? 6 * zoneCount : 12 * zoneCount);
}
constexpr i16 featureCountForFlags(u16 layoutFlags, i16 pointCount, i16 zoneCount) {
  return i16(basePointFeatureCount(layoutFlags, pointCount) + globalFeatureCount(layoutFlags) +
             guideFeatureCount(layoutFlags) + rasterGroupFeatureCount(layoutFlags, zoneCount));
}

/// The trajectory side, which begins at `zeroFeatureCount`; 0 without a point group.
constexpr i16 trajectoryFeatureCount(u16 layoutFlags, i16 pointCount) {
  const i16 points = basePointFeatureCount(layoutFlags, pointCount);
  return points == 0 ? i16(0) : i16(points + globalFeatureCount(layoutFlags) + guideFeatureCount(layoutFlags));
}
constexpr i16 zeroFeatureCount(u16, i16, i16) {
  return 0;
}

/// The raster side, which begins at `basePointFeatureCount`; 0 without a raster group.
constexpr i16 rasterFeatureCount(u16 layoutFlags, i16, i16 zoneCount) {
  const i16 raster = rasterGroupFeatureCount(layoutFlags, zoneCount);
  return raster == 0 ? i16(0) : i16(raster + globalFeatureCount(layoutFlags) + guideFeatureCount(layoutFlags));
}

constexpr i16 countMaskBitsPlusOne(u32 mask) {
  return i16(std::popcount(mask) + 1);
}

}  // namespace tavorine
