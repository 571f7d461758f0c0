// A small black-and-white picture of ink, and what can be counted in it: how many runs of pixels each row, column and
// diagonal has, and how far the first pixel lies from each of its ends. Sums over zones of neighbouring lines are the
// features. Only pixels that are set are ever visited.
#pragma once

#include <array>

#include "core/ink/ink_sequences.h"

namespace tavorine {

class InkRaster {
 public:
  /// The picture is zoneCount * zoneSize pixels wide and high, at least 3.
  bool init(Context&, i32 zoneCount, i32 zoneSize, bool diagonals);

  /// Drawing fails when there is no memory for the list of pixels.
  bool drawDot(Context&, i32 x, i32 y);  ///< 3 by 3 pixels
  bool drawLine(Context&, i32 x0, i32 y0, i32 x1, i32 y1);
  std::span<const Point<i16>> pixels() const { return pixels_; }
  void clear();

  i32 featureCount() const { return zoneCount_ * (diagonals_ ? 12 : 6); }
  /// Runs for every direction come first, `runFeatureCount` in all.
  i32 runFeatureCount() const { return zoneCount_ * (diagonals_ ? 4 : 2); }
  void writeFeatures(i32 one, i16* out);

  void releasePixels() { pixels_.release(); }

 private:
  /// How far the box around some pixels lies from each edge of the picture. Two boxes are joined in one instruction,
  /// and that of a line's pixels tells how far its first pixel lies from both of its ends.
  using Margins = i16 __attribute__((vector_size(8)));
  enum Edge { Left, Top, Right, Bottom };
  /// Rising diagonals have the same x + y, falling ones the same x - y.
  enum Direction { Rows, Columns, Rising, Falling };

  i32 rowLength() const { return side_ + 2; }
  u8* cellAt(i32 x, i32 y) { return grid_.data() + (x + 1) + (y + 1) * rowLength(); }
  i32 diagonalCount() const { return 2 * side_ - 1; }
  /// Where the lines of a direction begin in `runs_` and `margins_`.
  i32 firstLine(Direction direction) const { return direction == Falling ? 4 * side_ + 1 : direction * side_; }
  template <class Draw>
  bool draw(Context&, u32 mostPixels, Draw);
  void scanLines();
  /// In the order of the features: runs in two directions, then how far the first pixels lie from four sides.
  using ZoneSums = std::array<i32, 6>;
  ZoneSums sumAxes(i32 zone) const;
  ZoneSums sumDiagonals(i32 zone) const;

  i32 zoneCount_ = 0, zoneSize_ = 0, side_ = 0;
  bool diagonals_ = false;
  Array<u8> grid_;  ///< with an empty border; all 0 while nothing is drawn
  Array<u32> runs_;
  Array<Margins> margins_;
  Array<u32> reciprocals_;  ///< of the lengths of diagonals, in place of a thousand divisions a picture
  Array<Point<i16>, GrowBySteps<64>> pixels_;
};

}  // namespace tavorine
