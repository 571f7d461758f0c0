// A hypothesis model knows the geometry of writing. It tells the lattice where strokes may be cut, and prices the steps
// of a path by the gaps, sizes and heights of their ink.
#pragma once

#include "families/class_model.h"
#include "families/hypothesis_lattice.h"

namespace tavorine {

struct ModelAttachment {
  HostAlphabet* labelSource;
  u8 noPruning, noDelayedReach, decoderIsPlain;
  Object* inkObject;  ///< the ink processor, read through its ProcessedInkView
  HypothesisLattice* lattice;
};

struct HypothesisModel : Object {
  using Self = HypothesisModel;
  struct Methods {
    ObjectMethods object;
    u32 (*memorySize)(Context&, Self*);                                                  // 2
    i32 (*attach)(Context&, Self*, const ModelAttachment& attachment);                   // 3
    void (*setLabelSource)(Context&, Self*, HostAlphabet* labelSource);                  // 4
    i32 (*resetStepCosts)(Context&, Self*);                                              // 5
    i32 (*beginGroup)(Context&, Self*, u32 segment);                                     // 6
    u32 (*segmentCount)(Context&, Self*);                                                // 7
    u32 (*segmentPieceCount)(Context&, Self*, u32 segment);                              // 8
    void (*segmentPiece)(Context&, Self*, u32 segment, u32 index, Piece* piece);         // 9
    u8 (*pathPieceCount)(Context&, Self*, const SegmentPath& path);                      // 10
    u8 (*pathPiece)(Context&, Self*, const SegmentPath& path, u32 index, Piece* piece);  // 11
    i32 (*exceedsCostLimit)(Context&, Self*, i32 position, u32 hypothesis);              // 12
    const ClassModel* (*classModel)(Context&, Self*);                                    // 13
    u8 (*classCount)(Context&, Self*);                                                   // 14
    i32 (*preparePosition)(Context&, Self*, i32 position, u8 span);                      // 15
    i32 (*finishLattice)(Context&, Self*);                                               // 16
    i32 (*startsAtStrokeStart)(Context&, Self*, i32 position, u32 hypothesis);           // 17
    Cost (*hypothesisCost)(Context&, Self*, i32 position, u32 hypothesis, u8 shape);     // 18
    i32 (*addStepGeometryCost)(Context&, Self*, PathStep& step);                         // 19
    i32 (*addStepCost)(Context&, Self*, PathStep& step);                                 // 20
    i32 (*addStepCostPlain)(Context&, Self*, PathStep& step);                            // 21
    Object* (*auxiliaryObject)(Context&, Self*);                                         // 22
    i32 (*setFloatSetting)(Context&, Self*, const f32* value);                           // 23
    i32 (*hypothesisCosts)(Context&, Self*, Cost* out, i32 position, u16 hypothesis);    // 24
  };

  static constexpr u32 familyId = TypeId::HypothesisModel;

  /// As `CharacterRecognizer::labelKinds`, for the costs of steps; from `attach` on.
  std::span<const u8> labelKinds;

  const Methods& methods() const { return methodsOf(*this); }

  u32 memorySize(Context& ctx) { return methods().memorySize(ctx, this); }
  bool attach(Context& ctx, const ModelAttachment& attachment) { return methods().attach(ctx, this, attachment) != 0; }
  /// Before loading.
  void setLabelSource(Context& ctx, HostAlphabet* labelSource) { methods().setLabelSource(ctx, this, labelSource); }
  bool resetStepCosts(Context& ctx) { return methods().resetStepCosts(ctx, this) != 0; }
  /// Cuts one group of strokes; the next five tell the lattice what came of it.
  bool beginGroup(Context& ctx, u32 segment) { return methods().beginGroup(ctx, this, segment) != 0; }
  u32 segmentCount(Context& ctx) { return methods().segmentCount(ctx, this); }
  u32 segmentPieceCount(Context& ctx, u32 segment) { return methods().segmentPieceCount(ctx, this, segment); }
  void segmentPiece(Context& ctx, u32 segment, u32 index, Piece* piece) {
    methods().segmentPiece(ctx, this, segment, index, piece);
  }
  /// Runs that meet are joined.
  u8 pathPieceCount(Context& ctx, const SegmentPath& path) { return methods().pathPieceCount(ctx, this, path); }
  u8 pathPiece(Context& ctx, const SegmentPath& path, u32 index, Piece* piece) {
    return methods().pathPiece(ctx, this, path, index, piece);
  }
  /// The lattice drops such a hypothesis.
  bool exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
    return methods().exceedsCostLimit(ctx, this, position, hypothesis) != 0;
  }
  const ClassModel* classModel(Context& ctx) { return methods().classModel(ctx, this); }
  /// Its number of shapes.
  u8 classCount(Context& ctx) { return methods().classCount(ctx, this); }
  /// Before steps to these hypotheses are asked about.
  bool preparePosition(Context& ctx, i32 position, u8 span) {
    return methods().preparePosition(ctx, this, position, span) != 0;
  }
  /// Once, when all positions stand.
  bool finishLattice(Context& ctx) { return methods().finishLattice(ctx, this) != 0; }
  bool startsAtStrokeStart(Context& ctx, i32 position, u32 hypothesis) {
    return methods().startsAtStrokeStart(ctx, this, position, hypothesis) != 0;
  }
  /// This ink as one character of that shape.
  Cost hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8 shape) {
    return methods().hypothesisCost(ctx, this, position, hypothesis, shape);
  }
  /// Size and height after the previous label.
  bool addStepGeometryCost(Context& ctx, PathStep& step) { return methods().addStepGeometryCost(ctx, this, step) != 0; }
  /// Spacing; asks the lattice's pre-check first.
  bool addStepCost(Context& ctx, PathStep& step) { return methods().addStepCost(ctx, this, step) != 0; }
  bool addStepCostPlain(Context& ctx, PathStep& step) { return methods().addStepCostPlain(ctx, this, step) != 0; }
  /// The weights of the model of stroke pairs; the others have none.
  Object* auxiliaryObject(Context& ctx) { return methods().auxiliaryObject(ctx, this); }
  /// Null: the loaded value again.
  bool setFloatSetting(Context& ctx, const f32* value) { return methods().setFloatSetting(ctx, this, value) != 0; }
  /// `classCount` costs.
  bool hypothesisCosts(Context& ctx, Cost* out, i32 position, u16 hypothesis) {
    return methods().hypothesisCosts(ctx, this, out, position, hypothesis) != 0;
  }
};
static_assert(sizeof(HypothesisModel::Methods) == 25 * sizeof(void*));

}  // namespace tavorine
