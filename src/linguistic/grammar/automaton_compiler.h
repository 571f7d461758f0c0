// AutomatonCompiler: compiles a grammar, once: definitions are collected by the parser, then made into an automaton,
// reduced, and brought into the compact form.
#pragma once

#include "linguistic/automata/compiled_grammar.h"
#include "linguistic/grammar/regex_parser.h"

namespace tavorine {

class AutomatonCompiler final : public Object {
 public:
  static constexpr u32 typeId = TypeId::AutomatonCompiler;

  bool init(Context& ctx) { return bool(parser_ = create<RegexParser>(ctx)); }

  /// Null after the grammar was compiled.
  RegexParser* parser() { return parser_.get(); }
  /// An alphabet of all symbols of the grammar.
  Owned<HostAlphabet> makeCompilerAlphabet(Context&);
  /// Only when no grammar was defined can it be tried again. The callback cannot cancel.
  Owned<AutomatonTask572> compileAutomaton(Context&, const HostAlphabet*, Progress, void* user);

  bool skipDeterminize = false, skipMinimize = false;

  struct Statics {
    HostAlphabet* (*makeCompilerAlphabet)(Context&, AutomatonCompiler*);
    AutomatonTask572* (*compileAutomaton)(Context&, AutomatonCompiler*, const HostAlphabet*, Progress, void* user);
  };
  static const Statics statics;

 private:
  Owned<RegexParser> parser_;
};

}  // namespace tavorine
