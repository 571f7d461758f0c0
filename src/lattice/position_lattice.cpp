/*
 * Builds a lattice of the ways to divide input into characters and answers queries about it
 * through a table of functions. run() takes one shared graph through its stages: nodes are made,
 * placed, merged into longer runs and pruned by the model. It needs a successful attach() before
 * it, which supplies the sources and the class model, and parameters with at least one span class.
 * Queries read that same graph by position and hypothesis, by node number or by vertex key, and
 * questions about paths go on to `paths_`. A run that fails in one of its stages leaves the graph
 * empty.
 */
#include "lattice/position_lattice.h"

#include "core/object/stored_fields.h"
#include "families/decorator.h"
#include "lattice/label_keys.h"
#include "lattice/separator_labels.h"
#include "lattice/step_prechecks.h"

namespace tavorine {

// Nothing is checked here; run() refuses parameters without span classes.
bool PositionLattice::init(Context&, const Parameters& block) {
  parameters_ = block;
  return true;
}

template <class Form>
bool PositionLattice::storedForm(Form& form) {
  constexpr f32 usualTolerance = 0.3f;
  Parameters& p = parameters_;
  // Reading starts from default parameters, so that nothing of the earlier ones remains. The graph
  // was built with those and goes too.
  if (Form::reading) {
    p = {};
    graph_.clear();
  }
  // One chain serves reading and writing, so both meet the fields in the same order; moving a
  // field would change the stored form. The chain stops at the first field that fails.
  return storedNumbers(form, p.spanClasses, p.directSeparatorCosts) && storedStepTable(form, p.stepCosts) &&
         storedStepTable(form, p.markStepCosts) && storedSince(form, 259, p.reorderDelayed) &&
         storedSince(form, 259, p.delayedReach) && storedSince(form, 264, p.delayedTolerance, usualTolerance) &&
         storedSince(form, 264, p.delayedBias) && storedSince(form, 265, p.mergeAcrossGroups);
}

bool PositionLattice::attach(Context& ctx, const LatticeAttachment& attachment) {
  sources_ = {attachment.labelSource, ProcessedInkView::of(ctx, attachment.inkProcessor), attachment.hypothesisModel};
  keepsLineBreaks_ = attachment.separatorMode != 0;
  // This changes the parameters themselves, so the reach stays 0 in later attachments until init()
  // or a stored form sets it again. With reach 0 a delayed node is placed at its own position
  // only, without copies or bridges.
  if (attachment.noDelayedReach) parameters_.delayedReach = 0;
  // The class model also serves as the sign that the lattice is attached: it stays null if the
  // view or the model is absent, and run() tests only this pointer.
  classModel_ = sources_.view && sources_.model ? sources_.model->classModel(ctx) : nullptr;
  return classModel_ != nullptr;
}

bool PositionLattice::run(Context& ctx, Progress, void*) {
  graph_.clear();
  if (!classModel_ || parameters_.spanClasses == 0) return ctx.fail(ErrorNotReady, this);
  // The order matters: placing needs the nodes, merging needs the links between them, and the
  // search stack is sized by the number of positions.
  if (makeNodes(ctx, parameters_, sources_, graph_) && placeNodes(ctx, parameters_, graph_) &&
      mergeNodes(ctx, parameters_, sources_, graph_) && paths_.prepare(ctx)) {
    // Pruning waits until all runs are merged, so that a costly single node can still be part of a
    // longer run. The model finishes only after that, on the hypotheses that are left.
    pruneHypotheses(ctx, *sources_.model, graph_);
    if (sources_.model->finishLattice(ctx)) return true;
  }
  // A later query must not see a graph that is only half built.
  graph_.clear();
  return false;
}

// Parameters and sources are kept, so run() may follow without a new attach().
bool PositionLattice::clear(Context&) {
  graph_.clear();
  return true;
}

// Writes only the statements that give alternatives a double circle, without the braces of a
// graph, so the caller has to put them inside one. Both ends of the range count, and it is cut to
// the positions that exist: -2 to 99 with 5 positions gives 0 to 4.
bool PositionLattice::dumpLatticeDot(std::FILE* stream, i32 first, i32 last) const {
  for (i32 position = std::max(first, 0); position <= last && position < graph_.positionCount(); position++) {
    for (HypothesisAt place{position, 0}; graph_.has(place); place.index++) {
      if (graph_.hypothesis(place).alternative) {
        std::fprintf(stream, "  h_%d_%d [shape=doublecircle];\n", int(position), int(place.index));
      }
    }
  }
  return true;
}

// Plain functions with the signatures that the table needs. Each gets the object as Self, which
// must really be a PositionLattice, since the cast does not check it.
struct PositionLattice::Slot {
  static PositionLattice& of(Self* self) { return *static_cast<PositionLattice*>(self); }
  static LatticeGraph& graph(Self* self) { return of(self).graph_; }

