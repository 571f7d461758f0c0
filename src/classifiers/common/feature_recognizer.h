// FeatureRecognizer: what the four classifiers have in common that turn a character's ink into features and let
// networks score its labels. It holds their resource, labels, stored examples and scores, and answers what needs no
// more than these. Each of them has a folder with the same files:
//
//   classifier.h   the class
//   model.cpp      networks and tables, made from the resource
//   scoring.cpp    the labels of a segment
//   queries.cpp    what decoders ask, and the method table
#pragma once

#include "classifiers/common/classifier_labels.h"
#include "classifiers/common/score_table.h"
#include "families/recognition_pipeline.h"
#include "resources/feature_resource.h"
#include "resources/template_matcher.h"
#include "tavorine/properties.h"

namespace tavorine {

class FeatureRecognizer : public CharacterRecognizer {
 public:
  static constexpr i32 UsualStepSize = 20;
  static constexpr u32 KeptLabelCount = 200;  ///< when the search prunes, labels beyond that rank are given up

  bool init(Context&) { return true; }

  ClassifierResource* getClassifierResource(Context&) { return resource_; }
  u32 getRecognizerFlags(Context&) { return flags_; }
  bool setLabelFilter(Context&, LabelFilterResource* filter) {
    labels_.allowed().setFilter(filter);
    return true;
  }
  LabelFilterResource* getLabelFilter(Context&) { return labels_.allowed().filter(); }
  bool isLabelAllowed(Context& ctx, Label label) { return labels_.isAllowed(ctx, label); }

  bool selectSegment(Context&, i32 position, i32 span, u8, LinguisticGraph*) {
    scores_.select(position, span);
    return true;
  }
  bool isQueryLabelEnabled(Context&, const PathStep* step) { return selectedCost(step->label) < CostImpossible; }
  Label getRankedLabel(Context&, i32 position, i32 span, u32 rank) { return scores_.rankedLabel(position, span, rank); }
  f32 getRankedLabelScore(Context&, i32 position, i32 span, Label label) {
    return scores_.confidence(position, span, labels_.onInk(label), pipeline ? pipeline->candidateTableSelector : 0);
  }

 protected:
  // ---- resource ----

  /// Takes a resource of the given type, or none, and forgets all that was known of the one before.
  bool bindResource(Context&, ClassifierResource*, u32 resourceTypeId, Bars);
  /// Reports when there is none that has been loaded.
  bool requireResource(Context&) const;
  /// Before a run: the filter may have been edited, and the resource may have other examples.
  bool prepareLabels(Context&, u32 stageTypeId);

  // ---- steps ----

  /// For the pipeline's `settleLag`: what the user has set, else the usual size.
  i32 wantedStepSize() const;
  /// 0: everything at once.
  i32 stepSize() const;
  /// How far a step gets from `start`.
  i32 stepEnd(i32 start, i32 available, i32 limit) const;
  /// Tells the decoder that the positions from `start` on are about to be scored, perhaps not for the first time.
  void announceStep(Context&, i32 start, i32 end, i32 offset);
  void resetDecoder(Context&, i32 keep);

  bool prunes() const { return !(pipeline->steppingSetting[StepOptions] & StepOptionNoPruning); }
  /// For training tools: confidences are each network's own value, a column for each.
  bool keepsNetworkValues() const { return flags_ & (NoClassPreselection | NoCandidateTrim | NoCandidateTrimToo); }

  // ---- queries ----

  const HostAlphabet& alphabet() const { return labels_.alphabet(); }
  Cost selectedCost(Label label) const { return scores_.selectedCost(labels_.onInk(label)); }
  /// Whether a jump back to the left is written as a line break.
  bool writesLineBreaks() const;

  FeatureResource* resource_ = nullptr;
  u32 flags_ = 0;
  ClassifierLabels labels_;
  TemplateMatcher templates_;
  ScoreTable scores_;
};

}  // namespace tavorine
