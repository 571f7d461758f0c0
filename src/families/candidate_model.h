// A candidate model knows the shapes of characters: for each hypothesis of the lattice it tells which labels its ink
// may be, and at what cost. Cost vectors have an entry for each label and for the three virtual ones.
#pragma once

#include "core/ink/ink_sequences.h"
#include "families/hypothesis_model.h"

namespace tavorine {

// Declared only by name: the interface handles these types through pointers alone, so users of
// this header are spared their definitions.
class InkFeatureExtractor;
class KeyedObjectTable;
class LabelFilterResource;
class RasterFeatureStage;
struct LinguisticGraph;
class NeuralNetwork;
struct RecognitionDecoder;
class WeightBlob;

// Everything a model is given when it is attached. The fields have no defaults, so a caller should
// start from an instance initialized with {}; otherwise any field left out holds an indeterminate
// value. The pointers are plain ones, and destroying this struct frees nothing.
struct CandidateModelAttachment {
  HostAlphabet* labelSource;
  // Here each option is a whole byte, whereas RecognizerFlag packs its options as bits. A masked
  // bit must be turned into 0 or 1 before it is stored: 0x10000, the bit of FlatWeights, would be
  // cut to 0 in a u8 and the option lost.
  u8 floatNetworks, noPointFeatures, noStrokeFeatures, noClassifierGroupA, noClassifierGroupB, noClassifierGroupC;
  u8 noGroupAnalyzer, noStageObject, noPruning, keepStaleCosts, noClassPreselection, flatWeights;
  u8 pipelineBits[3], noCandidateTrim, consumerIsTwoPass;
  u16 classHeapSize;     ///< classes that are kept after preselection
  Object* inkProcessor;  ///< read through its ProcessedInkView
  HypothesisModel* hypothesisModel;
  HypothesisLattice* lattice;
};

/// For each feature of a vector, the values that are stretched to -1 and 1.
struct FeatureNormalization {
  // Entry i of both arrays belongs to feature i, so the two must have the same length. With a low
  // of 100 and a high of 300, 100 goes to -1, 200 to 0 and 300 to 1.
  Array<i16> lows, highs;  ///< empty: no table
};

/// Labels that a class network does not tell apart.
struct LabelSet {
  Array<Label> labels;
};

/// Not 0: evaluate this hypothesis.
using HypothesisFilter = i32 (*)(Context&, void* user, i32 position, u8 span, u16 hypothesis);

// The interface that every candidate model implements through a table of function pointers. Each
// wrapper below fetches the table from the object, passes the object itself as the explicit Self
// argument and, where the slot gives an i32 as a truth value, turns it into a bool. Unlike
// CharacterRecognizer, this type has no `has` and marks no slot as one that may be missing, so a
// table must fill them all: a null slot would be called as it is.
struct CandidateModel : Object {
  using Self = CandidateModel;
  // The order of the members is the layout of the table, and the numbers at the side are slot
  // indices counted in pointers. They begin at 2 because the object's own methods take up slots 0
  // and 1. A member put in the middle moves all those behind it, so tables and callers must be
  // built from the same declaration.
  struct Methods {
    ObjectMethods object;
    u32 (*memorySize)(Context&, Self*);                                              // 2
    i32 (*attach)(Context&, Self*, const CandidateModelAttachment& attachment);      // 3
    void (*setLabelSource)(Context&, Self*, HostAlphabet* labelSource);              // 4
    i32 (*setLabelMaskSource)(Context&, Self*, RecognitionDecoder* decoder);         // 5
    i32 (*setLabelFilter)(Context&, Self*, LabelFilterResource* filter);             // 6
    i32 (*reset)(Context&, Self*);                                                   // 7
    // The position is signed but the hypothesis is not, here and in most of the slots that follow.
    // CharacterRecognizer hands hypotheses around as i32, so a -1 passed on from there would
    // arrive as 4294967295.
    i32 (*stateWeight)(Context&, Self*, i32 position, u32 hypothesis, f32* weight);  // 8
    i32 (*evaluatePosition)(Context&, Self*, i32 position, u8 span, u8 costsOnly, LinguisticGraph* maskObject,
                            HypothesisFilter accept, void* user);                                  // 9
    void (*allowedLabels)(Context&, Self*, i32 position, u32 hypothesis, u8* mask, i32 count);     // 10
    i32 (*addStepCost)(Context&, Self*, PathStep& step);                                           // 11
    i32 (*addStepCostCapped)(Context&, Self*, PathStep& step);                                     // 12
    Label (*candidateLabel)(Context&, Self*, i32 position, u32 hypothesis, u16 rank);              // 13
    f32 (*candidateProbability)(Context&, Self*, i32 position, u32 hypothesis, Label label);       // 14
    f32 (*candidateDetail)(Context&, Self*, i32 position, u32 hypothesis, Label label, u8 index);  // 15
    Cost (*labelCost)(Context&, Self*, const LabelCostQuery& query);                               // 16
    f32 (*firstCandidateDetail)(Context&, Self*, i32 position, u32 hypothesis);                    // 17
    u16 (*classIndexLimit)(Context&, Self*);                                                       // 18
    u8 (*groupModelCount)(Context&, Self*);                                                        // 19
    void (*enableGroup)(Context&, Self*, u32 group);                                               // 20
    void (*disableGroup)(Context&, Self*, u32 group);                                              // 21
    InkFeatureExtractor* (*groupFeatureExtractor)(Context&, Self*, u32 group);                     // 22
    const FeatureNormalization* (*groupNormalization)(Context&, Self*, u32 group);                 // 23
    const FeatureNormalization* (*subModelNormalization)(Context&, Self*, u32 group, u32 source);  // 24
    RasterFeatureStage* (*rasterStage)(Context&, Self*);                                           // 25
    const i16* (*subModelFeatures)(Context&, Self*, u32 group, u32 source);                        // 26
    i16 (*subModelFeatureScale)(Context&, Self*, u32 group, u32 source);                           // 27
    WeightBlob* (*subModelBlobA)(Context&, Self*, u32 group, u32 source);                          // 28
    NeuralNetwork* (*subModelNetA)(Context&, Self*, u32 group, u32 source);                        // 29
    WeightBlob* (*subModelBlobB)(Context&, Self*, u32 group, u32 source);                          // 30
    NeuralNetwork* (*subModelNetB)(Context&, Self*, u32 group, u32 source);                        // 31
    WeightBlob* (*subModelBlobC)(Context&, Self*, u32 group, u32 source);                          // 32
    NeuralNetwork* (*subModelNetC)(Context&, Self*, u32 group, u32 source);                        // 33
    KeyedObjectTable* (*keyedTable)(Context&, Self*);                                              // 34
    void (*setKeyedTable)(Context&, Self*, KeyedObjectTable* keyed);                               // 35
    u16 (*labelSetCount)(Context&, Self*);                                                         // 36
    const LabelSet* (*labelSets)(Context&, Self*);                                                 // 37
    i32 (*computeInkFeatures)(Context&, Self*, const PointSequenceList* ink, u8 group, i32 source, i16 baseline,
                              i16 height, u8* computed);  // 38
    i32 (*scoreInkRange)(Context&, Self*, const WideSequenceList* ink, u32 firstStroke, u32 lastStroke, f32* score,
                         f32* confidence);         // 39
    // The three option slots have the same signature, so the compiler cannot notice when two of
    // them are exchanged in a table.
    i32 (*setOptionA)(Context&, Self*, u8 value);  // 40
    i32 (*setOptionB)(Context&, Self*, u8 value);  // 41
    i32 (*setOptionC)(Context&, Self*, u8 value);  // 42
    u32 (*packLabelKey)(Context&, Self*, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out,
                        u32 capacity);                         // 43
    void (*setEndOption)(Context&, Self*, const u8* hideEnd);  // 44
    u8* (*workMask)(Context&, Self*);                          // 45
    i32 (*groupHasTracer)(Context&, Self*, u32 group);         // 46
    u8 (*markLabelsOn)(Context&, Self*);                       // 47
    void (*costThresholds)(Context&, Self*, Cost* three);      // 48
  };

