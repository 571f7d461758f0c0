/*
 * Checks a map that numbers labels in order of arrival and can also tell where a label stands in
 * ascending order, including what remains after a failed insertion and when the numbers run out.
 */
#include "core/labels/label_index_map.h"

#include <gtest/gtest.h>

#include "support/test_engine.h"

namespace tavorine {
namespace {

TEST(LabelIndexMap, NumbersLabelsAsTheyCome) {
  TestEngine engine;
  forEachFailingAllocation(engine, [&] {
    LightPart<LabelIndexMap> map;
    if (!map.init(engine.ctx)) return false;
    // Starts at 9 to show that a failed search sets it to 0.
    u16 position = 9;
    EXPECT_FALSE(map->findLabelPosition(7, position));
    EXPECT_EQ(position, 0);
    const std::pair<Label, u16> steps[] = {{7, 0}, {3, 1}, {7, 0}, {5, 2}, {9, 3}, {0, 4}};
    for (const auto& [label, expected] : steps) {
      const u16 before = map->count(), index = map->indexOfLabel(engine.ctx, label);
      if (index == LabelNone) {
        EXPECT_EQ(map->count(), before);
        EXPECT_FALSE(map->findLabelPosition(label, position));
        return false;
      }
      EXPECT_EQ(index, expected);
    }
    EXPECT_TRUE(map->findLabelPosition(7, position));
    // The label 7 came first and has index 0, but its position among the sorted labels 0, 3, 5, 7,
    // 9 is 3.
    EXPECT_EQ(position, 3);
    return true;
  });
}

TEST(LabelIndexMap, HoldsAllLabelsButOne) {
  TestEngine engine;
  LightPart<LabelIndexMap> map;
  ASSERT_TRUE(map.init(engine.ctx));
  // An odd factor leads through all labels.
  for (u32 i = 0; i < 65535; i++) ASSERT_EQ(map->indexOfLabel(engine.ctx, u16(i * 40503)), i);
  // The indices 0 to 65534 are taken, and 65535 is LabelNone, the sign of failure.
  EXPECT_EQ(map->indexOfLabel(engine.ctx, u16(65535u * 40503)), LabelNone);
  EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
  for (u32 i = 0; i < 65535; i++) ASSERT_EQ(map->indexOfLabel(engine.ctx, u16(i * 40503)), i);
}

}  // namespace
}  // namespace tavorine
