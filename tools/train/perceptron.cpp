/*
 * Computes and trains a network with one hidden layer, a batch at a time; rows of a weight matrix
 * stand for inputs and columns for units. There are two ways to a step. Either evaluate fills the
 * outputs, the caller sets outputErrors and calls improve; or frozen copies compute the outputs
 * with given factors, and evaluateHidden repeats the hidden layer with the same factors before
 * improve. In both, improve relies on the hidden values and factors that the last evaluation left
 * behind.
 */
#include "train/perceptron.h"

#include <algorithm>

namespace tavorine::train {

namespace {

/// The hyperbolic tangent in the steps of the product's table, in a form that compilers turn into vector code.
f32 squash(f32 x) {
  // An input of 1 falls on row 16 and is taken as 16 * 3 / 47 = 1.02. From 47 / 16 = 2.94 on
  // everything counts as 3, which also keeps the fraction below within the range where it is
  // accurate.
  constexpr f32 RowsForOne = 16, LastRow = 47;
  const f32 size = std::trunc(std::min(std::abs(x) * RowsForOne, LastRow)) * 3 / LastRow;
  const f32 square = size * size;
  const f32 value = size * (135135 + square * (17325 + square * (378 + square))) /
                    (135135 + square * (62370 + square * (3150 + square * 28)));
  return x < 0 ? -value : value;
}

void computeHidden(const Matrix& inputs, const Matrix& weights, std::span<const f32* const> factors, Matrix& hidden) {
  multiply(inputs, weights, hidden);
  for (size_t row = 0; row < hidden.rows; row++) {
    f32* const units = hidden.row(row);
    const f32* const factor = factors[row];
    for (size_t i = 0; i < hidden.width; i++) units[i] = squash(units[i]) * factor[i];
    // Comes last, so that unit 0 stays 1 whatever its factor is.
    units[0] = 1;
  }
}

}  // namespace

f32 softmax(std::span<f32> sums) {
  // With the largest sum taken off, no exponential exceeds 1 and the total is at least 1. Two sums
  // of 1000 give 0.5 each and return 1000 + log 2. There must be at least one sum.
  const f32 largest = *std::ranges::max_element(sums);
  f32 total = 0;
  for (f32& sum : sums) total += sum = std::exp(sum - largest);
  for (f32& sum : sums) sum /= total;
  return largest + std::log(total);
}

void FrozenPerceptron::evaluate(const Matrix& inputs, std::span<const f32* const> factors, Matrix& hidden,
                                Matrix& outputs) const {
  computeHidden(inputs, first, factors, hidden);
  multiply(hidden, second, outputs);
}

/// Adam, with the decay apart from the gradient.
void improveWeights(Weights& weights, const StepSettings& settings) {
  constexpr f32 Mean = 0.9f, Square = 0.99f;
  // Makes up for means that start at 0: in step 1 the mean is a tenth of the gradient and so is
  // this share. Step number 0 would divide by zero.
  const f32 meanShare = 1 - std::pow(Mean, f32(settings.number));
  const f32 squareShare = 1 - std::pow(Square, f32(settings.number));
  const f32 rate = settings.rate / meanShare, kept = 1 - settings.rate * settings.decay;
  f32* const values = weights.values.values.data();
  f32* const means = weights.mean.values.data();
  f32* const squares = weights.square.values.data();
  const f32* const gradients = weights.gradient.values.data();
  for (size_t i = 0; i < weights.values.values.size(); i++) {
    const f32 gradient = gradients[i];
    means[i] = Mean * means[i] + (1 - Mean) * gradient;
    squares[i] = Square * squares[i] + (1 - Square) * gradient * gradient;
    values[i] = kept * values[i] - rate * means[i] / (std::sqrt(squares[i] / squareShare) + 1e-8f);
  }
}

void Weights::randomize(size_t usedRows, size_t usedWidth, Random& random) {
  // Keeps the sum over all inputs near deviation 1 if theirs is 1; for 400 rows the range is 0.05.
  const f32 range = 1 / std::sqrt(f32(usedRows));
  for (size_t row = 0; row < usedRows; row++) {
    for (size_t column = 0; column < usedWidth; column++) values.row(row)[column] = random.normal() * range;
  }
}

Perceptron::Perceptron(size_t inputCount, size_t hiddenCount, size_t outputCount, size_t batch, Random random)
    : inputCount(inputCount),
      hiddenCount(hiddenCount),
      outputCount(outputCount),
      first(paddedWidth(inputCount), paddedWidth(hiddenCount)),
      second(paddedWidth(hiddenCount), paddedWidth(outputCount)),
      inputs_(batch, first.values.rows),
      hidden_(batch, second.values.rows),
      outputs_(batch, second.values.width),
      outputErrors_(batch, second.values.width),
      hiddenErrors_(batch, second.values.rows),
      dropped_(batch, second.values.rows),
      random_(random) {
  first.randomize(inputCount, hiddenCount, random_);
  second.randomize(hiddenCount, outputCount, random_);
}

void Perceptron::evaluate(f32 dropout) {
  multiply(inputs_, first.values, hidden_);
  for (f32& value : hidden_.values) value = squash(value);
  // Filled even without dropout, because improve divides by these factors.
  dropped_.resize(hidden_.rows, hidden_.width);
  std::ranges::fill(dropped_.values, 1.0f);
  if (dropout > 0) {
    // One random number decides on two units, 16 bits for each, so the count of values must be
    // even. For a dropout of 0.25 the limit is 16384, and the units that remain are multiplied by
    // 1.33 to keep the expected sum.
    const u32 limit = u32(dropout * 65536);
    const f32 scale = 1 / (1 - dropout);
    for (size_t i = 0; i < hidden_.values.size(); i += 2) {
      const u32 bits = random_.next();
      dropped_.values[i] = (bits & 0xFFFF) < limit ? 0 : scale;
      dropped_.values[i + 1] = bits >> 16 < limit ? 0 : scale;
    }
    for (size_t i = 0; i < hidden_.values.size(); i++) hidden_.values[i] *= dropped_.values[i];
  }
  for (size_t row = 0; row < hidden_.rows; row++) hidden_.row(row)[0] = dropped_.row(row)[0] = 1;
  multiply(hidden_, second.values, outputs_);
}

void Perceptron::evaluateHidden(std::span<const f32* const> factors) {
  computeHidden(inputs_, first.values, factors, hidden_);
  dropped_.resize(hidden_.rows, hidden_.width);
  for (size_t row = 0; row < hidden_.rows; row++) {
    std::copy_n(factors[row], hidden_.width, dropped_.row(row));
    dropped_.row(row)[0] = 1;
  }
}

void Perceptron::improve(const StepSettings& settings) {
  multiplyTransposed(hidden_, outputErrors_, second.gradient);
  // Needs the second weights as they were in the evaluation, so both gradients are computed before
  // either matrix takes its step.
  multiplyByTransposed(outputErrors_, second.values, hiddenErrors_);
  for (size_t i = 0; i < hidden_.values.size(); i++) {
    // Dividing by the factor restores the squashed value for the slope 1 - y * y; a silent unit
    // passes no error. With factor 2 and a stored 1.2, y is 0.6 and the error is multiplied by 2 *
    // 0.64 = 1.28.
    const f32 factor = dropped_.values[i], squashed = factor > 0 ? hidden_.values[i] / factor : 0;
    hiddenErrors_.values[i] *= factor * (1 - squashed * squashed);  // nothing for unit 0, which is 1
  }
  multiplyTransposed(inputs_, hiddenErrors_, first.gradient);
  improveWeights(first, settings);
  improveWeights(second, settings);
}

}  // namespace tavorine::train
