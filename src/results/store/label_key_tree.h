// The labels of a result by their place: a node for each label position, and in it the alternatives that the decoders
// found there. An alternative also knows the key of the label before it in its word, which is how words hang together.
#pragma once

#include <span>

#include "core/maths/numbers.h"
#include "core/object/class_kit.h"
#include "families/labels.h"
#include "results/store/alternative_order.h"
#include "results/store/packed_label_key.h"
#include "results/store/result_items.h"
#include "results/store/stable_list.h"

namespace tavorine {

struct LabelHelper627;

/// One alternative.
struct LabelEntry {
  enum Kind : u8 {
    Symbol = 0,     ///< a label of the resource's alphabet, or a reserved one
    Blanks = 1,     ///< a run of equal blanks, perhaps of none
    OwnSymbol = 2,  ///< the same two, in the store's own alphabet
    OwnBlanks = 3,
    KindMask = 3,
    OtherShapeClass = 4,  ///< set by the decoder: the label was taken in its other class
  };
  enum Flag : u8 {
    // These three count as flagged: where the text is not quite what the ink shows.
    WithoutInk = 1,  ///< a letter that the ink lacks
    LeftOut = 2,     ///< ink that the text leaves out
    Replaced = 4,    ///< ink that shows another letter
    FlaggedMask = 7,
    IsUnreadable = 8,
    IsStruckOut = 0x10,
    IsRetraced = 0x20,
    SecondPass = 0x40,                              ///< made while the tree's `markNew` was set
    NoSecondScoreMask = FlaggedMask | IsStruckOut,  ///< left out of a text's lowest second score
  };

  i32 tag = -1;  ///< the decoder's number of the alternative
  u8 kind = Symbol;
  u8 flags = 0;
  Label label = LabelNone;  ///< of blanks: which one in bits 0 and 1, how many above
  f32 score = 1;            ///< confidence
  f32 secondScore = -1;     ///< probability; -1: none
  Cost cost = CostImpossible;
  u32 reserved = 0;
  PackedLabelKey nextKey;  ///< of the label before this one in the word

  bool isBlanks() const { return (kind & Blanks) != 0; }
  bool isFlagged() const { return (flags & FlaggedMask) != 0; }
};
static_assert(sizeof(LabelEntry) == 32);

/// The label that an entry stands for; a run stands for that many of them.
Label codeOfResultItem(Context&, const LabelEntry&, const LabelHelper627& store);
u32 labelCountOfEntry(Context&, const LabelEntry&);

/// One label position. It stays where it is until the tree is cleared.
struct LabelNode {
  explicit LabelNode(PackedLabelKey position) : key(position) {}

  PackedLabelKey key;  ///< without an alternative
  u8 complete = 0;     ///< the decoder has filled in all alternatives
  f32 score = -1;      ///< of the segment's best label; -1: none
  Array<LabelEntry, GrowBySteps<10>> entries;
  ResultItems items;

  /// Each label once, the best first.
  void orderAlternatives(i32 chosen, AlternativeOrder&) const;

 private:
  friend class LabelKeyTree;
  u8 level_ = 1;  ///< see `put`
  LabelNode* left_ = nullptr;
  LabelNode* right_ = nullptr;
};

class LabelKeyTree final : public Object {
 public:
  static constexpr u32 typeId = TypeId::LabelKeyTree;

  LabelKeyTree() : Object{} {}
  bool init(Context&) { return true; }

  /// All positions, in the order in which they were added.
  std::span<LabelNode* const> all() const { return nodes_.all(); }

  u8 markNew = 0;  ///< while it is set, new entries are marked as the second pass's

  void clearLabelKeyTree(Context&);
  /// The position that a key names, whatever its alternative; null when there is none.
  LabelNode* findLabelNode(Context&, PackedLabelKey) const;
  /// Finds the alternative with this tag or adds one; tag -1 always adds. Gives its index, or -1 without memory.
  i32 addLabelEntry(Context&, PackedLabelKey, i32 tag, u8* existed = nullptr);
  /// Null for a key without an alternative. The entry stays there until another one is added at its position.
  LabelEntry* labelEntryOfKey(Context&, PackedLabelKey) const;
  /// A run of one blank is kept with its length, no labels as a run of none, of anything else only the first label.
  bool setLabelEntryLabel(Context&, PackedLabelKey, std::span<const Label>);
  /// Writes an entry's labels so that they end before `end`; gives their start, or null when they do not fit.
  Label* writeEntryLabels(Context&, const LabelHelper627& store, PackedLabelKey, Label* start, Label* end) const;
  /// Takes back what `addLabelEntry` added last at this position.
  void dropLastLabelEntry(Context&, PackedLabelKey);
  /// Lets every entry refer to `own` in place of `source`. False: a text was lost for want of memory.
  bool copyTreeSymbols(Context&, HostAlphabet& own, const HostAlphabet* source);

  struct Statics {
    void (*clearLabelKeyTree)(Context&, LabelKeyTree*);
    LabelNode* (*findLabelNode)(Context&, LabelKeyTree*, PackedLabelKey);
    i32 (*addLabelEntry)(Context&, LabelKeyTree*, PackedLabelKey, i32 tag, u8* existed);
    LabelEntry* (*labelEntryOfKey)(Context&, LabelKeyTree*, PackedLabelKey);
    i32 (*setLabelEntryLabel)(Context&, LabelKeyTree*, PackedLabelKey, std::span<const Label>);
    Label* (*writeEntryLabels)(Context&, LabelKeyTree*, const LabelHelper627&, PackedLabelKey, Label*, Label*);
    void (*dropLastLabelEntry)(Context&, LabelKeyTree*, PackedLabelKey);
    i32 (*copyTreeSymbols)(Context&, LabelKeyTree*, HostAlphabet&, const HostAlphabet*);
  };
  static const Statics statics;

 private:
  LabelNode* nodeFor(Context&, PackedLabelKey);
  static void put(LabelNode*& tree, LabelNode*);

  StableList<LabelNode> nodes_;
  LabelNode* root_ = nullptr;
};

}  // namespace tavorine
