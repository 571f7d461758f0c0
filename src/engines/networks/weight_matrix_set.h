// Perceptron weights in fixed point. Each of the two matrices has a weight format of its own.
#pragma once

#include "engines/networks/fixed_point_mlp.h"
#include "engines/networks/weight_blob.h"

namespace tavorine {

class WeightMatrixSet final : public WeightBlobOf<WeightMatrixSet, FixedWeights> {
 public:
  static constexpr u32 typeId = TypeId::WeightMatrixSet;
  static constexpr u16 blockTag = 0xFEA0;
  static constexpr u32 formatVersion = 262;

  struct Parameters {
    u16 networkTag;
    u8 flags;  ///< of `FixedWeights`
    i16 fractionBits;
    u32 inputCount, hiddenCount, unitCount, memberCount, outputCount;
  };
  static_assert(sizeof(Parameters) == 28);

  using WeightBlobOf::init;
  /// All weights are 0 until `importFloatWeights`, `setGroups` and `setPriors` fill them in.
  bool init(Context&, const Parameters&);

  /// An end for each output from 1 on, and the members of all groups.
  bool setGroups(Context&, std::span<const u32> ends, std::span<const u16> members);
  /// How frequent each class is, with the binary places of the weights; 0 leaves a class as it is.
  bool setPriors(Context&, std::span<const i16> priors);

  u32 blobMemorySize(Context&) const { return block_.memorySize(); }
  Owned<NeuralNetwork> createNetwork(Context&, void* input = nullptr);
  Owned<NeuralNetwork> createFloatNetwork(Context&, void* input = nullptr);
  bool importFloatWeights(Context&, FloatMlp* network);

  void arrange(BlockLayout&);
  template <class Form>
  bool storedForm(Form&);

  static const Methods table;
};

}  // namespace tavorine
