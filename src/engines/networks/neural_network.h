// Multilayer perceptrons. Whoever uses one sets the inputs, runs one evaluation and reads the outputs. Class c of a
// classifier is output c + 1: output 0 carries nothing. A mask has a byte for each class and leaves unselected outputs
// as they are.
#pragma once

#include "core/object/class_kit.h"
#include "engines/networks/network_shape.h"

namespace tavorine {

class NeuralNetwork : public Object {
 public:
  static constexpr u32 typeId = TypeId::NeuralNetwork;

  struct Methods {
    ObjectMethods object;
    i32 (*computeHidden)(Context&, NeuralNetwork*);
    i32 (*evaluateLinear)(Context&, NeuralNetwork*);
    i32 (*evaluateLinearMasked)(Context&, NeuralNetwork*, const u8* mask);
    i32 (*evaluateExp)(Context&, NeuralNetwork*);
    i32 (*evaluateExpMasked)(Context&, NeuralNetwork*, const u8* mask);
    i32 (*evaluateLogistic)(Context&, NeuralNetwork*);
    i32 (*evaluateLogisticMasked)(Context&, NeuralNetwork*, const u8* mask);
    i32 (*evaluateOutput)(Context&, NeuralNetwork*, i32 output);
    i32 (*evaluateSoftmax)(Context&, NeuralNetwork*);
    i32 (*evaluateSoftmaxMasked)(Context&, NeuralNetwork*, const u8* mask);
    i32 (*evaluateSoftmaxTwoMasks)(Context&, NeuralNetwork*, const u8* mask, const u8* secondMask);
    i32 (*evaluateSoftmaxSplit)(Context&, NeuralNetwork*, i32 classIndex);
    i32 (*evaluateSoftmaxSplitMasked)(Context&, NeuralNetwork*, i32 classIndex, const u8* mask);
    i32 (*applyPriors)(Context&, NeuralNetwork*, i32 excludedClass);
    i32 (*applyPriorsMasked)(Context&, NeuralNetwork*, const u8* mask, i32 excludedClass);
    i32 (*setInputsI16)(Context&, NeuralNetwork*, u32 start, const i16* values, u32 count, i16 divisor);
    i32 (*setInputsF32)(Context&, NeuralNetwork*, u32 start, const f32* values, u32 count);
    i16 (*getInputI16)(Context&, const NeuralNetwork*, u32 input, f32 factor);
    f32 (*getInputF32)(Context&, const NeuralNetwork*, u32 input);
    void* (*inputBuffer)(Context&, NeuralNetwork*);
    void* (*hiddenBuffer)(Context&, NeuralNetwork*);
    i32 (*getOutputInt)(Context&, const NeuralNetwork*, u32 output, f32 factor);
    i32 (*getSecondOutputInt)(Context&, const NeuralNetwork*, u32 output);
    i32 (*getOutputQ15)(Context&, const NeuralNetwork*, u32 output);
    i32 (*getSecondOutputQ15)(Context&, const NeuralNetwork*, u32 output);
    f32 (*getOutputF32)(Context&, const NeuralNetwork*, u32 output);
    f32 (*getSecondOutputF32)(Context&, const NeuralNetwork*, u32 output);
    i32 (*isOutputZero)(Context&, const NeuralNetwork*, u32 output);
    f32 (*getOutputLogProb)(Context&, const NeuralNetwork*, u32 output);
    f32 (*getSecondOutputLogProb)(Context&, const NeuralNetwork*, u32 output);
  };
  static_assert(offsetof(Methods, getSecondOutputLogProb) == 31 * sizeof(void*));

  const NetworkShape& shape() const { return shape_; }
  bool has(auto Methods::*operation) const { return methods().*operation != nullptr; }

