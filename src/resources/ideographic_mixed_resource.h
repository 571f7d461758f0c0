// ClassifierResource516: what the ideographic mixed classifier is made from.
#pragma once

#include "resources/compact_model.h"
#include "resources/ideographic_resource.h"

namespace tavorine {

class ClassifierResource516 final : public IdeographicResource {
 public:
  static constexpr u32 typeId = TypeId::IdeographicMixedResource;
  static constexpr u32 formatVersion = 520;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 7,
                                                    .classifierId = TypeId::IdeographicMixedClassifier,
                                                    .classifierIndex = ClassifierIndex::IdeographicMixed,
                                                    .kind = ClassifierKind::Mixed,
                                                    .modelSettingA = 1};

  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&);
  u32 resourceMemorySize(Context&);
  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context& ctx, bool complete) { return complete && connectParts(ctx, networksB); }

  u8 hasSecondSet = 0;
  Owned<WeightBlob> networksB[FeatureGroupCount];  ///< output stages on top of `networksA`
  u8 penaltyMode = 0;                              ///< words part where the user said so, and hardly anywhere else
  CompactModel512 compactModel;

  Blobs stages() const { return hasSecondSet ? Blobs(networksB) : Blobs(); }

  static const Methods table;
  static const InterfaceEntry interfaces[];
};

}  // namespace tavorine
