/*
 * Collects the signed heights of a polygon's edges per pixel and sums them along each row to
 * decide which pixels to set. addCorner joins corners into edges, addEdge cuts these by rows, and
 * addToRow shares each piece among pixels. fill closes the outline and blanks covers_, columns_
 * and rows_ as it reads them, so it must end one polygon before the next begins.
 */
#include "engines/images/polygon_filler.h"

#include "core/maths/numbers.h"

namespace tavorine {
namespace {

constexpr i32 FractionBits = 8, One = 1 << FractionBits;

i32 toFixed(f64 pixels) {
  return truncateTo<i32>(std::clamp(pixels, -PolygonFiller::Reach, PolygonFiller::Reach) * One);
}

/// Where the pixel ends.
i64 endOf(i32 pixel) {
  return (i64(pixel) + 1) * One;
}

}  // namespace

bool PolygonFiller::init(Context& ctx, i32 width, i32 height) {
  // A width of 0 leaves no rows, so height_ becomes 0 and addEdge returns before addToRow could
  // clamp to a last pixel of -1.
  if (!covers_.assign(ctx, u64(width) * u64(height), 0) || !columns_.assign(ctx, width ? u32(height) : 0, {})) {
    return false;
  }
  width_ = width;
  height_ = i32(columns_.count());
  return true;
}

void PolygonFiller::addCorner(PlaneVector corner) {
  const Fixed next{toFixed(corner.x), toFixed(corner.y)};
  if (open_) {
    addEdge(current_, next);
  } else {
    start_ = next;
  }
  current_ = next;
  open_ = true;
}

/// Cuts the edge where it crosses rows. That is reckoned from its upper end, so it does not depend on its direction.
void PolygonFiller::addEdge(Fixed from, Fixed to) {
  if (from.y == to.y) return;
  const i32 sign = to.y > from.y ? 1 : -1;
  const Fixed top = sign > 0 ? from : to, bottom = sign > 0 ? to : from;
  const auto pointAt = [&](i64 y) {
    if (y <= top.y) return top;
    if (y >= bottom.y) return bottom;
    return Fixed{top.x + i32((bottom.x - top.x) * (y - top.y) / (bottom.y - top.y)), i32(y)};
  };
  const i32 firstRow = std::max(top.y >> FractionBits, 0), lastRow = std::min(bottom.y >> FractionBits, height_ - 1);
  if (firstRow > lastRow) return;
  rows_.include(firstRow, lastRow);
  Fixed upper = pointAt(endOf(firstRow - 1));
  for (i32 row = firstRow; row <= lastRow; row++) {
    const Fixed lower = pointAt(endOf(row));
    addToRow(row, std::min(upper.x, lower.x), std::max(upper.x, lower.x), sign * (lower.y - upper.y));
    upper = lower;
  }
}

/// Shares the cover out among the pixels from `left` to `right`. What lies left of the picture goes to the first pixel.
void PolygonFiller::addToRow(i32 row, i32 left, i32 right, i32 cover) {
  const i32 rightPixel = right >> FractionBits;
  const i32 first = std::max(left >> FractionBits, 0), last = std::clamp(rightPixel, 0, width_ - 1);
  i32* const covers = coversOf(row);
  i32 given = 0;
  for (i32 pixel = first; pixel <= last; pixel++) {
    // The cover due up to the pixel's right end; adding just its growth keeps rounding from
    // changing the total. From 128 to 640 with cover 256, due is 64, 192, 256, and the pixels get
    // 64, 128, 64.
    const i32 due = pixel >= rightPixel ? cover : i32(cover * (endOf(pixel) - left) / (right - left));
    covers[pixel] += due - given;
    given = due;
  }
  // An edge right of the picture adds no cover but still marks the last column, so that fill
  // carries the winding to the end of the row.
  columns_[u32(row)].include(std::min(first, last), last);
}

void PolygonFiller::fill(u8* image, size_t stride, u8 value) {
  if (std::exchange(open_, false)) addEdge(current_, start_);
  const Touched rows = std::exchange(rows_, {});
  for (i32 row = rows.first; row < rows.end; row++) {
    const Touched columns = std::exchange(columns_[u32(row)], {});
    i32* const covers = coversOf(row);
    u8* const pixels = image + size_t(row) * stride;
    i32 winding = 0;
    for (i32 pixel = columns.first; pixel < columns.end; pixel++) {
      // With +256 in pixel 2 and -256 in pixel 5, the sum is not zero in pixels 2 to 4, and these
      // are set.
      winding += std::exchange(covers[pixel], 0);
      if (winding != 0) pixels[pixel] = value;
    }
  }
}

}  // namespace tavorine