  template <auto Field>
  static auto hypothesisField(Context&, Self* self, i32 position, u32 hypothesis) {
    // The member pointer is a template argument, so each field has a function of its own and one
    // body serves them all.
    return graph(self).hypothesis({position, hypothesis}).*Field;
  }
  template <auto Field>
  static auto nodeField(Context&, Self* self, u32 node) {
    return graph(self).node(node).*Field;
  }

  // ---- positions and links ----

  static u32 positionCount(Context&, Self* self) { return u32(graph(self).positionCount()); }
  static u8 spanLimitAt(Context&, Self* self, i32 position) {
    // The limit comes from the hypotheses that are left after pruning: spans 0, 0 and 2 give 3,
    // and an empty position gives 0.
    u8 limit = 0;
    for (const LatticeHypothesis& one : graph(self).at(position)) limit = std::max(limit, u8(one.span + 1));
    return limit;
  }
  static u8 spanClassesAt(Context&, Self* self, i32 position) {
    // This is what a position could hold, whatever was pruned, since a run cannot begin before
    // position 0. With 4 classes, position 1 gives 2 and position 5 gives 4.
    const u8 all = of(self).parameters_.spanClasses;
    return u32(position) < all ? u8(position + 1) : all;
  }
  static u16 hypothesisCount(Context&, Self* self, i32 position) { return u16(graph(self).at(position).size()); }
  static u16 predecessorCount(Context&, Self* self, i32 position, u32 hypothesis) {
    return u16(graph(self).predecessors({position, hypothesis}).size());
  }
  // The result is an index within the position where the predecessor ends, which is position -
  // span - 1 for a hypothesis of that span. `index` has to be below predecessorCount().
  static u16 predecessorAt(Context&, Self* self, i32 position, u32 hypothesis, u16 index) {
    return graph(self).predecessors({position, hypothesis})[index];
  }
  static u16 successorCount(Context&, Self* self, i32 position, u32 hypothesis, u8 span) {
    return u16(graph(self).successors({position, hypothesis}, span).size());
  }
  // Successors are kept apart by their own span, and the result is an index at position + span +
  // 1. From position 3, a successor of span 1 covers positions 4 and 5 and is found at 5.
  static u16 successorAt(Context&, Self* self, i32 position, u32 hypothesis, u8 span, u16 index) {
    return graph(self).successors({position, hypothesis}, span)[index];
  }
  static i32 positionOfKey(Context&, Self*, i32 key) { return positionOfVertexKey(key); }

  // ---- nodes ----

  static u32 nodeCount(Context&, Self* self) { return graph(self).nodes.count(); }
  // The span points into the graph, so it must not be kept over the next run() or clear().
  static std::span<const Piece> nodePieces(Context&, Self* self, u32 node) {
    return graph(self).piecesOf(graph(self).node(node));
  }
  static void nodeBox(Context&, Self* self, u32 node, u8* noBox, Box* box) {
    *noBox = graph(self).node(node).noBox;
    *box = graph(self).node(node).box;
  }
  static bool startsAtStrokeStart(Context&, Self* self, i32 position, u32 hypothesis) {
    const LatticeNode& node = graph(self).nodeOf({position, hypothesis});
    // For a merged node only its first piece counts. Nodes that are not ink always pass, having no
    // stroke to start within.
    return !node.isInk() || graph(self).piecesOf(node).front().first == 0;
  }
  static bool groupLabelKind(Context& ctx, Self* self, i32 position, i32 hypothesis, InkMark* mark, f32* weight) {
    // Only the first group of a node is looked at, even if it has a second. StruckOut wins where
    // both flags are set. The weight is written even without a mark, and a confidence of OneQ13
    // gives 1.0.
    const InkSegment& group =
        *of(self).sources_.view.segment(ctx, graph(self).nodeOf({position, u32(hypothesis)}).group);
    *mark = group.kindAndFlags & InkSegment::StruckOut  ? InkMark::StruckOut
            : group.kindAndFlags & InkSegment::Retraced ? InkMark::Retraced
                                                        : NoInkMark;
    *weight = f32(group.confidence) / OneQ13;
    return *mark != NoInkMark;
  }

