// AlphabeticMixedClassifier: reads letters that are written one by one, among typed text. A written letter's
// probabilities are the geometric means of its networks' outputs, corrected for letters that look alike and, where the
// resource has examples, by its distance from them.
//
// In Arabic a lam and an alef that follow each other may be one ligature, so a segment may have two positions there.
// The composite recognizer asks about them one after the other.
#pragma once

#include <optional>

#include "classifiers/common/label_networks.h"
#include "classifiers/mixed/classifier.h"
#include "resources/alphabetic_mixed_resource.h"

namespace tavorine {

class AlphabeticMixedClassifier final : public MixedClassifier {
 public:
  static constexpr u32 typeId = TypeId::AlphabeticMixedClassifier;

  AlphabeticMixedClassifier() : MixedClassifier(script) { labels_.allowed().allowLigatureParts(); }

  // ---- model ----

  bool attachClassifierResource(Context&, ClassifierResource*);
  bool setRecognizerFlags(Context&, u32 flags);
  const ClassModel* getLabelClasses(Context&);
  bool prepareRecognition(Context&);

  // For training tools.
  WeightBlob* getResourceParameter(Context&, u32 group, u32 source);
  NeuralNetwork* getRecognizerParameter(Context&, u32 group, u32 source);
  bool computeInkFeatures(Context&, const PointSequenceList*, u8 group, i32 source, i16, i16, u8* computed);

  // ---- steps ----

  bool classifyInk(Context&, i32 limit, i32 offset, u8* done);
  i32 getProgressScale(Context&) { return progressScale(model_ ? model_->networks.count() : 0); }

  // ---- queries ----

  i32 getSpanCount(Context&, i32 position);
  bool addBoundaryCost(Context&, PathStep*);
  bool checkBoundary(Context&, PathStep*);
  f32 getLabelProbability(Context&, i32 position, i32 span, Label);
  f32 getSegmentProbability(Context&, i32 position, i32 span);
  Label getRankedLabel(Context&, i32 position, i32 span, u32 rank);

  static const Methods table;

 private:
  static const Script script;

  /// The probabilities of a segment's labels while they are worked out.
  struct Probabilities {
    Array<f32> of;  ///< by label, -1 none
    f32 residual;   ///< what the networks gave to no label
    f32 sum;        ///< what the labels have
    void change(Label label, f64 probability) {
      const f32 old = std::exchange(of[label], f32(probability));
      sum += of[label] - old;
    }
  };

  struct Model {
    SegmentFeatures features;
    LabelNetworks networks;
    Probabilities probabilities;
  };

  const ClassifierResource513& resource() const { return *static_cast<const ClassifierResource513*>(resource_); }

  // model.cpp
  bool buildModel(Context&);

  // scoring.cpp
  bool scoreInk(Context&, i32 position, const StrokeExtent&, const ScoreTable::Rows&);
  std::span<Label> readNetworks(Context&, std::span<Label> room);
  void weighBars(Context&, const InputSegment&);
  void writeCosts(Context&, const ScoreTable::Rows&, f32 leastProbability);

  std::optional<Model> model_;
  SegmentRows<Label> rankings_;  ///< all labels of a written letter, best first, for as long as its costs are kept
};

}  // namespace tavorine
