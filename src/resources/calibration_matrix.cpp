/*
 * Keeps the calibration cells row by row and applies them to scores through a logistic curve.
 * Cells outside a matrix read as the default, so scores can be calibrated without one.
 */
#include "resources/calibration_matrix.h"

#include <algorithm>
#include <limits>

namespace tavorine {

template <class Cell>
bool CalibrationMatrix<Cell>::create(Context& ctx, u32 columns, u32 rows) {
  // The product is taken in 64 bits, since 70000 columns by 70000 rows would wrap in 32.
  if (!cells_.assign(ctx, u64(columns) * rows, Cell{})) return false;
  columns_ = columns;
  rows_ = rows;
  return true;
}

template <class Cell>
void CalibrationMatrix<Cell>::fillDefaults() {
  std::fill(cells_.begin(), cells_.end(), Cell{});
}

template <class Cell>
bool CalibrationMatrix<Cell>::remapColumns(Context& ctx, u32 newColumns, std::span<const u16> map) {
  if (!hasData()) return true;
  if (map.size() != columns_) return ctx.fail(ErrorInvalidArgument, map.size());
  // Checked beforehand because `setCell` silently drops a cell outside the matrix. If two columns
  // move to the same place, the later one wins.
  for (u16 column : map) {
    if (column >= newColumns) return ctx.fail(ErrorInvalidArgument, column);
  }
  CalibrationMatrix remapped;
  if (!remapped.create(ctx, newColumns, rows_)) return false;
  for (u32 row = 0; row < rows_; row++) {
    for (u32 column = 0; column < columns_; column++) remapped.setCell(map[column], row, cell(column, row));
  }
  *this = std::move(remapped);
  return true;
}

template class CalibrationMatrix<LogisticCell>;
template class CalibrationMatrix<WeightCell>;

/// 1 / (1 + exp(-x)). What is too small for a float, or not a number, is 0.
static f64 logistic(Context& ctx, f64 x) {
  // For x below about -88.7 the power exceeds the largest float and the result is 0. A NaN fails
  // the comparison too and takes the same way.
  const f64 power = ctx.maths->hostExp(-x);
  return power < f64(std::numeric_limits<f32>::max()) ? 1 / (1 + power) : 0;
}

// With the default cell, a score of 2 gives 1 / (1 + exp(-1.15)), about 0.76.
f32 logisticCalibrate(Context& ctx, const PairMatrix& matrix, u32 column, u32 row, f32 x) {
  const LogisticCell cell = matrix.cell(column, row);
  return f32(logistic(ctx, f64(cell.slope) * (f64(x) - f64(cell.offset))));
}

// A score of 0 gives 0. A NaN gives -1, because `logistic` turns it into 0.
f32 signedLogisticCalibrate(Context& ctx, const WeightMatrix& matrix, u32 column, u32 row, f32 x) {
  return f32(2 * (logistic(ctx, f64(matrix.cell(column, row).slope) * f64(x)) - 0.5));
}

}  // namespace tavorine
