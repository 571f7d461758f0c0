// The networks that score labels, trained together: each reads a group of features of its own, and what counts is the
// mean of their answers.
#pragma once

#include <functional>
#include <span>

#include "train/perceptron.h"

namespace tavorine::train {

/// The features of many samples, as the product computes them, and what each sample is. Each group of features is read
/// by a network of its own.
struct FeatureTable {
  struct Group {
    size_t width;
    std::vector<i16> values;
    i16* row(size_t sample) { return &values[sample * width]; }
    const i16* row(size_t sample) const { return &values[sample * width]; }
  };
  std::vector<Group> groups;
  std::vector<u16> labels;

  void resize(size_t count);
  size_t count() const { return labels.size(); }
};

/// Of the first `count` samples. A feature that never changes gets mean 0 and scale 1.
std::vector<InputRange> measureRanges(const FeatureTable::Group&, size_t count);

struct TrainingSettings {
  u32 epochCount = 40;
  f32 rate = 0.004f, decay = 0.02f, dropout = 0.2f;
  f32 ownShare = 0.5f;    ///< how much a network learns from its own errors, in place of those of all together
  f32 smoothing = 0.05f;  ///< what other labels get of the wanted probability
  u64 seed = 1;
};

class Ensemble {
 public:
  static constexpr size_t Batch = 256;

  Ensemble(const FeatureTable& samples, size_t hiddenCount, size_t labelCount, u64 seed);

  /// `prepareEpoch` gives the samples of each epoch anew, distorted in other ways.
  using PrepareEpoch = std::function<const FeatureTable&(u32 epoch)>;
  using Report = std::function<void(u32 epoch, f64 loss)>;
  void train(const TrainingSettings&, const PrepareEpoch&, const Report&);

  /// For each network weights from its hidden layer to one sum a label: 1 / (1 + e^-sum) is how surely the ink has that
  /// label, whatever the others say.
  std::vector<Matrix> learnConfidences(u32 epochCount, const PrepareEpoch&);

  /// Makes the networks less sure of their answers, and adds an offset to the sum of each label; what is left out gets
  /// none. The classifier adds up costs by the number of strokes, which would give the networks too much weight against
  /// the places and sizes of letters.
  void adjust(f32 sureness, std::span<const f32> offsets);

  /// Label i becomes what label `order[i]` was; those behind the list stay. Nothing may be learnt afterwards.
  void reorderLabels(std::span<const u16> order);

  /// For each sample a row of logarithms of probabilities, the mean of all networks.
  Matrix score(const FeatureTable&);

  size_t labelCount() const { return labelCount_; }
  const Perceptron& network(u32 i) const { return networks_[i]; }
  std::span<const InputRange> inputRanges(u32 network) const { return ranges_[network]; }

 private:
  void loadBatch(u32 network, const FeatureTable&, std::span<const u32> samples);
  template <class Work>
  void forEachNetwork(Work);
  f64 findErrors(u32 network, const FeatureTable&, std::span<const u32> samples, const TrainingSettings&);

  size_t labelCount_;
  std::vector<Perceptron> networks_;
  std::vector<std::vector<InputRange>> ranges_;  ///< for each network
};

}  // namespace tavorine::train
