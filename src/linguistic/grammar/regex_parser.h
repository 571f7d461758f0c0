// Keeps the definitions of a grammar. Each is an expression or the automaton of another resource; expressions refer to
// others by name, to what those were at that moment. The definition named "0" is the grammar itself.
#pragma once

#include <string_view>

#include "families/labeled_resource.h"
#include "linguistic/grammar/regex_node.h"

namespace tavorine {

/// Never a symbol.
inline constexpr i32 ByteOrderMark = 0xFEFF;

class RegexParser {
 public:
  bool init(Context&);

  // A weight lies between -1 and 1. Above 0 it makes the first symbols of the definition welcome, below unwelcome.
  bool defineNamed(Context&, const TextRef& name, const TextRef& pattern, f32 weight);
  bool defineMain(Context&, const TextRef& pattern, f32 weight);
  /// What the resource accepts. It may go away afterwards.
  bool defineFromResource(Context&, const TextRef& name, LabeledResource&, f32 weight);

  const RegexNode* mainDefinition() const { return definitions_[0] ? &*definitions_[0] : nullptr; }
  /// The alphabet of all symbols that occurred.
  HostAlphabet& labels() const { return *labels_; }

  // ---- for reading patterns and resources ----

  /// A symbol's label, a new one when it occurs for the first time.
  Label labelOf(Context&, const TextCursor& symbol);
  /// Empty when nothing of that name is defined.
  Counted<RegexNode> definitionOf(Context&, std::string_view name, u32& index);

 private:
  bool findOrAddName(Context&, const TextRef& name, u32& index);
  bool define(Context&, u32 index, const TextRef& pattern, f32 weight);
  bool setDefinition(Context&, u32 index, RegexNode tree, f32 weight);

  Owned<HostAlphabet> labels_;
  Part<HostStringMap> names_;
  Array<Counted<RegexNode>> definitions_;
};

/// A weight as the level of a definition's first symbols.
i8 levelOfWeight(f32 weight);

}  // namespace tavorine
