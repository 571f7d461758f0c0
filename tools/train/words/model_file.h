// The bundle for Latin handwriting: how its ink is cleaned and cut, what its networks read, and what gaps and heights
// cost. The trainer and the finished file use the same settings.
//
// Ink is read twice. The turning points of a word give only a rough line; so a small bundle inside the ink
// processor guesses the letters first. They tell line, slant and the width of a space, and the large networks read what
// has been set straight by that.
#pragma once

#include <filesystem>

#include "train/perceptron.h"

namespace tavorine::train {

/// In the order of the networks' outputs. One more output stands for ink that is no character.
inline constexpr std::string_view Labels =
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789!\"&'()+,-./:;=?@";
inline constexpr size_t OutputCount = Labels.size() + 1;

/// A vector of features that a network can read.
struct Source {
  u32 id;
  size_t inputCount;  ///< with the two that tell whether the ink begins and ends a stroke
  size_t constantInput;
};
inline constexpr Source PenPath = {0, 186, 168};
inline constexpr Source DirectionGrid = {4, 157, 0};

struct WordNetwork {
  Source source;
  FrozenPerceptron weights;
  std::vector<InputRange> ranges;
};

using StoredBundle = std::vector<u8>;

/// `firstReading` is the bundle that finds the line; it is empty for that one itself.
StoredBundle storeBundle(std::span<const WordNetwork>, const StoredBundle& firstReading);
void saveBundle(const StoredBundle&, const std::filesystem::path&);

}  // namespace tavorine::train