  /// Every evaluation but `evaluateOutput` begins with this.
  bool computeHidden(Context& ctx) { return methods().computeHidden(ctx, this) != 0; }
  bool evaluateLinear(Context& ctx) { return evaluateLinearMasked(ctx, nullptr); }
  bool evaluateLinearMasked(Context& ctx, const u8* mask) {
    return methods().evaluateLinearMasked(ctx, this, mask) != 0;
  }
  bool evaluateExp(Context& ctx) { return evaluateExpMasked(ctx, nullptr); }
  bool evaluateExpMasked(Context& ctx, const u8* mask) { return methods().evaluateExpMasked(ctx, this, mask) != 0; }
  bool evaluateLogistic(Context& ctx) { return evaluateLogisticMasked(ctx, nullptr); }
  bool evaluateLogisticMasked(Context& ctx, const u8* mask) {
    return methods().evaluateLogisticMasked(ctx, this, mask) != 0;
  }
  /// One output as a linear sum, from the hidden layer as the last evaluation or `computeHidden` left it.
  bool evaluateOutput(Context& ctx, i32 output) { return methods().evaluateOutput(ctx, this, output) != 0; }
  bool evaluateSoftmax(Context& ctx) { return evaluateSoftmaxMasked(ctx, nullptr); }
  bool evaluateSoftmaxMasked(Context& ctx, const u8* mask) {
    return methods().evaluateSoftmaxMasked(ctx, this, mask) != 0;
  }
  /// Only fixed-point networks. The second softmax goes to the second outputs.
  bool evaluateSoftmaxTwoMasks(Context& ctx, const u8* mask, const u8* secondMask) {
    return methods().evaluateSoftmaxTwoMasks(ctx, this, mask, secondMask) != 0;
  }
  /// The given class stands for itself, as a logistic output; the softmax runs over the others.
  bool evaluateSoftmaxSplit(Context& ctx, i32 classIndex) {
    return evaluateSoftmaxSplitMasked(ctx, classIndex, nullptr);
  }
  bool evaluateSoftmaxSplitMasked(Context& ctx, i32 classIndex, const u8* mask) {
    return methods().evaluateSoftmaxSplitMasked(ctx, this, classIndex, mask) != 0;
  }
  /// Divides by the classes' frequencies in training, where the network has them. -1: no class is left out.
  bool applyPriors(Context& ctx, i32 excludedClass) { return applyPriorsMasked(ctx, nullptr, excludedClass); }
  bool applyPriorsMasked(Context& ctx, const u8* mask, i32 excludedClass) {
    return methods().applyPriorsMasked(ctx, this, mask, excludedClass) != 0;
  }

  /// A float network divides the values; a fixed-point network takes them as they are. Input 0 is the caller's too: it
  /// is meant to hold 1.0.
  bool setInputsI16(Context& ctx, u32 start, const i16* values, u32 count, i16 divisor) {
    return methods().setInputsI16(ctx, this, start, values, count, divisor) != 0;
  }
  bool setInputsF32(Context& ctx, u32 start, const f32* values, u32 count) {
    return methods().setInputsF32(ctx, this, start, values, count) != 0;
  }
  i16 getInputI16(Context& ctx, u32 input, f32 factor) const { return methods().getInputI16(ctx, this, input, factor); }
  f32 getInputF32(Context& ctx, u32 input) const { return methods().getInputF32(ctx, this, input); }
  /// i16 or f32 values. Another network can read them in place: see `WeightBlob::createOnHiddenOf`.
  void* inputBuffer(Context& ctx) { return methods().inputBuffer(ctx, this); }
  void* hiddenBuffer(Context& ctx) { return methods().hiddenBuffer(ctx, this); }

  /// The getters take an output from 1 to outputCount - 1 and check nothing.
  i32 getOutputInt(Context& ctx, u32 output, f32 factor) const {
    return methods().getOutputInt(ctx, this, output, factor);
  }
  i32 getSecondOutputInt(Context& ctx, u32 output) const { return methods().getSecondOutputInt(ctx, this, output); }
  i32 getOutputQ15(Context& ctx, u32 output) const {
    return outputsQ15_ ? outputsQ15_[output] : methods().getOutputQ15(ctx, this, output);
  }
  i32 getSecondOutputQ15(Context& ctx, u32 output) const { return methods().getSecondOutputQ15(ctx, this, output); }
  f32 getOutputF32(Context& ctx, u32 output) const { return methods().getOutputF32(ctx, this, output); }
  f32 getSecondOutputF32(Context& ctx, u32 output) const { return methods().getSecondOutputF32(ctx, this, output); }
  bool isOutputZero(Context& ctx, u32 output) const { return methods().isOutputZero(ctx, this, output) != 0; }
  f32 getOutputLogProb(Context& ctx, u32 output) const { return methods().getOutputLogProb(ctx, this, output); }
  f32 getSecondOutputLogProb(Context& ctx, u32 output) const {
    return methods().getSecondOutputLogProb(ctx, this, output);
  }

 protected:
  /// Whether a class that a caller names has an output; reports when not.
  bool checkClass(Context& ctx, i32 classIndex) const {
    if (classIndex >= 0 && u32(classIndex) + 1 < shape_.outputCount) return true;
    return ctx.fail(ErrorIndexOutOfRange, uintptr_t(classIndex));
  }
  bool checkInputs(Context& ctx, u32 start, u32 count) const {
    if (u64(start) + count <= shape_.inputCount) return true;
    return ctx.fail(ErrorIndexOutOfRange, uintptr_t(start));
  }

  NetworkShape shape_;
  const i32* outputsQ15_ = nullptr;  ///< of a network that keeps them so: it saves a call for each of many labels

 private:
  const Methods& methods() const { return methodsOf(*this); }
};

}  // namespace tavorine
