// RegexParser: keeps the definitions of a grammar. Each is an expression or the automaton of another resource;
// expressions refer to others by name, to what those were at that moment. The definition named "0" is the grammar
// itself.
#pragma once

#include <string_view>

#include "families/labeled_resource.h"
#include "linguistic/grammar/nodes/regex_node.h"

namespace tavorine {

/// Never a symbol.
inline constexpr i32 ByteOrderMark = 0xFEFF;

class RegexParser final : public Object {
 public:
  static constexpr u32 typeId = TypeId::RegexParser;
  using Self = RegexParser;

  bool init(Context&);

  // A weight lies between -1 and 1. Above 0 it makes the first symbols of the definition welcome, below unwelcome.
  bool defineNamed(Context&, const TextRef& name, const TextRef& pattern, f32 weight);
  bool defineMain(Context&, const TextRef& pattern, f32 weight);
  /// What the resource accepts. It may go away afterwards.
  bool defineFromResource(Context&, const TextRef& name, LabeledResource&, f32 weight);

  RegexNode* mainDefinitionNode(Context&) const { return definitions_[0] ? definitions_[0]->get() : nullptr; }
  /// The alphabet of all symbols that occurred.
  HostAlphabet& labels() const { return *labels_; }

  // ---- for reading patterns and resources ----

  /// A symbol's label, a new one when it occurs for the first time.
  Label labelOf(Context&, const TextCursor& symbol);
  /// Empty when nothing of that name is defined.
  DefinitionEntry definitionOf(Context&, std::string_view name);

  /// Texts come as their bytes and length, with one codec for all. Nodes that are given or returned change their owner,
  /// but for the main definition's.
  struct Statics {
    i32 (*lookupOrAddName)(Context&, Self*, const u8* name, u32 length, const TextCodec*);
    i32 (*takeSoleSelfReference)(Context&, Self*, i32 index, const u8* pattern, u32 length, const TextCodec*,
                                 RegexNode** taken);
    RegexNode* (*parseDefinition)(Context&, Self*, i32 index, const u8* pattern, u32 length, const TextCodec*);
    i32 (*setDefinition)(Context&, Self*, i32 index, RegexNode*, f32 weight);
    RegexNode* (*nodeFromLabeledResource)(Context&, Self*, LabeledResource*, f32 weight);
    i32 (*defineNamed)(Context&, Self*, const u8* name, u32 nameLength, const u8* pattern, u32 patternLength,
                       const TextCodec*, f32 weight);
    i32 (*defineMain)(Context&, Self*, const u8* pattern, u32 length, const TextCodec*, f32 weight);
    i32 (*defineFromResource)(Context&, Self*, const u8* name, u32 length, const TextCodec*, LabeledResource*,
                              f32 weight);
    RegexNode* (*mainDefinitionNode)(Context&, Self*);
  };
  static const Statics statics;

 private:
  /// The index of the name's definition; -1 after a failure.
  i32 lookupOrAddName(Context&, const TextRef& name);
  RegexTree parseDefinition(Context&, const TextRef& pattern);
  RegexTree nodeFromLabeledResource(Context&, LabeledResource*, f32 weight);
  /// After any failure the former definition still holds.
  bool setDefinition(Context&, i32 index, RegexTree, f32 weight);
  /// Gives a definition's tree away when the pattern names it once and nothing else refers to it.
  bool takeSoleSelfReference(Context&, i32 index, const TextRef& pattern, RegexTree& taken);
  /// Whether exactly one reference to a definition exists.
  bool hasOneReference(u32 index) const { return definitions_[index].owners() == 2; }

  Owned<HostAlphabet> labels_;
  Part<HostStringMap> names_;
  Array<DefinitionEntry> definitions_;
};

}  // namespace tavorine
