/*
 * Goes through the runs of adjacent cells and cuts each stroke of a run against the cells of that
 * run alone. For each point, plan stores the cost and start of the best last piece ending there;
 * cut then follows those starts back from the last point and turns each boundary into a record.
 * Only x counts, so height has no influence on the cuts.
 */
#include "ink/analysis/guide_cuts.h"

#include "ink/lines/line_spread.h"

namespace tavorine {

namespace {

constexpr f64 UsualFee = 0.16, WithoutACell = 1000;

using Cells = std::span<const InkSegment>;

bool isCell(const InkSegment& segment) {
  const bool isCharacter = segment.kind() == SegmentKind::StrokeGroup && segment.groupClass == InkGroupClass::Character;
  return (isCharacter || segment.kind() == SegmentKind::GroupSeparator) && segment.gapGuideIndex >= 0;
}

class GuideCutter {
 public:
  GuideCutter(Context& ctx, const ProcessedInk& ink, f64 fee) : ctx_(ctx), ink_(ink), fee_(fee) {}

  bool cut(u32 stroke, Cells cells, AnalysisResults& results) {
    const StrokePoints points = ink_.ink.sequence(stroke);
    if (points.empty()) return true;
    if (!plan(points, cells)) return false;
    const u32 firstResult = results.count();
    // The walk meets the cuts from last to first: with pieces starting at 0, 3 and 6 it yields 6,
    // then 3. Hence the reversal of the new records below.
    for (u32 start = pieces_.last().start; start > 0; start = pieces_[start - 1].start) {
      AnalysisResult record = {.kind = GuideCutKind, .score = 1};
      const ResultItem around = {startPositionOf(ink_, stroke, start - 1), endPositionOf(ink_, stroke, start)};
      if (!record.items.append(ctx_, around) || !results.append(ctx_, std::move(record))) return false;
    }
    std::reverse(results.begin() + firstResult, results.end());
    return true;
  }

 private:
  struct LastPiece {
    f64 cost;  ///< with those before it
    u32 start;
  };

  bool plan(StrokePoints points, Cells cells) {
    if (!pieces_.assign(ctx_, points.size(), {std::numeric_limits<f64>::max(), 0})) return false;
    for (u32 first = 0; first < points.size(); first++) {
      f32 lo = points[first].x, hi = lo;
      f64 misfit = misfitOf(lo, hi, cells);
      for (u32 last = first; last < points.size(); last++) {
        if (const f32 x = points[last].x; x < lo || x > hi) {
          (x < lo ? lo : hi) = x;
          misfit = misfitOf(lo, hi, cells);
        }
        // The cost at first - 1 is final by now, since every start up to that point has been
        // tried. Of equal costs the earliest start stays.
        const f64 total = fee_ + misfit + (first > 0 ? pieces_[first - 1].cost : 0);
        if (total < pieces_[last].cost) pieces_[last] = {total, first};
      }
    }
    return true;
  }

  f64 misfitOf(f64 lo, f64 hi, Cells cells) const {
    // Without a usable cell each piece costs this much, so a further cut only adds cost and the
    // stroke stays whole.
    f64 least = WithoutACell;
    for (const InkSegment& cell : cells) {
      const GapGuide& guide = ink_.gapGuides[u32(cell.gapGuideIndex)];
      const f64 x = guide.x, width = guide.width;
      if (width == 0) continue;
      // Overhang is measured in cell widths: for a cell from 100 to 150, a piece from 90 to 160
      // costs 0.2² + 0.2² = 0.08.
      const f64 left = std::max(0.0, (x - lo) / width), right = std::max(0.0, (hi - (x + width)) / width);
      least = std::min(least, squared(left) + squared(right));
    }
    return least;
  }

  Context& ctx_;
  const ProcessedInk& ink_;
  f64 fee_;
  Array<LastPiece> pieces_;  ///< for each point: of the best cut up to it
};

}  // namespace

bool findGuideCuts(Context& ctx, const ProcessedInk& ink, f32 parameter, AnalysisResults& results) {
  // At parameter 1 the exponentials cancel and the fee is 0.16, so an overhang on one side must
  // exceed 0.4 widths before one more piece pays.
  GuideCutter cutter(ctx, ink, ctx.maths->hostExp(-f64(parameter)) * UsualFee * ctx.maths->hostExp(1));
  for (const InkSegment *next = ink.segments.begin(), *end = ink.segments.end(); next != end;) {
    const InkSegment* first = std::find_if(next, end, isCell);
    next = std::find_if_not(first, end, isCell);
    const Cells row(first, next);
    for (const InkSegment& cell : row) {
      for (u32 stroke = cell.firstStroke; stroke < endStrokeOf(cell); stroke++) {
        if (!cutter.cut(stroke, row, results)) return false;
      }
    }
  }
  return true;
}

}  // namespace tavorine
