// An ink candidate model between neighbours that a test writes down, with networks whose outputs are known.
#pragma once

#include <map>
#include <string>

#include "candidate_models/ink/model.h"
#include "candidate_models/lam_alef_candidates.h"
#include "candidate_models/terminal_label_candidates.h"
#include "core/labels/text_services.h"
#include "engines/features/quick_feature_stage.h"
#include "engines/network_fixture.h"
#include "families/linguistic_graph.h"
#include "families/recognition_decoder.h"
#include "support/scripted_ink_view.h"

namespace tavorine {

/// The costs of the probabilities that the tests use, cut towards zero.
inline constexpr Cost Half = 5678, Quarter = 11356, Eighth = 17034, Sixteenth = 22713, ThirtySecond = 28391;

// Registers the types for the objects that the code below creates by name, such as
// ScriptedInkView, PackedWeightBlob, LabelFilterResource and InkCandidateModel, beside their
// families and the ink processing classes. Bench creates its objects through this engine's
// context.
struct CandidateEngine : TestEngine {
  CandidateEngine()
      : TestEngine{NetworkEngine::family(TypeId::CandidateModel),
                   NetworkEngine::family(TypeId::NeuralNetwork),
                   NetworkEngine::family(TypeId::WeightBlob),
                   describe<FixedPointMlp>(KindConcrete, TypeId::NeuralNetwork),
                   describe<FloatMlp>(KindConcrete, TypeId::NeuralNetwork),
                   describe<WeightMatrixSet>(KindConcrete, TypeId::WeightBlob),
                   describe<PackedWeightBlob>(KindConcrete, TypeId::WeightBlob),
                   describe<InkCandidateModel>(KindConcrete, TypeId::CandidateModel),
                   describe<SpecialLabelCandidateModel>(KindConcrete, TypeId::CandidateModel),
                   describe<TerminalLabelCandidateModel>(KindConcrete, TypeId::CandidateModel),
                   describe<ResourceBase>(KindAbstract, 4),
                   describe<LabelFilterResource>(KindConcrete, TypeId::ResourceBase),
                   describe<KeyedObjectTable>(KindConcrete, 4),
                   describe<FeatureStageA>(KindConcrete, 3),
                   describe<BitmapFeatureExtractor>(KindConcrete, 3),
                   describe<RasterFeatureStage>(KindConcrete, 3),
                   describe<ImageInkTracer>(KindConcrete, 3),
                   describe<InkRasterizer>(KindConcrete, 3),
                   describe<StrokeResampler>(KindConcrete, 3),
                   describe<LeastSquaresAccumulator>(KindConcrete, 3),
                   describe<InkInterpolator>(KindConcrete, 3),
                   describe<InkBoxQuantizer>(KindConcrete, 3),
                   ScriptedInkView::descriptor()} {}
};

// ---- neighbours ----

struct ListedLattice : HypothesisLattice {
  struct Node {
    // Whether this list is empty decides the kind that the lattice reports: 0 for a node with ink,
    // 1 for a typed item.
    std::vector<Piece> pieces;  ///< none: the typed item of its group
    u16 group = 0, secondGroup = NoGroup;
  };
  struct Hypothesis {
    // Index into nodes, not a pointer, so nodes may grow while positions refer to them, and
    // several hypotheses may share one node.
    u32 node;
    u8 span = 0;
  };
  // Not owned. It must be set before nodeItem or nodeBox is called, since both look up segments or
  // ink through it; Bench sets it in its constructor.
  ScriptedInkView* view = nullptr;
  std::vector<Node> nodes;
  std::vector<std::vector<Hypothesis>> positions;
  Methods table{};

