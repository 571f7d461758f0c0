// Networks with known weights for tests, and a model of them in double precision.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "engines/networks/packed_weight_blob.h"
#include "engines/networks/weight_matrix_set.h"
#include "support/test_engine.h"

namespace tavorine {

// Sets up a test engine that knows the network types: the two abstract families come before the
// concrete types that name them as parents.
struct NetworkEngine : TestEngine {
  static constexpr ExtendedTypeDescriptor family(u32 id) {
    return {4, 2, {KindAbstract, id, 3, -1, nullptr, nullptr, nullptr}, UsualFlags, 0};
  }
  NetworkEngine(std::initializer_list<ExtendedTypeDescriptor> more = {})
      : TestEngine{family(TypeId::NeuralNetwork),
                   family(TypeId::WeightBlob),
                   describe<FixedPointMlp>(KindConcrete, TypeId::NeuralNetwork),
                   describe<FloatMlp>(KindConcrete, TypeId::NeuralNetwork),
                   describe<WeightMatrixSet>(KindConcrete, TypeId::WeightBlob),
                   describe<PackedWeightBlob>(KindConcrete, TypeId::WeightBlob)} {
    // These are registered after the six above, so they can name one of the families as their
    // parent. ASSERT would not compile here, since it returns from the function and this is a
    // constructor.
    EXPECT_TRUE(registerTypes({more.begin(), more.size()}));
  }
};

/// The same numbers on every machine.
class Numbers {
 public:
  explicit Numbers(u32 seed) : state_(seed) {}
  // The state wraps in 32 bits. The low bits of such a generator repeat after a few steps, so the
  // lowest 8 are dropped and results stay below 2^24.
  u32 next() { return (state_ = state_ * 1664525 + 1013904223) >> 8; }
  u32 below(u32 end) { return next() % end; }
  /// From -range to range.
  f32 real(f32 range) { return (f32(next()) / f32(1 << 23) - 1) * range; }

 private:
  u32 state_;
};

/// A network as a trainer builds it: weights up to `range`; groups take every third raw output first, then the rest.
inline Owned<FloatMlp> trainedNetwork(Context& ctx, const NetworkShape& shape, f32 range, u32 seed = 1) {
  Owned<FloatMlp> network = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
  if (!network) return network;
  Numbers numbers(seed);
  FloatWeights& weights = network->weights();
  for (const FloatMatrix* matrix : {&weights.first, &weights.second}) {
    // Unit 0 is the constant unit and gets no weights. The order of the draws decides the weights,
    // and through them the checksums in IsTheSameOnEveryMachine.
    for (u32 unit = 1; unit < matrix->rows; unit++) {
      for (u32 i = 0; i < matrix->columns; i++) matrix->weight(unit, i) = numbers.real(range);
    }
  }
  if (shape.unitCount) {
    std::vector<u32> ends(shape.outputCount - 1);
    std::vector<u16> members(shape.memberCount);
    // For 15 members and 6 outputs the ends are 3, 6, 9, 12 and 15; the last one equals
    // memberCount.
    for (u32 i = 0; i < ends.size(); i++) ends[i] = (i + 1) * shape.memberCount / u32(ends.size());
    // With 12 units this gives 1, 4, 7, 10, 2, 5, 8, 11, 3, 6, 9 and then 1, 4, 7, 10 again: some
    // units belong to two outputs, and unit 0 to none.
    for (u32 i = 0; i < members.size(); i++) members[i] = u16(1 + i * 3 % (shape.unitCount - 1));
    EXPECT_TRUE(weights.groups.assign(shape, ends, members));
  }
  return network;
}

/// The network's weights as a fixed-point blob. Formats: 0 or 1 for each matrix.
inline Owned<WeightMatrixSet> fixedBlob(Context& ctx, FloatMlp& network, u32 firstFormat = 0, u32 secondFormat = 0,
                                        std::span<const i16> priors = {}, i16 fractionBits = 10) {
  const NetworkShape& shape = network.shape();
  // Bit 0 tells that there are priors, bit 1 is the second format and bit 4 the first. Both
  // formats 1 without priors give 18.
  const u8 flags = u8((priors.empty() ? 0 : 1) | secondFormat << 1 | firstFormat << 4);
  const WeightMatrixSet::Parameters parameters = {
      shape.networkTag,  flags,           fractionBits,      shape.inputCount,
      shape.hiddenCount, shape.unitCount, shape.memberCount, shape.outputCount};
  Owned<WeightMatrixSet> blob = create<WeightMatrixSet>(ctx, parameters);
  if (!blob || !blob->importFloatWeights(ctx, &network)) return {};
  const OutputGroups& groups = network.weights().groups;
  if (shape.unitCount) {
    EXPECT_TRUE(blob->setGroups(ctx, {groups.ends, shape.outputCount - 1}, {groups.members, shape.memberCount}));
  }
  if (!priors.empty()) {
    EXPECT_TRUE(blob->setPriors(ctx, priors));
  }
  return blob;
}

/// Inputs with the constant unit, from -1 to 1.
inline std::vector<f32> inputsFor(const NetworkShape& shape, u32 seed = 2) {
  Numbers numbers(seed);
  std::vector<f32> inputs(shape.inputCount);
  // Multiples of 1/1024 are exact with 10 binary places, so the inputs add no rounding error to a
  // fixed-point network.
  for (f32& input : inputs) input = f32(std::round(numbers.real(1) * 1024)) / 1024;
  inputs[0] = 1;
  return inputs;
}

inline std::vector<f64> layerSums(const FloatMatrix& matrix, const std::vector<f64>& inputs) {
  // Element 0 stays 0; a caller that feeds the sums to another layer has to put the constant
  // there.
  std::vector<f64> sums(matrix.rows);
  for (u32 unit = 1; unit < matrix.rows; unit++) {
    for (u32 i = 0; i < matrix.columns; i++) sums[unit] += inputs[i] * matrix.weight(unit, i);
  }
  return sums;
}

/// The sums of all outputs, computed plainly.
inline std::vector<f64> modelSums(FloatMlp& network, const std::vector<f32>& inputs) {
  const FloatWeights& weights = network.weights();
  std::vector<f64> sums = layerSums(weights.first, {inputs.begin(), inputs.end()});
  if (network.shape().hiddenCount) {
    for (f64& sum : sums) sum = std::tanh(sum);
    // This has to follow the tanh, which would turn the 1 into 0.76.
    sums[0] = 1;
    sums = layerSums(weights.second, sums);
  }
  if (network.shape().unitCount == 0) return sums;
  std::vector<f64> outputs(network.shape().outputCount);
  for (u32 i = 1; i < outputs.size(); i++) {
    for (u16 unit : weights.groups.membersOf(i)) outputs[i] += sums[unit];
  }
  return outputs;
}

// A single layer, a hidden layer, 11 raw units grouped into 5 outputs, and one real output alone.
// A change here changes the checksums in IsTheSameOnEveryMachine.
inline const NetworkShape smallShapes[] = {
    {.networkTag = 7, .inputCount = 21, .outputCount = 9},
    {.networkTag = 7, .inputCount = 16, .hiddenCount = 12, .outputCount = 10},
    {.networkTag = 7, .inputCount = 9, .hiddenCount = 18, .unitCount = 12, .memberCount = 15, .outputCount = 6},
    {.networkTag = 7, .inputCount = 5, .hiddenCount = 2, .outputCount = 2},
};

}  // namespace tavorine
