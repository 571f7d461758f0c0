/*
 * Evaluates a network with at most one hidden layer in floats, and reads and writes its shape and
 * weights. Inputs are summed into hidden_ and pass through tanh; the last layer then sums into
 * outputs_, where the activations replace the sums in place. Each masked evaluation therefore
 * starts from fresh sums. Reading takes two steps in a fixed order: readMlpHeader builds a zeroed
 * network of the stored shape, then readMlpWeights fills it.
 */
#include "engines/networks/float_mlp.h"

#include <algorithm>

#include "engines/networks/float_mlp_form.h"

namespace tavorine {

namespace {

/// Beyond this the exponential is as good as infinite.
constexpr f32 LargestExponent = 75;

f32 exponential(Context& ctx, f32 x) {
  return f32(ctx.maths->hostExp(std::min(x, LargestExponent)));
}

f32 logistic(Context& ctx, f32 x) {
  // The logistic of 2x, so 0 gives 0.5. The limit concerns very negative x only, where the result
  // is practically 0.
  return -2 * x > LargestExponent ? 0.0f : f32(1 / (ctx.maths->hostExp(-2 * x) + 1));
}

f32 hyperbolicTangent(Context& ctx, f32 x) {
  const f32 doubled = 2 * x;
  // Without these limits the power could become infinite as a float, and infinity divided by
  // infinity is not a number.
  if (doubled > LargestExponent) return 1;
  if (doubled < -LargestExponent) return -1;
  const f32 power = f32(ctx.maths->hostExp(doubled));
  return (power - 1) / (power + 1);
}

}  // namespace

bool FloatMlp::init(Context& ctx, const NetworkShape& shape, f32* inputs, const FloatWeights& weights) {
  if (!shape.isSound()) return ctx.fail(ErrorBadInitArguments, &shape);
  shape_ = shape;
  weights_ = weights;
  inputs_ = inputs;
  const auto arrange = [&](BlockLayout& layout) {
    if (!inputs) layout.place(inputs_, shape.inputCount);
    // Null weights make the network place its own, so weights_ and not the argument is what the
    // last layer must be connected to, and only after this step.
    if (!weights.first.weights) arrangeMatrices(layout, shape, weights_);
    if (!weights.groups.ends) weights_.groups.arrange(layout, shape);
    last_.connect(shape, weights_);
    last_.arrange(layout);
    if (shape.hiddenCount) layout.place(hidden_, shape.hiddenCount);
    layout.place(outputs_, shape.outputCount);
  };
  return BlockLayout::allocate(ctx, block_, arrange);
}

bool FloatMlp::computeHidden(Context& ctx) {
  if (!hidden_) return true;
  weights_.first.sumUnits(inputs_, {shape_.hiddenCount - 1}, hidden_);
  for (u32 unit = 1; unit < shape_.hiddenCount; unit++) hidden_[unit] = hyperbolicTangent(ctx, hidden_[unit]);
  // The constant unit, which the loop above leaves out, as it has no weights.
  hidden_[0] = 1;
  return true;
}

void FloatMlp::sumOutputs(Context& ctx, const u8* mask) {
  computeHidden(ctx);
  last_.sumOutputs(lastInputs(), mask, outputs_);
}

bool FloatMlp::evaluateLinearMasked(Context& ctx, const u8* mask) {
  sumOutputs(ctx, mask);
  return true;
}

bool FloatMlp::evaluateExpMasked(Context& ctx, const u8* mask) {
  sumOutputs(ctx, mask);
  shape_.select(mask).forEach([&](u32 i) { outputs_[i] = exponential(ctx, outputs_[i]); });
  return true;
}

bool FloatMlp::evaluateLogisticMasked(Context& ctx, const u8* mask) {
  sumOutputs(ctx, mask);
  shape_.select(mask).forEach([&](u32 i) { outputs_[i] = logistic(ctx, outputs_[i]); });
  return true;
}

bool FloatMlp::evaluateOutput(Context& ctx, i32 output) {
  if (!checkClass(ctx, output - 1)) return false;
  // Uses the hidden values of the last computeHidden, which must have run since the inputs
  // changed, and stores the plain sum without an activation.
  outputs_[output] = last_.sumOutput(lastInputs(), u32(output));
  return true;
}

/// Of the sums that the outputs hold. Fails when nothing is selected.
bool FloatMlp::softmax(Context& ctx, OutputSelection selection) {
  f32 largest = -std::numeric_limits<f32>::infinity(), total = 0;
  selection.forEach([&](u32 i) { largest = std::max(largest, outputs_[i]); });
  selection.forEach([&](u32 i) {
    // With the largest taken off, the greatest exponent is 0 and its power 1. Otherwise sums of 80
    // and 90 would both be cut to 75 and come out equal.
    outputs_[i] = exponential(ctx, outputs_[i] - largest);
    total += outputs_[i];
  });
  if (total == 0) return false;
  selection.forEach([&](u32 i) { outputs_[i] /= total; });
  return true;
}

bool FloatMlp::evaluateSoftmaxMasked(Context& ctx, const u8* mask) {
  sumOutputs(ctx, mask);
  return softmax(ctx, shape_.select(mask));
}

bool FloatMlp::evaluateSoftmaxSplitMasked(Context& ctx, i32 classIndex, const u8* mask) {
  if (!checkClass(ctx, classIndex)) return false;
  sumOutputs(ctx, mask);
  const u32 apart = u32(classIndex) + 1;
  // Its probability stands by itself; the softmax below leaves this output out and makes the
  // others add up to 1. If no other is selected the call fails, though this one is already stored.
  if (shape_.select(mask).has(apart)) outputs_[apart] = logistic(ctx, outputs_[apart]);
  return softmax(ctx, shape_.select(mask, apart));
}

bool FloatMlp::setInputsI16(Context& ctx, u32 start, const i16* values, u32 count, i16 divisor) {
  if (!checkInputs(ctx, start, count)) return false;
  for (u32 i = 0; i < count; i++) inputs_[start + i] = f32(values[i]) / divisor;
  return true;
}

bool FloatMlp::setInputsF32(Context& ctx, u32 start, const f32* values, u32 count) {
  if (!checkInputs(ctx, start, count)) return false;
  std::copy_n(values, count, inputs_ + start);
  return true;
}

// ---- stored form ----

/// Without memory the network has no layers.
bool FloatMlp::beginAnew(Context& ctx, NetworkShape shape) {
  // The shape comes by value because readMlpWeights passes shape_, a member of the very object
  // that is renewed here.
  renew(*this);
  if (init(ctx, shape, nullptr, {})) return true;
  renew(*this);
  return false;
}

bool FloatMlp::readMlpHeader(Context& ctx, StreamReader* reader, u32 version) {
  FormReader form(ctx, reader, version);
  NetworkShape shape;
  if (!storedMlpHeader(form, shape)) return false;
  // Compares the size that the shape demands with what the form can hold before any memory is
  // allocated for it.
  if (!shape.isSound() || !form.canHold(shape.storedSize(sizeof(f32)), 1)) return ctx.fail(ErrorBadFormat, this);
  return beginAnew(ctx, shape);
}

bool FloatMlp::readMlpWeights(Context& ctx, StreamReader* reader) {
  FormReader form(ctx, reader, payloadVersion);
  if (storedMlpWeights(form, shape_, weights_)) return true;
  // Weights may have been read in part, so the network is rebuilt with the same shape and zeroed
  // weights.
  beginAnew(ctx, shape_);
  return false;
}

u32 FloatMlp::mlpPayloadSize(Context& ctx) {
  u32 size = 0;
  FormSizer form(ctx, &size, payloadVersion);
  // Runs the same two functions as writeMlpPayload, with a form that counts, so the size follows
  // any change to the stored layout. A failure gives 0.
  return storedMlpHeader(form, shape_) && storedMlpWeights(form, shape_, weights_) ? size : 0;
}

bool FloatMlp::writeMlpPayload(Context& ctx, StreamWriter* writer) {
  FormWriter form(ctx, writer, payloadVersion);
  return storedMlpHeader(form, shape_) && storedMlpWeights(form, shape_, weights_);
}

// ---- tables ----

constinit const FloatMlp::Statics FloatMlp::statics = {
    .readMlpHeader = slot<&FloatMlp::readMlpHeader>,
    .readMlpWeights = slot<&FloatMlp::readMlpWeights>,
    .unused = nullptr,
    .mlpFormatVersion = [](Context&) { return payloadVersion; },
    .mlpPayloadSize = slot<&FloatMlp::mlpPayloadSize>,
    .writeMlpPayload = slot<&FloatMlp::writeMlpPayload>,
};

// The second log probability shares the function of the first, which returns 0 for every output.
// Slots not named here get their default initialiser, or null.
constinit const NeuralNetwork::Methods FloatMlp::table = {
    .object = objectMethods<FloatMlp>(),
    .computeHidden = slot<&FloatMlp::computeHidden>,
    .evaluateLinear = slot<&NeuralNetwork::evaluateLinear>,
    .evaluateLinearMasked = slot<&FloatMlp::evaluateLinearMasked>,
    .evaluateExp = slot<&NeuralNetwork::evaluateExp>,
    .evaluateExpMasked = slot<&FloatMlp::evaluateExpMasked>,
    .evaluateLogistic = slot<&NeuralNetwork::evaluateLogistic>,
    .evaluateLogisticMasked = slot<&FloatMlp::evaluateLogisticMasked>,
    .evaluateOutput = slot<&FloatMlp::evaluateOutput>,
    .evaluateSoftmax = slot<&NeuralNetwork::evaluateSoftmax>,
    .evaluateSoftmaxMasked = slot<&FloatMlp::evaluateSoftmaxMasked>,
    .evaluateSoftmaxSplit = slot<&NeuralNetwork::evaluateSoftmaxSplit>,
    .evaluateSoftmaxSplitMasked = slot<&FloatMlp::evaluateSoftmaxSplitMasked>,
    .applyPriors = slot<&NeuralNetwork::applyPriors>,
    .applyPriorsMasked = slot<&FloatMlp::applyPriorsMasked>,
    .setInputsI16 = slot<&FloatMlp::setInputsI16>,
    .setInputsF32 = slot<&FloatMlp::setInputsF32>,
    .getInputI16 = slot<&FloatMlp::getInputI16>,
    .getInputF32 = slot<&FloatMlp::getInputF32>,
    .inputBuffer = slot<&FloatMlp::inputBuffer>,
    .hiddenBuffer = slot<&FloatMlp::hiddenBuffer>,
    .getOutputInt = slot<&FloatMlp::getOutputInt>,
    .getOutputQ15 = slot<&FloatMlp::getOutputQ15>,
    .getOutputF32 = slot<&FloatMlp::getOutputF32>,
    .isOutputZero = slot<&FloatMlp::isOutputZero>,
    .getOutputLogProb = slot<&FloatMlp::getOutputLogProb>,
    .getSecondOutputLogProb = slot<&FloatMlp::getOutputLogProb>,
};

}  // namespace tavorine
