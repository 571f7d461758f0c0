// ClassifierResource514: what the alphabetic ink classifier is made from. Beside the networks for labels it has what it
// takes to find the characters in a run of strokes.
#pragma once

#include "resources/alphabetic_resource.h"

namespace tavorine {

class ClassifierResource514 final : public AlphabeticResource {
 public:
  static constexpr u32 typeId = TypeId::AlphabeticInkResource;
  static constexpr u32 formatVersion = 519;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 27,
                                                    .classifierId = TypeId::AlphabeticInkClassifier,
                                                    .classifierIndex = ClassifierIndex::AlphabeticInk,
                                                    .kind = ClassifierKind::Ink};

  bool applyLevelDefaults(Context&, RecognitionPipeline&);
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&);
  u32 resourceMemorySize(Context&);
  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);

  u32 maskedFeatureSet = 0x1FFFF;  ///< features of stroke pairs that `maskedNetwork` reads; 0: there is no such network
  u8 auxFlag = 1;                  ///< kept for whoever stored it
  Owned<WeightBlob> optionalNetwork;      ///< kept for whoever stored it
  Array<u8> labelSpanLow, labelSpanHigh;  ///< per label: how many strokes it may have
  u8 spanLowMin = 0, spanHighMax = 0;     ///< over all labels; found when loading
  Owned<WeightBlob> maskedNetwork;
  u16 limitCount = 3;            ///< segments of more strokes than that may be given up before they are classified
  f32 probabilityFloor = 1e-6f;  ///< which happens below this probability

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool upgradeOlderStream(Context&, const LegacyAlphabetOrder&);
};

}  // namespace tavorine
