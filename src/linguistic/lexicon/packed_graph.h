// The words of a lexicon as a tree of labelled nodes, in as few bytes as hold it. Nodes stand level by level: each
// knows where its children begin, and they end where those of its neighbour begin.
//
// The bytes lie in memory as they are stored, so a graph can also be read right where a resident stream has them. What
// was filled or loaded is checked once, as a whole; after that its numbers can be trusted.
#pragma once

#include "core/object/stored_form.h"

namespace tavorine {

class PackedGraph {
 public:
  /// Bits of a node's label and of the way to its children.
  enum class Encoding : u8 { None, Label8Offset15, Label7Offset16, Label7Offset17, Label8Offset23, Label16Offset31 };

  struct Layout {
    Encoding encoding = Encoding::None;
    u32 pageBytes = 0;                           ///< 0: no pages
    bool hasLevels = false, hasClasses = false;  ///< bytes that each node has besides
    bool operator==(const Layout&) const = default;
  };
  /// What stands ahead of the nodes in a stream.
  struct Header {
    u16 labelCount = 0;
    u32 nodeCount = 0;
    u8 offsetBits = 0;

    /// Takes the smallest encoding that fits; `None` when that is not possible with such pages.
    Layout layout(u32 pageBytes, bool hasLevels, bool hasClasses) const;

    template <class Form>
    bool storedForm(Form& form) {
      return (form.version < 264 ? form.template numberAs<u8>(labelCount) : form.number(labelCount)) &&
             form.number(nodeCount) && form.number(offsetBits);
    }
  };

  struct Node {
    u32 firstChild;
    Label label;   ///< means nothing at the root; with `LabelNone` no word leads through the node
    bool isFinal;  ///< a word ends here
  };
  /// What a lexicon may know about the word that ends at a node: how common it is, and its class.
  struct WordValues {
    u8 level = 0, wordClass = 0;
  };

  // ---- filling ----

  bool init(Context&, const Header&, const Layout&);
  void setNode(u32 node, const Node&, WordValues);
  /// Ends the children of the last node and checks everything.
  bool finish(Context&);
  /// The same words in another layout. Values that this graph lacks become 0.
  bool copyTo(Context&, const Layout&, PackedGraph& copy) const;

  // ---- reading ----

  bool isEmpty() const { return nodeCount_ == 0; }
  const Layout& layout() const { return layout_; }
  u16 labelCount() const { return labelCount_; }
  u32 nodeCount() const { return nodeCount_; }
  u32 wordCount() const { return wordCount_; }
  u32 mostChildren() const { return mostChildren_; }
  u8 highestClass() const { return highestClass_; }
  u32 longestWord() const;
  Header header() const { return {labelCount_, nodeCount_, u8(std::bit_width(largestOffset_))}; }
  u32 memorySize() const { return ownBytes_.memorySize(); }

  /// Also for the number after the last node.
  Node node(u32 node) const;
  u32 firstChild(u32 node) const { return this->node(node).firstChild; }
  u32 childCount(u32 node) const { return firstChild(node + 1) - firstChild(node); }
  /// Of the nodes from `first` up to `end`.
  void copyLabels(u32 first, u32 end, Label* labels) const;
  WordValues wordValues(u32 node) const;

  // ---- stored forms ----

  /// The bytes as they lie in memory. `inPlace` leaves them in the stream, which is resident then. Old streams have a
  /// code unit for each label, others zeros in their place.
  bool loadPacked(FormReader&, const Header&, const Layout&, bool inPlace, Array<u16>* labelCodes);
  template <class Form>
  bool savePacked(Form&, const Layout&) const;

  /// Node by node: its label, the number of its children, and where a word ends its values. That is not possible when a
  /// node has very many children.
  bool fitsNodeStream(u32 version) const;
  bool loadNodeStream(FormReader&, const Header&, const Layout&, Array<u16>* labelCodes);
  template <class Form>
  bool saveNodeStream(Form&, const Layout&) const;

  /// Enough for either form, with pages or without. The layout is the one without.
  bool addLargestSize(FormSizer&, const Layout&) const;

 private:
  /// Where a node's record is, in a page or in the whole graph.
  struct Place {
    u8* records;
    size_t at, count;
  };
  Place placeOf(u32 node) const;
  Node recordAt(const Place&, u32 node) const;
  Node nodeAt(const Place&, u32 node) const;
  bool canHoldLabel(u32 label) const {
    return label < labelCount_ || (label == LabelNone && noLabelCode_ >= labelCount_);
  }
  /// The node's level or class, which must be there.
  u8* valueOf(u32 node, bool second) const;

  bool describe(Context&, const Header&, const Layout&);
  u32 valueCount() const { return u32(layout_.hasLevels) + layout_.hasClasses; }
  u64 nodeBytes() const;
  u64 valueBytes() const { return pageNodes_ ? 0 : u64(nodeCount_) * valueCount(); }
  bool check(Context&);

  template <class Form, class Section>
  bool storedParts(Form&, Array<u16>* labelCodes, Section section) const;

  Layout layout_;
  u16 labelCount_ = 0;
  u16 noLabelCode_ = 0;  ///< all bits of a record's label set; stands for `LabelNone` unless it is a label
  u8 highestClass_ = 0;
  u32 nodeCount_ = 0, pageNodes_ = 0;
  u8* nodes_ = nullptr;   ///< in `ownBytes_`, or in a resident stream and then only read
  u8* values_ = nullptr;  ///< all levels, then all classes; pages have their own
  Array<u8, GrowExactly> ownBytes_;
  u32 wordCount_ = 0, mostChildren_ = 0, largestOffset_ = 0;
};

}  // namespace tavorine
