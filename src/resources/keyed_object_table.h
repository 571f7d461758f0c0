// Stored examples, as vectors of features, for the labels of an alphabet of its own. Classifiers look up each of their
// labels by text once and then go by the index.
#pragma once

#include <string_view>

#include "core/labels/label_list.h"
#include "core/object/stored_alphabet.h"
#include "engines/features/feature_stage.h"

namespace tavorine {

class KeyedObjectTable final : public SharedObject {
 public:
  static constexpr u32 typeId = TypeId::KeyedObjectTable;
  static constexpr u32 formatVersion = 512;
  struct Parameters {
    u32 id;
    u16 vectorLength, reserved;
  };

  bool init(Context&, const Parameters*);
  void destroy(Context& ctx) { releaseEntries(ctx); }

  /// `LabelNone` when there is none. The bars that look like a hyphen share its entry.
  Label findKeyIndex(Context&, std::string_view text) const;
  /// Appends a copy of `vectorLength` values to the vectors of a text.
  bool addKeyVector(Context&, std::string_view text, const u16* vector);
  bool reserveEntries(Context& ctx, u32 count) { return entries_.reserve(ctx, count); }

  std::span<const KeyedEntry> entries() const { return entries_; }
  /// Key i has entry i.
  const HostAlphabet* listedAlphabet() const { return alphabet_.get(); }

  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);

  u32 id = 0xFFFFFFFF;
  u16 vectorLength = 0;

  struct Statics {
    Label (*findKeyIndex)(Context&, KeyedObjectTable*, const TextBuffer* text);
    i32 (*reserveEntries)(Context&, KeyedObjectTable*, u16 count);
    i32 (*addKeyVector)(Context&, KeyedObjectTable*, const TextBuffer* text, const u16* vector);
  };
  static const Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  bool convertAlphabet(Context&, u32 typeId);
  bool makeAlphabetOfKeys(Context&);
  /// The new vector is for the caller to fill. Null: no memory.
  u16* appendVector(Context&, KeyedEntry&);
  bool reserveVectors(Context&, KeyedEntry&, u32 count);
  void releaseEntries(Context&);
  bool readOldHeader(FormReader&);
  template <class Form>
  bool storedEntry(Form&, KeyedEntry&);

  Owned<HostAlphabet> alphabet_;
  Array<KeyedEntry, GrowExactly> entries_;
};

}  // namespace tavorine
