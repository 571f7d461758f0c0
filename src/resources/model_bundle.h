// CompositeClassifierResource, the model bundle: all that it takes to read free handwriting, in one stream. It holds
// the settings and filters of an ink processor, and patterns of a hypothesis model, a lattice and a candidate model.
// Each recognizer front makes its own working copies of them, which borrow the weights.
#pragma once

#include "core/object/object_array.h"
#include "families/candidate_model.h"
#include "families/classifier_resource.h"
#include "families/ink_filter.h"
#include "families/ink_processor_params.h"
#include "families/line_finding.h"

namespace tavorine {

/// What a bundle fills into the pipeline's unset settings, by speed level.
template <size_t Levels>
struct BundleLevels {
  u32 levelOptionMasks[Levels];     ///< the feature sources that are on, as the RecognizerFlags that they clear
  u16 levelRecordDefaults[Levels];  ///< the decoder's beam
  u16 levelPipelineWords[Levels];   ///< classes kept after preselection
  u8 levelBoxThreshold;             ///< from this level on nothing is pruned
};

/// The objects and arrays that it names become the bundle's own; arrays come from the host's allocator.
struct CompositeParameterBlock {
  ClassifierKind reportedKind;
  ClassifierOptionRecord options;
  i32 memberConstant;
  u8 memberFlags[3];  ///< modelSettingA, modelSettingB1, modelSettingC
  u8 unused;
  u16 memberCount;    ///< listLength
  Label memberLabel;  ///< grammarLabel
  InkProcessorParams inkBlock;
  HypothesisModel* hypothesisModel;
  HypothesisLattice* lattice;
  CandidateModel* candidateModel;
  Object** tuningObjects;
  u32 tuningObjectCount;
  u32 unusedToo;
  BundleLevels<16> levels;
  BundleLevels<4> altLevels;
  u16 precisionBoxDefaults[6], altPrecisionBoxDefaults[6];  ///< how far back a word may start, by precision level
};
static_assert(sizeof(void*) != 4 || sizeof(CompositeParameterBlock) == 352);

class CompositeClassifierResource final : public ClassifierResource {
 public:
  static constexpr u32 typeId = TypeId::ModelBundle;
  static constexpr u32 formatVersion = 267;
  /// The flags that the level tables decide on.
  static constexpr u32 AllSources = 0x1703;
  static constexpr u32 wrongBlockError = ErrorNone;
  using Parameters = CompositeParameterBlock;

  bool init(Context&, const Parameters*);

  bool applyLevelDefaults(Context&, RecognitionPipeline&);
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&);
  void fillInkBlock(Context&, InkProcessorParams*);
  bool fillClassifierOptions(Context&, ClassifierOptionRecord*);
  u32 resourceMemorySize(Context&);
  bool setCompositeScale(Context&, const f32*);
  /// The kind of resource that it behaves like, which its hypothesis model may make another than it reports.
  static u32 effectiveResourceType(Context&, Object*);

  template <class Form>
  bool storedForm(Form&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  template <class Form>
  bool storedOptions(Form&);
  template <class Form>
  bool storedLineFinding(Form&);
  template <class Form>
  bool storedInkProcessing(Form&);
  template <class Form>
  bool storedModels(Form&);
  bool readOldModels(FormReader&);
  template <size_t Levels>
  bool applyLevels(Context&, RecognitionPipeline&, const BundleLevels<Levels>&, const u16 (&wordSpans)[6]);

  Parameters block_{};  ///< its numbers; what it pointed to lies below
  Array<f32> optionValues_;
  Owned<ParamGraph680> firstSegmenter_;
  Owned<ParamGraph682> secondSegmenter_;
  ObjectArray<InkFilter> filters_;
  Owned<HypothesisModel> hypothesisModel_;
  Owned<HypothesisLattice> lattice_;
  Owned<CandidateModel> candidateModel_;
  ObjectArray<Object> tuningObjects_;
};

}  // namespace tavorine
