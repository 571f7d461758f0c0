// Where the host has told the lines or cells that were written into, these are the line metrics.
#include "core/maths/numbers.h"
#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

/// In shares of a cell's height, from its top.
constexpr f32 BaselineInCell = 0.75f, LineHeightInCell = 0.25f;

/// The base line of the ruled line whose middle is nearest to `y`; of two the earlier.
f32 nearestBaseline(const LineGuide& guide, f32 y) {
  if (guide.lineCount < 2 || guide.spacing == 0) return guide.firstBaseline;
  const auto baseline = [&](u32 line) { return guide.firstBaseline + f32(line) * guide.spacing; };
  const auto distance = [&](u32 line) { return std::abs(baseline(line) - guide.height / 2 - y); };
  const f64 place = (f64(y) + f64(guide.height) / 2 - f64(guide.firstBaseline)) / f64(guide.spacing);
  const u32 line = std::min(truncateTo<u32>(place), guide.lineCount - 2);
  return baseline(distance(line + 1) < distance(line) ? line + 1 : line);
}

/// Nothing can be measured by a cell without height. No later step finds one.
void forgetFlatCell(const ProcessedInk& ink, InkSegment& segment) {
  if (segment.gapGuideIndex >= 0 && !(ink.gapGuides[u32(segment.gapGuideIndex)].gap > 0)) segment.gapGuideIndex = -1;
}

/// Room was made for it.
i32 appendMetrics(ProcessedInk& ink, f32 baseline, f32 height) {
  ink.lineMetrics.appendReserved({.baseline = baseline, .height = height, .fromGuide = 1});
  return i32(ink.lineMetrics.count() - 1);
}

i32 metricsOfGroup(ProcessedInk& ink, const InkSegment& group) {
  if (group.groupClass == InkGroupClass::Text) return -1;
  if (const LineGuide* guide = lineGuideOf(ink, group); guide && guide->height > 0) {
    const Box box = boundsOfPointsF32(pointsOf(ink, group));
    return appendMetrics(ink, nearestBaseline(*guide, (box.minY + box.maxY) / 2), guide->height);
  }
  if (group.gapGuideIndex < 0) return -1;
  const GapGuide& cell = ink.gapGuides[u32(group.gapGuideIndex)];
  return appendMetrics(ink, cell.top + BaselineInCell * cell.gap, LineHeightInCell * cell.gap);
}

}  // namespace

bool makeGuideMetrics(Context& ctx, ProcessedInk& ink) {
  if (!ink.lineMetrics.reserve(ctx, u64(ink.lineMetrics.count()) + ink.segments.count())) return false;
  const LineGuide* sharedGuide = nullptr;  // typed items in a row share their metrics
  for (InkSegment& segment : ink.segments) {
    forgetFlatCell(ink, segment);
    const LineGuide* const guideBefore = std::exchange(sharedGuide, nullptr);
    if (segment.guideResolved) continue;
    if (segment.kind() == SegmentKind::StrokeGroup) {
      segment.lineIndex = metricsOfGroup(ink, segment);
    } else if (segment.kind() != SegmentKind::TypedItem) {
      continue;
    } else if ((sharedGuide = lineGuideOf(ink, segment))) {
      if (sharedGuide != guideBefore) appendMetrics(ink, sharedGuide->firstBaseline, sharedGuide->height);
      segment.lineIndex = i32(ink.lineMetrics.count() - 1);
    }
    segment.guideResolved = true;
  }
  return true;
}

}  // namespace tavorine
