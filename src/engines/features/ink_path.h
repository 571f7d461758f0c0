// Ink drawn to a square grid and resampled to a fixed number of points. The path runs through all strokes in writing
// order and also through the gaps between them, where the pen was up.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

struct PathPoint {
  i32 x, y;            ///< from 0 to the grid's side - 1
  bool penDown;        ///< on a stroke; strokes have a gap point between them
  i32 dx, dy, length;  ///< to the next point, in sixteenths of a grid unit
};

class InkPath {
 public:
  void init(i32 side, i32 pointCount) {
    side_ = side;
    pointCount_ = pointCount;
  }
  /// Strokes [first, end); those without points are left out. False: more than `mostStrokes`, or no memory.
  bool follow(Context&, const PointSequenceList& ink, i32 first, i32 end);
  /// Each stroke needs a point, and so does each gap between two.
  i32 mostStrokes() const { return (pointCount_ + 1) / 2; }
  void release();

  bool isDot() const { return isDot_; }  ///< all points of the ink lie in one place: there is no path
  std::span<const PathPoint> points() const { return points_; }
  i32 strokeCount() const { return strokeCount_; }
  i32 totalLength() const { return totalLength_; }

  // Where the ink lies on the grid.
  Point<i32> origin() const { return origin_; }  ///< least x and y, in the ink's units
  i32 minY() const { return box_.minY; }
  i32 maxY() const { return box_.maxY; }
  i32 width() const { return box_.maxX - box_.minX; }
  i32 height() const { return box_.maxY - box_.minY; }
  i64 yOnGrid(i32 y) const { return (i64(scale_) * (y - origin_.y) >> 10) + shift_.y; }
  i64 heightOnGrid(i32 height) const { return i64(scale_) * height >> 10; }

 private:
  struct Vertex {
    i32 x, y;
    i32 length;  ///< to the next vertex of the stroke
  };
  /// A stroke or the gap after it.
  struct Part {
    u32 begin;  ///< the stroke's first vertex
    i64 length;
    i64 left;  ///< what its points do not cover yet
    i32 pointCount;
  };
  void placeOnGrid(const BoxI16&);
  bool copyStrokes(Context&, const PointSequenceList& ink, i32 first, i32 end);
  void sharePoints(i64 length);
  PathPoint* walkStroke(const Part& stroke, PathPoint* next) const;
  PathPoint* crossGap(const Part& gap, const Vertex& to, PathPoint* next) const;

  i32 side_ = 0, pointCount_ = 0;
  bool isDot_ = false;
  i32 strokeCount_ = 0;
  i32 scale_ = 0;  ///< Q10
  Point<i32> origin_{}, shift_{};
  BoxOf<i32> box_{};
  i32 totalLength_ = 0;
  Array<Vertex> vertices_;
  Array<Part> parts_;
  Array<PathPoint> points_;
};

}  // namespace tavorine
