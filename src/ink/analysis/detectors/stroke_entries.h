// What the four detectors of marks over writing share: for each stroke its box, its moments and which earlier strokes
// it crosses, and the measures that more than one of them takes. A new stroke is tried against every earlier box.
//
// Each cost is a weighted sum of such measures. There are two sets of weights: one for free writing, and one for a
// stroke with an outside value, which says how much the strokes of its box look like a character.
#pragma once

#include "ink/analysis/detectors/stroke_detector.h"
#include "ink/lines/intervals.h"
#include "ink/lines/line_spread.h"
#include "ink/measures/stroke_measures.h"

namespace tavorine {

struct CrossingLink {
  u32 earlier, crossings;
};

/// The covariance of ink, times its squared weight.
struct InkScatter {
  explicit InkScatter(const Moments& m)
      : xx(m.n * m.sumXX - m.sumX * m.sumX), yy(m.n * m.sumYY - m.sumY * m.sumY), xy(m.n * m.sumXY - m.sumX * m.sumY) {}
  f64 xx, yy, xy;
};

struct StrokeEntry {
  u32 stroke;
  Box box;
  u32 firstLink, endLink;
  Moments moments;
  f64 thinness;            ///< the variance across its main axis
  f64 pathLength, zigzag;  ///< for scribbles only
  f64 outsideValue = -1;
  bool selected;

  f64 width() const { return box.maxX - box.minX; }
  f64 height() const { return box.maxY - box.minY; }
};

/// The selected earlier strokes that a stroke crosses.
struct CrossedStrokes {
  u32 crossings = 0;
  Box box = EmptyBox;
  Moments moments = {};
};

/// The more crossings, the more of a mark.
inline f64 crossingTerm(u32 crossings) {
  return crossings > 0 ? 1 / squared(crossings) : UnlikeAMark;
}
/// The longer, the more of a mark.
inline f64 smallnessTerm(f64 length, f64 scale) {
  return length > 0 ? squared(scale) / squared(length) : UnlikeAMark;
}

class StrokeEntryDetector : public StrokeDetector {
 public:
  void clearStrokes(Context&);
  /// After a failure the entries are as they were.
  bool appendStroke(Context&, const WideSequenceList*, u32 stroke);
  void clearSelection(Context&);
  void selectStrokes(Context&, u32 first, u32 last, u8 horizontal);
  void setStrokeValue(Context&, u32 position, f32 value);

 protected:
  static constexpr u32 NoEntry = 0xFFFFFFFF;

  std::span<const CrossingLink> linksOf(const StrokeEntry& entry) const {
    return links_.all().subspan(entry.firstLink, entry.endLink - entry.firstLink);
  }
  CrossedStrokes linkedCrossings(const StrokeEntry&, u32 excluded = NoEntry) const;

  Interval along(const Box& box) const { return extentAlong(box, horizontal_); }
  f64 runExtent(const StrokeEntry& entry) const { return horizontal_ ? entry.width() : entry.height(); }
  f64 centreAcross(const Moments& moments) const { return horizontal_ ? momentMeanY(moments) : momentMeanX(moments); }
  /// From 0, when the boxes cover the same stretch of the writing, to 1, when they have nothing in common.
  f64 coverTerm(std::initializer_list<Box>) const;

  Array<StrokeEntry> entries_;
  const WideSequenceList* ink_ = nullptr;
  Moments selection_ = {};  ///< what was selected twice counts twice
  bool horizontal_ = false;

 private:
  bool linkCrossings(Context&, const WideSequenceList&, const StrokeEntry&);

  Array<CrossingLink> links_;  ///< of all entries, one after the other
};

/// `Member` has `kind`, its `parameter`, and `f64 costOf(Context&, u32 position, f64 scale) const`.
template <class Member>
class MarkDetector : public StrokeEntryDetector {
 public:
  void setParameters(Context&, const f32* parameters) {
    weight = parameters[Member::parameter] * parameters[MarksParameter] * parameters[MarkedGroupParameter];
  }
  f64 scoreStroke(Context& ctx, u32 position, i32* kind, f64 scale) {
    if (kind) *kind = Member::kind;
    return isActive() ? self().costOf(ctx, position, scale) / weight : UnlikeAMark;
  }

 protected:
  const Member& self() const { return static_cast<const Member&>(*this); }
};

/// For marks of two strokes in a row. A stroke costs what the better of its two pairs does. `Member` has
/// `f64 pairCost(Context&, u32 first, f64 scale) const`.
template <class Member>
class StrokePairDetector : public MarkDetector<Member> {
 public:
  f64 costOf(Context& ctx, u32 position, f64 scale) const {
    const f64 withNext = this->self().pairCost(ctx, position, scale);
    if (position == 0 || !this->entries_[position - 1].selected) return withNext;
    return std::min(withNext, this->self().pairCost(ctx, position - 1, scale));
  }

 protected:
  bool hasPartner(u32 first) const { return first + 1 < this->entries_.count() && this->entries_[first + 1].selected; }
  /// How far the two lie from a line along the writing.
  f64 offCentreTerm(const StrokeEntry& a, const StrokeEntry& b, f64 line, f64 scale) const {
    return squared((line - this->centreAcross(a.moments)) / scale) +
           squared((line - this->centreAcross(b.moments)) / scale);
  }
};

}  // namespace tavorine
