#include "linguistic/grammar/regex_parser.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "core/maths/numbers.h"
#include "linguistic/grammar/regex_pattern.h"
#include "linguistic/grammar/resource_automaton.h"

namespace tavorine {

i8 levelOfWeight(f32 weight) {
  return i8(-std::clamp(roundTo<i32>(127.0 * f64(weight)), -127, 127));
}

bool RegexParser::init(Context& ctx) {
  u32 main;
  labels_ = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  return labels_ && names_.init(ctx) && findOrAddName(ctx, utf8Text(ctx, "0"), main);
}

// ---- definitions ----

bool RegexParser::defineNamed(Context& ctx, const TextRef& name, const TextRef& pattern, f32 weight) {
  u32 index;
  return findOrAddName(ctx, name, index) && define(ctx, index, pattern, weight);
}

bool RegexParser::defineMain(Context& ctx, const TextRef& pattern, f32 weight) {
  return define(ctx, 0, pattern, weight);
}

bool RegexParser::defineFromResource(Context& ctx, const TextRef& name, LabeledResource& resource, f32 weight) {
  u32 index;
  if (!findOrAddName(ctx, name, index)) return false;
  RegexNode tree = RegexNode::ofKind(RegexNode::Kind::Automaton);
  tree.automaton = Counted<MutableAutomaton>::make(ctx);
  if (!tree.automaton || !readResourceAutomaton(ctx, *this, resource, *tree.automaton)) return false;
  if (weight != 0) tree.automaton->setStartLevel(levelOfWeight(weight));
  return setDefinition(ctx, index, std::move(tree), 0);
}

bool RegexParser::define(Context& ctx, u32 index, const TextRef& text, f32 weight) {
  RegexPattern pattern(ctx, *this, text, index);
  RegexNode tree;
  if (!pattern.parse(tree)) return false;
  // A definition that is extended, such as x by {x}|word, grows in place when nobody else has it. Only now is it sure
  // that the expression is sound and the former definition can be given up.
  if (pattern.selfReferences() == 1 && definitions_[index].owners() == 2) {
    tree = {};
    RegexNode former = std::move(*definitions_[index]);
    definitions_[index] = {};
    if (!RegexPattern(ctx, *this, text, index, &former).parse(tree)) return false;
  }
  return setDefinition(ctx, index, std::move(tree), weight);
}

bool RegexParser::setDefinition(Context& ctx, u32 index, RegexNode tree, f32 weight) {
  const i8 level = levelOfWeight(weight);
  if (level != 0 && !tree.wrap(ctx, RegexNode::Kind::Weighted, level)) return false;
  auto definition = Counted<RegexNode>::make(ctx);
  if (!definition) return false;
  *definition = std::move(tree);
  definitions_[index] = std::move(definition);
  return true;
}

// ---- names and symbols ----

bool RegexParser::findOrAddName(Context& ctx, const TextRef& name, u32& index) {
  Array<char> key;
  if (!readDefinitionName(ctx, name, key)) return false;
  const auto& map = statics<HostStringMap>(ctx);
  HostStringMap::Entry* entry = map.findOrInsert(ctx, names_.get(), key.data(), key.count(), nullptr);
  if (!entry) return false;
  // The map has the number after the index: 0 is a name whose definition found no memory yet.
  if (map.getValue(ctx, entry) == 0) {
    if (!definitions_.append(ctx, {})) return false;
    map.setValue(ctx, entry, definitions_.count());
  }
  index = u32(map.getValue(ctx, entry)) - 1;
  return true;
}

Counted<RegexNode> RegexParser::definitionOf(Context& ctx, std::string_view name, u32& index) {
  const auto& map = statics<HostStringMap>(ctx);
  const HostStringMap::Entry* entry = map.find(ctx, names_.get(), name.data(), u32(name.size()));
  if (!entry || map.getValue(ctx, entry) == 0) return {};
  index = u32(map.getValue(ctx, entry)) - 1;
  return definitions_[index];
}

Label RegexParser::labelOf(Context& ctx, const TextCursor& symbol) {
  u32 position = symbol.clusterStart;
  const bool isEmpty = symbol.position == symbol.clusterStart;
  if (isEmpty ||
      (symbol.text.codec->next(ctx, &symbol.text, &position) == ByteOrderMark && position == symbol.position)) {
    return ctx.fail(ErrorSyntaxBadCharacter, symbol.clusterStart);
  }
  return labels_->addSymbol(ctx, symbol);
}

}  // namespace tavorine
