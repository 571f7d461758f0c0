/*
 * Strokes are collected one by one, grouped by the wrapped assembler's segmenter and joined into
 * text lines by `cut_`, which asks `Price` what a line would cost. `Price` selects the line's
 * strokes in the engine's detectors, lets `markRanges` flag the segments that lie by a mark, and
 * hands these flags to the wrapped assembler's cost function. A stroke has the same index in
 * `strokes_`, in the segments and in the detectors, so all of them must be filled in the same
 * order.
 */
#include "ink/analysis/marked_line_assembler.h"

#include "ink/lines/drift_line_assembler.h"

namespace tavorine {

namespace {

constexpr u32 MostStrokesInLine = 160;  ///< unless one segment has more
constexpr f64 MarkDistance = 1.7;       ///< in sizes of the writing
constexpr f64 NoMemory = -1;            ///< as a price

template <auto Member, class Result, class... Arguments>
Result onStrokeInfo(Context& ctx, ParamGraph682* self, Arguments... arguments) {
  // `StrokeInfo` is not derived from `ParamGraph682`, so the way from one to the other leads
  // through `Object`. This holds only if the object behind the pointer really is a `StrokeInfo`.
  return (static_cast<StrokeInfo*>(static_cast<Object*>(self))->*Member)(ctx, arguments...);
}

}  // namespace

constinit const StrokeInfo::Methods StrokeInfo::table = {
    .object = objectMethods<StrokeInfo>(),
    .reset = &onStrokeInfo<&StrokeInfo::reset>,
    .setStrokeClass = &onStrokeInfo<&StrokeInfo::setStrokeClass>,
    .addStroke = &onStrokeInfo<&StrokeInfo::addStroke>,
    .assembleLines = &onStrokeInfo<&StrokeInfo::assembleLines>,
    .textLineCount = &onStrokeInfo<&StrokeInfo::textLineCount>,
    .firstTextLine = &onStrokeInfo<&StrokeInfo::firstTextLine>,
    .segmenter = &onStrokeInfo<&StrokeInfo::segmenter>,
};

/// The price of a text line that grows by one segment at a time.
struct StrokeInfo::Price {
  void begin(u32 segment) {
    first = segment;
    strokes = 0;
    self.engine_->detectors().clearSelection(ctx);
  }

  // `last` must rise by one from `first`, since count and selection only grow. A first segment of
  // 200 strokes is priced, but nothing can join it; 100 and 60 strokes fit together, 100 and 61 do
  // not.
  bool extend(u32 last, f64& cost) {
    const std::span<const LineSegment> all = self.cut_.segments();
    strokes += all[last].last - all[last].first + 1;
    if (failed || (last > first && strokes > MostStrokesInLine)) return false;
    self.engine_->detectors().selectStrokes(ctx, all[last].first, all[last].last, all[last].horizontal);
    // Rewrites the flags from `first` to `last` before they are read, as a line priced earlier may
    // have left others there.
    self.markRanges(ctx, first, last);
    const auto lineCost =
        self.cut_.horizontal() ? &ParamGraph682::horizontalLineCost : &ParamGraph682::verticalLineCost;
    cost = (self.wrapped_->*lineCost)(ctx, ink, all.data(), first, last, self.leftOut_.data(), self.cut_.unit());
    // `begin` does not clear this, so no further line is priced after a failure.
    failed = cost == NoMemory;
    return !failed;
  }

