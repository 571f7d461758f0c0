/*
 * Collects definitions through a compiler that is created with the first one, then keeps the
 * compiled automaton and answers questions about it as a graph. Whether automaton_ is set decides
 * what is possible: definitions need it empty, while walking the states and writing need it
 * present. Costs are not kept in the nodes, which have only levels; a table from createCostTable
 * turns these into costs for a given weight. Loading fills automaton_ directly, without a
 * compiler.
 */
#include "linguistic/grammar/regex_resource.h"

#include <algorithm>

#include "linguistic/grammar/level_costs.h"
#include "tavorine/api.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

// The table must come from createCostTable of this class, as nothing here checks what it really
// holds.
const LevelCosts& levelCosts(const CostTable* table) {
  return *static_cast<const LevelCosts*>(static_cast<const void*>(table));
}

/// Streams up to here have no alphabet, but a code unit for each label.
constexpr u32 LastVersionWithoutAlphabet = 512;

}  // namespace

// ---- filling ----

RegexParser* RegexResource::openParser(Context& ctx) {
  // A compiled or loaded grammar takes no more definitions.
  if (automaton_) return ctx.fail(ErrorNotReady, this);
  if (!compiler_) compiler_ = create<AutomatonCompiler>(ctx);
  if (!compiler_) return nullptr;
  // The compiler outlives compilation, but may have no parser to give any more; that is reported
  // like a grammar that is already compiled.
  RegexParser* parser = compiler_->parser();
  return parser ? parser : ctx.fail(ErrorNotReady, this);
}

bool RegexResource::regexDefineNamed(Context& ctx, const TextRef& defined, const TextRef& pattern, f32 share) {
  RegexParser* parser = openParser(ctx);
  return parser && parser->defineNamed(ctx, defined, pattern, share);
}

bool RegexResource::regexDefineMain(Context& ctx, const TextRef& pattern, f32 share) {
  RegexParser* parser = openParser(ctx);
  return parser && parser->defineMain(ctx, pattern, share);
}

bool RegexResource::regexDefineFromResource(Context& ctx, const TextRef& defined, LabeledResource* resource,
                                            f32 share) {
  RegexParser* parser = openParser(ctx);
  return parser && parser->defineFromResource(ctx, defined, *resource, share);
}

bool RegexResource::compileRegex(Context& ctx, Progress callback, void* user) {
  // Compiling again is no error and does nothing, which also holds for a loaded grammar.
  if (automaton_) return true;
  // The compiler comes with the first definition, so without one there is nothing to compile.
  if (!compiler_) return ctx.fail(ErrorNotReady, this);
  Owned<HostAlphabet> symbols = compiler_->makeCompilerAlphabet(ctx);
  if (!symbols) return false;
  automaton_ = compiler_->compileAutomaton(ctx, symbols.get(), callback, user);
  if (!automaton_) return false;
  // The alphabet is handed over only after the automaton exists, so a failed attempt leaves the
  // resource's former alphabet in place.
  alphabet = std::move(symbols);
  return true;
}

bool RegexResource::setAutomatonWeight(Context&, const f32* value) {
  // A null pointer brings back the neutral factor 1. Cost tables made before keep the old weight,
  // since createCostTable works it in.
  automatonWeight_ = value ? *value : 1;
  return true;
}

bool RegexResource::setSkipDeterminize(Context& ctx, const u8* value) {
  // The switch lives in the compiler, so it can be set only after a first definition, and it
  // matters only until compileRegex has succeeded. Null counts as off.
  if (!compiler_) return ctx.fail(ErrorNotReady, this);
  compiler_->skipDeterminize = value && *value;
  return true;
}

bool RegexResource::setSkipMinimize(Context& ctx, const u8* value) {
  if (!compiler_) return ctx.fail(ErrorNotReady, this);
  compiler_->skipMinimize = value && *value;
  return true;
}

// ---- as a graph ----

CostTable* RegexResource::createCostTable(Context& ctx, ClassifierKind kind) {
  // Both weights are multiplied as f64, before anything is rounded to a cost.
  return makeCostTable<LevelCosts>(
      ctx, kind, [&](LevelCosts& costs) { return costs.fill(kind, f64(weight) * f64(automatonWeight_)); });
}

// True if a node other than node 0 has a level with a negative cost under this table. Without a
// table or an automaton the answer is false.
bool RegexResource::costTableFlag(Context&, const CostTable* costs) const {
  if (!costs || !automaton_) return false;
  for (u32 i = 1; i < automaton_->nodeCount(); i++) {
    if (levelCosts(costs)[automaton_->node(i).level] < 0) return true;
  }
  return false;
}

// Successors may be scattered over the nodes, so the list is searched. Like the other state
// queries it needs a compiled grammar.
bool RegexResource::isSuccessorInRange(Context&, u32 state, u32 other) const {
  const auto arcs = automaton_->arcsOf(state);
  return std::ranges::find(arcs, other) != arcs.end();
}

i32 RegexResource::maxSuccessorCount(Context&, u8* consecutive) const {
  *consecutive = 0;
  // Callers size their buffers by this; expandState writes as many entries for the state with the
  // most arcs.
  return automaton_ ? i32(automaton_->maxOutDegree()) : 0;
}

