// `StrokeClassifier` turns one block of ink into records: its detectors score each stroke, a `GroupPlan` says which
// strokes belong together and which are marks. For each block: `beginGroup`, `beginSegment` and `addStrokeRecord` as
// often as needed, `finishStrokes`, `classifyStrokes`.
#pragma once

#include "ink/analysis/detectors/detector_list.h"
#include "ink/analysis/group_plan.h"

namespace tavorine {

class StrokeClassifier final : public Object {
 public:
  static constexpr u32 typeId = TypeId::StrokeClassifier;
  bool init(Context&);

  void setParameters(Context&, const AnalysisSettings&);
  void beginGroup(Context&, f64 scale);
  /// Gives the number of segments begun. The last one says which way the whole block runs.
  u32 beginSegment(Context&, InkGroupClass, u8 horizontal);
  bool addStrokeRecord(Context&, const ProcessedInk&, u32 stroke);
  /// Puts the records into the order of writing, in which the detectors get them.
  bool finishStrokes(Context&, const ProcessedInk&);
  void setStrokeValue(Context& ctx, u32 record, f32 value) { detectors_->setStrokeValue(ctx, record, value); }
  /// Appends to the results, and leaves the records in the order of their places.
  bool classifyStrokes(Context&, AnalysisResults&, const ProcessedInk&, const AnalysisSettings&);

  std::span<const StrokeRecord> records() const { return records_.all(); }
  /// Between blocks others may use them.
  DetectorList& detectors() { return *detectors_; }

  struct Methods {
    using Self = StrokeClassifier;
    ObjectMethods object;
    void (*setParameters)(Context&, Self*, const AnalysisSettings&);                                          // 2
    void (*beginGroup)(Context&, Self*, f64 scale);                                                           // 3
    u32 (*beginSegment)(Context&, Self*, InkGroupClass, u8 horizontal);                                       // 4
    i32 (*addStrokeRecord)(Context&, Self*, const ProcessedInk&, u32 stroke);                                 // 5
    i32 (*finishStrokes)(Context&, Self*, const ProcessedInk&);                                               // 6
    void (*setStrokeValue)(Context&, Self*, u32 record, f32 value);                                           // 7
    i32 (*classifyStrokes)(Context&, Self*, AnalysisResults&, const ProcessedInk&, const AnalysisSettings&);  // 8
  };
  static const Methods table;

 private:
  void scoreStrokes(Context&);
  void sortByLinePosition();

  GroupRules rules_;
  InkGroupClass groupClass_ = InkGroupClass::Line;
  u32 segmentCount_ = 0;
  Array<StrokeRecord> records_;
  Owned<DetectorList> detectors_;
  GroupPlan plan_;
};

}  // namespace tavorine
