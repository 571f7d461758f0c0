// Finds the line that a row of recognised characters stands on. Each candidate of a character expects its box to reach
// from one height to another, in line units: a point lies at u = (y - slope x - offset) / scale, the base line at -1
// and the top of small letters at 1. Slope, offset and scale are fitted by iteratively reweighted least squares: a
// candidate counts by its score, and by how well the last line suited it. About a dozen passes over all candidates.
#pragma once

#include <optional>

#include "ink/measures/result_measures.h"

namespace tavorine {

/// Some elements of an array of results.
class GroupRow {
 public:
  GroupRow(std::span<SegmentResult> all) : results_(all), count_(u32(all.size())) {}
  GroupRow(std::span<SegmentResult> all, std::span<const u32> chosen)
      : results_(all), chosen_(chosen.data()), count_(u32(chosen.size())) {}

  u32 count() const { return count_; }
  SegmentResult& operator[](u32 i) const { return results_[chosen_ ? chosen_[i] : i]; }

 private:
  std::span<SegmentResult> results_;
  const u32* chosen_ = nullptr;
  u32 count_;
};

struct CharacterFitRules {
  f64 leastSlope, mostSlope;
  std::span<const Label> flatSymbols;  ///< bars, whose height says nothing
  f32 neighbourDecay;                  ///< a character d places from the reference counts exp(-decay d²)
};

struct FittedLine {
  LineMetrics metrics;
  f64 quality;  ///< how well the candidates suit it; 0: none has a score
};

/// Nothing when the characters do not determine a line.
std::optional<FittedLine> fitHypothesisLines(Context&, const GroupRow&, u32 reference, const CharacterFitRules&);

}  // namespace tavorine
