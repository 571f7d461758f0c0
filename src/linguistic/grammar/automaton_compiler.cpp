/*
 * Turns the parsed grammar into a compact automaton in stages: build, determinize, minimize,
 * compact. Both methods need the parser, and compiling gives it up, so the alphabet has to be made
 * first.
 */
#include "linguistic/grammar/automaton_compiler.h"

namespace tavorine {

Owned<HostAlphabet> AutomatonCompiler::makeCompilerAlphabet(Context& ctx) {
  if (parser_) return newObjectWith<HostAlphabet>(ctx, HostAlphabet::compactId, &parser_->labels(), 0);
  ctx.fail(ErrorNotReady);
  return {};
}

Owned<AutomatonTask572> AutomatonCompiler::compileAutomaton(Context& ctx, const HostAlphabet* alphabet,
                                                            Progress callback, void* user) {
  // Shares of the progress: 12200 in total, or 2200 when both reductions are skipped.
  const i32 building = 2000, determinizing = skipDeterminize ? 0 : 5000, minimizing = skipMinimize ? 0 : 5000,
            compacting = 200;
  const i32 total = building + determinizing + minimizing + compacting;
  i32 done = 0;
  const auto advance = [&](i32 by) {
    done += by;
    if (callback) callback(done, total, user);
  };

  if (!parser_ || !parser_->mainDefinitionNode(ctx)) {
    ctx.fail(ErrorNotReady);
    return {};
  }
  advance(0);
  const Owned<MutableAutomaton> automaton = parser_->mainDefinitionNode(ctx)->buildAutomaton(ctx, *alphabet);
  // Released even when building failed, so another call ends with ErrorNotReady.
  parser_.reset();
  advance(building);
  // After a failure the remaining stages are passed over, but their shares are still reported: the
  // callback reaches the total either way, and only the result tells success.
  bool isSound = automaton && (skipDeterminize || automaton->determinize(ctx));
  advance(determinizing);
  isSound = isSound && (skipMinimize || automaton->minimize(ctx));
  advance(minimizing);
  Owned<AutomatonTask572> compiled;
  if (isSound) compiled = automaton->compactAutomaton(ctx, alphabet);
  advance(compacting);
  return compiled;
}

constinit const AutomatonCompiler::Statics AutomatonCompiler::statics = {
    .makeCompilerAlphabet = slot<&AutomatonCompiler::makeCompilerAlphabet>,
    .compileAutomaton = slot<&AutomatonCompiler::compileAutomaton>,
};

}  // namespace tavorine
