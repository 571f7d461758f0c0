// A model bundle that reads a few letters drawn in code, also where one stroke joins them.
//
//   host::Object bundle = makeSmallBundle(engine, {});
//   writeOnLine(engine, recognizer, joinedText("lo vol"));
//
// Each drawing is its label's only example. Its features come from the product's own road: ink processor, cuts, lattice
// and candidate model. The engine must have the linked component, and the ink must come with the guide line.
#pragma once

#include "candidate_models/ink/model.h"
#include "core/object/making.h"
#include "families/character_recognizer.h"
#include "families/front_operations.h"
#include "hypothesis_models/special_label_model.h"
#include "hypothesis_models/stroke_geometry_model.h"
#include "lattice/lattice_builder.h"
#include "recognizer/front/tuning_table.h"
#include "resources/model_bundle.h"
#include "support/small_ink_model.h"

namespace tavorine {

namespace small_bundle {

// Advance is the 1.4 line heights at which each glyph ends, so the next letter starts exactly
// where the last one stopped. Change one and the other must follow, or joined strokes jump.
constexpr f32 Baseline = 300, LineHeight = 100, Advance = 140;

/// In line heights, y upwards. Each begins and ends with a level stretch, in whose middle joined letters are cut.
inline const std::map<char, DrawnStroke> glyphs = {
    {'l', {{0, 0}, {0.5f, 0}, {0.65f, 2}, {0.75f, 2}, {0.9f, 0}, {1.4f, 0}}},
    {'o', {{0, 0}, {0.7f, 0}, {1, 0.5f}, {0.7f, 1}, {0.4f, 0.5f}, {0.7f, 0.05f}, {0.9f, 0}, {1.4f, 0}}},
    {'v', {{0, 0}, {0.3f, 0}, {0.4f, 1}, {0.7f, 0.2f}, {1, 1}, {1.1f, 0}, {1.4f, 0}}},
    {'j', {{0, 0}, {0.5f, 0}, {0.65f, -1}, {0.75f, -1}, {0.9f, 0}, {1.4f, 0}}},
};
// Each side between two corners gets five points, the far corner included and the near one left
// out.
constexpr u32 PointsPerSide = 5;
// That makes 100 inputs, with number 84 as the constant one. The network puts its bias on that
// input, so its distance sums hold only if the extractor feeds 1.0 there.
constexpr u32 PathPoints = 12, InputCount = 7 * PathPoints + 16, ConstantInput = 7 * PathPoints;

}  // namespace small_bundle

/// One stroke a word, or a letter when they are apart. Coordinates are whole numbers.
inline DrawnInk joinedText(std::string_view text, bool apart = false, f32 direction = 1) {
  using namespace small_bundle;
  DrawnInk ink;
  f32 pen = 0;
  bool isDown = false;
  for (const char letter : text) {
    // A space moves the pen 280 units and draws nothing. In "lo vol" the first stroke ends at x =
    // 280 and the second begins at 560.
    pen += letter == ' ' ? 2 * Advance : 0;
    // A stroke opens only when the pen was up. With `apart` the pen never counts as down, so each
    // letter opens its own. The opening point stands for the glyph's first corner, (0, 0), which
    // the loop below skips.
    if (!std::exchange(isDown, letter != ' ' && !apart) && letter != ' ') ink.push_back({{direction * pen, Baseline}});
    if (letter == ' ') continue;
    // Throws for a letter without a glyph.
    const DrawnStroke& corners = glyphs.at(letter);
    // Starting at PointsPerSide makes the first side run from corner 0 to corner 1. The six
    // corners of 'l' give i = 5 to 29, hence 25 points after the opening one.
    for (size_t i = PointsPerSide; i < corners.size() * PointsPerSide; i++) {
      const auto from = corners[i / PointsPerSide - 1], to = corners[i / PointsPerSide];
      // Runs 0.2, 0.4 up to 1, so a corner is added once, as the end of its side.
      const f32 share = f32(i % PointsPerSide + 1) / PointsPerSide;
      ink.back().push_back({direction * std::round(pen + LineHeight * std::lerp(from.x, to.x, share)),
                            std::round(Baseline - LineHeight * std::lerp(from.y, to.y, share))});
    }
    // The extra 10 leaves a gap between separate letters: in "lo" the 'l' ends at 140 and the 'o'
    // starts at 150.
    pen += Advance + (apart ? 10 : 0);
  }
  return ink;
}

// Uses the same base line and line height that joinedText draws with. Ink drawn at another height
// would not fit this line.
inline bool setGuideLine(host::Engine& engine, host::Object& recognizer) {
  return engine.input(recognizer).guideLines(1, small_bundle::Baseline, 400, small_bundle::LineHeight);
}

// Sets the guide line before the first stroke and stops at the first call that fails. Empty ink
// succeeds once the line is set. Whole coordinates lose nothing in an integer T, but T must be
// signed for right-to-left ink, whose x values are negative.
template <class T = f32>
bool writeOnLine(host::Engine& engine, host::Object& recognizer, const DrawnInk& ink) {
  return setGuideLine(engine, recognizer) && std::ranges::all_of(ink, [&](const DrawnStroke& stroke) {
           std::vector<host::Point<T>> points;
           for (const auto& [x, y] : stroke) points.push_back({T(x), T(y)});
           return engine.input(recognizer).stroke<T>(points);
         });
}

// A label's place in `labels` is also its number in the alphabet and the index of its example. Two
// labels with the same glyph get equal examples, so the network scores them alike. At least one
// label is needed, since the network takes its input count from the first example.
struct SmallBundle {
  /// Labels with the glyph that each is written as; 0: it is never written.
  std::vector<std::pair<std::string, char>> labels = {{"l", 'l'}, {"o", 'o'}, {"v", 'v'}};
  ClassifierKind kind = ClassifierKind::Segments;
  f32 direction = 1;            ///< -1: from right to left
  bool hasTuningTable = false;  ///< and the graph option that goes with it
  u32 groupWord = 0;
  bool splitsLamAlef = false;  ///< reads whole groups, and two of them as an Arabic ligature
};

namespace small_bundle {

// Copies the values into memory from the context's environment and returns a bare pointer. The
// copy assigns into raw memory without running constructors, so T must be a plain type such as a
// number or a pointer.
template <class T>
T* hostArray(Context& ctx, std::initializer_list<T> values) {
  auto* array = static_cast<T*>(ctx.environment->allocate(ctx, sizeof(T), values.size()));
  std::ranges::copy(values, array);
  return array;
}

/// All labels have one shape.
inline CompactModel512* makeClasses(Context& ctx, u16 labelCount) {
  ClassModelHolder<CompactModel512> classes;
  // Index 0 for every label points at the single entry of the arrays below; -1 means none. The
  // three places beyond the labels are part of the table size that build takes.
  std::vector<i8> firstOfAll(labelCount + 3, 0), none(labelCount + 3, -1);
  const u32 zero[] = {0};
  const ShapeBand band[] = {{0, 1, 0}};
  const u8 reliable[] = {1};
  classes.make(ctx, labelCount)->build(ctx, {zero, firstOfAll, firstOfAll, none, zero, band, reliable});
  return classes.give();
}

// Returns an owning raw pointer for the parameter block. `labelCount` must be the size of the
// whole alphabet, separators included, and it sizes the class model too.
inline HypothesisModel* makeGeometry(Context& ctx, u16 labelCount) {
  StrokeGeometryModel::Parameters block = {.cuts = {0.4f, 1, 0.07f, 1, 1, 0.2f},
                                           .classModelInputs = labelCount,
                                           .classModel = makeClasses(ctx, labelCount),
                                           .innerGapCentre = 1,
                                           .rtlEdgeGapCentre = -1000,
                                           .edgeGapCentre = -1000,
                                           .rtlDefaultGapUnit = 1,
                                           .defaultGapUnit = 1,
                                           .wideCostLimit = 20480,
                                           .gapSlope = 5};
  block.innerGapCap = block.rtlJoinCostCap = block.joinCostCap = CostImpossible;
  block.rtlBreakCostCap = block.breakCostCap = CostImpossible;
  // Every filled row holds 1.5 in both directions, so the gap centre doesn't depend on the row or
  // column looked up.
  for (u32 row = 0; row < StepTableSide; row++) {
    std::ranges::fill(block.gapCentres[row], 1.5f);
    std::ranges::fill(block.rtlGapCentres[row], 1.5f);
  }
  return newObjectFromBlock<HypothesisModel>(ctx, TypeId::StrokeGeometryModel, block).give();
}

// Takes the three raw pointers out of the block, replaces the geometry model, wraps each part and
// puts the results back. The wrapping stops at the first failure, but the pointers go back in
// either case, so the block keeps holding them.
inline bool splitLamAlef(Context& ctx, CompositeParameterBlock& block, u16 labelCount) {
  Owned<HypothesisModel> model(ctx, block.hypothesisModel);
  Owned<HypothesisLattice> lattice(ctx, block.lattice);
  Owned<CandidateModel> candidates(ctx, block.candidateModel);
  const SpecialLabelModel::Parameters ofGroups = {labelCount, makeClasses(ctx, labelCount)};
  model = newObjectFromBlock<HypothesisModel>(ctx, TypeId::SpecialLabelModel, ofGroups);
  const bool isWrapped = wrapObject(ctx, model, TypeId::LamAlefModelView) &&
                         wrapObject(ctx, lattice, TypeId::LamAlefLatticeView) &&
                         wrapObject(ctx, candidates, TypeId::SpecialLabelCandidateModel);
  block.hypothesisModel = model.give();
  block.lattice = lattice.give();
  block.candidateModel = candidates.give();
  return isWrapped;
}

inline host::Object assemble(host::Engine& engine, const SmallBundle& wanted,
                             const small_ink_model::Examples& examples) {
  Context& ctx = engine.context();
  std::vector<host::AlphabetEntry> entries;
  for (const auto& [text, glyph] : wanted.labels) entries.push_back({.text = text});
  // Must come straight after the written labels: the network's last output, for ink that is no
  // character, is numbered as the label behind the examples. With three labels that is label 3,
  // output 4.
  entries.push_back({.reserved = true, .role = &HostAlphabet::reservedLabel1});
  entries.push_back({.text = "\n"});
  if (wanted.hasTuningTable) entries.push_back({.text = {char(EndOfText)}});  // its views read that behind the ink

  InkCandidateParameters candidates = {.translateMode = 1, .scaleMode = 1, .inkSize = 1024};
  candidates.weightFromSpan = 1;
  candidates.weightExponent = 1;
  if (wanted.splitsLamAlef) candidates.pruneCostLimit = CostFloor;
  // Checked before the block below is filled, so leaving here strands none of its raw pointers.
  if (!candidates.groupModels.resize(ctx, 1)) return {};
  GroupModel& group = candidates.groupModels[0];
  group.extractorFlags = 0x0111;
  group.extractorWord = 0x3F;
  // PathPoints has to agree with InputCount, and the fraction bits with those of the weights made
  // in the next line.
  std::ranges::copy(std::array<i16, 4>{PathPoints, 16, 8, small_ink_model::FractionBits}, group.extractorParams);
  group.sources[TrajectorySource].blobB = small_ink_model::nearestExample(ctx, examples, ConstantInput);

  CompositeParameterBlock block = {
      .reportedKind = wanted.kind,
      .options = {.classifierIndex = ClassifierIndex::AlphabeticInk},
      .memberCount = 5,
      .memberLabel = LabelNone,
      .inkBlock = {.sizeQuantileLow = 0.96f, .sizeQuantileHigh = 0.96f, .sizeMargin = 2.1f, .sizeInkScale = 20},
      .hypothesisModel = makeGeometry(ctx, u16(entries.size())),
      .lattice = newObjectFromBlock<HypothesisLattice>(ctx, TypeId::PositionLattice,
                                                       LatticeParameters{.spanClasses = 6, .directSeparatorCosts = 1})
                     .give(),
      .candidateModel = create<InkCandidateModel>(ctx, std::move(candidates)).give(),
      .levels = {.levelBoxThreshold = 16},
      .precisionBoxDefaults = {8, 8, 8, 8, 8, 8}};
  block.inkBlock.reorderStrokes = wanted.direction < 0;
  std::ranges::fill(block.levels.levelOptionMasks, CompositeClassifierResource::AllSources);
  std::ranges::fill(block.levels.levelRecordDefaults, 30);
  if (wanted.hasTuningTable) {
    // Four rows of two values, as the 4 and 2 given to TuningTable say.
    f32** rows = hostArray(ctx, {hostArray(ctx, {0.5f, -0.5f}), hostArray(ctx, {1 / 16384.0f, 3.4028235e38f}),
                                 hostArray(ctx, {0.0f, 0.0f}), hostArray(ctx, {0.0f, 0.0f})});
    // Held as Object*, because hostArray needs both entries of the list below to have one type.
    Object* table = create<TuningTable>(ctx, TuningTable::Parameters{4, 2, 0, rows}).give();
    block.tuningObjects =
        hostArray(ctx, {table, newObjectFromBlock<Object>(ctx, TypeId::LookaheadOption, u8(2)).give()});
    block.tuningObjectCount = 2;
  }
  // Has to edit the block before create reads it.
  if (wanted.splitsLamAlef && !splitLamAlef(ctx, block, u16(entries.size()))) return {};
  host::Object bundle = engine.create(TypeId::ModelBundle, &block, sizeof block);
  auto* resource = bundle.as<ClassifierResource>();
  // Labels and group word aren't in the block, so they are set on the finished resource.
  resource->labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  resource->groupWord = wanted.groupWord;
  return bundle;
}

/// What the network gets for the node that holds all of the ink.
inline std::vector<f32> featuresOf(host::Engine& engine, host::Object& bundle, const DrawnInk& ink) {
  // Runs the ink through a fresh recognizer, classifies the whole-ink node again and reads back
  // what the network was fed. Gives an empty vector if a step before that fails.
  Context& ctx = engine.context();
  host::Object recognizer = engine.create(TypeId::SimpleRecognizer);
  if (!engine.addResource(recognizer, bundle) || !writeOnLine(engine, recognizer, ink) || !engine.run(recognizer)) {
    return {};
  }
  auto* front = static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target);
  const i32 last = front->getPositionCount(ctx) - 1;
  f32 weight;
  for (u16 hypothesis = 0; hypothesis < front->hypothesisCount(ctx, last); hypothesis++) {
    // At position p a span index of p reaches back to the first piece: with three positions, index
    // 2 at position 2 covers all. The weight is ignored; the call is made to fill the network's
    // inputs.
    if (front->getSpanIndex(ctx, last, hypothesis) == last) front->classifyStrokeRange(ctx, last, hypothesis, &weight);
  }
  NeuralNetwork* network = front->methods().getRecognizerParameter(ctx, front, 0, TrajectorySource);
  std::vector<f32> features;
  // Must follow the classification directly, as the inputs hold only the latest one.
  for (u32 i = 0; i < InputCount; i++) features.push_back(network->getInputF32(ctx, i));
  return features;
}

}  // namespace small_bundle

// Builds the bundle twice. The first, with blank examples, serves only to extract features, which
// depend on the ink and not on the weights; the second gets those features as its examples. Both
// share the same options, so examples and later test ink take the same road.
inline host::Object makeSmallBundle(host::Engine& engine, const SmallBundle& wanted) {
  using namespace small_bundle;
  small_ink_model::Examples examples(wanted.labels.size(), std::vector<f32>(InputCount));
  // All-zero examples are harmless here: nearestExample counts each square as at least 1, so it
  // divides by 1 and the hidden weights become 0.
  host::Object untrained = assemble(engine, wanted, examples);
  for (size_t i = 0; i < examples.size(); i++) {
    const char glyph = wanted.labels[i].second;
    // A bare upright line three line heights long, unlike any of the glyphs, keeps such a label
    // far from written ink.
    const DrawnInk neverWritten = {{{0, 0}, {0, Baseline}}};
    examples[i] =
        featuresOf(engine, untrained, glyph ? joinedText({&glyph, 1}, false, wanted.direction) : neverWritten);
  }
  return assemble(engine, wanted, examples);
}

}  // namespace tavorine
