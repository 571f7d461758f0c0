// The alphabet of typed text. It grows with every symbol that the typed-text classifier meets, and is never stored.
// What the decoders need to know about the symbols is how words and punctuation go together: a label's class is its
// punctuation group.
#pragma once

#include "families/class_model.h"
#include "families/classifier_resource.h"

namespace tavorine {

class PunctuationResource final : public ClassifierResource {
 public:
  static constexpr u32 typeId = TypeId::PunctuationResource;
  static constexpr u32 formatVersion = 0;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 43,
                                                    .classifierId = TypeId::TypedTextClassifier,
                                                    .classifierIndex = ClassifierIndex::TypedText,
                                                    .kind = ClassifierKind::Mixed};

  /// The alphabet starts with line feed, space and no-break space.
  bool init(Context&);
  /// As after `init`. On failure nothing changes.
  bool reinitialisePunctuation(Context&);

  bool isPunctuationBuilt() const { return !compactModel.groupValues.empty(); }
  /// Fixes `labelSet` and makes `compactModel` for it. Until `clearPunctuationModel` it takes no more symbols.
  bool buildPunctuationModel(Context&);
  bool clearPunctuationModel(Context&);

  bool applyLevelDefaults(Context&, RecognitionPipeline&);
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&) { return false; }
  u32 resourceMemorySize(Context&) { return sizeof *this; }
  template <class Form>
  bool storedForm(Form& form) {
    return form.ctx.fail(ErrorInvalidOperation, this);
  }

  ClassModel compactModel;

  struct Statics {
    i32 (*reinitialisePunctuation)(Context&, PunctuationResource*);
    Label (*unused1)(Context&, PunctuationResource*);
    i32 (*isPunctuationBuilt)(Context&, PunctuationResource*);
    i32 (*buildPunctuationModel)(Context&, PunctuationResource*);
    i32 (*clearPunctuationModel)(Context&, PunctuationResource*);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Owned<HostAlphabet> growing_;  ///< what `labelSet` was made from, while the model is built
};

}  // namespace tavorine
