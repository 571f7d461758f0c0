// Turns a stretch of ink into up to three vectors of Q10 features, the input of the networks that tell characters
// apart. It decides nothing itself. `loadFeatureClassifierInput` resamples and measures the ink, each extraction writes
// the vector of one group from that, `resetFeatureClassifier` makes room for the next ink.
//
// A vector begins with the constant 1024. Features of the whole ink follow, then those of the group, part by part, then
// those that relate the ink to a writing band. The groups differ in what a part is:
//
//   runs             stretches of equal length along the path      mask 0x000F   vector C   count A
//   shape grids      the cells of a grid laid over the ink         mask 0x3000   vector B   count B
//   direction grids  the same, with the directions of the path     mask 0xC000   vector A   count C
#pragma once

#include <bit>

#include "core/maths/numbers.h"
#include "core/object/light_object.h"
#include "engines/features/crossing_finder.h"
#include "engines/features/even_resampling.h"
#include "engines/features/feature_ranges.h"

namespace tavorine {

struct FeatureClassifierSettings {
  u16 featureMask;
  /// One bit per feature. The usual sets: 0x1E1FFF, 0x1FF, 0xE1FFF, 0xE1FFF, 0xFF.
  u32 globalFeatureBits, guideFeatureBits, runFeatureBits, shapeFeatureBits, directionFeatureBits;
  i32 targetPointCount;   ///< of the resampled ink
  i32 crossingCellSteps;  ///< cell of the crossing search, in steps of the resampled ink
  i16 runCount;
  i16 shapeGridCount;
  const i16 *shapeGridColumns, *shapeGridRows;
  i16 directionGridCount;
  const i16 *directionGridColumns, *directionGridRows;
  u8 tightExtents;  ///< the ink is as wide as its points lie apart; else one unit of the original wider
  i8 variant;  ///< 1: features beyond 16 bits lose their upper bits, as older networks learnt them; 2: they saturate
};

class FeatureClassifier final : public LightObject {
 public:
  static const LightClassRecord record;
  bool init(Context&, InitCursor&) { return true; }

  /// Works once: later calls succeed and change nothing.
  bool initFeatureClassifier(Context&, const FeatureClassifierSettings&);
  void resetFeatureClassifier();

  /// Strokes [first, end). The writing band lies between baseline - bandHeight and baseline.
  bool loadFeatureClassifierInput(Context&, const PointSequenceList* ink, i32 first, i32 end, i16 baseline,
                                  i16 bandHeight);

  /// Writes a vector, or nothing for a null `out`. `lows` and `highs` have as many entries as the vector: each feature
  /// is stretched so that these become -1024 and 1024. Without them, runs and shapes of the usual layout take built-in
  /// ones.
  void extractFeatureVectorA(const i16* lows, const i16* highs, i16* out) const;
  void extractFeatureVectorB(const i16* lows, const i16* highs, i16* out) const;
  void extractFeatureVectorC(const i16* lows, const i16* highs, i16* out) const;
  i16 featureCountGroupA() const { return i16(lengthOf(runs_)); }
  i16 featureCountGroupB() const { return i16(lengthOf(shapes_)); }
  i16 featureCountGroupC() const { return i16(lengthOf(directions_)); }

  i16 featureClassifierScale() const { return variant_ == 0 ? 0 : OneQ10; }
  /// From 0 for a plain stroke to 1 for a tangle. Known only with the features of the whole ink.
  f32 featureClassifierComplexity(Context&) const;

 private:
  /// A grid over the ink, or the runs as a grid of one row, and which points lie in which cell.
  struct CellGrid {
    i32 rows = 0, columns = 0;
    Array<u32> ends;    ///< of each cell's slice of `points`
    Array<u32> points;  ///< cell by cell, rising in each
    std::span<const u32> cell(u32 i) const {
      const u32 begin = i == 0 ? 0 : ends[i - 1];
      return {points.data() + begin, points.data() + ends[i]};
    }
  };
  struct Group {
    u32 featureBits = 0;
    u32 vectorLength = 0;  ///< 0: the group is off
    Array<CellGrid> grids;
  };
  class VectorWriter;

  u32 lengthOf(const Group& group) const { return variant_ == 0 ? 0 : group.vectorLength; }
  bool globalOn() const { return (featureMask_ & 0x00F0) != 0; }
  bool guideOn() const { return (featureMask_ & 0x0F00) != 0; }
  u32 globalFeatureCount() const { return globalOn() ? u32(std::popcount(globalFeatureBits_)) : 0; }
  u32 guideFeatureCount() const { return guideOn() ? u32(std::popcount(guideFeatureBits_)) : 0; }
  bool initGroup(Context&, Group&, bool on, u32 featureBits, i32 gridCount, const i16* columns, const i16* rows);
  bool measureInk(Context&);
  void measureGlobal();
  void measureGuide(i32 baseline, i32 bandHeight);
  void splitRuns();
  bool splitGrids(Context&, Group&, bool quantiles);
  void extract(const Group&, void (FeatureClassifier::*writeParts)(VectorWriter&) const, const FeatureRanges* usual,
               const i16* lows, const i16* highs, i16* out) const;
  void writeRuns(VectorWriter&) const;
  void writeShapes(VectorWriter&) const;
  void writeDirections(VectorWriter&) const;

  i8 variant_ = 0;  ///< 0: not set up yet
  u8 tightExtents_ = 0;
  u16 featureMask_ = 0;
  u32 globalFeatureBits_ = 0, guideFeatureBits_ = 0;
  i32 targetPointCount_ = 0;
  Group runs_, shapes_, directions_;

  PointSequenceList ink_;  ///< resampled
  EvenScale scale_;
  i32 width_ = 1, height_ = 1, length_ = 0;
  Array<i32> arcLengths_;  ///< from the start of the ink to each point; jumps between strokes do not count
  Array<u16> traits_;
  CrossingFinder crossings_;
  i32 globalFeatures_[21] = {}, guideFeatures_[9] = {};  ///< by bit
  i32 turningPoints_ = 0;                                ///< and crossings, for the complexity
  Array<i32> sortedX_, sortedY_, bounds_;                ///< scratch of the grids
  Array<u32> cellOfPoint_;
};

}  // namespace tavorine
