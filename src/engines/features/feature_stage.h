// Compares ink with stored examples. A stage turns a segment into a small matrix of features, one row for each point of
// the resampled ink, and warps it onto the templates of a label: the nearer the best one, the more likely the label.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"

namespace tavorine {

/// The templates of one label text. Each vector is as long as the stage's features.
struct KeyedEntry {
  u16 key, position;
  i32 vectorCount;
  u16** vectors;
  i32 vectorCapacity;
};

struct FeatureStage {
  static constexpr u32 interfaceId = TypeId::FeatureStage;
  /// `computed` becomes 0 when the stage declines the ink and keeps the features it had.
  i32 (*computeFeatures)(Context&, Object*, const PointSequenceList* ink, u8* computed);
  u16 (*featureCount)(Context&, Object*);
  void (*copyFeatures)(Context&, Object*, i16* to);
  i32 (*bestDistance)(Context&, Object*, const KeyedEntry&);       ///< unsigned: as great as can be without templates
  i32 (*distance)(Context&, Object*, const i16* a, const i16* b);  ///< may be missing
};

/// The sum of the differences of two rows of features.
template <size_t FeaturesPerPoint>
u32 rowDistance(const i16* a, const i16* b) {
  u32 sum = 0;
  for (size_t f = 0; f < FeaturesPerPoint; f++) sum += u32(a[f] < b[f] ? b[f] - a[f] : a[f] - b[f]);
  return sum;
}

}  // namespace tavorine
