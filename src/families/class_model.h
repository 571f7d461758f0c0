// Groups the labels of an alphabet by kind and by glyph shape, so that costs for size, height and place are kept per
// shape instead of per label.
#pragma once

#include "core/array.h"
#include "families/labels.h"

namespace tavorine {

/// In line heights: lower edge below the base line, extent upwards.
struct ShapeBand {
  f32 bottom, height, reserved;
};

/// Arrays per label have N + 3 entries: the labels, then the three virtual ones. An array that a model lacks is empty.
struct ClassModel {
  Array<u32> groupValues;       ///< LabelCategory of each group
  Array<i8> labelGroup;         ///< per label: group, -1 none
  Array<u32> shapeCodes;        ///< per shape: 0 to 23 name a predefined band
  i8 shapeCount = 0;            ///< the length of every vector of shape costs
  Array<i8> labelPrimaryShape;  ///< per label, -1 none
  Array<i8> labelSecondaryShape;
  Array<ShapeBand> shapeBands;  ///< per shape
  Array<u8> sizeReliable;       ///< per shape: its height tells the line's height
  i8 slotCount = 0;             ///< a slot is a (category, shape) pair; derived at load
  Array<i8> labelSlots[4];      ///< per label: group/primary, group/secondary, neutral/primary, neutral/secondary
  Array<u32> slotGroupValue;    ///< per slot: LabelCategory
  Array<u8> slotShape;          ///< per slot
};

struct LabelClass {
  i8 shape;
  u32 category;
  friend bool operator==(const LabelClass&, const LabelClass&) = default;
};

/// The class of a label under one of its four readings. Without a model everything is shape 0, category 0; slot -1
/// means that the reading does not exist.
inline LabelClass classOfLabel(const ClassModel* model, Label label, u32 reading) {
  if (!model || label >= model->labelSlots[reading].count()) return {0, 0};
  const i8 slot = model->labelSlots[reading][label];
  if (slot < 0) return {-1, 0};
  return {i8(model->slotShape[slot]), model->slotGroupValue[slot]};
}

}  // namespace tavorine
