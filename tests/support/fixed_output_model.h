// Resources of the feature classifiers whose networks say the same whatever the ink is, so that costs can be worked out
// by hand.
//
//   FixedOutputModel{.labels = {"a", "b"}, .outputs = {{24576, 8192}}}.make<ClassifierResource513>(engine)
//
// The networks are float ones; the engine must know them.
#pragma once

#include <cmath>
#include <map>
#include <string>
#include <vector>

#include "engines/networks/packed_weight_blob.h"
#include "host/engine.h"
#include "resources/alphabetic_ink_resource.h"
#include "resources/ideographic_ink_resource.h"

namespace tavorine {

/// Output c + 1 has sums[c] before its output function. Nothing but the constant hidden unit has any weight.
inline Owned<WeightBlob> blobWithSums(Context& ctx, const std::vector<f32>& sums, u32 inputCount = 1, u16 tag = 5) {
  const NetworkShape shape = {
      .networkTag = tag, .inputCount = inputCount, .hiddenCount = 2, .outputCount = u32(sums.size()) + 1};
  Owned<FloatMlp> network = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
  Owned<PackedWeightBlob> blob = create<PackedWeightBlob>(ctx);
  for (u32 i = 0; i < sums.size(); i++) network->weights().second.weight(i + 1, 0) = sums[i];
  blob->importFloatWeights(ctx, network.get());
  return blob;
}

/// Its softmax gives these shares, if they add up to 32768 over the classes that are asked for.
inline Owned<WeightBlob> blobWithShares(Context& ctx, const std::vector<i32>& shares) {
  std::vector<f32> sums;
  for (const i32 share : shares) sums.push_back(share == 0 ? -50.0f : f32(std::log(share / 32768.0)));
  return blobWithSums(ctx, sums);
}

struct FixedOutputModel {
  /// The shapes that there are; labels have the first unless `shapes` says otherwise.
  enum Shape : i8 { NoShape = -1, Small, Tall, Dash, Dot, Flat };

  /// "<junk>", "<bar>" and "<round>" are the alphabet's classes without a text.
  std::vector<std::string> labels;
  /// By feature group; an empty one is off. The first labels have an output each.
  std::vector<i32> outputs[FeatureGroupCount] = {};
  std::vector<f32> stages[FeatureGroupCount] = {};  ///< their sums
  std::map<std::string, std::pair<Shape, Shape>> shapes = {};
  std::vector<Label> lookalikes = {};  ///< one group

  std::vector<std::vector<Label>> clusters = {};  ///< for ideographs
  std::vector<i32> clusterOutputs = {};           ///< of every group

  template <class Resource>
  host::Object make(host::Engine& engine) const {
    Context& ctx = engine.context();
    host::Object object = engine.create(Resource::typeId);
    Resource& resource = *object.as<Resource>();
    fillCommon(engine, resource);
    for (u32 group = 0; group < std::size(resource.networksA); group++) {
      if (outputs[group].empty()) continue;
      resource.outputCount = u16(outputs[group].size());
      resource.networksA[group] = blobWithShares(ctx, outputs[group]);
      if constexpr (requires { resource.networksB; }) {
        resource.hasSecondSet = !stages[group].empty();
        if (resource.hasSecondSet) resource.networksB[group] = blobWithSums(ctx, stages[group]);
      }
      if constexpr (requires { resource.networksPre; }) {
        if (!clusters.empty()) resource.networksPre[group] = blobWithShares(ctx, clusterOutputs);
      }
    }
    bool isMade = fillShapes(ctx, resource.compactModel);
    if constexpr (requires { resource.networksPre; }) {
      resource.hasPreSet = !clusters.empty();
      for (const std::vector<Label>& members : clusters) {
        isMade =
            isMade && resource.classLists.append(ctx, {}) && resource.classLists.last().labels.assign(ctx, members);
      }
    }
    if constexpr (requires { resource.maskedFeatureSet; }) {
      resource.maskedFeatureSet = 0;
      resource.spanHighMax = 2;
      isMade = isMade && resource.labelSpanLow.assign(ctx, labels.size(), 1) &&
               resource.labelSpanHigh.assign(ctx, labels.size(), 2);
    }
    if constexpr (requires { resource.outputSpanLow; }) {
      resource.spanHighMax = 3;
      isMade = isMade && resource.outputSpanLow.assign(ctx, resource.outputCount, 1) &&
               resource.outputSpanHigh.assign(ctx, resource.outputCount, 3);
    }
    if (!lookalikes.empty()) {
      const u16 offsets[] = {0, u16(lookalikes.size())};
      isMade = isMade && resource.groupOffsets.assign(ctx, offsets) && resource.groupMembers.assign(ctx, lookalikes);
    }
    return isMade ? std::move(object) : host::Object();
  }

