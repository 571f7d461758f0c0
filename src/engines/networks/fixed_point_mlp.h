// A perceptron that computes in integers: weights and inputs with a fixed number of binary places, activations from
// tables, probabilities in Q15. Every processor gets the same numbers.
#pragma once

#include "engines/networks/fixed_matrix.h"
#include "engines/networks/neural_network.h"
#include "engines/networks/output_layer.h"

namespace tavorine {

struct FixedWeights : LayerWeights<FixedMatrix> {
  enum Flags : u8 { HasPriors = 1, SecondFormat = 7 << 1, FirstFormat = 7 << 4 };

  i16* priors = nullptr;  ///< for each output from 1 on
  i16 fractionBits = 0;   ///< binary places of weights, inputs and priors; sums have twice as many
  u8 flags = HasPriors;

  FixedMatrix::Format firstFormat() const { return FixedMatrix::Format((flags & FirstFormat) >> 4); }
  FixedMatrix::Format secondFormat() const { return FixedMatrix::Format((flags & SecondFormat) >> 1); }
  /// Known formats, and binary places for which sums and the steps of the activation tables fit into 32 bits.
  bool isSound(bool hasSecond) const {
    return fractionBits >= 3 && fractionBits <= 13 && firstFormat() < FixedMatrix::FormatCount &&
           (!hasSecond || secondFormat() < FixedMatrix::FormatCount);
  }
};

class FixedPointMlp final : public NeuralNetwork {
 public:
  static constexpr u32 typeId = TypeId::FixedPointMlp;
  using Arguments = void(const NetworkShape&, i16* inputs, const FixedWeights&);

  /// The weights must outlive the network, and so must the inputs, which have the padded length; null: its own.
  bool init(Context&, const NetworkShape&, i16* inputs, const FixedWeights&);

  bool computeHidden(Context&);
  bool evaluateLinearMasked(Context&, const u8* mask);
  bool evaluateExpMasked(Context&, const u8* mask);
  bool evaluateLogisticMasked(Context&, const u8* mask);
  bool evaluateOutput(Context&, i32 output);
  bool evaluateSoftmaxMasked(Context&, const u8* mask);
  bool evaluateSoftmaxTwoMasks(Context&, const u8* mask, const u8* secondMask);
  bool evaluateSoftmaxSplitMasked(Context&, i32 classIndex, const u8* mask);
  bool applyPriorsMasked(Context&, const u8* mask, i32 excludedClass);

  bool setInputsI16(Context&, u32 start, const i16* values, u32 count, i16 divisor);
  bool setInputsF32(Context&, u32 start, const f32* values, u32 count);
  i16 getInputI16(Context&, u32 input, f32) const { return inputs_[input]; }
  f32 getInputF32(Context&, u32 input) const { return f32(inputs_[input]) / f32(one()); }
  void* inputBuffer(Context&) { return inputs_; }
  void* hiddenBuffer(Context&) { return hidden_; }

  i32 getOutputInt(Context&, u32 output, f32) const { return outputs_.prob[output] / OneQ15; }
  i32 getSecondOutputInt(Context&, u32 output) const { return secondOutputs_.prob[output] / OneQ15; }
  i32 getOutputQ15(Context&, u32 output) const { return outputs_.prob[output]; }
  i32 getSecondOutputQ15(Context&, u32 output) const { return secondOutputs_.prob[output]; }
  f32 getOutputF32(Context&, u32 output) const { return f32(outputs_.prob[output]) / OneQ15; }
  f32 getSecondOutputF32(Context&, u32 output) const { return f32(secondOutputs_.prob[output]) / OneQ15; }
  bool isOutputZero(Context&, u32 output) const { return outputs_.prob[output] == 0; }
  f32 getOutputLogProb(Context& ctx, u32 output) const { return logProb(ctx, outputs_.prob[output]); }
  f32 getSecondOutputLogProb(Context& ctx, u32 output) const { return logProb(ctx, secondOutputs_.prob[output]); }

  /// What the output functions leave behind before it becomes a probability; the linear sums have no other getter.
  std::span<const i32> values() const { return {outputs_.values, shape_.outputCount}; }

  static const Methods table;

 private:
  struct Outputs {
    i32* values;
    i32* prob;  ///< Q15
  };

  i32 one() const { return 1 << fractionBits_; }
  const i16* lastInputs() const { return hidden_ ? hidden_ : inputs_; }
  UnitList sumOutputs(Context&, const u8* mask);
  i32 largestSum(UnitList) const;
  void softmax(UnitList, i32 largest, Outputs);
  void normalizeCounts15(UnitList, i32 largest, i64 total, Outputs);
  f32 logProb(Context&, i32 prob) const;

  const MatrixKernels* kernels_ = nullptr;
  FixedMatrix first_;
  OutputLayer<FixedMatrix> last_;
  const i16* priors_ = nullptr;
  u32 fractionBits_ = 0;
  Array<u8, GrowExactly> block_;
  i16* inputs_ = nullptr;
  i16* hidden_ = nullptr;
  i32* sums_ = nullptr;  ///< of the layer that is being computed
  u8* eitherMask_ = nullptr;
  Outputs outputs_{}, secondOutputs_{};
  i32 softmaxShift_ = 0;    ///< what the last softmax took off every sum
  i32 probNormaliser_ = 0;  ///< the total by which the last softmax divided
};

}  // namespace tavorine
