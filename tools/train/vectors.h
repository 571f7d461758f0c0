// Matrices of floats and their products. Only vectors.cpp sees the library that does the sums.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "tavorine/types.h"

namespace tavorine::train {

/// Widths that are multiples of the processor's vectors leave no loop a rest.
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
  /// Rows that stay keep their values while the width stays; new ones are 0.
  void resize(size_t newRows, size_t newWidth) {
    rows = newRows;
    width = newWidth;
    values.resize(rows * width);
  }
  /// The first row sets the width.
  void append(std::span<const f32> newRow) {
    rows++;
    width = newRow.size();
    values.insert(values.end(), newRow.begin(), newRow.end());
  }
  f32* row(size_t i) { return &values[i * width]; }
  const f32* row(size_t i) const { return &values[i * width]; }
};

// Each gives `out` its size.

/// out = a * b
void multiply(const Matrix& a, const Matrix& b, Matrix& out);
/// out = transposed a * b
void multiplyTransposed(const Matrix& a, const Matrix& b, Matrix& out);
/// out = a * transposed b
void multiplyByTransposed(const Matrix& a, const Matrix& b, Matrix& out);

}  // namespace tavorine::train
