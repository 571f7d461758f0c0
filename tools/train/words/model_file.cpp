#include "train/words/model_file.h"

#include <algorithm>
#include <functional>

#include "candidate_models/ink/model.h"
#include "core/object/making.h"
#include "families/character_recognizer.h"
#include "hypothesis_models/stroke_geometry_model.h"
#include "ink/filters/character_line_filter.h"
#include "ink/filters/skew_line_filter.h"
#include "ink/filters/slant_correction.h"
#include "ink/filters/smoothing.h"
#include "ink/lines/drift_line_assembler.h"
#include "ink/lines/spread_line_segmenter.h"
#include "lattice/position_lattice.h"
#include "resources/model_bundle.h"
#include "train/letter_shapes.h"
#include "train/stored_network.h"
#include "train/trainers.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

static_assert(SourceIds[0] == TrajectorySource && SourceIds[1] == DirectionGridSource);

/// An object for a parameter block, which takes it over.
template <class T, class... Arguments>
T* make(Context& ctx, Arguments&&... arguments) {
  Owned<T> made = create<T>(ctx, std::forward<Arguments>(arguments)...);
  require(bool(made), "a part of the bundle");
  return made.give();
}

// ---- ink ----

/// Lines are found, then each is set upright, level and 100 high, smoothed, and walked at even steps.
InkProcessorParams inkProcessing(Context& ctx) {
  constexpr f32 Smoothing = 0.08f;
  InkFilter* const chain[] = {
      make<InkFilter588>(ctx, SlantBlock{-45, 45}),  // first: it changes the ink without a line's record
      make<InkFilter587>(ctx),                       // for lines that a guide gives, which it only scales
      make<InkFilter586>(ctx, SkewLineBlock{.fullBoundExtrema = 40, .lowestAngle = -10, .highestAngle = 10}),
      make<InkFilter613>(ctx, SmoothingSettings{.minTolerance = Smoothing, .maxTolerance = Smoothing}),
  };
  auto* filters = static_cast<InkFilter**>(ctx.environment->allocate(ctx, sizeof chain[0], std::size(chain)));
  require(filters, "filters");
  std::ranges::copy(chain, filters);
  auto* segmenter =
      make<ParamGraph608>(ctx, ParamGraph608::Parameters{.lineCost = 2, .principalAxis = 1, .splitWeight = 12});
  return {
      .sizeQuantileLow = 0.96f,
      .sizeQuantileHigh = 0.96f,
      .sizeMargin = 2.1f,
      .sizeInkScale = 20,
      .useSecondSegmenter = 1,  // but strokes keep their order: the lattice deals with those that come late
      .orderingTolerance = 0.25f,
      .secondSegmenter = make<ParamGraph609>(ctx, ParamGraph609::Parameters{.textLineCost = 1, .segmenter = segmenter}),
      .resample = 1,
      .maximumStep = 10,
      .filters = filters,
      .filterCount = std::size(chain)};
}

// ---- cuts, gaps and heights ----

LabelCategory categoryOf(char label) {
  const auto isIn = [=](std::string_view marks) { return marks.find(label) != marks.npos; };
  return isIn("(")         ? LabelCategory::Opening
         : isIn("!?)")     ? LabelCategory::Closing
         : isIn("-")       ? LabelCategory::Joiner
         : isIn(".,:;\"'") ? LabelCategory::Separator
                           : LabelCategory::Plain;
}

constexpr u16 AlphabetSize = Labels.size() + 2;  ///< with "no character" and the line break

/// Behind the alphabet come the gap, and once more the apostrophe and the quotation mark as they open a quotation.
CompactModel512* labelClasses(Context& ctx) {
  std::vector<i8> groups, shapes;
  const auto add = [&](i8 group, std::string_view looksLike) {
    groups.push_back(group);
    shapes.push_back(shapesOf(looksLike).usual);
  };
  for (const char& label : Labels) add(i8(categoryOf(label)), {&label, 1});
  for (u32 i = 0; i < 3; i++) add(-1, "");
  add(i8(LabelCategory::AltQuote), "'");
  add(i8(LabelCategory::AltQuote), "\"");
  ClassModelHolder<CompactModel512> holder;
  CompactModel512* model = holder.make(ctx, AlphabetSize);
  const u32 categories[] = {0, 1, 2, 3, 4, 5, 6};
  const std::vector<i8> noSecondShapes(shapes.size(), -1);  // each would double the decoder's work for its label
  const ShapeTable table;
  require(model &&
              model->build(ctx, {categories, groups, shapes, noSecondShapes, table.codes, table.bands, table.reliable}),
          "label classes");
  return holder.give();
}

