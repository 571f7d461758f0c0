/*
 * Checks how a calibration matrix turns a raw value into a score through the offset and slope of a
 * cell, how its columns move, and how its cells are written and read back. MatrixOwner is needed
 * because a matrix stores neither its version nor its dimensions: the object around it writes the
 * one and knows the other. The storage test saves such an owner empty and filled, then feeds cut
 * and altered bytes to the loader.
 */
#include "resources/calibration_matrix.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/test_engine.h"

namespace tavorine {
namespace {

/// Stores two matrices behind a byte, so that the cells need padding.
struct MatrixOwner final : Object {
  static constexpr u32 typeId = 9001;
  static constexpr u32 formatVersion = 1;
  u8 odd = 7;
  PairMatrix pairs;
  WeightMatrix weights;

  bool init(Context&) { return true; }
  template <class Form>
  bool storedForm(Form& form) {
    return form.number(odd) && matrixForm(form, pairs) && form.number(odd) && matrixForm(form, weights);
  }
  template <class Form, class Matrix>
  bool matrixForm(Form& form, Matrix& matrix) {
    u32 version = matrix.version();
    if (!form.template numberAs<u16>(version)) return false;
    // The dimensions are not in the stream, so a reader has to create the 2 by 1 matrix before its
    // cells can be read. Version 0 skips this and leaves the matrix empty.
    if (Form::reading && version != 0 && !matrix.create(form.ctx, 2, 1)) return false;
    return matrix.storedForm(form, version);
  }
  static const InterfaceEntry interfaces[];
};
constinit const InterfaceEntry MatrixOwner::interfaces[] = {{Persistable::interfaceId, &persistable<MatrixOwner>}, {}};

TEST(CalibrationMatrix, Calibrates) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  PairMatrix pairs;
  WeightMatrix weights;
  EXPECT_EQ(logisticCalibrate(ctx, pairs, 0, 0, 0), 0.5f);
  EXPECT_EQ(signedLogisticCalibrate(ctx, weights, 0, 0, 0), 0.0f);
  ASSERT_TRUE(pairs.create(ctx, 2, 2) && weights.create(ctx, 2, 2));
  pairs.setCell(1, 0, {3, 2});
  weights.setCell(0, 1, {2});
  EXPECT_EQ(logisticCalibrate(ctx, pairs, 1, 0, 3), 0.5f);
  EXPECT_FLOAT_EQ(logisticCalibrate(ctx, pairs, 1, 0, 4), f32(1 / (1 + std::exp(-2.0))));
  // Cell (0, 1) was never set and has offset 0 and slope 0.575, so input 4 gives an exponent of
  // -2.3.
  EXPECT_FLOAT_EQ(logisticCalibrate(ctx, pairs, 0, 1, 4), f32(1 / (1 + std::exp(-4 * f64(0.575f)))));
  // The signed form is 2 / (1 + exp(-slope * x)) - 1, which equals tanh(slope * x / 2): slope 2
  // and input 1 give tanh(1).
  EXPECT_FLOAT_EQ(signedLogisticCalibrate(ctx, weights, 0, 1, 1), f32(std::tanh(1.0)));
  EXPECT_EQ(logisticCalibrate(ctx, pairs, 1, 0, -1000), 0.0f);
  EXPECT_EQ(signedLogisticCalibrate(ctx, weights, 0, 1, -1000), -1.0f);
  EXPECT_EQ(logisticCalibrate(ctx, pairs, 1, 0, NAN), 0.0f);
}

TEST(CalibrationMatrix, MovesColumns) {
  TestEngine engine;
  forEachFailingAllocation(engine, [&] {
    WeightMatrix matrix;
    // map[i] is the new place of column i: 0 goes to 4 and 1 goes to 0. Five columns end at 4, so
    // tooFar is refused for its 5.
    const u16 map[] = {4, 0}, tooFar[] = {0, 5};
    if (!matrix.remapColumns(engine.ctx, 5, map) || !matrix.create(engine.ctx, 2, 2)) return false;
    for (u32 i = 0; i < 4; i++) matrix.setCell(i % 2, i / 2, {f32(i)});
    EXPECT_FALSE(matrix.remapColumns(engine.ctx, 5, tooFar));
    const bool moved = matrix.remapColumns(engine.ctx, 5, map);
    // After the move (0, 1) holds the 3 that was in (1, 1). A failed move must leave the old 2
    // there.
    EXPECT_EQ(matrix.cell(0, 1).slope, moved ? 3 : 2);
    if (!moved) return false;
    EXPECT_EQ(matrix.cell(4, 0).slope, 0);
    EXPECT_EQ(matrix.cell(4, 1).slope, 2);
    EXPECT_EQ(matrix.cell(2, 1).slope, 0.575f);
    return true;
  });
}

TEST(CalibrationMatrix, IsStoredInItsOwner) {
  TestEngine engine{describe<MatrixOwner>(KindConcrete, 3)};
  host::Object object = engine.create(MatrixOwner::typeId);
  auto* owner = object.as<MatrixOwner>();
  const auto empty = engine.save(object);
  ASSERT_TRUE(empty && engine.load(*empty));
  ASSERT_TRUE(owner && owner->pairs.create(engine.ctx, 2, 1) && owner->weights.create(engine.ctx, 2, 1));
  owner->pairs.setCell(1, 0, {1, 2});
  owner->weights.setCell(1, 0, {3});
  const auto stored = engine.save(object);
  ASSERT_TRUE(stored);
  // A byte and a u16 version precede each matrix, three bytes in all, so one byte of padding comes
  // before the cells: two of 8 bytes, then two of 4. The empty form needs no padding.
  EXPECT_EQ(stored->size() - empty->size(), 1u + 16 + 1 + 8) << "padding and cells";

  host::Object loaded = engine.load(*stored);
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded.as<MatrixOwner>()->pairs.cell(1, 0).slope, 2);
  EXPECT_EQ(loaded.as<MatrixOwner>()->weights.cell(1, 0).slope, 3);
  for (size_t cut = 0; cut < stored->size(); cut++) {
    EXPECT_FALSE(engine.load(std::span(*stored).first(cut))) << cut;
  }
  for (size_t i = 0; i < stored->size(); i++) {
    std::vector<u8> changed = *stored;
    changed[i] ^= 0xFF;
    engine.load(changed);  // refused, or an object like any other
  }
  FormReader unread(engine.ctx, nullptr, 1);
  EXPECT_FALSE(owner->weights.storedForm(unread, 255));
  EXPECT_TRUE(WeightMatrix().storedForm(unread, 255)) << "nothing to read";
}

}  // namespace
}  // namespace tavorine
