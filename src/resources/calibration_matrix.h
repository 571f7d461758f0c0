// Turns classifier scores into probabilities. A matrix has one small record of parameters for each label (a column) and
// each network or model of its owner (a row). It is a part of its owner, and so is its stored form.
#pragma once

#include <span>

#include "core/array.h"
#include "core/object/stored_form.h"

namespace tavorine {

/// Parameters of 1 / (1 + exp(-slope (x - offset))).
struct LogisticCell {
  f32 offset = 0;
  f32 slope = 0.575f;
};
/// Parameter of 2 / (1 + exp(-slope x)) - 1.
struct WeightCell {
  f32 slope = 0.575f;
};

template <class Cell>
class CalibrationMatrix {
 public:
  static constexpr u32 formatVersion = 256;

  /// All cells get their default. On failure the matrix stays as it was.
  bool create(Context&, u32 columns, u32 rows);
  void fillDefaults();
  /// Old column c becomes map[c], columns that nothing moves to get the default.
  bool remapColumns(Context&, u32 newColumns, std::span<const u16> map);

  bool hasData() const { return columns_ != 0 || rows_ != 0; }
  /// The default outside the matrix.
  Cell cell(u32 column, u32 row) const { return contains(column, row) ? cells_[indexOf(column, row)] : Cell{}; }
  void setCell(u32 column, u32 row, Cell cell) {
    if (contains(column, row)) cells_[indexOf(column, row)] = cell;
  }
  u32 memorySize() const { return u32(cells_.count() * sizeof(Cell)); }

  /// What the owner stores before the cells: 0 without data.
  u32 version() const { return hasData() ? formatVersion : 0; }
  /// The cells alone: the owner knows the size and has created the matrix before it reads.
  template <class Form>
  bool storedForm(Form& form, u32 version) {
    if (!hasData()) return true;
    if (version != formatVersion) return false;
    const std::span<f32> values(reinterpret_cast<f32*>(cells_.data()), cells_.count() * (sizeof(Cell) / sizeof(f32)));
    if (form.align(4) && form.values(values)) return true;
    if (Form::reading) fillDefaults();
    return false;
  }

 private:
  bool contains(u32 column, u32 row) const { return column < columns_ && row < rows_; }
  size_t indexOf(u32 column, u32 row) const { return column + size_t(columns_) * row; }

  u32 columns_ = 0, rows_ = 0;
  Array<Cell, GrowExactly> cells_;
};

using PairMatrix = CalibrationMatrix<LogisticCell>;
using WeightMatrix = CalibrationMatrix<WeightCell>;

/// From 0 to 1.
f32 logisticCalibrate(Context&, const PairMatrix&, u32 column, u32 row, f32 x);
/// From -1 to 1.
f32 signedLogisticCalibrate(Context&, const WeightMatrix&, u32 column, u32 row, f32 x);

}  // namespace tavorine
