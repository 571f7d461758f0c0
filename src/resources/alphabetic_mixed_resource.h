// ClassifierResource513: what the alphabetic mixed classifier is made from. Its user says where characters end, so it
// has networks for labels and nothing else. A name that begins with the language "ar" or "arabic" marks it as Arabic.
#pragma once

#include "resources/alphabetic_resource.h"

namespace tavorine {

class ClassifierResource513 final : public AlphabeticResource {
 public:
  static constexpr u32 typeId = TypeId::AlphabeticMixedResource;
  static constexpr u32 formatVersion = 518;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 23,
                                                    .classifierId = TypeId::AlphabeticMixedClassifier,
                                                    .classifierIndex = ClassifierIndex::AlphabeticMixed,
                                                    .kind = ClassifierKind::Mixed};

  bool isArabicLanguage() const;

  bool applyLevelDefaults(Context&, RecognitionPipeline&);
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&);
  u32 resourceMemorySize(Context& ctx) { return u32(sizeof *this) + partsMemorySize(ctx); }
  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context& ctx, bool complete) { return complete && connectNetworks(ctx, networksA, networksB); }

  static const Methods table;
  static const InterfaceEntry interfaces[];
};

}  // namespace tavorine