  static ListedLattice& of(Self* self) { return *static_cast<ListedLattice*>(self); }
  // The method table is a member and methodTable points into the object itself, so a copy would
  // keep calling through the table of its source. Deleting the copy also keeps a Bench, which
  // contains a lattice, from being copied or moved.
  ListedLattice(const ListedLattice&) = delete;
  ListedLattice() {
    methodTable = &table.object;
    table.positionCount = [](Context&, Self* s) { return u32(of(s).positions.size()); };
    // The checked at() throws on a position outside the list; a negative one turns into a huge
    // index and throws as well.
    table.hypothesisCount = [](Context&, Self* s, i32 p) { return u16(of(s).positions.at(p).size()); };
    table.nodeCount = [](Context&, Self* s) { return u32(of(s).nodes.size()); };
    table.nodeOf = [](Context&, Self* s, i32 p, u32 h) { return of(s).positions.at(p).at(h).node; };
    table.spanOf = [](Context&, Self* s, i32 p, u32 h) { return of(s).positions.at(p).at(h).span; };
    table.nodeGroup = [](Context&, Self* s, u32 n) { return of(s).nodes.at(n).group; };
    table.nodeSecondGroup = [](Context&, Self* s, u32 n) { return of(s).nodes.at(n).secondGroup; };
    table.nodeKind = [](Context&, Self* s, u32 n) { return NodeKind(of(s).nodes.at(n).pieces.empty()); };
    table.nodePieces = [](Context&, Self* s, u32 n) { return std::span<const Piece>(of(s).nodes.at(n).pieces); };
    // A typed item is identified by the last stroke of the segment that its group names.
    table.nodeItem = [](Context&, Self* s, u32 n) { return of(s).view->segments[of(s).nodes.at(n).group].lastStroke; };
    // Needs a node with ink: at(0) throws when there are no pieces. The box starts as that of the
    // first piece and then grows by the box of each piece; joining the first one again changes
    // nothing.
    table.nodeBox = [](Context&, Self* s, u32 n, u8* noBox, Box* box) {
      *noBox = 0;
      *box = boxOfPiece(of(s).view->ink, of(s).nodes.at(n).pieces.at(0));
      for (const Piece& piece : of(s).nodes[n].pieces) unionBox(*box, boxOfPiece(of(s).view->ink, piece));
    };
  }
};

/// Shape 0 costs nothing, shape 1 a hundred.
struct TwoShapeModel : HypothesisModel {
  // When false, the costs are still written and the call is still counted, but the result is 0, so
  // a test can see how a failure is handled.
  bool works = true;
  u32 callCount = 0;
  Methods table{};
  TwoShapeModel() {
    methodTable = &table.object;
    table.classCount = [](Context&, Self*) -> u8 { return 2; };
    table.hypothesisCosts = [](Context&, Self* self, Cost* out, i32, u16) -> i32 {
      out[0] = 0;
      out[1] = 100;
      static_cast<TwoShapeModel*>(self)->callCount++;
      return static_cast<TwoShapeModel*>(self)->works;
    };
  }
};

struct ChoosyDecoder : RecognitionDecoder {
  // Only the entries of these labels are set to 1; the rest of the mask stays as the caller left
  // it. An empty list returns 0 and leaves the mask untouched.
  std::vector<Label> usable;  ///< none: no opinion
  Methods table{};
  ChoosyDecoder() {
    methodTable = &table.object;
    table.labelMask = [](Context&, RecognitionDecoder* self, u8* mask) -> i32 {
      for (Label label : static_cast<ChoosyDecoder*>(self)->usable) mask[label] = 1;
      return !static_cast<ChoosyDecoder*>(self)->usable.empty();
    };
  }
};

// ---- networks ----

inline Owned<WeightBlob> floatBlob(Context& ctx, FloatMlp& network) {
  Owned<WeightBlob> blob = create<PackedWeightBlob>(ctx);
  EXPECT_TRUE(blob->importFloatWeights(ctx, &network));
  return blob;
}

/// Reads only the constant that a vector begins with, so that its softmax gives these shares whatever the ink.
inline Owned<WeightBlob> constantBlob(Context& ctx, const std::vector<f64>& shares, bool fixed = false) {
  // One input and no hidden size given, with one output more than there are shares: share c
  // belongs to output c + 1, and output 0 keeps what the network was made with.
  Owned<FloatMlp> network = trainedNetwork(ctx, {.inputCount = 1, .outputCount = u32(shares.size() + 1)}, 0);
  for (u32 c = 0; c < shares.size(); c++) {
    // The softmax undoes the logarithm: shares 0.5 and 0.25 get about -0.69 and -1.39, whose
    // exponentials are 0.5 and 0.25 again. The 8 added for fixed point is common to the positive
    // shares, so it cancels between them. A share of 0 has no finite logarithm and gets -20, which
    // leaves it about 2e-9.
    network->weights().first.weight(c + 1, 0) = shares[c] > 0 ? f32(std::log(shares[c]) + (fixed ? 8 : 0)) : -20;
  }
  return fixed ? fixedBlob(ctx, *network) : floatBlob(ctx, *network);
}

inline Owned<WeightBlob> randomBlob(Context& ctx, const NetworkShape& shape, f32 range = 0.3f) {
  return fixedBlob(ctx, *trainedNetwork(ctx, shape, range));
}

/// A label and its share of the network's outputs. "<dash>", "<round>" and "<gap>" are the classes without text; the
/// gap's output stands apart, and a share of 1 gives it a half.
struct Share {
  // Any negative share is read as this mark. A share of 0 is different: its label still gets an
  // output, only a very unlikely one.
  static constexpr f64 NoOutput = -1;
  std::string text;
  f64 share = NoOutput;
};

using Costs = std::map<std::string, Cost>;
using Strokes = std::vector<ScriptedStroke>;

// The test that evaluate() hands to the model together with the lattice: it accepts the hypotheses
// whose span equals the requested one.
inline i32 hasSpan(Context& ctx, void* lattice, i32 position, u8 span, u16 hypothesis) {
  return static_cast<HypothesisLattice*>(lattice)->spanOf(ctx, position, hypothesis) == span;
}

/// Labels with an output come first, then "<junk>" with what their shares leave, then the others.
struct Bench {
  // The index of a text in texts is its label, so the order built here fixes the labels. Shares a
  // 0.5, b without output and c 0.25 give the texts a, c, <junk>, b and the outputs 0.5, 0.25,
  // 0.25. The engine must outlive the bench, which keeps references to it and its context.
  explicit Bench(CandidateEngine& testEngine, const std::vector<Share>& shares)
      : engine(testEngine), ctx(testEngine.ctx), view(create<ScriptedInkView>(ctx)) {
    f64 rest = 1;
    for (const auto& [text, share] : shares) {
      if (share < 0) continue;
      texts.push_back(text);
      outputs.push_back(share);
      // The gap's share is not taken from the others: a 0.5 with <gap> 1 still leaves 0.5 for
      // <junk>.
      if (text != "<gap>") rest -= share;
    }
    texts.push_back("<junk>");
    outputs.push_back(rest);
    for (const auto& [text, share] : shares) {
      if (share < 0) texts.push_back(text);
    }
    const std::map<std::string, Label HostAlphabet::*> roles = {{"<junk>", &HostAlphabet::reservedLabel1},
                                                                {"<dash>", &HostAlphabet::dashClass},
                                                                {"<round>", &HostAlphabet::roundClass},
                                                                {"<gap>", &HostAlphabet::reservedLabel2}};
    std::vector<host::AlphabetEntry> entries;
    for (const std::string& text : texts) {
      // A class without text becomes an entry with an empty text and the alphabet member that
      // stands for its role; other texts become plain entries.
      entries.push_back(roles.contains(text) ? host::AlphabetEntry{"", true, roles.at(text)}
                                             : host::AlphabetEntry{text});
    }
    alphabet = engine.makeAlphabet(entries);
    // Added only after the alphabet is made: these name labels that follow its entries, so that
    // costs() covers them too.
    texts.insert(texts.end(), {"gap entry", "apostrophe entry", "quote entry"});

    lattice.view = view.get();
    view->addLine(100, 50);
    // The attachment holds plain pointers to members of this bench, so the bench has to stay where
    // it is while a model is attached.
    attachment = {.labelSource = alphabet.as<HostAlphabet>(),
                  .inkProcessor = view.get(),
                  .hypothesisModel = &shapes,
                  .lattice = &lattice};
    parameters.translateMode = parameters.scaleMode = InkCandidateParameters::Never;
    parameters.pruneCostLimit = CostFloor;
    // Makes group 0, so group() and source() can be used as soon as the bench is constructed.
    addGroup().sources[RunSource].blobB = constantBlob(ctx, outputs);
  }