// Gives each target on its own, as they need not be consecutive. The targets and costs arrays need
// room for all arcs of the state, while labels may be null. Label and cost belong to the node an
// arc leads to, not to the arc.
i32 RegexResource::expandState(Context&, ResourceExpansion* expansion) const {
  const auto arcs = automaton_->arcsOf(expansion->state);
  *expansion->consecutive = 0;
  std::ranges::copy(arcs, expansion->targets);
  for (size_t i = 0; i < arcs.size(); i++) {
    const CostTable* costs = expansion->costTable;
    // Without a table each arc costs 0.
    expansion->costs[i] = costs ? levelCosts(costs)[automaton_->node(arcs[i]).level] : 0;
  }
  if (expansion->labels) {
    for (size_t i = 0; i < arcs.size(); i++) expansion->labels[i] = automaton_->node(arcs[i]).label;
  }
  return i32(arcs.size());
}

// ---- stored form ----

template <class Form>
bool RegexResource::storedForm(Form& form) {
  if constexpr (Form::reading) {
    // Old streams carry label codes inside the automaton, so the alphabet can be built only after
    // the contents are read.
    if (form.version <= LastVersionWithoutAlphabet) {
      return readOldForm(form, [&](FormReader& contents) { return readOldContents(contents); }) &&
             buildResourceAlphabet(form.ctx, automaton_->labelCodes());
    }
    automaton_ = create<AutomatonTask572>(form.ctx);
    if (!automaton_) return false;
  } else if (!automaton_) {
    return form.ctx.fail(ErrorAttachRefused, this);
  }
  u16 version = AutomatonTask572::formatVersion;
  if (!storedBase(form)) return false;
  // Version 513 holds no format number for the automaton, which is read as 264. Later versions
  // store that number, and reading replaces the preset value with it.
  if (form.version == 513) {
    version = 264;
  } else if (!form.number(version)) {
    return false;
  }
  if (!form.body(*automaton_, version)) return false;
  // A label past the end of the alphabet would have no text, so such a stream is refused.
  if (Form::reading && automaton_->labelCount() > alphabet->labelCount(form.ctx)) {
    return form.ctx.fail(ErrorBadFormat, automaton_->labelCount());
  }
  return true;
}

bool RegexResource::readOldContents(FormReader& form) {
  // Only versions 260 to 265 hold the additional weight; for others it keeps its value.
  if (form.version >= 260 && form.version <= 265 && !form.number(automatonWeight_)) return false;
  automaton_ = create<AutomatonTask572>(form.ctx);
  // Up to 264 the stream's version is also the automaton's: 258 stays 258, while 300 is read as
  // 264.
  return automaton_ && form.body(*automaton_, std::min(form.version, 264u));
}

// ---- tables ----

constinit const RegexResource::Statics RegexResource::statics = {
    .isRegexCompiled = slot<&RegexResource::isRegexCompiled>,
    .compileRegex = slot<&RegexResource::compileRegex>,
    .regexDefineNamed = [](Context& ctx, Self* self, const u8* name, u32 nameLength, const u8* pattern,
                           u32 patternLength, const TextCodec* codec, f32 weight) -> i32 {
      return self->regexDefineNamed(ctx, {name, nameLength, codec}, {pattern, patternLength, codec}, weight);
    },
    .regexDefineMain = [](Context& ctx, Self* self, const u8* pattern, u32 patternLength, const TextCodec* codec,
                          f32 weight) -> i32 {
      return self->regexDefineMain(ctx, {pattern, patternLength, codec}, weight);
    },
    .regexDefineFromResource = [](Context& ctx, Self* self, const u8* name, u32 nameLength, const TextCodec* codec,
                                  LabeledResource* resource, f32 weight) -> i32 {
      return self->regexDefineFromResource(ctx, {name, nameLength, codec}, resource, weight);
    },
};

constinit const LabeledResource::Methods RegexResource::table = [] {
  auto methods = linguisticMethods<RegexResource>();
  methods.stateCount = slot<&RegexResource::stateCount>;
  methods.createCostTable = slot<&RegexResource::createCostTable>;
  // One function fills both entries: the resource is an automaton, and it has one class.
  methods.isAutomaton = methods.classCount = [](Context&, LabeledResource*) { return 1u; };
  methods.costTableFlag = slot<&RegexResource::costTableFlag>;
  methods.stateLabel = slot<&RegexResource::stateLabel>;
  methods.stateIsFinal = slot<&RegexResource::stateIsFinal>;
  methods.isSuccessorInRange = slot<&RegexResource::isSuccessorInRange>;
  methods.maxSuccessorCount = slot<&RegexResource::maxSuccessorCount>;
  methods.expandState = slot<&RegexResource::expandState>;
  return methods;
}();

// There is no way to reopen, since a compiled grammar cannot be changed.
static constexpr AttachableInterface attachable = {
    .isReady = slot<&RegexResource::isRegexCompiled>,
    .compile = slot<&RegexResource::compileRegex>,
    .reopen = nullptr,
};
constinit const InterfaceEntry RegexResource::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<RegexResource>},
    {AttachableInterface::interfaceId, &attachable},
    {GrammarBuilderApi::interfaceId, nullptr},
    {}};
// These can be set but not read back.
constinit const PropertyRecord RegexResource::properties[] = {
    property<nullptr, &RegexResource::setAutomatonWeight>(AutomatonWeightProperty),
    property<nullptr, &RegexResource::setSkipDeterminize>(SkipDeterminizeProperty),
    property<nullptr, &RegexResource::setSkipMinimize>(SkipMinimizeProperty),
    {}};

}  // namespace tavorine
