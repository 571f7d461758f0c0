// `AnalysisEngine` does the analyzer's work, as a filter that an ink processor calls twice in a run. Before the lines
// are found it takes specks away. Afterwards it finds marks and drops what they strike out, and looks for strokes that
// pass through several ruled cells and for characters that were gone over again. Its records stay until it is reset.
#pragma once

#include "core/object/stored_form.h"
#include "ink/analysis/result_list.h"
#include "ink/analysis/stroke_classifier.h"
#include "ink/processor/ink_processor.h"

namespace tavorine {

class AnalysisEngine final : public InkFilter {
 public:
  static constexpr u32 typeId = TypeId::AnalysisEngine;
  using Parameters = AnalysisSettings;
  static constexpr u32 wrongBlockError = ErrorInvalidArgument;

  bool init(Context& ctx) { return init(ctx, AnalysisSettings{}); }
  /// The copy is in no processor.
  bool init(Context& ctx, const AnalysisEngine& source) { return init(ctx, source.settings_); }
  bool init(Context&, const Parameters&);

  bool reset(Context&, i32 keep);
  /// After a failure the ink is consistent, and keeps what was changed so far.
  bool apply(Context&, ProcessedInk&);

  /// The values are the user's. Nothing is checked.
  void setAnalysisParameter(Context&, u32 index, f32 value);
  f32 getAnalysisParameter(Context&, u32 index) const { return f32(std::sqrt(f64(settings_.values[index]) * 0.25)); }
  /// Refused without records.
  Owned<ResultList> createResultList(Context&) const;

  const AnalysisSettings& settings() const { return settings_; }
  DetectorList& detectors() { return classifier_->detectors(); }
  /// To the processor that it is installed in. In a chain of filters it knows none.
  InkProcessorLink& link() { return link_; }

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    AnalysisSettings stored = settings_;
    if (!form.values(std::span(stored.values))) return false;
    if constexpr (Form::reading) {
      settings_ = stored;
      pushParameters(form.ctx);
    }
    return true;
  }

  struct Methods {
    InkFilter::Methods base;
    void (*setAnalysisParameter)(Context&, AnalysisEngine*, u32 index, f32 value);  // 4
    f32 (*getAnalysisParameter)(Context&, AnalysisEngine*, u32 index);              // 5
    ResultList* (*createResultList)(Context&, AnalysisEngine*);                     // 6
  };
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  void pushParameters(Context&);
  CandidateModel* attachedModel(Context&) const;

  bool findLoneMarks(Context&, ProcessedInk&);
  bool analyzeLines(Context&, ProcessedInk&);
  bool findGroups(Context&, ProcessedInk&);
  bool classifyBlocks(Context&, const ProcessedInk&);
  bool flushStrokeGroup(Context&, const ProcessedInk&, u32 firstSegment, u32 endSegment);
  bool judgeAsCharacter(Context&, const ProcessedInk&, const InkSegment&);
  bool findRetracing(Context&, ProcessedInk&);

  AnalysisSettings settings_;
  InkProcessorLink link_;
  Owned<StrokeDetector> loneMarks_;
  Owned<StrokeClassifier> classifier_;
  bool firstCallPending_ = true;
  AnalysisResults records_;
};

}  // namespace tavorine
