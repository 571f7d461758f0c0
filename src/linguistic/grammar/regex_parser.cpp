/*
 * Keeps a grammar's definitions in a list whose indices are found by name. A pattern is parsed
 * into a tree, which setDefinition weights and stores in a new shared entry; references hold such
 * entries, so the owner count tells whether a definition is in use elsewhere. init has to run
 * first, as it makes the alphabet and reserves index 0 for the main definition. The table at the
 * end offers the same methods for raw bytes and pointers.
 */
#include "linguistic/grammar/regex_parser.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "core/maths/numbers.h"
#include "linguistic/grammar/definition_extension.h"
#include "linguistic/grammar/nodes/leaf_nodes.h"
#include "linguistic/grammar/regex_pattern.h"
#include "linguistic/grammar/resource_automaton.h"

namespace tavorine {

/// A weight as a signed byte.
static i32 valueOfWeight(f32 weight) {
  // 0.25 gives 31.75 and so 32; 2 is cut to 127. A weight such as 0.003 rounds to 0 and then
  // counts as none. Without -128 the result can be negated within an i8.
  return std::clamp(roundTo<i32>(127.0 * f64(weight)), -127, 127);
}

bool RegexParser::init(Context& ctx) {
  labels_ = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  // This must be the first name: defineMain and mainDefinitionNode use index 0 without looking it
  // up.
  return labels_ && names_.init(ctx) && lookupOrAddName(ctx, utf8Text(ctx, "0")) == 0;
}

// ---- definitions ----

bool RegexParser::defineNamed(Context& ctx, const TextRef& name, const TextRef& pattern, f32 weight) {
  const i32 index = lookupOrAddName(ctx, name);
  // The former definition stays in place during parsing, so a pattern can refer to its own name
  // and means the tree from before. If parsing fails, setDefinition gets an empty tree and refuses
  // it.
  return index >= 0 && setDefinition(ctx, index, parseDefinition(ctx, pattern), weight);
}

bool RegexParser::defineMain(Context& ctx, const TextRef& pattern, f32 weight) {
  return setDefinition(ctx, 0, parseDefinition(ctx, pattern), weight);
}

bool RegexParser::defineFromResource(Context& ctx, const TextRef& name, LabeledResource& resource, f32 weight) {
  const i32 index = lookupOrAddName(ctx, name);
  // The weight goes into the automaton's start itself; the 0 keeps setDefinition from applying it
  // a second time.
  return index >= 0 && setDefinition(ctx, index, nodeFromLabeledResource(ctx, &resource, weight), 0);
}

RegexTree RegexParser::parseDefinition(Context& ctx, const TextRef& pattern) {
  return RegexPattern(ctx, *this, pattern).parse();
}

RegexTree RegexParser::nodeFromLabeledResource(Context& ctx, LabeledResource* resource, f32 weight) {
  Owned<MutableAutomaton> automaton = create<MutableAutomaton>(ctx, 0);
  if (!automaton || !readResourceAutomaton(ctx, *this, *resource, *automaton)) return {};
  // Negated as in a weighted node, so that a welcome definition gets a negative level here too.
  if (weight != 0) automaton->setStartLevel(i8(-valueOfWeight(weight)));
  RegexTree node = create<RegexNode553>(ctx, automaton.get());
  // The automaton is let go only once a node has it; otherwise it is freed on return.
  if (node) (void)automaton.give();
  return node;
}

bool RegexParser::setDefinition(Context& ctx, i32 index, RegexTree tree, f32 weight) {
  if (index < 0) return ctx.fail(ErrorInvalidArgument, index);
  const u32 place = u32(index);
  // A failure here leaves the tree empty, which the next line catches.
  if (const i32 value = valueOfWeight(weight)) tree = makeWeightedNode(ctx, std::move(tree), value);
  if (!tree || (place >= definitions_.count() && !definitions_.resize(ctx, u64(place) + 1))) return false;
  DefinitionEntry entry = DefinitionEntry::make(ctx);
  // Two owners are the list and one reference. The count does not tell whether that reference is
  // in the new tree or in another definition.
  if (!entry || (hasOneReference(place) && !extendDefinition(ctx, tree, *definitions_[place]))) return false;
  *entry = std::move(tree);
  // The entry is replaced, not overwritten: references made earlier keep the old one alive with
  // its tree.
  definitions_[place] = std::move(entry);
  return true;
}

bool RegexParser::takeSoleSelfReference(Context& ctx, i32 index, const TextRef& pattern, RegexTree& taken) {
  const u32 place = u32(index);
  // Has to be determined before parsing. One owner before and two after mean that the pattern made
  // exactly one reference; had another definition held one already, two owners would prove
  // nothing. A negative index becomes a huge place and fails the first test.
  const bool isUnshared = place < definitions_.count() && definitions_[place].owners() == 1;
  const RegexTree tree = parseDefinition(ctx, pattern);
  // The definition is empty from here on, until a new one is set. In all other cases the result
  // only tells whether the pattern could be parsed, and nothing is taken.
  if (tree && isUnshared && hasOneReference(place)) taken = std::move(*std::exchange(definitions_[place], {}));
  return bool(tree);
}

// ---- names and symbols ----

i32 RegexParser::lookupOrAddName(Context& ctx, const TextRef& name) {
  Array<char> key;
  if (!readDefinitionName(ctx, name, key)) return -1;
  const auto& map = tavorine::statics<HostStringMap>(ctx);
  HostStringMap::Entry* entry = map.findOrInsert(ctx, names_.get(), key.data(), key.count(), nullptr);
  if (!entry) return -1;
  // The map has the number after the index: 0 is a name whose definition found no memory yet.
  if (map.getValue(ctx, entry) == 0) {
    if (!definitions_.append(ctx, {})) return -1;
    // The count after appending is the index plus one: the second entry stores 2 and has index 1.
    // setDefinition can lengthen the list as well, so the number comes from the list and not from
    // the names.
    map.setValue(ctx, entry, definitions_.count());
  }
  return i32(map.getValue(ctx, entry)) - 1;
}

DefinitionEntry RegexParser::definitionOf(Context& ctx, std::string_view name) {
  const auto& map = tavorine::statics<HostStringMap>(ctx);
  const HostStringMap::Entry* entry = map.find(ctx, names_.get(), name.data(), u32(name.size()));
  // Without the test for 0, the subtraction below would wrap around to a huge index.
  if (!entry || map.getValue(ctx, entry) == 0) return {};
  // The copy is a further owner, which is what hasOneReference counts.
  return definitions_[u32(map.getValue(ctx, entry)) - 1];
}

Label RegexParser::labelOf(Context& ctx, const TextCursor& symbol) {
  u32 position = symbol.clusterStart;
  const bool isEmpty = symbol.position == symbol.clusterStart;
  // A symbol reaches from clusterStart to position. An empty one is refused before the codec reads
  // anything; a byte order mark is refused only when it makes up the whole symbol.
  if (isEmpty ||
      (symbol.text.codec->next(ctx, &symbol.text, &position) == ByteOrderMark && position == symbol.position)) {
    return ctx.fail(ErrorSyntaxBadCharacter, symbol.clusterStart);
  }
  return labels_->addSymbol(ctx, symbol);
}

// ---- tables ----

constinit const RegexParser::Statics RegexParser::statics = {
    .lookupOrAddName = [](Context& ctx, Self* self, const u8* name, u32 length, const TextCodec* codec) -> i32 {
      return self->lookupOrAddName(ctx, {name, length, codec});
    },
    .takeSoleSelfReference = [](Context& ctx, Self* self, i32 index, const u8* pattern, u32 length,
                                const TextCodec* codec, RegexNode** taken) -> i32 {
      RegexTree tree;
      // The tree is handed out whatever the result; the pointer is null when nothing was taken.
      const bool done = self->takeSoleSelfReference(ctx, index, {pattern, length, codec}, tree);
      *taken = tree.give();
      return done;
    },
    .parseDefinition = [](Context& ctx, Self* self, i32, const u8* pattern, u32 length,
                          const TextCodec* codec) -> RegexNode* {
      return self->parseDefinition(ctx, {pattern, length, codec}).give();
    },
    .setDefinition = [](Context& ctx, Self* self, i32 index, RegexNode* node, f32 weight) -> i32 {
      // The node is owned from here on, so it is freed even if the definition is refused.
      return self->setDefinition(ctx, index, {ctx, node}, weight);
    },
    .nodeFromLabeledResource = slot<&Self::nodeFromLabeledResource>,
    .defineNamed = [](Context& ctx, Self* self, const u8* name, u32 nameLength, const u8* pattern, u32 patternLength,
                      const TextCodec* codec, f32 weight) -> i32 {
      return self->defineNamed(ctx, {name, nameLength, codec}, {pattern, patternLength, codec}, weight);
    },
    .defineMain = [](Context& ctx, Self* self, const u8* pattern, u32 length, const TextCodec* codec,
                     f32 weight) -> i32 {
      return self->defineMain(ctx, {pattern, length, codec}, weight);
    },
    .defineFromResource = [](Context& ctx, Self* self, const u8* name, u32 length, const TextCodec* codec,
                             LabeledResource* resource, f32 weight) -> i32 {
      return self->defineFromResource(ctx, {name, length, codec}, *resource, weight);
    },
    .mainDefinitionNode = slot<&Self::mainDefinitionNode>,
};

}  // namespace tavorine
