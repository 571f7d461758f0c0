/*
 * Turns recognition results into one weight per stroke. Each result's scores give a share of text,
 * which is spread over the strokes its ranges touch, in proportion to the points covered. Weights
 * are sums, so they start at 0, and a separate `touched` flag tells a stroke recognised as
 * something else from one never reached.
 */
#include "ink/filters/stroke_weights.h"

#include "ink/measures/result_measures.h"

namespace tavorine {

namespace {

/// Of the scores of its candidates.
f32 shareOfText(Context& ctx, const HostAlphabet* alphabet, const SegmentResult& result) {
  // Without an alphabet all scores go to `other`, and the share is 0. Scores of 3 for text and 1
  // for other labels give 0.75.
  f32 text = 0, other = 0;
  for (u32 i = 0, count = candidateCountOf(result); i < count; i++) {
    (alphabet && alphabet->countsAsText(ctx, result.labels[i]) ? text : other) += result.scores[i].score;
  }
  return text + other != 0 ? text / (text + other) : text;
}

/// Each stroke gets the share for as much of it as the range covers.
void spreadShare(ProcessedInk& ink, const ResultItem& range, f32 share, Array<u8>& touched) {
  const u32 first = pointIndexOf(ink.ink, range.start), end = pointIndexOf(ink.ink, range.end) + 1;
  for (u32 stroke = range.start.input; stroke <= range.end.input && stroke < ink.strokeCount(); stroke++) {
    const u32 strokeStart = ink.ink.startOf(stroke), strokeEnd = ink.ink.ends[stroke];
    const u32 from = std::max(first, strokeStart), to = std::min(end, strokeEnd);
    const bool inside = stroke != range.start.input && stroke != range.end.input;
    // If a range covers the last 4 of a stroke's 10 points, a share of 0.75 adds 0.3. The test
    // skips empty overlaps, and with them a division by an empty stroke's length.
    if (from < to) ink.strokeWeights[stroke] += inside ? share : share * f32(to - from) / f32(strokeEnd - strokeStart);
    touched[stroke] = true;
  }
}

}  // namespace

bool InkFilter672::apply(Context& ctx, ProcessedInk& ink) {
  if (ink.processingDisabled) return true;
  Array<u8> touched;
  if (!touched.resize(ctx, ink.strokeCount()) || !ink.strokeWeights.assign(ctx, ink.strokeCount(), 0)) return false;
  for (const InkSegment& segment : ink.segments) {
    if (segment.kind() != SegmentKind::StrokeGroup) continue;
    for (const SegmentResult& result : resultsOf(ink, segment)) {
      const f32 share = shareOfText(ctx, ink.symbolSet, result);
      for (const ResultItem& range : result.ranges) spreadShare(ink, range, share, touched);
    }
  }
  for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) {
    if (!touched[stroke]) ink.strokeWeights[stroke] = 1;
  }
  return true;
}

constinit const InkFilter672::Methods InkFilter672::table = filterMethods<InkFilter672>();
constinit const InterfaceEntry InkFilter672::interfaces[] = {storable<InkFilter672>, {}};

}  // namespace tavorine
