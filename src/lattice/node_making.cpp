// The first stage: the groups of the processed ink become nodes. Separators make no nodes, unless the alphabet has
// labels for gaps; they wait for the next node and are kept with it.
#include "lattice/delayed_strokes.h"
#include "lattice/lattice_builder.h"

namespace tavorine {
namespace {

// Turns one group after another into nodes, while the separators met on the way collect in
// `pending_` until a node takes them. One maker has to serve all the groups, in order, because
// separators are groups of their own and must outlast the call that met them. Ink is either kept
// whole or cut by the model; in the second case delayed pieces are held back and inserted once the
// rest of the group is there. Nodes refer to pieces and labels by ranges of the graph's pools, so
// what belongs to one node must be appended without a break, and the graph must be empty at the
// start.
class NodeMaker {
 public:
  NodeMaker(Context& context, const LatticeParameters& parameters, const LatticeSources& sources, LatticeGraph& graph)
      : ctx(context), parameters_(parameters), sources_(sources), view_(sources.view), graph_(graph) {}

  bool addGroup(u16 group);

 private:
  bool addSeparator(Label label, bool SeparatorInfo::*flag);
  bool addSpace(Label label, bool SeparatorInfo::*flag, f32 probability);
  SeparatorInfo takeSeparators();
  bool addSeparatorNode(u16 nextGroup);
  bool isReadable(const AlternativeList&) const;
  bool addItem(u16 group, u32 item);

  bool staysWhole(const InkSegment&) const;
  bool addWholeGroup(u16 group, const InkSegment&);
  bool addSegments(u16 group);
  bool readSegment(u32 segment, LatticeNode&);
  LatticeNode inkNode(u16 group) const {
    // The range begins at the present end of the pool, so the node's pieces must be the next ones
    // appended.
    return {.group = group, .kind = NodeKind::Ink, .pieces = {graph_.piecePool.count(), 0}, .noBox = false};
  }
  // Refers to the node's own box or to `strokeBox_`, which a later call may overwrite, so the
  // result is to be used at once.
  const Box& extentOf(const LatticeNode&);

