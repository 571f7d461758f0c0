/*
 * Trains networks side by side on one shared table of fixed-point features and averages their
 * answers. Ranges measured once in the constructor turn table values into inputs, in training and
 * scoring alike. In train the threads meet twice in each batch, because the errors of a network
 * depend on the outputs of all; learnConfidences and score need no such meeting. adjust and
 * reorderLabels change finished output weights in place, and score then follows them.
 */
#include "train/ensemble.h"

#include <algorithm>
#include <barrier>
#include <numbers>
#include <numeric>
#include <thread>

namespace tavorine::train {

// Finds the mean and the inverse of the standard deviation, with values divided by 1024 as in
// loadBatch. The deviation counts as at least 0.1: one of 0.02 gives a scale of 10, not 50, so
// that tiny changes aren't blown up. `count` must be above 0.
std::vector<InputRange> measureRanges(const FeatureTable::Group& group, size_t count) {
  constexpr f64 LeastDeviation = 0.1;
  std::vector<InputRange> ranges(group.width);
  for (size_t i = 0; i < ranges.size(); i++) {
    f64 sum = 0, squares = 0;
    for (size_t sample = 0; sample < count; sample++) {
      const f64 value = group.row(sample)[i] / 1024.0;
      sum += value;
      squares += value * value;
    }
    const f64 mean = sum / f64(count);
    const f64 variance = squares / f64(count) - mean * mean;
    // Rounding can leave the variance of a constant feature slightly off 0, even below it, so a
    // small bound stands in for 0.
    ranges[i] = variance < 1e-9 ? InputRange{0, 1}
                                : InputRange{f32(mean), f32(1 / std::max(std::sqrt(variance), LeastDeviation))};
  }
  return ranges;
}

namespace {

std::vector<u32> shuffledOrder(size_t count, u64 seed) {
  std::vector<u32> order(count);
  std::iota(order.begin(), order.end(), 0);
  Random random(seed);
  for (u32 i = u32(count); i > 1; i--) std::swap(order[i - 1], order[random.below(i)]);
  return order;
}

}  // namespace

void FeatureTable::resize(size_t count) {
  labels.resize(count);
  for (Group& group : groups) group.values.resize(group.width * count);
}

Ensemble::Ensemble(const FeatureTable& samples, size_t hiddenCount, size_t labelCount, u64 seed)
    : labelCount_(labelCount) {
  for (const FeatureTable::Group& group : samples.groups) {
    ranges_.push_back(measureRanges(group, samples.count()));
    // The seed uses the size before the insertion: seed 1 gives 100, 101, 102, so that the
    // networks start differently.
    networks_.emplace_back(group.width, hiddenCount, labelCount, Batch, Random(seed * 100 + networks_.size()));
  }
}

/// Each on a thread of its own.
template <class Work>
void Ensemble::forEachNetwork(Work work) {
  std::vector<std::jthread> threads;
  // The index is copied, as the loop moves on. `work` can stay a reference, since the vector joins
  // its threads before this returns.
  for (u32 network = 0; network < networks_.size(); network++) threads.emplace_back([&, network] { work(network); });
}

void Ensemble::loadBatch(u32 network, const FeatureTable& table, std::span<const u32> samples) {
  const std::vector<InputRange>& ranges = ranges_[network];
  // With fewer than Batch samples the rows behind keep their old inputs, and the caller must
  // ignore their outputs.
  for (size_t i = 0; i < samples.size(); i++) {
    const i16* from = table.groups[network].row(samples[i]);
    f32* to = networks_[network].inputs().row(i);
    for (size_t j = 0; j < ranges.size(); j++) to[j] = (f32(from[j]) / 1024 - ranges[j].mean) * ranges[j].scale;
  }
}

/// The slopes of the cross entropy, by the network's own answer and by that of all.
f64 Ensemble::findErrors(u32 network, const FeatureTable& table, std::span<const u32> samples,
                         const TrainingSettings& settings) {
  std::vector<f32> own(labelCount_), all(labelCount_);
  f64 loss = 0;
  for (size_t i = 0; i < samples.size(); i++) {
    std::copy_n(networks_[network].outputs().row(i), labelCount_, own.begin());
    std::ranges::fill(all, 0.0f);
    for (const Perceptron& other : networks_) {
      // The sums are averaged before softmax. This reads the outputs of the other networks, so all
      // must have evaluated the same batch.
      for (size_t j = 0; j < labelCount_; j++) all[j] += other.outputs().row(i)[j] / f32(networks_.size());
    }
    softmax(own);
    softmax(all);
    const u16 label = table.labels[samples[i]];
    loss -= std::log(std::max(all[label], 1e-9f));
    f32* errors = networks_[network].outputErrors().row(i);
    for (size_t j = 0; j < labelCount_; j++) {
      // With 10 labels and a smoothing of 0.05 the right label wants 0.955 and each other 0.005,
      // together 1.
      const f32 wanted = settings.smoothing / f32(labelCount_) + (j == label ? 1 - settings.smoothing : 0);
      const f32 given = settings.ownShare * own[j] + (1 - settings.ownShare) * all[j];
      errors[j] = (given - wanted) / Batch;
    }
  }
  return loss;
}

void Ensemble::train(const TrainingSettings& settings, const PrepareEpoch& prepareEpoch, const Report& report) {
  constexpr u32 WarmUp = 200;
  u32 step = 0;
  for (u32 epoch = 0; epoch < settings.epochCount; epoch++) {
    const FeatureTable& table = prepareEpoch(epoch);
    const std::vector<u32> order = shuffledOrder(table.count(), settings.seed * 1000 + epoch);
    // What doesn't fill a batch is left out: 1000 samples give 3 batches, and 232 are skipped in
    // this epoch.
    const u32 batchCount = u32(order.size() / Batch);
    std::barrier together(std::ptrdiff_t(networks_.size()));
    f64 loss = 0;
    forEachNetwork([&](u32 network) {
      for (u32 batch = 0; batch < batchCount; batch++) {
        const std::span samples = std::span(order).subspan(batch * Batch, Batch);
        loadBatch(network, table, samples);
        networks_[network].evaluate(settings.dropout);
        // No network may read the outputs of the others before all are computed.
        together.arrive_and_wait();
        const f64 batchLoss = findErrors(network, table, samples, settings);
        // Every thread finds the same common loss, so one alone adds it, without a lock.
        if (network == 0) loss += batchLoss;
        // Nor may a fast network overwrite its outputs in the next batch while others still read
        // them.
        together.arrive_and_wait();
        // Slow at the start, then ever smaller steps.
        const u32 number = step + batch + 1;
        const f32 progress = (f32(epoch) + f32(batch) / f32(batchCount)) / f32(settings.epochCount);
        // Step 50 gets a quarter of the cosine's pace. After the warm-up, the pace is 0.5 halfway
        // through the epochs and nears 0 at the end.
        const f32 pace = std::min(1.0f, f32(number) / WarmUp) * (1 + std::cos(std::numbers::pi_v<f32> * progress)) / 2;
        networks_[network].improve({.rate = settings.rate * pace, .decay = settings.decay, .number = number});
      }
    });
    step += batchCount;
    report(epoch, loss / (f64(batchCount) * Batch));
  }
}

std::vector<Matrix> Ensemble::learnConfidences(u32 epochCount, const PrepareEpoch& prepareEpoch) {
  constexpr f32 Rate = 0.002f, UsualSum = -5;
  std::vector<Weights> stages;
  for (const Perceptron& network : networks_) {
    Weights& stage = stages.emplace_back(network.second.values.rows, network.second.values.width);
    // Row 0 is the constant part of each sum, as in adjust. A sum of -5 means 0.0067, so labels
    // start out as unlikely.
    std::ranges::fill_n(stage.values.row(0), std::ptrdiff_t(labelCount_), UsualSum);
  }
  u32 step = 0;
  for (u32 epoch = 0; epoch < epochCount; epoch++) {
    const FeatureTable& table = prepareEpoch(epoch);
    const std::vector<u32> order = shuffledOrder(table.count(), epoch);
    const u32 batchCount = u32(order.size() / Batch);
    forEachNetwork([&](u32 network) {
      Weights& stage = stages[network];
      Matrix errors(Batch, stage.values.width);
      for (u32 batch = 0; batch < batchCount; batch++) {
        const std::span samples = std::span(order).subspan(batch * Batch, Batch);
        loadBatch(network, table, samples);
        networks_[network].evaluate();
        multiply(networks_[network].hidden(), stage.values, errors);
        for (size_t i = 0; i < Batch; i++) {
          f32* const row = errors.row(i);
          for (size_t j = 0; j < labelCount_; j++) {
            // The slope of the logistic loss by the sum: at -5 a wrong label gets 0.0067 / 256,
            // the right one -0.9933 / 256.
            row[j] = (1 / (1 + std::exp(-row[j])) - f32(j == table.labels[samples[i]])) / Batch;
          }
          // Rows may be wider than the labels, and the columns behind must not learn.
          std::fill(row + labelCount_, row + errors.width, 0.0f);
        }
        multiplyTransposed(networks_[network].hidden(), errors, stage.gradient);
        const f32 pace = 1 - (f32(epoch) + f32(batch) / f32(batchCount)) / f32(epochCount);
        improveWeights(stage, {.rate = Rate * pace, .decay = 0, .number = step + batch + 1});
      }
    });
    step += batchCount;
  }
  std::vector<Matrix> weights;
  for (Weights& stage : stages) weights.push_back(std::move(stage.values));
  return weights;
}

void Ensemble::adjust(f32 sureness, std::span<const f32> offsets) {
  for (Perceptron& network : networks_) {
    Matrix& weights = network.second.values;
    // The offset goes in before the scaling and shrinks with it: 2 at a sureness of 0.5 moves the
    // sum by 1.
    for (size_t i = 0; i < offsets.size(); i++) weights.row(0)[i] += offsets[i];
    for (f32& weight : weights.values) weight *= sureness;
  }
}

void Ensemble::reorderLabels(std::span<const u16> order) {
  for (Perceptron& network : networks_) {
    // Columns are read after others were written over, hence the copy: for order {2, 0}, column 1
    // needs the old column 0.
    const Matrix old = network.second.values;
    for (size_t unit = 0; unit < old.rows; unit++) {
      std::ranges::transform(order, network.second.values.row(unit), [&](u16 label) { return old.row(unit)[label]; });
    }
  }
}

Matrix Ensemble::score(const FeatureTable& table) {
  std::vector<Matrix> scores(networks_.size());
  forEachNetwork([&](u32 network) {
    scores[network] = Matrix(table.count(), labelCount_);
    std::vector<u32> samples;
    for (u32 first = 0; first < table.count(); first += Batch) {
      samples.resize(std::min(Batch, table.count() - first));
      std::iota(samples.begin(), samples.end(), first);
      loadBatch(network, table, samples);
      networks_[network].evaluate();
      for (size_t i = 0; i < samples.size(); i++) {
        const std::span row(scores[network].row(first + i), labelCount_);
        std::copy_n(networks_[network].outputs().row(i), labelCount_, row.begin());
        std::vector<f32> probabilities(row.begin(), row.end());
        const f32 total = softmax(probabilities);
        // The shares add up to the mean of the logarithms: probabilities of 0.9, 0.9 and 0.1 come
        // to about 0.43, so one doubting network weighs heavily.
        for (f32& value : row) value = (value - total) / f32(networks_.size());
      }
    }
  });
  for (size_t other = 1; other < scores.size(); other++) {
    for (size_t i = 0; i < scores[0].values.size(); i++) scores[0].values[i] += scores[other].values[i];
  }
  return std::move(scores[0]);
}

}  // namespace tavorine::train
