/*
 * Sums inputs times weights for target units. sumUnits passes over whole blocks of sixteen
 * interleaved rows and keeps the listed results, while sumUnit strides through a single row. Both
 * add the columns in the same order.
 */
#include "engines/networks/float_matrix.h"

namespace tavorine {

namespace {

#ifdef __SSE2__
using Lanes = f32 __attribute__((vector_size(16)));
#else
using Lanes = f32;  // vectors of floats would lose the smallest numbers on ARM
#endif

void sumRowsAtOnce(const f32* input, const f32* weights, u32 columns, f32* sums) {
  constexpr u32 width = sizeof(Lanes) / sizeof(f32), count = FloatMatrix::RowsAtOnce / width;
  Lanes totals[count]{};
  for (u32 column = 0; column < columns; column++) {
    for (u32 i = 0; i < count; i++, weights += width) {
      Lanes values;
      std::memcpy(&values, weights, sizeof values);
      totals[i] += input[column] * values;
    }
  }
  std::memcpy(sums, totals, sizeof totals);
}

}  // namespace

void FloatMatrix::sumUnits(const f32* input, UnitList units, f32* sums) const {
  for (u32 i = 0; i < units.count;) {
    // The first unit of the block: 20 gives 20 - 19 % 16 = 17, so units 17 to 32 share one pass.
    // The inner loop needs the units in ascending order.
    const u32 first = units[i] - (units[i] - 1) % RowsAtOnce;
    f32 together[RowsAtOnce];
    sumRowsAtOnce(input, &weight(first, 0), columns, together);
    for (; i < units.count && units[i] < first + RowsAtOnce; i++) sums[units[i]] = together[units[i] - first];
  }
}

f32 FloatMatrix::sumUnit(const f32* input, u32 unit) const {
  const f32* next = &weight(unit, 0);
  f32 sum = 0;
  for (u32 column = 0; column < columns; column++, next += RowsAtOnce) sum += input[column] * *next;
  return sum;
}

}  // namespace tavorine
