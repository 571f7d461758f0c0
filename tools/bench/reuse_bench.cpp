// What it costs to add one word to a page of 50, against reading the page anew.
#include <benchmark/benchmark.h>

#include "component.h"
#include "labelled_ink.h"
#include "timing.h"

namespace tavorine {
namespace {

using Strokes = std::vector<Stroke>;
constexpr u32 LineCount = 10;

Strokes onLine(Strokes ink, u32 line) {
  constexpr f32 LineDistance = 600;
  for (Stroke& stroke : ink) {
    for (auto& point : stroke) point.y += LineDistance * f32(line);
  }
  return ink;
}

void addsAWordToAPage(benchmark::State& state) {
  host::Engine engine;
  host::Object recognizer;
  require(engine.loadComponent(TavorineHWR) && (recognizer = engine.create(TypeId::FullRecognizer)));
  for (const char* path : {TAVORINE_MODELS "/latin_words.res", TAVORINE_MODELS "/english.res"}) {
    host::Object resource = engine.loadFile(path);
    require(resource && engine.addResource(recognizer, resource));
  }
  const auto write = [&](const Strokes& ink) {
    for (const Stroke& stroke : ink) require(engine.input(recognizer).stroke<f32>(stroke));
  };
  const auto secondsToRead = [&] {
    const auto start = std::chrono::steady_clock::now();
    require(engine.run(recognizer));
    benchmark::DoNotOptimize(engine.candidates(recognizer));
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
  };

  const Strokes fiveWords = readInk(TAVORINE_SAMPLES "/sentence.txt");
  const Strokes word = onLine(readInk(TAVORINE_SAMPLES "/hello.txt"), LineCount);
  f64 first = 0, later = 0, anew = 0;
  for (auto _ : state) {
    require(engine.clearInput(recognizer));
    for (u32 line = 0; line + 1 < LineCount; line++) write(onLine(fiveWords, line));
    secondsToRead();
    write(onLine(fiveWords, LineCount - 1));
    first += secondsToRead();  // has the nodes of the run before, but must search the page again
    write(word);
    const f64 seconds = secondsToRead();
    state.SetIterationTime(seconds);
    later += seconds;
    require(engine.restart(recognizer));
    anew += secondsToRead();
  }
  state.counters["of_reading_anew_%"] = 100 * later / anew;
  state.counters["first_addition_%"] = 100 * first / anew;
}
BENCHMARK(addsAWordToAPage)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tavorine

BENCHMARK_MAIN();
