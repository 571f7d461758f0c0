// `InkBoxQuantizer` turns ink into a short Q10 vector for a network: the constant 1, how like the ink is to each of its
// stored templates, and a few coarse measures of its box. It serves a candidate model as its stage object. The host
// knows it as an ink filter, but it is never in a chain.
#pragma once

#include "core/maths/numbers.h"
#include "engines/matching/ink_interpolator.h"

namespace tavorine {

class InkBoxQuantizer final : public Object {
 public:
  static constexpr u32 typeId = TypeId::InkBoxQuantizer;
  /// Bit k of the flags selects measure k.
  enum Measure : u32 { StrokeCount, Width, Height, Length, MeanY, Ascent, Descent, MeasureCount };
  struct Parameters {
    InkInterpolator* matcher;  ///< borrowed; a loaded quantizer owns the one that it loaded
    f32 factor;                ///< on distances, before they become similarities
    u32 flags;
  };
  bool init(Context&) { return true; }
  bool init(Context&, const Parameters&);

  u32 templateMemorySize(Context&) const;
  bool addTemplate(Context&, const PointSequenceList* ink);
  /// The writing stands on `baseline` and is `unit` high. What is divided by a unit of 0 counts as 0.
  bool computeShapeFeatures(Context&, const PointSequenceList* ink, i32 baseline, i16 unit);
  u16 quantizerFeatureCount(Context&) const;
  i16 quantizerScale(Context&) const { return OneQ10; }
  /// Of the ink computed last. With both `lows` and `highs`, each value is stretched so that these become -1 and 1.
  void writeQuantizedFeatures(Context&, const i16* lows, const i16* highs, i16* out) const;

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);

  struct Methods {
    ObjectMethods object;
    u32 (*templateMemorySize)(Context&, Object*);
    i32 (*addTemplate)(Context&, Object*, const PointSequenceList* ink);
    i32 (*computeShapeFeatures)(Context&, Object*, const PointSequenceList* ink, i32 baseline, i16 unit);
    u16 (*quantizerFeatureCount)(Context&, Object*);
    i16 (*quantizerScale)(Context&, Object*);
    void (*writeQuantizedFeatures)(Context&, Object*, const i16* lows, const i16* highs, i16* out);
  };
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool useMatcher(Context&, InkInterpolator*);
  bool matcherFits(Context&) const;

  Parameters settings_{};
  Owned<InkInterpolator> loadedMatcher_;
  u16 templateCount_ = 0;
  Array<i16> templates_;              ///< one after the other, each as long as `features_`
  Array<i16, GrowExactly> features_;  ///< the matcher's, of the ink computed last
  i16 measures_[MeasureCount] = {};
};
static_assert(sizeof(void*) != 4 || sizeof(InkBoxQuantizer::Parameters) == 12);

}  // namespace tavorine
