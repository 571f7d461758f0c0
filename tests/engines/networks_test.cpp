/*
 * Checks the matrix kernels and the networks against plain reference computations. The kernel
 * tests compare exact results, including the places that must stay untouched. For the network
 * tests, Candidates turns one trained float network into five fixed-point and float ones, which
 * get the same inputs and are compared with the model or with formulas applied to their own sums,
 * within a derived tolerance. PlainSums instead feeds chosen sums straight into the output
 * functions of a fixed-point network. The last test reduces many outputs to checksums that have to
 * match on other machines.
 */
#include <algorithm>
#include <numeric>

#include "core/maths/fixed_maths.h"
#include "engines/network_fixture.h"

namespace tavorine {
namespace {

/// Adds numbers up to one that tells machines apart which compute differently.
class Checksum {
 public:
  // Each step can be undone for a given value, so one differing value changes the final sum for
  // certain. The order of the values counts too.
  void add(u32 value) { sum_ = (sum_ ^ value) * 16777619; }
  void add(i32 value) { add(u32(value)); }
  // Adding the bits makes a difference in the last place count, and also one between 0 and -0.
  void add(f32 value) { add(std::bit_cast<u32>(value)); }
  u32 sum() const { return sum_; }

 private:
  u32 sum_ = 2166136261;
};

TEST(MatrixKernels, AllGiveTheWrappedSum) {
  constexpr u32 stride = 48, rows = 11;
  Numbers numbers(3);
  // The extra element leaves room for the rounds that start one element later.
  std::vector<i16> input(stride + 1), words(stride * rows + 1);
  std::vector<i8> bytes(stride * rows + 1);
  for (int round = 0; round < 200; round++) {
    // Extreme values let the sums wrap.
    const auto word = [&] { return numbers.below(4) == 0 ? i16(-32768) : i16(numbers.next()); };
    // About a quarter of the words are -32768. The product of two of them is 2^30, and two such
    // products already make 2^31, one more than an i32 holds.
    std::generate(input.begin(), input.end(), word);
    std::generate(words.begin(), words.end(), word);
    std::generate(bytes.begin(), bytes.end(), [&] { return i8(numbers.next()); });
    u8 selected[rows];
    for (u8& one : selected) one = u8(numbers.below(2));
    // Every third round passes no mask, which selects all rows. The offset changes every round, so
    // both offsets are met with and without a mask.
    const u8* mask = round % 3 ? selected : nullptr;
    const u32 offset = round % 2;  // nothing needs to be aligned

    i32 expected16[rows], expected8[rows];
    // 99 marks the rows that a kernel must not write.
    std::fill_n(expected16, rows, 99);
    std::fill_n(expected8, rows, 99);
    for (u32 row = 0; row < rows; row++) {
      if (mask && !mask[row]) continue;
      // 48 products of at most 2^30 stay far below the limit of an i64, so the reference itself
      // cannot overflow.
      i64 sum16 = 0, sum8 = 0;
      for (u32 i = 0; i < stride; i++) {
        sum16 += i64(input[offset + i]) * words[offset + row * stride + i];
        sum8 += i64(input[offset + i]) * bytes[offset + row * stride + i];
      }
      // Keeps the low 32 bits, which is the wrapped sum: 2^31 becomes -2^31. Adding in i32 would
      // be undefined on overflow.
      expected16[row] = i32(u32(u64(sum16)));
      expected8[row] = i32(u32(u64(sum8)));
    }
    u32 room[rows + 1];
    // Units count from 1 and unit 0 has no row, hence rows + 1. Unit u belongs to mask[u - 1] and
    // to row u - 1.
    const UnitList units = OutputSelection{rows + 1, mask}.list(room);
    const auto check = [&](const auto& kernels, const auto* weights, const i32* expected) {
      i32 sums[rows + 1];
      std::ranges::fill(sums, 99);
      kernels.sumRows(&input[offset], weights, stride, units, sums);
      EXPECT_EQ(sums[0], 99);
      // Compares the unselected rows as well, which must still hold 99.
      EXPECT_TRUE(std::equal(expected, expected + rows, sums + 1));
      units.forEach([&](size_t unit) {
        // The kernel for a single row has to agree with the one for many.
        EXPECT_EQ(kernels.sumRow(&input[offset], weights + (unit - 1) * stride, stride), expected[unit - 1]);
      });
    };
    for (const MatrixKernels* kernels : {&genericKernels, &selectMatrixKernels()}) {
      check(kernels->words, &words[offset], expected16);
      check(kernels->bytes, &bytes[offset], expected8);
    }
  }
}

TEST(MatrixKernels, AllGiveTheTanhOfTheTable) {
  Numbers numbers(4);
  for (u32 shift = 0; shift < 40; shift++) {
    std::vector<i32> sums = {0, -1, INT32_MIN, INT32_MAX};
    for (u32 row = 0; row < 50; row++) {  // both sides of each bound between two rows
      // Takes each multiple of the step and the number just below it. The shift stops at 25
      // because 49 << 25 still fits in an i32 and 49 << 26 does not.
      for (const u32 beside : {0, 1}) sums.push_back(i32((u64{row} << std::min(shift, 25u)) - beside));
    }
    while (sums.size() < 200) sums.push_back(i32(numbers.next() << numbers.below(20)));
    // A long run, a length that is no multiple of a vector's width, a single element and none at
    // all.
    for (const u32 count : {200u, 13u, 1u, 0u}) {
      // Both vectors are longer than the largest count and filled with 99, so the comparison also
      // catches a write beyond `count`.
      std::vector<i16> expected(201, 99), found = expected;
      for (u32 i = 0; i < count; i++) expected[i] = i16(fixedTanh(sums[i], shift));
      selectMatrixKernels().tanh(sums.data(), count, shift, found.data());
      ASSERT_EQ(found, expected) << shift;
    }
  }
}

// Float addition depends on its order, so the comparison is exact: a kernel that adds in another
// order would differ in the last bits. Weights of up to 1000 beside inputs of at most 1 give sums
// that have to be rounded.
TEST(FloatMatrix, AddsInTheOrderOfTheElements) {
  NetworkEngine engine;
  for (const u32 columns : {1u, 5u, 32u, 67u}) {
    const NetworkShape shape = {.inputCount = columns, .outputCount = 14};
    Owned<FloatMlp> network = trainedNetwork(engine.ctx, shape, 1000, columns);
    const std::vector<f32> inputs = inputsFor(shape);
    const FloatMatrix& matrix = network->weights().first;
    u8 mask[13];
    // Leaves out units 1, 4, 7, 10 and 13.
    for (u32 i = 0; i < 13; i++) mask[i] = i % 3 != 0;
    ASSERT_TRUE(network->setInputsF32(engine.ctx, 0, inputs.data(), columns));
    ASSERT_TRUE(network->evaluateLinearMasked(engine.ctx, mask));
    for (u32 unit = 1; unit < shape.outputCount; unit++) {
      f32 sum = 0;
      for (u32 i = 0; i < columns; i++) sum += inputs[i] * matrix.weight(unit, i);
      // Masked outputs are not written. They are 0 here because this network has not been
      // evaluated before.
      EXPECT_EQ(network->getOutputF32(engine.ctx, unit), mask[unit - 1] ? sum : 0.0f);
    }
  }
}

/// Every kind of network made from the same trained one, with the room between it and the model for each weight of the
/// last layer and for each of the first.
struct Candidate {
  const char* name;
  Owned<NeuralNetwork> network;
  // hiddenError is what the activation may add to each hidden value, weightError what rounding may
  // change in each weight. SumsFollowTheModel builds its tolerance from both.
  f64 hiddenError, weightError;
  // Of the five candidates, the fixed-point ones are recognised by having this method. value()
  // relies on it for its cast, so a float network that gained the method would break that cast.
  bool isFixed() const { return network->has(&NeuralNetwork::Methods::evaluateSoftmaxTwoMasks); }

