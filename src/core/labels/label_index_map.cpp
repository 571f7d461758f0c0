/*
 * Keeps labels by number and, beside them, the numbers sorted by label for binary search. Seeing
 * 30, 10, 20 gives `labels_` {30, 10, 20} and `order_` {1, 2, 0}.
 */
#include "core/labels/label_index_map.h"

#include <algorithm>

namespace tavorine {

constinit const LightClassRecord LabelIndexMap::record = lightRecord<LabelIndexMap>(LightObject::record);

bool LabelIndexMap::findLabelPosition(Label label, u16& position) const {
  const u16* at = std::lower_bound(order_.begin(), order_.end(), label,
                                   [this](u16 index, Label sought) { return labels_[index] < sought; });
  position = u16(at - order_.begin());
  return at != order_.end() && labels_[*at] == label;
}

u16 LabelIndexMap::indexOfLabel(Context& ctx, Label label) {
  u16 position;
  if (findLabelPosition(label, position)) return order_[position];
  const u32 index = labels_.count();
  if (index == LabelNone) return ctx.fail(ErrorCapacityExhausted, label);
  // Room for the label comes first, so that `order_` cannot gain an index that `labels_` lacks.
  if (!labels_.reserve(ctx, index + 1) || !order_.insert(ctx, position, u16(index))) return LabelNone;
  labels_.appendReserved(label);
  return u16(index);
}

}  // namespace tavorine
