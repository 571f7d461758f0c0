/*
 * Presents a model of label classes as an automaton, and loads and stores it. Reading fills the
 * class sizes, costs and label codes; readContents then derives the label of each state and the
 * first state of each class, on which the graph methods depend. A table from createCostTable
 * serves one kind of classifier and is handed to expandState and finalCost. It keeps the order of
 * costs_, so the same index fits both.
 */
#include "linguistic/class_sequence_resource.h"

#include <algorithm>
#include <numeric>

#include "tavorine/properties.h"

namespace tavorine {

namespace {

/// Streams up to here have no alphabet.
constexpr u32 LastVersionWithoutAlphabet = 513;

const Cost* costsOf(const CostTable* table) {
  return static_cast<const Cost*>(static_cast<const void*>(table));
}

}  // namespace

// ---- settings: other defaults than usual ----

bool AutomatonResource316::setExactMatch(Context& ctx, const u8* value) {
  // Null is replaced before the base class sees it, so a setting without a value comes out as
  // exact.
  constexpr u8 isExact = 1;
  return LinguisticResource::setExactMatch(ctx, value ? value : &isExact);
}

bool AutomatonResource316::setMatchMode(Context& ctx, const u32* value) {
  constexpr u32 exact = u32(MatchMode::Exact);
  return LinguisticResource::setMatchMode(ctx, value ? value : &exact);
}

// ---- as a graph ----

u32 AutomatonResource316::classOf(u32 state) const {
  // Classes of one label each, as in a model of letter pairs, need no search.
  const bool isInRange = state > 0 && state < firstStates_.count();
  if (isInRange && firstStates_[state - 1] <= state && state < firstStates_[state]) return state - 1;
  // With class sizes {2, 3}, firstStates_ is {1, 3, 6}. For state 4 the first greater entry is 6,
  // at index 2, which gives class 1. Empty classes are passed over. State 0 belongs to no class,
  // so callers deal with it first.
  return u32(std::upper_bound(firstStates_.begin(), firstStates_.end(), state) - firstStates_.begin()) - 1;
}

CostTable* AutomatonResource316::createCostTable(Context& ctx, ClassifierKind kind) {
  const u32 place = placeOfKind(kind);
  if (place >= ClassifierKindCount) return ctx.fail(ErrorInvalidArgument, u32(kind));
  const auto& values = costs_[place];
  void* costs = ctx.environment->allocate(ctx, sizeof(Cost), values.count());
  if (!costs) return nullptr;
  // Each value is divided by the weight. With a weight of zero or less there is no division, and
  // all entries become impossible.
  std::transform(values.begin(), values.end(), static_cast<Cost*>(costs),
                 [&](f32 value) { return weight > 0 ? toCost(f64(value) / f64(weight)) : CostImpossible; });
  return static_cast<CostTable*>(costs);
}

bool AutomatonResource316::stateIsFinal(Context&, u32 state) const {
  // The start is final, so an empty sequence is accepted. For other states the class decides, by
  // its end cost.
  return state == 0 || isPossible(endCost(classOf(state)));
}

bool AutomatonResource316::isSuccessorInRange(Context&, u32 state, u32 other) const {
  if (other == 0 || other > stateLabels_.count()) return false;
  // Tells only what the kinds of class allow; expandState may still leave the pair out because of
  // its cost.
  return state == 0 || (isChained(classOf(state)) && isChained(classOf(other)));
}

i32 AutomatonResource316::maxSuccessorCount(Context&, u8* consecutive) const {
  *consecutive = 0;
  // expandState gives each label state at most once, so this count bounds the room its arrays
  // need.
  return i32(stateLabels_.count());
}

i32 AutomatonResource316::expandState(Context&, ResourceExpansion* expansion) const {
  const u32 state = expansion->state, from = state == 0 ? 0 : classOf(state);
  const Cost* costs = costsOf(expansion->costTable);
  *expansion->consecutive = 0;
  if (state != 0 && !isChained(from)) return 0;
  i32 count = 0;
  // Any class can begin a sequence, but only chained classes can continue one, so later steps
  // begin at singleCount_.
  for (u32 to = state == 0 ? 0 : singleCount_; to < classSizes_.count(); to++) {
    const u64 place = state == 0 ? startCost(to) : stepCost(from, to);
    // Without a cost table, costs_[0] decides what is possible, and the targets are then reported
    // at cost 0.
    if (costs ? costs[place] >= CostImpossible : !isPossible(place)) continue;
    for (u32 target = firstStates_[to]; target < firstStates_[to + 1]; target++, count++) {
      expansion->targets[count] = target;
      expansion->costs[count] = costs ? costs[place] : 0;
      if (expansion->labels) expansion->labels[count] = stateLabels_[target - 1];
    }
  }
  return count;
}

Cost AutomatonResource316::finalCost(Context&, const CostTable* costs, u32 state) const {
  return costs && state != 0 ? costsOf(costs)[endCost(classOf(state))] : 0;
}

// ---- stored form ----

template <class Form>
bool AutomatonResource316::storedForm(Form& form) {
  if constexpr (Form::reading) {
    LabelIndexMap labels;
    const auto read = [&](FormReader& contents) { return readContents(contents, labels); };
    // These streams bring label codes only. The map numbers the codes while the states are read,
    // and the alphabet is built from them in the same order, so that the numbers in stateLabels_
    // fit it.
    if (form.version <= LastVersionWithoutAlphabet) {
      if (!readOldForm(form, read)) return false;
      Array<u16> codes;
      if (!codes.resize(form.ctx, labels.count())) return false;
      for (u16 i = 0; i < labels.count(); i++) codes[i] = labels.labelAt(i);
      return buildResourceAlphabet(form.ctx, codes);
    }
    if (!storedBase(form) || !read(form)) return false;
    // stateLabels_ holds numbers given by the map, so the stored alphabet must have at least as
    // many labels.
    return labels.count() <= alphabet->labelCount(form.ctx) || form.ctx.fail(ErrorBadFormat, labels.count());
  } else {
    return storedBase(form) && storedContents(form);
  }
}

bool AutomatonResource316::readContents(FormReader& form, LabelIndexMap& labels) {
  Context& ctx = form.ctx;
  if (!storedContents(form) || !stateLabels_.resize(ctx, labelCodes_.count()) ||
      !firstStates_.resize(ctx, classSizes_.count() + 1)) {
    return false;
  }
  for (u32 i = 0; i < labelCodes_.count(); i++) {
    stateLabels_[i] = labels.indexOfLabel(ctx, labelCodes_[i]);
    if (stateLabels_[i] == LabelNone) return false;
  }
  // State 0 is the start, so the first class begins at 1. The additional last entry lets
  // expandState find the end of the last class like that of the others.
  firstStates_[0] = 1;
  for (u32 i = 0; i < classSizes_.count(); i++) firstStates_[i + 1] = firstStates_[i] + classSizes_[i];
  return true;
}

template <class Form>
bool AutomatonResource316::storedContents(Form& form) {
  // Version 512 has narrow counts, like the versions up to 265. The same flag tells storedCosts
  // whether end costs are in the stream.
  const bool isWide = form.version > 265 && form.version != 512;
  const auto count = [&](u16& value) { return isWide ? form.number(value) : form.template numberAs<u8>(value); };
  if (!form.number(optionByte_) || !count(singleCount_) || !count(chainedCount_) ||
      !form.array(classSizes_, u32(singleCount_) + chainedCount_) || !form.array(chainedBytes_, chainedCount_) ||
      (form.version > 260 && !form.align(4))) {
    return false;
  }
  const u64 stateCount = std::accumulate(classSizes_.begin(), classSizes_.end(), u64(0));
  return storedCosts(form, isWide) && form.array(labelCodes_, stateCount);
}

template <class Form>
bool AutomatonResource316::storedCosts(Form& form, bool hasEndCosts) {
  // startCost, endCost and stepCost depend on the order of the parts below. With one single and
  // two chained classes: single start at 0, single end at 1, chained starts at 2 and 3, chained
  // ends at 4 and 5, and four steps from 6, which makes 10.
  const u64 steps = u64(chainedCount_) * chainedCount_;
  const u64 all = 2 * (u64(singleCount_) + chainedCount_) + steps;
  const bool oneForAll = form.version <= 257;
  for (u32 kind = 0; kind < (oneForAll ? 1 : 3); kind++) {
    if constexpr (Form::reading) {
      // Checked before memory is requested: 65535 chained classes would ask for 4294836225 steps.
      if (!form.canHold(steps, sizeof(f32))) return form.ctx.fail(ErrorBadFormat, chainedCount_);
      if (!costs_[kind].resize(form.ctx, all)) return false;
    }
    f32* next = costs_[kind].data();
    const auto part = [&](u64 count, bool isStored) {
      // A part that is not stored still takes up its place, so that the offsets of the later parts
      // hold.
      const std::span values(next, size_t(count));
      next += count;
      return !isStored || form.values(values);
    };
    if (!part(singleCount_, true) || !part(singleCount_, hasEndCosts) || !part(chainedCount_, true) ||
        !part(chainedCount_, hasEndCosts) || !part(steps, true)) {
      return false;
    }
  }
  // Up to version 257 the stream has one set of costs, which is copied for the other two kinds.
  return !oneForAll || (costs_[1].assign(form.ctx, costs_[0].all()) && costs_[2].assign(form.ctx, costs_[0].all()));
}

u32 AutomatonResource316::resourceMemorySize(Context&) const {
  u32 size = u32(sizeof *this) + classSizes_.memorySize() + chainedBytes_.memorySize() + labelCodes_.memorySize() +
             stateLabels_.memorySize() + firstStates_.memorySize();
  for (const auto& costs : costs_) size += costs.memorySize();
  return size;
}

// ---- tables ----

constinit const LabeledResource::Methods AutomatonResource316::table = [] {
  using T = AutomatonResource316;
  auto methods = linguisticMethods<T>();
  methods.stateCount = slot<&T::stateCount>;
  methods.createCostTable = slot<&T::createCostTable>;
  methods.isAutomaton = methods.classCount = [](Context&, LabeledResource*) { return 1u; };
  methods.stateLabel = slot<&T::stateLabel>;
  methods.stateIsFinal = slot<&T::stateIsFinal>;
  methods.isSuccessorInRange = slot<&T::isSuccessorInRange>;
  methods.maxSuccessorCount = slot<&T::maxSuccessorCount>;
  methods.expandState = slot<&T::expandState>;
  methods.finalCost = slot<&T::finalCost>;
  return methods;
}();
constinit const InterfaceEntry AutomatonResource316::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<AutomatonResource316>}, {}};
constinit const PropertyRecord AutomatonResource316::properties[] = {
    property<&AutomatonResource316::getExactMatch, &AutomatonResource316::setExactMatch>(ExactMatchProperty),
    property<&AutomatonResource316::getMatchMode, &AutomatonResource316::setMatchMode>(MatchModeProperty),
    {}};

}  // namespace tavorine
