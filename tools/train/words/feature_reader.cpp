/*
 * Runs strokes through the recognizer as far as its lattice and copies out what training needs.
 * The constructor sets up the engine, front and pipeline once. For each sample, read resets the
 * front, classifies the ink and flattens the lattice into `SampleFeatures`, with a row for each
 * node. labelCosts then asks the same front about those nodes, so it depends on the state that the
 * last successful read left in Road.
 */
#include "train/words/feature_reader.h"

#include "engines/networks/neural_network.h"
#include "families/processed_ink_view.h"
#include "families/recognition_pipeline.h"
#include "recognizer/front/front.h"

namespace tavorine::train {

/// A recognizer front without a decoder.
struct LatticeReader::Road {
  // Stands first because `ctx` refers to it and the members below are made with it; so it is also
  // destroyed last.
  TrainingEngine engine;
  Context& ctx = engine.context();
  host::Object bundle;
  std::vector<Source> sources;
  LightPart<RecognitionPipeline> pipeline;
  Owned<RecognizerFront> front = create<RecognizerFront>(ctx);
  HypothesisLattice* lattice;
  HypothesisModel* model;
  CandidateModel* candidates;
  ProcessedInkView view;
  std::vector<std::pair<i32, u16>> places;  ///< of each node: the position and hypothesis that it was first met at

  Road(const StoredBundle& stored, std::span<const WordNetwork> networks) : bundle(engine.load(stored)) {
    for (const WordNetwork& network : networks) sources.push_back(network.source);
    require(bundle && front && pipeline.init(ctx), "front");
    pipeline->attachPipelineRecognizer(front.get());
    require(front->attachClassifierResource(ctx, bundle.as<ClassifierResource>()) &&
                pipeline->applyResourceDefaults(ctx) && front->prepareRecognition(ctx),
            "bundle");
    const FrontOperations::Statics& parts = RecognizerFront::statics;
    lattice = parts.lattice(ctx, front.get());
    model = parts.hypothesisModel(ctx, front.get());
    candidates = parts.candidateModel(ctx, front.get());
    view = ProcessedInkView::of(ctx, reinterpret_cast<Object*>(parts.inkProcessor(ctx, front.get())));
  }

  // Points are passed in place, x and y each with the stride of a whole point. A stroke needs at
  // least one point, since the first is read.
  bool buildLattice(const std::vector<Stroke>& strokes) {
    require(front->resetInput(ctx, 1), "reset");
    for (const Stroke& stroke : strokes) {
      constexpr i32 stride = sizeof stroke[0];
      require(frontInputF32.addStroke(ctx, front.get(), &stroke[0].x, stride, &stroke[0].y, stride, i32(stroke.size())),
              "ink");
    }
    u8 done;
    return front->classifyInk(ctx, -1, 0, &done) && view.segmentCount(ctx) == 1 && lattice->positionCount(ctx) > 0;
  }

