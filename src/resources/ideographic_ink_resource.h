// ClassifierResource517: what the ideographic ink classifier is made from.
#pragma once

#include "resources/ideographic_resource.h"
#include "resources/single_shape_model.h"

namespace tavorine {

class ClassifierResource517 final : public IdeographicResource {
 public:
  static constexpr u32 typeId = TypeId::IdeographicInkResource;
  static constexpr u32 formatVersion = 519;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 11,
                                                    .classifierId = TypeId::IdeographicInkClassifier,
                                                    .classifierIndex = ClassifierIndex::IdeographicInk,
                                                    .kind = ClassifierKind::Ink,
                                                    .memberConstant = 1,
                                                    .modelSettingA = 1};

  /// Lengths are in scales, the size of the writing; weights in units of cost for each scale.
  struct Tuning {
    f32 minimumWidth = 2, maximumAspect = 2;  ///< a segment that reaches both is no character, see `tuningFlag`
    f32 spanExponent = 1;                     ///< a segment of n units pays its label n to that power times
    f32 offsetWeight = 1, sizeWeight = 2;
    f32 closenessWeight = 5, gapWeight = 1;  ///< the price of less than the ideal gap, and the reward for more
    f32 idealGap = 0.1f;
    f32 splitFactor = 0;  ///< of the `StrokeStatsHelper`
  };

  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&);
  u32 resourceMemorySize(Context&);
  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);

  Array<u8> outputSpanLow, outputSpanHigh;     ///< the fewest and the most units of each class
  u8 spanLowMin = 0, spanHighMax = 0;          ///< of all classes; not stored
  u8 costTermMode = 0;                         ///< words part at wide gaps, and only there
  f32 costTermOffset = 1, costTermSlope = 10;  ///< that gap in scales, and the price of missing it
  CompactModel768 compactModel;                ///< a shape's band is its top, its height and its width, in scales
  u8 tuningFlag = 0;                           ///< long segments are given up unread
  Tuning tuning;

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  template <class Form>
  bool storedGroupsAndTuning(Form&);
  bool upgradeOlderStream(Context&, const LegacyAlphabetOrder&);
};

}  // namespace tavorine
