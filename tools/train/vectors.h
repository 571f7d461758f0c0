// Sums of products of whole matrices, as fast as the processor's vectors allow. All widths are multiples of `Lanes`, so
// that no loop has a rest.
#pragma once

#include <cstddef>
#include <vector>

#include "tavorine/types.h"

namespace tavorine::train {

constexpr size_t Lanes = 16;
constexpr size_t paddedWidth(size_t width) {
  return (width + Lanes - 1) / Lanes * Lanes;
}

/// Rows of floats, one after the other.
struct Matrix {
  size_t rows = 0, width = 0;
  std::vector<f32> values;

  Matrix() = default;
  Matrix(size_t rows, size_t width) : rows(rows), width(width), values(rows * width) {}
  f32* row(size_t i) { return &values[i * width]; }
  const f32* row(size_t i) const { return &values[i * width]; }
};

/// out = a * b
void multiply(const Matrix& a, const Matrix& b, Matrix& out);
/// out = transposed a * b
void multiplyTransposed(const Matrix& a, const Matrix& b, Matrix& out);
void transpose(const Matrix& in, Matrix& out);

}  // namespace tavorine::train
