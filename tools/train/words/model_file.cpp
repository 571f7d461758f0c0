#include "train/words/model_file.h"

#include <algorithm>
#include <fstream>

#include "candidate_models/ink/model.h"
#include "core/object/making.h"
#include "families/character_recognizer.h"
#include "hypothesis_models/stroke_geometry_model.h"
#include "ink/filters/character_line_filter.h"
#include "ink/filters/gap_shear.h"
#include "ink/filters/skew_line_filter.h"
#include "ink/filters/slant_correction.h"
#include "ink/filters/smoothing.h"
#include "ink/filters/word_gap_filters.h"
#include "ink/lines/drift_line_assembler.h"
#include "ink/lines/spread_line_segmenter.h"
#include "lattice/position_lattice.h"
#include "recognizer/recognition_filter/filter.h"
#include "resources/model_bundle.h"
#include "train/letter_shapes.h"
#include "train/stored_network.h"
#include "train/trainers.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

static_assert(PenPath.id == TrajectorySource && DirectionGrid.id == DirectionGridSource);

/// An object for a parameter block, which takes it over.
template <class T, class... Arguments>
T* make(Context& ctx, Arguments&&... arguments) {
  Owned<T> made = create<T>(ctx, std::forward<Arguments>(arguments)...);
  require(bool(made), "a part of the bundle");
  return made.give();
}

// ---- ink ----

constexpr f32 SteepestLine = 15;  ///< in degrees

InkFilter* lineByTurningPoints(Context& ctx) {
  return make<InkFilter586>(
      ctx, SkewLineBlock{.fullBoundExtrema = 40, .lowestAngle = -SteepestLine, .highestAngle = SteepestLine});
}

InkFilter* smoothing(Context& ctx) {
  constexpr f32 Tolerance = 0.08f;  // in line heights
  return make<InkFilter613>(ctx, SmoothingSettings{.minTolerance = Tolerance, .maxTolerance = Tolerance});
}

/// The slant comes first: that filter changes the ink without a line's record.
std::vector<InkFilter*> filtersOfFirstReading(Context& ctx) {
  return {make<InkFilter588>(ctx, SlantBlock{-45, 45}), lineByTurningPoints(ctx), smoothing(ctx)};
}

/// This filter for the slant keeps its angle while ink is added, so that what has been read need not be read again.
std::vector<InkFilter*> filtersAround(Context& ctx, InkFilter585* firstReading) {
  return {
      firstReading,
      make<InkFilter587>(
          ctx,
          CharacterLineBlock{
              .minGroups = 3, .fullBoundGroups = 12, .lowestAngle = -SteepestLine, .highestAngle = SteepestLine}),
      lineByTurningPoints(ctx),  // where neither a guide nor the letters have shown one
      make<InkFilter589>(ctx, GapShearBlock{.minShearGaps = 0,
                                            .fullShearGaps = 3,
                                            .minLabelFactor = 1,
                                            .lowestAngle = -39,
                                            .highestAngle = 39,
                                            .angleStep = 3}),
      // A few gaps are most likely those of one word, and need to be wide to part it.
      make<InkFilter667>(
          ctx, RefinedWordGapSettings{.gaps = {.minGapCount = 7, .fullGapCount = 16}, .fallbackOffset = 1.7f}),
      smoothing(ctx),
  };
}

