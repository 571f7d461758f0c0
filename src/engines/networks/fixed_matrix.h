// Fixed-point weights between two layers, in one of two formats: 16 bits for each weight, or 8 bits and a scale for
// each row. Behind each row zeros fill it up to whole steps of the kernels.
#pragma once

#include "core/object/stored_form.h"
#include "engines/networks/block_layout.h"
#include "engines/networks/float_matrix.h"
#include "engines/networks/matrix_kernels.h"

namespace tavorine {

class FixedMatrix {
 public:
  using Input = i16;
  using Sum = i32;
  enum Format : u32 { SixteenBits, ScaledBytes, FormatCount };

  static constexpr u32 paddedCount(u32 columns) { return roundUpTo(columns, MatrixKernels::granule); }

  void arrange(BlockLayout&, Format, u32 columns, u32 rows);

  /// Stores `sums[unit]` for the listed target units.
  void sumUnits(const i16* input, UnitList, i32* sums) const;
  i32 sumUnit(const i16* input, u32 unit) const;

  /// The target units below `rowCount`. A matrix can be read from the other format too.
  template <class Form>
  bool storedForm(Form&, Format stored, u32 rowCount, u32 fractionBits);

  /// Rounds to `fractionBits` binary places; what is too large for the format becomes its largest value.
  void quantise(const FloatMatrix&, u32 fractionBits);
  void copyTo(FloatMatrix&, u32 fractionBits) const;

 private:
  i16* wordsOf(u32 unit) const { return words_ + size_t(unit - 1) * stride_; }
  i8* bytesOf(u32 unit) const { return bytes_ + size_t(unit - 1) * stride_; }
  template <class ValueOf>
  void scaleRow(u32 unit, ValueOf valueOf, u32 fractionBits);
  bool readOtherFormat(FormReader&, u32 rowCount, u32 fractionBits);

  const MatrixKernels* kernels_ = nullptr;
  Format format_ = SixteenBits;
  i16* words_ = nullptr;
  i8* bytes_ = nullptr;
  u8* scales_ = nullptr;  ///< for each target unit, unit 0 included
  u32 columns_ = 0, rows_ = 0, stride_ = 0;
};

// ---- stored form ----

namespace fixed_matrix {

/// Versions 259 to 261 begin each matrix on a multiple of 4 bytes and fill each line up to a multiple of 4 elements.
template <class Form>
bool isPadded(const Form& form) {
  return form.version >= 259 && form.version <= 261;
}

template <class Form, class T>
bool storedLine(Form& form, T* values, u32 count) {
  T padding[3]{};
  return form.values(std::span(values, count)) && (!isPadded(form) || form.values(std::span(padding, (0 - count) % 4)));
}

}  // namespace fixed_matrix

template <class Form>
bool FixedMatrix::storedForm(Form& form, Format stored, u32 rowCount, u32 fractionBits) {
  if (fixed_matrix::isPadded(form) && !form.align(4)) return false;
  if constexpr (Form::reading) {
    if (stored != format_) return readOtherFormat(form, rowCount, fractionBits);
  }
  for (u32 unit = 1; unit < rowCount; unit++) {
    if (format_ == SixteenBits ? !fixed_matrix::storedLine(form, wordsOf(unit), columns_)
                               : !fixed_matrix::storedLine(form, bytesOf(unit), columns_)) {
      return false;
    }
  }
  return format_ == SixteenBits || fixed_matrix::storedLine(form, scales_, rowCount);
}

}  // namespace tavorine
