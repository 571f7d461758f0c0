// Turns trained networks, and what is known of the shapes of letters, into what resources hold.
#pragma once

#include "engines/networks/weight_blob.h"
#include "families/class_model.h"
#include "train/perceptron.h"

namespace tavorine::train {

/// Binary places of features and weights.
inline constexpr i16 FractionBits = 10;

/// Bytes halve the size of a network with many labels, but leave no room for the constant that keeps small
/// probabilities exact when no label fits.
enum class OutputWeights { Words, Bytes };

/// `ranges` tell how the trainer changed the inputs, which the product does not; input `constant` is always 1.
Owned<WeightBlob> storedNetwork(Context&, const FrozenPerceptron& trained, std::span<const InputRange> ranges,
                                size_t constant, OutputWeights = OutputWeights::Words);

/// From the hidden layer of a network to a confidence for each label.
Owned<WeightBlob> storedStage(Context&, const Matrix& trained, size_t hiddenCount, size_t labelCount);

/// `letterShapes` as a class model takes them.
struct ShapeTable {
  ShapeTable();
  std::vector<u32> codes;
  std::vector<ShapeBand> bands;
  std::vector<u8> reliable;
};

}  // namespace tavorine::train
