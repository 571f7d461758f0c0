// Boundaries are followed from pixel to pixel through the eight neighbours (Moore tracing), with the ink on the right
// hand. The cost is one look at every pixel and a few at each pixel of a boundary.
#include "engines/images/image_ink_tracer.h"

#include <string_view>

namespace tavorine {
namespace {

/// Clockwise from the left; y grows downwards.
constexpr u32 DirectionCount = 8;
constexpr Point<i32> Steps[DirectionCount] = {{-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}};

/// The points that a pixel gives, by the direction that the walk came from (row) and the one that it leaves in
/// (column): the middles of its Left, Top, Right and Bottom edges, or its Centre. The last entry of the second row
/// falls out of the pattern; networks were trained on the outlines that it makes.
// clang-format off
constexpr std::string_view Boundary[DirectionCount][DirectionCount] = {
    {"TRB", "C",    "C",   "T",    "T",   "TR",   "TR",  "TRB"},
    {"TRB", "TRBL", "C",   "T",    "T",   "TR",   "TR",  "RCC"},
    {"RB",  "RBL",  "RBL", "C",    "C",   "R",    "R",   "RB"},
    {"RB",  "RBL",  "RBL", "RBLT", "C",   "R",    "R",   "RB"},
    {"B",   "BL",   "BL",  "BLT",  "BLT", "C",    "C",   "B"},
    {"B",   "BL",   "BL",  "BLT",  "BLT", "BLTR", "C",   "B"},
    {"C",   "L",    "L",   "LT",   "LT",  "LTR",  "LTR", "C"},
    {"C",   "L",    "L",   "LT",   "LT",  "LTR",  "LTR", "LTRB"},
};
// clang-format on

Point<i32> neighbour(Point<i32> pixel, u32 direction) {
  const Point<i32> step = Steps[direction % DirectionCount];
  return {pixel.x + step.x, pixel.y + step.y};
}

Point<f32> pointOf(Point<i32> pixel, char place) {
  const auto offset = [&](char before, char after) { return place == before ? -0.5f : place == after ? 0.5f : 0.0f; };
  return {f32(pixel.x) + offset('L', 'R'), f32(pixel.y) + offset('T', 'B')};
}

bool append(Context& ctx, WideSequenceList& ink, Point<f32> point) {
  return appendWidePointF32(ctx, ink, point.x, point.y);
}

void moveToOrigin(WideSequenceList& ink) {
  const Box box = boundsOfPointsF32(ink.points);
  for (Point<f32>& point : ink.points) point = {point.x - box.minX, point.y - box.minY};
}

}  // namespace

constinit const SingleRunInterface ImageInkTracer::singleRun = {.run = slot<&ImageInkTracer::traceImage>};
constinit const InterfaceEntry ImageInkTracer::interfaces[] = {{SingleRunInterface::interfaceId, &singleRun}, {}};

bool ImageInkTracer::init(Context& ctx, const Parameters& block) {
  constexpr u32 longestSide = 1 << 23;  // beyond it a float cannot tell the edges of a pixel apart
  const bool hasPixels = block.width != 0 && block.height != 0;
  if (!block.ink || (hasPixels && !block.image) || block.width > longestSide || block.height > longestSide) {
    return ctx.fail(ErrorBadInitArguments, &block);
  }
  settings_ = block;
  *block.ink = {};
  return true;
}

bool ImageInkTracer::isInk(Pixel pixel) const {
  return u32(pixel.x) < settings_.width && u32(pixel.y) < settings_.height &&
         settings_.image[indexOf(pixel)] == settings_.inkValue;
}

bool ImageInkTracer::traceImage(Context& ctx, Progress, void*) {
  clearWideSequenceList(*settings_.ink);
  if (!visited_.assign(ctx, u64(settings_.width) * settings_.height, 0)) return false;
  for (i32 x = 0; x < i32(settings_.width); x++) {
    for (i32 y = 0; y < i32(settings_.height); y++) {
      if (isInk({x, y}) && !isInk({x - 1, y}) && !visited_[indexOf({x, y})] && !traceBoundary(ctx, {x, y})) {
        return false;
      }
    }
  }
  moveToOrigin(*settings_.ink);
  return true;
}

/// One closed stroke: the boundary that the left edge of `start` is part of.
bool ImageInkTracer::traceBoundary(Context& ctx, Pixel start) {
  WideSequenceList& ink = *settings_.ink;
  if (!openWideSequence(ctx, ink)) return false;
  for (u32 back = DirectionCount - 1; back > 0; back--) {
    if (isInk(neighbour(start, back))) return followBoundary(ctx, start, back);
  }
  for (const char place : std::string_view("LTRBL")) {
    if (!append(ctx, ink, pointOf(start, place))) return false;
  }
  return true;
}

bool ImageInkTracer::followBoundary(Context& ctx, Pixel pixel, u32 back) {
  WideSequenceList& ink = *settings_.ink;
  const u32 first = ink.points.count();
  for (;;) {
    // The neighbour right after the one that the walk came from is known to be background.
    u32 next = back + 2;
    while (next < back + DirectionCount && !isInk(neighbour(pixel, next))) next++;
    next %= DirectionCount;

    for (const char place : Boundary[back][next]) {
      if (place == 'L') visited_[indexOf(pixel)] = 1;
      const Point<f32> point = pointOf(pixel, place);
      const bool begun = ink.points.count() > first;
      if (begun && point == ink.points.last()) continue;
      if (!append(ctx, ink, point)) return false;
      if (begun && point == ink.points[first]) return true;
    }
    pixel = neighbour(pixel, next);
    back = (next + DirectionCount / 2) % DirectionCount;
  }
}

}  // namespace tavorine
