#include "engines/features/ink_raster.h"

#include "engines/features/pixel_line.h"

namespace tavorine {
namespace {

constexpr u32 ReciprocalOne = 1u << 31;

void lower(u16& value, i32 to) {
  value = u16(std::min<i32>(value, to));
}

}  // namespace

bool InkRaster::init(Context& ctx, i32 zoneCount, i32 zoneSize, bool diagonals) {
  zoneCount_ = zoneCount;
  zoneSize_ = zoneSize;
  side_ = zoneCount * zoneSize;
  diagonals_ = diagonals;
  pixels_.clear();
  const u32 lineCount = u32(AxisLineCount * side_ + (diagonals ? DiagonalLineCount * (2 * side_ - 1) : 0));
  if (!grid_.assign(ctx, u32(rowLength() * rowLength()), 0) || !lines_.assign(ctx, lineCount, 0)) return false;
  if (!diagonals) return true;
  if (!reciprocals_.assign(ctx, u32(2 * side_), 0)) return false;
  for (u32 i = 1; i < reciprocals_.count(); i++) reciprocals_[i] = (ReciprocalOne + i - 1) / i;
  return true;
}

bool InkRaster::drawDot(Context& ctx, i32 x, i32 y) {
  if (!pixels_.reserve(ctx, u64(pixels_.count()) + 9)) return false;
  const i32 left = std::clamp(x - 1, 0, side_ - 3), top = std::clamp(y - 1, 0, side_ - 3);
  for (i32 i = 0; i < 9; i++) set(left + i % 3, top + i / 3);
  return true;
}

bool InkRaster::drawLine(Context& ctx, i32 x0, i32 y0, i32 x1, i32 y1) {
  if (!pixels_.reserve(ctx, u64(pixels_.count()) + u32(side_))) return false;
  forEachPixelOfLine(x0, y0, x1, y1, [this](i32 x, i32 y) { set(x, y); });
  return true;
}

void InkRaster::set(i32 x, i32 y) {
  u8* const cell = cellAt(x, y);
  if (*cell) return;
  *cell = 1;
  pixels_.appendReserved({i16(x), i16(y)});
}

void InkRaster::clear() {
  for (const auto [x, y] : pixels_) *cellAt(x, y) = 0;
  pixels_.clear();
}

/// No runs yet, and no pixel as far as each line goes.
void InkRaster::startLines() {
  std::fill(axis(RowRuns), axis(Left), 0);
  std::fill(axis(Left), axis(AxisLineCount), u16(side_));
  if (!diagonals_) return;
  std::fill(diagonal(RisingRuns), diagonal(RisingTop), 0);
  for (const DiagonalLine line : {RisingTop, FallingTop, RisingBottom, FallingBottom}) {
    u16* const lengths = diagonal(line);
    for (i32 i = 0; i < side_; i++) lengths[i] = lengths[2 * side_ - 2 - i] = u16(i + 1);
  }
}

void InkRaster::scanAxes() {
  u16 *const rowRuns = axis(RowRuns), *const columnRuns = axis(ColumnRuns);
  u16 *const left = axis(Left), *const top = axis(Top), *const right = axis(Right), *const bottom = axis(Bottom);
  const i32 last = side_ - 1;
  for (const auto [x, y] : pixels_) {
    const u8* const cell = cellAt(x, y);
    if (!cell[1]) rowRuns[y]++;
    columnRuns[x] += !cell[-rowLength()];
    lower(left[y], x);
    lower(top[x], y);
    lower(right[y], last - x);
    lower(bottom[x], last - y);
  }
}

/// Rising diagonals have the same x + y, falling ones the same x - y. Where two pixels touch at a corner only, the
/// diagonal that passes between them is crossed as well.
void InkRaster::scanDiagonals() {
  u16 *const risingRuns = diagonal(RisingRuns), *const fallingRuns = diagonal(FallingRuns);
  u16 *const risingTop = diagonal(RisingTop), *const fallingTop = diagonal(FallingTop);
  u16 *const risingBottom = diagonal(RisingBottom), *const fallingBottom = diagonal(FallingBottom);
  const i32 last = side_ - 1;
  for (const auto [x, y] : pixels_) {
    const u8 *const cell = cellAt(x, y), *const below = cell + rowLength();
    const i32 rising = x + y, falling = x - y + last;
    lower(risingTop[rising], std::min<i32>(y, last - x));
    lower(risingBottom[rising], std::min<i32>(x, last - y));
    lower(fallingTop[falling], std::min(x, y));
    lower(fallingBottom[falling], last - std::max(x, y));
    if (!below[-1]) {
      risingRuns[rising]++;
    } else if (!below[0] && !cell[-1]) {
      fallingRuns[falling - 1]++;
      lower(fallingTop[falling - 1], std::min(x - 1, i32(y)));
      lower(fallingBottom[falling - 1], last - std::max(i32(x), y + 1));
    }
    if (!below[1]) {
      fallingRuns[falling]++;
    } else if (!below[0] && !cell[1]) {
      risingRuns[rising + 1]++;
      lower(risingTop[rising + 1], std::min<i32>(y, last - 1 - x));
      lower(risingBottom[rising + 1], std::min<i32>(x, last - 1 - y));
    }
  }
}

void InkRaster::writeFeatures(i32 one, i16* out) {
  startLines();
  scanAxes();
  if (diagonals_) scanDiagonals();

  const auto write = [&](i32 feature) { *out++ = i16(std::clamp(feature, -one, one)); };
  const i32 runWeight = 2 * one / (4 * zoneSize_), depthWeight = 2 * one / (zoneSize_ * side_);
  const i32 diagonalRunWeight = 2 * one / (8 * zoneSize_), diagonalDepthWeight = one / zoneSize_;
  for (i32 line = 0; line < AxisLineCount; line++) {
    const bool isRuns = line < Left;
    const u16* values = axis(AxisLine(line));
    for (i32 zone = 0; zone < zoneCount_; zone++) {
      i32 sum = 0;
      for (i32 i = 0; i < zoneSize_; i++) sum += *values++;
      write(sum * (isRuns ? runWeight : depthWeight) - one);
    }
    if (!diagonals_) continue;

    // There is one diagonal less than the zones have room for: the middle one counts in two.
    values = diagonal(DiagonalLine(line));
    for (i32 zone = 0; zone < zoneCount_; zone++) {
      const bool firstHalf = zone < zoneCount_ / 2;
      const i32 begin = std::max(2 * zoneSize_ * zone - !firstHalf, 0);
      i32 sum = 0;
      const i32 end = std::min(begin + 2 * zoneSize_, 2 * side_ - 1);
      for (i32 i = begin; i < end; i++) {
        const u32 length = u32(firstHalf ? i + 1 : 2 * side_ - 1 - i);
        sum += isRuns ? values[i] : i32(u64(values[i] * 256u) * reciprocals_[length] / ReciprocalOne);
      }
      write(isRuns ? sum * diagonalRunWeight - one : (diagonalDepthWeight * sum >> 8) - one);
    }
  }
}

}  // namespace tavorine
