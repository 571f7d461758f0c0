/*
 * Compares a list of 16-bit values with a vector that holds the same values newest first, through
 * growth, clearing and a failed allocation.
 */
#include "classifiers/chunked_u16_list.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

TEST(ChunkedU16ListTest, IsAStack) {
  TestEngine engine;
  ChunkedU16List list(engine.ctx);
  std::vector<u16> model;
  EXPECT_TRUE(list.chunkedU16Equals(model));
  for (u32 round = 0; round < 2; round++) {
    for (u32 i = 0; i < 300; i++) {
      ASSERT_TRUE(list.pushChunkedU16(u16(i * 7)));
      model.insert(model.begin(), u16(i * 7));
      ASSERT_EQ(list.chunkedU16Count(), model.size());
      ASSERT_TRUE(list.chunkedU16Equals(model));
      // The index counts from the newest value, so this reaches the oldest one, 0, each time.
      ASSERT_EQ(list.chunkedU16At(i), model[i]);
    }
    model.back()++;
    EXPECT_FALSE(list.chunkedU16Equals(model));
    // Leaves out the value just altered, so only the length differs.
    EXPECT_FALSE(list.chunkedU16Equals(std::span(model).first(299)));
    list.clearChunkedU16List();
    model.clear();
    EXPECT_EQ(list.chunkedU16Count(), 0u);
  }

  // The block that was kept holds 128 values.
  engine.failAllocation(1);
  for (u32 i = 0; i < 128; i++) ASSERT_TRUE(list.pushChunkedU16(1));
  // Value 129 needs another block; its failure leaves the count at 128.
  EXPECT_FALSE(list.pushChunkedU16(2));
  EXPECT_EQ(list.chunkedU16Count(), 128u);
}

}  // namespace
}  // namespace tavorine
