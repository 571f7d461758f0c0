// What the alphabetic ink classifier is made from: features, their networks, and what is known about the labels.
#pragma once

#include "resources/calibration_matrix.h"
#include "resources/compact_model.h"
#include "resources/feature_resource.h"

namespace tavorine {

class ClassifierResource514 final : public FeatureResource {
 public:
  static constexpr u32 typeId = TypeId::AlphabeticInkResource;
  static constexpr u32 formatVersion = 519;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 27,
                                                    .classifierId = TypeId::AlphabeticInkClassifier,
                                                    .classifierIndex = ClassifierIndex::AlphabeticInk,
                                                    .kind = ClassifierKind::Ink};
  using Parameters = NoParameters;

  bool init(Context&, Parameters) { return true; }

  bool applyLevelDefaults(Context&, RecognitionPipeline&);
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&);
  u32 resourceMemorySize(Context&);
  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);

  u32 maskedFeatureSet = 0x1FFFF;  ///< features of stroke pairs that `maskedNetwork` reads; 0: there is no such network
  u8 hasSecondSet = 0;
  u8 auxFlag = 1;  ///< kept for whoever stored it
  /// One for each `FeatureGroup` that is on; the second set is output stages on top of the first.
  Owned<WeightBlob> networksA[4], networksB[4];
  Owned<WeightBlob> optionalNetwork;      ///< kept for whoever stored it
  Array<u8> labelSpanLow, labelSpanHigh;  ///< per label: how many strokes it may have
  u8 spanLowMin = 0, spanHighMax = 0;     ///< over all labels; found when loading
  Owned<WeightBlob> maskedNetwork;
  u16 limitCount = 3;            ///< segments of that many strokes and more may be given up before they are classified
  f32 probabilityFloor = 1e-6f;  ///< which happens below this probability
  CompactModel512 compactModel;
  u8 scaleMode = 0, hasScale = 0;
  u16 scale = 8192;  ///< side of the square that ink is fitted into
  /// Labels that pool their scores: group g has the members from groupOffsets[g] to before groupOffsets[g + 1].
  Array<u16> groupOffsets;
  Array<Label> groupMembers;
  u32 groupCount() const { return groupOffsets.empty() ? 0 : groupOffsets.count() - 1; }
  PairMatrix calibration;

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  template <class Form>
  bool storedGroups(Form&);
  bool readLegacyOrder(FormReader&, LegacyAlphabetOrder&);
  bool upgradeLabels(Context&, const LegacyAlphabetOrder&);
};

}  // namespace tavorine
