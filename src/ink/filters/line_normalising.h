// What the three filters share that find the line of each group from its strokes alone and level it. They differ in
// the estimate (chord_line_filters.h, skew_line_filter.h).
#pragma once

#include "ink/filters/filter_kit.h"
#include "ink/filters/levelling.h"

namespace tavorine {

/// Parallel lines, each by its y at x = 0.
struct EstimatedLines {
  enum Line { Descender, Base, Top, Ascender };
  f64 slope = 0;
  f64 lines[4] = {};
};

/// Interface 668: the two halves of such a filter's work, for the host.
struct InkRangeOps {
  static constexpr u32 interfaceId = TypeId::InkRangeOps;
  /// Of the strokes [first, end). `lines` has four elements; those that the estimate does not know stay.
  i32 (*estimateRangeLines)(Context&, Object*, const WideSequenceList*, u32 first, u32 end, f64* slope, f64* lines);
  /// The strokes `first` to `last`.
  void (*levelStrokeRange)(Context&, Object*, WideSequenceList*, u32 first, u32 last, LineMetrics*);
};

/// Below so many extrema a fitted line is only half believed.
inline constexpr u32 ExtremaForPlainFit = 20;

/// What a simple estimate takes for a point, which has no size of its own.
enum class PointLike { WithoutWidth, WithoutWidthAndHeight };
/// For a few strokes, which show no slope: a band about the mean y that is the wider the flatter the ink.
void estimateSimpleBand(StrokePoints, PointLike, EstimatedLines&);
/// Halfway to a level band of one deviation about the mean y.
void blendWithSimpleBand(StrokePoints, EstimatedLines&);

void levelStrokes(WideSequenceList&, u32 first, u32 end, const LineTarget&, LineMetrics&);

/// `Self` has `bool estimate(Context&, const WideSequenceList&, u32 first, u32 end, u32 inputFlags, EstimatedLines&)`.
template <class Self, class Settings, class Block = Settings>
class LineNormalisingFilter : public PlainFilter<Self, Settings, Block> {
 public:
  static constexpr u32 wrongBlockError = ErrorNone;

  /// Groups that have a line already are left alone.
  bool apply(Context& ctx, ProcessedInk& ink) {
    for (InkSegment& group : ink.segments) {
      if (group.kind() != SegmentKind::StrokeGroup || group.lineIndex >= 0) continue;
      EstimatedLines found;
      if (!self().estimate(ctx, ink.ink, group.firstStroke, endStrokeOf(group), ink.inputFlags, found)) return false;
      const f64 base = found.lines[EstimatedLines::Base];
      const f32 height = f32(base - found.lines[EstimatedLines::Top]);
      if (!ink.lineMetrics.append(ctx, {f32(base), height, f32(found.slope), f32(base), height, 0})) return false;
      group.lineIndex = i32(ink.lineMetrics.count() - 1);
      levelStrokes(ink.ink, group.firstStroke, endStrokeOf(group), targetOf(this->settings_), ink.lineMetrics.last());
    }
    return true;
  }

  bool estimateRangeLines(Context& ctx, const WideSequenceList* ink, u32 first, u32 end, f64* slope, f64* lines) {
    if (first < end && end > ink->count()) return ctx.fail(ErrorIndexOutOfRange, end);
    EstimatedLines found;
    std::copy_n(lines, std::size(found.lines), found.lines);
    const bool done = self().estimate(ctx, *ink, first, std::max(first, end), 0, found);
    *slope = found.slope;
    std::ranges::copy(found.lines, lines);
    return done;
  }

  void levelStrokeRange(Context& ctx, WideSequenceList* ink, u32 first, u32 last, LineMetrics* line) {
    if (last >= ink->count()) {
      ctx.fail(ErrorIndexOutOfRange, last);
      return;
    }
    levelStrokes(*ink, first, last + 1, targetOf(this->settings_), *line);
  }

 private:
  Self& self() { return static_cast<Self&>(*this); }
};

template <class Filter>
inline constexpr InkRangeOps rangeOps = {slot<&Filter::estimateRangeLines>, slot<&Filter::levelStrokeRange>};

}  // namespace tavorine
