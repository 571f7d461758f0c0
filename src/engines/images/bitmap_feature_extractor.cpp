/*
 * Turns a range of strokes into a short row of numbers for their size, place, travel and density
 * of pixels. setStrokeRange just notes the ink and the frame of reference, so the ink must still
 * exist at the run. runBitmapFeatures checks the range and fills measures_: measurePath walks the
 * points, and countRuns draws them into bitmap_ and counts. copyBitmapFeatures scales the stored
 * measures by the frame of that run, so setting a new range does not disturb them.
 */
#include "engines/images/bitmap_feature_extractor.h"

#include <cmath>

#include "core/maths/numbers.h"
#include "engines/features/pixel_line.h"
#include "engines/matching/equal_steps.h"

namespace tavorine {
namespace {

// Both layouts must match what copyBitmapFeatures writes: 3 + 3 + 2 + 1 + 4 + 3 = 16, or 15
// without the stroke count, which the extended layout replaces by flags.
constexpr u32 PlainFeatureCount = 16;
constexpr u32 CommonFeatureCount = 15, FeaturesPerStroke = 5;  ///< of the extended layout

bool isOnePlace(const Box& box) {
  return box.maxX - box.minX + 1 == 1 && box.maxY - box.minY + 1 == 1;
}

/// The runs of set pixels among `count` that lie `step` apart.
u32 runsAlong(const u8* pixels, i32 count, size_t step, u8 stamp) {
  u32 runs = 0;
  bool before = false;
  for (i32 i = 0; i < count; i++) {
    const bool set = pixels[size_t(i) * step] == stamp;
    runs += set && !before;
    before = set;
  }
  return runs;
}

/// To -1 and 1. What is not a number, as a size of 0 over a scale of 0, becomes 0.
f32 limited(f32 value) {
  // Only a NaN differs from itself, and std::clamp would let it through.
  return value == value ? std::clamp(value, -1.0f, 1.0f) : 0;
}

}  // namespace

constinit const BitmapFeatureExtractor::Methods BitmapFeatureExtractor::table = {
    .object = objectMethods<BitmapFeatureExtractor>(),
    .setStrokeRange = slot<&BitmapFeatureExtractor::setStrokeRange>,
    .bitmapFeatureCount = slot<&BitmapFeatureExtractor::bitmapFeatureCount>,
    .copyBitmapFeatures = slot<&BitmapFeatureExtractor::copyBitmapFeatures>,
};
constinit const SingleRunInterface BitmapFeatureExtractor::singleRun = {
    .run = slot<&BitmapFeatureExtractor::runBitmapFeatures>};
constinit const InterfaceEntry BitmapFeatureExtractor::interfaces[] = {{SingleRunInterface::interfaceId, &singleRun},
                                                                       {}};

bool BitmapFeatureExtractor::init(Context& ctx, const Parameters& block) {
  // The extended layout writes 15 + 5 * 3 = 30 values even for fewer strokes, so with a smaller
  // maximum bitmapFeatureCount would promise less room than copyBitmapFeatures uses.
  if (block.width == 0 || block.height == 0 || (block.extendedLayout && block.maxGroupStrokes < DescribedStrokes)) {
    return ctx.fail(ErrorBadInitArguments, &block);
  }
  settings_ = block;
  return bitmap_.assign(ctx, u64(block.width) * block.height, 0);
}

void BitmapFeatureExtractor::setStrokeRange(Context&, const WideSequenceList* ink, u32 first, u32 end, f32 scale,
                                            f32 referenceX, f32 referenceY) {
  ink_ = ink;
  first_ = first;
  end_ = end;
  frame_ = {scale, referenceX, referenceY};
}

u16 BitmapFeatureExtractor::bitmapFeatureCount(Context&) const {
  return u16(settings_.extendedLayout ? CommonFeatureCount + FeaturesPerStroke * settings_.maxGroupStrokes
                                      : PlainFeatureCount);
}

bool BitmapFeatureExtractor::runBitmapFeatures(Context& ctx, Progress, void*) {
  if (!ink_) return ctx.fail(ErrorNotReady, this);
  if (first_ > end_ || end_ > ink_->count()) return ctx.fail(ErrorIndexOutOfRange, end_);
  const auto points = pointsOfStrokes(*ink_, first_, end_);
  const Box box = boundsOfPointsF32(points);
  measuredFrame_ = frame_;
  measures_ = {};
  measures_.whole = {box.minY, box.maxX - box.minX + 1, box.maxY - box.minY + 1, 0};
  measures_.strokeCount = end_ - first_;
  // Strokes over x 2 to 10 and 7 to 9 end with an edge of 7 in mode 0, else 10.
  measures_.edge = box.minX;
  for (u32 i = first_; i < end_; i++) {
    if (ink_->sequence(i).empty()) continue;
    const Box own = boundsOfPointsF32(ink_->sequence(i));
    measures_.edge = std::max(measures_.edge, settings_.xReferenceMode ? own.maxX : own.minX);
  }
  // Strokes on one spot have no path to average and no longer side to scale by; travel and shares
  // keep the 0 of the reset.
  if (isOnePlace(box)) {
    measures_.meanY = points.empty() ? 0 : points.front().y;
    measures_.runsPerColumn = measures_.runsPerRow = 1;
    return true;
  }
  measures_.travel = {points.back().x - points.front().x, points.back().y - points.front().y};
  measurePath(ctx);
  countRuns(box);
  return true;
}

void BitmapFeatureExtractor::measurePath(Context& ctx) {
  Measures& m = measures_;
  f32 yAlongPath = 0, yOfPoints = 0, yOfStarts = 0;
  u32 pointCount = 0, startCount = 0;
  for (u32 i = first_; i < end_; i++) {
    const auto stroke = ink_->sequence(i);
    if (stroke.empty()) continue;
    yOfStarts += stroke[0].y;
    yOfPoints += stroke[0].y;
    startCount++;
    pointCount += u32(stroke.size());
    f32 strokeLength = 0;
    for (size_t j = 1; j < stroke.size(); j++) {
      const Point<f32> p = stroke[j - 1], q = stroke[j];
      (q.y <= p.y ? m.upward : m.downward) += std::fabs(q.y - p.y);
      (q.x <= p.x ? m.leftward : m.rightward) += std::fabs(q.x - p.x);
      const f32 length = stepLength(ctx, p, q);
      strokeLength += length;
      m.whole.length += length;
      // Each step counts its middle height by its length: 10 long from y 0 to 10, then 30 long at
      // y 10, gives (50 + 300) / 40 = 8.75.
      yAlongPath += (p.y + q.y) / 2 * length;
      yOfPoints += q.y;
    }
    // The slot follows the place in the range, so an empty stroke leaves its slot at 0 instead of
    // moving later ones up.
    if (i - first_ < DescribedStrokes) {
      const Box box = boundsOfPointsF32(stroke);
      m.strokes[i - first_] = {box.minY, box.maxX - box.minX + 1, box.maxY - box.minY + 1, strokeLength};
    }
  }
  // The shares need not add up to 1: a step of 3 right and 4 down with length 5 gives 0.6 and 0.8.
  if (m.whole.length != 0) {
    for (f32* way : {&m.upward, &m.downward, &m.leftward, &m.rightward}) *way /= m.whole.length;
  }
  if (settings_.meanYMode) {
    m.meanY = yOfPoints / f32(pointCount);
  } else {
    m.meanY = m.whole.length != 0 ? yAlongPath / m.whole.length : yOfStarts / f32(startCount);
  }
}

void BitmapFeatureExtractor::nextStamp() {
  // After 255 the byte wraps to 0, the value of blank pixels. Without clearing, pixels left from
  // an earlier stamp 1 would count as set again.
  if (++stamp_ != 0) return;
  std::fill(bitmap_.begin(), bitmap_.end(), u8(0));
  stamp_ = 1;
}

/// Draws the strokes so that their longer side fills the bitmap. A stroke of one point leaves no pixel.
void BitmapFeatureExtractor::countRuns(const Box& box) {
  constexpr f32 margin = 0.000001f;
  const i32 width = settings_.width, height = settings_.height;
  const f32 scale = measures_.whole.width < measures_.whole.height ? f32(height - 1) / (box.maxY - box.minY + margin)
                                                                   : f32(width - 1) / (box.maxX - box.minX + margin);
  const auto pixelOf = [&](Point<f32> point) {
    const auto along = [&](f32 distance, i32 side) {
      // Ink 10 wide on 32 pixels is scaled by 3.1, so a distance of 4 gives 12.9 and lands on 12.
      // In a bitmap that is not square the shorter side can run past the end, and the clamp holds
      // it in the last row or column.
      return std::clamp(truncateTo<i32>(f64(scale * distance + 0.5f)), 0, side - 1);
    };
    return Point<i32>{along(point.x - box.minX, width), along(point.y - box.minY, height)};
  };

  nextStamp();
  const u8 stamp = stamp_;
  u8* const pixels = bitmap_.data();
  const size_t stride = size_t(width);
  for (u32 i = first_; i < end_; i++) {
    const auto stroke = ink_->sequence(i);
    for (size_t j = 1; j < stroke.size(); j++) {
      const Point<i32> p = pixelOf(stroke[j - 1]), q = pixelOf(stroke[j]);
      forEachPixelOfLine(p.x, p.y, q.x, q.y, [&](i32 x, i32 y) { pixels[size_t(y) * stride + size_t(x)] = stamp; });
    }
  }

  // Only the part that the strokes reach is averaged: ink of 10 by 4 in 32 by 32 pixels ends at
  // (31, 12), so the runs are shared among 32 columns and 13 rows.
  const Point<i32> last = pixelOf({box.maxX, box.maxY});
  u32 columnRuns = 0, rowRuns = 0;
  for (i32 x = 0; x <= last.x; x++) columnRuns += runsAlong(pixels + x, last.y + 1, stride, stamp);
  for (i32 y = 0; y <= last.y; y++) rowRuns += runsAlong(pixels + size_t(y) * stride, last.x + 1, 1, stamp);
  measures_.runsPerColumn = f32(columnRuns) / f32(last.x + 1);
  measures_.runsPerRow = f32(rowRuns) / f32(last.y + 1);
}

void BitmapFeatureExtractor::copyBitmapFeatures(Context& ctx, f32* to) const {
  const Measures& m = measures_;
  const f32 twice = 2 * measuredFrame_.scale, fourfold = 4 * measuredFrame_.scale;
  const auto level = [&](f32 y) { return (y - measuredFrame_.y) / fourfold; };
  const auto put = [&](std::initializer_list<f32> values) {
    for (const f32 value : values) *to++ = limited(value);
  };
  const auto putSize = [&](const Extent& e) {
    put({e.width / twice - 1, e.height / twice - 1, e.length / fourfold - 1});
  };

  // With a maximum above three strokes, the values past the 30 written stay 0.
  std::fill_n(to, bitmapFeatureCount(ctx), 0.0f);
  put({1, level(m.whole.top), level(m.meanY)});
  putSize(m.whole);
  put({m.runsPerColumn / 2 - 1, m.runsPerRow / 2 - 1});
  if (!settings_.extendedLayout) *to++ = f32(m.strokeCount) / 2;
  put({m.upward, m.downward, m.leftward, m.rightward});
  put({(m.edge - measuredFrame_.x) / fourfold, m.travel.x / twice, m.travel.y / twice});
  if (!settings_.extendedLayout) return;

  // Two strokes give -1, 1, -1; more than three give -1 throughout.
  for (u32 count = 1; count <= DescribedStrokes; count++) *to++ = m.strokeCount == count ? 1 : -1;
  for (u32 i = 0; i < DescribedStrokes; i++) {
    // A later stroke whose top is at 0 cannot be told from a missing one, and networks were trained so.
    put({i > 0 && m.strokes[i].top == 0 ? 0 : level(m.strokes[i].top)});
    // A missing stroke has extents of 0, which give -1 for each size when the scale is positive.
    putSize(m.strokes[i]);
  }
}

}  // namespace tavorine