  /// The outputs of the last linear or exponential evaluation.
  f64 value(Context& ctx, u32 output, f64 fixedUnit) const {
    if (!isFixed()) return network->getOutputF32(ctx, output);
    // Reads the raw integers, whose unit depends on the last evaluation: 1 << 20 after a linear
    // one and 25 after an exponential one. Float networks ignore `fixedUnit`.
    return static_cast<FixedPointMlp*>(network.get())->values()[output] / fixedUnit;
  }
};

// Members are destroyed in reverse order, so the networks go before the blobs they were made from.
struct Candidates {
  Owned<WeightMatrixSet> wide, scaled;
  Owned<PackedWeightBlob> packed;
  std::vector<Candidate> all;

  Candidates(Context& ctx, FloatMlp& trained) {
    wide = fixedBlob(ctx, trained);
    scaled = fixedBlob(ctx, trained, 1, 1);
    packed = create<PackedWeightBlob>(ctx);
    EXPECT_TRUE(packed->importFloatWeights(ctx, &trained));
    // The activation table has steps of 1/16. Weights have 10 places, or the 127th part of the largest.
    all.push_back({"16 bits", wide->createNetwork(ctx), 0.065, 0.0005});
    // Weights of up to 0.5 have steps of 0.5 / 127 = 0.0039 with 8 bits, which 0.004 covers.
    // Larger weights would need more room.
    all.push_back({"8 bits", scaled->createNetwork(ctx), 0.065, 0.004});
    // Made from a rounded blob, this one keeps the error of the weights but not that of the
    // activation table.
    all.push_back({"16 bits as floats", wide->createFloatNetwork(ctx), 1e-5, 0.0005});
    all.push_back({"8 bits as floats", scaled->createFloatNetwork(ctx), 1e-5, 0.004});
    all.push_back({"floats", packed->createNetwork(ctx), 1e-5, 1e-5});
  }
};

TEST(NeuralNetwork, SumsFollowTheModel) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  for (const NetworkShape& shape : smallShapes) {
    Owned<FloatMlp> trained = trainedNetwork(ctx, shape, 0.5f);
    Candidates candidates(ctx, *trained);
    const std::vector<f32> inputs = inputsFor(shape);
    const std::vector<f64> expected = modelSums(*trained, inputs);
    // The most units that one output adds up: 15 / 5 + 1 = 4 for the grouped shape, which leaves
    // one to spare.
    const u32 perOutput = shape.unitCount ? shape.memberCount / (shape.outputCount - 1) + 1 : 1;
    for (Candidate& candidate : candidates.all) {
      SCOPED_TRACE(candidate.name);
      NeuralNetwork& network = *candidate.network;
      ASSERT_TRUE(network.setInputsF32(ctx, 0, inputs.data(), shape.inputCount));
      ASSERT_TRUE(network.evaluateLinear(ctx));
      // Inputs are at most 1 in size, so each weight of the first layer adds at most weightError
      // to a sum. The tanh has a slope of at most 1 and does not enlarge that.
      const f64 hidden = candidate.weightError * shape.inputCount + candidate.hiddenError;
      // A hidden value's error is multiplied by a weight of at most 0.5, and a weight's error by a
      // hidden value of at most 1. For 16 inputs, 12 hidden units and 16 bits, hidden is 0.073 and
      // the room 12 * (0.0365 + 0.0005) = 0.444. The 0.5 has to match the range given to
      // trainedNetwork.
      const f64 room = perOutput * (shape.hiddenCount ? shape.hiddenCount * (0.5 * hidden + candidate.weightError)
                                                      : shape.inputCount * candidate.weightError);
      for (u32 i = 1; i < shape.outputCount; i++) {
        // Read before evaluateOutput replaces it. Later rounds still read their linear sums, so
        // evaluateOutput must leave the other outputs alone.
        const f64 sum = candidate.value(ctx, i, 1 << 20);
        EXPECT_NEAR(sum, expected[i], room);
        // One output alone is the same sum, in Q15.
        ASSERT_TRUE(network.evaluateOutput(ctx, i32(i)));
        EXPECT_NEAR(network.getOutputF32(ctx, i), sum, 0.0001);
      }
      // Output 0 is the constant's place, and outputCount is one past the end.
      EXPECT_FALSE(network.evaluateOutput(ctx, 0));
      EXPECT_FALSE(network.evaluateOutput(ctx, i32(shape.outputCount)));
      // Starting at input 1, this many values would run one past the end of the layer.
      EXPECT_FALSE(network.setInputsF32(ctx, 1, inputs.data(), shape.inputCount));
    }
  }
}

TEST(NeuralNetwork, OutputFunctionsFollowTheSums) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  for (const NetworkShape& shape : smallShapes) {
    Owned<FloatMlp> trained = trainedNetwork(ctx, shape, 1);
    Candidates candidates(ctx, *trained);
    const std::vector<f32> inputs = inputsFor(shape);
    const u32 count = shape.outputCount;
    for (Candidate& candidate : candidates.all) {
      SCOPED_TRACE(candidate.name);
      NeuralNetwork& network = *candidate.network;
      // Table steps of 1/16 and totals with 7 bits.
      const f64 part = candidate.isFixed() ? 0.085 : 1e-5, rest = candidate.isFixed() ? 2.0 / 32768 : 1e-6;
      ASSERT_TRUE(network.setInputsF32(ctx, 0, inputs.data(), shape.inputCount) && network.evaluateLinear(ctx));
      std::vector<f64> sums(count);
      // The references below start from each candidate's own sums, so errors of its weights do not
      // count here. They are saved now because the next evaluation overwrites the outputs.
      for (u32 i = 1; i < count; i++) sums[i] = candidate.value(ctx, i, 1 << 20);

      ASSERT_TRUE(network.evaluateExp(ctx));
      for (u32 i = 1; i < count; i++) {
        // One table step of 1/16 changes the exponential by a factor of e^(1/16), about 6.4
        // percent, and 1/25 allows for rounding to a whole number of 25ths.
        EXPECT_NEAR(candidate.value(ctx, i, 25), std::exp(sums[i]), part * std::exp(sums[i]) + 1.0 / 25);
      }
      ASSERT_TRUE(network.evaluateLogistic(ctx));
      for (u32 i = 1; i < count; i++) {
        // The function takes twice the sum, so its slope is at most 0.5. Half a table step, 1/32,
        // then moves the result by at most 0.0156, and 0.2 * 0.085 = 0.017 covers that.
        EXPECT_NEAR(network.getOutputF32(ctx, i), 1 / (1 + std::exp(-2 * sums[i])), 0.2 * part);
      }

      std::vector<u8> mask(count - 1);
      for (u32 i = 0; i < mask.size(); i++) mask[i] = i % 4 != 1;
      // `apart` counts classes from 0, so it means output apart + 1. Here -1 stands for a softmax
      // over all classes; 0 and count - 2 are the first and the last class.
      for (const i32 apart : {-1, 0, i32(count) - 2}) {
        for (const u8* selected : {static_cast<const u8*>(nullptr), static_cast<const u8*>(mask.data())}) {
          f64 total = 0;
          const auto isInSoftmax = [&](u32 i) { return i32(i) != apart + 1 && (!selected || selected[i - 1]); };
          for (u32 i = 1; i < count; i++) total += isInSoftmax(i) ? std::exp(sums[i]) : 0;
          const bool done = apart == -1 ? network.evaluateSoftmaxMasked(ctx, selected)
                                        : network.evaluateSoftmaxSplitMasked(ctx, apart, selected);
          // When no class is left, as for the shape with one real output split off, the float
          // networks report failure and the fixed-point ones success.
          EXPECT_EQ(done, candidate.isFixed() || total != 0);
          for (u32 i = 1; i < count; i++) {
            if (isInSoftmax(i)) {
              const f64 expected = std::exp(sums[i]) / total;
              // Values are whole 25ths before they are divided by their total.
              const f64 wholeNumbers = candidate.isFixed() ? (1 + count * expected) / (25 * total) : 0;
              EXPECT_NEAR(network.getOutputF32(ctx, i), expected, part * expected + rest + wholeNumbers);
            } else if (i32(i) == apart + 1 && (!selected || selected[i - 1])) {
              // The class set apart gets a logistic value of its own. The tolerance is about three
              // steps of Q15, far less than evaluateLogistic is allowed above, and it holds even
              // when the softmax of the others was empty.
              EXPECT_NEAR(network.getOutputF32(ctx, i), 1 / (1 + std::exp(-2 * sums[i])), 0.0001);
            }
          }
        }
      }
      // The last class is count - 2, and the split itself does not accept -1 for none.
      EXPECT_FALSE(network.evaluateSoftmaxSplit(ctx, i32(count) - 1));
      EXPECT_FALSE(network.evaluateSoftmaxSplit(ctx, -1));
    }
  }
}