  Context& ctx;
  const LatticeParameters& parameters_;
  const LatticeSources& sources_;
  const ProcessedInkView& view_;
  LatticeGraph& graph_;
  SeparatorInfo pending_;
  u32 measuredStroke_ = UINT32_MAX;
  Box strokeBox_{};
};

bool NodeMaker::addGroup(u16 group) {
  const InkSegment& segment = *view_.segment(ctx, group);
  switch (segment.kind()) {
    case SegmentKind::StrokeGroup:
      // `addSegments` gets only the group's number, because the model may replace the ink there
      // and `segment` would no longer be good.
      return addSeparatorNode(group) && (staysWhole(segment) ? addWholeGroup(group, segment) : addSegments(group));
    case SegmentKind::TypedItem:
      // A typed item has its index where other groups have their last stroke.
      return addItem(group, segment.lastStroke);
    case SegmentKind::Break:
      return addSeparator(LabelLineBreak, &SeparatorInfo::lineBreakBefore);
    case SegmentKind::GroupSeparator:
      return addSpace(LabelSpace, &SeparatorInfo::spaceBefore, 1);
    case SegmentKind::SoftBreak:
      return addSeparator(LabelSoftBreak, &SeparatorInfo::softBreakBefore);
  }
  return true;
}

// ---- separators and items ----

bool NodeMaker::addSeparator(Label label, bool SeparatorInfo::*flag) {
  pending_.*flag = true;
  // The label appended next is the one counted here; the range stays right because nothing else is
  // added to this pool.
  pending_.labels.count++;
  return graph_.separatorPool.append(ctx, label);
}

bool NodeMaker::addSpace(Label label, bool SeparatorInfo::*flag, f32 probability) {
  // 1.7 becomes 1 and -0.2 becomes 0. NaN fails the comparison and becomes 0 too. A later space
  // overwrites the probability of an earlier one.
  pending_.probability = probability > 0 ? std::min(probability, 1.0f) : 0;  // a caller's number
  return addSeparator(label, flag);
}

SeparatorInfo NodeMaker::takeSeparators() {
  // The new range starts at the end of the pool: after labels 0 to 2 were taken it is {3, 0}, and
  // it stays empty if no separator comes before the next node.
  return std::exchange(pending_, {.labels = {graph_.separatorPool.count(), 0}});
}

bool NodeMaker::addSeparatorNode(u16 nextGroup) {
  // Of several separators the strongest gives the item: a line break before a space, and that
  // before a no-break space. A soft break alone gives none.
  const i32 item = pending_.lineBreakBefore      ? view_.lineBreakItem(ctx)
                   : pending_.spaceBefore        ? view_.spaceItem(ctx)
                   : pending_.noBreakSpaceBefore ? view_.markItem(ctx)
                                                 : -1;
  // In both cases the separators stay pending, so the node that comes next takes them itself.
  if (item == -1 || graph_.nodes.empty()) return true;
  // There is a node already, so `nextGroup` is at least 1 and the subtraction cannot wrap. The
  // hidden node takes the separators, and the node after it gets none.
  return graph_.nodes.append(
      ctx, {.group = u16(nextGroup - 1), .item = u32(item), .separators = takeSeparators(), .hidden = true});
}

/// Whether one of the alternatives is a letter with a chance.
bool NodeMaker::isReadable(const AlternativeList& list) const {
  const HostAlphabet& alphabet = *sources_.labelSource;
  const Label blanks[] = {alphabet.lineBreakLabel, alphabet.spaceLabel, alphabet.markLabel, LabelNone};
  return std::ranges::any_of(list.entries, [&](const LabelAlternative& entry) {
    return entry.score > 0 && std::ranges::count(blanks, entry.label) == 0;
  });
}

bool NodeMaker::addItem(u16 group, u32 item) {
  const AlternativeList& list = *view_.alternativeList(ctx, item);
  // With two or more alternatives an item is not taken for a separator here, even if one of them
  // is a space.
  if (list.entries.count() == 1) {
    // A character that the alphabet lacks is taken for a separator that it lacks too.
    const auto [label, probability] = list.entries[0];
    const HostAlphabet& alphabet = *sources_.labelSource;
    if (label == alphabet.lineBreakLabel) return addSeparator(LabelLineBreak, &SeparatorInfo::lineBreakBefore);
    if (label == alphabet.spaceLabel) return addSpace(LabelSpace, &SeparatorInfo::spaceBefore, probability);
    if (label == alphabet.markLabel)
      return addSpace(LabelNoBreakSpace, &SeparatorInfo::noBreakSpaceBefore, probability);
  }
  // No path leads past a node that nothing can read, and all the rest would be lost with it. It leaves a gap instead.
  if (!isReadable(list)) return addSpace(LabelSpace, &SeparatorInfo::spaceBefore, 1);
  // The separator node must come first: it stands before the item in reading order and has the
  // first claim on the pending separators.
  return addSeparatorNode(group) &&
         graph_.nodes.append(ctx, {.group = group,
                                   .item = item,
                                   .flags = view_.boxStrokeFlag(ctx, item),
                                   .noBox = list.x == 0 && list.y == 0 && list.width == 0 && list.height == 0,
                                   .box = {list.x, list.y, list.x + list.width, list.y + list.height},
                                   .separators = takeSeparators()});
}

// ---- ink ----

bool NodeMaker::staysWhole(const InkSegment& segment) const {
  const auto modelIs = [&](u32 typeId) { return ctx.isInstanceOf(sources_.model, typeId); };
  return segmentClass(segment) == InkGroupClass::Character || modelIs(TypeId::SpecialLabelModel) ||
         modelIs(TypeId::LamAlefModelView) || modelIs(TypeId::SpecialLabelModelView);
}

bool NodeMaker::addWholeGroup(u16 group, const InkSegment& segment) {
  const WideSequenceList& ink = *view_.ink(ctx);
  LatticeNode node = inkNode(group);
  // A last stroke that lies just before the first one gives no round at all, and so no pieces.
  for (u32 stroke = segment.firstStroke; stroke != segment.lastStroke + 1; stroke++, node.pieces.count++) {
    if (!graph_.piecePool.append(ctx, {stroke, 0, u32(ink.sequence(stroke).size())})) return false;
  }
  // Before the box, which needs a piece, and before `takeSeparators`, so that the separators wait
  // for the next node.
  if (node.pieces.count == 0) return true;
  node.box = graph_.boxOfPieces(ink, node);
  node.separators = takeSeparators();
  return graph_.nodes.append(ctx, node);
}

bool NodeMaker::addSegments(u16 group) {
  HypothesisModel& model = *sources_.model;
  if (!model.beginGroup(ctx, group)) return false;

  // The model may have replaced the ink just now.
  const i32 lineIndex = view_.segment(ctx, group)->lineIndex;
  // A negative index means that the group has no line, and then there is no height to measure a
  // delay by.
  const bool reorders = parameters_.reorderDelayed && lineIndex >= 0;
  const LineMetrics* line = reorders ? view_.lineMetrics(ctx, u32(lineIndex)) : nullptr;
  const f32 height = line ? line->height : 0;
  DelayedStrokes delayed(parameters_.delayedTolerance * height, parameters_.delayedBias * height,
                         parameters_.delayedReach);

  // Marks where this group's nodes begin, so that delayed ones are not placed among those of
  // earlier groups.
  const u32 first = graph_.nodes.count(), count = model.segmentCount(ctx);
  for (u32 segment = 0; segment < count; segment++) {
    LatticeNode node = inkNode(group);
    if (!readSegment(segment, node)) return false;
    if (node.pieces.count == 0) continue;
    node.box = graph_.boxOfPieces(*view_.ink(ctx), node);
    // The group's first node takes what is pending; those after it get an empty range, as no
    // separator is met within a group.
    node.separators = takeSeparators();
    // Without a line the height is 0 and the thresholds mean nothing, so `delayed` is not asked.
    const bool isDelayed = line && delayed.isDelayed(node, extentOf(node));
    if (!(isDelayed ? delayed.putAside(ctx, node) : graph_.nodes.append(ctx, node))) return false;
  }
  // Only now are the other nodes of the group complete, among which the delayed ones look for
  // their places.
  return delayed.insertInto(ctx, graph_.nodes, first);
}

bool NodeMaker::readSegment(u32 segment, LatticeNode& node) {
  node.pieces.count = sources_.model->segmentPieceCount(ctx, segment);
  for (u32 i = 0; i < node.pieces.count; i++) {
    Piece piece{};
    sources_.model->segmentPiece(ctx, segment, i, &piece);
    // One flagged stroke is enough to make the whole node right to left.
    node.flags |= view_.strokeFlag(ctx, piece.stroke);
    if (!graph_.piecePool.append(ctx, piece)) return false;
  }
  return true;
}

// The pieces of one stroke share its fate.
const Box& NodeMaker::extentOf(const LatticeNode& node) {
  // A node of several pieces is judged by its own box, a single piece by the box of the stroke it
  // was cut from.
  if (node.pieces.count != 1) return node.box;
  const u32 stroke = graph_.piecesOf(node).front().stroke;
  // Pieces of one stroke that follow each other measure it just once.
  if (std::exchange(measuredStroke_, stroke) != stroke)
    strokeBox_ = boundsOfPointsF32(view_.ink(ctx)->sequence(stroke));
  return strokeBox_;
}

}  // namespace

bool makeNodes(Context& ctx, const LatticeParameters& parameters, const LatticeSources& sources, LatticeGraph& graph) {
  const u32 groupCount = sources.view.segmentCount(ctx);
  // Groups are numbered in 16 bits and NoGroup stands for none, so the highest number allowed is
  // NoGroup - 1.
  if (groupCount > NoGroup) return ctx.fail(ErrorCountLimitExceeded, groupCount);
  NodeMaker maker(ctx, parameters, sources, graph);
  for (u32 group = 0; group < groupCount; group++) {
    if (!maker.addGroup(u16(group))) return false;
  }
  return true;
}

}  // namespace tavorine
