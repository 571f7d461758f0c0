/*
 * Prices a candidate text line by its gaps and by how far its segments spread, either about a
 * level line or about a fitted sloping one, whichever is cheaper. `Sums` is fed the segments in
 * order and then asked for the cost. Its intervals live in the assembler and are cleared by each
 * new `Sums`, so two of them must not be filled at the same time.
 */
#include "ink/lines/fit_line_assembler.h"

#include "ink/lines/line_spread.h"

namespace tavorine {

class ParamGraph683::Sums {
 public:
  Sums(ParamGraph683& assembler, bool horizontal, f64 unit)
      : params_(assembler.params_), along_(assembler.intervals_), horizontal_(horizontal), unit_(unit) {
    along_.clear();
  }

  void add(const LineSegment& segment, bool kept) {
    // The step is charged even if the new segment isn't kept. The one after that pays none, as
    // `before_` is then null. Since `before_` is a pointer, a kept segment must outlive the next
    // call.
    if (before_) addStep(*before_, segment);
    before_ = kept ? &segment : nullptr;
    if (!kept) return;
    // Each segment counts alike, however much ink it has.
    const Moments m = alongX(segment.moments, horizontal_);
    addMoments(moments_, {1, m.sumX / m.n, m.sumY / m.n, m.sumXX / m.n, m.sumYY / m.n, m.sumXY / m.n});
    inkLength_ += m.n;
    const Box box = {f32(segment.minX), f32(segment.minY), f32(segment.maxX), f32(segment.maxY)};
    if (params_.fitLength > 0) along_.add(extentAlong(box, horizontal_));
  }

  f64 cost(bool isLoneMark) const {
    const f32 acrossWeight = horizontal_ ? params_.splitWeightY : params_.splitWeightX;
    const f32 alongWeight = horizontal_ ? params_.splitWeightX : params_.splitWeightY;
    const f64 base = f64(isLoneMark ? params_.markedLineCost : params_.textLineCost) + adjacency_ +
                     gapsCost(bands_, acrossWeight) + gapsCost(adjacentBands_, params_.adjacentSplitWeight);
    const f64 level = base + spreadCost(params_, levelSpread(moments_, unit_));
    const std::optional<f64> fitted = fittedSpread(moments_, inkLength_, params_.fitLength, unit_);
    if (!fitted) return level;
    if (!(*fitted > 0)) return base + f64(params_.spreadCap);
    // A straight line fits any two places, so a sloping text line pays for its gaps.
    return std::min(level, base + gapsCost(along_.gapSum(), alongWeight) + spreadCost(params_, *fitted));
  }

 private:
  void addStep(const LineSegment& from, const LineSegment& to) {
    // Gaps count downwards between horizontal lines and leftwards between vertical ones; overlaps
    // count 0. From a bottom of 30 to a top of 42 is 12.
    const f64 band = to.moments.n == 0 ? 0 : std::max(horizontal_ ? to.minY - from.maxY : from.minX - to.maxX, 0.0);
    bands_ += band;
    if (to.first != from.last + 1) return;
    adjacentBands_ += band;
    adjacency_ += f64(params_.adjacencyCost);
  }
  // Gaps are summed before squaring, so two gaps of 10 cost as much as one of 20, four times one
  // of 10.
  f64 gapsCost(f64 gaps, f32 weight) const { return squared(gaps * f64(weight) / unit_); }

  const Parameters& params_;
  IntervalList& along_;
  bool horizontal_;
  f64 unit_;
  const LineSegment* before_ = nullptr;  ///< the segment before the next, if it was kept
  Moments moments_ = {};
  f64 inkLength_ = 0, bands_ = 0, adjacentBands_ = 0, adjacency_ = 0;
};

bool ParamGraph683::init(Context& ctx, const ParamGraph683& source) {
  params_ = source.params_;
  return copySegmenter(ctx, source);
}

bool ParamGraph683::init(Context& ctx, const Parameters& params) {
  params_ = params;
  return adoptSegmenter(ctx, params.segmenter);
}

constinit const ParamGraph683::Methods ParamGraph683::table = allMethods();
constinit const InterfaceEntry ParamGraph683::interfaces[] = {{Persistable::interfaceId, &persistable<ParamGraph683>},
                                                              {}};

}  // namespace tavorine
