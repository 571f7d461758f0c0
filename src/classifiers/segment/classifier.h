// SegmentClassifier: reads joined writing, of one line or several. It finds the lines, brings each to one size, and
// cuts it within strokes too, wherever the pen turns or crosses its own trace. Every run of neighbouring positions, up
// to the longest letter, is a segment that may be one character.
//
//   input.cpp         what the host hands over: ink, guides and resource
//   model.cpp         networks and tables, made from the resource
//   segmentation.cpp  one step of a run: which positions are scored, and which of them again
//   scoring.cpp       the labels of a segment
//   queries.cpp       what decoders ask
//
// Its parts, in the order in which ink goes through them: line_breaks.h, line_frame.h, stroke_tracer.h (which makes a
// trace.h), gap_model.h; traced_lines.h keeps these up to date. Then segment_networks.h and gap_curves.h.
//
// Segment (p, k) has the positions from p - k to p. Places and sizes are in the units of a line's frame. Beside the N
// labels of the alphabet there is label N: ink that gives no text, such as a dot that was added late.
#pragma once

#include <optional>

#include "classifiers/common/feature_recognizer.h"
#include "classifiers/common/stroke_input.h"
#include "classifiers/segment/gap_curves.h"
#include "classifiers/segment/line_breaks.h"
#include "classifiers/segment/segment_networks.h"
#include "classifiers/segment/traced_lines.h"
#include "core/ink/shape_descriptors.h"

namespace tavorine {

class SegmentClassifier final : public FeatureRecognizer {
 public:
  static constexpr u32 typeId = TypeId::SegmentClassifier;
  static constexpr i32 UsualListSize = 200;

  SegmentClassifier() : FeatureRecognizer{} { leastStepCost = 0; }
  bool init(Context& ctx) { return loops_.init(ctx); }

  // ---- input ----

  bool resetClassifierInput(Context&, i32 keep);
  bool selectNormalizerPreset(Context&, u32 bits);
  bool setGuideByGap(Context&, f32 x, f32 top, f32 width, f32 gap);
  bool setGuideByKind(Context&, u32 lineCount, f32 baseline, f32 spacing, f32 height);
  bool addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
    return takeStroke(ctx, {xs, xStride, ys, yStride, count});
  }
  bool addStrokeI32(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
    return takeStroke(ctx, {xs, xStride, ys, yStride, count, true});
  }
  bool attachClassifierResource(Context&, ClassifierResource*);
  bool getInkVerticalExtent(Context&, i32* top, i32* bottom);

  // ---- model ----

  bool setRecognizerFlags(Context&, u32 flags);
  const ClassModel* getLabelClasses(Context&);
  bool prepareRecognition(Context&);
  WeightBlob* getResourceParameter(Context&, u32 group, u32 source);
  NeuralNetwork* getRecognizerParameter(Context&, u32 group, u32 source);

  // ---- steps ----

  void configureStepping(Context&);
  bool classifyInk(Context&, i32 limit, i32 offset, u8* done);
  i32 getProgressScale(Context&);
  i32 getProgress(Context&);
  /// Sets the networks' inputs for a segment, and tells how many strokes it touches.
  bool classifyStrokeRange(Context&, i32 position, i32 span, f32* strokes);

  // ---- queries ----

  i32 getPositionCount(Context&) { return scores_.positionCount(); }
  i32 getSpanCount(Context&, i32 position);
  i32 positionGroupAt(Context&, i32 position) { return lineOf(position); }
  bool checkPosition(Context&, i32 position);
  bool isQueryLabelEnabled(Context&, const PathStep* step) { return selectedCost(step->label) < CostImpossible; }
  bool addBoundaryCost(Context&, PathStep*);
  bool checkBoundary(Context&, PathStep*);
  bool checkSegmentLabel(Context&, PathStep*);
  /// A label that the networks rule out costs what the least probability would.
  bool checkSegmentLabelSecondary(Context&, PathStep*);
  bool addContextCost(Context&, PathStep*);
  f32 getLabelProbability(Context&, i32 position, i32 span, Label);
  f32 getSegmentProbability(Context&, i32 position, i32 span);
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousSpan, Label previousLabel,
                         i32 position, u16 span, Label, MarkerKind);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  static constexpr i32 LongestSpan = 255;

  struct Model {
    GapModel gaps;
    SegmentGapCurves curves;
    SegmentNetworks networks;
    // Of the segment that is being scored:
    Array<f32> scores;    ///< by label, -1 none
    Array<Label> listed;  ///< the labels that the networks know apart, best first
    f32 junkScore;
  };

  struct Segment {
    f32 prior;  ///< what its inner gaps cost, in units of -ln p
    u32 strokeCount;
    SegmentGapCosts gapBefore;
    f32 normaliser = 0;      ///< makes the scores of its labels add up to 1
    f32 bestConfidence = 0;  ///< may be that of ink without text
  };

  /// The positions that a step goes through. Where it ends is known when it meets the first thing to tell the decoder.
  struct Step {
    i32 start, end, limit, offset;
    bool isAnnounced = false;
  };

  // input.cpp
  const SegmentClassifierResource& resource() const {
    return *static_cast<const SegmentClassifierResource*>(resource_);
  }
  bool takeStroke(Context&, const HostStroke&);
  void forgetPositions();

  // model.cpp
  bool buildModel(Context&);
  bool fillModel(Context&, Model&) const;
  void releaseModel();

  // segmentation.cpp
  const InkTrace& trace() const { return lines_.trace(); }
  ScoreTable::Layout wantedLayout() const;
  bool takeStep(Context&, i32 limit, i32 offset);
  bool followInk(Context&, i32& start);
  bool markUsableLabels(Context&);
  bool announce(Context&, Step&, i32 position);

  // scoring.cpp
  Label gapLabel() const { return Label(labels_.count()); }
  bool isFinished(i32 first, i32 last) const;
  bool scoreTracePosition(Context&, Step&, i32 position);
  void scoreSegment(Context&, i32 position, i32 span);
  void readNetworks(Context&);
  void scoreEnclosing(i32 first, i32 last);
  u32 countKeptLabels() const;
  void weighBars(Context&, i32 first, i32 last);
  void rankLabels(Context&, const ScoreTable::Rows&, Segment&);
  f32 confidenceOf(Context&, Label, u32 column) const;
  void writeCosts(const ScoreTable::Rows&, Segment&, f32 leastScore);

  // queries.cpp
  Label scoredLabel(Label label) const { return label == gapLabel() ? label : labels_.onInk(label); }
  Cost selectedCost(Label label) const { return scores_.selectedCost(scoredLabel(label)); }
  /// Null when it is not there.
  const Segment* segmentAt(i32 position, i32 span) const;
  /// The end of the trace has a line of its own; -1 for what is not there.
  i32 lineOf(i32 position) const;
  bool mayBreakBefore(Context&, const PathStep&);
  i64 enclosingCost(const PathStep&) const;
  SourcePosition placeOf(i32 position) const;
  SourcePosition pointBefore(i32 position) const;

  WideSequenceList ink_;
  RuledGuide guide_;
  std::optional<u32> presetBits_;  ///< the host's choice
  InkNormalizer normalizer_;
  StrokeStatsTracker tracker_;
  Array<u32> breaks_;
  LightPart<ShapeDescriptorSet> loops_;
  TracedLines lines_;

  std::optional<Model> model_;
  SegmentRows<Segment> segments_;
  i32 highestCount_ = 0;  ///< how far scoring has ever come; a step's size before that, costs have made way
};

}  // namespace tavorine
