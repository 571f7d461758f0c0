#include "train/model_file.h"

#include <algorithm>

#include "engines/networks/float_mlp.h"
#include "engines/networks/weight_matrix_set.h"
#include "train/letter_shapes.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

constexpr i16 FractionBits = 10;
constexpr u16 NetworkTag = 5;
constexpr u32 PairFeatures = 0x1FFFF;
constexpr u8 ByteFirstMatrix = 1 << 4;  ///< the second one has a column of large constants, which need 16 bits

/// The fixed-point softmax counts whatever lies this far below the largest sum, if that is large enough itself.
constexpr f32 SoftmaxRoom = 18;

Owned<WeightBlob> storedWeights(Context& ctx, FloatMlp& network) {
  const NetworkShape& shape = network.shape();
  Owned<WeightMatrixSet> blob =
      create<WeightMatrixSet>(ctx, WeightMatrixSet::Parameters{.networkTag = NetworkTag,
                                                               .flags = ByteFirstMatrix,
                                                               .fractionBits = FractionBits,
                                                               .inputCount = shape.inputCount,
                                                               .hiddenCount = shape.hiddenCount,
                                                               .unitCount = 0,
                                                               .memberCount = 0,
                                                               .outputCount = shape.outputCount});
  require(blob && blob->importFloatWeights(ctx, &network), "weights");
  return {ctx, blob.give()};
}

/// `ranges` tell how the trainer changed the inputs, which the product does not; input `constant` is always 1.
Owned<WeightBlob> storedNetwork(Context& ctx, const Perceptron& trained, std::span<const InputRange> ranges,
                                size_t constant) {
  const NetworkShape shape = {.networkTag = NetworkTag,
                              .inputCount = u32(trained.inputCount),
                              .hiddenCount = u32(trained.hiddenCount),
                              .outputCount = u32(trained.outputCount + 1)};
  Owned<FloatMlp> network = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
  require(bool(network), "network");
  const FloatWeights& weights = network->weights();
  for (u32 unit = 1; unit < shape.hiddenCount; unit++) {
    f32 offset = 0;
    for (u32 i = 0; i < shape.inputCount; i++) {
      const f32 weight = trained.first.values.row(i)[unit] * ranges[i].scale;
      weights.first.weight(unit, i) = weight;
      offset += weight * ranges[i].mean;
    }
    weights.first.weight(unit, u32(constant)) -= offset;
  }
  for (u32 output = 1; output < shape.outputCount; output++) {
    for (u32 unit = 0; unit < shape.hiddenCount; unit++) {
      weights.second.weight(output, unit) = trained.second.values.row(unit)[output - 1];
    }
    weights.second.weight(output, 0) += SoftmaxRoom;
  }
  return storedWeights(ctx, *network);
}

/// From the hidden layer of a network to a confidence for each label.
Owned<WeightBlob> storedStage(Context& ctx, const Matrix& trained, size_t hiddenCount, size_t labelCount) {
  Owned<FloatMlp> stage = create<FloatMlp>(
      ctx, NetworkShape{.networkTag = NetworkTag, .inputCount = u32(hiddenCount), .outputCount = u32(labelCount + 1)},
      nullptr, FloatWeights{});
  require(bool(stage), "confidence stage");
  for (u32 label = 0; label < labelCount; label++) {
    for (u32 unit = 0; unit < hiddenCount; unit++) {
      stage->weights().first.weight(label + 1, unit) = trained.row(unit)[label];
    }
  }
  return storedWeights(ctx, *stage);
}

/// Behind the letters come what is no character, the line break and the gap, none of which has a shape, and once more
/// an apostrophe and a quotation mark.
void describeLabels(Context& ctx, const Model& model, CompactModel512& out) {
  std::vector<std::string> labels(model.labels.begin(), model.labels.end());
  labels.insert(labels.end(), {"", "", "", "'", "\""});
  const u32 categories[] = {u32(LabelCategory::Plain)};
  std::vector<i8> groups, usual, others;
  for (const std::string& label : labels) {
    const LabelShapes shapes = shapesOf(label);
    groups.push_back(label.empty() ? -1 : 0);
    usual.push_back(shapes.usual);
    others.push_back(shapes.other);
  }
  std::vector<u32> codes;
  std::vector<ShapeBand> bands;
  std::vector<u8> reliable;
  for (const LetterShape& shape : letterShapes) {
    codes.push_back(shape.code);
    bands.push_back({shape.bottom, shape.height, 0});
    reliable.push_back(shape.isReliable);
  }
  require(out.build(ctx, {categories, groups, usual, others, codes, bands, reliable}), "label classes");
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
  const u16 outputCount = u16(entries.size());
  entries.push_back({.text = "\n"});  // never read from ink, but written where a new line begins
  resource.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  resource.outputCount = outputCount;
  for (u32 i = 0; i < std::size(usedGroups); i++) {
    // The trajectory has its constant behind the path.
    const size_t constant = usedGroups[i] == TrajectoryFeatures ? size_t(7 * resource.featureSizeA) : 0;
    resource.networksA[usedGroups[i]] =
        storedNetwork(ctx, model.letters->network(i), model.letters->inputRanges(i), constant);
    resource.networksB[usedGroups[i]] =
        storedStage(ctx, model.confidences[i], model.letters->network(i).hiddenCount, outputCount);
  }
  resource.hasSecondSet = 1;
  require(resource.calibration.create(ctx, u32(entries.size()), std::size(usedGroups)), "calibration");
  for (u32 label = 0; label < entries.size(); label++) {
    for (u32 i = 0; i < std::size(usedGroups); i++) resource.calibration.setCell(label, i, {.offset = 0, .slope = 1});
  }
  resource.maskedNetwork = storedNetwork(ctx, model.pairs->network(0), model.pairs->inputRanges(0), 0);
  resource.limitCount = 1;
  resource.probabilityFloor = 0.01f;
  require(resource.labelSet && resource.labelSpanLow.assign(ctx, entries.size(), 1) &&
              resource.labelSpanHigh.assign(ctx, entries.size(), u8(model.longestLetter)),
          "labels");
  describeLabels(ctx, model, resource.compactModel);
  require(engine.saveFile(object, path), "storing");
}

}  // namespace tavorine::train
