// Grammars in tests: made from expressions, and asked for the words that they accept.
#pragma once

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "core/labels/text_services.h"
#include "linguistic/grammar/nodes/automaton_builder.h"
#include "linguistic/grammar/nodes/leaf_nodes.h"
#include "linguistic/grammar/nodes/list_nodes.h"
#include "linguistic/grammar/nodes/unary_nodes.h"
#include "linguistic/grammar/regex_resource.h"
#include "support/test_engine.h"

namespace tavorine {

/// A family of types as its parent alone.
constexpr ExtendedTypeDescriptor familyOf(u32 id, i32 parent, const void* statics = nullptr) {
  // Only the id, the parent and the statics vary; a family is abstract, so it serves as a parent
  // for the types registered after it.
  return {4, 2, {KindAbstract, id, parent, -1, nullptr, statics, nullptr}, UsualFlags, 0};
}

// Tests write a grammar with define and defineMain, compile it, and then look at it either as a
// set of words or arc by arc. Each test has a fixture of its own and so an engine of its own;
// types registered or settings changed in one test do not reach the next.
class GrammarTest : public testing::Test {
 protected:
  bool define(RegexResource& grammar, std::string_view name, std::string_view pattern, f32 weight = 0) {
    return grammar.regexDefineNamed(engine.ctx, utf8Text(engine.ctx, name), utf8Text(engine.ctx, pattern), weight);
  }
  bool defineMain(RegexResource& grammar, std::string_view pattern, f32 weight = 0) {
    return grammar.regexDefineMain(engine.ctx, utf8Text(engine.ctx, pattern), weight);
  }
  // A failure at either step closes the object, and words() turns an empty object into the single
  // entry "not compiled". A pattern that is refused thus shows up as an ordinary mismatch of word
  // sets.
  host::Object compiled(std::string_view pattern, f32 weight = 0) {
    host::Object object = engine.create(RegexResource::typeId);
    if (!defineMain(*object.as<RegexResource>(), pattern, weight) || !engine.compile(object)) object.close();
    return object;
  }

  struct Arc {
    u32 target;
    Label label;
    Cost cost;
  };
  std::vector<Arc> arcsOf(LabeledResource& resource, u32 state, CostTable* costTable = nullptr) {
    u8 consecutive = 0;
    // This is an upper bound for any state, not the count for this one. The one extra element
    // below keeps the arrays from being empty, so targets[0] exists even when the bound is zero.
    const size_t room = size_t(resource.maxSuccessorCount(engine.ctx, &consecutive));
    std::vector<u32> targets(room + 1);
    std::vector<Label> labels(room + 1);
    std::vector<Cost> costs(room + 1);
    ResourceExpansion expansion = {state, targets.data(), labels.data(), costTable, costs.data(), &consecutive};
    const size_t count = size_t(resource.expandState(engine.ctx, expansion));
    std::vector<Arc> arcs;
    for (u32 i = 0; i < count; i++) {
      // With consecutive targets only the first is read and the others are counted up from it: a
      // first target of 5 with three labels gives 5, 6 and 7. Costs are not read in that case and
      // stand as 0.
      arcs.push_back(consecutive ? Arc{targets[0] + i, labels[i], 0} : Arc{targets[i], labels[i], costs[i]});
    }
    return arcs;
  }

  /// All accepted words of at most `length` symbols.
  std::set<std::string> words(LabeledResource& resource, u32 length) {
    std::set<std::string> found;
    collect(resource, 0, "", length, found);
    return found;
  }
  // The limit is needed because a grammar with a loop accepts endlessly many words. Raise it with
  // care: the walk follows each path separately, so its work can grow exponentially with the
  // length.
  std::set<std::string> words(const host::Object& object, u32 length = 6) {
    return object ? words(*object.as<LabeledResource>(), length) : std::set<std::string>{"not compiled"};
  }

  /// Over all that was given: forms are the same on every processor.
  void addToChecksum(const std::vector<u8>& stored) {
    // Each byte is mixed in before the multiplication, so the order of bytes matters; the product
    // wraps at 64 bits. Repeated calls continue from the former value.
    for (u8 byte : stored) checksum_ = (checksum_ ^ byte) * 0x100000001B3;
  }
  u64 checksum_ = 0;

  // Parents stand before the types derived from them. Resource types that only some tests need,
  // such as the lexicon, are registered by those tests.
  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<PropertyResource>(KindAbstract, TypeId::ResourceBase),
                    describe<LabeledResource>(KindAbstract, TypeId::PropertyResource),
                    describe<LinguisticResource>(KindAbstract, TypeId::LabeledResource),
                    describe<RegexResource>(KindConcrete, TypeId::LinguisticResource),
                    familyOf(TypeId::RegexNode, 3, &RegexNode::statics),
                    describe<RegexUnaryNode>(KindAbstract, TypeId::RegexNode),
                    describe<RegexListNode>(KindAbstract, TypeId::RegexNode),
                    describe<RegexSymbolNode>(KindConcrete, TypeId::RegexNode),
                    describe<RegexNode560>(KindConcrete, TypeId::RegexNode),
                    describe<RegexReferenceNode>(KindConcrete, TypeId::RegexNode),
                    describe<RegexNode553>(KindConcrete, TypeId::RegexNode),
                    describe<RegexOptionalNode>(KindConcrete, TypeId::RegexUnaryNode),
                    describe<RegexPlusNode>(KindConcrete, TypeId::RegexUnaryNode),
                    describe<RegexStarNode>(KindConcrete, TypeId::RegexUnaryNode),
                    describe<RegexUnaryNode554>(KindConcrete, TypeId::RegexUnaryNode),
                    describe<RegexSequenceNode>(KindConcrete, TypeId::RegexListNode),
                    describe<RegexAlternationNode>(KindConcrete, TypeId::RegexListNode),
                    describe<AutomatonBuilder>(KindConcrete, 3),
                    describe<MutableAutomaton>(KindConcrete, 3),
                    describe<RegexParser>(KindConcrete, 3),
                    describe<AutomatonCompiler>(KindConcrete, 3),
                    describe<AutomatonTask572>(KindConcrete, 3)};

 private:
  void collect(LabeledResource& resource, u32 state, const std::string& word, u32 length,
               std::set<std::string>& found) {
    // Finality is looked at before the length, so that words of exactly the greatest length are
    // still found.
    if (resource.stateIsFinal(engine.ctx, state)) found.insert(word);
    if (length == 0) return;
    for (const Arc& arc : arcsOf(resource, state)) {
      // One symbol may be several characters, such as a letter with a combining accent, so the
      // length counts arcs and not bytes.
      OwnedText text(engine.ctx);
      resource.resourceAlphabet(engine.ctx)->textOfLabel(engine.ctx, arc.label, text);
      collect(resource, arc.target, word + std::string(std::string_view(text)), length - 1, found);
    }
  }
};

}  // namespace tavorine
