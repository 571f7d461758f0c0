// Compiles a grammar, once: definitions are collected by the parser, then made into an automaton, reduced, and brought
// into the compact form.
#pragma once

#include <optional>

#include "linguistic/automata/compiled_grammar.h"
#include "linguistic/grammar/regex_parser.h"

namespace tavorine {

class AutomatonCompiler {
 public:
  bool init(Context& ctx) { return parser_.emplace().init(ctx); }

  /// Null after the grammar was compiled.
  RegexParser* parser() { return parser_ ? &*parser_ : nullptr; }
  /// An alphabet of all symbols of the grammar.
  Owned<HostAlphabet> makeAlphabet(Context&);
  /// Only when no grammar was defined can it be tried again. The callback cannot cancel.
  Owned<AutomatonTask572> compile(Context&, const HostAlphabet&, Progress, void* user);

  bool skipDeterminize = false, skipMinimize = false;

 private:
  std::optional<RegexParser> parser_;
};

}  // namespace tavorine
