// What it costs to read joined writing with the shipped bundle and lexicon, how that time is shared, what the lowest
// speed level saves, and how time and memory grow up to a page.
#include <benchmark/benchmark.h>

#include "component.h"
#include "engines/networks/matrix_kernels.h"
#include "families/candidate_model.h"
#include "families/character_recognizer.h"
#include "families/front_operations.h"
#include "labelled_ink.h"
#include "timing.h"

namespace tavorine {

// The networks' sums are timed where they happen, with whatever the rest has left in the caches, and in all networks of
// a bundle. For that the linker leads `selectMatrixKernels` here (--wrap in CMakeLists.txt).
const MatrixKernels& realKernels() asm("__real__ZN8tavorine19selectMatrixKernelsEv");
const MatrixKernels& timedKernels() asm("__wrap__ZN8tavorine19selectMatrixKernelsEv");

namespace {

using Clock = std::chrono::steady_clock;
Clock::duration* timeOfSums = nullptr;  ///< null: nobody asks

template <auto Format, class... Arguments>
void timedSumRows(Arguments... arguments) {
  static const auto sumRows = (realKernels().*Format).sumRows;
  if (!timeOfSums) return sumRows(arguments...);
  const auto start = Clock::now();
  sumRows(arguments...);
  *timeOfSums += Clock::now() - start;
}

using Strokes = std::vector<Stroke>;

/// "No one will see them.", so many times below itself.
Strokes page(u32 lineCount) {
  constexpr f32 LineDistance = 600;
  Strokes line = readInk(TAVORINE_SAMPLES "/sentence.txt"), all;
  for (u32 i = 0; i < lineCount; i++) {
    all.insert(all.end(), line.begin(), line.end());
    for (Stroke& stroke : line) {
      for (auto& point : stroke) point.y += LineDistance;
    }
  }
  return all;
}

class Reader {
 public:
  explicit Reader(Strokes ink) : ink_(std::move(ink)) {
    require(engine_.loadComponent(TavorineHWR) && (recognizer_ = engine_.create(TypeId::SimpleRecognizer)));
    for (const char* path : {TAVORINE_MODELS "/latin_words.res", TAVORINE_MODELS "/english.res"}) {
      host::Object resource = engine_.loadFile(path);
      require(resource && engine_.addResource(recognizer_, resource));
    }
    bytesAtRest_ = engine_.liveBytes();
  }

  void setSpeedLevel(u8 level) { require(engine_.set(recognizer_, SpeedQualityProperty, level)); }

  void read() {
    require(engine_.clearInput(recognizer_));
    for (const Stroke& stroke : ink_) require(engine_.input(recognizer_).stroke<f32>(stroke));
    require(engine_.run(recognizer_));
    benchmark::DoNotOptimize(engine_.candidates(recognizer_));
  }

  /// In %. The rest is mostly the search.
  void share(benchmark::State& state) {
    Clock::duration whole = Clock::duration::max(), sums{};
    for (u32 round = 0; round < 30; round++) {  // the fastest was disturbed least
      Clock::duration ofRound{};
      timeOfSums = &ofRound;
      const auto start = Clock::now();
      read();
      if (const auto time = Clock::now() - start; time < whole) std::tie(whole, sums) = std::pair(time, ofRound);
      timeOfSums = nullptr;
    }
    const f64 seconds = std::chrono::duration<f64>(whole).count();
    state.counters["sums_%"] = 100 * std::chrono::duration<f64>(sums).count() / seconds;
    shareOfFeatures(state, seconds);
  }

  /// Works out the features of each node of the lattice once more. Those of a filter's own reading are not among them.
  void shareOfFeatures(benchmark::State& state, f64 whole) {
    Context& ctx = engine_.context();
    auto* front = static_cast<CharacterRecognizer*>(recognizer_.as<HostRecognizerRoot>()->target);
    const auto& parts = statics<FrontOperations>(ctx);
    HypothesisLattice& lattice = *parts.lattice(ctx, front);
    CandidateModel& model = *parts.candidateModel(ctx, front);
    const f64 features = secondsFor([&] {
      std::vector<bool> seen(lattice.nodeCount(ctx));
      for (i32 position = 0; position < i32(lattice.positionCount(ctx)); position++) {
        for (u32 hypothesis = 0; hypothesis < lattice.hypothesisCount(ctx, position); hypothesis++) {
          auto isDone = seen[lattice.nodeOf(ctx, position, hypothesis)];
          f32 weight;
          if (!isDone) require(model.stateWeight(ctx, position, hypothesis, &weight));
          isDone = true;
        }
      }
    });
    state.counters["nodes"] = lattice.nodeCount(ctx);
    state.counters["features_%"] = 100 * features / whole;
  }

  size_t workingBytes() const { return engine_.liveBytes() - bytesAtRest_; }

 private:
  Strokes ink_;
  host::Engine engine_;
  host::Object recognizer_;
  size_t bytesAtRest_;
};

void reads(benchmark::State& state, Strokes ink) {
  Reader reader(std::move(ink));
  for (auto _ : state) reader.read();
  reader.share(state);
}
BENCHMARK_CAPTURE(reads, word, readInk(TAVORINE_SAMPLES "/hello.txt"))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(reads, line, page(1))->Unit(benchmark::kMillisecond);

void readsALineAtTheLowestLevel(benchmark::State& state) {
  Reader reader(page(1));
  reader.setSpeedLevel(0);
  for (auto _ : state) reader.read();
}
BENCHMARK(readsALineAtTheLowestLevel)->Unit(benchmark::kMillisecond);

void growsWithTheLines(benchmark::State& state) {
  Reader reader(page(u32(state.range(0))));
  for (auto _ : state) reader.read();
  state.SetComplexityN(state.range(0));
  state.counters["bytes_a_line"] = f64(reader.workingBytes()) / f64(state.range(0));
}
BENCHMARK(growsWithTheLines)->Arg(1)->Arg(5)->Arg(20)->Complexity()->Unit(benchmark::kMillisecond);

}  // namespace

const MatrixKernels& timedKernels() {
  static const MatrixKernels kernels = {{realKernels().words.sumRow, timedSumRows<&MatrixKernels::words>},
                                        {realKernels().bytes.sumRow, timedSumRows<&MatrixKernels::bytes>},
                                        realKernels().tanh};
  return kernels;
}

}  // namespace tavorine

BENCHMARK_MAIN();
