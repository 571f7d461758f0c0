/*
 * Completes the class model whose labels have one shape each. `build` and the reading `storedForm`
 * both put groups, shapes and bands in place and then call `complete`, which appends the virtual
 * labels and derives the slots. As it appends, it may run only once on each filling.
 */
#include "resources/single_shape_model.h"

namespace tavorine {

namespace {

template <class Values, class Test>
i8 firstIndexWhere(const Values& values, Test test) {
  const auto found = std::ranges::find_if(values, test);
  return found == values.end() ? i8(-1) : i8(found - values.begin());
}

/// The first virtual label has no class; the other two share one.
bool appendVirtualLabels(Context& ctx, Array<i8>& entries, i8 shared) {
  const i8 virtualEntries[] = {-1, shared, shared};
  return entries.appendAll(ctx, virtualEntries);
}

}  // namespace

bool CompactModel768::complete(Context& ctx) {
  // Has to come before the narrowing to `i8` in the next step.
  if (shapeBands.count() > MaximumShapeCount) return ctx.fail(ErrorBadFormat, shapeBands.count());
  shapeCount = i8(shapeBands.count());
  const i8 group = firstIndexWhere(groupValues, [](u32 value) { return value == u32(LabelCategory::AltQuote); });
  // Compares floats exactly, so the band must hold these very values. If none does, the shape is
  // -1 and the virtual labels go without one.
  const i8 shape = firstIndexWhere(shapeBands, [](const ShapeBand& band) {
    return band.bottom == 0.1f && band.height == 0.3f && band.reserved == 0.3f;
  });
  // Without a second shape, the second neutral reading is the first once more.
  return appendVirtualLabels(ctx, labelGroup, group) && appendVirtualLabels(ctx, labelPrimaryShape, shape) &&
         labelSecondaryShape.assign(ctx, labelGroup.count(), -1) && deriveSlots(ctx, 0) &&
         labelSlots[3].assign(ctx, labelSlots[2].all());
}

bool CompactModel768::build(Context& ctx, const Source& source) {
  *this = {};
  // One label index runs through both arrays. The source must not view this model's own arrays,
  // which are already emptied here.
  if (source.labelGroup.size() != source.labelShape.size()) return ctx.fail(ErrorInvalidArgument, &source);
  if (groupValues.assign(ctx, source.groupValues) && labelGroup.assign(ctx, source.labelGroup) &&
      labelPrimaryShape.assign(ctx, source.labelShape) && shapeBands.assign(ctx, source.shapeBands) && complete(ctx)) {
    return true;
  }
  *this = {};
  return false;
}

u32 CompactModel768::memorySize() const {
  return u32(groupValues.all().size_bytes() + shapeBands.all().size_bytes() + slotGroupValue.all().size_bytes()) +
         slotShape.count() + 4 * labelGroup.count();
}

bool CompactModel768::remapLabels(Context& ctx, u32 newLabelCount, std::span<const Label> map) {
  if (!CompactModel::remapLabels(ctx, newLabelCount, map)) return false;
  // Keeps the rule that no label has a second shape, whatever the general remapping left in these
  // entries.
  std::ranges::fill(labelSecondaryShape, -1);
  std::ranges::fill(labelSlots[1], -1);
  return true;
}

}  // namespace tavorine