 private:
  void fillCommon(host::Engine& engine, FeatureResource& resource) const {
    const std::map<std::string, Label HostAlphabet::*> roles = {{"<junk>", &HostAlphabet::reservedLabel1},
                                                                {"<bar>", &HostAlphabet::dashClass},
                                                                {"<round>", &HostAlphabet::roundClass}};
    std::vector<host::AlphabetEntry> entries;
    for (const std::string& label : labels) {
      entries.push_back(roles.contains(label) ? host::AlphabetEntry{.reserved = true, .role = roles.at(label)}
                                              : host::AlphabetEntry{.text = label});
    }
    resource.labelSet = Owned(engine.context(), static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));

    const auto bitsOf = [this](FeatureGroup group, u16 bits) { return outputs[group].empty() ? 0 : bits; };
    resource.featureFlags = u16(bitsOf(TrajectoryFeatures, 0x0002) | bitsOf(RasterFeatures, 0x2000));
    resource.classifierFlags =
        u16(bitsOf(RunFeatures, 0x0001) | bitsOf(ShapeGridFeatures, 0x1000) | bitsOf(DirectionGridFeatures, 0x4000));
    resource.featureSizeA = 9;  // three strokes
    resource.featureSizeB = resource.featureSizeC = 2;
    resource.featureSizeD = 10;
    resource.classifierParamA = 8;
    resource.classifierParamB = 2;
    resource.classifierParamC = resource.classifierLimitA = resource.classifierLimitB = 1;
    resource.classifierLimitC = resource.classifierLimitD = 1;
  }

  /// All labels are squares of one scale; the other shapes are there to be asked about.
  bool fillShapes(Context& ctx, CompactModel768& model) const {
    const std::vector<i8> first(labels.size(), 0);
    const u32 groupValues[] = {u32(LabelCategory::Plain)};
    const ShapeBand bands[] = {{0, 1, 1}, {0, 2, 1}, {0.5f, 0.25f, 1}, {0.75f, 0.25f, 0.25f}, {0, 0, 0}};
    return model.build(ctx, {groupValues, first, first, bands});
  }

  bool fillShapes(Context& ctx, CompactModel512& model) const {
    std::vector<i8> group(labels.size() + 3, 0), primary(labels.size() + 3, Small),
        secondary(labels.size() + 3, NoShape);
    for (size_t label = 0; label < labels.size(); label++) {
      if (shapes.contains(labels[label])) std::tie(primary[label], secondary[label]) = shapes.at(labels[label]);
    }
    const u32 groupValues[] = {u32(LabelCategory::Plain)}, codes[] = {0, 1, 11, 14, 30};
    const ShapeBand bands[] = {{0, 1, 0}, {0, 2, 0}, {-0.25f, 0.5f, 0}, {0, 0.25f, 0}, {0, 0, 0}};
    const u8 reliable[] = {1, 1, 0, 0, 1};
    return model.build(ctx, {groupValues, group, primary, secondary, codes, bands, reliable});
  }
};

}  // namespace tavorine
