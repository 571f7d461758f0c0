// `StrokeResampler` measures how much ink runs back over itself, as when a letter was gone over again or scratched out.
// It cuts the ink into equal steps and seeks for each step another that lies near it and runs parallel to it, which
// costs the square of their number. The host knows it as an ink filter, but it is never in a chain.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"

namespace tavorine {

class StrokeResampler final : public Object {
 public:
  static constexpr u32 typeId = TypeId::StrokeResampler;
  /// Ten times what tells retraced ink from other ink. More would tell nothing new, but cost minutes.
  static constexpr u32 MostPoints = 1000;
  struct Parameters {
    u32 pointCount;           ///< of the whole ink; at least 2, and more than `MostPoints` count as so many
    f32 matchRadiusFactor;    ///< of the ink's size: steps nearer than this are compared
    f32 neighbourhoodFactor;  ///< of the ink's size: so much of its own stroke around a step is passed over
    f32 sameStrokeWeight;
    f32 sineLimit;  ///< steps at a wider angle are not compared
    f32 logisticOffset, logisticSlope;
    f32 outputLow, outputHigh;  ///< when equal: 0 and 1
  };
  bool init(Context&, const Parameters&);

  /// These leave the ink as it is, and after a failure the results too.
  bool resampleAllStrokes(Context&, const WideSequenceList* ink);
  bool resampleStrokes(Context&, const WideSequenceList* ink, i32 first, i32 last);

  /// From 0, when no step has a twin, to 1.
  f32 retraceAverage(Context&) const { return average_; }
  /// Between the two outputs. With a positive slope it falls as the average grows.
  f32 retraceValue(Context&) const { return value_; }
  f32 retraceComplement(Context&) const { return 1 - value_; }

  struct Methods {
    ObjectMethods object;
    f32 (*retraceAverage)(Context&, Object*);
    f32 (*retraceComplement)(Context&, Object*);
    f32 (*retraceValue)(Context&, Object*);
    i32 (*resampleAllStrokes)(Context&, Object*, const WideSequenceList* ink);
    i32 (*resampleStrokes)(Context&, Object*, const WideSequenceList* ink, i16 first, i16 last);
  };
  static const Methods table;

 private:
  /// From one resampled point to the next.
  struct Step {
    Point<f32> middle, way;
    f32 length;
    u32 stroke;  ///< of its first point
    bool jump;   ///< it ends in another stroke
  };
  bool makeSteps(Context&);
  f32 bestScore(Context&, u32 step, f32 matchRadius, f32 neighbourhood) const;

  Parameters settings_{};
  f32 value_ = 1, average_ = 0;
  WideSequenceList resampled_;
  Array<Step> steps_;
};
static_assert(sizeof(StrokeResampler::Parameters) == 36);

}  // namespace tavorine
