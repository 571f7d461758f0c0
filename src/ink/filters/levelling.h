// Turns a line of writing level and, where that is wanted, moves its base line to a target and scales it to a height.
// y grows downwards, so the height is measured from the base line towards smaller y.
#pragma once

#include "ink/processor/processed_ink.h"

namespace tavorine {

struct LineTarget {
  f32 baseline, height;
  bool normalizeSize;  ///< false: the line is only turned, and keeps its place and size
};

/// Of a filter's settings.
template <class Settings>
LineTarget targetOf(const Settings& settings) {
  return {settings.targetBaseline, settings.targetHeight, settings.normalizeSize != 0};
}

/// The turn about a point of a line that makes it level.
class LevelTurn {
 public:
  LevelTurn(f32 slope, Point<f32> pivot);
  Point<f32> operator()(Point<f32> point) const {
    const f32 x = point.x - pivot_.x, y = point.y - pivot_.y;
    return {pivot_.x + cosine_ * x + sine_ * y, pivot_.y - sine_ * x + cosine_ * y};
  }
  f32 cosine() const { return cosine_; }
  f32 baseline() const { return pivot_.y; }

 private:
  Point<f32> pivot_;
  f32 cosine_, sine_;
};

class Levelling {
 public:
  /// What becomes of a line that is less than one unit high.
  enum class FlatLine { Kept, HeightFromWidth };

  /// `box` is that of the line's ink.
  Levelling(const LineMetrics& line, const Box& box, const LineTarget& target, FlatLine);

  Point<f32> operator()(Point<f32> point) const {
    const Point<f32> turned = turn_(point);
    if (!target_.normalizeSize) return turned;
    return {scale_ * turned.x, target_.baseline + scale_ * (turned.y - baseline_)};
  }
  /// Moves the points, and tells `line` its new base line and height. Its slope and estimates stay.
  void applyTo(std::span<Point<f32>> points, LineMetrics& line) const;

 private:
  LevelTurn turn_;
  LineTarget target_;
  f32 baseline_, height_, scale_;  ///< after the turn
};

/// The tangent of an angle in degrees.
inline f32 slopeOfAngle(f32 degrees) {
  return f32(std::tan(radiansOf(degrees)));
}
inline constexpr f32 SlopeOfRightAngle = 1.6331239e16f;

/// Where the bounds cross, the upper one holds.
inline f64 boundedSlope(f64 slope, f64 least, f64 most) {
  return std::min(std::max(slope, least), most);
}

}  // namespace tavorine
