/*
 * Finds the cuts of one group of strokes and puts rebuilt ink, with the points inserted for them,
 * in place of the old. The strokes go into a trace, where the rules change kinds and insert points
 * one stroke at a time. What is then of a cutting kind is listed, and the ink is rebuilt from the
 * same trace, so the indices of both agree. The trace counts strokes from the start of the group.
 */
#include "hypothesis_models/cutters/recutting/recutter.h"

#include "hypothesis_models/shared/ink_rebuilder.h"

namespace tavorine {

namespace {

/// A stroke that ends so many line heights left of the ink before it was added later, and one that draws so round a
/// loop encloses something. Neither is joined writing.
constexpr f32 BackwardMargin = 0.3f, EnclosingRoundness = 0.5f;

// raiseDescenderCuts moves only a Bottom, BottomSplit or FlatSplit, so turns are marked and runs
// split before it.
void examine(StrokeRules& rules) {
  rules.markTurns();
  rules.markLoops();
  rules.splitFlatRuns();
  rules.cutLoopsAfterBottoms();
  rules.cutRepeatedLoopStarts();
  rules.cutAfterLoops();
  rules.raiseDescenderCuts();
  rules.cutLowLoopStarts();
}

}  // namespace

bool Recutter::cut(Context& ctx, const RecutParameters& parameters, const CutLimit& limit, const ProcessedInkView& view,
                   const InkSegment& group, const LineMetrics& line) {
  cuts_.clear();
  const u32 firstStroke = group.firstStroke;
  if (!trace_.load(ctx, *view.ink(ctx), firstStroke, group.lastStroke)) return false;
  f32 rightmost = std::numeric_limits<f32>::lowest();
  for (u32 stroke = 0; stroke < trace_.strokeCount(); stroke++) {
    if (trace_.size(stroke) == 0) continue;
    StrokeRules rules(ctx, parameters, trace_, stroke, line.baseline, line.height);
    const f32 right = trace_.bounds(stroke).maxX;
    // With a line height of 100 and ink up to 500, a stroke that ends at 465 is passed over, while
    // one that ends at 475 goes on to the test of its shape.
    if (!rules.hasBase() || (right > rightmost - BackwardMargin * line.height &&
                             view.shapeDescriptor(ctx, firstStroke + stroke) < EnclosingRoundness)) {
      examine(rules);
    }
    rightmost = std::max(rightmost, right);
    rules.cutBar();
    rules.clearEndZones();
    // Comes after the end zones are cleared, so that cuts already dropped there do not count
    // against the limit.
    if (!rules.limitCuts(limit)) return false;
  }
  // The ink is replaced last: if listing failed after that, the new ink would stand without its
  // cuts.
  if (!trace_.outOfMemory() && listCuts(ctx, firstStroke) && replaceInk(ctx, view, firstStroke)) return true;
  cuts_.clear();
  return false;
}

bool Recutter::listCuts(Context& ctx, u32 firstStroke) {
  for (u32 stroke = 0; stroke < trace_.strokeCount(); stroke++) {
    const std::span points = trace_.stroke(stroke);
    for (u32 at = 0; at < points.size(); at++) {
      // StrokeStart is a cutting kind too, so a start that kept it is listed and begins the first
      // piece.
      if (points[at].isCut() && !cuts_.append(ctx, {firstStroke + stroke, at})) return false;
    }
  }
  return true;
}

bool Recutter::replaceInk(Context& ctx, const ProcessedInkView& view, u32 firstStroke) const {
  const WideSequenceList& old = *view.ink(ctx);
  const u32 endStroke = firstStroke + trace_.strokeCount();
  // If the group had 40 points and the trace now holds 43, room for 3 more is needed.
  const u32 inserted = trace_.first(trace_.strokeCount()) - (old.startOf(endStroke) - old.startOf(firstStroke));
  InkRebuilder rebuilder(old);
  if (!rebuilder.reserve(ctx, inserted) || !rebuilder.copyStrokes(ctx, 0, firstStroke)) return false;
  for (u32 stroke = 0; stroke < trace_.strokeCount(); stroke++) {
    if (!rebuilder.openStroke(ctx)) return false;
    for (const TracePoint& point : trace_.stroke(stroke)) {
      if (!rebuilder.appendPoint(ctx, point.place(), point.origin)) return false;
    }
  }
  return rebuilder.copyStrokes(ctx, endStroke, old.count()) && rebuilder.commit(ctx, view);
}

}  // namespace tavorine
