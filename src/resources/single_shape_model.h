// CompactModel768: the class model of ideographic alphabets. A label has one shape, and the shapes have bands but no
// codes. What can be derived is not stored: the virtual labels' entries and the slots.
#pragma once

#include "resources/compact_model.h"

namespace tavorine {

struct CompactModel768 : CompactModel {
  static constexpr u32 formatVersion = 768;

  /// Per-label arrays have an entry for each label, and none for the virtual ones.
  struct Source {
    std::span<const u32> groupValues;
    std::span<const i8> labelGroup, labelShape;
    std::span<const ShapeBand> shapeBands;
  };
  /// After a failure the model is empty.
  bool build(Context&, const Source&);

  /// Old label i becomes map[i]; see CompactModel.
  bool remapLabels(Context&, u32 newLabelCount, std::span<const Label> map);

  /// The figure that owners report. It counts four arrays with an entry for each label.
  u32 memorySize() const;

  /// The body alone. Its owner stores the version before it and knows the number of labels.
  template <class Form>
  bool storedForm(Form& form, u32 labelCount, u32 version);

 private:
  static constexpr u32 VirtualLabelCount = 3;
  static constexpr u32 FirstVersionWithAlignedBands = 271;

  template <class Form>
  static bool storedLabelEntries(Form& form, Array<i8>& entries, u32 labelCount) {
    if constexpr (Form::reading) {
      return form.array(entries, labelCount);
    } else {
      return form.values(entries.all().first(labelCount));
    }
  }
  /// Makes the rest from groups, shapes and bands.
  bool complete(Context&);
};

template <class Form>
bool CompactModel768::storedForm(Form& form, u32 labelCount, u32 version) {
  Context& ctx = form.ctx;
  if (!Form::reading && labelGroup.count() != labelCount + VirtualLabelCount) return ctx.fail(ErrorNotReady, this);
  if constexpr (std::is_same_v<Form, FormSizer>) {
    if (!storedGap(form)) return false;  // the size leaves room for a fourth gap
  }
  if (version >= 768) {
    u8 groupCount = u8(groupValues.count());
    if (!form.number(groupCount) || !storedGap(form) || !form.array(groupValues, groupCount) ||
        !storedLabelEntries(form, labelGroup, labelCount)) {
      return false;
    }
  } else if (!groupValues.assign(ctx, 1, 0) || !labelGroup.assign(ctx, labelCount, 0)) {
    return false;
  }
  u8 bandCount = u8(shapeBands.count());
  if (!form.number(bandCount) || !storedGap(form) || !storedLabelEntries(form, labelPrimaryShape, labelCount) ||
      (version >= FirstVersionWithAlignedBands && !storedGap(form)) ||
      (Form::reading && !shapeBands.resize(ctx, bandCount))) {
    return false;
  }
  // The bands are stored as bytes, whatever the byte order of the stream.
  const std::span bandBytes(reinterpret_cast<u8*>(shapeBands.data()), bandCount * sizeof(ShapeBand));
  return (bandBytes.empty() || form.values(bandBytes)) && (!Form::reading || complete(ctx));
}

}  // namespace tavorine
