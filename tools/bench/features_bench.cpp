// What one character costs on its way from ink to the input of the networks.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "engines/features/feature_classifier.h"
#include "engines/features/ink_feature_extractor.h"
#include "host/engine.h"

namespace tavorine {
namespace {

/// One stroke of 60 points with a loop, like an "l" in joined writing, and a dot.
PointSequenceList character(Context& ctx) {
  PointSequenceList ink;
  openPointSequence(ctx, ink);
  // The angle runs from 0 to 59 * 0.13 = 7.67, more than a full turn of 6.28, while x drifts by 2
  // a point: the stroke is back at its starting height near point 48, about 95 further right.
  for (int i = 0; i < 60; i++) {
    const f64 angle = i * 0.13;
    appendSequencePoint(ctx, ink, i16(2 * i + 40 * std::sin(angle)), i16(100 - 100 * std::cos(angle)));
  }
  // Starts a second sequence, so that the dot is not joined to the stroke.
  openPointSequence(ctx, ink);
  appendSequencePoint(ctx, ink, 90, 10);
  return ink;
}

// Sets the extractor up once, outside the timed loop, and then reads the same ink in each round.
void extractor(benchmark::State& state, u16 layoutFlags) {
  host::Engine engine;
  Context& ctx = engine.context();
  const PointSequenceList ink = character(ctx);
  InkFeatureExtractor extractor;
  extractor.initFeatureExtractor(ctx, 0, layoutFlags, 63, 0, 30, 16, 8, 10);
  // Sized from the same flags, 30 and 16 that the extractor was set up with, so they must change
  // together.
  std::vector<i16> out(size_t(featureCountForFlags(layoutFlags, 30, 16)));
  for (auto _ : state) {
    extractor.extractFeatures(ctx, out.data(), &ink, 0, 2, 0, 0, nullptr, nullptr);
    // Makes the compiler take `out` as read, so that it cannot drop the writes.
    benchmark::ClobberMemory();
  }
}
BENCHMARK_CAPTURE(extractor, points, 0x0011);
BENCHMARK_CAPTURE(extractor, raster, 0x2010);
BENCHMARK_CAPTURE(extractor, rasterWithDiagonals, 0x1010);

// A round goes from loading the ink to the reset, so the time includes both.
void classifier(benchmark::State& state, u16 featureMask) {
  host::Engine engine;
  Context& ctx = engine.context();
  const PointSequenceList ink = character(ctx);
  LightPart<FeatureClassifier> classifier;
  classifier.init(ctx);
  const i16 side = 4;
  classifier->initFeatureClassifier(
      ctx, {featureMask, 0x1E1FFF, 0x1FF, 0xE1FFF, 0xE1FFF, 0xFF, 60, 16, 16, 1, &side, &side, 1, &side, &side, 1, 1});
  std::vector<i16> out(274);
  for (auto _ : state) {
    classifier->loadFeatureClassifierInput(ctx, &ink, 0, 2, 0, 0);
    // The three vectors go to the start of the same buffer, one over the other; only their cost is
    // of interest here.
    classifier->extractFeatureVectorA(nullptr, nullptr, out.data());
    classifier->extractFeatureVectorB(nullptr, nullptr, out.data());
    classifier->extractFeatureVectorC(nullptr, nullptr, out.data());
    classifier->resetFeatureClassifier();
    benchmark::ClobberMemory();
  }
}
BENCHMARK_CAPTURE(classifier, runs, 0x0011);
BENCHMARK_CAPTURE(classifier, shapes, 0x1010);
BENCHMARK_CAPTURE(classifier, shapesByQuantiles, 0x2010);
BENCHMARK_CAPTURE(classifier, allGroups, 0x5011);

}  // namespace
}  // namespace tavorine

BENCHMARK_MAIN();
