// Numbers labels in the order in which they are first seen.
#pragma once

#include "core/array.h"
#include "core/object/light_object.h"

namespace tavorine {

class LabelIndexMap final : public LightObject {
 public:
  static const LightClassRecord record;
  bool init(Context&, InitCursor&) { return true; }
  u32 extraSize() const { return labels_.memorySize() + order_.memorySize(); }

  /// The label's index; a new label gets the next one. 65535 on failure.
  u16 indexOfLabel(Context&, Label);
  /// Whether the label has an index, and its place among the labels in ascending order.
  bool findLabelPosition(Label, u16& position) const;

  u16 count() const { return u16(labels_.count()); }
  Label labelAt(u16 index) const { return labels_[index]; }

 private:
  /// By half while that fits 16 bits, then one by one.
  struct Growth {
    static constexpr u64 capacityFor(u64 needed, u64 capacity) {
      const u64 larger = u16(capacity + capacity / 2);
      return needed > larger ? needed : larger;
    }
  };
  Array<Label, Growth> labels_;  ///< by index
  Array<u16, Growth> order_;     ///< indices, by ascending label
};

}  // namespace tavorine