/// Gaps are in line heights, and the costs of heights in units of -ln p.
HypothesisModel* hypothesisModel(Context& ctx) {
  constexpr f32 JoinCentre = 1.25f, BreakCentre = 2.7f, MarkCentre = 0.8f;
  constexpr f32 FarAway = 1000;
  StrokeGeometryModel::Parameters block = {
      .cuts = {.runSlope = 0.4f,
               .steepSlope = 1,
               .minPartRatio = 0.07f,
               .loopLengthRatio = 1,
               .wavyLoopLengthRatio = 1,
               .bulgeRatio = 0.2f},
      .classModelInputs = AlphabetSize,
      .classModel = labelClasses(ctx),
      .useVerticalConsistency = 1,
      .consistencyWeight = 1.5f,
      // A bonus for each letter that fits. No segment costs more than 10.4, so without it short words would win.
      .consistencyOffset = 2.1f,
      .consistencyCap = 3.5f,
      .innerGapCentre = 0.9f,
      .rtlEdgeGapCentre = FarAway,  // nothing is read from right to left, not even digits and marks
      .edgeGapCentre = -FarAway,
      .rtlDefaultGapUnit = JoinCentre,
      .defaultGapUnit = JoinCentre,
      .rtlGapUnitFactor = 1,
      .gapUnitFactor = 1,
      .rtlMatrixUnitFactor = 1,
      .matrixUnitFactor = 1,
      .innerGapCap = CostImpossible,
      .wideCostLimit = 20480,
      .rtlJoinCostCap = CostImpossible,
      .joinCostCap = CostImpossible,
      .rtlBreakCostCap = CostImpossible,
      .breakCostCap = CostImpossible,
      .gapSlope = 2.8f,
  };
  // A space needs a wider gap than a join can bear, so that words do not fall apart; but marks touch their word.
  using enum LabelCategory;
  for (u32 row = 0; row < StepTableSide; row++) {
    for (u32 column = 0; column < StepTableSide; column++) {
      const auto before = LabelCategory(row), after = LabelCategory(column);
      const bool touches = before == Opening || before == Joiner || before == AltQuote || after == Closing ||
                           after == Joiner || after == Separator;
      block.gapCentres[row][column] = block.rtlGapCentres[row][column] = touches ? MarkCentre : BreakCentre;
    }
  }
  return make<StrokeGeometryModel>(ctx, block);
}

HypothesisLattice* lattice(Context& ctx) {
  return make<PositionLattice>(ctx, LatticeParameters{.spanClasses = 7,
                                                      .directSeparatorCosts = 1,
                                                      .reorderDelayed = 1,
                                                      .delayedTolerance = 0.3f,
                                                      .delayedReach = 1});
}

// ---- networks ----

using MakeWeights = std::function<Owned<WeightBlob>(u32 source)>;

CandidateModel* candidateModel(Context& ctx, const MakeWeights& makeWeights) {
  InkCandidateParameters parameters;
  parameters.translateMode = parameters.scaleMode = InkCandidateParameters::Always;
  parameters.inkSize = 1024;
  parameters.pruneCostLimit = 85100;  // only what no network gives any chance
  parameters.pruneMaxCount = UINT16_MAX;
  require(parameters.groupModels.resize(ctx, 1), "group");
  GroupModel& group = parameters.groupModels[0];
  group.extractorFlags = 0x0111;  // the path, features of the whole ink, and its place on the line
  group.extractorWord = 0x3F;
  std::ranges::copy(std::array<i16, 4>{24, 16, 8, FractionBits}, group.extractorParams);
  group.classifierFlags = 0x4110;  // a grid of directions, and the same two
  std::ranges::copy(std::array<u32, 7>{0x1E1FFF, 0x1FF, 0xE1FFF, 0xE1FFF, 0xFF, 60, 16}, group.classifierWords);
  require(group.directionGrids.columns.append(ctx, 4) && group.directionGrids.rows.append(ctx, 4), "grid");
  group.classifierByte = 1;
  group.classifierSigned = 2;
  for (u32 source = 0; source < SourceCount; source++) {
    SubModel& networks = group.sources[SourceIds[source]];
    networks.blobB = makeWeights(source);
    networks.appendBoundary = 1;
  }
  return make<InkCandidateModel>(ctx, std::move(parameters));
}

