// A model that reads letters drawn in code, for tests that run ink through a recognizer.
//
//   host::Object model = makeSmallInkModel(engine, {"t", "o", "l"});     // a classifier resource of type 310
//   for (const auto& stroke : drawnText("tool")) input.stroke<f32>(stroke);
//
// A letter's drawing is its only example: the networks tell which drawing the ink is nearest to. Known letters look
// like themselves, every other label has a scribble of its own. Two strokes belong together when one lies over the
// other.
#pragma once

#include <cmath>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "classifiers/common/segment_features.h"
#include "engines/networks/weight_matrix_set.h"
#include "host/engine.h"
#include "resources/alphabetic_ink_resource.h"

namespace tavorine {

using DrawnStroke = std::vector<host::Point<f32>>;
using DrawnInk = std::vector<DrawnStroke>;

namespace small_ink_model {

/// In line heights: x from 0, y upwards from the base line. A stroke per row.
inline const std::map<std::string_view, DrawnInk> letters = {
    {"c", {{{0.8f, 0.8f}, {0.5f, 1}, {0.2f, 0.9f}, {0, 0.5f}, {0.2f, 0.1f}, {0.5f, 0}, {0.8f, 0.2f}}}},
    {"i", {{{0.2f, 1}, {0.2f, 0.5f}, {0.2f, 0}}, {{0.1f, 1.5f}, {0.3f, 1.5f}}}},
    {"l", {{{0, 2}, {0, 1}, {0, 0}}}},
    {"n", {{{0, 1}, {0, 0}, {0, 0.7f}, {0.3f, 1}, {0.6f, 0.9f}, {0.7f, 0}}}},
    {"o",
     {{{0.5f, 1}, {0.1f, 0.8f}, {0, 0.5f}, {0.1f, 0.2f}, {0.5f, 0}, {0.9f, 0.2f}, {1, 0.5f}, {0.9f, 0.8f}, {0.5f, 1}}}},
    {"s", {{{0.7f, 0.9f}, {0.3f, 1}, {0.1f, 0.7f}, {0.6f, 0.4f}, {0.6f, 0.1f}, {0.3f, 0}, {0, 0.1f}}}},
    {"t", {{{0.4f, 2}, {0.4f, 1}, {0.4f, 0}}, {{0, 1.2f}, {0.8f, 1.2f}}}},
    {"u", {{{0, 1}, {0, 0.3f}, {0.3f, 0}, {0.6f, 0.2f}, {0.7f, 1}, {0.7f, 0}}}},
    {"v", {{{0, 1}, {0.4f, 0}, {0.8f, 1}}}},
    {"x", {{{0, 1}, {0.8f, 0}}, {{0.8f, 1}, {0, 0}}}},
    {"z", {{{0, 1}, {0.8f, 1}, {0, 0}, {0.8f, 0}}}},
    {"-", {{{0, 0.5f}, {0.4f, 0.5f}, {0.8f, 0.5f}}}},
};

inline DrawnInk strokesOf(std::string_view label) {
  if (const auto known = letters.find(label); known != letters.end()) return known->second;
  u32 random = 1;
  for (const char byte : label) random = random * 31 + u8(byte);
  DrawnStroke stroke;
  for (u32 i = 0; i < 7; i++) {
    random = random * 1664525 + 1013904223;
    stroke.push_back({f32(random >> 24) / 256, f32(random >> 16 & 0xFF) / 256});
  }
  return {stroke};
}

}  // namespace small_ink_model

/// Letters side by side, a space for a gap between words. Pen points lie close together, as from a tablet.
inline DrawnInk drawnText(std::string_view text, f32 x = 0, f32 baseline = 300, f32 lineHeight = 100) {
  constexpr f32 LetterGap = 0.35f, WordGap = 2;
  DrawnInk ink;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] == ' ') {
      x += WordGap * lineHeight;
      continue;
    }
    f32 width = 0;
    for (const DrawnStroke& corners : small_ink_model::strokesOf(text.substr(i, 1))) {
      DrawnStroke& stroke = ink.emplace_back();
      for (size_t corner = 0; corner < corners.size(); corner++) {
        const auto [toX, toY] = corners[corner];
        const auto [fromX, fromY] = corners[corner == 0 ? 0 : corner - 1];
        const i32 steps = corner == 0 ? 1 : 8;
        for (i32 step = 1; step <= steps; step++) {
          const f32 part = f32(step) / f32(steps);
          stroke.push_back({std::round(x + (fromX + (toX - fromX) * part) * lineHeight),
                            std::round(baseline - (fromY + (toY - fromY) * part) * lineHeight)});
        }
        width = std::max(width, toX);
      }
    }
    x += (width + LetterGap) * lineHeight;
  }
  return ink;
}