TEST(NeuralNetwork, MasksLeaveOtherOutputsAlone) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  using Full = bool (NeuralNetwork::*)(Context&);
  using Masked = bool (NeuralNetwork::*)(Context&, const u8*);
  const std::pair<Full, Masked> evaluations[] = {
      {&NeuralNetwork::evaluateLinear, &NeuralNetwork::evaluateLinearMasked},
      {&NeuralNetwork::evaluateExp, &NeuralNetwork::evaluateExpMasked},
      {&NeuralNetwork::evaluateLogistic, &NeuralNetwork::evaluateLogisticMasked},
  };
  for (const NetworkShape& shape : smallShapes) {
    Owned<FloatMlp> trained = trainedNetwork(ctx, shape, 0.5f);
    Candidates candidates(ctx, *trained);
    std::vector<u8> mask(shape.outputCount - 1);
    // Selects outputs 2, 5 and 8 where they exist. For the shape with one real output the mask
    // selects nothing.
    for (u32 i = 0; i < mask.size(); i++) mask[i] = i % 3 == 1;
    for (Candidate& candidate : candidates.all) {
      SCOPED_TRACE(candidate.name);
      for (auto [full, masked] : evaluations) {
        const auto run = [&](u32 seed, const u8* selected) {
          const std::vector<f32> inputs = inputsFor(shape, seed);
          EXPECT_TRUE(candidate.network->setInputsF32(ctx, 0, inputs.data(), shape.inputCount));
          EXPECT_TRUE(selected ? ((*candidate.network).*masked)(ctx, selected) : ((*candidate.network).*full)(ctx));
          std::vector<f64> outputs;
          // A unit of 1 gives the raw values, which are compared exactly.
          for (u32 i = 1; i < shape.outputCount; i++) outputs.push_back(candidate.value(ctx, i, 1));
          return outputs;
        };
        // The order of the runs matters: the masked one has to start from the outputs that seed 6
        // left, and replace only the selected ones with those of seed 5.
        const std::vector<f64> wanted = run(5, nullptr), before = run(6, nullptr), mixed = run(5, mask.data());
        for (u32 i = 0; i < mask.size(); i++) EXPECT_EQ(mixed[i], mask[i] ? wanted[i] : before[i]);
      }
    }
  }
}