  /// Its feature classifier has short vectors for runs and directions.
  GroupModel& addGroup() {
    EXPECT_TRUE(parameters.groupModels.append(ctx, {.classifierFlags = 0x4001,
                                                    .classifierWords = {0x1E1FFF, 0x1FF, 0xF, 0xF, 0xFF, 20, 16},
                                                    .classifierShort = 2,
                                                    .classifierByte = 1,
                                                    .classifierSigned = 2}));
    GroupModel& added = parameters.groupModels.last();
    for (GroupModel::Grids* grids : {&added.shapeGrids, &added.directionGrids}) {
      EXPECT_TRUE(grids->columns.append(ctx, 2) && grids->rows.append(ctx, 1));
    }
    return added;
  }
  GroupModel& group() { return parameters.groupModels[0]; }
  SubModel& source(FeatureSource which = RunSource) { return group().sources[which]; }

  /// A group of whole strokes as one node on a position of its own, which is returned.
  i32 addInk(const Strokes& strokes, u8 span = 0, i32 line = 0) {
    const InkSegment& segment = view->addGroup(ctx, strokes, line);
    std::vector<Piece> pieces;
    // Each piece covers a whole stroke, from point 0 to its point count. Tick, with three points,
    // gives the single piece {firstStroke, 0, 3}.
    for (u32 i = 0; i < strokes.size(); i++) pieces.push_back({segment.firstStroke + i, 0, u32(strokes[i].size())});
    return addNode({pieces, u16(view->segments.size() - 1)}, span);
  }
  i32 addTyped(const std::vector<LabelAlternative>& entries) {
    view->addItem(ctx, entries);
    // No pieces, so the lattice reports this node as a typed item.
    return addNode({{}, u16(view->segments.size() - 1)});
  }
  i32 addNode(const ListedLattice::Node& node, u8 span = 0) {
    lattice.nodes.push_back(node);
    // A new position gets exactly one hypothesis. A test that wants more adds them to
    // lattice.positions itself.
    lattice.positions.push_back({{u32(lattice.nodes.size() - 1), span}});
    return i32(lattice.positions.size() - 1);
  }