/// Appends the strokes as a classifier keeps them.
inline bool copyInk(Context& ctx, const DrawnInk& drawing, WideSequenceList& ink) {
  return std::ranges::all_of(drawing, [&](const DrawnStroke& stroke) {
    return appendWideSequenceF32(ctx, ink, &stroke[0].x, sizeof stroke[0], &stroke[0].y, sizeof stroke[0],
                                 i32(stroke.size()));
  });
}

namespace small_ink_model {

constexpr i16 FractionBits = 10;

/// Fixed-point weights with 16 bits each. Each function gives what input `column` adds to output or hidden unit `unit`.
struct Layers {
  NetworkShape shape;
  std::function<f32(u32 unit, u32 column)> first, second;
};
inline Owned<WeightBlob> blobOf(Context& ctx, const Layers& layers) {
  const NetworkShape& shape = layers.shape;
  Owned<FloatMlp> network = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
  const WeightMatrixSet::Parameters parameters = {
      shape.networkTag, 0, FractionBits, shape.inputCount, shape.hiddenCount, 0, 0, shape.outputCount};
  Owned<WeightMatrixSet> blob = create<WeightMatrixSet>(ctx, parameters);
  if (!network || !blob) return {};
  const auto fill = [](const FloatMatrix& matrix, const auto& weightOf) {
    for (u32 unit = 1; unit < matrix.rows; unit++) {
      for (u32 column = 0; column < matrix.columns; column++) matrix.weight(unit, column) = weightOf(unit, column);
    }
  };
  fill(network->weights().first, layers.first);
  if (shape.hiddenCount) fill(network->weights().second, layers.second);
  if (!blob->importFloatWeights(ctx, network.get())) return {};
  return blob;
}

/// One feature vector for each label, in units of 1.0.
using Examples = std::vector<std::vector<f32>>;

/// Hidden unit l + 1 is high near the example of label l and low far from it. Output l + 1 follows it; the last output,
/// for ink that is no character, wins where all are low.
inline Owned<WeightBlob> nearestExample(Context& ctx, const Examples& examples, u32 constantInput) {
  const size_t inputCount = examples[0].size();
  std::vector<f32> mean(inputCount);
  for (const auto& example : examples) {
    for (size_t i = 0; i < inputCount; i++) mean[i] += example[i] / f32(examples.size());
  }
  Examples offsets = examples;
  std::vector<f32> squares;
  f32 usual = 0;
  for (auto& offset : offsets) {
    f32 square = 0;
    for (size_t i = 0; i < inputCount; i++) {
      offset[i] -= mean[i];
      square += offset[i] * offset[i];
    }
    squares.push_back(square);
    usual += std::max(square, 1.0f) / f32(examples.size());
  }
  const auto hidden = [&](u32 unit, u32 column) {
    const std::vector<f32>& offset = offsets[unit - 1];
    f32 weight = 2 * offset[column];
    if (column == constantInput) {
      weight -= squares[unit - 1];
      for (size_t i = 0; i < inputCount; i++) weight -= 2 * offset[i] * mean[i];
    }
    return weight / usual;
  };
  const auto output = [&](u32 unit, u32 column) {
    if (unit > examples.size()) return column == 0 ? 0.5f : 0.0f;
    return column == unit ? 7.0f : 0.0f;
  };
  const u32 count = u32(examples.size()) + 1;
  return blobOf(ctx, {{.networkTag = 5, .inputCount = u32(inputCount), .hiddenCount = count, .outputCount = count + 1},
                      hidden,
                      output});
}

/// Gives the hidden units as they are.
inline Owned<WeightBlob> confidenceStage(Context& ctx, u32 labelCount) {
  return blobOf(ctx, {{.networkTag = 5, .inputCount = labelCount + 1, .outputCount = labelCount + 2},
                      [](u32 unit, u32 column) { return column == unit ? 1.0f : 0.0f; },
                      {}});
}

/// From the distance between two strokes, which is the second input: apart or together.
inline Owned<WeightBlob> pairNetwork(Context& ctx) {
  return blobOf(ctx, {{.networkTag = 5, .inputCount = 2, .outputCount = 3},
                      [](u32 unit, u32 column) { return (unit == 1 ? 1.0f : -1.0f) * (column == 0 ? -1.5f : 30.0f); },
                      {}});
}

inline void setFeatures(FeatureResource& resource, const std::vector<DrawnInk>& drawings) {
  resource.featureFlags = 0x2012;  // short path, whole ink, picture without diagonals
  resource.featureSizeA = 30;
  resource.featureSizeB = 16;
  resource.featureSizeC = 8;
  resource.featureSizeD = FractionBits;
  resource.classifierFlags = 0x1011;  // runs, grid, whole ink
  resource.classifierParamA = 60;
  resource.classifierParamB = 16;
  resource.classifierParamC = 16;
  resource.classifierLimitA = resource.classifierLimitB = 4;
  resource.classifierOption = 2;
  resource.outputCount = u16(drawings.size() + 1);
}

/// Groups that are off get none.
inline bool takeExamples(Context& ctx, const FeatureResource& resource, const std::vector<DrawnInk>& drawings,
                         Examples (&examples)[FeatureGroupCount]) {
  SegmentFeatures features;
  if (!features.init(ctx, resource, 0)) return false;
  for (const DrawnInk& drawing : drawings) {
    WideSequenceList ink;
    if (!copyInk(ctx, drawing, ink) ||
        !features.read(ctx, ink, 0, ink.count(), StrokeExtent::of(ink, 0, ink.count()))) {
      return false;
    }
    for (u32 group = 0; group < FeatureGroupCount; group++) {
      if (!features.has(group)) continue;
      std::vector<f32>& example = examples[group].emplace_back();
      for (const i16 value : features.vector(group)) example.push_back(f32(value) / f32(features.scaleOf(group)));
    }
  }
  return true;
}

inline u32 constantInputOf(const FeatureResource& resource, u32 group) {
  return group == TrajectoryFeatures ? u32(basePointFeatureCount(resource.featureFlags, resource.featureSizeA)) : 0;
}

inline bool fillNetworks(Context& ctx, const FeatureResource& resource, const Examples (&examples)[FeatureGroupCount],
                         std::span<Owned<WeightBlob>> networks) {
  for (u32 group = 0; group < networks.size(); group++) {
    if (examples[group].empty()) continue;
    networks[group] = nearestExample(ctx, examples[group], constantInputOf(resource, group));
    if (!networks[group]) return false;
  }
  return true;
}

/// All four groups, with output stages.
inline bool fillAlphabetic(Context& ctx, AlphabeticResource& resource, const std::vector<DrawnInk>& drawings) {
  setFeatures(resource, drawings);
  resource.hasSecondSet = resource.hasScale = 1;
  resource.scale = 4096;
  Examples examples[FeatureGroupCount];
  if (!takeExamples(ctx, resource, drawings, examples) || !fillNetworks(ctx, resource, examples, resource.networksA) ||
      !resource.calibration.create(ctx, resource.labelCount(ctx), AlphabeticResource::GroupCount)) {
    return false;
  }
  for (u32 group = 0; group < AlphabeticResource::GroupCount; group++) {
    resource.networksB[group] = confidenceStage(ctx, u32(drawings.size()));
    if (!resource.networksB[group]) return false;
    for (u32 label = 0; label <= drawings.size(); label++) {
      resource.calibration.setCell(label, group, {.offset = 0.1f, .slope = 8});
    }
  }
  return true;
}

/// And what it takes to cut ink.
inline bool fill(Context& ctx, ClassifierResource514& resource, const std::vector<DrawnInk>& drawings) {
  resource.maskedFeatureSet = 1 << 2;
  resource.maskedNetwork = pairNetwork(ctx);
  resource.limitCount = resource.spanLowMin = 1;
  resource.spanHighMax = 2;
  for (const DrawnInk& drawing : drawings)
    resource.spanHighMax = std::max(resource.spanHighMax, u8(drawing.size() + 1));
  return resource.maskedNetwork && fillAlphabetic(ctx, resource, drawings) &&
         resource.labelSpanLow.assign(ctx, drawings.size() + 1, 1) &&
         resource.labelSpanHigh.assign(ctx, drawings.size() + 1, resource.spanHighMax);
}

/// Letters are one or two line heights tall; the labels after them are one.
inline bool fillShapes(Context& ctx, CompactModel512& model, const std::vector<DrawnInk>& drawings, u32 labelCount) {
  std::vector<i8> group(labelCount + 3, 0), shape(labelCount + 3, 0), none(labelCount + 3, -1);
  for (size_t label = 0; label < drawings.size(); label++) {
    const Box box = [&] {
      StrokeExtent extent;
      for (const DrawnStroke& stroke : drawings[label]) {
        extent += StrokeExtent(std::span(reinterpret_cast<const Point<f32>*>(stroke.data()), stroke.size()));
      }
      return extent.box;
    }();
    const f32 height = (box.maxY - box.minY) / 100;
    shape[label] = height > 1.3f ? 1 : height > 0.3f ? 0 : 2;
  }
  const u32 groupValues[] = {u32(LabelCategory::Plain)}, codes[] = {0, 1, 11};
  const ShapeBand bands[] = {{0, 1, 0}, {0, 2, 0}, {-0.25f, 0.5f, 0}};
  const u8 reliable[] = {1, 1, 0};
  return model.build(ctx, {groupValues, group, shape, none, codes, bands, reliable});
}

/// Its labels are the drawn ones, one for ink that is no character, and the others.
template <class Resource>
host::Object makeModel(host::Engine& engine, const std::vector<std::string>& labels,
                       const std::vector<std::string>& others, const auto& fillResource) {
  Context& ctx = engine.context();
  host::Object object = engine.create(Resource::typeId);
  if (!object) return {};
  Resource& resource = *object.as<Resource>();
  std::vector<host::AlphabetEntry> entries;
  std::vector<DrawnInk> drawings;
  for (const std::string& label : labels) {
    entries.push_back({.text = label});
    drawings.push_back(drawnText(label));
  }
  entries.push_back({.reserved = true, .role = &HostAlphabet::reservedLabel1});
  for (const std::string& label : others) entries.push_back({.text = label});
  resource.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  if (!resource.labelSet || !fillResource(ctx, resource, drawings) ||
      !fillShapes(ctx, resource.compactModel, drawings, u32(entries.size()))) {
    return {};
  }
  return object;
}

}  // namespace small_ink_model

/// Empty without memory. The engine must know the networks and the resource.
inline host::Object makeSmallInkModel(host::Engine& engine, const std::vector<std::string>& labels) {
  return small_ink_model::makeModel<ClassifierResource514>(engine, labels, {}, &small_ink_model::fill);
}

}  // namespace tavorine
