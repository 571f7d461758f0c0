/*
 * Builds the classifier's resource from the trained networks and saves it through an engine.
 * `chooseFeatures` fixes the feature settings, which the reader of training ink uses too, so a
 * change there calls for training anew. Alphabet, outputs, calibration and shape classes share one
 * order: the model's labels first, then the extra entries.
 */
#include "train/letters/model_file.h"

#include <algorithm>

#include "train/letter_shapes.h"
#include "train/stored_network.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

constexpr u32 PairFeatures = 0x1FFFF;

/// Behind the letters come what is no character, the line break and the gap, none of which has a shape, and once more
/// an apostrophe and a quotation mark.
void describeLabels(Context& ctx, const Model& model, CompactModel512& out) {
  std::vector<std::string> labels(model.labels.begin(), model.labels.end());
  // The first two empty labels line up with the reserved entry and the line break in `saveModel`.
  // Empty text gets -1 as its group and for both shapes.
  labels.insert(labels.end(), {"", "", "", "'", "\""});
  const u32 categories[] = {u32(LabelCategory::Plain)};
  std::vector<i8> groups, usual, others;
  for (const std::string& label : labels) {
    const LabelShapes shapes = shapesOf(label);
    groups.push_back(label.empty() ? -1 : 0);
    usual.push_back(shapes.usual);
    others.push_back(shapes.other);
  }
  const ShapeTable table;
  require(out.build(ctx, {categories, groups, usual, others, table.codes, table.bands, table.reliable}),
          "label classes");
}

}  // namespace

void chooseFeatures(ClassifierResource514& resource) {
  resource.featureFlags = 0x1011;  // the long path, features of the whole ink, a picture with diagonals
  resource.featureSizeA = 30;
  resource.featureSizeB = 16;
  resource.featureSizeC = 8;
  resource.featureSizeD = FractionBits;
  resource.classifierFlags = 0;
  resource.hasScale = 1;
  resource.scale = 1024;
  resource.maskedFeatureSet = PairFeatures;
}

void saveModel(const Model& model, const std::filesystem::path& path) {
  TrainingEngine engine;
  Context& ctx = engine.context();
  host::Object object = engine.create(ClassifierResource514::typeId);
  require(bool(object), "resource");
  auto& resource = *object.as<ClassifierResource514>();
  chooseFeatures(resource);

  std::vector<host::AlphabetEntry> entries;
  for (const std::string& label : model.labels) entries.push_back({.text = label});
  entries.push_back({.reserved = true, .role = &HostAlphabet::reservedLabel1});
  // Taken before the line break is added, since no network has an output for it: 80 labels give 81
  // outputs but 82 entries.
  const u16 outputCount = u16(entries.size());
  entries.push_back({.text = "\n"});  // never read from ink, but written where a new line begins
  resource.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  resource.outputCount = outputCount;
  for (u32 i = 0; i < std::size(usedGroups); i++) {
    // The trajectory has its constant behind the path.
    const size_t constant = usedGroups[i] == TrajectoryFeatures ? size_t(7 * resource.featureSizeA) : 0;
    // The resource files a network under its feature group, the model by its position in
    // `usedGroups`, so the two indices differ. For the trajectory the constant is at 7 * 30 = 210.
    resource.networksA[usedGroups[i]] =
        storedNetwork(ctx, model.letters->network(i).frozen(), model.letters->inputRanges(i), constant);
    resource.networksB[usedGroups[i]] =
        storedStage(ctx, model.confidences[i], model.letters->network(i).hiddenCount, outputCount);
  }
  resource.hasSecondSet = 1;
  require(resource.calibration.create(ctx, u32(entries.size()), std::size(usedGroups)), "calibration");
  // Offset 0 and slope 1 are the neutral values. The line break needs its cells too, because the
  // table is sized by entries, not by outputs.
  for (u32 label = 0; label < entries.size(); label++) {
    for (u32 i = 0; i < std::size(usedGroups); i++) resource.calibration.setCell(label, i, {.offset = 0, .slope = 1});
  }
  // Pairs have a single group of features, as `readPairs` builds it, hence index 0.
  resource.maskedNetwork = storedNetwork(ctx, model.pairs->network(0).frozen(), model.pairs->inputRanges(0), 0);
  resource.limitCount = 1;
  resource.probabilityFloor = 0.01f;
  // Both bounds cover every entry, the line break included. `longestLetter` has to fit in a byte,
  // as the cast drops higher bits.
  require(resource.labelSet && resource.labelSpanLow.assign(ctx, entries.size(), 1) &&
              resource.labelSpanHigh.assign(ctx, entries.size(), u8(model.longestLetter)),
          "labels");
  describeLabels(ctx, model, resource.compactModel);
  require(engine.saveFile(object, path), "storing");
}

}  // namespace tavorine::train
