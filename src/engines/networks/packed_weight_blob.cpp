#include "engines/networks/packed_weight_blob.h"

namespace tavorine {

void PackedWeightBlob::arrange(BlockLayout& layout) {
  arrangeMatrices(layout, shape_, weights_);
  weights_.groups.arrange(layout, shape_);
}

/// Groups came with version 257. Without a hidden layer there are none, whatever their counts say.
template <class Form>
bool PackedWeightBlob::storedForm(Form& form) {
  if (!form.number(shape_.networkTag) || !form.number(shape_.inputCount) || !form.number(shape_.hiddenCount) ||
      !(form.version <= 256 || (form.number(shape_.unitCount) && form.number(shape_.memberCount))) ||
      !form.number(shape_.outputCount)) {
    return false;
  }
  if constexpr (Form::reading) {
    if (shape_.hiddenCount == 0) shape_.unitCount = shape_.memberCount = 0;
    if (!this->allocateForLoading(form, sizeof(f32))) return false;
  }
  return weights_.first.storedForm(form, shape_.secondCount()) &&
         (shape_.hiddenCount == 0 || weights_.second.storedForm(form, shape_.lastCount())) &&
         weights_.groups.storedForm(form, shape_);
}

Owned<NeuralNetwork> PackedWeightBlob::createNetwork(Context& ctx, void* input) {
  if (!checkOutputs(ctx)) return {};
  return create<FloatMlp>(ctx, shape_, static_cast<f32*>(input), weights_);
}

bool PackedWeightBlob::importFloatWeights(Context& ctx, FloatMlp* network) {
  const FloatWeights& from = network->weights();
  if (storedOutputCount_ == 0) {
    shape_ = network->shape();
    if (!allocate(ctx)) return false;
    if (shape_.unitCount) {
      weights_.groups.assign(shape_, {from.groups.ends, shape_.outputCount - 1},
                             {from.groups.members, shape_.memberCount});
    }
  }
  if (!checkOutputs(ctx)) return false;
  if (!shape_.hasLayersOf(network->shape())) return ctx.fail(ErrorArgumentMismatch, network);
  weights_.first.copyFrom(from.first);
  if (shape_.hiddenCount) weights_.second.copyFrom(from.second);
  return true;
}

constinit const WeightBlob::Methods PackedWeightBlob::table = {
    .object = objectMethods<PackedWeightBlob>(),
    .loadBlob = slot<&PackedWeightBlob::loadBlob>,
    .blobVersion = slot<&PackedWeightBlob::blobVersion>,
    .addBlobSize = slot<&PackedWeightBlob::addBlobSize>,
    .saveBlob = slot<&PackedWeightBlob::saveBlob>,
    .blobMemorySize = slot<&PackedWeightBlob::blobMemorySize>,
    .setOutputCount = slot<&WeightBlob::setOutputCount>,
    .createNetwork = slot<&PackedWeightBlob::createNetwork>,
    .createFloatNetwork = slot<&PackedWeightBlob::createNetwork>,
    .importFloatWeights = slot<&PackedWeightBlob::importFloatWeights>,
};

}  // namespace tavorine
