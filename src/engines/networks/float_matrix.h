// Float weights between two layers. A sum adds its products one by one in the order of the columns, each rounded, so
// that every processor gets the same bits. It is fast all the same, because sixteen rows lie side by side in memory and
// are summed together.
#pragma once

#include <algorithm>
#include <span>

#include "engines/networks/block_layout.h"
#include "engines/networks/unit_list.h"

namespace tavorine {

struct FloatMatrix {
  using Input = f32;
  using Sum = f32;
  static constexpr u32 RowsAtOnce = 16;

  f32* weights = nullptr;
  u32 columns = 0;
  u32 rows = 0;  ///< target units, unit 0 included, which has no weights

  f32& weight(u32 unit, u32 column) const {
    const u32 row = unit - 1;
    return weights[(size_t(row / RowsAtOnce) * columns + column) * RowsAtOnce + row % RowsAtOnce];
  }

  void arrange(BlockLayout& layout, u32 columnCount, u32 rowCount) {
    columns = columnCount;
    rows = rowCount;
    layout.place(weights, weightCount());
  }
  /// From a matrix with as many columns.
  void copyFrom(const FloatMatrix& other) {
    std::copy_n(other.weights, size_t(std::min(weightCount(), other.weightCount())), weights);
  }

  /// Stores `sums[unit]` for the listed target units.
  void sumUnits(const f32* input, UnitList, f32* sums) const;
  f32 sumUnit(const f32* input, u32 unit) const;

  /// The target units below `rowCount`, one row after the other.
  template <class Form>
  bool storedForm(Form& form, u32 rowCount) {
    f32 part[64];
    for (u32 unit = 1; unit < rowCount; unit++) {
      for (u32 first = 0; first < columns; first += u32(std::size(part))) {
        const u32 count = std::min(columns - first, u32(std::size(part)));
        if constexpr (!Form::reading) {
          for (u32 i = 0; i < count; i++) part[i] = weight(unit, first + i);
        }
        if (!form.values(std::span(part, count))) return false;
        if constexpr (Form::reading) {
          for (u32 i = 0; i < count; i++) weight(unit, first + i) = part[i];
        }
      }
    }
    return true;
  }

 private:
  u64 weightCount() const { return u64(rows - 1 + RowsAtOnce - 1) / RowsAtOnce * RowsAtOnce * columns; }
};

}  // namespace tavorine
