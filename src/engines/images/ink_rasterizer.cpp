#include "engines/images/ink_rasterizer.h"

#include "core/maths/numbers.h"

namespace tavorine {
namespace {

constexpr f64 HalfTurn = PlaneVector::HalfTurn;
constexpr f64 SamePlace = 0.001;  ///< in pixels: points that are no further apart count as one
constexpr f64 Flatness = 0.125;   ///< in pixels: how far the polygon of a circle may stray from it
constexpr i32 LeastDiscSides = 6, LeastCapSides = 3;

/// Makes the outlines of strokes.
class RoundPen {
 public:
  RoundPen(Context& ctx, f64 width, PolygonFiller& outline)
      : ctx_(ctx), outline_(outline), radius_(width > 0 ? std::min(width / 2, PolygonFiller::Reach) : 0) {
    const f64 cosine = radius_ / (radius_ + Flatness);
    sideAngle_ = 2 * ctx.maths->hostAtan2(ctx.maths->hostSqrt(1 - cosine * cosine), cosine);
  }

  /// Neighbouring points of the path differ.
  void outlineStroke(std::span<const PlaneVector> path) {
    if (path.size() == 1) {
      outline_.addCorner(onCircle(path[0], 0));
      addArc(path[0], 0, 2 * HalfTurn, std::max(sidesOf(2 * HalfTurn), LeastDiscSides));
    } else if (!path.empty()) {
      addSide(path, false);
      addSide(path, true);
    }
  }

 private:
  i32 sidesOf(f64 angle) const { return truncateTo<i32>(angle / sideAngle_); }
  PlaneVector onCircle(PlaneVector centre, f64 angle) const { return centre + PlaneVector::atAngle(angle) * radius_; }

  /// The corners between the ends of an arc.
  void addArc(PlaneVector centre, f64 from, f64 angle, i32 sides) {
    for (i32 i = 1; i < sides; i++) outline_.addCorner(onCircle(centre, from + angle * i / sides));
  }

  /// A cap, and one side from there to the other end. On the inner side of a turn the outline crosses itself, which the
  /// winding rule covers up.
  void addSide(std::span<const PlaneVector> path, bool backwards) {
    const auto pointAt = [&](size_t i) { return path[backwards ? path.size() - 1 - i : i]; };
    f64 angleBefore = 0;
    for (size_t i = 0; i + 1 < path.size(); i++) {
      const PlaneVector from = pointAt(i), to = pointAt(i + 1);
      const PlaneVector outward{to.y - from.y, from.x - to.x};
      const f64 angle = outward.angle(ctx_);
      if (i == 0) {
        const PlaneVector inward{from.y - to.y, to.x - from.x};
        addArc(from, inward.angle(ctx_), HalfTurn, std::max(sidesOf(HalfTurn), LeastCapSides));
      } else {
        // Where the pen turns straight back, the forward side makes the round.
        const f64 turn = angle < angleBefore ? angle - angleBefore + 2 * HalfTurn : angle - angleBefore;
        if (backwards ? turn < HalfTurn : turn <= HalfTurn) addArc(from, angleBefore, turn, sidesOf(turn));
      }
      const PlaneVector offset = outward * radius_ / outward.length(ctx_);
      outline_.addCorner(from + offset);
      outline_.addCorner(to + offset);
      angleBefore = angle;
    }
  }

  Context& ctx_;
  PolygonFiller& outline_;
  f64 radius_;
  f64 sideAngle_;  ///< of one side of a circle's polygon
};

}  // namespace

constinit const InkRasterizer::Methods InkRasterizer::table = {
    .object = objectMethods<InkRasterizer>(),
    .setRasterTransform = slot<&InkRasterizer::setRasterTransform>,
    .setPenWidth = slot<&InkRasterizer::setPenWidth>,
};
constinit const SingleRunInterface InkRasterizer::singleRun = {.run = slot<&InkRasterizer::renderInk>};
constinit const InterfaceEntry InkRasterizer::interfaces[] = {{SingleRunInterface::interfaceId, &singleRun}, {}};

bool InkRasterizer::init(Context& ctx, const Parameters& block) {
  const bool hasPixels = block.width != 0 && block.height != 0;
  if (!block.ink || block.width < 0 || block.height < 0 || block.stride < u32(block.width) ||
      (hasPixels && !block.image)) {
    return ctx.fail(ErrorBadInitArguments, &block);
  }
  settings_ = block;
  penWidth_ = f32(block.penWidth);
  clearWideSequenceList(*block.ink);
  return filler_.init(ctx, block.width, block.height);
}

void InkRasterizer::setRasterTransform(Context&, f64 xScale, f64 yScale, f64 xOffset, f64 yOffset) {
  scale_ = {xScale, yScale};
  offset_ = {xOffset, yOffset};
}

bool InkRasterizer::renderInk(Context& ctx, Progress, void*) {
  if (settings_.width == 0) return true;
  for (i32 row = 0; row < settings_.height; row++) {
    std::fill_n(settings_.image + size_t(row) * settings_.stride, settings_.width, Background);
  }
  RoundPen pen(ctx, f64(penWidth_), filler_);
  for (u32 i = 0; i < settings_.ink->count(); i++) {
    if (!placeStroke(ctx, settings_.ink->sequence(i))) return false;
    pen.outlineStroke(path_);
    filler_.fill(settings_.image, settings_.stride, settings_.inkValue);
  }
  return true;
}

/// Points that lie nowhere, or where the one before lies, are left out.
bool InkRasterizer::placeStroke(Context& ctx, std::span<const Point<f32>> stroke) {
  path_.clear();
  if (!path_.reserve(ctx, stroke.size())) return false;
  for (const Point<f32> point : stroke) {
    const PlaneVector placed{offset_.x + f64(point.x) * scale_.x, offset_.y + f64(point.y) * scale_.y};
    if (!std::isfinite(placed.x) || !std::isfinite(placed.y)) continue;
    if (!path_.empty()) {
      const PlaneVector way = placed - path_.last();
      if (std::fabs(way.x) <= SamePlace && std::fabs(way.y) <= SamePlace) continue;
    }
    path_.appendReserved(placed);
  }
  return true;
}

}  // namespace tavorine
