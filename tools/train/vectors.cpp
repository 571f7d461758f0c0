/*
 * Lays Eigen maps over the values of matrices, without copying, and writes each product straight
 * into the output.
 */
#include "train/vectors.h"

#include <Eigen/Core>

namespace tavorine::train {

namespace {

using Rows = Eigen::Matrix<f32, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

Eigen::Map<const Rows> view(const Matrix& matrix) {
  return {matrix.values.data(), Eigen::Index(matrix.rows), Eigen::Index(matrix.width)};
}

// `out` must be neither factor: it is resized before the product, which is still unevaluated here,
// is computed, and noalias leaves out the temporary.
template <class Product>
void store(const Product& product, Matrix& out) {
  out.resize(size_t(product.rows()), size_t(product.cols()));
  Eigen::Map<Rows>(out.values.data(), product.rows(), product.cols()).noalias() = product;
}

}  // namespace

void multiply(const Matrix& a, const Matrix& b, Matrix& out) {
  store(view(a) * view(b), out);
}

void multiplyTransposed(const Matrix& a, const Matrix& b, Matrix& out) {
  store(view(a).transpose() * view(b), out);
}

void multiplyByTransposed(const Matrix& a, const Matrix& b, Matrix& out) {
  store(view(a) * view(b).transpose(), out);
}

}  // namespace tavorine::train