// ---- the whole ----

template <size_t Count>
BundleLevels<Count> levelsOf(const std::array<u16, Count>& beams, size_t fastLevels) {
  BundleLevels<Count> levels = {.levelBoxThreshold = Count};  // pruning is never switched off
  for (size_t level = 0; level < Count; level++) {
    levels.levelOptionMasks[level] =
        CompositeClassifierResource::AllSources & ~(level < fastLevels ? u32(NoClassifierGroupC) : 0);
    levels.levelRecordDefaults[level] = beams[level];
    levels.levelPipelineWords[level] = 1;
  }
  return levels;
}

host::Object makeBundle(host::Engine& engine, const MakeWeights& makeWeights) {
  Context& ctx = engine.context();
  const CompositeParameterBlock block = {
      .reportedKind = ClassifierKind::Segments,
      .options = {.classifierIndex = ClassifierIndex::AlphabeticInk},
      .memberConstant = -1,
      .memberFlags = {1, 0, 0},  // how common a word is counts for the first one too
      .memberCount = 5,
      .memberLabel = LabelNone,
      .inkBlock = inkProcessing(ctx),
      .hypothesisModel = hypothesisModel(ctx),
      .lattice = lattice(ctx),
      .candidateModel = candidateModel(ctx, makeWeights),
      .levels = levelsOf<16>({50, 80, 100, 150, 200, 250, 300, 350, 400, 450, 500, 600, 700, 800, 900, 1000}, 2),
      .altLevels = levelsOf<4>({50, 200, 450, 1000}, 1),
      .precisionBoxDefaults = {8, 8, 8, 8, 8, 8},
      .altPrecisionBoxDefaults = {8, 8, 8, 8, 8, 8},
  };
  host::Object bundle = engine.create(TypeId::ModelBundle, &block, sizeof block);
  std::vector<host::AlphabetEntry> entries;
  for (const char label : Labels) entries.push_back({.text = {label}});
  entries.push_back({.reserved = true, .role = &HostAlphabet::reservedLabel1});
  entries.push_back({.text = "\n"});  // never read from ink, but written where a new line begins
  Owned alphabet(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  require(bundle && alphabet, "bundle");
  bundle.as<ClassifierResource>()->labelSet = std::move(alphabet);
  return bundle;
}

}  // namespace

host::Object makeUntrainedBundle(host::Engine& engine) {
  return makeBundle(engine, [&](u32 source) {
    const Perceptron least(InputCounts[source], Lanes, Labels.size() + 1, 0, Random(0));
    return storedNetwork(engine.context(), least, std::vector(InputCounts[source], InputRange{0, 1}), 0);
  });
}

void saveBundle(std::span<const Perceptron> networks, std::span<const std::vector<InputRange>, SourceCount> ranges,
                const std::filesystem::path& path) {
  TrainingEngine engine;
  host::Object bundle = makeBundle(engine, [&](u32 source) {
    return storedNetwork(engine.context(), networks[source], ranges[source], ConstantInputs[source]);
  });
  require(engine.saveFile(bundle, path), "storing");
}

void retuneWords(const std::filesystem::path& trained, const std::filesystem::path& out) {
  TrainingEngine engine;
  Context& ctx = engine.context();
  const host::Object old = engine.loadFile(trained);
  require(old.isA(TypeId::ModelBundle), "loading the trained bundle");
  host::Object bundle = makeBundle(engine, [&](u32 source) {
    auto* resource = old.as<ClassifierResource>();
    return createInnerObject(ctx, resource->methods().getModelAt(ctx, resource, 0, SourceIds[source]), resource);
  });
  require(engine.saveFile(bundle, out), "storing");
}

}  // namespace tavorine::train