/// A fixed-point network whose sums are its inputs: output k gets input k.
struct PlainSums {
  PlainSums(Context& context, u32 classes, std::span<const i16> priors = {}) : ctx(context) {
    const NetworkShape shape = {.inputCount = classes + 1, .outputCount = classes + 1};
    Owned<FloatMlp> trained = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
    // Only the diagonal is set. The rest, including the weight of the constant input, has to be 0
    // in a new network.
    for (u32 i = 1; i <= classes; i++) trained->weights().first.weight(i, i) = 1;
    blob = fixedBlob(ctx, *trained, 0, 0, priors);
    network = blob->createNetwork(ctx);
  }
  // Starts at input 1, since input 0 is the constant unit. An i16 with 10 binary places ends just
  // below 32, and the tests stay at 31 or less.
  void set(const std::vector<f32>& sums) { EXPECT_TRUE(network->setInputsF32(ctx, 1, sums.data(), u32(sums.size()))); }
  std::vector<i32> probabilities() {
    std::vector<i32> all;
    for (u32 i = 1; i < network->shape().outputCount; i++) all.push_back(network->getOutputQ15(ctx, i));
    return all;
  }
  Context& ctx;
  Owned<WeightMatrixSet> blob;
  Owned<NeuralNetwork> network;
};

