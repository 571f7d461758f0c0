#include "linguistic/grammar/automaton_compiler.h"

#include "linguistic/grammar/automaton_construction.h"

namespace tavorine {

Owned<HostAlphabet> AutomatonCompiler::makeAlphabet(Context& ctx) {
  if (parser_) return newObjectWith<HostAlphabet>(ctx, HostAlphabet::compactId, &parser_->labels(), 0);
  ctx.fail(ErrorNotReady);
  return {};
}

Owned<AutomatonTask572> AutomatonCompiler::compile(Context& ctx, const HostAlphabet& alphabet, Progress callback,
                                                   void* user) {
  const i32 building = 2000, determinizing = skipDeterminize ? 0 : 5000, minimizing = skipMinimize ? 0 : 5000,
            compacting = 200;
  const i32 total = building + determinizing + minimizing + compacting;
  i32 done = 0;
  const auto advance = [&](i32 by) {
    done += by;
    if (callback) callback(done, total, user);
  };

  if (!parser_ || !parser_->mainDefinition()) {
    ctx.fail(ErrorNotReady);
    return {};
  }
  advance(0);
  MutableAutomaton automaton;
  bool isSound = buildAutomaton(ctx, alphabet, *parser_->mainDefinition(), automaton);
  parser_.reset();
  advance(building);
  isSound = isSound && (skipDeterminize || automaton.determinize(ctx));
  advance(determinizing);
  isSound = isSound && (skipMinimize || automaton.minimize(ctx));
  advance(minimizing);
  Owned<AutomatonTask572> compiled;
  if (isSound) compiled = create<AutomatonTask572>(ctx);
  if (compiled && !compiled->build(ctx, automaton, alphabet.labelCount(ctx))) compiled.reset();
  advance(compacting);
  return compiled;
}

}  // namespace tavorine