  // The weight itself is dropped: stateWeight is called because it leaves the features of this
  // hypothesis in the networks' input buffers, which are copied next as fixed-point numbers.
  void copyInputs(i32 position, u32 hypothesis, size_t row, SampleFeatures& out) {
    f32 weight;
    require(candidates->stateWeight(ctx, position, hypothesis, &weight), "features");
    for (u32 source = 0; source < sources.size(); source++) {
      NeuralNetwork* network = candidates->subModelNetB(ctx, 0, sources[source].id);
      const auto* values = static_cast<const i16*>(network->inputBuffer(ctx));
      for (size_t i = 0; i < sources[source].inputCount; i++) out.inputs[source].row(row)[i] = f32(values[i]) / OneQ10;
    }
  }
};

LatticeReader::LatticeReader(const StoredBundle& bundle, std::span<const WordNetwork> networks)
    : road_(std::make_unique<Road>(bundle, networks)) {}
LatticeReader::~LatticeReader() = default;

bool LatticeReader::read(const std::vector<Stroke>& strokes, SampleFeatures& out) {
  // In line heights: a word hardly ever begins closer to the one before.
  constexpr f32 NarrowestSpace = 0.2f;
  // Not 0, so that a text with tightly set words can still be spelled; each narrow space costs its
  // path a factor of 100.
  constexpr f64 NarrowSpaceWeight = 0.01;
  if (!road_->buildLattice(strokes)) return false;
  Context& ctx = road_->ctx;
  HypothesisLattice& lattice = *road_->lattice;
  const f32 lineHeight = road_->view.lineMetrics(ctx, u32(road_->view.segment(ctx, 0)->lineIndex))->height;
  const i32 positionCount = i32(lattice.positionCount(ctx));

  out.lattice = {};
  road_->places.clear();
  out.inputs.clear();
  // Room for all nodes of the lattice; the end of the method cuts it to those that a hypothesis
  // uses.
  for (const Source& source : road_->sources)
    out.inputs.emplace_back(lattice.nodeCount(ctx), paddedWidth(source.inputCount));
  std::vector<i32> rowOfNode(lattice.nodeCount(ctx), -1);
  std::vector<u32> firstAt;
  std::vector<f32> rightEdges;
  for (i32 position = 0; position < positionCount; position++) {
    firstAt.push_back(u32(out.lattice.hypotheses.size()));
    for (u32 h = 0; h < lattice.hypothesisCount(ctx, position); h++) {
      const u32 node = lattice.nodeOf(ctx, position, h);
      u8 noBox;
      Box box;
      lattice.nodeBox(ctx, node, &noBox, &box);
      if (rowOfNode[node] < 0) {
        // Several hypotheses may share a node, whose inputs are copied once. nodeCount() counts
        // `nodeWidths`, so it names the next free row until the width is pushed; that push has to
        // come last.
        rowOfNode[node] = i32(out.lattice.nodeCount());
        road_->places.emplace_back(position, h);
        road_->copyInputs(position, h, out.lattice.nodeCount(), out);
        out.lattice.nodeWidths.push_back((box.maxX - box.minX) / lineHeight);
      }
      // The position where predecessors end. A hypothesis at position 4 with span 1 gives 2; at
      // position 1 with span 1 it gives -1, which means that it begins the line.
      const i32 before = position - 1 - lattice.spanOf(ctx, position, h);
      const u32 firstLink = u32(out.lattice.predecessors.size());
      f32 reached = -INFINITY;
      for (u16 i = 0; before >= 0 && i < lattice.predecessorCount(ctx, position, h); i++) {
        // Predecessors are numbered within their position, and `firstAt` makes that an index into
        // the flat list: if position 2 starts at 5, its hypothesis 1 is 6.
        out.lattice.predecessors.push_back(firstAt[before] + lattice.predecessorAt(ctx, position, h, i));
        reached = std::max(reached, rightEdges[out.lattice.predecessors.back()]);
      }
      rightEdges.push_back(box.maxX);
      // Measured from the rightmost edge among the predecessors. Without any, `reached` is minus
      // infinity and the gap is never narrow. With a line height of 200, gaps under 40 are.
      const bool isNarrow = box.minX - reached < NarrowestSpace * lineHeight;
      // Costs are negative logarithms in steps of CostUnit, so a cost of 0 weighs 1 and one of
      // CostUnit 0.37. A space weight of 0 forbids words to begin inside a stroke.
      out.lattice.hypotheses.push_back({
          .node = u32(rowOfNode[node]),
          .firstLink = firstLink,
          .endLink = u32(out.lattice.predecessors.size()),
          .isFirst = before < 0,
          .isLast = position == positionCount - 1,
          .weight = std::exp(-f64(road_->model->hypothesisCost(ctx, position, h, 0)) / CostUnit),
          .spaceWeight = !lattice.startsAtStrokeStart(ctx, position, h) ? 0
                         : isNarrow                                     ? NarrowSpaceWeight
                                                                        : 1,
      });
    }
  }
  // The width stays as it was, so the rows that remain keep their values.
  for (Matrix& inputs : out.inputs) inputs.resize(out.lattice.nodeCount(), inputs.width);
  return true;
}

// Rows follow `places`, which read filled in the order of its nodes. Each node's segment is
// selected before its labels are priced.
Matrix LatticeReader::labelCosts() {
  Context& ctx = road_->ctx;
  Matrix costs(road_->places.size(), Labels.size());
  for (size_t node = 0; node < costs.rows; node++) {
    const auto [position, hypothesis] = road_->places[node];
    const u8 span = road_->lattice->spanOf(ctx, position, hypothesis);
    require(road_->front->selectSegment(ctx, position, span, 0, nullptr), "costs");
    for (Label label = 0; label < costs.width; label++) {
      const Cost cost = road_->candidates->labelCost(
          ctx, {road_->front.get(), position, hypothesis, LabelCostQuery::ByLabel, label, -1});
      // Infinity makes exp(-cost) exactly 0, where a large finite cost would leave a small
      // probability.
      costs.row(node)[label] = cost < CostImpossible ? f32(cost) / CostUnit : INFINITY;
    }
  }
  return costs;
}

}  // namespace tavorine::train