TEST(FixedPointMlp, SoftmaxAtItsLimits) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  PlainSums one(ctx, 1);
  one.set({-3});
  ASSERT_TRUE(one.network->evaluateSoftmax(ctx));
  // A probability of 1 would be 32768 in Q15, one more than the largest value, so it is cut to
  // 32767.
  EXPECT_EQ(one.probabilities(), std::vector{32767});

  PlainSums five(ctx, 5);
  // The second case is beyond the table, and its total beyond 32 bits.
  for (const f32 sum : {2.0f, 31.0f}) {
    five.set({sum, sum, sum, sum, sum});
    ASSERT_TRUE(five.network->evaluateSoftmax(ctx));
    // The total is cut to 7 significant bits, which can make it up to 1/64 too small. That is
    // about 102 of 6553, and 120 covers it.
    for (const i32 probability : five.probabilities()) EXPECT_NEAR(probability, 32768 / 5, 120);
  }
  // The logarithm is that of the sum itself, whatever the others are.
  five.set({2, 2, 1, -1, 2});
  ASSERT_TRUE(five.network->evaluateSoftmax(ctx));
  // The result is 2 and not 2 minus the logarithm of the total, so callers get no normalised
  // logarithm.
  EXPECT_NEAR(five.network->getOutputLogProb(ctx, 1), 2, 0.1);
  five.set({20, 10, -30, 25, 30});
  ASSERT_TRUE(five.network->evaluateSoftmax(ctx));
  // With a top of 30 the sums are moved down to fit the table, and the logarithm has to undo that
  // move.
  EXPECT_NEAR(five.network->getOutputLogProb(ctx, 4), 25, 0.1);
  // This output's value is zero and has no logarithm; -4, the lower end of the table, stands for
  // it.
  EXPECT_EQ(five.network->getOutputLogProb(ctx, 3), -4);
  EXPECT_TRUE(five.network->isOutputZero(ctx, 3));

  // Nothing above the table's lower end: no class is likely, whatever the last inputs gave.
  five.set({-9, -9, -9, -9, -9});
  ASSERT_TRUE(five.network->evaluateSoftmax(ctx));
  // The total is 0 as well, so there must be no division, and no probabilities may remain from the
  // evaluation before.
  EXPECT_EQ(five.probabilities(), std::vector<i32>(5, 0));
}

