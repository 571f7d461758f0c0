/*
 * Fits a straight base line and a height to a row of recognised characters, from their boxes and
 * the bands that their candidate labels expect. `fitHypothesisLines` builds a `LineFit`, whose
 * `search` starts with both bands of a candidate counted equally and then repeats passes in which
 * the last line picks and weighs the bands. Each pass sums its candidates into a fresh
 * `NormalEquations` and solves it, so only the line itself carries over. The finished line is
 * weighed once more for its quality.
 */
#include "ink/filters/character_line_fit.h"

#include "core/maths/numbers.h"
#include "ink/filters/levelling.h"

namespace tavorine {

namespace {

constexpr u32 LeastPasses = 10, LastPass = 250;
constexpr f64 SlopePenalty = 80, AffinityOffset = 0.7, Negligible = 1e-10;
constexpr f64 ExponentOfZero = 746;  ///< exp of minus this is 0

// A height u in line units lies at y = offset + slope x + scale u. Since y grows downwards, scale
// is negative for upright writing.
struct Line {
  f64 slope = 0, offset = 0, scale = 1;
};

/// What a character's box shows.
struct Character {
  f64 x, top, bottom;
};
/// What a candidate expects, in line units.
struct Band {
  f64 top, bottom;
};

/// Of the problem: middle = offset + slope x + scale (middle of the band), height = scale (height of the band).
struct NormalEquations {
  f64 s0 = 0, sx = 0, sxx = 0, sm = 0, sxm = 0, se = 0, sxe = 0, see = 0, sme = 0;

  void add(const Character& box, const Band& band, f64 weight) {
    const f64 e = (band.top + band.bottom) / 2, q = band.bottom - band.top;
    const f64 m = (box.top + box.bottom) / 2, h = box.bottom - box.top;
    s0 += weight;
    sx += weight * box.x;
    sxx += weight * box.x * box.x;
    sm += weight * m;
    sxm += weight * box.x * m;
    se += weight * e;
    sxe += weight * box.x * e;
    // The height equation has neither offset nor slope in it, so it adds to these last two sums
    // alone.
    see += weight * (e * e + q * q);
    sme += weight * (m * e + h * q);
  }

  /// The offset is eliminated first.
  std::optional<Line> solve(const CharacterFitRules& rules) const {
    // Without the offset two equations are left: k1 slope + k3 scale = r1 and k4 slope + k2 scale
    // = r2. The penalty draws the slope towards 0 where the characters spread too little in x to
    // prove one.
    const f64 k1 = se * (sxx + SlopePenalty) - sx * sxe, k2 = se * se - s0 * see;
    const f64 k3 = sxe * se - sx * see, k4 = sx * se - s0 * sxe;
    const f64 r1 = sxm * se - sx * sme, r2 = sm * se - s0 * sme;
    const f64 determinant = k3 * k4 - k1 * k2;
    // One character proves no slope. With weight 1, a box from 80 to 100 and a band from 1 to -1,
    // `se` and k4 are 0, so the determinant is 0; then scale = r2 / k2 = 40 / -4 = -10 and offset
    // = 90.
    const f64 freeSlope = std::abs(determinant) > Negligible ? (k3 * r2 - r1 * k2) / determinant : 0;
    const f64 slope = boundedSlope(freeSlope, rules.leastSlope, rules.mostSlope);
    const f64 scale = slope == 0 ? r2 / k2 : (r1 - k1 * slope) / k3;
    const f64 offset = (sm - se * scale - sx * slope) / s0;
    // Without any weight the scale is 0 / 0, which ends here as no line. A scale of 0 must not
    // pass either, as `suit` divides by it.
    if (scale == 0 || !std::isfinite(scale) || !std::isfinite(offset)) return std::nullopt;
    return Line{slope, offset, scale};
  }
};

struct Candidate {
  Character box;
  const SegmentResult& result;
  u32 slot;
  f64 weight;

