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

void FloatMatrix::sumUnits(const f32* input, u32 count, const u8* selected, f32* sums) const {
  const f32* next = weights;
  for (u32 first = 0; first < count; first += RowsAtOnce, next += size_t(columns) * RowsAtOnce) {
    const u32 end = std::min(first + RowsAtOnce, count);
    if (selected && std::all_of(selected + first, selected + end, [](u8 one) { return one == 0; })) continue;
    f32 together[RowsAtOnce];
    sumRowsAtOnce(input, next, columns, together);
    for (u32 row = first; row < end; row++) {
      if (!selected || selected[row]) sums[row] = together[row - first];
    }
  }
}

f32 FloatMatrix::sumUnit(const f32* input, u32 unit) const {
  const f32* next = &weight(unit, 0);
  f32 sum = 0;
  for (u32 column = 0; column < columns; column++, next += RowsAtOnce) sum += input[column] * *next;
  return sum;
}

}  // namespace tavorine
