// What graphs work out about labels when they are bound, so that an expansion only has to look it up.
#pragma once

#include "core/labels/text_services.h"
#include "core/unicode/utf8.h"
#include "families/character_recognizer.h"
#include "families/classifier_resource.h"

namespace tavorine {

/// The alphabet whose labels the recognizer gives. Null, and reported, when it has none yet.
inline const HostAlphabet* alphabetOf(Context& ctx, CharacterRecognizer& recognizer) {
  const ClassifierResource* resource = recognizer.getClassifierResource(ctx);
  if (!resource || !resource->labelSet) return ctx.fail(ErrorNotReady, &recognizer);
  return resource->labelSet.get();
}

inline Label labelOfCodePoint(Context& ctx, const HostAlphabet& alphabet, i32 codePoint) {
  u8 bytes[MaxUtf8Length];
  const u32 length = encodeUtf8(codePoint, bytes);
  return labelOfUtf8(ctx, alphabet, {reinterpret_cast<const char*>(bytes), length});
}

/// An alphabet finds out how its labels are related when it is first asked, and most of its answers cannot tell "no"
/// from "no memory". After this has given true they mean what they say.
inline bool knowsRelations(Context& ctx, const HostAlphabet& alphabet) {
  std::span<const HostAlphabet::CaseTriple> triples;
  return alphabet.caseTriples(ctx, triples);
}

/// An entry for each label of an alphabet and for each reserved one.
template <class Entry>
class LabelTable {
 public:
  /// From `bool fill(Label, Entry&)`.
  template <class Fill>
  [[nodiscard]] bool build(Context& ctx, u32 labelCount, Fill fill) {
    entries_.clear();
    if (!entries_.resize(ctx, labelCount + ReservedCount)) return false;
    for (u32 i = 0; i < entries_.count(); i++) {
      if (!fill(Label(i - ReservedCount), entries_[i])) return false;
    }
    return true;
  }
  void release() { entries_.release(); }

  /// A label that there is not has the entry of LabelNone.
  Entry& operator[](Label label) {
    const u32 place = Label(label + ReservedCount);
    return entries_[place < entries_.count() ? place : ReservedCount - 1];
  }

 private:
  static constexpr u32 ReservedCount = 0x10000 - FirstReservedLabel;
  Array<Entry> entries_;
};

/// A decorator that turns a label into others must allow it below wherever one of those is allowed above. The caller's
/// mask is shared by all members of a union, so a copy is widened.
class MaskWidening {
 public:
  [[nodiscard]] bool reset(Context& ctx, u32 labelCount) {
    rules_.clear();
    return copy_.resizeForOverwrite(ctx, labelCount);
  }
  /// Rules are applied in the order of adding. One that names no label of the alphabet is left out.
  [[nodiscard]] bool allow(Context& ctx, Label label, Label becauseOf) {
    if (label >= copy_.count() || becauseOf >= copy_.count() || label == becauseOf) return true;
    return rules_.append(ctx, {label, becauseOf});
  }

  /// Valid until the next call.
  const u8* widened(const u8* mask) {
    if (rules_.empty()) return mask;
    std::memcpy(copy_.data(), mask, copy_.count());
    for (const Rule& rule : rules_) copy_[rule.label] |= copy_[rule.becauseOf];
    return copy_.data();
  }

 private:
  struct Rule {
    Label label, becauseOf;
  };
  Array<Rule> rules_;
  Array<u8> copy_;
};

}  // namespace tavorine
