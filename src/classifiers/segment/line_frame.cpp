/*
 * Finds the transform that makes a line of ink level and brings it to a standard body height.
 * `findLineFrame` first measures the ink, then uses a guide if there is one, the plain spread of
 * the ink if the line has few turns, and a fitted slope with two lines otherwise. Guide and fit
 * results are checked by `admits` and give way to the spread when they are out of range. `toInk`
 * leads back from the frame to the ink's own coordinates.
 */
#include "classifiers/segment/line_frame.h"

#include <cmath>

#include "core/maths/numbers.h"

namespace tavorine {

// ---- guides ----

void RuledGuide::setByGap(f32 top, f32 width, f32 gap) {
  // A guide given by lines takes precedence over a gap. Otherwise the baseline lies three quarters
  // down the gap and the body is a quarter of it: top 100 and gap 40 give baseline 130 and height
  // 10. A width or gap of zero removes the guide.
  if (mode == Lines) return;
  *this = width != 0 && gap != 0 ? RuledGuide{FromGap, 1, top + 0.75f * gap, 0, 0.25f * gap} : RuledGuide{};
}

void RuledGuide::setByLines(u32 count, f32 firstBaseline, f32 lineSpacing, f32 height) {
  // A count of zero removes only a guide of this kind, so one made from a gap survives.
  if (count != 0) {
    *this = {Lines, count, firstBaseline, lineSpacing, height};
  } else if (mode == Lines) {
    *this = {};
  }
}

// ---- frames ----

bool LineFrame::isNear(const LineFrame& earlier) const {
  // The tolerances scale with the earlier frame, so the order of the two matters. At a body height
  // of 40 the baseline may move by 5 and the height change by 4.
  return std::abs(slope - earlier.slope) <= 0.06f && std::abs(baseline - earlier.baseline) <= earlier.bodyHeight / 8 &&
         std::abs((baseline - topLine) - (earlier.baseline - earlier.topLine)) <= earlier.bodyHeight / 10;
}

Point<f32> LineFrame::toInk(Point<f32> point) const {
  // Takes off the shift and inverts the 2 by 2 part by its determinant, which must not be 0.
  const f64 a = transform[0], b = transform[1], d = transform[3], e = transform[4], determinant = a * e - b * d;
  const f64 x = f64(point.x) - f64(transform[2]), y = f64(point.y) - f64(transform[5]);
  return {f32((e * x - b * y) / determinant), f32((a * y - d * x) / determinant)};
}

namespace {

/// What the points of a line tell without any fitting.
struct LineInk {
  /// So many body heights from 0 the steps between neighbouring floats become coarser than those of the trace.
  static constexpr f32 Farthest = 1 << 20;
  static constexpr f32 TallestStroke = 100, WidestStroke = 1000;  ///< in body heights

  Box box;
  f32 mean, deviation;  ///< of y
  u32 turnCount = 0;    ///< in y, with the ends of strokes
  f32 leastHeight = 0;  ///< with a lower body the strokes would take ever so many trace points

  LineInk(Context& ctx, const WideSequenceList& ink, u32 first, u32 end) {
    const std::span<const Point<f32>> points(sequenceBegin(ink, first), sequenceEnd(ink, end - 1));
    box = boundsOfPointsF32(points);
    f64 sum = 0, squares = 0;
    for (const Point<f32>& point : points) sum += f64(point.y);
    const f64 centre = sum / f64(points.size());
    // A second pass measures from the mean, which loses less precision than subtracting large sums
    // of squares when the ink lies far from 0.
    for (const Point<f32>& point : points) squares += (f64(point.y) - centre) * (f64(point.y) - centre);
    mean = f32(centre);
    deviation = f32(ctx.maths->hostSqrt(squares / f64(points.size())));
    // With at least this body height no coordinate is more than `Farthest` body heights from 0.
    // The last term keeps it above zero for ink at the origin.
    leastHeight = std::max({-box.minX, box.maxX, -box.minY, box.maxY, 1 / Farthest}) / Farthest;
    for (u32 stroke = first; stroke < end; stroke++) addStroke(ink.sequence(stroke));
  }

  void addStroke(std::span<const Point<f32>> stroke) {
    i32 direction = 0;
    for (size_t i = 1; i < stroke.size(); i++) {
      if (stroke[i].y == stroke[i - 1].y) continue;
      const i32 now = stroke[i].y < stroke[i - 1].y ? -1 : 1;
      // The first move differs from 0 and so counts as well. Down, up, down gives 3, and the end
      // of the stroke adds one; a level stroke adds nothing.
      turnCount += std::exchange(direction, now) != now;
    }
    turnCount += direction != 0;
    const Box own = boundsOfPointsF32(stroke);
    leastHeight = std::max({leastHeight, (own.maxY - own.minY) / TallestStroke, (own.maxX - own.minX) / WidestStroke});
  }

