// What lexicons, grammars and class sequences share: how much the resource counts, how exactly a word must match, and
// the alphabet that turns its labels into text.
//
// A member declares `formatVersion` and a `storedForm` that begins with `storedBase`, and makes its method table with
// `linguisticMethods`.
#pragma once

#include "core/object/stored_alphabet.h"
#include "families/labeled_resource.h"

namespace tavorine {

class LinguisticResource : public LabeledResource {
 public:
  static constexpr u32 typeId = TypeId::LinguisticResource;
  static constexpr u32 formatVersion = 769;
  static constexpr u32 FullScale = 0x10000;

  u32 minShare = 0, maxShare = FullScale;       ///< unit scales A and B: parts of `FullScale`
  u32 modeWord = u32(MatchMode::CasePatterns);  ///< bits 0 to 2 MatchMode, 3 and 4 CaseMode
  f32 weight = 1;                               ///< of every cost that the resource gives
  Owned<HostAlphabet> alphabet;

  template <class Form>
  bool storedForm(Form& form);

  /// For a stream without an alphabet: makes one that gives each code a label, in their order.
  bool buildResourceAlphabet(Context&, std::span<const u16> codes);

  bool getWeight(Context&, f32*);
  bool setWeight(Context&, const f32*);
  bool getMinShare(Context&, f32*);
  bool setMinShare(Context&, const f32*);
  bool getMaxShare(Context&, f32*);
  bool setMaxShare(Context&, const f32*);
  bool getExactMatch(Context&, u8*);
  bool setExactMatch(Context&, const u8*);
  bool getMatchMode(Context&, u32*);
  bool setMatchMode(Context&, const u32*);
  bool getCaseMode(Context&, u32*);
  bool setCaseMode(Context&, const u32*);

  struct Statics {
    using CodeAt = u16 (*)(Context&, LinguisticResource*, u32 index);
    i32 (*buildResourceAlphabet)(Context&, LinguisticResource*, u32 count, CodeAt);
  };
  static const Statics statics;
  static const Methods table;
  static const PropertyRecord properties[];

 protected:
  /// The fields above with their version in front.
  template <class Form>
  bool storedBase(Form& form);

  /// Reads a stream of a member from before the alphabet was stored. `readContents(FormReader&)` reads what is the
  /// member's own.
  template <class ReadContents>
  bool readOldForm(FormReader& form, ReadContents readContents);

  /// A cost table that is a member's own `Costs`. `fill` refuses an unknown kind of classifier.
  template <class Costs, class Fill>
  static CostTable* makeCostTable(Context&, ClassifierKind, Fill fill);

 private:
  static constexpr u32 FirstVersionWithAlphabet = 768;

  // Some old streams have the fields above at their end, each announced by a flag. What comes first in the stream
  // tells.
  static bool isFlaggedForm(FormReader&);
  bool readFlaggedFields(FormReader&);
  bool readPlainFields(FormReader&);

  template <class Form>
  bool storedSettings(Form& form);
  /// Shares above the whole become the whole; modes that do not exist are refused.
  bool acceptLoadedSettings(Context&);

  // The operations that all members answer alike.
  HostAlphabet* ownAlphabet(Context&) { return alphabet.get(); }
  bool visitLabels(Context&, VisitLabel, void* user);
  bool ownModes(Context&, u32* word) { return *word = modeWord, true; }
  void freeOwnCosts(Context& ctx, CostTable* costs) { ctx.environment->freeMemory(ctx, costs); }
  u32 ownMinShare(Context&) { return minShare; }
  u32 ownMaxShare(Context&) { return maxShare; }

