/*
 * Builds, completes and relabels the class model of an alphabet. Labels refer to a group row and
 * up to two shapes, and `deriveSlots` numbers the distinct pairs of row and shape that they use.
 * Loading and `build` both end in that step, after the tables it indexes are filled. `remapLabels`
 * later moves the finished entries and keeps the slot numbers.
 */
#include "resources/compact_model.h"

namespace tavorine {

namespace {

struct PredefinedShape {
  f32 bottom, height;
  u8 sizeReliable;
};

/// By shape code. Bodies before version 512 store no bands.
constexpr PredefinedShape predefinedShapes[] = {
    {0.0f, 1.0f, 1},  {0.0f, 2.0f, 1},  {1.0f, 2.0f, 1},  {1.0f, 3.0f, 1},  {0.0f, 1.5f, 1},    {0.0f, 2.5f, 1},
    {1.0f, 2.5f, 1},  {0.5f, 2.0f, 1},  {0.5f, 1.5f, 1},  {0.5f, 2.5f, 1},  {-1.5f, 0.75f, 0},  {-0.25f, 0.5f, 0},
    {0.5f, 0.75f, 0}, {0.25f, 0.5f, 0}, {0.0f, 0.25f, 0}, {-1.0f, 1.0f, 1}, {0.5f, 3.0f, 1},    {1.5f, 1.5f, 1},
    {-1.0f, 1.5f, 1}, {0.0f, 0.75f, 1}, {0.5f, 3.0f, 1},  {-1.0f, 0.5f, 0}, {-0.75f, 0.25f, 0}, {-1.25f, 0.25f, 0},
};

// -1 is allowed and means that there is no entry.
bool areIndices(std::span<const i8> values, u32 count) {
  return std::ranges::all_of(values, [=](i8 value) { return value >= -1 && value < i32(count); });
}

}  // namespace

// Shape code 3 gives bottom 1 and height 3. A code of 24 or more lies past the table and gets an
// empty band that counts as reliable in size.
bool CompactModel512::deriveBands(Context& ctx) {
  if (!shapeBands.resize(ctx, shapeCodes.count()) || !sizeReliable.resize(ctx, shapeCodes.count())) return false;
  for (u32 shape = 0; shape < shapeCodes.count(); shape++) {
    const u32 code = shapeCodes[shape];
    const PredefinedShape& known =
        code < std::size(predefinedShapes) ? predefinedShapes[code] : PredefinedShape{0, 0, 1};
    shapeBands[shape] = {known.bottom, known.height, 0};
    sizeReliable[shape] = known.sizeReliable;
  }
  return true;
}

// The neutral row is the first group with value 0. If there is none, the search ends at the group
// count, a row just past the table: 6 groups give row 6, which still fits, while 7 give row 7 and
// fail.
bool CompactModel512::deriveSlots(Context& ctx) {
  return CompactModel::deriveSlots(ctx, i32(std::ranges::find(groupValues, 0u) - groupValues.begin()));
}

bool CompactModel::deriveSlots(Context& ctx, i32 neutralRow) {
  const u32 entryCount = labelGroup.count();
  // These checks come first because the values index `slotOf` and `groupValues` below without
  // another test.
  if (groupValues.count() > MaximumGroupRows || neutralRow >= i32(MaximumGroupRows) ||
      !areIndices(labelGroup, groupValues.count()) || !areIndices(labelPrimaryShape, u32(shapeCount)) ||
      !areIndices(labelSecondaryShape, u32(shapeCount))) {
    return ctx.fail(ErrorBadFormat, this);
  }
  for (Array<i8>& slots : labelSlots) {
    if (!slots.resize(ctx, entryCount)) return false;
  }

  i8 slotOf[MaximumGroupRows][MaximumShapeCount];
  std::memset(slotOf, -1, sizeof slotOf);
  u32 values[MaximumSlotCount];
  u8 shapes[MaximumSlotCount];
  u32 count = 0;
  for (u32 label = 0; label < entryCount; label++) {
    for (u32 reading = 0; reading < 4; reading++) {
      // Readings 0 and 1 take the label's own group, 2 and 3 the neutral row; even ones take the
      // primary shape, odd ones the secondary. If the first label has group 1, shape 2 and no
      // secondary shape, and the neutral row is 0, its slots are 0, -1, 1, -1.
      const i32 row = reading < 2 ? labelGroup[label] : neutralRow;
      const i32 shape = reading % 2 == 0 ? labelPrimaryShape[label] : labelSecondaryShape[label];
      i8& slot = labelSlots[reading][label];
      slot = -1;
      if (row < 0 || shape < 0) continue;
      if (slotOf[row][shape] < 0) {
        // Slots are numbered 0 to 126, so that both the numbers and the count of 127 fit an `i8`.
        if (count == MaximumSlotCount) return ctx.fail(ErrorBadFormat, this);
        // The neutral row may lie past the end of `groupValues`, so its value is given as 0
        // without a lookup.
        values[count] = row == neutralRow ? 0 : groupValues[row];
        shapes[count] = u8(shape);
        slotOf[row][shape] = i8(count++);
      }
      slot = slotOf[row][shape];
    }
  }
  slotCount = i8(count);
  return slotGroupValue.assign(ctx, std::span(values, count)) && slotShape.assign(ctx, std::span(shapes, count));
}

// The model is cleared before the source is copied, so the source's spans must not point into this
// model.
bool CompactModel512::build(Context& ctx, const Source& source) {
  *this = {};
  const size_t entryCount = source.labelGroup.size(), shapes = source.shapeCodes.size();
  if (source.labelPrimaryShape.size() != entryCount || source.labelSecondaryShape.size() != entryCount ||
      source.shapeBands.size() != shapes || source.sizeReliable.size() != shapes || shapes > MaximumShapeCount) {
    return ctx.fail(ErrorInvalidArgument, &source);
  }
  shapeCount = i8(shapes);
  if (groupValues.assign(ctx, source.groupValues) && labelGroup.assign(ctx, source.labelGroup) &&
      labelPrimaryShape.assign(ctx, source.labelPrimaryShape) &&
      labelSecondaryShape.assign(ctx, source.labelSecondaryShape) && shapeCodes.assign(ctx, source.shapeCodes) &&
      shapeBands.assign(ctx, source.shapeBands) && sizeReliable.assign(ctx, source.sizeReliable) &&
      CompactModel::deriveSlots(ctx, 0)) {
    return true;
  }
  *this = {};
  return false;
}

// With 2 labels, `map` {3, 1} and 4 new labels, old entry 0 goes to 3 and old entry 1 to 1, while
// the three virtual entries move from 2-4 to 4-6. Slots are moved like the other tables and not
// derived again, so `slotGroupValue` and `slotShape` stay valid.
bool CompactModel::remapLabels(Context& ctx, u32 newLabelCount, std::span<const Label> map) {
  struct {
    Array<i8>* entries;
    u32 valueCount;
  } const tables[] = {
      {&labelGroup, groupValues.count()},      {&labelPrimaryShape, u32(shapeCount)},
      {&labelSecondaryShape, u32(shapeCount)}, {&labelSlots[0], u32(slotCount)},
      {&labelSlots[1], u32(slotCount)},        {&labelSlots[2], u32(slotCount)},
      {&labelSlots[3], u32(slotCount)},
  };
  const u32 labelCount = u32(map.size());
  if (labelGroup.count() != labelCount + 3 ||
      !std::ranges::all_of(map, [=](Label label) { return label < newLabelCount; })) {
    return ctx.fail(ErrorInvalidArgument, map.data());
  }
  Array<i8> remapped[std::size(tables)];
  for (u32 i = 0; i < std::size(tables); i++) {
    const Array<i8>& old = *tables[i].entries;
    // Unfilled labels get 0, or -1 when the table they index is empty and even 0 would lead
    // outside it.
    if (!remapped[i].assign(ctx, newLabelCount + 3, tables[i].valueCount > 0 ? 0 : -1)) return false;
    for (u32 label = 0; label < labelCount; label++) remapped[i][map[label]] = old[label];
    std::copy_n(old.end() - 3, 3, remapped[i].end() - 3);
  }
  // Nothing is replaced until all new arrays exist, as a failed allocation could otherwise leave
  // tables of different lengths.
  for (u32 i = 0; i < std::size(tables); i++) *tables[i].entries = std::move(remapped[i]);
  return true;
}

u32 CompactModel::memorySize() const {
  u32 size = groupValues.memorySize() + labelGroup.memorySize() + shapeCodes.memorySize() +
             labelPrimaryShape.memorySize() + labelSecondaryShape.memorySize() + shapeBands.memorySize() +
             sizeReliable.memorySize() + slotGroupValue.memorySize() + slotShape.memorySize();
  for (const Array<i8>& slots : labelSlots) size += slots.memorySize();
  return size;
}

}  // namespace tavorine
