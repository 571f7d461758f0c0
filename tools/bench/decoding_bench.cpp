// What it costs to read a line under a lexicon, and how that grows with the lexicon and with the ink. Reads drawn
// letters with the shipped model; the lexicon has the line's words among made-up ones.
#include <benchmark/benchmark.h>

#include <array>
#include <random>
#include <set>
#include <stdexcept>

#include "component.h"
#include "families/recognition_pipeline.h"
#include "support/small_ink_model.h"
#include "word_list.h"

namespace tavorine {
namespace {

constexpr std::string_view Line = "visit us in locust villa soon";

void require(bool condition) {
  if (!condition) throw std::runtime_error("the recognizer does not work");
}

/// Consonants and vowels in turn, the common ones more often; the n-th word is n times as rare as the first.
std::vector<CountedWord> madeUpWords(size_t count) {
  constexpr std::string_view letters[] = {"ttttnnnsssrrrhhlllddccmmfpgwbvkxjqz", "eeeeeaaaoooiiiuy"};
  std::set<std::string> known = {"visit", "us", "in", "locust", "villa", "soon"};
  std::vector<CountedWord> words;
  for (const std::string& word : known) words.push_back({word, 100'000});
  std::minstd_rand random;
  while (words.size() < count) {
    std::string word(3 + random() % 8, ' ');
    size_t kind = random();
    for (char& letter : word) {
      kind += random() % 5 != 0;
      letter = letters[kind % 2][random() % letters[kind % 2].size()];
    }
    if (known.insert(word).second) words.push_back({word, 10'000'000 / words.size()});
  }
  return words;
}

/// The decoder alone: the classifier reads all ink in one step, and keeps its costs.
void decodes(benchmark::State& state, size_t wordCount, i64 lineCount) {
  host::Engine engine;
  require(engine.loadComponent(TavorineHWR));
  host::Object recognizer = engine.create(TypeId::SimpleRecognizer);
  host::Object resources[] = {engine.loadFile(TAVORINE_MODELS "/latin.res"), makeLanguage(engine, "en_US"),
                              compileWordList(engine, madeUpWords(wordCount))};
  for (host::Object& each : resources) require(engine.addResource(recognizer, each));
  require(engine.set(recognizer, SteppingSettingProperty, std::array{-1, -1, 10000, -1}));
  for (i64 line = 0; line < lineCount; line++) {
    for (const DrawnStroke& stroke : drawnText(Line, 0, f32(line) * 400)) {
      require(engine.input(recognizer).stroke<f32>(stroke));
    }
  }
  require(engine.run(recognizer));

  Context& ctx = engine.context();
  RecognitionPipeline& pipeline =
      *static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target)->pipeline;
  RecognitionDecoder& decoder = *pipeline.consumer;
  pipeline.settleLag = 20;  // as in a usual run
  const u64 allocations = engine.allocationCount();
  for (auto _ : state) {
    decoder.reset(ctx, 1);
    require(decoder.run(ctx));
  }
  state.counters["positions"] = decoder.positionCount(ctx);
  state.counters["allocations"] = f64(engine.allocationCount() - allocations) / f64(state.iterations());
}

void growsWithTheLexicon(benchmark::State& state) {
  decodes(state, size_t(state.range(0)), 1);
}
BENCHMARK(growsWithTheLexicon)->Arg(1'000)->Arg(10'000)->Arg(78'000)->Unit(benchmark::kMillisecond);

void growsWithTheLines(benchmark::State& state) {
  decodes(state, 78'000, state.range(0));
  state.SetComplexityN(state.range(0));
}
BENCHMARK(growsWithTheLines)->RangeMultiplier(4)->Range(1, 16)->Complexity()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tavorine

BENCHMARK_MAIN();