  // A text that is not listed gives texts.size(), one past the last named label.
  Label label(const std::string& text) const { return Label(std::ranges::find(texts, text) - texts.begin()); }
  Array<Label> labels(const std::vector<std::string>& some) {
    Array<Label> found;
    for (const std::string& text : some) EXPECT_TRUE(found.append(ctx, label(text)));
    return found;
  }
  void letDecoderUse(const std::vector<std::string>& some) {
    for (const std::string& text : some) decoder.usable.push_back(label(text));
  }
  void filterOut(const std::string& text) {
    // Created on first use and extended by later calls. The model receives the filter while being
    // attached, and null if there is none, so the first call has to come before attach().
    if (!filter) filter = create<LabelFilterResource>(ctx);
    const TextCursor cursor = wholeTextCursor(utf8Text(ctx, text));
    EXPECT_TRUE(filter->unmarkText(ctx, &cursor));
  }

  /// Makes the pattern from the parameters, once, and attaches a copy of it as a recognizer would.
  bool attach() {
    // The parameters are moved into the pattern, so changes to groups or sources must be made
    // before the first call. Later calls keep the pattern and attach a fresh copy of it.
    if (!pattern) pattern = create<InkCandidateModel>(ctx, std::move(parameters));
    return pattern && attachCopyOf(pattern.get());
  }
  bool attachCopyOf(CandidateModel* original) {
    model = createInnerObject(ctx, original, nullptr);
    // Stops at the first step that fails. The filter, noGapLabel and gapThreshold are passed on
    // here, so setting them afterwards needs another attachment.
    return model && model->attach(ctx, attachment) && model->setLabelFilter(ctx, filter.get()) &&
           model->setLabelMaskSource(ctx, &decoder) && model->setOptionA(ctx, noGapLabel) &&
           ctx.queries->setObjectProperty(ctx, model.get(), StrokeGapThresholdProperty, &gapThreshold, 1);
  }
  bool evaluate(i32 position, u8 span = 0, u8 reuse = 0, LinguisticGraph* graph = nullptr) {
    return model->evaluatePosition(ctx, position, span, reuse, graph, hasSpan, &lattice);
  }
  /// Up to the first hypothesis of a position, from the start of a run.
  bool runTo(i32 position = 0) { return evaluate(0) && evaluate(position, lattice.positions.at(position).at(0).span); }

