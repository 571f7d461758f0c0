// What a page costs from its strokes to levelled, smoothed and resampled lines. The time grows as the ink does.
#include <benchmark/benchmark.h>

#include "component.h"
#include "host/engine.h"
#include "ink/written_page.h"

namespace tavorine {
namespace {

/// Rows of 25 strokes with 40 points each.
void page(benchmark::State& state) {
  constexpr u32 StrokesInRow = 25;
  host::Engine engine;
  engine.loadComponent(TavorineHWR);
  Context& ctx = engine.context();
  const u32 strokes = u32(state.range(0));
  Page ink;
  for (u32 row = 0; row * StrokesInRow < strokes; row++) {
    const Page written = writtenRow(std::min(StrokesInRow, strokes), 0, 400 * f32(row), 10);
    ink.insert(ink.end(), written.begin(), written.end());
  }
  ink = turned(ink, 1);

  const Owned<InkProcessor> processor = makeProcessor(ctx, usualParams(), usualChain(ctx));
  for (auto _ : state) {
    processor->resetInkProcessor(ctx, 1);
    if (!addPage(ctx, *processor, ink) || !processor->runInkProcessor(ctx)) state.SkipWithError("the run failed");
  }
  state.SetItemsProcessed(state.iterations() * strokes);
  state.counters["lines"] = processor->record().lineMetrics.count();
}
BENCHMARK(page)->Arg(5)->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tavorine

BENCHMARK_MAIN();
