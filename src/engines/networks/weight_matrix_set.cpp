/*
 * Keeps the fixed-point matrices, groups and priors of a perceptron in one block of memory and
 * makes networks from them. `init` or loading first settles shape and flags and then allocates,
 * whereupon `arrange` places the arrays by them. The setters, the network makers and the import
 * start with `checkOutputs`, so they fail while there are no weights. One template, `storedForm`,
 * serves reading, sizing and writing alike.
 */
#include "engines/networks/weight_matrix_set.h"

#include <algorithm>

namespace tavorine {

void WeightMatrixSet::arrange(BlockLayout& layout) {
  weights_.first.arrange(layout, weights_.firstFormat(), shape_.inputCount, shape_.secondCount());
  if (shape_.hiddenCount) {
    weights_.second.arrange(layout, weights_.secondFormat(), shape_.hiddenCount, shape_.lastCount());
  }
  weights_.groups.arrange(layout, shape_);
  // Output 0 has no prior, so 101 outputs take 100 values. The flags must be final before
  // `allocate`, since they decide whether this array exists.
  if (weights_.flags & FixedWeights::HasPriors) layout.place(weights_.priors, shape_.outputCount - 1);
}

bool WeightMatrixSet::init(Context& ctx, const Parameters& parameters) {
  shape_ = {.networkTag = parameters.networkTag,
            .inputCount = parameters.inputCount,
            .hiddenCount = parameters.hiddenCount,
            .unitCount = parameters.unitCount,
            .memberCount = parameters.memberCount,
            .outputCount = parameters.outputCount};
  weights_.flags = parameters.flags;
  weights_.fractionBits = parameters.fractionBits;
  // Tested before `allocate`, because `arrange` lays out the memory from these counts and formats.
  if (!shape_.isSound() || !weights_.isSound(shape_.hiddenCount != 0))
    return ctx.fail(ErrorBadInitArguments, &parameters);
  return allocate(ctx);
}

bool WeightMatrixSet::setGroups(Context& ctx, std::span<const u32> ends, std::span<const u16> members) {
  if (!checkOutputs(ctx)) return false;
  return weights_.groups.assign(shape_, ends, members) || ctx.fail(ErrorArgumentMismatch, ends.data());
}

bool WeightMatrixSet::setPriors(Context& ctx, std::span<const i16> priors) {
  if (!checkOutputs(ctx)) return false;
  // The number wanted follows the present output count, which `setOutputCount` may have lowered:
  // with 50 outputs it is 49. Without `HasPriors`, `arrange` places no priors, so there is nothing
  // to fill.
  if (!weights_.priors || priors.size() != shape_.outputCount - 1)
    return ctx.fail(ErrorArgumentMismatch, priors.data());
  std::copy(priors.begin(), priors.end(), weights_.priors);
  return true;
}

/// Up to version 256 there are no flags, but always priors; groups came with version 261. Version 257 has room for
/// priors even where there are none: it lies at the end of the block and is passed over with it.
template <class Form>
bool WeightMatrixSet::storedForm(Form& form) {
  // The order here is the order in the stream. A field that a version lacks keeps the default that
  // `clear` gave it before loading, so a new field needs a version test of its own, or older
  // blocks would be read out of step.
  if (!(form.version <= 256 || form.number(weights_.flags)) || !form.number(shape_.networkTag) ||
      !form.number(shape_.inputCount) || !form.number(shape_.hiddenCount) ||
      !(form.version <= 260 || (form.number(shape_.unitCount) && form.number(shape_.memberCount))) ||
      !form.number(shape_.outputCount) || !form.number(weights_.fractionBits)) {
    return false;
  }
  const bool hasSecond = shape_.hiddenCount != 0;
  if constexpr (Form::reading) {
    // Memory is taken between the counts and the arrays: the arrays need a place to be read into,
    // and the counts must be tested first, lest a damaged one ask for far more than the stream
    // holds.
    if (!weights_.isSound(hasSecond)) return form.ctx.fail(ErrorBadFormat, this);
    if (!this->allocateForLoading(form, sizeof(i8))) return false;
  }
  const u32 fractionBits = u32(weights_.fractionBits);
  return weights_.first.storedForm(form, weights_.firstFormat(), shape_.secondCount(), fractionBits) &&
         (!hasSecond || weights_.second.storedForm(form, weights_.secondFormat(), shape_.lastCount(), fractionBits)) &&
         weights_.groups.storedForm(form, shape_) &&
         (!(weights_.flags & FixedWeights::HasPriors) ||
          form.values(std::span(weights_.priors, shape_.outputCount - 1)));
}

Owned<NeuralNetwork> WeightMatrixSet::createNetwork(Context& ctx, void* input) {
  if (!checkOutputs(ctx)) return {};
  return create<FixedPointMlp>(ctx, shape_, static_cast<i16*>(input), weights_);
}

Owned<NeuralNetwork> WeightMatrixSet::createFloatNetwork(Context& ctx, void* input) {
  if (!checkOutputs(ctx)) return {};
  FloatWeights weights;
  // The matrices are still unset here; `copyTo` fills those of the finished network, converted
  // with `fractionBits`.
  weights.groups = weights_.groups;
  Owned<FloatMlp> network = create<FloatMlp>(ctx, shape_, static_cast<f32*>(input), weights);
  if (!network) return {};
  weights_.first.copyTo(network->weights().first, weights_.fractionBits);
  if (shape_.hiddenCount) weights_.second.copyTo(network->weights().second, weights_.fractionBits);
  return network;
}

bool WeightMatrixSet::importFloatWeights(Context& ctx, FloatMlp* network) {
  if (!checkOutputs(ctx)) return false;
  if (!shape_.hasLayersOf(network->shape())) return ctx.fail(ErrorArgumentMismatch, network);
  // Overwrites the weights in place, so networks that already read this blob compute with the new
  // ones. Groups and priors stay as they are.
  weights_.first.quantise(network->weights().first, weights_.fractionBits);
  if (shape_.hiddenCount) weights_.second.quantise(network->weights().second, weights_.fractionBits);
  return true;
}

// Calls through a `WeightBlob` arrive here. The entries must keep the order of
// `WeightBlob::Methods`, as designated initialisers require.
constinit const WeightBlob::Methods WeightMatrixSet::table = {
    .object = objectMethods<WeightMatrixSet>(),
    .loadBlob = slot<&WeightMatrixSet::loadBlob>,
    .blobVersion = slot<&WeightMatrixSet::blobVersion>,
    .addBlobSize = slot<&WeightMatrixSet::addBlobSize>,
    .saveBlob = slot<&WeightMatrixSet::saveBlob>,
    .blobMemorySize = slot<&WeightMatrixSet::blobMemorySize>,
    .setOutputCount = slot<&WeightBlob::setOutputCount>,
    .createNetwork = slot<&WeightMatrixSet::createNetwork>,
    .createFloatNetwork = slot<&WeightMatrixSet::createFloatNetwork>,
    .importFloatWeights = slot<&WeightMatrixSet::importFloatWeights>,
};

}  // namespace tavorine
