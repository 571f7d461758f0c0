/*
 * Works out once, from a line's slope, base line and height, the turn and scale that the points
 * then get. The turn has to come first, because the base line and height kept here are those after
 * it.
 */
#include "ink/filters/levelling.h"

namespace tavorine {

namespace {

constexpr f32 FlatHeight = 1, HeightPerWidth = 0.15f, LeastHeight = 0.1f;

/// Writing that keeps its place turns about its middle.
Point<f32> pivotOf(const LineMetrics& line, const Box& box, const LineTarget& target) {
  if (target.normalizeSize) return {0, line.baseline};
  const f32 middle = (box.minX + box.maxX) / 2;
  return {middle, line.baseline + line.slope * middle};
}

}  // namespace

LevelTurn::LevelTurn(f32 slope, Point<f32> pivot) : pivot_(pivot) {
  // Slope 0.75 gives cosine 0.8 and sine 0.6, so a point at (4, 3) from the pivot lands at (5, 0)
  // from it.
  cosine_ = f32(1 / std::sqrt(f64(slope * slope) + 1));
  sine_ = f32(std::sqrt(f64(1 - cosine_ * cosine_)));
  if (slope <= 0) sine_ = -sine_;
}

Levelling::Levelling(const LineMetrics& line, const Box& box, const LineTarget& target, FlatLine flatLine)
    : turn_(line.slope, pivotOf(line, box, target)),
      target_(target),
      baseline_(turn_.baseline()),
      height_(turn_.cosine() * line.height) {
  if (flatLine == FlatLine::HeightFromWidth && height_ < FlatHeight) {
    height_ = HeightPerWidth * (box.maxX - box.minX);
    baseline_ -= height_ / 2;
    // Ink without any width would get height 0 here; the floor keeps the division below from
    // meeting it.
    height_ = std::max(height_, LeastHeight);
  }
  scale_ = target.height / height_;
}

void Levelling::applyTo(std::span<Point<f32>> points, LineMetrics& line) const {
  const Levelling level = *this;  // the points cannot overlap a copy, so its values stay in registers
  for (Point<f32>& point : points) point = level(point);
  line.baseline = target_.normalizeSize ? target_.baseline : baseline_;
  line.height = target_.normalizeSize ? target_.height : height_;
}

}  // namespace tavorine
