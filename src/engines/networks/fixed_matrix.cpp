/*
 * Stores a network's weights as fixed-point rows, either in 16 bits or as bytes with one scale for
 * each row, and sums inputs over them. `arrange` must set the format and the pointers before
 * anything else runs. Weights come from a stored form or a float matrix, and both ways into bytes
 * go through `scaleRow`.
 */
#include "engines/networks/fixed_matrix.h"

#include <algorithm>
#include <cmath>

namespace tavorine {

void FixedMatrix::arrange(BlockLayout& layout, Format format, u32 columns, u32 rows) {
  kernels_ = &selectMatrixKernels();
  format_ = format;
  columns_ = columns;
  rows_ = rows;
  stride_ = paddedCount(columns);
  // Unit 0 has no row of weights, so the loops over units start at 1 and `rows` must be at least
  // 1. The scales are indexed by unit and do have a place for it.
  const u64 count = u64(stride_) * (rows - 1);
  if (format == SixteenBits) {
    layout.place(words_, count);
  } else {
    layout.place(bytes_, count);
    layout.place(scales_, rows);
  }
}

void FixedMatrix::sumUnits(const i16* input, UnitList units, i32* sums) const {
  if (format_ == SixteenBits) return kernels_->words.sumRows(input, words_, stride_, units, sums);
  kernels_->bytes.sumRows(input, bytes_, stride_, units, sums);
  // The kernel adds up bare bytes, so the scale is applied once to the whole sum. Multiplying
  // unsigned lets an overflow wrap around instead of being undefined.
  units.forEach([sums, scales = scales_](size_t unit) { sums[unit] = i32(u32(sums[unit]) * scales[unit]); });
}

i32 FixedMatrix::sumUnit(const i16* input, u32 unit) const {
  if (format_ == SixteenBits) return kernels_->words.sumRow(input, wordsOf(unit), stride_);
  return i32(u32(kernels_->bytes.sumRow(input, bytesOf(unit), stride_)) * scales_[unit]);
}

/// The scale is the smallest that brings the row's values into a byte, but at most a quarter of 1.0 and what its own
/// byte can hold.
template <class ValueOf>
void FixedMatrix::scaleRow(u32 unit, ValueOf valueOf, u32 fractionBits) {
  f32 largest = 0;
  for (u32 i = 0; i < columns_; i++) largest = std::max(largest, std::abs(valueOf(i)));
  const i32 limit = std::min((1 << fractionBits) / 4, 255);
  // A largest value of 1000 gives 7.87, rounded to 8, and is stored as 125. A row of zeros gets
  // scale 1, which keeps the division below valid. `fractionBits` must be at least 2, or the limit
  // would fall below 1.
  const i32 scale = std::clamp(truncateTo<i32>(f64(largest) / 127.0 + 0.5), 1, limit);
  scales_[unit] = u8(scale);
  i8* row = bytesOf(unit);
  for (u32 i = 0; i < columns_; i++) row[i] = roundTo<i8>(valueOf(i) / f32(scale));
}

bool FixedMatrix::readOtherFormat(FormReader& form, u32 rowCount, u32 fractionBits) {
  if (format_ == ScaledBytes) {
    Array<i16, GrowExactly> row;
    if (!row.resize(form.ctx, columns_)) return false;
    scales_[0] = 1;
    for (u32 unit = 1; unit < rowCount; unit++) {
      if (!fixed_matrix::storedLine(form, row.data(), columns_)) return false;
      scaleRow(
          unit, [&](u32 i) { return f32(row[i]); }, fractionBits);
    }
    return true;
  }
  // The scales are stored after all rows, so the bytes are first widened in place and multiplied
  // in a second pass. Even -128 * 255 fits into 16 bits.
  Array<i8, GrowExactly> row;
  Array<u8, GrowExactly> scales;
  if (!row.resize(form.ctx, columns_) || !scales.resize(form.ctx, rowCount)) return false;
  for (u32 unit = 1; unit < rowCount; unit++) {
    if (!fixed_matrix::storedLine(form, row.data(), columns_)) return false;
    std::copy(row.begin(), row.end(), wordsOf(unit));
  }
  if (!fixed_matrix::storedLine(form, scales.data(), rowCount)) return false;
  for (u32 unit = 1; unit < rowCount; unit++) {
    i16* words = wordsOf(unit);
    for (u32 i = 0; i < columns_; i++) words[i] = i16(words[i] * scales[unit]);
  }
  return true;
}

void FixedMatrix::quantise(const FloatMatrix& from, u32 fractionBits) {
  if (format_ == ScaledBytes) scales_[0] = 1;
  // Rows that `from` does not have keep what they hold.
  for (u32 unit = 1; unit < std::min(rows_, from.rows); unit++) {
    const auto valueOf = [&](u32 i) { return from.weight(unit, i) * f32(1 << fractionBits); };
    if (format_ == ScaledBytes) {
      scaleRow(unit, valueOf, fractionBits);
    } else {
      i16* words = wordsOf(unit);
      for (u32 i = 0; i < columns_; i++) words[i] = roundTo<i16>(valueOf(i));
    }
  }
}

void FixedMatrix::copyTo(FloatMatrix& to, u32 fractionBits) const {
  for (u32 unit = 1; unit < to.rows; unit++) {
    for (u32 i = 0; i < columns_; i++) {
      // Undoes the scale before the fraction: byte 125 with scale 8 is 1000, or about 0.977 with
      // 10 fraction bits. What rounding took away stays lost.
      const i32 value = format_ == SixteenBits ? wordsOf(unit)[i] : bytesOf(unit)[i] * scales_[unit];
      to.weight(unit, i) = f32(value) / f32(1 << fractionBits);
    }
  }
}

}  // namespace tavorine
