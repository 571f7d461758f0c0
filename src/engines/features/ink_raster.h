// A small black-and-white picture of ink, and what can be counted in it: how many runs of pixels each row, column and
// diagonal has, and how far the first pixel lies from each of its ends. Sums over zones of neighbouring lines are the
// features. Only pixels that are set are ever visited.
#pragma once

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
  /// What is known of every row, column or diagonal.
  enum AxisLine { RowRuns, ColumnRuns, Left, Top, Right, Bottom, AxisLineCount };
  enum DiagonalLine { RisingRuns, FallingRuns, RisingTop, FallingTop, RisingBottom, FallingBottom, DiagonalLineCount };
  i32 rowLength() const { return side_ + 2; }
  u8* cellAt(i32 x, i32 y) { return grid_.data() + (x + 1) + (y + 1) * rowLength(); }
  u16* axis(AxisLine line) { return lines_.data() + line * side_; }
  u16* diagonal(DiagonalLine line) { return lines_.data() + AxisLineCount * side_ + line * (2 * side_ - 1); }
  void set(i32 x, i32 y);
  void startLines();
  void scanAxes();
  void scanDiagonals();

  i32 zoneCount_ = 0, zoneSize_ = 0, side_ = 0;
  bool diagonals_ = false;
  Array<u8> grid_;  ///< with an empty border; all 0 while nothing is drawn
  Array<u16> lines_;
  Array<u32> reciprocals_;  ///< of the lengths of diagonals, in place of a thousand divisions a picture
  Array<Point<i16>, GrowBySteps<64>> pixels_;
};

}  // namespace tavorine