  // ---- steps ----

  static u8 directSeparatorCosts(Context&, Self* self) { return of(self).parameters_.directSeparatorCosts; }
  static u8 separatorMarkAt(Context&, Self* self, i32 position) {
    return graph(self).separatorsOf({position, 0}).softBreakBefore;
  }
  template <Precheck (StepPrecheck::*Check)()>
  static i8 precheck(Context& ctx, Self* self, PathStep& step) {
    // The checker lives for one call only, so anything to be kept between prechecks has to be in
    // `step`.
    return (StepPrecheck(ctx, of(self).parameters_, of(self).sources_, graph(self), step).*Check)();
  }
  static void stepGeometry(Context& ctx, Self* self, const PathStep& step, u8* noBox, Box* previousBox,
                           const InkSegment** previousGroup, Box* box, const InkSegment** group) {
    // The boxes are copied even where one node has none, so the caller has to look at `noBox`
    // before using them.
    const LatticeNode& previous = graph(self).nodeOf({step.previousPosition, step.previousHypothesis});
    const LatticeNode& current = graph(self).nodeOf({step.position, step.hypothesis});
    *noBox = previous.noBox || current.noBox;
    *previousBox = previous.box;
    *box = current.box;
    *previousGroup = of(self).sources_.view.segment(ctx, previous.group);
    *group = of(self).sources_.view.segment(ctx, current.group);
  }
  static i32 separatorLabelsBefore(Context& ctx, Self* self, Label* labels, i32 end, i32 previousPosition,
                                   u16 previousHypothesis, Label previousLabel, i32 position, u16 hypothesis,
                                   Label label, MarkerKind kind) {
    const PositionLattice& lattice = of(self);
    // The writer is made anew for each call from what attach() stored. The class model is
    // dereferenced here, so a successful attach() must have come before.
    const SeparatorWriter writer{lattice.sources_, *lattice.classModel_, lattice.graph_, lattice.keepsLineBreaks_};
    return writer.write(ctx, labels, end, {{previousPosition, previousHypothesis}, previousLabel},
                        {{position, hypothesis}, label}, kind);
  }

  // ---- paths and marks ----

