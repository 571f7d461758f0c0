// IdeographicMixedClassifier: reads ideographs and syllables that are written one by one, among typed text. How their
// labels are scored is told in common/ideographic_model.h.
#pragma once

#include <optional>

#include "classifiers/common/ideographic_costs.h"
#include "classifiers/mixed/classifier.h"
#include "resources/ideographic_mixed_resource.h"

namespace tavorine {

class IdeographicMixedClassifier final : public MixedClassifier {
 public:
  static constexpr u32 typeId = TypeId::IdeographicMixedClassifier;

  IdeographicMixedClassifier() : MixedClassifier(script) {}

  // ---- model ----

  bool attachClassifierResource(Context&, ClassifierResource*);
  bool setRecognizerFlags(Context&, u32 flags);
  const ClassModel* getLabelClasses(Context&);
  bool prepareRecognition(Context&);

  // For training tools.
  WeightBlob* getResourceParameter(Context&, u32 group, u32 source);
  NeuralNetwork* getRecognizerParameter(Context&, u32 group, u32 source);
  NeuralNetwork* getRecognizerParameterWide(Context&, u32 group, u32 source);
  const WideSequenceList* ink(Context&) { return &input_.strokes(); }
  u32 labelSetCount(Context&) { return resource_ ? resource().classLists.count() : 0; }
  const LabelSet* labelSets(Context&) { return resource_ ? resource().classLists.data() : nullptr; }
  bool computeInkFeatures(Context&, const PointSequenceList*, u8 group, i32 source, i16, i16, u8* computed);

  // ---- steps ----

  bool classifyInk(Context&, i32 limit, i32 offset, u8* done);
  i32 getProgressScale(Context&) { return progressScale(model_ ? model_->networks().count() : 0); }

  // ---- queries ----

  i32 getSpanCount(Context&, i32) { return 1; }
  bool addBoundaryCost(Context&, PathStep*);
  bool checkBoundary(Context&, PathStep*);
  f32 getLabelProbability(Context&, i32 position, i32 span, Label);
  f32 getSegmentProbability(Context&, i32, i32) { return 1; }
  Label getRankedLabel(Context&, i32 position, i32, u32 rank) { return scores_.rankedLabel(position, 0, rank); }

  static const Methods table;

 private:
  static const Script script;

  const ClassifierResource516& resource() const { return *static_cast<const ClassifierResource516*>(resource_); }
  bool isStrict() const { return resource_ && resource().penaltyMode; }

  // model.cpp
  bool buildModel(Context&);

  // scoring.cpp
  bool scoreInk(Context&, i32 position, const StrokeExtent&, const ScoreTable::Rows&);

  std::optional<IdeographicModel> model_;
  bool usesStages_ = false;  ///< as the pipeline wanted it when the model was built
  IdeographicCosts found_;
  Array<f32> masses_;  ///< of the costs of each written character
};

}  // namespace tavorine
