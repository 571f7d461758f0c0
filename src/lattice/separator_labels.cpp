#include "lattice/separator_labels.h"

#include <algorithm>

#include "core/labels/text_services.h"

namespace tavorine {
namespace {

using ReadLabel = SeparatorWriter::ReadLabel;

constexpr f32 LineGapShare = 0.2f;  ///< of the smaller box: so far apart, boxes lie on two lines
/// In line heights: a hyphen or the like joins its neighbour up to this gap.
constexpr f32 JoinerReach = 2, JoinerReachAtDigit = 3.5f;

/// What a separator of the input becomes; LabelNone: nothing. Where lines break, nothing else is written.
Label givenSeparator(Label label, bool breaksLine, bool keepsLineBreaks, MarkerKind kind) {
  if (label == LabelSoftBreak && kind == MarkerKind::WordBreak) return LabelNone;
  if (label == LabelSoftBreak || label == LabelLineBreak) return keepsLineBreaks ? LabelLineBreak : LabelSpace;
  return breaksLine ? LabelNone : label;
}

/// The box as if the writing ran from left to right, with the next line below.
Box alongWriting(const Box& box, bool horizontal, bool rightToLeft) {
  if (!horizontal) return {box.minY, -box.maxX, box.maxY, -box.minX};
  return rightToLeft ? Box{-box.maxX, box.minY, -box.minX, box.maxY} : box;
}

bool beginsNewLine(const LatticeNode& previousNode, const LatticeNode& node, bool horizontal) {
  const bool rightToLeft = previousNode.flags || node.flags;
  const Box previous = alongWriting(previousNode.box, horizontal, rightToLeft);
  const Box box = alongWriting(node.box, horizontal, rightToLeft);
  if (previous.minX > box.maxX) return true;
  return previous.maxX > box.minX &&
         box.minY - previous.maxY > LineGapShare * std::min(previous.maxY - previous.minY, box.maxY - box.minY);
}

/// Free ink and typed items for which nobody has looked for lines.
bool mayHideLineBreak(const InkSegment& previous, const InkSegment& current) {
  if (previous.lineIndex != -1 || current.lineIndex != -1) return false;
  if (previous.kind() == SegmentKind::TypedItem || current.kind() == SegmentKind::TypedItem) return true;
  return &previous == &current &&
         (segmentClass(current) == InkGroupClass::None || segmentClass(current) == InkGroupClass::Text);
}

bool isJoinedByMark(Context& ctx, const SeparatorWriter& writer, ReadLabel previous, ReadLabel current) {
  // By its group alone: a mark without a shape has no slot, and joins all the same.
  const auto isJoiner = [&classes = writer.classes](Label label) {
    const u32 group = label < classes.labelGroup.count() ? u8(classes.labelGroup[label]) : UINT32_MAX;
    return group < classes.groupValues.count() && classes.groupValues[group] == u32(LabelCategory::Joiner);
  };
  const auto isDigit = [&](Label label) {
    const HostAlphabet& alphabet = *writer.sources.labelSource;
    return label < alphabet.labelCount(ctx) && isAsciiDigitText(ctx, alphabet, label) == 1;
  };
  const LatticeNode &previousNode = writer.graph.nodeOf(previous.place), &node = writer.graph.nodeOf(current.place);
  if ((!isJoiner(previous.label) && !isJoiner(current.label)) || previousNode.group != node.group) return false;
  const i32 lineIndex = writer.sources.view.segment(ctx, node.group)->lineIndex;
  const LineMetrics* line = lineIndex < 0 ? nullptr : writer.sources.view.lineMetrics(ctx, u32(lineIndex));
  if (!line) return false;
  const f32 reach = isDigit(previous.label) || isDigit(current.label) ? JoinerReachAtDigit : JoinerReach;
  return !(node.box.minX - previousNode.box.maxX > reach * line->height);
}

/// For a break that the decoder found where the input has no separator.
Label foundSeparator(Context& ctx, const SeparatorWriter& writer, ReadLabel previous, ReadLabel current,
                     MarkerKind kind) {
  if (kind == MarkerKind::NoBreakSpace) return LabelNoBreakSpace;
  if (kind != MarkerKind::Space && kind != MarkerKind::WordBreak) return LabelNone;
  const Label withinLine = kind == MarkerKind::Space ? LabelSpace : LabelNone;

  const LatticeNode &previousNode = writer.graph.nodeOf(previous.place), &node = writer.graph.nodeOf(current.place);
  const InkSegment& group = *writer.sources.view.segment(ctx, node.group);
  if (writer.keepsLineBreaks && !previousNode.noBox && !node.noBox &&
      mayHideLineBreak(*writer.sources.view.segment(ctx, previousNode.group), group)) {
    return beginsNewLine(previousNode, node, group.horizontal != 0) ? LabelLineBreak : withinLine;
  }
  return withinLine == LabelNone || isJoinedByMark(ctx, writer, previous, current) ? LabelNone : LabelSpace;
}

}  // namespace

i32 SeparatorWriter::write(Context& ctx, Label* labels, i32 end, ReadLabel previous, ReadLabel current,
                           MarkerKind kind) const {
  const auto put = [&](Label label) {
    if (label != LabelNone && end > 0) labels[--end] = label;
  };
  const SeparatorInfo& given = graph.separatorsOf(current.place);
  if (!given.any()) put(foundSeparator(ctx, *this, previous, current, kind));

  const bool breaksLine =
      keepsLineBreaks && (given.lineBreakBefore || (given.softBreakBefore && kind != MarkerKind::WordBreak));
  for (Label label : graph.labelsOf(given)) put(givenSeparator(label, breaksLine, keepsLineBreaks, kind));
  return end;
}

}  // namespace tavorine
