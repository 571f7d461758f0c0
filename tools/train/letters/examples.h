// What the networks learn from: pieces of labelled ink. A piece is a run of strokes, with the label that it has.
#pragma once

#include <algorithm>
#include <memory>

#include "train/ensemble.h"
#include "train/letters/feature_reader.h"

namespace tavorine::train {

struct Example {
  u32 ink;         ///< index of its ink
  u16 first, end;  ///< its strokes, the end not included
  u16 label;
};

/// Two strokes of an ink, the earlier one first.
struct StrokePair {
  u32 ink;
  u16 a, b;
  u16 belongTogether;  ///< 1: to the same letter
};

/// The output of a label, or their number for a text that is none: the output for ink without a label.
inline u16 outputOf(std::string_view label, std::span<const std::string> labels) {
  return u16(std::ranges::find(labels, label) - labels.begin());
}

class ExampleReader {
 public:
  static constexpr u32 ThreadCount = 4;

  ExampleReader();

  /// The features of all examples, in their order. The ink is distorted first, each time in other ways; strength 0
  /// leaves it as it is. It is quicker when examples of the same ink follow each other.
  void read(std::span<const LabelledInk> inks, std::span<const Example> examples, f32 strength, u64 seed,
            FeatureTable& out);
  void readPairs(std::span<const LabelledInk> inks, std::span<const StrokePair> pairs, FeatureTable& out);

 private:
  std::vector<std::unique_ptr<FeatureReader>> readers_;  ///< one for each thread, since an engine serves only one
};

}  // namespace tavorine::train
