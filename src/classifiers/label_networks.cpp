/*
 * Makes a network for each group that the features have, with an output stage on its hidden layer
 * if stages are given, and runs them all on one segment. Groups without features leave empty
 * slots, which evaluation and counting pass over. `init` must have succeeded before `evaluate`.
 */
#include "classifiers/label_networks.h"

#include <algorithm>

#include "engines/networks/weight_matrix_set.h"

namespace tavorine {

namespace {

/// Only fixed-point networks read the vectors as they are.
bool readsInPlace(const WeightBlob& blob) {
  return blob.methodTable == &WeightMatrixSet::table.object;
}

}  // namespace

bool LabelNetworks::init(Context& ctx, const SegmentFeatures& features, Blobs networks, Blobs stages) {
  hasStages_ = !stages.empty();
  for (u32 group = 0; group < GroupCount; group++) {
    if (!features.has(group)) continue;
    WeightBlob* blob = networks[group].get();
    if (!blob) return ctx.fail(ErrorNotReady, group);
    networks_[group] = blob->createNetwork(ctx, readsInPlace(*blob) ? features.vector(group).data() : nullptr);
    if (!networks_[group]) return false;
    if (!hasStages_) continue;
    if (!stages[group]) return ctx.fail(ErrorNotReady, group);
    // The stage is built on the hidden layer of this network, which must therefore exist first.
    stages_[group] = stages[group]->createOnHiddenOf(ctx, *networks_[group]);
    if (!stages_[group]) return false;
  }
  return true;
}

u32 LabelNetworks::count() const {
  return u32(std::ranges::count_if(networks_, [](const Owned<NeuralNetwork>& network) { return bool(network); }));
}

bool LabelNetworks::evaluate(Context& ctx, const SegmentFeatures& features, const u8* mask, Label residual) {
  for (u32 group = 0; group < GroupCount; group++) {
    NeuralNetwork* network = networks_[group].get();
    if (!network) continue;
    const i16* vector = features.vector(group).data();
    // The address tells whether the network was given the vector itself in `init`; any other needs
    // the values copied in and scaled each time.
    const bool isInPlace = network->inputBuffer(ctx) == vector;
    // A label's output is one higher than the label, so residual 9 needs at least 11 outputs.
    // Beyond the last output it becomes -1, and no class is set apart.
    const i32 apart = residual + 1u < network->shape().outputCount ? residual : -1;
    if ((!isInPlace && !network->setInputsI16(ctx, 0, vector, network->shape().inputCount, features.scaleOf(group))) ||
        !network->evaluateSoftmaxMasked(ctx, mask) || !network->applyPriorsMasked(ctx, mask, apart)) {
      return false;
    }
    // Only the hidden part is computed here; `stageScore` evaluates the output of a single label
    // when asked.
    if (stages_[group]) stages_[group]->computeHidden(ctx);
  }
  return true;
}

}  // namespace tavorine