/// The softmax of the chosen ones among sums with 20 binary places, step by step and with real divisions.
std::vector<i32> plainSoftmax(std::span<const i32> sums, std::span<const u8> mask) {
  // The table starts at -4 and goes up in steps of 1/16. Its last entry is for 351 / 16 - 4 =
  // 17.9375, the ceiling.
  constexpr i32 bias = 4 << 20, ceiling = (351 << 16) - bias;
  // Starting from the ceiling means that sums are only ever moved down, and not at all if they fit
  // already.
  i32 top = ceiling;
  for (size_t i = 0; i < sums.size(); i++) top = std::max(top, mask[i] ? sums[i] : top);
  std::vector<i32> values;
  for (size_t i = 0; i < sums.size(); i++) {
    // Moving all sums by the same amount multiplies all values by the same factor, which the
    // division by the total cancels.
    if (mask[i]) values.push_back(fixedExp(sums[i] - (top - ceiling), 16, bias));
  }
  // Taken before the halving below, so `spare` depends on the original largest value.
  const i32 largest = std::ranges::max(values);
  const auto total = [&] { return std::accumulate(values.begin(), values.end(), u64{0}); };
  // Halves the values one by one, and each loses its own last bit. Halving the total instead could
  // give another result.
  while (total() > INT32_MAX) {
    for (i32& value : values) value /= 2;
  }
  // Also keeps the division below from having a zero divisor.
  if (largest == 0) return values;
  // `dropped` leaves 7 bits of the total as the divisor, and `spare` moves the largest value up to
  // bit 30, so the quotient keeps as many bits as an i32 allows.
  const i32 dropped = std::max(i32(std::bit_width(total())) - 7, 0), spare = 31 - i32(std::bit_width(u32(largest)));
  const i32 divisor = i32(total() >> dropped);
  // Five values of 185 have the total 925, so dropped is 3, the divisor 115 and spare 23. Then
  // (185 << 23) / 115 is 13494717, and shifted right by 11 it is 6589, where an exact division
  // gives 6553. A cut total can push a quotient past 1, hence the limit.
  for (i32& value : values) value = std::min((value << spare) / divisor >> (dropped + spare - 15), 32767);
  return values;
}

TEST(FixedPointMlp, SoftmaxFollowsThePlainRuleToTheLastBit) {
  constexpr u32 count = 13;
  NetworkEngine engine;
  PlainSums plain(engine.ctx, count);
  Numbers numbers(5);
  for (u32 round = 0; round < 2000; round++) {
    // From below the table to beyond it, close together or far apart.
    const f32 least = f32(numbers.below(30)) - 8;
    // The sums spread over 1/16 up to 8, from about one table step to many.
    const u32 spread = 64u << numbers.below(8);
    std::vector<f32> wanted(count);
    std::vector<u8> mask(count, 1);
    // Multiples of 1/1024 are exact as inputs and as sums with 20 places, so both sides start from
    // the same integers.
    for (f32& sum : wanted) sum = least + f32(numbers.below(spread)) / 1024;
    // Class 0 stays selected, because plainSoftmax needs at least one value for its maximum. Even
    // rounds keep all classes and pass no mask.
    for (u32 i = 1; i < count && round % 2; i++) mask[i] = u8(numbers.below(2));
    plain.set(wanted);
    std::vector<i32> sums;
    for (const f32 sum : wanted) sums.push_back(i32(sum * (1 << 20)));

    ASSERT_TRUE(plain.network->evaluateSoftmaxMasked(engine.ctx, round % 2 ? mask.data() : nullptr));
    std::vector<i32> found;
    for (u32 i = 0; i < count; i++) {
      if (mask[i]) found.push_back(plain.network->getOutputQ15(engine.ctx, i + 1));
    }
    ASSERT_EQ(found, plainSoftmax(sums, mask)) << round;
  }
}

