/*
 * Has the cuts of a group's strokes found and writes the whole ink anew with the cut points in it.
 * A cut's position counts the points inserted up to it in its stroke, so pieceAt needs the rebuilt
 * ink. The new ink is committed last, so a failure on the way leaves the old one in place.
 */
#include "hypothesis_models/cutters/stroke_cuts.h"

#include <cfloat>

#include "hypothesis_models/cutters/stroke_scan.h"
#include "hypothesis_models/shared/ink_rebuilder.h"
#include "hypothesis_models/shared/lattice_ink.h"

namespace tavorine {
namespace {

/// Strokes that end well behind the ink before them are dots and bars, and stay whole.
class WritingFront {
 public:
  explicit WritingFront(f32 lineHeight) : margin_(0.3f * lineHeight) {}

  // Compares before it moves the front, or a stroke would always reach itself. A line height of
  // 100 gives a margin of 30: after ink up to x = 500, a rightward stroke ending at 480 reaches
  // the front, one ending at 460 does not.
  bool isReachedBy(const Box& stroke, bool rightToLeft) {
    const bool reached = rightToLeft ? stroke.minX < minLeft_ + margin_ : stroke.maxX > maxRight_ - margin_;
    minLeft_ = std::min(minLeft_, stroke.minX);
    // A leftward stroke resets the right edge, so the next rightward stroke reaches the front
    // wherever it ends.
    maxRight_ = rightToLeft ? -FLT_MAX : std::max(maxRight_, stroke.maxX);
    return reached;
  }

 private:
  const f32 margin_;
  f32 minLeft_ = FLT_MAX, maxRight_ = -FLT_MAX;
};

f32 squaredDistance(Point<f32> a, Point<f32> b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

/// A new point stands for the nearer one of its old neighbours.
bool copyWithInsertedPoints(Context& ctx, InkRebuilder& rebuilder, const WideSequenceList& old, u32 stroke,
                            std::span<const InsertedPoint> inserted) {
  if (!rebuilder.openStroke(ctx)) return false;
  const u32 first = old.startOf(stroke), end = old.ends[stroke];
  u32 copied = first;
  // The indices must not fall. Two new points behind the same old one stay in order, as the second
  // finds nothing left to copy.
  for (const auto& [point, index] : inserted) {
    const u32 before = first + index, after = before + 1;
    const bool nearerAfter =
        after < end && squaredDistance(point, old.points[after]) < squaredDistance(point, old.points[before]);
    if (!rebuilder.copyPoints(ctx, std::exchange(copied, after), after) ||
        !rebuilder.appendPoint(ctx, point, nearerAfter ? after : before)) {
      return false;
    }
  }
  return rebuilder.copyPoints(ctx, copied, end);
}

}  // namespace

bool StrokeCutter::buildStrokeCuts(Context& ctx, const ProcessedInkView& view, u32 group,
                                   const StrokeCutParameters& parameters) {
  strokeCuts_.clear();
  if (!cutStrokes(ctx, view, group, parameters)) {
    // Cuts gathered before the failure would point into an ink that was never committed.
    strokeCuts_.clear();
    return false;
  }
  dropShortCrestsBetweenCuts();
  return true;
}

bool StrokeCutter::cutStrokes(Context& ctx, const ProcessedInkView& view, u32 groupIndex,
                              const StrokeCutParameters& parameters) {
  const InkSegment& group = *view.segment(ctx, groupIndex);
  const LineMetrics* line = requireLine(ctx, view, groupIndex);
  if (!line) return false;
  const WideSequenceList& ink = *view.ink(ctx);
  const u32 endStroke = group.lastStroke + 1;
  const u32 firstPoint = ink.startOf(group.firstStroke), pointCount = ink.startOf(endStroke) - firstPoint;
  const Box groupBox = boundsOfPointsF32(ink.points.all().subspan(firstPoint, pointCount));

  InkRebuilder rebuilder(ink);
  if (!rebuilder.reserve(ctx, pointCount / 4) || !rebuilder.copyStrokes(ctx, 0, group.firstStroke)) return false;
  WritingFront front(line->height);
  for (u32 stroke = group.firstStroke; stroke < endStroke; stroke++) {
    const std::span<const Point<f32>> points = ink.sequence(stroke);
    insertedPoints_.clear();
    // The scan takes the number of points minus one as its step count, which would wrap for an
    // empty stroke.
    if (!points.empty()) {
      if (!strokeCuts_.append(ctx, {CutKind::StrokeStart, stroke, 0})) return false;
      StrokeScan scan(ctx, parameters, groupBox.maxY - groupBox.minY, stroke, points, steps_, strokeCuts_,
                      insertedPoints_);
      const bool rightToLeft = view.strokeFlag(ctx, stroke) != 0;
      // isReachedBy stands first because strokes that stay whole must move the front too.
      if (front.isReachedBy(boundsOfPointsF32(points), rightToLeft) &&
          !(rightToLeft ? scan.scanLeftward() : scan.scanRightward())) {
        return false;
      }
    }
    if (!copyWithInsertedPoints(ctx, rebuilder, ink, stroke, insertedPoints_)) return false;
  }
  return rebuilder.copyStrokes(ctx, endStroke, ink.count()) && rebuilder.commit(ctx, view);
}

// Their points stay in the ink.
void StrokeCutter::dropShortCrestsBetweenCuts() {
  // Goes backwards, since a removal shifts only cuts already looked at. With fewer than three
  // cuts, i starts at 0 and nothing is done.
  for (u32 i = std::max(strokeCuts_.count(), 2u) - 2; i >= 1; i--) {
    const auto bordersCrest = [&](const StrokeCut& cut) {
      return cut.stroke == strokeCuts_[i].stroke && (cut.kind == CutKind::ValleyRun || cut.kind == CutKind::RunEnd);
    };
    if (strokeCuts_[i].kind == CutKind::ShortCrestRun && bordersCrest(strokeCuts_[i - 1]) &&
        bordersCrest(strokeCuts_[i + 1])) {
      strokeCuts_.remove(i);
    }
  }
}

Piece StrokeCutter::pieceAt(const WideSequenceList& rebuiltInk, u32 index) const {
  const StrokeCut& cut = strokeCuts_[index];
  // The cut point belongs to both pieces: with cuts at 0 and 7 in a stroke of 12 points, the
  // ranges are 0 to 8 and 7 to 12, ends excluded.
  const bool isLast = index + 1 == strokeCuts_.count() || strokeCuts_[index + 1].stroke != cut.stroke;
  return {cut.stroke, cut.position,
          isLast ? u32(rebuiltInk.sequence(cut.stroke).size()) : strokeCuts_[index + 1].position + 1};
}

}  // namespace tavorine
