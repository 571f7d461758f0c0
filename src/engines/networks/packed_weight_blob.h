// Perceptron weights as floats, laid out as a `FloatMlp` reads them.
#pragma once

#include "engines/networks/weight_blob.h"

namespace tavorine {

class PackedWeightBlob final : public WeightBlobOf<PackedWeightBlob, FloatWeights> {
 public:
  static constexpr u32 typeId = TypeId::PackedWeightBlob;
  static constexpr u16 blockTag = 0xFEA3;
  static constexpr u32 formatVersion = FloatMlp::payloadVersion;

  u32 blobMemorySize(Context&) const { return u32(sizeof *this) + block_.memorySize(); }
  Owned<NeuralNetwork> createNetwork(Context&, void* input = nullptr);
  /// An empty blob takes over the network's layers and groups too.
  bool importFloatWeights(Context&, FloatMlp* network);

  void arrange(BlockLayout&);
  template <class Form>
  bool storedForm(Form&);

  static const Methods table;
};

}  // namespace tavorine
