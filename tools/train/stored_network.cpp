/*
 * Converts trained matrices into weight blobs for the recognition engine. The values are first
 * copied into a FloatMlp, with rows and columns exchanged and the outputs moved up by one, and
 * storedWeights then has a WeightMatrixSet import them in its own format. The input ranges are
 * worked into the weights on the way, so the finished network takes inputs as they are. The table
 * of letter shapes is built separately from fixed data.
 */
#include "train/stored_network.h"

#include "engines/networks/float_mlp.h"
#include "engines/networks/weight_matrix_set.h"
#include "train/letter_shapes.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

constexpr u16 NetworkTag = 5;
constexpr u8 ByteFirstMatrix = 1 << 4, ByteSecondMatrix = 1 << 1;

/// The fixed-point softmax counts whatever lies this far below the largest sum, if that is large enough itself.
constexpr f32 SoftmaxRoom = 18;

Owned<WeightBlob> storedWeights(Context& ctx, FloatMlp& network, u8 flags = ByteFirstMatrix) {
  const NetworkShape& shape = network.shape();
  Owned<WeightMatrixSet> blob =
      create<WeightMatrixSet>(ctx, WeightMatrixSet::Parameters{.networkTag = NetworkTag,
                                                               .flags = flags,
                                                               .fractionBits = FractionBits,
                                                               .inputCount = shape.inputCount,
                                                               .hiddenCount = shape.hiddenCount,
                                                               .unitCount = 0,
                                                               .memberCount = 0,
                                                               .outputCount = shape.outputCount});
  // The blob is checked first, so nothing is imported into one that could not be created.
  require(blob && blob->importFloatWeights(ctx, &network), "weights");
  return {ctx, blob.give()};
}

}  // namespace

Owned<WeightBlob> storedNetwork(Context& ctx, const FrozenPerceptron& trained, std::span<const InputRange> ranges,
                                size_t constant, OutputWeights outputWeights) {
  const NetworkShape shape = {.networkTag = NetworkTag,
                              .inputCount = u32(trained.inputCount),
                              .hiddenCount = u32(trained.hiddenCount),
                              .outputCount = u32(trained.outputCount + 1)};
  Owned<FloatMlp> network = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
  require(bool(network), "network");
  const FloatWeights& weights = network->weights();
  // Unit 0 is left out: it was held at 1 in training, whatever its weights were.
  for (u32 unit = 1; unit < shape.hiddenCount; unit++) {
    f32 offset = 0;
    for (u32 i = 0; i < shape.inputCount; i++) {
      // Training saw (x - mean) * scale. A weight of 2 with scale 0.5 and mean 3 becomes 1 with an
      // offset of 3, so an input of 5 gives 5 - 3 = 2, as before. `ranges` needs an entry for each
      // input.
      const f32 weight = trained.first.row(i)[unit] * ranges[i].scale;
      weights.first.weight(unit, i) = weight;
      offset += weight * ranges[i].mean;
    }
    // The offsets of all inputs go to the constant input, which must be 1 for this to hold. It
    // must also be below inputCount, so that the loop has set its weight already.
    weights.first.weight(unit, u32(constant)) -= offset;
  }
  // Trained output 0 becomes output 1 here; output 0 of the stored network has no trained
  // counterpart.
  for (u32 output = 1; output < shape.outputCount; output++) {
    for (u32 unit = 0; unit < shape.hiddenCount; unit++) {
      weights.second.weight(output, unit) = trained.second.row(unit)[output - 1];
    }
    // Unit 0 is 1, so this raises all trained outputs by the same amount and leaves the
    // differences between them alone.
    if (outputWeights == OutputWeights::Words) weights.second.weight(output, 0) += SoftmaxRoom;
  }
  return storedWeights(ctx, *network, ByteFirstMatrix | (outputWeights == OutputWeights::Bytes ? ByteSecondMatrix : 0));
}

Owned<WeightBlob> storedStage(Context& ctx, const Matrix& trained, size_t hiddenCount, size_t labelCount) {
  // The shape names no hidden units: the first matrix leads straight from the hidden units of the
  // letter network to the labels.
  Owned<FloatMlp> stage = create<FloatMlp>(
      ctx, NetworkShape{.networkTag = NetworkTag, .inputCount = u32(hiddenCount), .outputCount = u32(labelCount + 1)},
      nullptr, FloatWeights{});
  require(bool(stage), "confidence stage");
  for (u32 label = 0; label < labelCount; label++) {
    for (u32 unit = 0; unit < hiddenCount; unit++) {
      stage->weights().first.weight(label + 1, unit) = trained.row(unit)[label];
    }
  }
  return storedWeights(ctx, *stage);
}

// The three lists are filled together, so that one index means the same shape in all of them.
ShapeTable::ShapeTable() {
  for (const LetterShape& shape : letterShapes) {
    codes.push_back(shape.code);
    bands.push_back({shape.bottom, shape.height, 0});
    reliable.push_back(shape.isReliable);
  }
}

}  // namespace tavorine::train
