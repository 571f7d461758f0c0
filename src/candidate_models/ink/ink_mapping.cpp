/*
 * Chooses one mapping for a character's ink when constructed, then applies it stroke by stroke in
 * `append`. The constructor also expresses the writing line in the same coordinates, so
 * `reference` and the appended points belong together. Either the fitter does the work, or, when
 * `unit_` is set, points are measured in line heights from the base.
 */
#include "candidate_models/ink/ink_mapping.h"

#include <cmath>

#include "candidate_models/ink/parameters.h"

namespace tavorine {

namespace {

bool applies(u8 mode, bool isNeeded) {
  return mode == InkCandidateParameters::WhenNeeded ? isNeeded : mode != InkCandidateParameters::Never;
}

}  // namespace

InkMapping::InkMapping(const InkCandidateParameters& parameters, const StrokeExtent& extent,
                       std::optional<WritingLine> line)
    : side_(parameters.inkSize) {
  const Box box = extent.bounds();
  const f32 width = box.maxX - box.minX, height = box.maxY - box.minY;
  const bool neverFits = parameters.scaleMode == InkCandidateParameters::Never &&
                         parameters.translateMode == InkCandidateParameters::Never;
  // Scaling has precedence over centring, and both over measuring in line heights; if none
  // applies, the fitter keeps its default, a plain copy.
  if (applies(parameters.scaleMode, width > side_ || height > side_ || !extent.isWhole)) {
    scaleInto(side_, box, line);
  } else if (applies(parameters.translateMode, box.minX < 0 || box.maxX > side_ || box.minY < 0 || box.maxY > side_)) {
    fitter_ = {StrokeFitter::Centre, {box.minX, box.minY}, {width / 2, height / 2}, 1};
    // Measured from the middle of the box, which becomes the origin: minY 100, height 40 and base
    // 130 give 10.
    if (line) reference_ = {truncateTo<i16>(f64(line->base - box.minY - height / 2)), roundTo<i16>(f64(line->height))};
  } else if (line && neverFits && parameters.inkSize != 0) {
    unit_ = line;
    reference_ = {0, clampTo<i16>(parameters.inkSize)};
  } else if (line) {
    reference_ = {roundTo<i16>(f64(line->base)), roundTo<i16>(f64(line->height))};
  }
  // A flat line must not round to 0, and -1 is kept for "no line".
  if (line) reference_.refHeight = std::max<i16>(reference_.refHeight, 1);
}

InkMapping::InkMapping(f32 side, const Box& box, std::optional<WritingLine> line) {
  scaleInto(side, box, line);
}

void InkMapping::scaleInto(f32 side, const Box& box, std::optional<WritingLine> line) {
  const f32 width = box.maxX - box.minX, height = box.maxY - box.minY;
  f32 scale = width == 0 || height == 0 ? 1 : std::min(side / width, side / height);
  if (line) {
    // Negative when the line lies above the box, hence `abs` below. Example: side 1000, box 200 by
    // 100 allows 5; a line height of 50 allows 20; a depth of 250 allows 4. The scale is 4 and the
    // reference is 1000 and 200.
    const f32 depth = line->base - box.minY;
    if (line->height > 0) scale = std::min(scale, side / line->height);
    if (depth != 0) scale = std::min(scale, side / std::abs(depth));
    reference_ = {roundTo<i16>(f64(depth * scale)), roundTo<i16>(f64(line->height * scale))};
  }
  fitter_ = {StrokeFitter::Scale, {box.minX, box.minY}, {}, scale};
}

bool InkMapping::append(Context& ctx, std::span<const Point<f32>> stroke, PointSequenceList& out) const {
  if (!unit_) return fitter_.fit(ctx, stroke, out);
  // With a side of 1000, a line height of 50 and a base of 300, y = 275 becomes -500. Only y is
  // shifted; x keeps its origin.
  const auto inLineHeights = [&](f32 length) { return truncateTo<i16>(f64(side_ * length / unit_->height)); };
  return openPointSequence(ctx, out) && std::ranges::all_of(stroke, [&](Point<f32> point) {
           return appendSequencePoint(ctx, out, inLineHeights(point.x), inLineHeights(point.y - unit_->base));
         });
}

}  // namespace tavorine
