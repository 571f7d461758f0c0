// Models for the two mixed classifiers that read characters drawn in code, made as small_ink_model.h makes its own.
//
//   host::Object model = makeSmallMixedModel(engine, {"t", "o"}, {"?"});    // "?" can only be typed
//   for (const auto& stroke : drawnText("t", x)) input.stroke<f32>(stroke);
//
// `drawnText` gives a character of three bytes three scribbles, which will do for an ideograph. The alphabets have the
// three separators too.
#pragma once

#include "resources/alphabetic_mixed_resource.h"
#include "resources/ideographic_mixed_resource.h"
#include "support/small_ink_model.h"

namespace tavorine {

namespace small_ink_model {

inline std::vector<std::string> withSeparators(std::vector<std::string> typed) {
  typed.insert(typed.end(), {"\n", " ", "\u00A0"});
  return typed;
}

/// Cluster c has labels 2c and 2c + 1, and its network the mean of their examples.
inline bool fillClusters(Context& ctx, IdeographicResource& resource, const Examples (&examples)[FeatureGroupCount]) {
  const size_t labelCount = examples[TrajectoryFeatures].size();
  resource.hasPreSet = 1;
  for (Label first = 0; first < labelCount; first += 2) {
    const Label members[] = {first, Label(std::min<size_t>(first + 1, labelCount - 1))};
    if (!resource.classLists.append(ctx, {}) || !resource.classLists.last().labels.assign(ctx, members)) return false;
  }
  for (u32 group = 0; group < FeatureGroupCount; group++) {
    if (examples[group].empty()) continue;
    Examples means;
    for (const LabelSet& cluster : resource.classLists) {
      std::vector<f32>& mean = means.emplace_back(examples[group][cluster.labels[0]]);
      for (size_t i = 0; i < mean.size(); i++) mean[i] = (mean[i] + examples[group][cluster.labels[1]][i]) / 2;
    }
    resource.networksPre[group] = nearestExample(ctx, means, constantInputOf(resource, group));
    if (!resource.networksPre[group]) return false;
  }
  return true;
}

/// The usual four groups of ideographs, with clusters.
inline bool fillIdeographic(Context& ctx, IdeographicResource& resource, const std::vector<DrawnInk>& drawings) {
  setFeatures(resource, drawings);
  resource.featureFlags = 0x0012;
  resource.classifierFlags |= 0x4000;
  resource.classifierLimitC = resource.classifierLimitD = 3;
  Examples examples[FeatureGroupCount];
  return takeExamples(ctx, resource, drawings, examples) && fillNetworks(ctx, resource, examples, resource.networksA) &&
         fillClusters(ctx, resource, examples);
}

}  // namespace small_ink_model

/// Empty without memory. The engine must know the networks and the resource.
inline host::Object makeSmallMixedModel(host::Engine& engine, const std::vector<std::string>& labels,
                                        const std::vector<std::string>& typedOnly = {}) {
  using namespace small_ink_model;
  return makeModel<ClassifierResource513>(engine, labels, withSeparators(typedOnly), &fillAlphabetic);
}

inline host::Object makeSmallIdeographicMixedModel(host::Engine& engine, const std::vector<std::string>& labels,
                                                   const std::vector<std::string>& typedOnly = {}) {
  using namespace small_ink_model;
  return makeModel<ClassifierResource516>(engine, labels, withSeparators(typedOnly), &fillIdeographic);
}

}  // namespace tavorine
