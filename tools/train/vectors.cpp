#include "train/vectors.h"

#include <cstring>

namespace tavorine::train {

namespace {

using Vector = f32 __attribute__((vector_size(Lanes * sizeof(f32))));

Vector load(const f32* from) {
  Vector vector;
  std::memcpy(&vector, from, sizeof vector);
  return vector;
}

/// A block of the result stays in registers while it sums over the whole depth. Factor (row, k) of `a` is at
/// a[row * rowStep + k * depthStep].
template <size_t Rows, size_t Columns>
void multiplyBlock(const f32* a, size_t rowStep, size_t depthStep, const Matrix& b, size_t column, f32* out,
                   size_t outWidth) {
  Vector sums[Rows][Columns] = {};
  const f32* factors = b.values.data() + column;
  for (size_t k = 0; k < b.rows; k++, factors += b.width, a += depthStep) {
    Vector right[Columns];
    for (size_t j = 0; j < Columns; j++) right[j] = load(factors + j * Lanes);
    for (size_t i = 0; i < Rows; i++) {
      for (size_t j = 0; j < Columns; j++) sums[i][j] += a[i * rowStep] * right[j];
    }
  }
  for (size_t i = 0; i < Rows; i++) std::memcpy(out + i * outWidth, sums[i], sizeof sums[i]);
}

void multiplyAll(const f32* a, size_t rowStep, size_t depthStep, const Matrix& b, Matrix& out) {
  constexpr size_t Rows = 8, Columns = 2;
  for (size_t column = 0; column < b.width; column += Columns * Lanes) {
    const bool isWide = column + Columns * Lanes <= b.width;
    size_t row = 0;
    for (; row + Rows <= out.rows; row += Rows) {
      const auto block = isWide ? &multiplyBlock<Rows, Columns> : &multiplyBlock<Rows, 1>;
      block(a + row * rowStep, rowStep, depthStep, b, column, out.row(row) + column, out.width);
    }
    for (; row < out.rows; row++) {
      const auto block = isWide ? &multiplyBlock<1, Columns> : &multiplyBlock<1, 1>;
      block(a + row * rowStep, rowStep, depthStep, b, column, out.row(row) + column, out.width);
    }
  }
}

}  // namespace

void multiply(const Matrix& a, const Matrix& b, Matrix& out) {
  multiplyAll(a.values.data(), a.width, 1, b, out);
}

void multiplyTransposed(const Matrix& a, const Matrix& b, Matrix& out) {
  multiplyAll(a.values.data(), 1, a.width, b, out);
}

void transpose(const Matrix& in, Matrix& out) {
  for (size_t i = 0; i < in.rows; i++) {
    for (size_t j = 0; j < out.rows; j++) out.row(j)[i] = in.row(i)[j];
  }
}

}  // namespace tavorine::train
