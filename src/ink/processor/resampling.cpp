// Walks each stroke at equal steps: as long as the next old point is a step or more away, a new point is set one step
// towards it. Only the two ends of a stroke stay as they are.
#include "core/maths/numbers.h"
#include "ink/processor/ink_writer.h"
#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

bool walkStroke(InkWriter& writer, u32 stroke, f64 step) {
  const WideSequenceList& ink = writer.source;
  const u32 first = ink.startOf(stroke), end = ink.ends[stroke];
  if (end - first < 2) return writer.copyStroke(stroke);
  Point<f32> here = ink.points[first];
  u32 source = first;
  if (!writer.beginStroke() || !writer.add(here, source)) return false;

  for (u32 next = first + 1; next < end; next++) {
    const Point<f32> goal = ink.points[next];
    f64 distance = chordLength(goal.x - here.x, goal.y - here.y);
    if (distance < step) continue;
    // Far from the origin a step may be too small to move a point, so they are counted. Rounding may ask for one more.
    for (u64 left = u64(truncateTo<u32>(distance / step)) + 1; left > 0 && distance >= step; left--) {
      const f32 share = f32(step / distance);
      here = {here.x + (goal.x - here.x) * share, here.y + (goal.y - here.y) * share};
      source = next;
      if (!writer.add(here, source)) return false;
      distance = chordLength(goal.x - here.x, goal.y - here.y);
    }
  }
  const u32 last = end - 1;
  return (source == last && here == ink.points[last]) || writer.add(ink.points[last], last);
}

}  // namespace

bool resampleInk(Context& ctx, ProcessedInk& ink, f32 step) {
  if (!(step > 0) || !std::isfinite(step)) return true;
  return rewriteLinedStrokes(
      ctx, ink, [step](InkWriter& writer, u32 stroke, const LineMetrics&) { return walkStroke(writer, stroke, step); });
}

}  // namespace tavorine
