/*
 * Creates a network for each feature group that is on, hands it the group's vector and runs it
 * under a mask. Output stages sit on the hidden layers of these networks, so a hidden layer must
 * be computed before its stage. Each evaluation notes in readsStages_ which set was run, and score
 * and value follow that.
 */
#include "classifiers/common/label_networks.h"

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
  for (u32 group = 0; group < networks.size(); group++) {
    if (!features.has(group)) continue;
    WeightBlob* blob = networks[group].get();
    if (!blob) return ctx.fail(ErrorNotReady, group);
    // A network given a vector reads it in place from then on; one given null has inputs of its
    // own, which feed fills.
    networks_[group] = blob->createNetwork(ctx, readsInPlace(*blob) ? features.vector(group).data() : nullptr);
    if (!networks_[group]) return false;
    // Added only once the network exists, so that loops over groups() can use it without a test.
    groups_[count_++] = FeatureGroup(group);
    if (!hasStages_) continue;
    if (!stages[group]) return ctx.fail(ErrorNotReady, group);
    stages_[group] = stages[group]->createOnHiddenOf(ctx, *networks_[group]);
    if (!stages_[group]) return false;
  }
  return true;
}

bool LabelNetworks::initWithOwnInputs(Context& ctx, const SegmentFeatures& features, Blobs networks, bool asFloat) {
  for (u32 group = 0; group < networks.size(); group++) {
    if (!features.has(group)) continue;
    WeightBlob* blob = networks[group].get();
    if (!blob) return ctx.fail(ErrorNotReady, group);
    networks_[group] = asFloat ? blob->createFloatNetwork(ctx) : blob->createNetwork(ctx);
    if (!networks_[group]) return false;
    groups_[count_++] = FeatureGroup(group);
  }
  return true;
}

void LabelNetworks::feed(Context& ctx, const SegmentFeatures& features, i32 source) {
  for (const u32 group : groups()) {
    NeuralNetwork& network = *networks_[group];
    const i16* vector = features.vector(group).data();
    // A network whose input buffer is the vector itself already sees the new features, so copying
    // is left out.
    if ((source != SegmentFeatures::AllGroups && u32(source) != group) || network.inputBuffer(ctx) == vector) continue;
    network.setInputsI16(ctx, 0, vector, network.shape().inputCount, features.scaleOf(group));
  }
}

void LabelNetworks::evaluate(Context& ctx, const SegmentFeatures& features, const u8* mask, Label residual) {
  feed(ctx, features);
  readsStages_ = false;
  for (const u32 group : groups()) {
    NeuralNetwork& network = *networks_[group];
    // It only fails when the mask names nothing, and then nothing is read.
    network.evaluateSoftmaxMasked(ctx, mask);
    // Outputs are shifted by one, so with 100 of them a residual label of 98 is the last that
    // exists; 99 is passed as -1, meaning none.
    network.applyPriorsMasked(ctx, mask, residual + 1u < network.shape().outputCount ? residual : -1);
    // This evaluation's scores do not need it; it prepares the stage for stageScore, which
    // computes single outputs on request.
    if (hasStages_) stages_[group]->computeHidden(ctx);
  }
}

void LabelNetworks::evaluateStages(Context& ctx, const SegmentFeatures& features, const u8* mask) {
  feed(ctx, features);
  readsStages_ = true;
  for (const u32 group : groups()) {
    // The network's own output layer is skipped, since the stage replaces it.
    networks_[group]->computeHidden(ctx);
    stages_[group]->evaluateLogisticMasked(ctx, mask);
  }
}

}  // namespace tavorine
