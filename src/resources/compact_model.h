// The class model of an alphabet as resources and hypothesis models store it.
#pragma once

#include <algorithm>

#include "core/object/stored_form.h"
#include "families/class_model.h"

namespace tavorine {

/// What the two stored bodies share.
struct CompactModel : ClassModel {
  /// A group index has room for the row that neutral readings take when no group is neutral.
  static constexpr u32 MaximumGroupRows = 7, MaximumShapeCount = 64;
  static constexpr u32 MaximumSlotCount = 127;  ///< a search that packs slots into fewer bits must check

  /// Follows an alphabet to new labels: old label i becomes map[i]. Labels that nothing moves to are in group 0 and
  /// have shape 0. On failure nothing changes.
  bool remapLabels(Context&, u32 newLabelCount, std::span<const Label> map);

  u32 memorySize() const;

 protected:
  /// Numbers the (category, shape) pairs in the order in which labels use them. False: an index leads outside its
  /// table, or no memory.
  bool deriveSlots(Context&, i32 neutralRow);

  /// Padding to a multiple of 4. Where the body will lie is not known when it is measured: a gap counts as the widest.
  template <class Form>
  static bool storedGap(Form& form) {
    if constexpr (std::is_same_v<Form, FormSizer>) return form.add(3);
    return form.align(4);
  }
};

struct CompactModel512 : CompactModel {
  static constexpr u32 formatVersion = 512;

  /// Per-label arrays have an entry for each label and three more for the virtual ones.
  struct Source {
    std::span<const u32> groupValues;
    std::span<const i8> labelGroup, labelPrimaryShape, labelSecondaryShape;
    std::span<const u32> shapeCodes;
    std::span<const ShapeBand> shapeBands;
    std::span<const u8> sizeReliable;
  };
  /// Group 0 counts as the neutral one. After a failure the model is empty.
  bool build(Context&, const Source&);

  /// The body alone. Its owner stores the version before it and knows the number of labels.
  template <class Form>
  bool storedForm(Form& form, u32 labelCount, u32 version);

 private:
  bool deriveSlots(Context&);
  bool deriveBands(Context&);
};

template <class Form>
bool CompactModel512::storedForm(Form& form, u32 labelCount, u32 version) {
  const u32 entryCount = labelCount + 3;
  if (!Form::reading && (labelGroup.count() != entryCount || shapeBands.count() != u32(shapeCount))) {
    return form.ctx.fail(ErrorNotReady, this);
  }
  u8 groupCount = u8(groupValues.count()), storedShapeCount = u8(shapeCount);
  if (!form.number(groupCount) || !storedGap(form) || !form.array(groupValues, groupCount) ||
      !form.array(labelGroup, entryCount) || !form.number(storedShapeCount) || !storedGap(form) ||
      !form.array(shapeCodes, storedShapeCount) || !form.array(labelPrimaryShape, entryCount) ||
      !form.array(labelSecondaryShape, entryCount)) {
    return false;
  }
  if constexpr (Form::reading) {
    if (storedShapeCount > MaximumShapeCount) return form.ctx.fail(ErrorBadFormat, storedShapeCount);
    shapeCount = i8(storedShapeCount);
  }
  if (version < 512) {
    if (!deriveBands(form.ctx)) return false;
  } else {
    if (Form::reading &&
        (!shapeBands.resize(form.ctx, storedShapeCount) || !sizeReliable.resize(form.ctx, storedShapeCount))) {
      return false;
    }
    for (u32 shape = 0; shape < storedShapeCount; shape++) {
      ShapeBand& band = shapeBands[shape];
      if (!form.number(band.bottom) || !form.number(band.height) || !form.number(band.reserved) ||
          !form.number(sizeReliable[shape])) {
        return false;
      }
      if (Form::reading) sizeReliable[shape] = sizeReliable[shape] != 0;
    }
  }
  // Readers derive the slots anew and pass over the stored ones.
  if constexpr (Form::reading) {
    return (version < 274 || form.reader->stream->skip(form.ctx, size_t(4) * entryCount)) && deriveSlots(form.ctx);
  } else {
    return std::ranges::all_of(labelSlots, [&](const Array<i8>& slots) { return form.array(slots, entryCount); });
  }
}

}  // namespace tavorine
