// Whatever turns input into scored labels for a decoder: every classifier and the objects that combine them.
//
// A position is a place where a segment may end, a hypothesis an index among the segments that end there, a span its
// length index (it covers span + 1 positions). Operations marked "may be missing" are asked for with `has` first.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/maths/numbers.h"
#include "core/object/class_kit.h"
#include "families/search_records.h"

namespace tavorine {

struct ClassModel;
struct ClassifierResource;
class LabelFilterResource;
struct LinguisticGraph;
struct LabelSet;
class NeuralNetwork;
class RecognitionPipeline;
class WeightBlob;

/// Bits of `setRecognizerFlags`. Level defaults of a resource replace LevelBits.
enum RecognizerFlag : u32 {
  NoPointFeatures = 0x1,
  NoStrokeFeatures = 0x2,
  NoStepping = 0x4,
  NoClassPreselection = 0x10,
  NoCandidateTrim = 0x20,
  NoClassifierGroupA = 0x100,
  NoClassifierGroupB = 0x200,
  NoClassifierGroupC = 0x400,
  NoCandidateTrimToo = 0x800,
  NoGroupAnalyzer = 0x1000,
  NoContextCost = 0x2000,
  FloatNetworks = 0x4000,
  NoDelayedReach = 0x8000,
  FlatWeights = 0x10000,
  NoStageObject = 0x20000,
  LevelBits = 0x703,
};

struct CharacterRecognizer : Object {
  struct Methods {
    using Self = CharacterRecognizer;
    ObjectMethods object;
    i32 (*attachClassifierResource)(Context&, Self*, ClassifierResource*);  // 2
    ClassifierResource* (*getClassifierResource)(Context&, Self*);          // 3
    i32 (*setRecognizerFlags)(Context&, Self*, u32 flags);                  // 4
    u32 (*getRecognizerFlags)(Context&, Self*);                             // 5
    i32 (*setLabelFilter)(Context&, Self*, LabelFilterResource*);           // 6
    LabelFilterResource* (*getLabelFilter)(Context&, Self*);                // 7
    i32 (*isLabelAllowed)(Context&, Self*, Label);                          // 8, may be missing
    const ClassModel* (*getLabelClasses)(Context&, Self*);                  // 9
    void (*configureStepping)(Context&, Self*);                             // 10
    i32 (*getInkVerticalExtent)(Context&, Self*, i32* top, i32* bottom);    // 11
    i32 (*prepareRecognition)(Context&, Self*);                             // 12
    i32 (*classifyInk)(Context&, Self*, i32 limit, i32 offset, u8* done);   // 13
    i32 (*getProgressScale)(Context&, Self*);                               // 14, may be missing
    i32 (*getProgress)(Context&, Self*);                                    // 15, may be missing
    i32 (*getPositionCount)(Context&, Self*);                               // 16
    i32 (*getSpanCount)(Context&, Self*, i32 position);                     // 17
    i32 (*getSpanCountSecondary)(Context&, Self*, i32 position);            // 18
    i32 (*getSpanIndex)(Context&, Self*, i32 position, i32 hypothesis);     // 19
    u32 (*hypothesisCount)(Context&, Self*, i32 position);                  // 20
    i32 (*getCandidateListSize)(Context&, Self*);                           // 21
    i32 (*selectSegment)(Context&, Self*, i32 position, i32 span, u8 costsOnly, LinguisticGraph*);  // 22
    i32 (*classifyStrokeRange)(Context&, Self*, i32 position, i32 hypothesis, f32* weight);  // 23, may be missing
    u32 (*segmentHook)(Context&, Self*, u32);                                                // 24, may be missing
    i32 (*positionGroupAt)(Context&, Self*, i32 position);                                   // 25, may be missing
    u32 (*getQueryCandidateCount)(Context&, Self*, const PathStep*);                         // 26
    u32 (*getQueryCandidate)(Context&, Self*, const PathStep*, u32 index);                   // 27
    i32 (*checkPosition)(Context&, Self*, i32 position);                                     // 28
    i32 (*isQueryLabelEnabled)(Context&, Self*, const PathStep*);                            // 29
    i32 (*addBoundaryCost)(Context&, Self*, PathStep*);                                      // 30
    i32 (*addBoundaryCostSecondary)(Context&, Self*, PathStep*);                             // 31
    i32 (*checkBoundary)(Context&, Self*, PathStep*);                                        // 32
    i32 (*checkBoundarySecondary)(Context&, Self*, PathStep*);                               // 33
    i32 (*checkSegmentLabel)(Context&, Self*, PathStep*);                                    // 34
    i32 (*checkSegmentLabelSecondary)(Context&, Self*, PathStep*);                           // 35
    i32 (*addContextCost)(Context&, Self*, PathStep*);                                       // 36
    i32 (*addContextCostSecondary)(Context&, Self*, PathStep*);                              // 37
    f32 (*getLabelProbability)(Context&, Self*, i32 position, i32 hypothesis, Label);        // 38
    f32 (*getSegmentProbability)(Context&, Self*, i32 position, i32 hypothesis);             // 39
    u32 (*getRankedLabel)(Context&, Self*, i32 position, i32 hypothesis, u32 rank);          // 40
    i32 (*segmentStartKey)(Context&, Self*, i32 position, i32 hypothesis);                   // 41
    i32 (*segmentEndKey)(Context&, Self*, i32 position, i32 hypothesis);                     // 42
    i32 (*positionOfKey)(Context&, Self*, i32 key);                                          // 43
    u32 (*isAlternative)(Context&, Self*, i32 position, i32 hypothesis);                     // 44
    void (*getInputRange)(Context&, Self*, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);  // 45
    void (*getFullInputRange)(Context&, Self*, CallerItemBuffer*);                                       // 46
    i32 (*nodeBox)(Context&, Self*, i32 position, i32 hypothesis, u8* noBox, Box*);  // 47, may be missing
    i32 (*writeSegmentLabels)(Context&, Self*, Label* labels, i32 end, i32 previousPosition, u16 previousHypothesis,
                              Label previousLabel, i32 position, u16 hypothesis, Label, MarkerKind);  // 48
    i32 (*closeInputGroup)(Context&, Self*, u32 kind);                                     // 49, may be missing
    f32 (*getRankedLabelScore)(Context&, Self*, i32 position, i32 hypothesis, Label);      // 50
    Cost (*getPositionCost)(Context&, Self*, const LabelCostQuery*);                       // 51, may be missing
    u32 (*hasRecognizerParameters)(Context&, Self*);                                       // 52, may be missing
    i32 (*parameterHook)(Context&, Self*, u32 group);                                      // 53, may be missing
    i32 (*parameterHookSecondary)(Context&, Self*, u32 group);                             // 54, may be missing
    WeightBlob* (*getResourceParameter)(Context&, Self*, u32 group, u32 source);           // 55, may be missing
    NeuralNetwork* (*getRecognizerParameter)(Context&, Self*, u32 group, u32 source);      // 56, may be missing
    NeuralNetwork* (*getRecognizerParameterWide)(Context&, Self*, u32 group, u32 source);  // 57, may be missing
    const WideSequenceList* (*ink)(Context&, Self*);                                       // 58, may be missing
    u32 (*labelSetCount)(Context&, Self*);                                                 // 59, may be missing
    const LabelSet* (*labelSets)(Context&, Self*);                                         // 60, may be missing
    i32 (*computeInkFeatures)(Context&, Self*, const PointSequenceList*, u8 group, i32 source, i16 baseline, i16 height,
                              u8* computed);  // 61, may be missing
    void* unused62;
    void (*propertyChanged)(Context&, Self*, u32 propertyId);  // 63, may be missing
    u32 (*getCandidateModelData)(Context&, Self*, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out,
                                 u32 capacity);                                                   // 64, may be missing
    i32 (*getLatticeData)(Context&, Self*, i32 position, i32 hypothesis, InkMark*, f32* weight);  // 65, may be missing
    i32 (*beginDecoding)(Context&, Self*, const u8* hideEnd);                                     // 66, may be missing
    u8* (*getCandidateModelExtra)(Context&, Self*);                                               // 67, may be missing
    i32 (*groupHasTracer)(Context&, Self*, u32 group);                                            // 68, may be missing
  };

