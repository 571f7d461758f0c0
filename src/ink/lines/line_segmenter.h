// What the two segmenters share: the cheapest cut of the strokes, in the order of writing, into lines. Dynamic
// programming from the last stroke back tries each line that begins with a stroke, one stroke longer at a time, until
// it gets too thick: n L prices for n strokes and lines of at most L.
//
// `Member` sets the prices. Its `params_` name the passes and limits, and it has
//   static constexpr StepMass stepMass;
//   bool reserveExtents(Context&, u32 strokes);  void clearExtents();  void addExtents(const Box&, bool horizontal);
//   f64 gapTerm(const StrokeItem& added, const StrokeItem& before, const GrowingLine&) const;
//   f64 priceOf(const GrowingLine&) const;
//   static void describe(const StrokeItem& line, LineSegment&);
#pragma once

#include "core/object/stored_form.h"
#include "families/line_finding.h"
#include "ink/lines/intervals.h"
#include "ink/measures/stroke_measures.h"

namespace tavorine {

/// One stroke, or several taken together.
struct StrokeItem {
  Box box;
  Moments moments;
  bool hasInk() const { return moments.n != 0; }
};

struct GrowingLine {
  StrokeItem ink;
  bool horizontal;
  f64 unit;
  f64 gapCost;  ///< of the steps from each stroke to the next
};

template <class Member>
class LineSegmenter : public ParamGraph680 {
 public:
  static constexpr u32 wrongBlockError = ErrorNone;

  void reset(Context&) {
    items_.clear();
    for (Array<LineSegment>& lines : lines_) lines.clear();
  }

  bool addStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
    if (items_.empty()) firstStroke = stroke;
    const StrokePoints points = ink->sequence(stroke);
    return items_.append(
        ctx, {points.empty() ? EmptyBox : boundsOfPointsF32(points), strokeMoments(points, Member::stepMass)});
  }

  bool findLines(Context& ctx, f64, f64 size) {
    const bool horizontal = self().params_.horizontalPass, vertical = self().params_.verticalPass;
    if (!self().reserveExtents(ctx, items_.count()) || (horizontal && !lines_[1].reserve(ctx, items_.count())) ||
        (vertical && !lines_[0].reserve(ctx, items_.count()))) {
      return false;
    }
    if (horizontal) cut(true, size);
    if (vertical) cut(false, size);
    const bool both = horizontal && vertical && !items_.empty();
    horizontalChosen_ = both ? lines_[1][0].cost < lines_[0][0].cost : horizontal;
    return true;
  }

  LineSegment* firstLine(Context&) {
    return lines_[horizontalChosen_].empty() ? nullptr : lines_[horizontalChosen_].data();
  }
  u32 lineCount(Context& ctx) { return countLines(firstLine(ctx)); }
  u8 horizontalPassEnabled(Context&) { return self().params_.horizontalPass; }
  f32 lineCost(Context&) { return self().params_.lineCost; }
  void setLineCost(Context&, f32 cost) { self().params_.lineCost = cost; }

 protected:
  static constexpr Methods methodsWith(decltype(Methods::ownerValue) ownerValue) {
    return {
        .object = objectMethods<Member>(),
        .reset = slot<&LineSegmenter::reset>,
        .setStrokeClass = [](Context&, ParamGraph680*, InkGroupClass) {},
        .addStroke = slot<&LineSegmenter::addStroke>,
        .findLines = slot<&LineSegmenter::findLines>,
        .lineCount = slot<&LineSegmenter::lineCount>,
        .firstLine = slot<&LineSegmenter::firstLine>,
        .horizontalPassEnabled = slot<&LineSegmenter::horizontalPassEnabled>,
        .ownerValue = ownerValue,
        .lineCost = slot<&LineSegmenter::lineCost>,
        .setLineCost = slot<&LineSegmenter::setLineCost>,
    };
  }

 private:
  Member& self() { return static_cast<Member&>(*this); }

  /// Element i becomes the first line of the best cut of the strokes from i on.
  void cut(bool horizontal, f64 unit) {
    Array<LineSegment>& lines = lines_[horizontal];
    const u32 count = items_.count();
    lines.assignReserved(count, {});
    for (u32 first = count; first-- > 0;) {
      GrowingLine line = {items_[first], horizontal, unit, 0};
      self().clearExtents();
      for (u32 last = first; last < count; last++) {
        if (last > first && !extend(line, last, last - first - 1)) break;
        if (items_[last].hasInk()) self().addExtents(items_[last].box, horizontal);
        LineSegment* next = last + 1 < count ? &lines[last + 1] : nullptr;
        const f64 cost = self().priceOf(line) + (next ? next->cost : 0);
        if (last > first && !(cost < lines[first].cost)) continue;
        lines[first] = {.first = first, .last = last, .horizontal = horizontal, .cost = cost, .next = next};
        Member::describe(line.ink, lines[first]);
      }
    }
  }

  /// False: the line would be too long or too thick. Columns may have any length.
  bool extend(GrowingLine& line, u32 stroke, u32 extensions) {
    const auto& limits = self().params_;
    if (line.horizontal && extensions > limits.maxExtension) return false;
    const StrokeItem& added = items_[stroke];
    if (added.hasInk() && line.ink.hasInk()) {
      line.gapCost += self().gapTerm(added, items_[stroke - 1].hasInk() ? items_[stroke - 1] : line.ink, line);
    }
    unionBox(line.ink.box, added.box);
    addMoments(line.ink.moments, added.moments);
    const Interval thickness = extentAcross(line.ink.box, line.horizontal);
    return !(f64(thickness.hi - thickness.lo) > f64(limits.maxThickness) * line.unit);
  }

  Array<StrokeItem> items_;
  Array<LineSegment> lines_[2];  ///< of the vertical pass and of the horizontal one
  bool horizontalChosen_ = true;
};

}  // namespace tavorine
