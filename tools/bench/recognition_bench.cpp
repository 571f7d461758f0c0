// What it costs to read a character and a line of text, how that time is shared, and how time and memory grow with the
// ink. Reads drawn letters with the shipped model.
#include <benchmark/benchmark.h>

#include <array>

#include "classifiers/alphabetic_ink/network_inputs.h"
#include "component.h"
#include "families/recognition_pipeline.h"
#include "support/small_ink_model.h"
#include "timing.h"

namespace tavorine {
namespace {

// Keeps an engine, a recognizer and the ink, and can read that ink as often as needed. The
// constructor reads it once, so share() finds the results of a finished run.
class Reader {
 public:
  /// `keepsAll`: in one large step, so that what the decoder needs is there to the end.
  explicit Reader(DrawnInk ink, bool keepsAll = false) : ink_(std::move(ink)) {
    // The order matters, as && goes from left to right: the component is loaded first, the
    // recognizer gets the model last, and the first step that fails throws.
    require(engine_.loadComponent(TavorineHWR) && (model_ = engine_.loadFile(TAVORINE_MODELS "/latin.res")) &&
            (recognizer_ = engine_.create(TypeId::SimpleRecognizer)) && engine_.addResource(recognizer_, model_));
    if (keepsAll) require(engine_.set(recognizer_, SteppingSettingProperty, std::array{-1, -1, 10000, -1}));
    read();
  }

  /// As a user does.
  void read() {
    // Without this each read would add the same ink to that of the last.
    require(engine_.clearInput(recognizer_));
    for (const DrawnStroke& stroke : ink_) require(engine_.input(recognizer_).stroke<f32>(stroke));
    require(engine_.run(recognizer_));
    benchmark::DoNotOptimize(engine_.candidates(recognizer_));
  }

  /// Does the parts of the work once more, each for itself, and gives their shares in %.
  void share(benchmark::State& state) {
    Context& ctx = engine_.context();
    auto& reader = *static_cast<CharacterRecognizer*>(recognizer_.as<HostRecognizerRoot>()->target);
    RecognitionDecoder& decoder = *reader.pipeline->consumer;
    const f64 whole = secondsFor([&] { read(); });
    // Runs the decoder again on what the last read left behind, which is why share() needs a
    // reader made with `keepsAll`.
    const f64 decoding = secondsFor([&] {
      decoder.reset(ctx, 1);
      require(decoder.run(ctx));
    });

    WideSequenceList strokes;
    NetworkInputs inputs;
    require(copyInk(ctx, ink_, strokes) &&
            inputs.init(ctx, *model_.as<ClassifierResource514>(), reader.getRecognizerFlags(ctx)));
    // Visits each segment for which the recognizer has a label, so that the parts are repeated
    // only where the run had a result.
    const auto forEachSegment = [&](const auto& visit) {
      for (i32 position = 0; position < reader.getPositionCount(ctx); position++) {
        for (i32 span = 0; span < reader.getSpanCount(ctx, position); span++) {
          if (reader.getRankedLabel(ctx, position, span, 0) != LabelNone) require(visit(position, span));
        }
      }
    };
    const f64 features = secondsFor([&] {
      forEachSegment([&](i32 position, i32 span) {
        StrokeExtent extent;
        // A span counts the strokes before the last one: position 5 with span 2 means strokes 3, 4
        // and 5, passed on as the range from 3 up to but not including 6.
        for (i32 stroke = position - span; stroke <= position; stroke++) {
          extent += StrokeExtent(strokes.sequence(u32(stroke)));
        }
        return inputs.readSegment(ctx, strokes, u32(position - span), u32(position + 1), extent);
      });
    });
    // Classifying computes the features too, so their time is taken off below: with 10 ms for the
    // whole, 2 for the features and 7 for both, the networks have 50 %.
    const f64 featuresAndNetworks = secondsFor([&] {
      forEachSegment([&](i32 position, i32 span) { return reader.classifyStrokeRange(ctx, position, span, nullptr); });
    });
    state.counters["features_%"] = 100 * features / whole;
    state.counters["networks_%"] = 100 * (featuresAndNetworks - features) / whole;
    state.counters["decoding_%"] = 100 * decoding / whole;
  }

  size_t bytes() const { return engine_.liveBytes(); }

 private:
  DrawnInk ink_;
  // Declared before the objects that it makes, so that they are destroyed first.
  host::Engine engine_;
  host::Object model_, recognizer_;
};

void reads(benchmark::State& state, const char* text) {
  Reader reader(drawnText(text), true);
  for (auto _ : state) reader.read();
  // Comes after the loop, so its repeated work does not count in the time of a read.
  reader.share(state);
}
BENCHMARK_CAPTURE(reads, character, "s")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(reads, line, "visit us in locust villa soon")->Unit(benchmark::kMicrosecond);

void growsWithTheStrokes(benchmark::State& state) {
  const size_t count = size_t(state.range(0));
  DrawnInk ink;
  // Adds whole lines, 400 apart, until there are enough strokes; the resize below then cuts the
  // last line to the exact count.
  for (u32 line = 0; ink.size() < count; line++) {
    for (DrawnStroke& stroke : drawnText("visit us in locust villa soon", 0, f32(line) * 400)) {
      ink.push_back(std::move(stroke));
    }
  }
  ink.resize(count);
  Reader reader(std::move(ink));
  for (auto _ : state) reader.read();
  state.SetComplexityN(i64(count));
  // Divides all live memory of the engine, so whatever does not depend on the ink weighs most at
  // one stroke and fades as the count grows.
  state.counters["bytes_a_stroke"] = f64(reader.bytes()) / f64(count);
}
BENCHMARK(growsWithTheStrokes)->RangeMultiplier(10)->Range(1, 1000)->Complexity()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tavorine

BENCHMARK_MAIN();