  // Position, label, cost and bound of the given step are overwritten; its other fields reach the
  // model as the caller set them. The returned flag must agree with whether the cost lies below
  // CostImpossible.
  Cost stepCost(const std::string& text, i32 position = 0, PathStep step = {}, bool capped = false) {
    Cost cost = 0;
    step.position = position;
    step.label = label(text);
    step.cost = &cost;
    step.bound = CostImpossible;
    const bool possible = capped ? model->addStepCostCapped(ctx, step) : model->addStepCost(ctx, step);
    EXPECT_EQ(possible, cost < CostImpossible);
    return cost;
  }
  /// Of all labels that are possible.
  Costs costs(i32 position = 0) {
    Costs possible;
    std::vector<u8> mask(texts.size());
    // The mask is checked against the costs label by label: an entry must be 1 exactly where the
    // step cost is possible, and 0 elsewhere.
    model->allowedLabels(ctx, position, 0, mask.data(), i32(mask.size()));
    for (const std::string& text : texts) {
      const Cost cost = stepCost(text, position);
      EXPECT_EQ(mask[label(text)], cost < CostImpossible) << text;
      if (cost < CostImpossible) possible[text] = cost;
    }
    return possible;
  }
  std::vector<std::string> candidates(i32 position = 0) {
    std::vector<std::string> listed;
    // The number of labels found so far is the next index to ask for, so the list keeps the
    // model's order and ends at the first LabelNone.
    for (Label found; (found = model->candidateLabel(ctx, position, 0, u16(listed.size()))) != LabelNone;) {
      listed.push_back(texts.at(found));
    }
    return listed;
  }
  f32 probability(const std::string& text, i32 position = 0) {
    return model->candidateProbability(ctx, position, 0, label(text));
  }
  f32 detail(const std::string& text, u8 index = 0, i32 position = 0) {
    return model->candidateDetail(ctx, position, 0, label(text), index);
  }

  CandidateEngine& engine;
  Context& ctx;
  std::vector<std::string> texts;  ///< of all entries of a table of costs
  // Parallel to the start of texts; the labels without an output lie beyond its end.
  std::vector<f64> outputs;
  host::Object alphabet;
  Owned<ScriptedInkView> view;
  ListedLattice lattice;
  TwoShapeModel shapes;
  ChoosyDecoder decoder;
  Owned<LabelFilterResource> filter;
  InkCandidateParameters parameters;
  CandidateModelAttachment attachment;
  u8 noGapLabel = 0, gapThreshold = 255;
  Owned<InkCandidateModel> pattern;
  // Declared last and so destroyed first, before the view, lattice, shapes, decoder and filter
  // that it was given.
  Owned<CandidateModel> model;
};

inline const Strokes Tick = {{{0, 70}, {10, 100}, {30, 50}}};

}  // namespace tavorine