  template <class T>
  friend constexpr LabeledResource::Methods linguisticMethods();
};

namespace kit {

/// An operation that a resource has no use for.
struct NoAnswer {
  template <class Result, class... Arguments>
  constexpr operator TableFunction<Result, Arguments...>() const {
    return [](Context&, Arguments...) -> Result { return Result(); };
  }
};

template <class... Slots>
constexpr void leaveUnanswered(Slots&... slots) {
  ((slots = NoAnswer{}), ...);
}

}  // namespace kit

/// The table of a member, for it to fill in what is particular to it. Until then those operations answer 0.
template <class T>
constexpr LabeledResource::Methods linguisticMethods() {
  LabeledResource::Methods methods{};
  methods.base = resourceMethods<T>();
  methods.base.load = &loadAfresh<T>;
  methods.resourceAlphabet = slot<&LinguisticResource::ownAlphabet>;
  methods.forEachLabel = slot<&LinguisticResource::visitLabels>;
  methods.matchMode = slot<&LinguisticResource::ownModes>;
  methods.freeCostTable = slot<&LinguisticResource::freeOwnCosts>;
  kit::leaveUnanswered(methods.stateCount, methods.createCostTable, methods.isAutomaton, methods.costTableFlag,
                       methods.hasWordAttributeA, methods.hasWordAttributeB, methods.hasClassTrigrams,
                       methods.stateLabel, methods.stateIsFinal, methods.isSuccessorInRange, methods.maxSuccessorCount,
                       methods.expandState, methods.classCount, methods.stateAttributeB, methods.attributeACost,
                       methods.wordCost, methods.wordCostAfterClass, methods.classPairCost,
                       methods.wordCostAfterClasses, methods.finalCost, methods.optionByte);
  methods.unitScaleA = slot<&LinguisticResource::ownMinShare>;
  methods.unitScaleB = slot<&LinguisticResource::ownMaxShare>;
  return methods;
}

template <class Costs, class Fill>
CostTable* LinguisticResource::makeCostTable(Context& ctx, ClassifierKind kind, Fill fill) {
  auto* costs = static_cast<Costs*>(ctx.environment->allocate(ctx, sizeof(Costs), 1));
  if (!costs) return nullptr;
  if (fill(*costs)) return static_cast<CostTable*>(static_cast<void*>(costs));
  ctx.environment->freeMemory(ctx, costs);
  return ctx.fail(ErrorInvalidArgument, u32(kind));
}

// ---- stored form ----

template <class Form>
bool LinguisticResource::storedSettings(Form& form) {
  constexpr u32 TwoShares = 0x01000001;  // no share is as large
  u32 share = maxShare == FullScale ? minShare : TwoShares;
  if (!form.number(share)) return false;
  if (share >> 24 != 0) {
    if (!form.number(minShare) || !form.number(maxShare)) return false;
  } else if (Form::reading) {
    minShare = share;
    maxShare = FullScale;
  }
  if (form.version > 768) {
    if (!form.number(modeWord)) return false;
  } else {
    if (!form.template numberAs<u8>(modeWord)) return false;
    modeWord ^= 1;
  }
  return form.number(weight) && (!Form::reading || acceptLoadedSettings(form.ctx));
}

template <class Form>
bool LinguisticResource::storedForm(Form& form) {
  u16 baseVersion = ResourceBase::formatVersion;
  return form.number(baseVersion) && ResourceBase::storedForm(form) && storedSettings(form) &&
         storedAlphabet(form, alphabet) && form.align(4);
}

template <class ReadContents>
bool LinguisticResource::readOldForm(FormReader& form, ReadContents readContents) {
  const bool isFlagged = isFlaggedForm(form);
  FormReader contents = form.part(form.version == 266 && !isFlagged ? 512 : form.version);
  return (isFlagged || readPlainFields(form)) && readContents(contents) && (!isFlagged || readFlaggedFields(form));
}

template <class Form>
bool LinguisticResource::storedBase(Form& form) {
  u16 version = formatVersion;
  if (!form.number(version)) return false;
  if (version < FirstVersionWithAlphabet) return form.ctx.fail(ErrorBadFormat, version);
  auto part = form.part(version);
  return LinguisticResource::storedForm(part);
}

}  // namespace tavorine