/// Lines are found, then each is set level, upright and 100 high, smoothed, and walked at even steps.
InkProcessorParams inkProcessing(Context& ctx, std::span<InkFilter* const> chain) {
  auto* filters = static_cast<InkFilter**>(ctx.environment->allocate(ctx, sizeof chain[0], u32(chain.size())));
  require(filters, "filters");
  std::ranges::copy(chain, filters);
  auto* segmenter =
      make<ParamGraph608>(ctx, ParamGraph608::Parameters{.lineCost = 2, .principalAxis = 1, .splitWeight = 12});
  // A lighter weight joins lines that lie close or rise. A heavier one parts marks that stand alone.
  auto* assembler =
      make<ParamGraph609>(ctx, ParamGraph609::Parameters{.textLineCost = 1, .driftWeight = 3, .segmenter = segmenter});
  return {.sizeQuantileLow = 0.96f,
          .sizeQuantileHigh = 0.96f,
          .sizeMargin = 2.1f,
          .sizeInkScale = 20,
          .useSecondSegmenter = 1,
          .orderBySecondSegmenter = 1,  // a word may be written after what stands behind it
          .orderingTolerance = 0.05f,
          .secondSegmenter = assembler,
          .resample = 1,
          .maximumStep = 10,
          .filters = filters,
          .filterCount = u32(chain.size())};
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

/// Never read from ink, but typed, and written between words and lines.
constexpr const char* Separators[] = {"\n", " ", "\u00A0"};
constexpr u16 AlphabetSize = Labels.size() + 1 + std::size(Separators);  ///< with "no character"

/// Behind the alphabet come the gap, and once more the apostrophe and the quotation mark as they open a quotation.
CompactModel512* labelClasses(Context& ctx) {
  std::vector<i8> groups, shapes;
  const auto add = [&](i8 group, std::string_view looksLike) {
    groups.push_back(group);
    shapes.push_back(shapesOf(looksLike).usual);
  };
  for (const char& label : Labels) add(i8(categoryOf(label)), {&label, 1});
  while (groups.size() <= AlphabetSize) add(-1, "");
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

/// A value for each two neighbours by their categories.
template <class T, class ValueOf>
void fillSteps(StepTable<T>& table, const ValueOf& valueOf) {
  for (u32 before = 0; before < StepTableSide; before++) {
    for (u32 after = 0; after < StepTableSide; after++) {
      table[before][after] = valueOf(LabelCategory(before), LabelCategory(after));
    }
  }
}

/// Gaps are in line heights, and the costs of heights in units of -ln p.
HypothesisModel* hypothesisModel(Context& ctx) {
  constexpr f32 JoinCentre = 1.25f, BreakCentre = 2.7f, MarkCentre = 0.8f;
  // Where the first reading has told from what width on a gap parts words, the centres follow that.
  constexpr f32 JoinShare = 0.82f, BreakShare = 1.5f;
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
      .consistencyWeight = 1,
      // A bonus for each letter that fits. No segment costs more than 10.4, so without it short words would win.
      .consistencyOffset = 1.7f,
      .consistencyCap = 3.5f,
      .innerGapCentre = 0.9f,
      .rtlEdgeGapCentre = FarAway,  // nothing is read from right to left, not even digits and marks
      .edgeGapCentre = -FarAway,
      .rtlDefaultGapUnit = JoinCentre,
      .defaultGapUnit = JoinCentre,
      .rtlGapUnitFactor = JoinShare,
      .gapUnitFactor = JoinShare,
      .rtlMatrixUnitFactor = BreakShare,
      .matrixUnitFactor = BreakShare,
      .innerGapCap = CostImpossible,
      .wideCostLimit = 20480,
      .rtlJoinCostCap = CostImpossible,
      .joinCostCap = CostImpossible,
      .rtlBreakCostCap = CostImpossible,
      .breakCostCap = CostImpossible,
      .gapSlope = 3.6f,
  };
  // A space needs a wider gap than a join can bear, so that words do not fall apart; but marks touch their word.
  const auto gapCentre = [](LabelCategory before, LabelCategory after) {
    using enum LabelCategory;
    const bool touches = before == Opening || before == Joiner || before == AltQuote || after == Closing ||
                         after == Joiner || after == Separator;
    return touches ? MarkCentre : BreakCentre;
  };
  fillSteps(block.gapCentres, gapCentre);
  fillSteps(block.rtlGapCentres, gapCentre);
  return make<StrokeGeometryModel>(ctx, block);
}

HypothesisLattice* lattice(Context& ctx) {
  LatticeParameters parameters = {
      .spanClasses = 7, .directSeparatorCosts = 1, .reorderDelayed = 1, .delayedTolerance = 0.2f, .delayedReach = 1};
  // A space that nobody typed is not shown beside these marks, so it may part words there. Elsewhere it would change
  // what was typed.
  fillSteps(parameters.stepCosts, [](LabelCategory before, LabelCategory after) -> Cost {
    using enum LabelCategory;
    if (before == Opening || before == AltQuote) return 0;
    return (after == Closing || after == Separator ? 1 : 30) * CostUnit;
  });
  return make<PositionLattice>(ctx, parameters);
}

// ---- networks ----

/// None where a source is not read.
using SourceWeights = std::array<Owned<WeightBlob>, FeatureSourceCount>;

CandidateModel* candidateModel(Context& ctx, SourceWeights weights) {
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
  if (weights[DirectionGridSource]) {
    group.classifierFlags = 0x4110;  // a grid of directions, and the same two
    std::ranges::copy(std::array<u32, 7>{0x1E1FFF, 0x1FF, 0xE1FFF, 0xE1FFF, 0xFF, 60, 16}, group.classifierWords);
    require(group.directionGrids.columns.append(ctx, 4) && group.directionGrids.rows.append(ctx, 4), "grid");
    group.classifierByte = 1;
    group.classifierSigned = 2;
  }
  for (u32 source = 0; source < FeatureSourceCount; source++) {
    group.sources[source].appendBoundary = bool(weights[source]);
    group.sources[source].blobB = std::move(weights[source]);
  }
  return make<InkCandidateModel>(ctx, std::move(parameters));
}

// ---- the whole ----

CompositeClassifierResource& bundleOf(const host::Object& object) {
  require(object.isA(TypeId::ModelBundle), "loading a bundle");
  return *object.as<CompositeClassifierResource>();
}

/// The fast levels read the path of the pen alone.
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

/// Without a first reading it is that itself.
host::Object makeBundle(host::Engine& engine, SourceWeights weights, const host::Object& firstReading) {
  Context& ctx = engine.context();
  const std::vector<InkFilter*> filters =
      firstReading ? filtersAround(ctx, make<InkFilter585>(ctx, bundleOf(firstReading), 1.0f))
                   : filtersOfFirstReading(ctx);
  const CompositeParameterBlock block = {
      .reportedKind = ClassifierKind::Segments,
      .options = {.classifierIndex = ClassifierIndex::AlphabeticInk},
      .memberConstant = -1,
      .memberFlags = {1, 0, 0},  // how common a word is counts for the first one too
      .memberCount = 5,
      .memberLabel = LabelNone,
      .inkBlock = inkProcessing(ctx, filters),
      .hypothesisModel = hypothesisModel(ctx),
      .lattice = lattice(ctx),
      .candidateModel = candidateModel(ctx, std::move(weights)),
      .levels = levelsOf<16>({12, 30, 50, 100, 200, 250, 300, 350, 400, 450, 500, 600, 700, 800, 900, 1000}, 2),
      .altLevels = levelsOf<4>({12, 200, 450, 1000}, 1),
      .precisionBoxDefaults = {8, 8, 8, 8, 8, 8},
      .altPrecisionBoxDefaults = {8, 8, 8, 8, 8, 8},
  };
  host::Object bundle = engine.create(TypeId::ModelBundle, &block, sizeof block);
  std::vector<host::AlphabetEntry> entries;
  for (const char label : Labels) entries.push_back({.text = {label}});
  entries.push_back({.reserved = true, .role = &HostAlphabet::reservedLabel1});
  for (const char* separator : Separators) entries.push_back({.text = separator});
  Owned alphabet(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  require(bundle && alphabet, "bundle");
  bundle.as<ClassifierResource>()->labelSet = std::move(alphabet);
  return bundle;
}

SourceWeights copyWeights(Context& ctx, CompositeClassifierResource& bundle) {
  SourceWeights weights;
  for (const u32 source : {PenPath.id, DirectionGrid.id}) {
    auto* found = bundle.methods().getModelAt(ctx, &bundle, 0, source);
    if (found) weights[source] = createInnerObject(ctx, found, &bundle);
  }
  return weights;
}

}  // namespace

StoredBundle storeBundle(std::span<const WordNetwork> networks, const StoredBundle& firstReading) {
  TrainingEngine engine;
  Context& ctx = engine.context();
  SourceWeights weights;
  for (const WordNetwork& network : networks) {
    weights[network.source.id] = storedNetwork(ctx, network.weights, network.ranges, network.source.constantInput);
  }
  host::Object bundle =
      makeBundle(engine, std::move(weights), firstReading.empty() ? host::Object() : engine.load(firstReading));
  const std::optional<StoredBundle> stored = engine.save(bundle);
  require(bool(stored), "storing");
  return *stored;
}

void saveBundle(const StoredBundle& bundle, const std::filesystem::path& path) {
  std::ofstream file(path, std::ios::binary);
  require(bool(file.write(reinterpret_cast<const char*>(bundle.data()), std::ssize(bundle)).flush()),
          "writing the file");
}

void retuneWords(const std::filesystem::path& trained, const std::filesystem::path& out) {
  TrainingEngine engine;
  Context& ctx = engine.context();
  const host::Object loaded = engine.loadFile(trained);
  CompositeClassifierResource& old = bundleOf(loaded);
  InkProcessorParams ink;
  old.fillInkBlock(ctx, &ink);
  require(ink.filterCount > 0 && ink.filters[0]->methodTable == &InkFilter585::table.object,
          "finding the first reading");
  CompositeClassifierResource& oldFirst = *static_cast<const InkFilter585*>(ink.filters[0])->bundle();
  host::Object bundle = makeBundle(engine, copyWeights(ctx, old), makeBundle(engine, copyWeights(ctx, oldFirst), {}));
  require(engine.saveFile(bundle, out), "storing");
}

}  // namespace tavorine::train
