// What it costs to add one word to a page of 50, against reading the page anew: the median and the worst of nine words.
//
// A word is kept only while its cuts stay where they were, so this depends on the bundle's filters. Those that work on
// a line move just the ink of the line that has grown, and InkFilter589 holds on to its last angle until the new one
// is far off. Then, and with InkFilter588 in the outer chain always, cuts move all over the page, and it is read again.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include "component.h"
#include "labelled_ink.h"
#include "timing.h"

namespace tavorine {
namespace {

using Strokes = std::vector<Stroke>;
constexpr u32 LineCount = 10, AddedWords = 9, WordsOnALine = 5;

Strokes onLine(Strokes ink, u32 line, f32 indent = 0) {
  constexpr f32 LineDistance = 600;
  for (Stroke& stroke : ink) {
    for (auto& point : stroke) point = {point.x + indent, point.y + LineDistance * f32(line)};
  }
  return ink;
}

f32 indentAfter(const Strokes& ink) {
  constexpr f32 WordGap = 250;
  f32 right = 0;
  for (const Stroke& stroke : ink) {
    for (const auto& point : stroke) right = std::max(right, point.x);
  }
  return right + WordGap;
}

void addsAWordToAPage(benchmark::State& state) {
  host::Engine engine;
  require(engine.loadComponent(TavorineHWR));
  host::Object recognizer = engine.create(TypeId::FullRecognizer);
  host::Object bundle = engine.loadFile(TAVORINE_MODELS "/latin_words.res");
  host::Object lexicon = engine.loadFile(TAVORINE_MODELS "/english.res");
  require(recognizer && bundle && lexicon);
  require(engine.addResource(recognizer, bundle) && engine.addResource(recognizer, lexicon));
  const auto write = [&](const Strokes& ink) {
    for (const Stroke& stroke : ink) require(engine.input(recognizer).stroke<f32>(stroke));
  };
  const auto secondsToRead = [&] {
    const std::clock_t start = std::clock();
    require(engine.run(recognizer));
    benchmark::DoNotOptimize(engine.candidates(recognizer));
    return f64(std::clock() - start) / CLOCKS_PER_SEC;
  };

  const Strokes fiveWords = readInk(TAVORINE_SAMPLES "/sentence.txt");
  const Strokes hello = readInk(TAVORINE_SAMPLES "/hello.txt");
  std::vector<f64> shares;
  f64 first = 0;
  for (auto _ : state) {
    require(engine.clearInput(recognizer));
    for (u32 line = 0; line + 1 < LineCount; line++) write(onLine(fiveWords, line));
    secondsToRead();
    write(onLine(fiveWords, LineCount - 1));
    first = secondsToRead();  // has the nodes of the run before, but must search the page again
    shares.clear();
    for (u32 word = 0; word < AddedWords; word++) {
      write(onLine(hello, LineCount + word / WordsOnALine, f32(word % WordsOnALine) * indentAfter(hello)));
      shares.push_back(secondsToRead());
    }
    std::ranges::sort(shares);
    state.SetIterationTime(shares[AddedWords / 2]);

    // Against the page of 50, which is less than there is by now.
    require(engine.clearInput(recognizer));
    for (u32 line = 0; line < LineCount; line++) write(onLine(fiveWords, line));
    const f64 anew = secondsToRead();
    for (f64& share : shares) share /= anew;
    first /= anew;
  }
  state.counters["of_reading_anew_%"] = 100 * shares[AddedWords / 2];
  state.counters["worst_%"] = 100 * shares.back();
  state.counters["first_addition_%"] = 100 * first;
}
BENCHMARK(addsAWordToAPage)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tavorine

BENCHMARK_MAIN();
