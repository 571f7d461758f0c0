// A perceptron that computes in floats. Its weights are those of a stored blob, or its own: then a trainer can fill
// them in and hand the network to a blob.
#pragma once

#include "core/maths/numbers.h"
#include "engines/networks/float_matrix.h"
#include "engines/networks/neural_network.h"
#include "engines/networks/output_layer.h"

namespace tavorine {

using FloatWeights = LayerWeights<FloatMatrix>;

/// Places both matrices, zeroed.
inline void arrangeMatrices(BlockLayout& layout, const NetworkShape& shape, FloatWeights& weights) {
  weights.first.arrange(layout, shape.inputCount, shape.secondCount());
  if (shape.hiddenCount) weights.second.arrange(layout, shape.hiddenCount, shape.lastCount());
}

class FloatMlp final : public NeuralNetwork {
 public:
  static constexpr u32 typeId = TypeId::FloatMlp;
  static constexpr u32 payloadVersion = 257;
  using Arguments = void(const NetworkShape&, f32* inputs, const FloatWeights&);

  /// What is null the network makes itself; what is given must outlive it.
  bool init(Context& ctx, const NetworkShape& shape, f32* inputs, const FloatWeights& weights);

  FloatWeights& weights() { return weights_; }

  bool computeHidden(Context&);
  bool evaluateLinearMasked(Context&, const u8* mask);
  bool evaluateExpMasked(Context&, const u8* mask);
  bool evaluateLogisticMasked(Context&, const u8* mask);
  bool evaluateOutput(Context&, i32 output);
  bool evaluateSoftmaxMasked(Context&, const u8* mask);
  bool evaluateSoftmaxSplitMasked(Context&, i32 classIndex, const u8* mask);
  bool applyPriorsMasked(Context&, const u8*, i32) { return true; }

  bool setInputsI16(Context&, u32 start, const i16* values, u32 count, i16 divisor);
  bool setInputsF32(Context&, u32 start, const f32* values, u32 count);
  i16 getInputI16(Context&, u32 input, f32 factor) const { return truncateTo<i16>(inputs_[input] * factor); }
  f32 getInputF32(Context&, u32 input) const { return inputs_[input]; }
  void* inputBuffer(Context&) { return inputs_; }
  void* hiddenBuffer(Context&) { return hidden_; }

  i32 getOutputInt(Context&, u32 output, f32 factor) const {
    return truncateTo<i32>(f64(factor * outputs_[output]) + 0.5);
  }
  i32 getOutputQ15(Context&, u32 output) const { return truncateTo<i32>(f64(outputs_[output] * f32(OneQ15)) + 0.5); }
  f32 getOutputF32(Context&, u32 output) const { return outputs_[output]; }
  bool isOutputZero(Context&, u32 output) const { return outputs_[output] == 0; }
  f32 getOutputLogProb(Context&, u32) const { return 0; }

  /// Makes it a network of the stored shape, with inputs and zeroed weights of its own.
  bool readMlpHeader(Context&, StreamReader*, u32 version);
  /// After a failure the weights are zero.
  bool readMlpWeights(Context&, StreamReader*);
  u32 mlpPayloadSize(Context&);
  bool writeMlpPayload(Context&, StreamWriter*);

  struct Statics {
    i32 (*readMlpHeader)(Context&, FloatMlp*, StreamReader*, u32 version);
    i32 (*readMlpWeights)(Context&, FloatMlp*, StreamReader*);
    void* unused;
    u32 (*mlpFormatVersion)(Context&);
    u32 (*mlpPayloadSize)(Context&, FloatMlp*);
    i32 (*writeMlpPayload)(Context&, FloatMlp*, StreamWriter*);
  };
  static const Statics statics;
  static const Methods table;

 private:
  bool beginAnew(Context&, NetworkShape);
  const f32* lastInputs() const { return hidden_ ? hidden_ : inputs_; }
  void sumOutputs(Context&, const u8* mask);
  bool softmax(Context&, OutputSelection);

  FloatWeights weights_;
  OutputLayer<FloatMatrix> last_;
  Array<u8, GrowExactly> block_;
  f32* inputs_ = nullptr;
  f32* hidden_ = nullptr;
  f32* outputs_ = nullptr;
};

}  // namespace tavorine
