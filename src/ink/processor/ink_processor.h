// `InkProcessor`: owns the ink of one recognition. It takes strokes, guides and typed text (ink_input.cpp), turns them
// at each run into lines of level, upright, evenly scaled writing (run.cpp), and shows the outcome through
// `ProcessedInkView` (view.cpp).
#pragma once

#include "core/ink/shape_descriptors.h"
#include "core/task_runner.h"
#include "families/ink_processor_params.h"
#include "ink/processor/processed_ink.h"
#include "tavorine/ink_input.h"

namespace tavorine {

class InkProcessor;

/// How somebody who installs objects of his own in a processor keeps track of it. Either side may end first: the link
/// then forgets the processor, or takes out what was installed.
class InkProcessorLink {
 public:
  InkProcessorLink() = default;
  InkProcessorLink(const InkProcessorLink&) = delete;
  ~InkProcessorLink() { disconnect(); }

  /// Before installing. Another processor of this link and another link of the processor are disconnected.
  void connect(InkProcessor&);
  /// The processor loses its optional filters, and releases a second segmenter that is not its own.
  void disconnect();
  InkProcessor* processor() const { return processor_; }

 private:
  friend class InkProcessor;
  InkProcessor* processor_ = nullptr;
};

class InkProcessor final : public Object {
 public:
  static constexpr u32 typeId = TypeId::InkProcessor;
  using Parameters = InkProcessorParams;

  bool init(Context&, const Parameters&);
  void destroy(Context&);

  // ---- input: an operation that fails changes nothing ----

  bool resetInkProcessor(Context&, i32 keep);
  bool setInputValue(Context&, u32 flags);
  bool beginInkGroup(Context&, u32 code);
  bool addTypedText(Context&, const void* text, u32 length);
  bool setInputCoordinate(Context&, f32 dotsPerInch);
  bool setGuideByGap(Context&, f32 x, f32 top, f32 width, f32 gap);
  bool setGuideRecord(Context&, u32 lineCount, f32 firstBaseline, f32 spacing, f32 height, f32 fourth, f32 fifth);
  /// At least one point, all of them finite. Strides are in bytes.
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  bool addStrokeTagged(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count, u32 tag);
  bool addTextAlternatives(Context&, const Alternative*, u32 count, f32 x, f32 y, f32 width, f32 height);

  // ---- the run ----

  /// After a failure the record is consistent and keeps the work done so far.
  bool runInkProcessor(Context&, TaskRunner* runner = nullptr);

  /// The record that input, run and view use.
  ProcessedInk& record() { return records_[current_]; }
  /// Null until it is made.
  ProcessedInk* alternateRecord() { return hasAlternate_ ? &records_[1 - current_] : nullptr; }
  ProcessedInkView view() { return {this, &viewMethods}; }

  // ---- the static table ----

  ParamGraph682* secondSegmenter(Context&) { return replacement_ ? replacement_.get() : secondSegmenter_.get(); }
  /// Null: its own again. It releases one that is still there at its end, but none that is replaced.
  void setSecondSegmenter(Context&, ParamGraph682*);
  /// Applied before the ink is cut into lines. Not owned.
  InkFilter* optionalFilterA(Context&) { return optionalFilterA_; }
  void setOptionalFilterA(Context&, InkFilter* filter) { optionalFilterA_ = filter; }
  /// Applied after that. Not owned.
  InkFilter* optionalFilterB(Context&) { return optionalFilterB_; }
  void setOptionalFilterB(Context&, InkFilter* filter) { optionalFilterB_ = filter; }
  u8 stopAfterB(Context&) { return stopAfterB_; }
  void setStopAfterB(Context&, u8 stop) { stopAfterB_ = stop; }
  CandidateModel* attachedObject(Context&) { return attached_; }
  u8 ideographicFlag(Context&) { return params_.ideographicFlag; }
  void enableProcessing(Context&, u8 enabled) { record().processingDisabled = enabled ^ 1; }
  /// An empty second record, which a run compares its own with.
  bool makeAlternateRecord(Context&);
  /// What comes next has nothing to do with what was there before.
  void dropAlternateRecord();
  /// Does nothing while there is only one.
  void swapRecords(Context&);
  u32 filterCount(Context&) { return filters_.count(); }
  InkFilter* filter(Context&, u32 index) { return filters_[index].get(); }

