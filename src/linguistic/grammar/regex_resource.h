// A grammar: regular expressions and other resources, collected under names and compiled into a graph of symbols. Once
// compiled or loaded it can be used and stored, but no longer changed.
#pragma once

#include "linguistic/grammar/automaton_compiler.h"
#include "linguistic/linguistic_resource.h"

namespace tavorine {

class RegexResource final : public LinguisticResource {
 public:
  static constexpr u32 typeId = TypeId::Grammar;
  static constexpr u32 formatVersion = 514;
  using Self = RegexResource;

  // ---- filling ----

  bool isRegexCompiled(Context&) const { return bool(automaton_); }
  bool compileRegex(Context&, Progress, void* user);
  bool regexDefineNamed(Context&, const TextRef& name, const TextRef& pattern, f32 weight);
  bool regexDefineMain(Context&, const TextRef& pattern, f32 weight);
  bool regexDefineFromResource(Context&, const TextRef& name, LabeledResource*, f32 weight);

  bool setAutomatonWeight(Context&, const f32*);
  bool setSkipDeterminize(Context&, const u8*);
  bool setSkipMinimize(Context&, const u8*);

  // ---- as a graph: states are the automaton's nodes ----

  u32 stateCount(Context&, u32) const { return automaton_ ? automaton_->nodeCount() : 0; }
  CostTable* createCostTable(Context&, ClassifierKind);
  bool costTableFlag(Context&, const CostTable*) const;
  Label stateLabel(Context&, u32 state) const { return automaton_->node(state).label; }
  u32 stateIsFinal(Context&, u32 state) const { return automaton_->node(state).isFinal; }
  bool isSuccessorInRange(Context&, u32 state, u32 other) const;
  i32 maxSuccessorCount(Context&, u8* consecutive) const;
  i32 expandState(Context&, ResourceExpansion*) const;

  template <class Form>
  bool storedForm(Form& form);
  u32 resourceMemorySize(Context&) { return u32(sizeof *this) + (automaton_ ? automaton_->memorySize() : 0); }

  /// Texts come as their bytes and length, with one codec for all.
  struct Statics {
    i32 (*isRegexCompiled)(Context&, Self*);
    i32 (*compileRegex)(Context&, Self*, Progress, void* user);
    i32 (*regexDefineNamed)(Context&, Self*, const u8* name, u32 nameLength, const u8* pattern, u32 patternLength,
                            const TextCodec*, f32 weight);
    i32 (*regexDefineMain)(Context&, Self*, const u8* pattern, u32 patternLength, const TextCodec*, f32 weight);
    i32 (*regexDefineFromResource)(Context&, Self*, const u8* name, u32 nameLength, const TextCodec*, LabeledResource*,
                                   f32 weight);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  /// The parser for a new definition; null once the grammar was compiled, or the attempt was made.
  RegexParser* openParser(Context&);
  bool readOldContents(FormReader&);

  Owned<AutomatonCompiler> compiler_;
  Owned<AutomatonTask572> automaton_;
  f32 automatonWeight_ = 1;  ///< multiplies the resource's weight, not stored
};

}  // namespace tavorine