TEST(FixedPointMlp, ActivationsKeepTheirTenPlaces) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  Owned<FloatMlp> trained = trainedNetwork(ctx, {.inputCount = 1, .hiddenCount = 2, .outputCount = 2}, 0);
  // All other weights are 0, so hidden unit 1 has the sum 1 from the constant input, and the
  // output has the sum 0.
  trained->weights().first.weight(1, 0) = 1;
  for (const i16 places : {8, 10, 12}) {
    Owned<WeightMatrixSet> blob = fixedBlob(ctx, *trained, 0, 0, {}, places);
    Owned<NeuralNetwork> network = blob->createNetwork(ctx);
    const f32 one = 1;
    ASSERT_TRUE(network->setInputsF32(ctx, 0, &one, 1) && network->evaluateLogistic(ctx));
    const i16* hidden = static_cast<const i16*>(network->hiddenBuffer(ctx));
    // The constant unit is 1 in the blob's own number of places.
    EXPECT_EQ(hidden[0], 1 << places);
    // Entry 16 is for 16 steps of 1/16. The activation is the table's entry for all three numbers
    // of places.
    EXPECT_EQ(hidden[1], fixedMathsTables.tanh[16]) << "of 1.0";
    // The table entry is the same each time, but it is shifted by 7, 5 or 3 for 8, 10 or 12
    // places.
    EXPECT_EQ(network->getOutputQ15(ctx, 1), fixedMathsTables.sigmoid[0] << (15 - places));
  }
}

TEST(FixedPointMlp, TwoMasksAreTwoSoftmaxes) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  PlainSums plain(ctx, 6);
  plain.set({1, 2, 3, 2, 1, 2.5});
  // Outputs 2 and 4 are in both masks, output 6 in neither, and the others in one.
  const u8 first[] = {1, 1, 0, 1, 0, 0}, second[] = {0, 1, 1, 1, 1, 0};
  ASSERT_TRUE(plain.network->evaluateSoftmaxTwoMasks(ctx, first, second));
  std::vector<i32> both[2];
  for (u32 i = 1; i <= 6; i++) {
    both[0].push_back(plain.network->getOutputQ15(ctx, i));
    both[1].push_back(plain.network->getSecondOutputQ15(ctx, i));
  }
  // Outputs outside a mask are 0 here, whereas an evaluation with a single mask does not write
  // them.
  EXPECT_EQ(both[0][2], 0);
  EXPECT_EQ(both[1][5], 0);
  for (const u8* mask : {first, second}) {
    // Replaces the outputs of the evaluation above, which is why both sets were copied first.
    ASSERT_TRUE(plain.network->evaluateSoftmaxMasked(ctx, mask));
    for (u32 i = 0; i < 6; i++) {
      if (mask[i]) {
        EXPECT_EQ(plain.network->getOutputQ15(ctx, i + 1), both[mask == second][i]);
      }
    }
  }
}

TEST(FixedPointMlp, DividesByPriors) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  const i16 priors[] = {512, 256, 0, 128};  // 1/2, 1/4, unknown, 1/8
  PlainSums plain(ctx, 4, priors);
  plain.set({1, 1, 1, 1});
  // A quarter each: 1/2, 1, 1/4 and 2 of 3.75.
  ASSERT_TRUE(plain.network->evaluateSoftmax(ctx) && plain.network->applyPriors(ctx, -1));
  // Priors have 10 places, so 512 is 1/2. A quarter is divided by 1/2, 1/4 and 1/8, while the
  // unknown prior leaves it as it is. The results are then scaled to add up to 1 again.
  const f64 expected[] = {0.5 / 3.75, 1 / 3.75, 0.25 / 3.75, 2 / 3.75};
  for (u32 i = 0; i < 4; i++) EXPECT_NEAR(plain.network->getOutputF32(ctx, i + 1), expected[i], 0.004);

  // The excluded class keeps its output; the others share what it leaves.
  ASSERT_TRUE(plain.network->evaluateSoftmaxSplit(ctx, 3) && plain.network->applyPriors(ctx, 3));
  // The three others start at 1/3 each and become 2/3, 4/3 and 1/3, with the total 7/3. The first
  // one's part is 2/7 of the remaining 0.119, which is 0.034.
  const f64 apart = 1 / (1 + std::exp(-2.0)), total = (2.0 + 4 + 1) / 3;
  EXPECT_NEAR(plain.network->getOutputF32(ctx, 4), apart, 0.001);
  EXPECT_NEAR(plain.network->getOutputF32(ctx, 1), 2 / 3.0 / total * (1 - apart), 0.004);
  // Classes count from 0 here, so 4 is one past the last.
  EXPECT_FALSE(plain.network->applyPriors(ctx, 4));

  PlainSums without(ctx, 4);
  without.set({1, 2, 3, 4});
  ASSERT_TRUE(without.network->evaluateSoftmax(ctx));
  const std::vector<i32> before = without.probabilities();
  ASSERT_TRUE(without.network->applyPriors(ctx, -1));
  // Without priors the call succeeds and changes nothing.
  EXPECT_EQ(without.probabilities(), before);
}

