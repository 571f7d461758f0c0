// The bundle for Latin handwriting: how its ink is cleaned and cut, what its networks read, and what gaps and heights
// cost. The trainer and the finished file use the same settings.
#pragma once

#include <filesystem>

#include "host/engine.h"
#include "train/perceptron.h"

namespace tavorine::train {

/// In the order of the networks' outputs. One more output stands for ink that is no character.
inline constexpr std::string_view Labels =
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789!\"&'()+,-./:;=?@";

/// One network reads the path of the pen, the other the directions of the ink in a grid.
inline constexpr u32 SourceCount = 2;
inline constexpr u32 SourceIds[SourceCount] = {0, 4};
/// With the two that tell whether the ink begins and ends a stroke.
inline constexpr size_t InputCounts[SourceCount] = {186, 157};
inline constexpr size_t ConstantInputs[SourceCount] = {168, 0};

/// A bundle whose networks know nothing, to take features with.
host::Object makeUntrainedBundle(host::Engine&);
void saveBundle(std::span<const Perceptron> networks, std::span<const std::vector<InputRange>, SourceCount> ranges,
                const std::filesystem::path&);

}  // namespace tavorine::train