  struct Statics {
    ParamGraph682* (*secondSegmenter)(Context&, InkProcessor*);
    void (*setSecondSegmenter)(Context&, InkProcessor*, ParamGraph682*);
    InkFilter* (*optionalFilterA)(Context&, InkProcessor*);
    void (*setOptionalFilterA)(Context&, InkProcessor*, InkFilter*);
    InkFilter* (*optionalFilterB)(Context&, InkProcessor*);
    void (*setOptionalFilterB)(Context&, InkProcessor*, InkFilter*);
    u8 (*stopAfterB)(Context&, InkProcessor*);
    void (*setStopAfterB)(Context&, InkProcessor*, u8);
    CandidateModel* (*attachedObject)(Context&, InkProcessor*);
    u8 (*ideographicFlag)(Context&, InkProcessor*);
    void (*enableProcessing)(Context&, InkProcessor*, u8 enabled);
    i32 (*makeAlternateRecord)(Context&, InkProcessor*);
    void (*swapRecords)(Context&, InkProcessor*);
    u32 (*filterCount)(Context&, InkProcessor*);
    InkFilter* (*filter)(Context&, InkProcessor*, u32 index);
  };
  static const Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  friend class InkProcessorLink;
  static const ProcessedInkView::Methods viewMethods;
  static const InkInput<f32> fullInput;
  static const ShortInkInput<f32> shortInput;
  static const WeightedTask task;
  static const SingleRunInterface singleRun;

  /// Where the processor stands in the stream of input.
  struct InputPlace {
    InkGroupClass groupCode = InkGroupClass::None;
    u16 groupNumber = 0;            ///< groups begun
    u16 inputNumber = 0;            ///< strokes, texts and boxes since then
    bool separatorPending = false;  ///< a group was begun and is still empty
    bool newSegment = true;         ///< the next stroke opens a segment
    i32 lineGuide = -1, gapGuide = -1;

    SourcePosition position(u32 point) const;
    /// With the present group code and guides.
    InkSegment segment(SegmentKind) const;
  };
  struct StrokeInput;

  bool admitInput(Context&, u64 positions, u32 segments, u32 lists);
  bool appendStroke(Context&, const StrokeInput&, u32 tag, i32 framedList);
  void appendUnit(AlternativeList, u32 placeInText);
  void finishInput();
  u8 directionOfNewSegment(Context&);

  bool beginTask(Context&, TaskRunner*);
  bool runSteps(Context&, TaskRunner*);
  bool findLines(Context&);
  bool describeShapes(Context&);
  bool applyFilters(Context&, TaskRunner*);

  Parameters params_ = {};
  CandidateModel* attached_ = nullptr;
  InputPlace place_;
  Array<f32> sizeSamples_;  ///< the rises and falls of the strokes
  LightPart<ShapeDescriptorSet> shapes_;
  Owned<ParamGraph680> firstSegmenter_;
  Owned<ParamGraph682> secondSegmenter_, replacement_;
  Array<Owned<InkFilter>, GrowExactly> filters_;
  InkFilter* optionalFilterA_ = nullptr;
  InkFilter* optionalFilterB_ = nullptr;
  u8 stopAfterB_ = 0;
  InkProcessorLink* link_ = nullptr;
  ProcessedInk records_[2];
  u32 current_ = 0;
  bool hasAlternate_ = false;
};

using InkProcessorStatics = InkProcessor::Statics;

}  // namespace tavorine
