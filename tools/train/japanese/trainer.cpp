// Trains the Japanese model. Every epoch sees new imitations of each character, and of ink that was cut at the wrong
// places. First the networks for the labels learn, then the labels are clustered, then small networks learn the
// clusters.
#include <algorithm>
#include <cstdio>
#include <deque>
#include <map>
#include <numeric>

#include "train/distortion.h"
#include "train/japanese/feature_reader.h"
#include "train/japanese/label_clusters.h"
#include "train/parallel.h"
#include "train/trainers.h"

namespace tavorine::train {

namespace {

constexpr size_t HiddenCount = 192, ClusterHiddenCount = 64, ClusterCount = 192;
constexpr size_t SimpleWeight = 3;      ///< a simple character counts so many times
constexpr u32 CopyCount = 24;           ///< of each character in an epoch
constexpr u32 CharactersForBadCut = 6;  ///< one sample of ink that is no character for so many that are
/// Were they sure, most clusters would share the least probability that the product knows, and it would keep them all.
constexpr f32 ClusterSureness = 0.35f;

/// The samples of one epoch after the other.
class Imitator {
 public:
  explicit Imitator(const std::vector<LabelledInk>& inks) {
    constexpr f32 Negligible = 1.5f;
    std::map<std::string, u16> numbers;
    for (const LabelledInk& ink : inks) {
      const auto [number, isNew] = numbers.try_emplace(ink.label, u16(labels.size()));
      if (isNew) labels.push_back(ink.label);
      originals.push_back({number->second, ink.strokes});
      for (Stroke& stroke : originals.back().ink) keepCorners(stroke, Negligible);
      turns_.insert(turns_.end(), isSimple(ink.strokes) ? SimpleWeight : 1, originals.size() - 1);
    }
    useBounds({});
  }

  void useBounds(std::span<const FeatureBounds> bounds) {
    readers_.clear();
    while (readers_.size() < workerCount()) readers_.emplace_back(bounds);
    table_.groups.clear();
    for (u32 i = 0; i < IdeographGroupCount; i++) table_.groups.push_back({readers_[0].vector(i).size(), {}});
  }

  FeatureTable& next(bool withBadCuts) {
    const size_t characterCount = CopyCount * turns_.size();
    table_.resize(characterCount + (withBadCuts ? characterCount / CharactersForBadCut : 0));
    forEachInParallel(table_.count(), [&](size_t sample, u32 worker) {
      Random random(sampleCount_ + sample);
      const auto any = [&]() -> const Ink& { return originals[random.below(u32(originals.size()))].ink; };
      IdeographReader& reader = readers_[worker];
      if (sample < characterCount) {
        const Original& original = originals[turns_[sample % turns_.size()]];
        reader.read(inAnotherHand(original.ink, random));
        table_.labels[sample] = original.label;
      } else {
        const Ink &first = any(), &second = any();
        reader.read(badlyCut(first, second, random));
        table_.labels[sample] = u16(labels.size());
      }
      for (u32 i = 0; i < IdeographGroupCount; i++) std::ranges::copy(reader.vector(i), table_.groups[i].row(sample));
    });
    sampleCount_ += table_.count();
    return table_;
  }

  struct Original {
    u16 label;
    Ink ink;
  };
  std::vector<std::string> labels;
  std::vector<Original> originals;

 private:
  std::deque<IdeographReader> readers_;  ///< one for each worker
  std::vector<size_t> turns_;            ///< originals, as often as they count
  FeatureTable table_;
  u64 sampleCount_ = 0;
};

/// The product then centres the features itself. Were that left to the networks, their weights for the constant input
/// would grow too large for the bytes that they share with the others.
std::vector<FeatureBounds> measureBounds(const FeatureTable& table) {
  constexpr f32 Deviations = 2;  // between the mean and a bound
  std::vector<FeatureBounds> all;
  for (const FeatureTable::Group& group : table.groups) {
    FeatureBounds& bounds = all.emplace_back();
    for (const auto [mean, scale] : measureRanges(group, table.count())) {
      const auto stored = [](f32 value) { return i16(std::clamp(std::round(1024 * value), -32767.0f, 32767.0f)); };
      bounds.low.push_back(stored(mean - Deviations / scale));
      bounds.high.push_back(stored(mean + Deviations / scale));
    }
  }
  return all;
}

std::vector<JapaneseModel::Size> measureSizes(const Imitator& imitator) {
  std::vector<JapaneseModel::Size> sizes(imitator.labels.size());
  std::vector<f32> heights;
  for (const auto& [label, ink] : imitator.originals) {
    const Bounds bounds = boundsOf(ink);
    sizes[label] = {bounds.right - bounds.left, bounds.bottom - bounds.top};
    heights.push_back(sizes[label].height);
  }
  std::ranges::sort(heights);
  const f32 side = std::max(heights[heights.size() / 2], 1.0f);
  for (JapaneseModel::Size& size : sizes) size = {size.width / side, size.height / side};
  return sizes;
}

Ensemble::Report reportOn(const char* subject) {
  return [subject](u32 epoch, f64 loss) {
    std::printf("%s, epoch %u: loss %.3f\n", subject, epoch + 1, loss);
    std::fflush(stdout);
  };
}

}  // namespace

void trainJapanese(const std::filesystem::path& folder, u32 epochCount, const std::filesystem::path& out) {
  Imitator imitator(TrainingInk{.folder = folder}.read("japanese-train.txt"));
  const std::vector<FeatureBounds> bounds = measureBounds(imitator.next(true));
  imitator.useBounds(bounds);
  const size_t labelCount = imitator.labels.size(), clusterCount = std::min(ClusterCount, labelCount);

  const FeatureTable& samples = imitator.next(true);
  Ensemble characters(samples, HiddenCount, labelCount + 1, 1), clusters(samples, ClusterHiddenCount, clusterCount, 2);
  characters.train(
      {.epochCount = epochCount, .rate = 0.004f, .decay = 0.03f, .dropout = 0, .smoothing = 0},
      [&](u32) -> const FeatureTable& { return imitator.next(true); }, reportOn("characters"));

  const std::vector<u16> clusterOf = clusterLabels(characters, IdeographGroupCount, labelCount, clusterCount);
  const auto nextByCluster = [&](u32) -> const FeatureTable& {
    FeatureTable& table = imitator.next(false);
    for (u16& label : table.labels) label = clusterOf[label];
    return table;
  };
  clusters.train({.epochCount = 1 + epochCount / 4, .rate = 0.006f, .dropout = 0, .smoothing = 0}, nextByCluster,
                 reportOn("clusters"));

  clusters.adjust(ClusterSureness, {});

  // The members of a cluster get neighbouring labels: the product passes over a run of unwanted ones much faster.
  std::vector<u16> order(labelCount);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](u16 label) { return clusterOf[label]; });
  characters.reorderLabels(order);
  JapaneseModel model = {.bounds = bounds, .characters = &characters, .clusters = &clusters};
  model.members.resize(clusterCount);
  const std::vector<JapaneseModel::Size> sizes = measureSizes(imitator);
  for (const u16 label : order) {
    model.members[clusterOf[label]].push_back(u16(model.labels.size()));
    model.labels.push_back(imitator.labels[label]);
    model.sizes.push_back(sizes[label]);
  }
  saveModel(model, out);
}

}  // namespace tavorine::train
