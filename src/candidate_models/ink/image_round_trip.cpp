/*
 * Draws ink into a small image, traces the image back into closed outlines and maps those into
 * 16-bit coordinates. The caller fills `rasterInk` before each `run`, which places the ink,
 * renders, traces, picks the longest outlines and fits them, with the writing line carried through
 * both changes of scale. The rasterizer and the tracer hold pointers to this object's lists and
 * pixels, so it must not move after `init`.
 */
#include "candidate_models/ink/image_round_trip.h"

#include "candidate_models/ink/parameters.h"

namespace tavorine {

namespace {

// Keeps width * height within 32 bits: 4096 * 4096 is 16777216.
constexpr i32 LargestImageSide = 4096;
constexpr f64 LeastOutlineShare = 0.02;  ///< of the longest one: shorter ones are specks

// The last point is joined to the first. An outline of one point, or of none, has length 0.
f64 lengthAround(Context& ctx, std::span<const Point<f32>> outline) {
  f64 length = 0;
  for (size_t i = 0; i < outline.size(); i++) {
    const Point<f32> from = outline[i], to = outline[i + 1 == outline.size() ? 0 : i + 1];
    const f64 dx = f64(to.x - from.x), dy = f64(to.y - from.y);
    length += ctx.maths->hostSqrt(dx * dx + dy * dy);
  }
  return length;
}

}  // namespace

bool ImageRoundTrip::init(Context& ctx, const GroupModel& group, f32 side, u32 strokeLimit) {
  const i32 width = group.imageWidth, height = group.imageHeight;
  if (std::min(width, height) < 1 || std::max(width, height) > LargestImageSide) {
    return ctx.fail(ErrorBadFormat, &group);
  }
  side_ = side;
  strokeLimit_ = strokeLimit;
  if (!image_.resizeForOverwrite(ctx, u32(width * height))) return false;
  // Rounded down: a width of 64 with a scale of 0.04 gives 2.56, so a pen of 2.
  const u32 penWidth = truncateTo<u32>(f64(f32(width) * group.rasterizerScale));
  rasterizer_ = create<InkRasterizer>(ctx, InkRasterizer::Parameters{&rasterInk_, image_.data(), u32(width), width,
                                                                     height, group.rasterizerFlag, penWidth});
  if (!rasterizer_) return false;
  // Created last, because `isOn` looks at the tracer alone: it is on only when everything before
  // has succeeded.
  tracer_ = create<ImageInkTracer>(
      ctx, ImageInkTracer::Parameters{&tracedInk_, image_.data(), u32(width), u32(height), group.rasterizerFlag});
  return isOn();
}

bool ImageRoundTrip::run(Context& ctx, std::optional<WritingLine> line) {
  line = placeInImage(ctx, line);
  if (!rasterizer_->renderInk(ctx) || !tracer_->traceImage(ctx) || !chooseOutlines(ctx)) return false;
  // The bounds cover all traced points, those of dropped outlines too, so dropping a speck does
  // not shift or rescale the rest.
  const InkMapping mapping(side_, boundsOfPointsF32(tracedInk_.points), line);
  reference_ = mapping.reference();
  clearPointSequenceList(outlines_);
  for (const Outline& outline : chosen_) {
    if (!mapping.append(ctx, tracedInk_.sequence(outline.stroke), outlines_)) return false;
    // The tracer's outline does not repeat its first point; adding it at the end, as already
    // mapped, closes the stroke exactly.
    const Point<i16> first = outlines_.sequence(outlines_.count() - 1).front();
    if (!appendSequencePoint(ctx, outlines_, first.x, first.y)) return false;
  }
  return true;
}

/// The ink fills the image but for a margin of the pen's width. Gives the line in pixels.
std::optional<WritingLine> ImageRoundTrip::placeInImage(Context& ctx, std::optional<WritingLine> line) {
  const Box box = boundsOfPointsF32(rasterInk_.points);
  const f32 margin = rasterizer_->penWidth(), width = box.maxX - box.minX, height = box.maxY - box.minY;
  f32 scale = 1;
  // Guards the division; ink without width keeps scale 1. Example: image 100 by 100, pen 4, box 46
  // by 23 gives min(92 / 46, 92 / 23) = 2. With minX = 10 the x offset is 4 - 20 = -16, which puts
  // the left edge at pixel 4.
  if (width != 0) {
    scale = (f32(rasterizer_->width()) - 2 * margin) / width;
    if (height != 0) scale = std::min(scale, (f32(rasterizer_->height()) - 2 * margin) / height);
  }
  const Point<f32> offset = {margin - box.minX * scale, margin - box.minY * scale};
  rasterizer_->setRasterTransform(ctx, f64(scale), f64(scale), f64(offset.x), f64(offset.y));
  // The base is a position and takes offset and scale; the height is a length and takes the scale
  // alone.
  if (line) line = {offset.y + scale * line->base, scale * line->height};
  return line;
}

/// They keep the tracer's order.
bool ImageRoundTrip::chooseOutlines(Context& ctx) {
  if (!chosen_.resizeForOverwrite(ctx, tracedInk_.count())) return false;
  for (u32 i = 0; i < chosen_.count(); i++) chosen_[i] = {lengthAround(ctx, tracedInk_.sequence(i)), i};
  std::ranges::sort(chosen_, [](const Outline& a, const Outline& b) {
    // Equal lengths fall back to the stroke's index, so that the choice at the limit is the same
    // on every run.
    return a.length != b.length ? a.length > b.length : a.stroke < b.stroke;
  });
  u32 count = 0;
  // Testing for a length above 0 first keeps the division valid when even the longest is 0; then
  // nothing is chosen. With a longest of 200, an outline of 4 is dropped and one of 5 stays.
  while (count < std::min(chosen_.count(), strokeLimit_) && chosen_[count].length > 0 &&
         chosen_[count].length / chosen_[0].length > LeastOutlineShare) {
    count++;
  }
  chosen_.truncate(count);
  std::ranges::sort(chosen_, {}, &Outline::stroke);
  return true;
}

}  // namespace tavorine
