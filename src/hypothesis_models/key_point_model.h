// KeyPointModel: the model for joined writing that is cut near its tops, bottoms and loops by a KeyPointTable.
#pragma once

#include "hypothesis_models/cutters/key_point_table.h"
#include "hypothesis_models/shared/compact_spacing.h"
#include "hypothesis_models/shared/spacing_model_base.h"

namespace tavorine {

class KeyPointModel final : public SpacedByPosition {
 public:
  static constexpr u32 typeId = TypeId::KeyPointModel;

  struct Parameters {
    KeyPointParameters keyPoints;
    u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder; taken over
    CompactSpacing spacing;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 304);

  bool init(Context&) { return true; }
  bool init(Context&, const KeyPointModel& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const ModelAttachment&);
  bool beginGroup(Context&, u32 group);
  u32 segmentCount(Context& ctx) { return keyPointTable_ ? keyPointTable_->segmentCount(ctx) : 0; }
  void segmentPiece(Context& ctx, u32 segment, u32, Piece* piece) { keyPointTable_->segmentPiece(ctx, segment, piece); }
  bool exceedsCostLimit(Context&, i32 position, u32 hypothesis);
  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool addStepGeometryCost(Context&, PathStep&);
  bool setFloatSetting(Context&, const f32* value);

  static constexpr u32 formatVersion = 264;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Parameters parameters_{};
  FloatSetting firstGapCentre_;
  Owned<KeyPointTable> keyPointTable_;
};

}  // namespace tavorine
