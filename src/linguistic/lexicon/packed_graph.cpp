/*
 * Packs a tree of labelled nodes into records of a few bytes and reads them back, from its own
 * memory or straight from a resident stream. A record holds the distance to the node's first
 * child, and a closing record after the last node ends the last range of children. The header
 * picks the record's shape, describe fixes the sizes that all address arithmetic uses, and then
 * nodes come in one by one or as stored bytes. Either way ends in check, which also gathers the
 * counts that saving needs. Reading a node relies on that check and does none itself.
 */
#include "linguistic/lexicon/packed_graph.h"

#include <algorithm>

namespace tavorine {

namespace {

// The widest encoding has 31 bits for an offset. The limit also leaves room in a u32 for the
// closing node, which makes one record more than there are nodes.
constexpr u32 MaximumNodeCount = 0x7FFFFFFF;
constexpr Label NarrowLabelNone = 0xFF;

// Copies instead of casting, since records may stand at odd addresses: a page of 819 nodes with 5
// bytes each takes 4095 bytes, so the next one starts at an odd offset.
template <class T>
T numberAt(const u8* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

template <class T>
void putNumber(u8* bytes, T value) {
  std::memcpy(bytes, &value, sizeof value);
}

// From version 516 on, a narrow stream has at most 127 labels, so a node with one child for each
// label still has a count below the final bit 0x80. With the older limit of 254 a count can be too
// large, which fitsNodeStream finds out.
bool isWideStream(u32 labelCount, u32 version) {
  return labelCount > (version < 516 ? 254u : 127u);
}
/// In the number of a node's children. Whatever is below it fits.
constexpr u32 finalBitOf(bool isWide) {
  return isWide ? 0x8000 : 0x80;
}

/// A node of the stream that goes from node to node.
struct StreamedNode {
  u32 label = LabelNone, children = 0;
  bool isFinal = false;
  PackedGraph::WordValues values;

  // One body serves reading, writing and sizing: the count and the final bit are joined, passed
  // through the form and split again. In a narrow stream, 3 children of a node that ends a word
  // give 0x83. The root has only its plain count. Values are there just for nodes that end a word;
  // for others they are read back as 0.
  template <class Form>
  bool storedForm(Form& form, bool isRoot, bool isWide, const PackedGraph::Layout& layout) {
    const auto number = [&](u32& value) {
      return isWide ? form.template numberAs<u16>(value) : form.template numberAs<u8>(value);
    };
    if (isRoot) return number(children);
    const u32 finalBit = finalBitOf(isWide);
    u32 word = children | (isFinal ? finalBit : 0);
    if (!number(label) || !number(word)) return false;
    children = word & (finalBit - 1);
    isFinal = (word & finalBit) != 0;
    return !isFinal ||
           ((!layout.hasLevels || form.number(values.level)) && (!layout.hasClasses || form.number(values.wordClass)));
  }
};

/// One code unit for each label. Only streams from before the alphabet was stored have something there.
template <class Form>
bool storedLabelCodes(Form& form, u16 labelCount, Array<u16>* codes) {
  if (codes && !codes->resize(form.ctx, labelCount)) return false;
  for (u32 label = 0; label < labelCount; label++) {
    u16 code = 0;
    if (!form.number(code)) return false;
    // The codes are read even when nobody wants them, because the stream has to move past them.
    if (codes) (*codes)[label] = code;
  }
  return true;
}

}  // namespace

// With 100 labels, up to 16 offset bits take 3 bytes a node, 17 bits take one bit more, 18 to 23
// take 4 bytes, and 24 take 6. With 200 labels, 15 bits still fit in 3 bytes, but 16 need 4. Pages
// exist only in the shape with 7 and 16 bits, and each must have room for at least one node with
// its values.
PackedGraph::Layout PackedGraph::Header::layout(u32 pageBytes, bool hasLevels, bool hasClasses) const {
  Layout layout = {.pageBytes = pageBytes, .hasLevels = hasLevels, .hasClasses = hasClasses};
  const bool isNarrow = labelCount <= 128;
  if (pageBytes != 0) {
    const bool fits = isNarrow && offsetBits <= 16 && pageBytes >= 3u + hasLevels + hasClasses;
    layout.encoding = fits ? Encoding::Label7Offset16 : Encoding::None;
  } else if (labelCount > 254 || offsetBits > 23) {
    layout.encoding = Encoding::Label16Offset31;
  } else if (isNarrow && offsetBits <= 16) {
    layout.encoding = Encoding::Label7Offset16;
  } else if (offsetBits <= 15) {
    layout.encoding = Encoding::Label8Offset15;
  } else {
    layout.encoding = isNarrow && offsetBits <= 17 ? Encoding::Label7Offset17 : Encoding::Label8Offset23;
  }
  return layout;
}

// ---- where things are ----

bool PackedGraph::describe(Context& ctx, const Header& header, const Layout& layout) {
  if (header.nodeCount == 0 || header.nodeCount > MaximumNodeCount || layout.encoding == Encoding::None) {
    return ctx.fail(ErrorBadFormat, header.nodeCount);
  }
  layout_ = layout;
  labelCount_ = header.labelCount;
  const bool hasSevenBits = layout.encoding == Encoding::Label7Offset16 || layout.encoding == Encoding::Label7Offset17;
  // With 100 labels, a seven-bit 0x7F is free to mean LabelNone. With 128 labels it is the last
  // label, and such a record cannot express LabelNone at all; canHoldLabel and nodeAt both make
  // that distinction.
  noLabelCode_ = hasSevenBits ? 0x7F : layout.encoding == Encoding::Label16Offset31 ? LabelNone : NarrowLabelNone;
  nodeCount_ = header.nodeCount;
  // Pages of 4096 bytes with both values hold 4096 / 5 = 819 nodes. The byte left over is not kept
  // as padding: placeOf puts the next page right behind.
  pageNodes_ = layout.pageBytes / (3 + valueCount());
  return true;
}

u64 PackedGraph::nodeBytes() const {
  const u64 records = u64(nodeCount_) + 1;
  switch (layout_.encoding) {
    case Encoding::Label7Offset17:
      // The final bits follow all records, rounded up to whole bytes: 10 nodes make 11 records, so
      // 33 + 2 bytes.
      return 3 * records + (records + 7) / 8;
    case Encoding::Label8Offset23:
      return 4 * records;
    case Encoding::Label16Offset31:
      return 6 * records;
    default:
      // Values inside pages are counted here, and valueBytes is 0 then. The closing node adds a
      // record but no values.
      return 3 * records + (pageNodes_ ? u64(nodeCount_) * valueCount() : 0);
  }
}

// With 4 nodes to a page and 6 nodes in all, node 5 is in the page that starts at node 4, at place
// 1 of 3, because the closing node counts as well.
PackedGraph::Place PackedGraph::placeOf(u32 node) const {
  if (pageNodes_ == 0) return {nodes_, node, size_t(nodeCount_) + 1};
  const u32 first = node / pageNodes_ * pageNodes_;
  return {nodes_ + size_t(first) * (3 + valueCount()), node - first, std::min(pageNodes_, nodeCount_ + 1 - first)};
}

u8* PackedGraph::valueOf(u32 node, bool second) const {
  if (pageNodes_ == 0) return values_ + (second ? size_t(nodeCount_) : 0) + node;
  const Place place = placeOf(node);
  // The closing node, last in the last page, has no values.
  const bool isLastPage = node - place.at + place.count > nodeCount_;
  // A page has its records, then its levels, then its classes. In a last page with nodes 4 and 5
  // and the closing node, levels start at byte 9 and classes at 11, since only two levels stand
  // between.
  return place.records + 3 * place.count + (second ? place.count - isLastPage : 0) + place.at;
}

// ---- nodes ----

inline PackedGraph::Node PackedGraph::recordAt(const Place& place, u32 node) const {
  const auto [records, at, count] = place;
  switch (layout_.encoding) {
    case Encoding::Label8Offset15: {
      const u32 word = numberAt<u16>(records + 2 * at);
      return {node + (word & 0x7FFF), records[2 * count + at], word >> 15 != 0};
    }
    case Encoding::Label7Offset16: {
      const u8 label = records[2 * count + at];
      return {node + numberAt<u16>(records + 2 * at), Label(label & 0x7F), label >> 7 != 0};
    }
    case Encoding::Label7Offset17: {
      const u8* record = records + 3 * at;
      const u32 word = record[0] | record[1] << 8 | record[2] << 16;
      // Offset and label share the three bytes, so the final bit comes from the bits behind the
      // last record.
      return {node + (word & 0x1FFFF), Label(word >> 17), (records[3 * count + at / 8] >> at % 8 & 1) != 0};
    }
    case Encoding::Label8Offset23: {
      const u32 word = numberAt<u32>(records + 4 * at);
      return {node + (word & 0x7FFFFF), Label(word >> 24), (word >> 23 & 1) != 0};
    }
    default: {
      const u32 word = numberAt<u32>(records + 4 * at);
      return {node + (word & 0x7FFFFFFF), numberAt<u16>(records + 4 * count + 2 * at), word >> 31 != 0};
    }
  }
}

inline PackedGraph::Node PackedGraph::nodeAt(const Place& place, u32 node) const {
  Node found = recordAt(place, node);
  if (found.label >= labelCount_ && found.label == noLabelCode_) found.label = LabelNone;
  return found;
}

PackedGraph::Node PackedGraph::node(u32 node) const {
  return nodeAt(placeOf(node), node);
}

void PackedGraph::copyLabels(u32 first, u32 end, Label* labels) const {
  Place place = {};
  for (u32 node = first; node < end; node++, place.at++) {
    // The empty place has at equal to count, so the first round looks up its page here too. After
    // that a lookup is needed only when a page ends.
    if (place.at == place.count) place = placeOf(node);
    *labels++ = nodeAt(place, node).label;
  }
}

void PackedGraph::setNode(u32 node, const Node& value, WordValues values) {
  const auto [records, at, count] = placeOf(node);
  // The offset is cut to the width of the encoding below, so the layout must have been chosen for
  // offsets at least as large as the ones set.
  const u32 offset = value.firstChild - node, isFinal = value.isFinal;
  switch (layout_.encoding) {
    case Encoding::Label8Offset15:
      putNumber(records + 2 * at, u16((offset & 0x7FFF) | isFinal << 15));
      records[2 * count + at] = u8(value.label);
      break;
    case Encoding::Label7Offset16:
      putNumber(records + 2 * at, u16(offset));
      records[2 * count + at] = u8((value.label & 0x7F) | isFinal << 7);
      break;
    case Encoding::Label7Offset17: {
      const u32 word = (offset & 0x1FFFF) | (value.label & 0x7F) << 17;
      for (u32 i = 0; i < 3; i++) records[3 * at + i] = u8(word >> 8 * i);
      u8& finals = records[3 * count + at / 8];
      // The old bit is cleared first, because the byte is shared with up to seven other nodes and
      // a node may be set again.
      finals = u8((finals & ~(1 << at % 8)) | isFinal << at % 8);
      break;
    }
    case Encoding::Label8Offset23:
      putNumber(records + 4 * at, (offset & 0x7FFFFF) | isFinal << 23 | u32(value.label) << 24);
      break;
    default:
      putNumber(records + 4 * at, (offset & 0x7FFFFFFF) | isFinal << 31);
      putNumber(records + 4 * count + 2 * at, value.label);
  }
  // The closing node has no bytes for values; writing them would hit other values or run past the
  // end.
  if (node == nodeCount_) return;
  if (layout_.hasLevels) *valueOf(node, false) = values.level;
  // Classes come second only when there are levels ahead of them; otherwise they take the first
  // place.
  if (layout_.hasClasses) *valueOf(node, layout_.hasLevels) = values.wordClass;
}

PackedGraph::WordValues PackedGraph::wordValues(u32 node) const {
  return {.level = layout_.hasLevels ? *valueOf(node, false) : u8(0),
          .wordClass = layout_.hasClasses ? *valueOf(node, layout_.hasLevels) : u8(0)};
}

u32 PackedGraph::longestWord() const {
  // The first node of a level shows where the next level begins, with children or without.
  u32 levels = 0;
  // If the root has children 1 and 2, and only node 2 has a child, 3, then first goes 1, 3, 4 and
  // stops at the node count with 2 levels. It ends because check has made sure that each first
  // child has a higher number than its parent.
  for (u32 first = 1; first < nodeCount_; first = firstChild(first)) levels++;
  return levels;
}

// ---- filling ----

bool PackedGraph::init(Context& ctx, const Header& header, const Layout& layout) {
  if (!describe(ctx, header, layout) || !ownBytes_.assign(ctx, nodeBytes() + valueBytes(), 0)) return false;
  nodes_ = ownBytes_.data();
  values_ = nodes_ + nodeBytes();
  return true;
}

bool PackedGraph::finish(Context& ctx) {
  // Its offset is 0. With it in place, the last node's children are counted like those of the
  // others.
  setNode(nodeCount_, {.firstChild = nodeCount_, .label = 0, .isFinal = false}, {});
  return check(ctx);
}

bool PackedGraph::check(Context& ctx) {
  wordCount_ = mostChildren_ = largestOffset_ = highestClass_ = 0;
  Node present = node(0);
  for (u32 i = 0; i < nodeCount_; i++) {
    const Node next = node(i + 1);
    // The ranges of children must cover the nodes from 1 to the end without gap or overlap: the
    // root's begins at 1, none begins before the one ahead of it, and the last node's bounds leave
    // only nodeCount_. So each node but the root has exactly one parent. The root's label is not
    // looked at.
    const bool isSound = present.firstChild > i && present.firstChild <= next.firstChild &&
                         next.firstChild <= nodeCount_ &&
                         (i == 0 ? present.firstChild == 1 : canHoldLabel(present.label));
    if (!isSound) return ctx.fail(ErrorBadFormat, i);
    wordCount_ += present.isFinal;
    mostChildren_ = std::max(mostChildren_, next.firstChild - present.firstChild);
    largestOffset_ = std::max(largestOffset_, present.firstChild - i);
    highestClass_ = std::max(highestClass_, wordValues(i).wordClass);
    present = next;
  }
  return true;
}

bool PackedGraph::copyTo(Context& ctx, const Layout& layout, PackedGraph& copy) const {
  if (!copy.init(ctx, header(), layout)) return false;
  for (u32 i = 0; i < nodeCount_; i++) {
    const Node present = node(i);
    // This has to come before setNode, which cuts labels to size: with 128 labels, LabelNone would
    // turn into label 127 in a seven-bit record.
    if (i > 0 && !copy.canHoldLabel(present.label)) return ctx.fail(ErrorBadFormat, i);
    copy.setNode(i, present, wordValues(i));
  }
  return copy.finish(ctx);
}

// ---- stored forms ----

template <class Form, class Section>
bool PackedGraph::storedParts(Form& form, Array<u16>* labelCodes, Section section) const {
  // The order of the parts depends on the encoding, and since loading, saving and sizing all go
  // through here, they agree on it. Codes take two bytes each, so the wide nodes behind them are
  // aligned again.
  const bool codesAfterNodes = layout_.encoding == Encoding::Label8Offset23;
  const bool alignsNodes = layout_.encoding == Encoding::Label16Offset31 && form.version > 264;
  const auto codes = [&] { return storedLabelCodes(form, labelCount_, labelCodes); };
  return (pageNodes_ == 0 || form.align(4)) && (codesAfterNodes || codes()) && (!alignsNodes || form.align(4)) &&
         section(nodeBytes(), 0) && (!codesAfterNodes || codes()) && section(valueBytes(), 1);
}

template <class Form>
bool PackedGraph::savePacked(Form& form, const Layout& layout) const {
  if (layout.encoding == Encoding::None) return form.ctx.fail(ErrorInvalidArgument, layout.pageBytes);
  if (layout != layout_) {
    // The copy has the wanted layout, so its own savePacked goes straight to the bytes.
    PackedGraph copy;
    return copyTo(form.ctx, layout, copy) && copy.savePacked(form, layout);
  }
  return storedParts(form, nullptr, [&](u64 bytes, u32 part) {
    return form.values(std::span(part == 0 ? nodes_ : values_, size_t(bytes)));
  });
}
template bool PackedGraph::savePacked(FormWriter&, const Layout&) const;
template bool PackedGraph::savePacked(FormSizer&, const Layout&) const;

bool PackedGraph::loadPacked(FormReader& form, const Header& header, const Layout& layout, bool inPlace,
                             Array<u16>* labelCodes) {
  Context& ctx = form.ctx;
  if (!describe(ctx, header, layout)) return false;
  // Compared before memory is taken, so that a wrong node count in the header fails here and not
  // in a huge allocation.
  if (!form.canHold(nodeBytes() + valueBytes() + 2 * labelCount_, 1)) return ctx.fail(ErrorBadFormat, nodeCount_);
  if (!inPlace) {
    if (!ownBytes_.resizeForOverwrite(ctx, nodeBytes() + valueBytes())) return false;
    nodes_ = ownBytes_.data();
    values_ = nodes_ + nodeBytes();
  }
  return storedParts(form, labelCodes,
                     [&](u64 bytes, u32 part) {
                       u8*& place = part == 0 ? nodes_ : values_;
                       if (!inPlace) return form.values(std::span(place, size_t(bytes)));
                       // The address is taken only now, when alignment and codes have been passed.
                       // The graph then points into the stream and owns no bytes, so the stream's
                       // memory must outlive it and setNode must not be used.
                       place = const_cast<u8*>(form.reader->stream->currentAddress(ctx));
                       return form.reader->stream->skip(ctx, size_t(bytes));
                     }) &&
         check(ctx);
}

bool PackedGraph::loadNodeStream(FormReader& form, const Header& header, const Layout& layout, Array<u16>* labelCodes) {
  Context& ctx = form.ctx;
  const bool isWide = isWideStream(header.labelCount, form.version);
  // Each node but the root takes at least a label and a count, 2 bytes or 4 in a wide stream.
  if (header.nodeCount == 0 || !form.canHold(header.nodeCount - 1, isWide ? 4 : 2)) {
    return ctx.fail(ErrorBadFormat, header.nodeCount);
  }
  if (form.version < 516 && !storedLabelCodes(form, header.labelCount, labelCodes)) return false;
  if (!init(ctx, header, layout)) return false;
  u32 next = 1;
  for (u32 i = 0; i < nodeCount_; i++) {
    StreamedNode node;
    if (!node.storedForm(form, i == 0, isWide, layout_)) return false;
    if (!isWide && node.label == NarrowLabelNone) node.label = LabelNone;
    if (form.version < 259 && node.label != LabelNone) node.label %= 128;
    // Checked before packing: with 100 labels, 130 would be cut to 2 in a seven-bit record and
    // look valid afterwards.
    if (i > 0 && !canHoldLabel(node.label)) return ctx.fail(ErrorBadFormat, node.label);
    setNode(i, {next, Label(node.label), node.isFinal}, node.values);
    // Children are numbered in the order of their parents, so a running sum finds them. Counts 2,
    // 1, 0, 0 give first children 1, 3, 4, 4, and the sum ends at 4, the node count. Any other end
    // means missing or surplus nodes.
    next += node.children;
    if (next > nodeCount_) break;
  }
  return next == nodeCount_ ? finish(ctx) : ctx.fail(ErrorBadFormat, next);
}

bool PackedGraph::fitsNodeStream(u32 version) const {
  // Uses the count from check. For 200 labels the most children are 127 before version 516 and
  // 32767 from then on. Ask this before saveNodeStream, where a larger count would run into the
  // final bit.
  return mostChildren_ < finalBitOf(isWideStream(labelCount_, version));
}

template <class Form>
bool PackedGraph::saveNodeStream(Form& form, const Layout& layout) const {
  const bool isWide = isWideStream(labelCount_, form.version);
  for (u32 i = 0; i < nodeCount_; i++) {
    const Node present = node(i);
    // LabelNone does not fit in a byte. 0xFF is free for it, as narrow streams have at most 254
    // labels, and loadNodeStream turns it back.
    const u32 label = !isWide && present.label == LabelNone ? NarrowLabelNone : present.label;
    StreamedNode streamed = {label, childCount(i), present.isFinal, wordValues(i)};
    if (!streamed.storedForm(form, i == 0, isWide, layout)) return false;
  }
  return true;
}
template bool PackedGraph::saveNodeStream(FormWriter&, const Layout&) const;
template bool PackedGraph::saveNodeStream(FormSizer&, const Layout&) const;

bool PackedGraph::addLargestSize(FormSizer& form, const Layout& layout) const {
  // Pages have the smallest records, and at most one gap comes ahead of the nodes.
  constexpr u32 LargestGap = 3;
  PackedGraph packed;
  u32 streamBytes = 0;
  FormSizer stream(form.ctx, &streamBytes, form.version);
  // Describing is enough to compute the packed size; no bytes are allocated. When the node stream
  // is not possible, its size stays 0 and the packed form decides.
  if (!packed.describe(form.ctx, header(), layout) || (fitsNodeStream(form.version) && !saveNodeStream(stream, layout)))
    return false;
  const u64 packedBytes = LargestGap + sizeof(u16) * labelCount_ + packed.nodeBytes() + packed.valueBytes();
  return form.add(std::max<u64>(streamBytes, packedBytes));
}

}  // namespace tavorine
