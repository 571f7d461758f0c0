// Whether two strokes belong to one character. The gap between them gives both readings a cost; a network that looks
// at the pair can then make a break cheaper and a join dearer. Each pair is worked out once.
#pragma once

#include "engines/features/ink_feature_extractor.h"
#include "engines/features/stroke_fitting.h"
#include "engines/networks/weight_blob.h"
#include "families/hypothesis_lattice.h"
#include "hypothesis_models/shared/cost_cache.h"

namespace tavorine {

class StrokePairCosts {
 public:
  struct Costs {
    Cost breakCost, joinCost;
  };

  /// The weights must outlive this, or its `release`. Refused when their network takes more features than the mask
  /// selects or has too few outputs.
  bool setUp(Context&, WeightBlob& weights, u32 featureMask, i16 featureShift, FitSettings);
  void release();
  bool isSetUp() const { return bool(network_); }
  /// For another ink.
  void forget() { cache_.release(); }

  Costs strokePairCosts(Context&, const WideSequenceList& ink, u32 first, u32 second);
  /// The cost of the strokes being one character: for each but the last, the cheapest join that leads on from it or
  /// past it to the next.
  Cost innerJoinCost(Context&, const WideSequenceList& ink, std::span<const Piece> strokes);

 private:
  struct Key {
    u32 first, second;
    u32 hash() const { return first << 16 ^ second; }
    bool operator==(const Key&) const = default;
  };
  Costs compute(Context&, std::span<const Point<f32>> first, std::span<const Point<f32>> second);

  InkFeatureExtractor extractor_;
  FitSettings fitting_{};
  PointSequenceList pairInk_;
  Owned<NeuralNetwork> network_;
  CostCache<Key, Costs> cache_;
};

}  // namespace tavorine