  Context& ctx;
  StrokeInfo& self;
  const ProcessedInk& ink;
  u32 first = 0, strokes = 0;
  bool failed = false;
};

bool StrokeInfo::init(Context& ctx, const Parameters& block) {
  if (!ctx.isInstanceOf(block.engine, AnalysisEngine::typeId) ||
      (block.wrapped && !ctx.isInstanceOf(block.wrapped, ParamGraph682::familyId))) {
    return ctx.fail(ErrorArgumentMismatch, &block);
  }
  wrapped_ = block.wrapped;
  segmenter_ = wrapped_ ? wrapped_->segmenter(ctx) : nullptr;
  engine_ = block.engine;
  return true;
}

void StrokeInfo::reset(Context& ctx) {
  if (segmenter_) segmenter_->reset(ctx);
  strokes_.clear();
  ink_ = nullptr;
}

void StrokeInfo::setStrokeClass(Context& ctx, InkGroupClass strokeClass) {
  if (segmenter_) segmenter_->setStrokeClass(ctx, strokeClass);
}

bool StrokeInfo::addStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
  if (!segmenter_) return true;
  // Room is made first: once the segmenter has taken the stroke, appending needs no more memory,
  // and the indices of both stay equal.
  if (!strokes_.reserve(ctx, u64(strokes_.count()) + 1) || !segmenter_->addStroke(ctx, ink, stroke)) return false;
  const StrokePoints points = ink->sequence(stroke);
  strokes_.appendReserved({stroke, strokeMoments(points, StepMass::AlongTheStep), boundsOfPointsF32(points)});
  // All strokes are later read from this one list, so between two resets they must come from the
  // same ink.
  ink_ = ink;
  return true;
}

bool StrokeInfo::assembleLines(Context& ctx, ProcessedInk& ink, u32 guideCount, f64 guideOrigin, f64 guideSpacing) {
  if (!segmenter_) return true;
  const bool ownLineCost = guideCount != 0 && ctx.isInstanceOf(wrapped_, TypeId::DriftLineAssembler);
  // `marks_` gets room for every stroke, which lets `markRanges` append without a check.
  if (!cut_.findSegments(ctx, *segmenter_, ink, {guideCount, guideOrigin, guideSpacing},
                         ownLineCost ? &LineCostWithGuides : nullptr) ||
      !marks_.reserve(ctx, strokes_.count()) || !leftOut_.assign(ctx, cut_.segments().size(), 0)) {
    return false;
  }
  engine_->detectors().clearStrokes(ctx);
  for (const SegmenterStroke& each : strokes_) {
    if (!engine_->detectors().appendStroke(ctx, ink_, each.stroke)) return false;
  }
  Price price = {ctx, *this, ink};
  // A false from `extend` may just mean a line that is too long, so `failed` has to tell that
  // memory ran out.
  return cut_.cut(ctx, price) && !price.failed;
}

/// From the lowest segment up, so that each meets the marks below it.
void StrokeInfo::markRanges(Context& ctx, u32 first, u32 last) {
  const bool seeksMarks = engine_->settings().weighsMarks() && engine_->settings().isOn(CorrectionParameter);
  marks_.clear();
  // Compares before it counts down, so `first` may be 0: from 2 to 4 it visits 4, 3 and 2.
  for (u32 k = last + 1; k-- > first;) {
    const LineSegment& segment = cut_.segments()[k];
    Box box = EmptyBox;
    Moments moments = {};
    for (u32 stroke = segment.first; stroke <= segment.last; stroke++) {
      if (seeksMarks && engine_->detectors().scoreStroke(ctx, stroke, nullptr, cut_.unit()) < MarkCostLimit) {
        marks_.appendReserved(stroke);
      } else {
        unionBox(box, strokes_[stroke].box);
        addMoments(moments, strokes_[stroke].moments);
      }
    }
    // A segment of marks alone has no moments and is never left out.
    leftOut_[k] = moments.n > 0 && liesByMark(segment, box, moments);
  }
}

/// Box and moments are those of the segment's strokes that are no marks themselves.
bool StrokeInfo::liesByMark(const LineSegment& segment, const Box& box, const Moments& moments) const {
  const auto centreOf = [this](const Moments& m) { return cut_.horizontal() ? momentMeanY(m) : momentMeanX(m); };
  return std::ranges::any_of(marks_, [&](u32 index) {
    const SegmenterStroke& mark = strokes_[index];
    // The mark must have been added no later than the segment's first stroke, for a correction
    // follows its mark. In horizontal writing of size 20, a segment centred at 100 takes marks
    // whose centre is less than 134. The boxes must overlap, and touching is not enough.
    return index <= segment.first && centreOf(mark.moments) < centreOf(moments) + MarkDistance * cut_.unit() &&
           box.minX < mark.box.maxX && box.maxX > mark.box.minX;
  });
}

}  // namespace tavorine