  static constexpr u32 familyId = TypeId::CandidateModel;

  // Looked up anew at each call, so a wrapper follows whatever table the object has at that
  // moment.
  const Methods& methods() const { return methodsOf(*this); }

  u32 memorySize(Context& ctx) { return methods().memorySize(ctx, this); }
  bool attach(Context& ctx, const CandidateModelAttachment& attachment) {
    return methods().attach(ctx, this, attachment) != 0;
  }
  /// Before loading.
  void setLabelSource(Context& ctx, HostAlphabet* labelSource) { methods().setLabelSource(ctx, this, labelSource); }
  /// Whose label mask narrows the labels; may be null.
  bool setLabelMaskSource(Context& ctx, RecognitionDecoder* decoder) {
    // A null decoder is passed on as it is, so each implementation has to be ready for it.
    return methods().setLabelMaskSource(ctx, this, decoder) != 0;
  }
  bool setLabelFilter(Context& ctx, LabelFilterResource* filter) {
    return methods().setLabelFilter(ctx, this, filter) != 0;
  }
  bool reset(Context& ctx) { return methods().reset(ctx, this) != 0; }
  /// Also leaves the features of the hypothesis's ink in the inputs of the main networks. False for a typed item.
  bool stateWeight(Context& ctx, i32 position, u32 hypothesis, f32* weight) {
    // Look at the result before using the weight. Nothing here gives it a starting value, so after
    // a false the caller's variable may be as it was.
    return methods().stateWeight(ctx, this, position, hypothesis, weight) != 0;
  }
  // The filter is a plain function pointer and cannot carry captured variables. Whatever it needs
  // has to travel through `user`, which its signature takes as an untyped pointer; caller and
  // filter must agree on the type behind it.
  bool evaluatePosition(Context& ctx, i32 position, u8 span, u8 costsOnly, LinguisticGraph* maskObject,
                        HypothesisFilter accept, void* user) {
    return methods().evaluatePosition(ctx, this, position, span, costsOnly, maskObject, accept, user) != 0;
  }
  /// Sets the bytes of possible labels and leaves the others.
  void allowedLabels(Context& ctx, i32 position, u32 hypothesis, u8* mask, i32 count) {
    // Because bytes are only ever set, calls for several hypotheses gather the union in one mask:
    // if one allows label 3 and the next label 5, both end up set. Clear the mask first when the
    // answer for a single hypothesis is wanted.
    methods().allowedLabels(ctx, this, position, hypothesis, mask, count);
  }
  // The step is taken by non-const reference because the cost goes into it; the bool that comes
  // back is only a yes or no and never the cost.
  bool addStepCost(Context& ctx, PathStep& step) { return methods().addStepCost(ctx, this, step) != 0; }
  bool addStepCostCapped(Context& ctx, PathStep& step) { return methods().addStepCostCapped(ctx, this, step) != 0; }
  Label candidateLabel(Context& ctx, i32 position, u32 hypothesis, u16 rank) {
    return methods().candidateLabel(ctx, this, position, hypothesis, rank);
  }
  /// 0 when it is no candidate.
  f32 candidateProbability(Context& ctx, i32 position, u32 hypothesis, Label label) {
    // A caller that takes the logarithm of this must deal with the 0 first, as it has no finite
    // one.
    return methods().candidateProbability(ctx, this, position, hypothesis, label);
  }
  // The index is a single byte, so a larger number is cut before it reaches the model: 256 would
  // ask for detail 0.
  f32 candidateDetail(Context& ctx, i32 position, u32 hypothesis, Label label, u8 index) {
    return methods().candidateDetail(ctx, this, position, hypothesis, label, index);
  }
  Cost labelCost(Context& ctx, const LabelCostQuery& query) { return methods().labelCost(ctx, this, query); }
  f32 firstCandidateDetail(Context& ctx, i32 position, u32 hypothesis) {
    return methods().firstCandidateDetail(ctx, this, position, hypothesis);
  }
  u16 classIndexLimit(Context& ctx) { return methods().classIndexLimit(ctx, this); }
  u8 groupModelCount(Context& ctx) { return methods().groupModelCount(ctx, this); }
  // Neither this nor disableGroup gives a result, so a caller does not learn from the call whether
  // it had any effect.
  void enableGroup(Context& ctx, u32 group) { methods().enableGroup(ctx, this, group); }
  void disableGroup(Context& ctx, u32 group) { methods().disableGroup(ctx, this, group); }
  /// This and the next eleven show the inner networks, for those who train them.
  InkFeatureExtractor* groupFeatureExtractor(Context& ctx, u32 group) {
    return methods().groupFeatureExtractor(ctx, this, group);
  }
  // A table may be there and yet be empty, which stands for no normalization. Check the arrays
  // before indexing them.
  const FeatureNormalization* groupNormalization(Context& ctx, u32 group) {
    return methods().groupNormalization(ctx, this, group);
  }
  const FeatureNormalization* subModelNormalization(Context& ctx, u32 group, u32 source) {
    return methods().subModelNormalization(ctx, this, group, source);
  }
  RasterFeatureStage* rasterStage(Context& ctx) { return methods().rasterStage(ctx, this); }
  // The pointer comes without a length, so the caller has to know from elsewhere how many values
  // it may read. The values are integers; their scale is asked for separately, with the same group
  // and source.
  const i16* subModelFeatures(Context& ctx, u32 group, u32 source) {
    return methods().subModelFeatures(ctx, this, group, source);
  }
  i16 subModelFeatureScale(Context& ctx, u32 group, u32 source) {
    return methods().subModelFeatureScale(ctx, this, group, source);
  }
  WeightBlob* subModelBlobA(Context& ctx, u32 group, u32 source) {
    return methods().subModelBlobA(ctx, this, group, source);
  }
  NeuralNetwork* subModelNetA(Context& ctx, u32 group, u32 source) {
    return methods().subModelNetA(ctx, this, group, source);
  }
  WeightBlob* subModelBlobB(Context& ctx, u32 group, u32 source) {
    return methods().subModelBlobB(ctx, this, group, source);
  }
  NeuralNetwork* subModelNetB(Context& ctx, u32 group, u32 source) {
    return methods().subModelNetB(ctx, this, group, source);
  }
  WeightBlob* subModelBlobC(Context& ctx, u32 group, u32 source) {
    return methods().subModelBlobC(ctx, this, group, source);
  }
  NeuralNetwork* subModelNetC(Context& ctx, u32 group, u32 source) {
    return methods().subModelNetC(ctx, this, group, source);
  }
  KeyedObjectTable* keyedTable(Context& ctx) { return methods().keyedTable(ctx, this); }
  void setKeyedTable(Context& ctx, KeyedObjectTable* keyed) { methods().setKeyedTable(ctx, this, keyed); }
  u16 labelSetCount(Context& ctx) { return methods().labelSetCount(ctx, this); }
  // Only a pointer comes back, so a loop over the sets takes its bound from labelSetCount.
  const LabelSet* labelSets(Context& ctx) { return methods().labelSets(ctx, this); }
  /// Group 255 and source -1: all.
  bool computeInkFeatures(Context& ctx, const PointSequenceList* ink, u8 group, i32 source, i16 baseline, i16 height,
                          u8* computed) {
    // The group is a u8 here, though the other methods take a u32. A number that does not fit is
    // cut without notice: 256 would become group 0, and 511 would become 255 and so mean all
    // groups. The source is signed to make room for -1.
    return methods().computeInkFeatures(ctx, this, ink, group, source, baseline, height, computed) != 0;
  }
  /// How much these strokes look like one character.
  bool scoreInkRange(Context& ctx, const WideSequenceList* ink, u32 firstStroke, u32 lastStroke, f32* score,
                     f32* confidence) {
    return methods().scoreInkRange(ctx, this, ink, firstStroke, lastStroke, score, confidence) != 0;
  }
  /// Not 0 switches off: A the gap label, B the hint that a node begins a stroke, C that it ends one.
  bool setOptionA(Context& ctx, u8 value) { return methods().setOptionA(ctx, this, value) != 0; }
  // As with option A, 0 leaves the hint in use. The argument is a byte, so pass 0 or 1 and not a
  // masked bit such as 0x100, which would be cut to 0.
  bool setOptionB(Context& ctx, u8 value) { return methods().setOptionB(ctx, this, value) != 0; }
  bool setOptionC(Context& ctx, u8 value) { return methods().setOptionC(ctx, this, value) != 0; }
  // The caller provides the memory behind `out` and states its size in `capacity`. Here the
  // hypothesis is signed, unlike in the other lookups by position.
  u32 packLabelKey(Context& ctx, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out, u32 capacity) {
    return methods().packLabelKey(ctx, this, position, hypothesis, skipCount, out, capacity);
  }
  void setEndOption(Context& ctx, const u8* hideEnd) { methods().setEndOption(ctx, this, hideEnd); }
  // The pointer is not const, so what a caller writes through it changes the very bytes that
  // others with the same pointer see.
  u8* workMask(Context& ctx) { return methods().workMask(ctx, this); }
  bool groupHasTracer(Context& ctx, u32 group) { return methods().groupHasTracer(ctx, this, group) != 0; }
  u8 markLabelsOn(Context& ctx) { return methods().markLabelsOn(ctx, this); }
  /// For the three kinds of words outside the lexicon.
  void costThresholds(Context& ctx, Cost* three) { methods().costThresholds(ctx, this, three); }
};
// 2 slots of the object and 47 of this family make 49. This catches a slot that was added or
// dropped, but not two that changed places, since the size stays the same.
static_assert(sizeof(CandidateModel::Methods) == 49 * sizeof(void*));

}  // namespace tavorine
