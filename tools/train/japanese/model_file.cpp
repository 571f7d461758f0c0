#include "train/japanese/model_file.h"

#include <algorithm>
#include <map>

#include "resources/ideographic_ink_resource.h"
#include "train/stored_network.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

constexpr i16 MostStrokes = 40;
constexpr u8 MostUnits = 6;

/// Characters of about the same width and height share a shape. They are taken to stand in the middle of their row.
void describeLabels(Context& ctx, const JapaneseModel& model, size_t labelCount, CompactModel768& out) {
  constexpr f32 Steps = 5;             // in the side of an ideograph
  constexpr f32 SideInScales = 1.25f;  // the scale is about the length of long strokes
  const auto stepOf = [=](f32 length) { return std::clamp(std::round(length * Steps), 1.0f, Steps) / Steps; };
  std::map<std::pair<f32, f32>, i8> known;
  std::vector<ShapeBand> bands;
  std::vector<i8> groups(labelCount, -1), shapes(labelCount, -1);
  for (size_t label = 0; label < model.labels.size(); label++) {
    const f32 width = stepOf(model.sizes[label].width), height = stepOf(model.sizes[label].height);
    const auto [shape, isNew] = known.try_emplace({width, height}, i8(bands.size()));
    if (isNew) bands.push_back({SideInScales * (1 - height) / 2, SideInScales * height, SideInScales * width});
    groups[label] = 0;
    shapes[label] = shape->second;
  }
  const u32 categories[] = {u32(LabelCategory::Plain)};
  require(out.build(ctx, {categories, groups, shapes, bands}), "label classes");
}

void storeNetworks(Context& ctx, const JapaneseModel& model, ClassifierResource517& resource) {
  constexpr f32 ConfidenceSlope = 4;  // a sure network then has 0.96
  const u32 labelCount = resource.labelCount(ctx);
  require(resource.calibration.create(ctx, labelCount, IdeographGroupCount), "calibration");
  for (u32 i = 0; i < IdeographGroupCount; i++) {
    resource.networksA[ideographGroups[i]] = storedNetwork(ctx, model.characters->network(i).frozen(),
                                                           model.characters->inputRanges(i), 0, OutputWeights::Bytes);
    resource.networksPre[ideographGroups[i]] =
        storedNetwork(ctx, model.clusters->network(i).frozen(), model.clusters->inputRanges(i), 0);
    for (u32 label = 0; label < labelCount; label++) resource.calibration.setCell(label, i, {ConfidenceSlope});
  }
  resource.hasPreSet = 1;
  for (const std::vector<u16>& members : model.members) {
    require(resource.classLists.append(ctx, {}) && resource.classLists.last().labels.assign(ctx, members), "clusters");
  }
}

/// Chosen on rows of distorted training ink.
void chooseSettings(ClassifierResource517& resource) {
  // Never all of them: only with clusters does the classifier ask whether the ink is a character at all.
  constexpr i32 keptClusters[] = {8, 11, 14, 17, 20, 24, 28, 32, 36, 40, 48, 56, 64, 96, 128, 160};
  std::ranges::copy(keptClusters, resource.levelTuning);
  resource.tuningFlag = 1;
  resource.tuning = {.minimumWidth = 2.5f, .spanExponent = 0.5f, .sizeWeight = 3, .closenessWeight = 8};
}

}  // namespace

void chooseFeatures(Context& ctx, ClassifierResource517& resource, std::span<const FeatureBounds> bounds) {
  // The extractor is off, but its number of points still limits the strokes of a character.
  resource.featureSizeA = 3 * (MostStrokes + 1);
  resource.featureSizeD = FractionBits;
  resource.classifierFlags = 0x9011;  // runs, the whole ink, shapes in equal cells, directions in equally full ones
  resource.classifierOption = 2;
  resource.classifierParamA = 160;
  resource.classifierParamB = 4;
  resource.classifierParamC = 20;
  resource.classifierLimitA = resource.classifierLimitB = 5;
  resource.classifierLimitC = resource.classifierLimitD = 7;
  FeatureBoundsTable* const tables[] = {&resource.runFeatureBounds, &resource.shapeFeatureBounds,
                                        &resource.directionFeatureBounds};
  for (size_t i = 0; i < bounds.size(); i++) {
    tables[i]->present = 1;
    require(tables[i]->low.assign(ctx, bounds[i].low) && tables[i]->high.assign(ctx, bounds[i].high), "bounds");
  }
}

void saveModel(const JapaneseModel& model, const std::filesystem::path& path) {
  TrainingEngine engine;
  Context& ctx = engine.context();
  host::Object object = engine.create(ClassifierResource517::typeId);
  require(bool(object), "resource");
  auto& resource = *object.as<ClassifierResource517>();
  chooseFeatures(ctx, resource, model.bounds);

  std::vector<host::AlphabetEntry> entries;
  for (const std::string& label : model.labels) entries.push_back({.text = label});
  entries.push_back({.reserved = true, .role = &HostAlphabet::reservedLabel1});
  resource.outputCount = u16(entries.size());
  entries.push_back({.text = "\n"});  // never read from ink, but written where a new row begins
  resource.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  require(resource.labelSet && resource.outputSpanLow.assign(ctx, resource.outputCount, 1) &&
              resource.outputSpanHigh.assign(ctx, resource.outputCount, MostUnits),
          "labels");
  storeNetworks(ctx, model, resource);
  describeLabels(ctx, model, entries.size(), resource.compactModel);
  chooseSettings(resource);
  require(engine.saveFile(object, path), "storing");
}

}  // namespace tavorine::train
