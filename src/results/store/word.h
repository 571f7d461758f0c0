// One word of a result: a chain of labels in the store's key tree, from the last label back to the first. Decoders
// build a word in a variable of their own and hand it to a candidate or to a word position, which keep a copy.
#pragma once

#include "results/store/label_key_tree.h"

namespace tavorine {

class LabelHelper630 final : public Object {
 public:
  static constexpr u32 typeId = TypeId::Word;
  enum Resource : i16 { FromLanguage = -1, FromNowhere = -2 };  ///< else the decoder's search group

  LabelHelper630() : Object{} {}
  bool init(Context&) { return true; }

  PackedLabelKey headKey;      ///< of the last label; none: no labels
  f32 score = 1;               ///< probability
  f32 attribute = 0;           ///< cost by length
  Array<PackedLabelKey> keys;  ///< in reading order; filled when the word is added to a word position
  i16 resourceIndex = FromNowhere;
  u8 flags = 0;  ///< as in label entries

  /// For the next word.
  void resetWord(Context&);
  /// The key of the word's first label.
  PackedLabelKey lastKeyOfChain(Context&, const LabelHelper627& store) const;
  i32 chainLength(Context&, const LabelHelper627& store) const;
  u32 wordLabelCount(Context&, const LabelHelper627& store) const;
  /// Adds the entry to the store's tree and gives its index, or -1. The first key of a word becomes its head; linking
  /// the others (`LabelEntry::nextKey`) is up to the caller.
  i32 addWordKey(Context&, LabelHelper627& store, PackedLabelKey, i32 tag, u8* existed = nullptr);
  /// Writes the label of the word's first key.
  bool setWordLastLabel(Context&, LabelHelper627& store, std::span<const Label>);
  /// The ink from the first to the last label; a single label without ink gives last < first. Returns the first key.
  PackedLabelKey wordRange(Context&, const LabelHelper627& store, KeyRange&) const;
  /// In reading order; none outside.
  PackedLabelKey wordKeyAt(Context&, const LabelHelper627& store, i32 index) const;
  Label wordFirstLabel(Context&, const LabelHelper627& store) const;
  Label wordLastLabel(Context&, const LabelHelper627& store) const;
  /// Whether both have the same labels and the same `SecondPass` flag of their own.
  bool sameWord(Context&, const LabelHelper630& other, const LabelHelper627& store) const;

  struct Statics {
    void (*resetWord)(Context&, LabelHelper630*);
    PackedLabelKey (*lastKeyOfChain)(Context&, LabelHelper630*, const LabelHelper627&);
    i32 (*chainLength)(Context&, LabelHelper630*, const LabelHelper627&);
    u32 (*wordLabelCount)(Context&, LabelHelper630*, const LabelHelper627&);
    i32 (*addWordKey)(Context&, LabelHelper630*, LabelHelper627&, PackedLabelKey, i32 tag, u8* existed);
    i32 (*setWordLastLabel)(Context&, LabelHelper630*, LabelHelper627&, std::span<const Label>);
    PackedLabelKey (*wordRange)(Context&, LabelHelper630*, const LabelHelper627&, KeyRange&);
    PackedLabelKey (*wordKeyAt)(Context&, LabelHelper630*, const LabelHelper627&, i32 index);
    Label (*wordFirstLabel)(Context&, LabelHelper630*, const LabelHelper627&);
    Label (*wordLastLabel)(Context&, LabelHelper630*, const LabelHelper627&);
    i32 (*sameWord)(Context&, LabelHelper630*, const LabelHelper630&, const LabelHelper627&);
  };
  static const Statics statics;
};

}  // namespace tavorine
