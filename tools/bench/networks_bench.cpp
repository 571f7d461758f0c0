// How close the networks come to the bare sums of products that they consist of, written by hand and compiled as well
// as the compiler can.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <vector>

#include "engines/networks/packed_weight_blob.h"
#include "engines/networks/weight_matrix_set.h"
#include "host/engine.h"

#ifdef __x86_64__
// Compiles the function twice, once for any x86-64 processor and once for AVX2; the version that
// suits the processor is chosen when the program is loaded.
#define BEST_VECTOR_CODE [[gnu::target_clones("default", "avx2")]]
#else
#define BEST_VECTOR_CODE
#endif

namespace tavorine {
namespace {

// The two shapes differ only in their outputs. The second layer has 128 * 112 = 14,336 weights
// here and 128 * 4096 = 524,288 for the ideographs, against 256 * 128 = 32,768 in the first layer
// of both.
constexpr NetworkShape letters = {.inputCount = 256, .hiddenCount = 128, .outputCount = 112};
constexpr NetworkShape ideographs = {.inputCount = 256, .hiddenCount = 128, .outputCount = 4096};

// One sum for each row of `weights`, which lie one after another without gaps. The products are
// formed in 32 bits, as i16 is promoted before it is multiplied.
BEST_VECTOR_CODE void sumRows(const i16* input, const i16* weights, u32 columns, u32 rows, i32* sums) {
  for (u32 row = 0; row < rows; row++, weights += columns) {
    i32 sum = 0;
    for (u32 i = 0; i < columns; i++) sum += input[i] * weights[i];
    sums[row] = sum;
  }
}

using Lanes = f32 __attribute__((vector_size(32)));

/// Eight sums side by side, which are added up at the end.
BEST_VECTOR_CODE void sumFloatRows(const f32* input, const f32* weights, u32 columns, u32 rows, f32* sums) {
  for (u32 row = 0; row < rows; row++, weights += columns) {
    Lanes lanes{}, a, b;
    // Reads eight values at a time with no rest loop, so `columns` must be a multiple of 8, as 256
    // and 128 are.
    for (u32 i = 0; i < columns; i += 8) {
      // Copied rather than read through a Lanes pointer, because the vectors' memory need not be
      // aligned to 32 bytes.
      std::memcpy(&a, input + i, sizeof a);
      std::memcpy(&b, weights + i, sizeof b);
      lanes += a * b;
    }
    sums[row] = 0;
    for (u32 i = 0; i < 8; i++) sums[row] += lanes[i];
  }
}

// Times the two layers of a network as plain sums. The second reads the constant `hidden`, not the
// sums of the first, so nothing but the products and sums is measured.
template <class Value, class Sum>
void byHand(benchmark::State& state, const NetworkShape& shape,
            void (*sum)(const Value*, const Value*, u32 columns, u32 rows, Sum*)) {
  const std::vector<Value> input(shape.inputCount, 1), hidden(shape.hiddenCount, 1);
  const std::vector<Value> first(shape.inputCount * shape.hiddenCount, 1);
  const std::vector<Value> second(shape.hiddenCount * shape.outputCount, 1);
  // Both layers write to this one buffer, so it takes the size of the larger.
  std::vector<Sum> sums(std::max(shape.hiddenCount, shape.outputCount));
  for (auto _ : state) {
    sum(input.data(), first.data(), shape.inputCount, shape.hiddenCount - 1, sums.data());
    // The second call overwrites these sums, so without this the compiler could leave out the
    // first as useless.
    benchmark::ClobberMemory();
    sum(hidden.data(), second.data(), shape.hiddenCount, shape.outputCount - 1, sums.data());
    benchmark::ClobberMemory();
  }
}

enum Kind { SixteenBits, ScaledBytes, Floats };

// Builds a network of the given shape and kind from a weight blob, then times one evaluation a
// round. `evaluate` picks the plain sums or the softmax.
void network(benchmark::State& state, const NetworkShape& shape, Kind kind, bool (NeuralNetwork::*evaluate)(Context&)) {
  host::Engine engine;
  const auto family = [](u32 id) {
    return ExtendedTypeDescriptor{4, 2, {KindAbstract, id, 3, -1, nullptr, nullptr, nullptr}, UsualFlags, 0};
  };
  const ExtendedTypeDescriptor types[] = {family(NeuralNetwork::typeId), family(WeightBlob::typeId),
                                          describe<FixedPointMlp>(KindConcrete, NeuralNetwork::typeId),
                                          describe<FloatMlp>(KindConcrete, NeuralNetwork::typeId),
                                          describe<WeightMatrixSet>(KindConcrete, WeightBlob::typeId)};
  if (!engine.registerTypes(types)) return state.SkipWithError("no types");
  Context& ctx = engine.context();
  // The scaled bytes set two bits, 16 | 2 = 18. Floats have 0, like the 16 bits, and differ only
  // in the call that creates the network.
  const u8 formats = kind == ScaledBytes ? 1 << 4 | 1 << 1 : 0;
  const WeightMatrixSet::Parameters parameters = {0, formats,          10, shape.inputCount, shape.hiddenCount, 0,
                                                  0, shape.outputCount};
  // Declared before the network, and so destroyed after it.
  Owned<WeightMatrixSet> blob = create<WeightMatrixSet>(ctx, parameters);
  Owned<NeuralNetwork> network = kind == Floats ? blob->createFloatNetwork(ctx) : blob->createNetwork(ctx);
  for (auto _ : state) {
    benchmark::DoNotOptimize(((*network).*evaluate)(ctx));
    benchmark::ClobberMemory();
  }
}

}  // namespace
}  // namespace tavorine

int main(int argc, char** argv) {
  using namespace tavorine;
  const auto linear = &NeuralNetwork::evaluateLinear, softmax = &NeuralNetwork::evaluateSoftmax;
  for (const auto& [name, shape] : {std::pair("letters/", letters), std::pair("ideographs/", ideographs)}) {
    // Copies the name and shape out of the loop's pair. The inner lambda copies them again, since
    // the benchmarks run only after the loop has ended.
    const auto add = [name = name, shape = shape](const char* what, auto function, auto... arguments) {
      benchmark::RegisterBenchmark((std::string(name) + what).c_str(),
                                   [=](benchmark::State& state) { function(state, shape, arguments...); });
    };
    add("16 bits by hand", byHand<i16, i32>, sumRows);
    add("16 bits, sums", network, SixteenBits, linear);
    add("16 bits, softmax", network, SixteenBits, softmax);
    add("8 bits, sums", network, ScaledBytes, linear);
    add("floats by hand", byHand<f32, f32>, sumFloatRows);
    add("floats, sums", network, Floats, linear);
  }
  // The benchmarks are registered by hand above, six for each shape, and this must come before
  // they are run.
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
