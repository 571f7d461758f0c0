// Says which labels a recognizer may produce. Without a filter set every label is allowed.
#pragma once

#include "core/object/stored_form.h"
#include "families/classifier_resource.h"

namespace tavorine {

/// Names the UTF-16 code units u with (u & mask) == value and, unless `rangeMask` is 0, low <= (u & rangeMask) <= high.
/// A rule whose values have bits outside their masks names none.
struct CodeUnitRule {
  u16 mask, value, rangeMask = 0, low = 0, high = 0;
  bool isSound() const { return (value & ~mask) == 0 && ((low | high) & ~rangeMask) == 0; }
  bool namesAll() const { return mask == 0 && rangeMask == 0; }
  bool names(u32 unit) const {
    return (unit & mask) == value && (unit & rangeMask) >= low && (unit & rangeMask) <= high;
  }
};

class LabelFilterResource final : public ResourceBase {
 public:
  static constexpr u32 typeId = TypeId::LabelFilter;
  static constexpr u32 formatVersion = 268;
  using Parameters = NoParameters;
  using Self = LabelFilterResource;

  bool init(Context&) { return true; }
  bool init(Context&, Parameters) { return true; }

  // ---- questions ----

  bool isTextAllowed(Context&, const TextCursor* text) const;
  bool isCodeUnitAllowed(Context&, u16 unit) const;
  /// Whether anything of the alphabet is left.
  bool acceptsLabelSet(Context&, const HostAlphabet*) const;
  bool acceptsClassifierResource(Context&, const ClassifierResource*) const;
  /// Combines the allowed labels with a mask of one bit a label, lowest bit first: `HostFilterSet::Set` and the others.
  bool applyMaskMode(Context&, const HostAlphabet*, u32 mode, u8* mask) const;

  // ---- changes: marked is allowed ----

  bool dropFilterSet(Context&);
  bool markAll(Context&);
  bool markText(Context&, const TextCursor*);
  bool unmarkAll(Context&);
  bool unmarkText(Context&, const TextCursor*);
  bool markMatching(Context& ctx, CodeUnitRule rule) { return changeUnits(ctx, rule, true); }
  bool unmarkMatching(Context& ctx, CodeUnitRule rule) { return changeUnits(ctx, rule, false); }

  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);
  u32 resourceMemorySize(Context&);

  struct Statics {
    i32 (*dropFilterSet)(Context&, Self*);
    i32 (*markMatching)(Context&, Self*, u16 mask, u16 value);
    i32 (*unmarkMatching)(Context&, Self*, u16 mask, u16 value);
    i32 (*markMatchingInRange)(Context&, Self*, u16 mask, u16 value, u16 rangeMask, u16 low, u16 high);
    i32 (*unmarkMatchingInRange)(Context&, Self*, u16 mask, u16 value, u16 rangeMask, u16 low, u16 high);
    i32 (*isCodeUnitAllowed)(Context&, Self*, u16 unit);
    i32 (*acceptsClassifierResource)(Context&, Self*, const ClassifierResource*);
    i32 (*isTextAllowed)(Context&, Self*, const TextCursor*);
    i32 (*acceptsLabelSet)(Context&, Self*, const HostAlphabet*);
    i32 (*applyMaskMode)(Context&, Self*, const HostAlphabet*, u32 mode, u8* mask);
    i32 (*markAll)(Context&, Self*);
    i32 (*markText)(Context&, Self*, const TextCursor*);
    i32 (*unmarkAll)(Context&, Self*);
    i32 (*unmarkText)(Context&, Self*, const TextCursor*);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// Turns the set into one of the given type: editable to be changed, compact to be stored.
  bool convertSet(Context&, u32 typeId);
  bool changeUnits(Context&, const CodeUnitRule&, bool marked);
  bool readRules(FormReader&);

  Owned<HostFilterSet> filterSet_;
};

}  // namespace tavorine
