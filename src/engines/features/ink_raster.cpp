#include "engines/features/ink_raster.h"

#include "engines/features/pixel_line.h"

namespace tavorine {
namespace {

constexpr u32 ReciprocalOne = 1u << 31;

/// Lane by lane.
template <class Lanes>
Lanes least(Lanes a, Lanes b) {
  return a < b ? a : b;
}

}  // namespace

bool InkRaster::init(Context& ctx, i32 zoneCount, i32 zoneSize, bool diagonals) {
  zoneCount_ = zoneCount;
  zoneSize_ = zoneSize;
  side_ = zoneCount * zoneSize;
  diagonals_ = diagonals;
  pixels_.clear();
  const u32 lineCount = u32(firstLine(Falling) + diagonalCount() + 1);
  if (!grid_.resizeForOverwrite(ctx, u32(rowLength() * rowLength())) || !runs_.resizeForOverwrite(ctx, lineCount) ||
      !margins_.resizeForOverwrite(ctx, lineCount)) {
    return false;
  }
  std::ranges::fill(grid_, u8{0});
  if (!diagonals) return true;
  if (!reciprocals_.assign(ctx, u32(2 * side_), 0)) return false;
  for (u32 i = 1; i < reciprocals_.count(); i++) reciprocals_[i] = (ReciprocalOne + i - 1) / i;
  return true;
}

/// `shape` is called with a function that sets a pixel.
template <class Draw>
bool InkRaster::draw(Context& ctx, u32 mostPixels, Draw shape) {
  if (!pixels_.reserve(ctx, u64(pixels_.count()) + mostPixels)) return false;
  // In locals: for all that the compiler knows, writing a byte changes every member.
  Point<i16>* next = pixels_.end();
  shape([&next, origin = cellAt(0, 0), length = rowLength()](i32 x, i32 y) {
    *next = {i16(x), i16(y)};
    next += !std::exchange(origin[x + y * length], u8{1});
  });
  pixels_.resizeForOverwriteReserved(u32(next - pixels_.begin()));
  return true;
}

bool InkRaster::drawDot(Context& ctx, i32 x, i32 y) {
  const i32 left = std::clamp(x - 1, 0, side_ - 3), top = std::clamp(y - 1, 0, side_ - 3);
  return draw(ctx, 9, [=](auto set) {
    for (i32 i = 0; i < 9; i++) set(left + i % 3, top + i / 3);
  });
}

bool InkRaster::drawLine(Context& ctx, i32 x0, i32 y0, i32 x1, i32 y1) {
  return draw(ctx, u32(side_), [=](auto set) { forEachPixelOfLine(x0, y0, x1, y1, set); });
}

void InkRaster::clear() {
  u8* const origin = cellAt(0, 0);
  for (const i32 length = rowLength(); const auto [x, y] : pixels_) origin[x + y * length] = 0;
  pixels_.clear();
}

/// A run is counted at its last pixel. Where two pixels touch at a corner only, the diagonal that passes between them
/// is crossed as well, at the square of four that they lie in. Nothing here branches: ink is not predictable.
void InkRaster::scanLines() {
  const i16 side = i16(side_), last = i16(side_ - 1);
  std::ranges::fill(runs_, 0u);
  std::ranges::fill(margins_, Margins{side, side, side, side});
  u32* const runs = runs_.data();
  Margins* const margins = margins_.data();
  const auto add = [=](i32 line, Margins box, u32 endsRun) {
    runs[line] += endsRun;
    margins[line] = least(box, margins[line]);
  };
  const u8* const origin = cellAt(0, 0);
  const i32 length = rowLength(), firstColumn = firstLine(Columns), firstRising = firstLine(Rising);
  const i32 middleFalling = firstLine(Falling) + last, spare = firstRising + diagonalCount();
  for (const auto [x, y] : pixels_) {
    const u8 *const cell = origin + x + y * length, *const under = cell + length;
    const u32 left = cell[-1], right = cell[1], belowLeft = under[-1], below = under[0], belowRight = under[1];
    const Margins box = Margins{0, 0, last, last} + Margins{x, y, x, y} * Margins{1, 1, -1, -1};
    const i32 rising = firstRising + x + y, falling = middleFalling + x - y;
    add(y, box, right ^ 1);
    add(firstColumn + x, box, below ^ 1);
    add(rising, box, belowLeft ^ 1);
    add(falling, box, belowRight ^ 1);
    const u32 crossesFalling = belowLeft & ~(below | left), crossesRising = belowRight & ~(below | right);
    add(crossesFalling ? falling - 1 : spare, box - Margins{1, 0, 0, 1}, 1);
    add(crossesRising ? rising + 1 : spare + 1, box - Margins{0, 0, 1, 1}, 1);
  }
}

InkRaster::ZoneSums InkRaster::sumAxes(i32 zone) const {
  ZoneSums sums{};
  for (i32 i = zone * zoneSize_; i < (zone + 1) * zoneSize_; i++) {
    const u32 row = u32(firstLine(Rows) + i), column = u32(firstLine(Columns) + i);
    sums[0] += i32(runs_[row]);
    sums[1] += i32(runs_[column]);
    sums[2] += margins_[row][Left];
    sums[3] += margins_[column][Top];
    sums[4] += margins_[row][Right];
    sums[5] += margins_[column][Bottom];
  }
  return sums;
}

/// There is one diagonal less than the zones have room for: the middle one counts in two. Depths are in 256ths of the
/// length.
InkRaster::ZoneSums InkRaster::sumDiagonals(i32 zone) const {
  const bool firstHalf = zone < zoneCount_ / 2;
  const i32 count = diagonalCount(), begin = std::max(2 * zoneSize_ * zone - !firstHalf, 0);
  using Shares = u32 __attribute__((vector_size(16)));
  i32 risingRuns = 0, fallingRuns = 0;
  Shares shares{};
  for (i32 i = begin; i < std::min(begin + 2 * zoneSize_, count); i++) {
    const u32 rising = u32(firstLine(Rising) + i), falling = u32(firstLine(Falling) + i);
    risingRuns += i32(runs_[rising]);
    fallingRuns += i32(runs_[falling]);
    // Each end of a diagonal lies on the nearer one of two neighbouring edges; rising and falling ones take turns.
    const auto ends = [](Margins box) {
      return least(box, __builtin_shufflevector(box, box, Top, Right, Bottom, Left));
    };
    constexpr Margins ofFalling = {-1, 0, -1, 0};
    const Margins nearer = (ends(margins_[falling]) & ofFalling) | (ends(margins_[rising]) & ~ofFalling);
    const Margins depths = least(nearer, Margins{} + i16(std::min(i + 1, count - i)));
    // No depth is more than the length, so the products fit.
    const u32 reciprocal = reciprocals_[u32(firstHalf ? i + 1 : count - i)];
    shares += __builtin_convertvector(depths, Shares) * reciprocal / (ReciprocalOne / 256);
  }
  return {risingRuns, fallingRuns, i32(shares[Top]), i32(shares[Left]), i32(shares[Bottom]), i32(shares[Right])};
}

void InkRaster::writeFeatures(i32 one, i16* out) {
  scanLines();
  const i32 runWeight = 2 * one / (4 * zoneSize_), depthWeight = 2 * one / (zoneSize_ * side_);
  const i32 diagonalRunWeight = 2 * one / (8 * zoneSize_), diagonalDepthWeight = one / zoneSize_;
  const u32 stride = u32(diagonals_ ? 2 * zoneCount_ : zoneCount_);
  const auto feature = [one](i32 weighed) { return i16(std::clamp(weighed - one, -one, one)); };
  for (i32 zone = 0; zone < zoneCount_; zone++, out++) {
    const ZoneSums axes = sumAxes(zone);
    for (u32 i = 0; i < axes.size(); i++) out[i * stride] = feature(axes[i] * (i < 2 ? runWeight : depthWeight));
    if (!diagonals_) continue;
    const ZoneSums diagonals = sumDiagonals(zone);
    for (u32 i = 0; i < diagonals.size(); i++) {
      out[i * stride + u32(zoneCount_)] =
          feature(i < 2 ? diagonals[i] * diagonalRunWeight : diagonals[i] * diagonalDepthWeight >> 8);
    }
  }
}

}  // namespace tavorine
