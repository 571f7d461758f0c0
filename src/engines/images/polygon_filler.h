// Fills polygons by the non-zero winding rule, in two levels. Each edge leaves in the pixels that it crosses the height
// that it covers there, with the sign of its direction; a pixel is inside when these covers, summed from the left up to
// and with itself, are not zero. An edge costs the pixels of the picture that it crosses, however far it reaches out.
#pragma once

#include "core/array.h"
#include "engines/plane.h"

namespace tavorine {

class PolygonFiller {
 public:
  /// Corners further out than this many pixels are drawn in.
  static constexpr f64 Reach = 1 << 21;

  bool init(Context&, i32 width, i32 height);

  /// The next corner, in pixels. It is kept to 1 / 256 of a pixel.
  void addCorner(PlaneVector);
  /// Closes the polygon, sets the pixels inside it and forgets it.
  void fill(u8* image, size_t stride, u8 value);

 private:
  using Fixed = Point<i32>;
  /// From `first` to before `end`.
  struct Touched {
    i32 first = INT32_MAX, end = 0;
    void include(i32 from, i32 to) { *this = {std::min(first, from), std::max(end, to + 1)}; }
  };
  void addEdge(Fixed from, Fixed to);
  void addToRow(i32 row, i32 left, i32 right, i32 cover);
  i32* coversOf(i32 row) { return covers_.data() + size_t(row) * size_t(width_); }

  i32 width_ = 0, height_ = 0;
  Array<i32, GrowExactly> covers_;  ///< of each pixel; all 0 between polygons
  Array<Touched, GrowExactly> columns_;
  Touched rows_;
  Fixed start_{}, current_{};
  bool open_ = false;
};

}  // namespace tavorine
