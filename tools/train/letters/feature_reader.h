// Turns ink into what the product's networks read, by the product's own code.
#pragma once

#include "classifiers/alphabetic_ink/training_view.h"
#include "labelled_ink.h"
#include "train/training_engine.h"

namespace tavorine::train {

class FeatureReader {
 public:
  FeatureReader();

  void load(const std::vector<Stroke>& strokes);
  /// The loaded strokes from `first` to before `end` as one character.
  void readSegment(u32 first, u32 end);
  std::span<const i16> vector(FeatureGroup group) const { return view_.vector(group); }
  std::span<const i16> pairVector(u32 a, u32 b);

 private:
  TrainingEngine engine_;
  Context& ctx_ = engine_.context();
  host::Object resource_;
  TrainingView view_;
  WideSequenceList ink_;
};

}  // namespace tavorine::train
