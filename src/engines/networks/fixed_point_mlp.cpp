/*
 * Evaluates a network with at most one hidden layer in integers. The first matrix sums the inputs
 * into sums_, the tanh kernel turns those into hidden_, and the last layer then overwrites sums_
 * with the output sums. The evaluations write outputs_.values from these and, except for the
 * linear and exponential ones, Q15 numbers into outputs_.prob, which the output getters read. So
 * inputs come first, then an evaluation, then the priors, which change the results in place. A
 * softmax also leaves softmaxShift_ and probNormaliser_ behind for logProb.
 */
#include "engines/networks/fixed_point_mlp.h"

#include <algorithm>

#include "core/maths/fixed_maths.h"

namespace tavorine {

namespace {

// The activation tables have 16 rows for 1.0 (the logistic one 16 for 2.0); sums have twice the binary places.
// What the tables give has 10 places whatever the weights have: stored weights were made for that.
constexpr u32 tanhShift(u32 fractionBits) {
  // A sum of 1.0 with 10 binary places is 2^20, and 2^20 >> 16 gives 16 rows. The 3 to 13 places
  // that isSound admits make this a shift by 2 to 22.
  return 2 * fractionBits - 4;
}
constexpr u32 logisticShift(u32 fractionBits) {
  // One less than for tanh, so the same sum goes twice as far: 2^20 >> 15 is 32. This matches the
  // doubled sum in the logistic of evaluateSoftmaxSplitMasked.
  return 2 * fractionBits - 5;
}
constexpr u32 expShift(u32 fractionBits) {
  return 2 * fractionBits - 4;
}

/// The exponential table begins at -4.0, where its value is still close to 0.
constexpr i32 expBias(u32 fractionBits) {
  return 4 << 2 * fractionBits;
}

/// The largest sum that the exponential table covers.
constexpr i32 softmaxCeiling(u32 fractionBits) {
  return (FixedMathsTables::LastExp << expShift(fractionBits)) - expBias(fractionBits);
}

/// Towards zero, as a division does, which takes far longer.
constexpr i64 divideByOne(i64 value, u32 fractionBits) {
  // A shift alone rounds down: with 10 places -1 >> 10 is -1, but (-1 + 1023) >> 10 is 0.
  return (value < 0 ? value + (1 << fractionBits) - 1 : value) >> fractionBits;
}

/// About 25 e^x of a sum x after a shift that is not negative: `fixedExp` without its 64 bits and its branch.
struct Exponential {
  Exponential(u32 fractionBits, i32 shift) : least(shift - expBias(fractionBits)), rowShift(expShift(fractionBits)) {}
  i32 operator()(i32 sum) const {
    // Subtracts without a sign because the distance can exceed an i32. With 10 places and no
    // shift, a sum of 0 lies 2^22 above least, which gives row 64.
    const u32 row = (u32(std::max(sum, least)) - u32(least)) >> rowShift;
    return fixedMathsTables.exp[std::min(row, u32(FixedMathsTables::LastExp))];
  }
  i32 least;  ///< up to here it is 0
  u32 rowShift;
};

/// Divides numbers below 2^31 exactly, by multiplying with the reciprocal rounded up, and shifts them right.
struct Divider {
  Divider(u32 divisor, u32 thenShift) {
    // Enough places to put the reciprocal between 2^31 and 2^32: it still fits 32 bits, and its
    // rounding error stays too small to change a quotient. For the divisor 100 there are 38 places
    // and the reciprocal is 2748779070.
    const u32 places = 31 + u32(std::bit_width(divisor - 1));
    reciprocal = u32((u64{1} << places) / divisor + 1);
    // Products stay below 2^63, so a shift by 63 already gives 0; a shift by 64 or more would be
    // undefined.
    shift = places + std::min(thenShift, 63 - places);
  }
  u32 operator()(u32 number) const { return u32(u64(number) * reciprocal >> shift); }
  u32 reciprocal, shift;
};

/// The table's value for e^0.
constexpr f64 ExpOfZero = 25;

}  // namespace

bool FixedPointMlp::init(Context& ctx, const NetworkShape& shape, i16* inputs, const FixedWeights& weights) {
  if (!shape.isSound()) return ctx.fail(ErrorBadInitArguments, &shape);
  shape_ = shape;
  first_ = weights.first;
  last_.connect(shape, weights);
  priors_ = weights.priors;
  fractionBits_ = weights.fractionBits;
  inputs_ = inputs;
  kernels_ = &selectMatrixKernels();
  const auto arrange = [&](BlockLayout& layout) {
    // Tests the argument and not inputs_, which place sets, so the lambda asks for the same blocks
    // however often it runs.
    if (!inputs) layout.place(inputs_, FixedMatrix::paddedCount(shape.inputCount));
    if (shape.hiddenCount) layout.place(hidden_, FixedMatrix::paddedCount(shape.hiddenCount));
    last_.arrange(layout);
    // Both layers use this buffer in turn, hence the larger count.
    layout.place(sums_, std::max(shape.hiddenCount, shape.outputCount));
    layout.place(eitherMask_, shape.outputCount);
    for (Outputs* outputs : {&outputs_, &secondOutputs_}) {
      layout.place(outputs->values, shape.outputCount);
      layout.place(outputs->prob, shape.outputCount);
    }
  };
  if (!BlockLayout::allocate(ctx, block_, arrange)) return false;
  outputsQ15_ = outputs_.prob;
  return true;
}

bool FixedPointMlp::computeHidden(Context&) {
  if (!hidden_) return true;
  const UnitList units = {shape_.hiddenCount - 1};
  first_.sumUnits(inputs_, units, sums_);
  kernels_->tanh(sums_ + 1, units.count, tanhShift(fractionBits_), hidden_ + 1);
  // Unit 0 has no weights of its own; its constant 1.0 lets the next layer's column 0 act as a
  // bias.
  hidden_[0] = i16(one());
  return true;
}

UnitList FixedPointMlp::sumOutputs(Context& ctx, const u8* mask) {
  computeHidden(ctx);
  return last_.sumOutputs(lastInputs(), mask, sums_);
}

bool FixedPointMlp::evaluateLinearMasked(Context& ctx, const u8* mask) {
  // These keep all 2 * fractionBits_ places, and prob still holds what an earlier evaluation left
  // there.
  sumOutputs(ctx, mask).forEach([&](size_t i) { outputs_.values[i] = sums_[i]; });
  return true;
}

bool FixedPointMlp::evaluateExpMasked(Context& ctx, const u8* mask) {
  const Exponential exponential(fractionBits_, 0);
  sumOutputs(ctx, mask).forEach([&](size_t i) { outputs_.values[i] = exponential(sums_[i]); });
  return true;
}

bool FixedPointMlp::evaluateLogisticMasked(Context& ctx, const u8* mask) {
  sumOutputs(ctx, mask).forEach([&](size_t i) {
    outputs_.values[i] = fixedSigmoid(sums_[i], logisticShift(fractionBits_));
    outputs_.prob[i] = outputs_.values[i] << (15 - fractionBits_);
  });
  return true;
}

bool FixedPointMlp::evaluateOutput(Context& ctx, i32 output) {
  if (!checkClass(ctx, output - 1)) return false;
  // Takes hidden_ as it stands: after new inputs, computeHidden or a masked evaluation has to run
  // before this.
  const i32 sum = last_.sumOutput(lastInputs(), u32(output));
  outputs_.values[output] = clampTo<i16>(divideByOne(sum, fractionBits_));
  // Widens before dividing to keep the finer places: with 10 places a sum of 1536 gives the value
  // 1 but the Q15 number 48, not 32.
  outputs_.prob[output] = clampTo<i32>(divideByOne(i64(sum) << (15 - fractionBits_), fractionBits_));
  return true;
}

i32 FixedPointMlp::largestSum(UnitList units) const {
  // Stays the result for an empty list; softmax then takes a shift of 0 and has nothing to
  // normalise.
  i32 largest = INT32_MIN;
  units.forEach([&](size_t i) { largest = std::max(largest, sums_[i]); });
  return largest;
}

/// Brings the largest sum, `top`, down to the end of the exponential table. It may be that of more outputs than these.
void FixedPointMlp::softmax(UnitList units, i32 top, Outputs outputs) {
  const i32 ceiling = softmaxCeiling(fractionBits_);
  // Is 0 while the top fits the table. Taking the same amount off every sum scales all
  // exponentials alike, which the division by their total cancels.
  softmaxShift_ = std::max(top, ceiling) - ceiling;
  const Exponential exponential(fractionBits_, softmaxShift_);
  i32 largest = 0;
  i64 total = 0;
  units.forEach([&](size_t i) {
    const i32 value = exponential(sums_[i]);
    outputs.values[i] = value;
    largest = std::max(largest, value);
    total += value;
  });
  normalizeCounts15(units, largest, total, outputs);
}

bool FixedPointMlp::evaluateSoftmaxMasked(Context& ctx, const u8* mask) {
  const UnitList units = sumOutputs(ctx, mask);
  softmax(units, largestSum(units), outputs_);
  return true;
}

bool FixedPointMlp::evaluateSoftmaxSplitMasked(Context& ctx, i32 classIndex, const u8* mask) {
  if (!checkClass(ctx, classIndex)) return false;
  sumOutputs(ctx, mask);
  const u32 apart = u32(classIndex) + 1;
  if (shape_.select(mask).has(apart)) {
    // The class set apart gets 1 / (1 + e^-2x) of its own sum x, independent of the others. A sum
    // of 0 gives 0.5, in Q15 16384.
    const f32 exponent = -2 * f32(sums_[apart]) / f32(1 << 2 * fractionBits_);
    const f64 probability = exponent > 75 ? 0 : 1 / (ctx.maths->hostExp(exponent) + 1);
    outputs_.prob[apart] = truncateTo<i32>(0.5 + probability * OneQ15);
    outputs_.values[apart] = outputs_.prob[apart] >> (15 - fractionBits_);
  }
  const UnitList others = last_.list(shape_.select(mask, apart));
  softmax(others, largestSum(others), outputs_);
  return true;
}

bool FixedPointMlp::evaluateSoftmaxTwoMasks(Context& ctx, const u8* mask, const u8* secondMask) {
  const OutputSelection first = shape_.select(mask), second = shape_.select(secondMask);
  // Masks count classes from 0 and outputs from 1, hence i - 1.
  shape_.select(nullptr).forEach([&](u32 i) { eitherMask_[i - 1] = first.has(i) || second.has(i); });
  // One run over the union serves both sets, and the common top gives them the same softmaxShift_.
  // Their results need separate arrays, as an output may be in both masks.
  const i32 top = largestSum(sumOutputs(ctx, eitherMask_));
  softmax(last_.list(first), top, outputs_);
  softmax(last_.list(second), top, secondOutputs_);
  return true;
}

/// Turns the listed values, none negative, into Q15 probabilities that add up to about 1.0. Their total counts with its
/// upper 7 bits only. When all values are 0, so are the probabilities.
void FixedPointMlp::normalizeCounts15(UnitList units, i32 largest, i64 total, Outputs outputs) {
  // Also keeps the divisor below from being 0.
  if (largest == 0) return units.forEach([&](size_t i) { outputs.prob[i] = 0; });
  while (total > INT32_MAX) {
    total = 0;
    units.forEach([&](size_t i) { total += outputs.values[i] >>= 1; });
  }

  // A total of 255 has 8 bits: one is dropped, the divisor is 127, and the shares are in effect
  // taken of 254.
  const u32 totalBits = u32(std::bit_width(u32(total)));
  const u32 droppedBits = totalBits <= 7 ? 0 : totalBits - 7;
  const u32 divisor = u32(total) >> droppedBits;
  const u32 spareBits = 31 - u32(std::bit_width(u32(largest)));
  // Values move up as far as 31 bits allow before the division, and the rest of the shift brings
  // the quotient to Q15. For the values 25 and 75 the divisor is 100 and spareBits 24: (25 << 24)
  // / 100 >> 9 is 8192, a quarter.
  const Divider shareOf(divisor, droppedBits + spareBits - 15);
  units.forEach([=, valueShift = 15 - fractionBits_](size_t i) {
    // The shortened divisor can push a share past 1.0, and a sole output reaches it exactly; both
    // end one step below.
    const i32 prob = i32(std::min(shareOf(u32(outputs.values[i]) << spareBits), u32(OneQ15 - 1)));
    outputs.prob[i] = prob;
    outputs.values[i] = prob >> valueShift;
  });
  probNormaliser_ = i32(divisor << droppedBits);
}

bool FixedPointMlp::applyPriorsMasked(Context& ctx, const u8* mask, i32 excludedClass) {
  if (!priors_) return true;
  if (excludedClass != -1 && !checkClass(ctx, excludedClass)) return false;
  const u32 excluded = u32(excludedClass + 1);
  const OutputSelection selection = shape_.select(mask, excluded);
  i32* values = outputs_.values;
  // Keeps the binary places: with 10 of them, 256 (0.25) by a prior of 512 (0.5) gives 512. A
  // prior of 0 leaves its value undivided.
  const auto divide = [&](i32 value, i64 by) { return clampTo<i32>((i64(value) << fractionBits_) / by); };

  i64 total = 0;
  selection.forEach([&](u32 i) {
    if (priors_[i - 1] != 0) values[i] = divide(values[i], priors_[i - 1]);
    total += values[i];
  });
  selection.forEach([&](u32 i) {
    if (total != 0) values[i] = divide(values[i], total);
    // The others share what the excluded class leaves. If that has 256 of 1024, a share of 512
    // becomes 512 * 768 >> 10 = 384.
    if (excluded != 0) values[i] = clampTo<i32>((i64(values[i]) * (one() - values[excluded])) >> fractionBits_);
  });
  // Covers every output, unselected and excluded ones too, so prob agrees with values again,
  // though only to fractionBits_ places.
  shape_.select(nullptr).forEach(
      [&](u32 i) { outputs_.prob[i] = clampTo<i32>(i64(values[i]) << (15 - fractionBits_)); });
  return true;
}

/// The logarithm before the softmax divided by the total, so that runs over different ink can be compared.
f32 FixedPointMlp::logProb(Context& ctx, i32 prob) const {
  if (prob == 0) return -4;
  // Undoes the softmax: a value of 25 in a total of 100 has the probability 0.25, and ln 0.25 +
  // ln(100 / 25) is 0, the sum it came from. The shift is added back in the scale of the sums.
  return f32(ctx.maths->hostLog(f64(prob) / OneQ15) + ctx.maths->hostLog(probNormaliser_ / ExpOfZero) +
             f64(softmaxShift_) / (1 << 2 * fractionBits_));
}

// The divisor is ignored: values must already have fractionBits_ places, so 1.0 arrives as 1024
// when there are 10.
bool FixedPointMlp::setInputsI16(Context& ctx, u32 start, const i16* values, u32 count, i16) {
  if (!checkInputs(ctx, start, count)) return false;
  // The caller may have written into the buffer itself.
  std::memmove(inputs_ + start, values, count * sizeof(i16));
  return true;
}

bool FixedPointMlp::setInputsF32(Context& ctx, u32 start, const f32* values, u32 count) {
  if (!checkInputs(ctx, start, count)) return false;
  for (u32 i = 0; i < count; i++) inputs_[start + i] = truncateTo<i16>(values[i] * f32(one()));
  return true;
}

// Designated initialisers have to keep the order in which Methods declares its members.
constinit const NeuralNetwork::Methods FixedPointMlp::table = {
    .object = objectMethods<FixedPointMlp>(),
    .computeHidden = slot<&FixedPointMlp::computeHidden>,
    .evaluateLinear = slot<&NeuralNetwork::evaluateLinear>,
    .evaluateLinearMasked = slot<&FixedPointMlp::evaluateLinearMasked>,
    .evaluateExp = slot<&NeuralNetwork::evaluateExp>,
    .evaluateExpMasked = slot<&FixedPointMlp::evaluateExpMasked>,
    .evaluateLogistic = slot<&NeuralNetwork::evaluateLogistic>,
    .evaluateLogisticMasked = slot<&FixedPointMlp::evaluateLogisticMasked>,
    .evaluateOutput = slot<&FixedPointMlp::evaluateOutput>,
    .evaluateSoftmax = slot<&NeuralNetwork::evaluateSoftmax>,
    .evaluateSoftmaxMasked = slot<&FixedPointMlp::evaluateSoftmaxMasked>,
    .evaluateSoftmaxTwoMasks = slot<&FixedPointMlp::evaluateSoftmaxTwoMasks>,
    .evaluateSoftmaxSplit = slot<&NeuralNetwork::evaluateSoftmaxSplit>,
    .evaluateSoftmaxSplitMasked = slot<&FixedPointMlp::evaluateSoftmaxSplitMasked>,
    .applyPriors = slot<&NeuralNetwork::applyPriors>,
    .applyPriorsMasked = slot<&FixedPointMlp::applyPriorsMasked>,
    .setInputsI16 = slot<&FixedPointMlp::setInputsI16>,
    .setInputsF32 = slot<&FixedPointMlp::setInputsF32>,
    .getInputI16 = slot<&FixedPointMlp::getInputI16>,
    .getInputF32 = slot<&FixedPointMlp::getInputF32>,
    .inputBuffer = slot<&FixedPointMlp::inputBuffer>,
    .hiddenBuffer = slot<&FixedPointMlp::hiddenBuffer>,
    .getOutputInt = slot<&FixedPointMlp::getOutputInt>,
    .getSecondOutputInt = slot<&FixedPointMlp::getSecondOutputInt>,
    .getOutputQ15 = slot<&FixedPointMlp::getOutputQ15>,
    .getSecondOutputQ15 = slot<&FixedPointMlp::getSecondOutputQ15>,
    .getOutputF32 = slot<&FixedPointMlp::getOutputF32>,
    .getSecondOutputF32 = slot<&FixedPointMlp::getSecondOutputF32>,
    .isOutputZero = slot<&FixedPointMlp::isOutputZero>,
    .getOutputLogProb = slot<&FixedPointMlp::getOutputLogProb>,
    .getSecondOutputLogProb = slot<&FixedPointMlp::getSecondOutputLogProb>,
};

}  // namespace tavorine