  Band band(u32 which) const { return {result.classTops[slot][which], result.classBottoms[slot][which]}; }
  bool hasTwoBands() const { return result.classCounts[slot] == 2; }
};

struct Suited {
  Band band;
  f64 weight;
};

/// The band that suits the line better, and the candidate's weight by that.
Suited suit(const Candidate& candidate, const Line& line) {
  const auto inLineUnits = [&](f64 y) { return (y - line.slope * candidate.box.x - line.offset) / line.scale; };
  const f64 top = inLineUnits(candidate.box.top), bottom = inLineUnits(candidate.box.bottom);
  const auto affinity = [&](Band band) {
    return 1 / (std::abs(top - band.top) + AffinityOffset) + 1 / (std::abs(bottom - band.bottom) + AffinityOffset);
  };
  // An exact fit gives 2 / 0.7, halved to about 1.43 times the candidate's weight; with both ends
  // 1.3 units off it is 0.5 times. On a tie the first band is kept.
  const f64 first = affinity(candidate.band(0)), second = candidate.hasTwoBands() ? affinity(candidate.band(1)) : 0;
  return {candidate.band(second > first), candidate.weight * 0.5 * std::max(first, second)};
}

class LineFit {
 public:
  LineFit(Context& ctx, const GroupRow& groups, u32 reference, const CharacterFitRules& rules)
      : ctx_(ctx), groups_(groups), reference_(reference), rules_(rules), end_(groups.count()) {
    // Without decay the whole row counts. A decay of 0.5 reaches sqrt(746 / 0.5), cut to 38
    // places; beyond that the exponential is 0 anyway.
    if (!(rules.neighbourDecay > 0)) return;
    const u64 reach = truncateTo<u32>(std::sqrt(ExponentOfZero / f64(rules.neighbourDecay)));
    first_ = u32(reference - std::min<u64>(reference, reach));
    end_ = u32(std::min<u64>(end_, reference + reach + 1));
  }

  std::optional<Line> search() const {
    std::optional<Line> line = plainPass(SegmentResult::MostLabels);
    for (u32 pass = 1; line && pass < LastPass; pass++) {
      const Line before = *line;
      line = softPass(before);
      if (line && pass + 1 >= LeastPasses && squaredChange(before, *line) < Negligible) return line;
    }
    return line ? plainPass(1) : line;  // it does not settle: the best candidates decide alone
  }

  f64 qualityOf(const Line& line) const {
    f64 sum = 0;
    forEachCandidate(SegmentResult::MostLabels,
                     [&](const Candidate& candidate) { sum += suit(candidate, line).weight; });
    return sum / groups_.count();
  }

 private:
  static f64 squaredChange(const Line& a, const Line& b) {
    const f64 slope = a.slope - b.slope, scale = a.scale - b.scale, offset = a.offset - b.offset;
    return slope * slope + scale * scale + offset * offset;
  }

  std::optional<Line> plainPass(u32 mostCandidates) const {
    NormalEquations sums;
    forEachCandidate(mostCandidates, [&](const Candidate& candidate) {
      const u32 bands = candidate.hasTwoBands() ? 2 : 1;
      // No line is known yet to choose between two bands, so they share the weight and the
      // candidate counts no more than one with a single band.
      for (u32 i = 0; i < bands; i++) sums.add(candidate.box, candidate.band(i), candidate.weight / bands);
    });
    return sums.solve(rules_);
  }

  std::optional<Line> softPass(const Line& before) const {
    NormalEquations sums;
    forEachCandidate(SegmentResult::MostLabels, [&](const Candidate& candidate) {
      const Suited suited = suit(candidate, before);
      sums.add(candidate.box, suited.band, suited.weight);
    });
    return sums.solve(rules_);
  }

  /// A bar counts as a square of its width.
  Character characterOf(const SegmentResult& result) const {
    const f32 x = (result.minX + result.maxX) / 2;
    // The best label alone decides, and the box then serves all candidates. A bar 40 wide at
    // height 52 counts as reaching from 32 to 72.
    if (std::ranges::find(rules_.flatSymbols, result.labels[0]) == rules_.flatSymbols.end()) {
      return {x, result.minY, result.maxY};
    }
    const f32 y = (result.minY + result.maxY) / 2, width = result.maxX - result.minX;
    return {x, y - width / 2, y + width / 2};
  }

  template <class Visit>
  void forEachCandidate(u32 mostCandidates, Visit visit) const {
    const f64 decay = rules_.neighbourDecay;
    for (u32 i = first_; i < end_; i++) {
      const SegmentResult& result = groups_[i];
      const Character box = characterOf(result);
      const f64 distance = f64(reference_) - f64(i);
      const f64 nearness = decay == 0 ? 1 : ctx_.maths->hostExp(-decay * distance * distance);
      for (u32 slot = 0; slot < mostCandidates && result.labels[slot] != LabelNone; slot++) {
        const f32 score = result.scores[slot].score;
        visit(Candidate{box, result, slot, f64(score * score) * nearness});
      }
    }
  }

  Context& ctx_;
  const GroupRow& groups_;
  u32 reference_;
  const CharacterFitRules& rules_;
  u32 first_ = 0, end_;  ///< the characters near enough to the reference to count at all
};

}  // namespace

std::optional<FittedLine> fitHypothesisLines(Context& ctx, const GroupRow& groups, u32 reference,
                                             const CharacterFitRules& rules) {
  const LineFit fit(ctx, groups, reference, rules);
  const std::optional<Line> line = fit.search();
  if (!line) return std::nullopt;
  const f32 baseline = f32(line->offset - line->scale), height = f32(-2 * line->scale);
  return FittedLine{{baseline, height, f32(line->slope), baseline, height, 0}, fit.qualityOf(*line)};
}

}  // namespace tavorine