TEST(NeuralNetwork, ReadsAnotherNetworksLayers) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  const NetworkShape lowerShape = {.inputCount = 12, .hiddenCount = 7, .outputCount = 3};
  // The 7 inputs are the lower network's 7 hidden units, the constant one included.
  const NetworkShape upperShape = {.inputCount = 7, .outputCount = 5};
  Owned<FloatMlp> lower = trainedNetwork(ctx, lowerShape, 0.5f), upper = trainedNetwork(ctx, upperShape, 0.5f);
  Owned<WeightMatrixSet> lowerBlob = fixedBlob(ctx, *lower), upperBlob = fixedBlob(ctx, *upper);
  Owned<NeuralNetwork> below = lowerBlob->createNetwork(ctx);
  // This network reads the lower one's hidden layer in place, so that layer has to be computed
  // before each evaluation here.
  Owned<NeuralNetwork> above = upperBlob->createOnHiddenOf(ctx, *below);
  Owned<NeuralNetwork> alone = upperBlob->createNetwork(ctx);
  const std::vector<f32> inputs = inputsFor(lowerShape);
  ASSERT_TRUE(below->setInputsF32(ctx, 0, inputs.data(), 12) && below->computeHidden(ctx));
  // `alone` gets the same activations through its own inputs, with 1024 standing for 1, and so
  // serves as the reference.
  ASSERT_TRUE(alone->setInputsI16(ctx, 0, static_cast<const i16*>(below->hiddenBuffer(ctx)), 7, 1024));
  ASSERT_TRUE(above->evaluateSoftmax(ctx) && alone->evaluateSoftmax(ctx));
  for (u32 i = 1; i < 5; i++) EXPECT_EQ(above->getOutputQ15(ctx, i), alone->getOutputQ15(ctx, i));

  Owned<NeuralNetwork> sharing = lowerBlob->createOnInputsOf(ctx, *below);
  // Both networks have one input buffer, so inputs set through either are seen by the other.
  EXPECT_EQ(sharing->inputBuffer(ctx), below->inputBuffer(ctx));
  Owned<NeuralNetwork> floats = lowerBlob->createFloatNetwork(ctx);
  EXPECT_FALSE(upperBlob->createOnHiddenOf(ctx, *floats)) << "the other type";
  EXPECT_FALSE(upperBlob->createOnHiddenOf(ctx, *alone)) << "no hidden layer";
  // `alone` has 7 inputs and this blob needs 12.
  EXPECT_FALSE(lowerBlob->createOnInputsOf(ctx, *alone)) << "a shorter layer";
}

/// The sums come from an x86-64 machine; every other must get the same.
TEST(NeuralNetwork, IsTheSameOnEveryMachine) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  Checksum fixed, floats;
  for (const NetworkShape& shape : smallShapes) {
    Owned<FloatMlp> trained = trainedNetwork(ctx, shape, 1.5f);
    for (u32 format : {0u, 1u}) {
      // One matrix has 8 bits and the other 16, and the second round swaps them, so each layer is
      // run in both formats.
      Owned<WeightMatrixSet> blob = fixedBlob(ctx, *trained, format, 1 - format);
      Owned<NeuralNetwork> network = blob->createNetwork(ctx);
      for (u32 seed = 0; seed < 20; seed++) {
        ASSERT_TRUE(network->setInputsF32(ctx, 0, inputsFor(shape, seed).data(), shape.inputCount));
        ASSERT_TRUE(network->evaluateSoftmax(ctx));
        for (u32 i = 1; i < shape.outputCount; i++) fixed.add(network->getOutputQ15(ctx, i));
      }
    }
    // 128 inputs are more than the first layer of any shape needs; the widest takes 21.
    const std::vector<f32> inputs = inputsFor({.inputCount = 128});
    std::vector<f32> sums(trained->weights().first.rows);
    trained->weights().first.sumUnits(inputs.data(), {u32(sums.size() - 1)}, sums.data());
    // Element 0 is not a unit's sum and is left out.
    for (const f32 sum : std::span(sums).subspan(1)) floats.add(sum);
  }
  // These depend on the shapes, the generator, the seeds and the order of all draws and additions.
  // After a change to any of them, a mismatch says nothing about the machine.
  EXPECT_EQ(fixed.sum(), 4015653081u);
  EXPECT_EQ(floats.sum(), 2102743448u);
}

}  // namespace
}  // namespace tavorine
