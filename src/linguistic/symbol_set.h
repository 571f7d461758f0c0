// A linguistic resource in the labels of another alphabet. Spaces, line ends and the symbols that grammars use for
// themselves become reserved labels.
#pragma once

#include "linguistic/symbol_set_resource.h"

namespace tavorine {

class SymbolSet final : public SymbolSetResource {
 public:
  static constexpr u32 typeId = TypeId::SymbolSet;
  struct Parameters {
    HostAlphabet* alphabet;
    LabeledResource* wrapped;
  };
  using Arguments = void(HostAlphabet*, LabeledResource* wrapped);

  /// The alphabet must stay as long as this resource.
  bool init(Context&, HostAlphabet*, LabeledResource* wrapped);
  bool init(Context& ctx, const Parameters& block) { return init(ctx, block.alphabet, block.wrapped); }

  HostAlphabet* resourceAlphabet(Context&) { return alphabet_; }
  bool forEachLabel(Context&, VisitLabel, void* user);
  Label stateLabel(Context& ctx, u32 state) { return translated(wrapped().stateLabel(ctx, state)); }
  i32 expandState(Context&, ResourceExpansion*);
  u32 resourceMemorySize(Context& ctx) const;

  static const Methods table;

 private:
  Label translated(Label label) const {
    return !isTranslating_ ? label : label < labels_.count() ? labels_[label] : LabelNone;
  }

  HostAlphabet* alphabet_ = nullptr;
  bool isTranslating_ = false;        ///< not when the wrapped resource has the same alphabet
  Array<Label, GrowExactly> labels_;  ///< by label of the wrapped resource
};

}  // namespace tavorine
