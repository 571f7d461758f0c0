// A perceptron with one hidden layer while it is being trained. It works on a whole batch of samples at a time.
#pragma once

#include <span>

#include "train/random.h"
#include "train/vectors.h"

namespace tavorine::train {

/// Weights with what their steps need to know: running means of the gradient and its square.
struct Weights {
  Matrix values, gradient, mean, square;

  Weights(size_t rows, size_t width)
      : values(rows, width), gradient(rows, width), mean(rows, width), square(rows, width) {}
  void randomize(size_t usedRows, size_t usedWidth, Random&);
};

struct StepSettings {
  f32 rate, decay;
  u32 number;  ///< of the step, from 1 on
};
/// One step down the gradient.
void improveWeights(Weights&, const StepSettings&);

/// Brings an input to mean 0 and deviation 1. The weights of the finished network take this over.
struct InputRange {
  f32 mean, scale;
};

/// Turns sums into probabilities; gives the logarithm of what they were divided by.
f32 softmax(std::span<f32> sums);

/// The weights of one moment, which several threads can use while the perceptron goes on learning.
struct FrozenPerceptron {
  size_t inputCount, hiddenCount, outputCount;
  Matrix first, second;

  /// `factors` has for each row of the inputs what its hidden units are multiplied by.
  void evaluate(const Matrix& inputs, std::span<const f32* const> factors, Matrix& hidden, Matrix& outputs) const;
};

class Perceptron {
 public:
  /// `hiddenCount` includes unit 0, which is always 1. The inputs have a constant of their own.
  Perceptron(size_t inputCount, size_t hiddenCount, size_t outputCount, size_t batch, Random);

  /// A row for each sample of the batch, which may change its size; what is beyond the input count must be 0.
  Matrix& inputs() { return inputs_; }
  const Matrix& hidden() const { return hidden_; }
  const Matrix& outputs() const { return outputs_; }
  /// How much worse the result gets with each output.
  Matrix& outputErrors() { return outputErrors_; }

  FrozenPerceptron frozen() const { return {inputCount, hiddenCount, outputCount, first.values, second.values}; }

  /// A share `dropout` of the hidden units stays silent.
  void evaluate(f32 dropout = 0);
  /// Enough to `improve` by errors that a frozen copy has made with these factors.
  void evaluateHidden(std::span<const f32* const> factors);
  void improve(const StepSettings&);

  size_t inputCount, hiddenCount, outputCount;
  Weights first, second;

 private:
  Matrix inputs_, hidden_, outputs_, outputErrors_, hiddenErrors_, dropped_;
  Random random_;
};

}  // namespace tavorine::train
