// What all hypothesis models share: the attachment, the class model and the usual answers. A model derives from
// HypothesisModelBase, declares the operations that it does otherwise under their names, and gets its table from
// `hypothesisModelMethods`.
#pragma once

#include "core/object/stored_fields.h"
#include "families/hypothesis_model.h"
#include "families/step_tables.h"
#include "hypothesis_models/shared/class_model_holder.h"
#include "hypothesis_models/shared/lattice_ink.h"
#include "hypothesis_models/shared/segment_path.h"

namespace tavorine {

template <class Classes = CompactModel512>
class HypothesisModelBase : public HypothesisModel {
 public:
  static constexpr u32 wrongBlockError = ErrorNone;

  u32 memorySize(Context&) { return classes_.memorySize(); }
  bool attach(Context& ctx, const ModelAttachment& attachment) {
    attached_ = {attachment.labelSource, ProcessedInkView::of(ctx, attachment.inkObject), attachment.lattice};
    return attached_.view && classes_.get();
  }
  void setLabelSource(Context&, HostAlphabet* labelSource) { attached_.labelSource = labelSource; }
  bool resetStepCosts(Context&) { return true; }

  u32 segmentPieceCount(Context&, u32) { return 1; }
  /// Asks `pathPiece` without a piece to write.
  u8 pathPieceCount(Context& ctx, const SegmentPath& path) { return HypothesisModel::pathPiece(ctx, path, 0, nullptr); }
  u8 pathPiece(Context&, const SegmentPath& path, u32 index, Piece* piece) {
    return pieceOfPath(path, PathJoining::AtSharedPoints, index, piece);
  }
  bool exceedsCostLimit(Context&, i32, u32) { return false; }

  const ClassModel* classModel(Context&) { return classes_.get(); }
  u8 classCount(Context&) { return classes_.get() ? u8(classes_.get()->shapeCount) : 0; }

  bool preparePosition(Context&, i32, u8) { return true; }
  bool finishLattice(Context&) { return true; }
  bool startsAtStrokeStart(Context& ctx, i32 position, u32 hypothesis) {
    return attached_.lattice->startsAtStrokeStart(ctx, position, hypothesis);
  }
  bool addStepCostPlain(Context& ctx, PathStep& step) { return HypothesisModel::addStepCost(ctx, step); }
  Object* auxiliaryObject(Context&) { return nullptr; }
  bool setFloatSetting(Context&, const f32*) { return true; }
  /// For models whose cost is the same for every shape.
  bool hypothesisCosts(Context& ctx, Cost* out, i32 position, u16 hypothesis) {
    std::fill_n(out, classCount(ctx), HypothesisModel::hypothesisCost(ctx, position, hypothesis, 0));
    return true;
  }

  // Every model has these of its own.
  void beginGroup() = delete;
  void segmentCount() = delete;
  void segmentPiece() = delete;
  void hypothesisCost() = delete;
  void addStepGeometryCost() = delete;
  void addStepCost() = delete;

 protected:
  LatticeInk attached_;
  ClassModelHolder<Classes> classes_;
};

template <class T>
constexpr HypothesisModel::Methods hypothesisModelMethods() {
  return {
      .object = objectMethods<T>(),
      .memorySize = slot<&T::memorySize>,
      .attach = slot<&T::attach>,
      .setLabelSource = slot<&T::setLabelSource>,
      .resetStepCosts = slot<&T::resetStepCosts>,
      .beginGroup = slot<&T::beginGroup>,
      .segmentCount = slot<&T::segmentCount>,
      .segmentPieceCount = slot<&T::segmentPieceCount>,
      .segmentPiece = slot<&T::segmentPiece>,
      .pathPieceCount = slot<&T::pathPieceCount>,
      .pathPiece = slot<&T::pathPiece>,
      .exceedsCostLimit = slot<&T::exceedsCostLimit>,
      .classModel = slot<&T::classModel>,
      .classCount = slot<&T::classCount>,
      .preparePosition = slot<&T::preparePosition>,
      .finishLattice = slot<&T::finishLattice>,
      .startsAtStrokeStart = slot<&T::startsAtStrokeStart>,
      .hypothesisCost = slot<&T::hypothesisCost>,
      .addStepGeometryCost = slot<&T::addStepGeometryCost>,
      .addStepCost = slot<&T::addStepCost>,
      .addStepCostPlain = slot<&T::addStepCostPlain>,
      .auxiliaryObject = slot<&T::auxiliaryObject>,
      .setFloatSetting = slot<&T::setFloatSetting>,
      .hypothesisCosts = slot<&T::hypothesisCosts>,
  };
}

/// Remembers what a parameter was before the host set it, so that a null value can bring that back. A load starts with
/// a new one; a copy of the parameters takes a copy.
class FloatSetting {
 public:
  void set(f32& parameter, const f32* value) {
    if (!changed_) loaded_ = parameter;
    changed_ = value != nullptr;
    parameter = value ? *value : loaded_;
  }

 private:
  f32 loaded_ = 0;
  bool changed_ = false;
};

}  // namespace tavorine