  static constexpr u32 familyId = TypeId::CharacterRecognizer;

  RecognitionPipeline* pipeline = nullptr;  ///< set by the pipeline that this is attached to
  /// Boundary and context of a step never add less than this together. A recognizer that vouches for it spares a
  /// decoder the questions about steps that cannot win.
  Cost leastStepCost = CostLowest;
  /// A number below 16 for each label, or empty. With it a recognizer vouches that its answers may be remembered until
  /// the next `selectSegment`. What they add depends neither on the sum so far nor on earlier questions. Boundary and
  /// context are the same for labels of one kind, and in all groups but those of the kinds `Uri` and `Pattern`. A
  /// label's own cost is the same whatever it follows, and however it is joined to that.
  std::span<const u8> labelKinds;
  /// By label: `checkSegmentLabel` never adds less on the segment that has just been selected. It spares a decoder the
  /// questions about labels that cannot win. Nothing is said of labels beyond its end.
  std::span<const Cost> leastLabelCosts;

  const Methods& methods() const { return methodsOf(*this); }
  template <class Slot>
  bool has(Slot Methods::*slot) const {
    return methods().*slot != nullptr;
  }

  bool attachClassifierResource(Context& ctx, ClassifierResource* resource) {
    return methods().attachClassifierResource(ctx, this, resource) != 0;
  }
  /// The bound resource, ready for use, or null.
  ClassifierResource* getClassifierResource(Context& ctx) { return methods().getClassifierResource(ctx, this); }
  bool setRecognizerFlags(Context& ctx, u32 flags) { return methods().setRecognizerFlags(ctx, this, flags) != 0; }
  u32 getRecognizerFlags(Context& ctx) { return methods().getRecognizerFlags(ctx, this); }
  bool setLabelFilter(Context& ctx, LabelFilterResource* filter) {
    return methods().setLabelFilter(ctx, this, filter) != 0;
  }
  LabelFilterResource* getLabelFilter(Context& ctx) { return methods().getLabelFilter(ctx, this); }
  bool isLabelAllowed(Context& ctx, Label label) { return methods().isLabelAllowed(ctx, this, label) != 0; }
  const ClassModel* getLabelClasses(Context& ctx) { return methods().getLabelClasses(ctx, this); }
  /// Writes the pipeline's segmentSpan, settleLag and wordSpan.
  void configureStepping(Context& ctx) { methods().configureStepping(ctx, this); }
  bool getInkVerticalExtent(Context& ctx, i32* top, i32* bottom) {
    return methods().getInkVerticalExtent(ctx, this, top, bottom) != 0;
  }
  bool prepareRecognition(Context& ctx) { return methods().prepareRecognition(ctx, this) != 0; }
  /// One step over at most `limit` positions, -1 for all; `offset` is where this recognizer's positions begin.
  bool classifyInk(Context& ctx, i32 limit, i32 offset, u8* done) {
    return methods().classifyInk(ctx, this, limit, offset, done) != 0;
  }
  i32 getProgressScale(Context& ctx) { return methods().getProgressScale(ctx, this); }
  i32 getProgress(Context& ctx) { return methods().getProgress(ctx, this); }
  /// Positions ready to be asked about.
  i32 getPositionCount(Context& ctx) { return methods().getPositionCount(ctx, this); }
  /// The number of spans that end at a position; -1 asks for the largest anywhere.
  i32 getSpanCount(Context& ctx, i32 position) { return methods().getSpanCount(ctx, this, position); }
  /// Positions, counted back from here, that later segments can still begin after.
  i32 getSpanCountSecondary(Context& ctx, i32 position) { return methods().getSpanCountSecondary(ctx, this, position); }
  i32 getSpanIndex(Context& ctx, i32 position, i32 hypothesis) {
    return methods().getSpanIndex(ctx, this, position, hypothesis);
  }
  u16 hypothesisCount(Context& ctx, i32 position) { return u16(methods().hypothesisCount(ctx, this, position)); }
  i32 getCandidateListSize(Context& ctx) { return methods().getCandidateListSize(ctx, this); }
  /// Makes the segments of a span current for the questions below. False ends the run.
  bool selectSegment(Context& ctx, i32 position, i32 span, u8 costsOnly, LinguisticGraph* maskObject) {
    return methods().selectSegment(ctx, this, position, span, costsOnly, maskObject) != 0;
  }
  bool classifyStrokeRange(Context& ctx, i32 position, i32 hypothesis, f32* weight) {
    return methods().classifyStrokeRange(ctx, this, position, hypothesis, weight) != 0;
  }
  /// A number shared by positions of one line, -1 unknown.
  i32 positionGroupAt(Context& ctx, i32 position) { return methods().positionGroupAt(ctx, this, position); }
  /// Hypotheses of the step's span that may follow its predecessor.
  u16 getQueryCandidateCount(Context& ctx, const PathStep& step) {
    return u16(methods().getQueryCandidateCount(ctx, this, &step));
  }
  u16 getQueryCandidate(Context& ctx, const PathStep& step, u16 index) {
    return u16(methods().getQueryCandidate(ctx, this, &step, index));
  }
  /// Whether a word may begin there.
  bool checkPosition(Context& ctx, i32 position) { return methods().checkPosition(ctx, this, position) != 0; }
  /// Whether the label may be read on the selected segment.
  bool isQueryLabelEnabled(Context& ctx, const PathStep& step) {
    return methods().isQueryLabelEnabled(ctx, this, &step) != 0;
  }
  // Each adds to the step's cost and tells whether the sum is still below the bound.
  bool addBoundaryCost(Context& ctx, PathStep& step) { return methods().addBoundaryCost(ctx, this, &step) != 0; }
  bool addBoundaryCostSecondary(Context& ctx, PathStep& step) {
    return methods().addBoundaryCostSecondary(ctx, this, &step) != 0;
  }
  bool checkBoundary(Context& ctx, PathStep& step) { return methods().checkBoundary(ctx, this, &step) != 0; }
  bool checkBoundarySecondary(Context& ctx, PathStep& step) {
    return methods().checkBoundarySecondary(ctx, this, &step) != 0;
  }
  bool checkSegmentLabel(Context& ctx, PathStep& step) { return methods().checkSegmentLabel(ctx, this, &step) != 0; }
  bool checkSegmentLabelSecondary(Context& ctx, PathStep& step) {
    return methods().checkSegmentLabelSecondary(ctx, this, &step) != 0;
  }
  bool addContextCost(Context& ctx, PathStep& step) { return methods().addContextCost(ctx, this, &step) != 0; }
  bool addContextCostSecondary(Context& ctx, PathStep& step) {
    return methods().addContextCostSecondary(ctx, this, &step) != 0;
  }
  f32 getLabelProbability(Context& ctx, i32 position, i32 hypothesis, Label label) {
    return methods().getLabelProbability(ctx, this, position, hypothesis, label);
  }
  f32 getSegmentProbability(Context& ctx, i32 position, i32 hypothesis) {
    return methods().getSegmentProbability(ctx, this, position, hypothesis);
  }
  /// LabelNone past the last.
  Label getRankedLabel(Context& ctx, i32 position, i32 hypothesis, u16 rank) {
    return Label(methods().getRankedLabel(ctx, this, position, hypothesis, rank));
  }
  // Vertex keys name the places between segments; only the recognizer that made a key reads it.
  i32 segmentStartKey(Context& ctx, i32 position, i32 hypothesis) {
    return methods().segmentStartKey(ctx, this, position, hypothesis);
  }
  i32 segmentEndKey(Context& ctx, i32 position, i32 hypothesis) {
    return methods().segmentEndKey(ctx, this, position, hypothesis);
  }
  i32 positionOfKey(Context& ctx, i32 key) { return methods().positionOfKey(ctx, this, key); }
  u8 isAlternative(Context& ctx, i32 position, i32 hypothesis) {
    return u8(methods().isAlternative(ctx, this, position, hypothesis));
  }
  void getInputRange(Context& ctx, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer* out) {
    methods().getInputRange(ctx, this, firstKey, lastKey, beforeInk, out);
  }
  void getFullInputRange(Context& ctx, CallerItemBuffer* out) { methods().getFullInputRange(ctx, this, out); }
  /// Writes backwards from `end`, never below 0, and gives the new first index.
  i32 writeSegmentLabels(Context& ctx, Label* labels, i32 end, i32 previousPosition, u16 previousHypothesis,
                         Label previousLabel, i32 position, u16 hypothesis, Label label, MarkerKind kind) {
    return methods().writeSegmentLabels(ctx, this, labels, end, previousPosition, previousHypothesis, previousLabel,
                                        position, hypothesis, label, kind);
  }
  f32 getRankedLabelScore(Context& ctx, i32 position, i32 hypothesis, Label label) {
    return methods().getRankedLabelScore(ctx, this, position, hypothesis, label);
  }
  Cost getPositionCost(Context& ctx, const LabelCostQuery& query) {
    return methods().getPositionCost(ctx, this, &query);
  }
  void propertyChanged(Context& ctx, u32 propertyId) { methods().propertyChanged(ctx, this, propertyId); }
  u32 getCandidateModelData(Context& ctx, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out, u32 capacity) {
    return methods().getCandidateModelData(ctx, this, position, hypothesis, skipCount, out, capacity);
  }
  bool getLatticeData(Context& ctx, i32 position, i32 hypothesis, InkMark* mark, f32* weight) {
    return methods().getLatticeData(ctx, this, position, hypothesis, mark, weight) != 0;
  }
  bool beginDecoding(Context& ctx, const u8* hideEnd) { return methods().beginDecoding(ctx, this, hideEnd) != 0; }
};
static_assert(offsetof(CharacterRecognizer::Methods, groupHasTracer) == 68 * sizeof(void*));

/// Type 512 itself: the abstract parent of every recognizer, with nothing but its two fields.
struct CharacterRecognizerBase final : CharacterRecognizer {
  static constexpr u32 typeId = familyId;
  bool init(Context&) { return true; }
  static const Methods table;
};

}  // namespace tavorine
