// Types 42 and 43: alphabets. One grows, the other keeps the labels that it was made or loaded with; in everything else
// they are alike, and each can be made from the other.
#pragma once

#include <optional>

#include "core/object/stored_form.h"
#include "host/runtime/label_relations.h"

namespace tavorine::runtime {

class Alphabet : public HostAlphabet {
 public:
  using Arguments = void(const HostAlphabet*, u32);

  Alphabet();
  ~Alphabet() { delete static_cast<Contents*>(state); }
  bool init(Context&);
  bool init(Context&, const HostAlphabet* source, u32);

  const TextTable& texts() const { return contents().texts; }

  u32 labelCount(Context&) const { return texts().count(); }
  Label labelOfText(Context&, const TextCursor* text) const;
  bool textOfLabel(Context&, Label label, TextBuffer* out) const;
  bool isHiddenLabel(Context&, Label label) const { return !isVisible(label); }
  bool mayTakeUnlabelledInk(Context&, Label label) const;
  bool labelTest(Context&, Label label) const;
  bool anyCaseVariants(Context&) const;
  bool labelPairOf(Context&, Label label, u32 set, Label* out) const;
  u32 hasLigatures(Context&) const;
  bool ligatureParts(Context&, Label label, Label* out) const;
  Label nextInRing(Context&, Label label) const;
  bool hasPositionalForms(Context&, Label label) const;
  bool countsAsText(Context&, Label label) const { return isVisible(label); }
  bool caseTriples(Context&, std::span<const CaseTriple>* out) const;

  bool memorySize(Context&, u32* bytes);

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form);
  bool finishLoading(Context&, bool complete);

  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 protected:
  /// `LabelNone` when it is full, or without memory.
  Label add(Context&, std::string_view text);

 private:
  struct Contents {
    TextTable texts;
    std::optional<LabelRelations> relations;  ///< made when they are first asked for
  };

  Contents& contents() const { return *static_cast<Contents*>(state); }
  bool isVisible(Label label) const { return label < texts().count() && !texts()[label].empty(); }
  /// Null without memory.
  const LabelRelations* relations(Context&) const;
  /// Null also for a hidden label.
  const LabelRelations::Relatives* relativesOf(Context&, Label label) const;
  void clear();
  template <class Form>
  bool storedTexts(Form& form, u32 count);
};

class GrowableAlphabet final : public Alphabet {
 public:
  static constexpr u32 typeId = growableId;
  Label addSymbol(Context&, const TextCursor* text);
  Label addReservedLabel(Context& ctx) { return add(ctx, {}); }

  static const Methods table;
};

class CompactAlphabet final : public Alphabet {
 public:
  static constexpr u32 typeId = compactId;
  Label addSymbol(Context&, const TextCursor* text);
  Label addReservedLabel(Context& ctx) { return ctx.fail(ErrorInvalidOperation, this); }

  static const Methods table;
};

}  // namespace tavorine::runtime