  static void inkPointsBetween(Context& ctx, Self* self, i32 startKey, i32 endKey, u8 beforeInk,
                               CallerItemBuffer* out) {
    of(self).paths_.inkPointsBetween(ctx, startKey, endKey, beforeInk != 0, *out);
  }
  static bool boxBetween(Context&, Self* self, i32 startKey, i32 endKey, Box* box) {
    return of(self).paths_.boxBetween(startKey, endKey, *box);
  }
  static bool nodeEndPoints(Context& ctx, Self* self, u32 node, CallerItemBuffer* out) {
    return of(self).paths_.nodeEndPoints(ctx, node, *out);
  }
  static void setHypothesisMark(Context&, Self* self, i32 word, i32 position, u16 hypothesis, Label label) {
    // A place that the graph does not have is passed over without a sign to the caller.
    if (!graph(self).has({position, hypothesis})) return;
    graph(self).at(position)[hypothesis].markValue = word;
    graph(self).at(position)[hypothesis].markTag = label;
  }
  static void forEachHypothesis(Context& ctx, Self* self, i32 word, i32 first, i32 last, HypothesisVisitor visit,
                                void* user) {
    // The visitor must not add or remove hypotheses, as the loop runs over the graph's own
    // storage.
    for (i32 position = std::max(first, 0); position <= last && position < graph(self).positionCount(); position++) {
      u16 index = 0;
      for (const LatticeHypothesis& one : graph(self).at(position)) {
        // `word` is handed through as given and not compared with the marks. The flag is true for
        // a mark value of 0 or less and false from 1 upwards.
        visit(ctx, user, position, index++, word, one.markValue < 1, one.markTag);
      }
    }
  }
};

// Designated initializers have to follow the order in which the members are declared, which is why
// precheckStep4 stands between 0 and 1. An entry moved out of that order does not compile.
constinit const HypothesisLattice::Methods PositionLattice::table = {
    .object = objectMethods<PositionLattice>(),
    .attach = slot<&PositionLattice::attach>,
    .clear = slot<&PositionLattice::clear>,
    .positionCount = slot<&Slot::positionCount>,
    .spanLimitAt = slot<&Slot::spanLimitAt>,
    .spanClassesAt = slot<&Slot::spanClassesAt>,
    .hypothesisCount = slot<&Slot::hypothesisCount>,
    .predecessorCount = slot<&Slot::predecessorCount>,
    .predecessorAt = slot<&Slot::predecessorAt>,
    .successorCount = slot<&Slot::successorCount>,
    .successorAt = slot<&Slot::successorAt>,
    .nodeCount = slot<&Slot::nodeCount>,
    .nodeOf = slot<&Slot::hypothesisField<&LatticeHypothesis::node>>,
    .spanOf = slot<&Slot::hypothesisField<&LatticeHypothesis::span>>,
    .nodeGroup = slot<&Slot::nodeField<&LatticeNode::group>>,
    .nodeSecondGroup = slot<&Slot::nodeField<&LatticeNode::secondGroup>>,
    .nodeKind = slot<&Slot::nodeField<&LatticeNode::kind>>,
    .nodePieces = slot<&Slot::nodePieces>,
    .nodeBox = slot<&Slot::nodeBox>,
    .nodeFlags = slot<&Slot::nodeField<&LatticeNode::flags>>,
    .nodeItem = slot<&Slot::nodeField<&LatticeNode::item>>,
    .startKeyOf = slot<&Slot::hypothesisField<&LatticeHypothesis::startKey>>,
    .endKeyOf = slot<&Slot::hypothesisField<&LatticeHypothesis::endKey>>,
    .packLabelKey = slot<&packSingleKey>,
    .groupLabelKind = slot<&Slot::groupLabelKind>,
    .positionOfKey = slot<&Slot::positionOfKey>,
    .startsAtStrokeStart = slot<&Slot::startsAtStrokeStart>,
    .isAlternative = slot<&Slot::hypothesisField<&LatticeHypothesis::alternative>>,
    .directSeparatorCosts = slot<&Slot::directSeparatorCosts>,
    .separatorMarkAt = slot<&Slot::separatorMarkAt>,
    .precheckStep0 = slot<&Slot::precheck<&StepPrecheck::join>>,
    .precheckStep4 = slot<&Slot::precheck<&StepPrecheck::gap>>,
    .precheckStep1 = slot<&Slot::precheck<&StepPrecheck::lineBreak>>,
    .precheckStep2 = slot<&Slot::precheck<&StepPrecheck::space>>,
    .precheckStep3 = slot<&Slot::precheck<&StepPrecheck::noBreakSpace>>,
    .inkPointsBetween = slot<&Slot::inkPointsBetween>,
    .boxBetween = slot<&Slot::boxBetween>,
    .separatorLabelsBefore = slot<&Slot::separatorLabelsBefore>,
    .setEndOption = ignored,
    .stepGeometry = slot<&Slot::stepGeometry>,
    .nodeEndPoints = slot<&Slot::nodeEndPoints>,
    .setHypothesisMark = slot<&Slot::setHypothesisMark>,
    .forEachHypothesis = slot<&Slot::forEachHypothesis>,
};

namespace {
// run() is not in the table above; callers reach it through this separate interface.
constexpr SingleRunInterface singleRun = {.run = slot<&PositionLattice::run>};
}

constinit const InterfaceEntry PositionLattice::interfaces[] = {
    {Persistable::interfaceId, &persistable<PositionLattice>}, {SingleRunInterface::interfaceId, &singleRun}, {}};

}  // namespace tavorine
