// `InkInterpolator` is an elastic matcher. It describes ink by a fixed number of points at equal steps, and compares
// two such descriptions point by point, or by dynamic time warping within a band, where it can also fit a scale and a
// shift between the two. A warping pass costs the number of points times the width of the band.
#pragma once

#include <limits>

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"
#include "engines/matching/least_squares_accumulator.h"

namespace tavorine {

class InkInterpolator final : public Object {
 public:
  static constexpr u32 typeId = TypeId::InkInterpolator;
  /// The values of a point, in Q13.
  enum Value : u32 { PenDown, X, Y, DirectionCos, DirectionSin, TurnCos, TurnSin, ValuesPerPoint };
  enum FeatureSet : u8 { PlaceOnly = 6, AllValues = 127 };
  static constexpr f32 NoMatch = std::numeric_limits<f32>::max();

  struct Parameters {
    u16 pointCount;  ///< at least 2; all values together must count in 16 bits
    u16 bandWidth;   ///< how far the warping may stray to either side; 0: no warping
    u8 fitPasses;    ///< 0: no scale and shift; the first fits point to point, further ones along the warping path
    u8 absolute;     ///< warping sums differences as they are; 0: their squares
    u8 featureSet;   ///< what the warping looks at
    f32 weights[ValuesPerPoint];
  };
  bool init(Context&);
  bool init(Context&, const Parameters&);

  u32 matcherExtraSize(Context&) const { return 4; }
  u32 matcherValueCount(Context&) const { return u32(settings_.pointCount) * ValuesPerPoint; }
  /// Writes `matcherValueCount` values. Ink without a point is refused.
  bool extractMatchFeatures(Context&, const PointSequenceList* ink, i16* out);
  /// Both give the mean distance of a point, or `NoMatch`.
  f32 warpedDistance(Context&, const i16* a, const i16* b);
  f32 pointwiseDistance(Context&, const i16* a, const i16* b) const;

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);

  struct Methods {
    ObjectMethods object;
    u32 (*matcherExtraSize)(Context&, Object*);
    u32 (*matcherValueCount)(Context&, Object*);
    i32 (*extractMatchFeatures)(Context&, Object*, const PointSequenceList* ink, i16* out);
    f32 (*warpedDistance)(Context&, Object*, const i16* a, const i16* b);
    f32 (*pointwiseDistance)(Context&, Object*, const i16* a, const i16* b);
  };
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  struct Comparison;
  enum class Step : u8 { FromAbove, FromLeft, Diagonal };
  bool prepare(Context&, u32 errorCode);
  u32 stepsPerRow() const;
  Step& stepAt(u32 i, u32 j);
  void warp(const Comparison&);
  template <class Visit>
  void walkPathBack(Visit);
  bool refit(Context&, Comparison&);

  Parameters settings_{};
  Owned<LeastSquaresAccumulator> fitter_;
  WideSequenceList resampled_;
  Array<u64, GrowExactly> costs_;   ///< two rows
  Array<Step, GrowExactly> steps_;  ///< how the cheapest path reached each cell of the band
};
static_assert(sizeof(InkInterpolator::Parameters) == 36);

}  // namespace tavorine
