/*
 * Scores how much resampled ink doubles back on itself. The points become steps, each step gets
 * the score of its best twin, and the mean of these goes through a logistic curve. The results are
 * set only at the end, while the buffers for points and steps are reused by each call.
 */
#include "engines/matching/stroke_resampler.h"

#include <cmath>

#include "engines/matching/equal_steps.h"

namespace tavorine {
namespace {

f32 squaredDistance(Point<f32> a, Point<f32> b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

}  // namespace

constinit const StrokeResampler::Methods StrokeResampler::table = {
    .object = objectMethods<StrokeResampler>(),
    .retraceAverage = slot<&StrokeResampler::retraceAverage>,
    .retraceComplement = slot<&StrokeResampler::retraceComplement>,
    .retraceValue = slot<&StrokeResampler::retraceValue>,
    .resampleAllStrokes = slot<&StrokeResampler::resampleAllStrokes>,
    .resampleStrokes = slot<&StrokeResampler::resampleStrokes>,
};

bool StrokeResampler::init(Context& ctx, const Parameters& block) {
  if (block.pointCount < 2) return ctx.fail(ErrorBadInitArguments, &block);
  settings_ = block;
  settings_.pointCount = std::min(block.pointCount, MostPoints);
  if (block.outputLow == block.outputHigh) {
    settings_.outputLow = 0;
    settings_.outputHigh = 1;
  }
  return true;
}

bool StrokeResampler::resampleAllStrokes(Context& ctx, const WideSequenceList* ink) {
  return resampleStrokes(ctx, ink, 0, ink ? i32(ink->count()) - 1 : 0);
}

bool StrokeResampler::resampleStrokes(Context& ctx, const WideSequenceList* ink, i32 first, i32 last) {
  if (!ink) return ctx.fail(ErrorInvalidArgument);
  // Any reversed range becomes 0 to -1 and passes the check below as no strokes. Ink without
  // strokes arrives here this way, with `last` at -1.
  if (last < first) {
    first = 0;
    last = -1;
  }
  if (first < 0 || last >= i64(ink->count())) return ctx.fail(ErrorIndexOutOfRange, uintptr_t(last));
  if (!walkInEqualSteps(ctx, *ink, u32(first), u32(last + 1), settings_.pointCount, KeptStarts::LaterStrokes,
                        resampled_) ||
      !makeSteps(ctx)) {
    return false;
  }

  const Box box = boundsOfPointsF32(resampled_.points);
  const f32 size = std::max(box.maxX - box.minX, box.maxY - box.minY);
  f32 sum = 0;
  for (u32 i = 0; i < steps_.count(); i++) {
    if (steps_[i].jump) continue;
    sum += bestScore(ctx, i, size * settings_.matchRadiusFactor, size * settings_.neighbourhoodFactor);
  }
  // A jump between strokes adds no score but still counts in the divisor.
  average_ = steps_.empty() ? 0 : sum / f32(steps_.count());

  // With slope 10, offset 0.5 and outputs 0 and 1, an average of 0.5 gives 0.5, and an average of
  // 0 gives about 0.993.
  const f32 exponent = -settings_.logisticSlope * (1 - average_ - settings_.logisticOffset);
  const f64 range = f64(std::fabs(settings_.outputHigh - settings_.outputLow));
  value_ = f32(f64(settings_.outputLow) + range / (1 + ctx.maths->hostExp(f64(exponent))));
  return true;
}

bool StrokeResampler::makeSteps(Context& ctx) {
  const auto& points = resampled_.points;
  steps_.clear();
  if (!steps_.reserve(ctx, points.count())) return false;
  for (u32 i = 0, stroke = 0; i + 1 < points.count(); i++) {
    const Point<f32> p = points[i], q = points[i + 1];
    // `ends` holds the index after a stroke's last point. With ends 3 and 5, the step from point 2
    // to 3 is the jump, and the next one belongs to stroke 1.
    const bool jump = i + 1 == resampled_.ends[stroke];
    steps_.appendReserved(
        {{(p.x + q.x) / 2, (p.y + q.y) / 2}, {q.x - p.x, q.y - p.y}, stepLength(ctx, p, q), stroke, jump});
    stroke += jump;
  }
  return true;
}

/// How near and how parallel the best twin of a step is, from 0 to 1.
f32 StrokeResampler::bestScore(Context& ctx, u32 index, f32 matchRadius, f32 neighbourhood) const {
  const Step& step = steps_[index];
  const auto isNeighbour = [&](const Step& other) {
    return other.stroke == step.stroke && stepLength(ctx, step.middle, other.middle) <= neighbourhood;
  };
  // The passed-over stretch grows outward and stops at the first step that is too far off, so ink
  // of the same stroke that comes back later can still be a twin.
  u32 before = index, after = index + 1;
  while (before > 0 && isNeighbour(steps_[before - 1])) before--;
  while (after < steps_.count() && isNeighbour(steps_[after])) after++;

  f32 best = 0;
  for (const auto others : {steps_.all().first(before), steps_.all().subspan(after)}) {
    for (const Step& other : others) {
      // The negated comparison also turns away everything when the radius is 0, so the division by
      // it below is not reached.
      if (other.jump || !(squaredDistance(step.middle, other.middle) < matchRadius * matchRadius)) continue;
      // The sign and the order of directions do not matter, so a step running straight back has
      // sine 0. Steps without length give no number, which the negated comparison below rejects.
      const f32 sine = std::fabs(step.way.x * other.way.y - step.way.y * other.way.x) / (step.length * other.length);
      if (!(sine < settings_.sineLimit)) continue;
      const f32 nearness = (matchRadius - stepLength(ctx, step.middle, other.middle)) / matchRadius;
      // With a sine limit of 0.5, a sine of 0.1, a radius of 10 and a distance of 4, the score is
      // 0.8 * 0.6 = 0.48.
      const f32 score = (settings_.sineLimit - sine) / settings_.sineLimit * nearness;
      best = std::max(best, other.stroke == step.stroke ? score * settings_.sameStrokeWeight : score);
    }
  }
  return best;
}

}  // namespace tavorine