  /// Not so for what is no number at all.
  bool admits(f32 baseline, f32 height) const {
    // Written as comparisons that must hold, so a value that is not a number fails them. Zero and
    // negative heights fail too, because `leastHeight` is positive.
    return height >= leastHeight && height <= Farthest * Farthest && std::abs(baseline) <= Farthest * height;
  }
};

/// Turns the ink about (0, baseline) until the line is level, and scales it.
LineFrame levelled(Context& ctx, f32 baseline, f32 height, f32 slope) {
  const f32 cosine = f32(1 / ctx.maths->hostSqrt(1 + f64(slope) * f64(slope)));
  // The sign is opposite to that of the slope, which turns the line back to level.
  const f32 sine = f32(ctx.maths->hostSqrt(1 - f64(cosine) * f64(cosine))) * (slope > 0 ? -1.0f : 1.0f);
  // The height is given vertically, the body across the slanted line: slope 0.75 has cosine 0.8,
  // so 50 becomes 40. The shift in the transform then puts (0, baseline) at the origin.
  const f32 bodyHeight = cosine * height, scale = LineFrame::BodyHeight / bodyHeight;
  return {.slope = slope,
          .bodyHeight = bodyHeight,
          .transform = {scale * cosine, scale * -sine, scale * (sine * baseline), scale * sine, scale * cosine,
                        scale * (baseline * (1 - cosine) - baseline)}};
}

LineFrame between(Context& ctx, f32 baseline, f32 topLine, f32 slope) {
  LineFrame frame = levelled(ctx, baseline, baseline - topLine, slope);
  // `levelled` does not set these two, so they are filled in here.
  frame.baseline = baseline;
  frame.topLine = topLine;
  return frame;
}

/// A flat line, such as a dash, is taken for the middle of a taller one.
LineFrame bySpread(Context& ctx, const LineInk& line) {
  const f32 width = line.box.maxX - line.box.minX, height = line.box.maxY - line.box.minY;
  // A dash 40 wide and 0 high has flatness 5 and spread 0.05 * 40 = 2, so the body reaches 10 to
  // either side of it. A lone dot takes a spread of 1.
  const f32 flatness = height == 0 ? 5 : std::clamp(width / height - 2, 1.0f, 5.0f);
  const f32 spread = width == 0 && height == 0 ? 1 : std::max(line.deviation, 0.05f * width);
  // The lower bound keeps the whole body from falling below `leastHeight`, so this fallback
  // respects the limit on small bodies by itself.
  const f32 half = std::max(flatness * spread, line.leastHeight / 2);
  return between(ctx, line.mean + half, line.mean - half, 0);
}

/// Of two equally near ones the first.
f32 nearestBaseline(const RuledGuide& guide, f32 y) {
  if (guide.lineCount <= 1 || guide.spacing == 0) return guide.baseline;
  const f64 place = (f64(y) - f64(guide.baseline)) / f64(guide.spacing);
  // Rounding half downwards picks the first of two equally near ones: with baseline 100 and
  // spacing 50 a y of 175 is at place 1.5 and gets 150. Ink below the last line gets the last.
  return guide.baseline + f32(std::min(truncateTo<u32>(std::ceil(place - 0.5)), guide.lineCount - 1)) * guide.spacing;
}

LineFrame byGuide(Context& ctx, const LineInk& line, const RuledGuide& guide) {
  const f32 baseline = nearestBaseline(guide, line.mean);
  // A guide without a height leaves it to the ink. A dot has no deviation, so its height of 0 is
  // not admitted and the spread decides.
  const f32 height = guide.bodyHeight != 0 ? guide.bodyHeight : 2 * line.deviation;
  return line.admits(baseline, height) ? levelled(ctx, baseline, height, 0) : bySpread(ctx, line);
}

}  // namespace

bool findLineFrame(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, const RuledGuide& guide,
                   const InkNormalizer& normalizer, LineFrame& frame) {
  constexpr u32 TurnsForFit = 10, TurnsForTrust = 20;
  const LineInk line(ctx, ink, first, end);
  // A guide wins however many turns there are; without one, fewer than 10 turns are too few for a
  // fit.
  if (guide.mode != RuledGuide::None || line.turnCount < TurnsForFit) {
    frame = guide.mode != RuledGuide::None ? byGuide(ctx, line, guide) : bySpread(ctx, line);
    return true;
  }

  f64 slope = 0, lines[4] = {};
  u32 turnCount = line.turnCount;
  if (!estimateInkSkew(ctx, ink, i32(first), i32(end), normalizer, slope, lines, turnCount, true)) return false;
  f64 baseline = lines[1], topLine = lines[2];
  // With few turns the fit is averaged with the plain spread and the slope is halved. For mean
  // 100, deviation 10 and a fitted baseline of 114 the result is (110 + 114) / 2 = 112.
  if (turnCount < TurnsForTrust) {
    baseline = (f64(line.mean) + baseline + f64(line.deviation)) / 2;
    topLine = (f64(line.mean) + topLine - f64(line.deviation)) / 2;
    slope /= 2;
  }
  frame = between(ctx, f32(baseline), f32(topLine), f32(slope));
  // A fit can put the top line below the baseline, which makes the height negative; this check
  // catches that as well as sizes out of range.
  if (!line.admits(frame.baseline, frame.bodyHeight)) frame = bySpread(ctx, line);
  return true;
}

}  // namespace tavorine
