/*
 * Keeps a perceptron's float weights in one block, which is filled from a stream or from an
 * existing `FloatMlp` and from which networks are created. The shape comes first on either path,
 * because `arrange` derives the places of matrices and groups from it.
 */
#include "engines/networks/packed_weight_blob.h"

#include "engines/networks/float_mlp_form.h"

namespace tavorine {

void PackedWeightBlob::arrange(BlockLayout& layout) {
  arrangeMatrices(layout, shape_, weights_);
  weights_.groups.arrange(layout, shape_);
}

template <class Form>
bool PackedWeightBlob::storedForm(Form& form) {
  if (!storedMlpHeader(form, shape_)) return false;
  if constexpr (Form::reading) {
    // Must stand between header and weights: the header gives the sizes, and the weights are read
    // into the allocated block.
    if (!this->allocateForLoading(form, sizeof(f32))) return false;
  }
  return storedMlpWeights(form, shape_, weights_);
}

Owned<NeuralNetwork> PackedWeightBlob::createNetwork(Context& ctx, void* input) {
  if (!checkOutputs(ctx)) return {};
  return create<FloatMlp>(ctx, shape_, static_cast<f32*>(input), weights_);
}

bool PackedWeightBlob::importFloatWeights(Context& ctx, FloatMlp* network) {
  const FloatWeights& from = network->weights();
  // Only an empty blob takes over shape and groups. A filled one keeps its own groups and needs
  // just matching layers: a network with 200 ungrouped outputs fits a blob with 200 raw outputs in
  // groups.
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

// Both creation slots share one function, since the weights are floats already.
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
