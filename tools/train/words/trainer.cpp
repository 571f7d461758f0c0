// Trains the networks of the bundle: first the small one of the first reading, then, on the ink that it has levelled,
// the large ones. This file chooses the samples and takes the steps; lessons.h tells what is learnt from a sample.
#include <algorithm>
#include <cstdio>
#include <deque>

#include "train/parallel.h"
#include "train/trainers.h"
#include "train/words/lessons.h"
#include "train/words/made_ink.h"

namespace tavorine::train {

namespace {

struct NetworkPlan {
  Source source;
  size_t hiddenCount;
};
constexpr NetworkPlan FirstNetworks[] = {{PenPath, 768}};
constexpr NetworkPlan MainNetworks[] = {{PenPath, 1792}, {DirectionGrid, 1280}};

constexpr size_t SamplesPerStep = 24;
constexpr size_t MadeWordsPerEpoch = 2500, CharactersPerEpoch = 2000;
/// A few writers gave most of the joined words. An epoch takes about so many of each at most.
constexpr u32 JoinedWordsPerWriter = 100;
constexpr f32 Rate = 0.003f, Decay = 0.04f;

/// What an epoch learns from, and how.
struct Stage {
  size_t longestText;
  Loss loss;
};
constexpr Stage FirstSteps = {5, {1, 0.1f, 0, true}}, Settling = {7, {1, 1, 0, true}};
constexpr Stage Learning = {SIZE_MAX, {0.1f, 1, 1, false}};

bool canBeSpelt(const LabelledInk& ink) {
  return std::ranges::all_of(ink.label, [](char c) { return c == ' ' || Labels.find(c) != Labels.npos; });
}

class Samples {
 public:
  explicit Samples(const TrainingInk& ink) : characters_(ink.read("characters-train.txt")), maker_(characters_) {
    // Lines are few, and have most of the marks: they count twice.
    for (const char* name : {"words-train.txt", "lines-train.txt", "lines-train.txt"}) {
      std::ranges::copy_if(ink.read(name), std::back_inserter(writing_), canBeSpelt);
    }
    std::ranges::copy_if(ink.read("cursive-words-train.txt"), std::back_inserter(joined_), canBeSpelt);
    for (const LabelledInk& word : joined_) joinedCounts_[word.writer]++;
  }

  std::span<const LabelledInk> writing() const { return writing_; }

  /// Null stands for a word that is made up when its turn comes.
  std::vector<const LabelledInk*> drawEpoch(size_t longestText, Random& random) const {
    std::vector<const LabelledInk*> drawn;
    for (const LabelledInk& ink : writing_) drawn.push_back(&ink);
    for (const LabelledInk& word : joined_) {
      if (random.below(joinedCounts_.at(word.writer)) < JoinedWordsPerWriter) drawn.push_back(&word);
    }
    std::erase_if(drawn, [&](const LabelledInk* ink) { return ink->label.size() > longestText; });
    drawn.resize(drawn.size() + MadeWordsPerEpoch);
    for (size_t i = 0; i < CharactersPerEpoch; i++)
      drawn.push_back(&characters_[random.below(u32(characters_.size()))]);
    for (u32 i = u32(drawn.size()); i > 1; i--) std::swap(drawn[i - 1], drawn[random.below(i)]);
    return drawn;
  }

  /// A drawn sample, as it has never been seen before.
  LabelledInk vary(const LabelledInk* drawn, Random& random) const {
    constexpr f32 MarkedShare = 0.06f;
    LabelledInk ink = drawn ? *drawn : maker_.make(random);
    if (drawn && random.share() < MarkedShare) maker_.addClosingMark(ink, random);
    distortWriting(ink.strokes, 0.5f + random.share(), random);
    return ink;
  }

 private:
  std::vector<LabelledInk> characters_, writing_, joined_;
  std::map<std::string, u32> joinedCounts_;
  WordMaker maker_;
};

class Trainer {
 public:
  Trainer(const Samples& samples, std::span<const NetworkPlan> plans, StoredBundle firstReading)
      : samples_(samples), firstReading_(std::move(firstReading)) {
    for (const auto& [source, hiddenCount] : plans) {
      learners_.emplace_back(source.inputCount, hiddenCount, OutputCount, 0, Random(source.id));
      networks_.push_back({source, learners_.back().frozen(), std::vector(source.inputCount, InputRange{0, 1})});
    }
    const StoredBundle untrained = storeBundle(networks_, firstReading_);
    for (u32 worker = 0; worker < workerCount(); worker++) makers_.emplace_back(untrained, networks_);
    for (size_t n = 0; n < networks_.size(); n++) measureRanges(n);
  }

  StoredBundle run(u32 epochCount) {
    for (const Stage& stage : {FirstSteps, Settling}) learnEpoch(stage, Rate, Rate);
    // The rate holds for three tenths of the way and then falls to 0.
    const auto rateAt = [&](u32 epoch) { return Rate * std::min(1.0f, (1 - f32(epoch) / f32(epochCount)) / 0.7f); };
    for (u32 epoch = 0; epoch < epochCount; epoch++) learnEpoch(Learning, rateAt(epoch), rateAt(epoch + 1));
    return storeBundle(networks_, firstReading_);
  }

 private:
  void measureRanges(size_t n) {
    constexpr size_t SampleCount = 500;
    constexpr f64 Damping = 0.15;  // keeps inputs that hardly vary from being blown up
    WordNetwork& network = networks_[n];
    const std::span<const LabelledInk> writing = samples_.writing();
    std::vector<f64> sums(network.source.inputCount), squares(sums.size());
    f64 count = 0;
    for (size_t i = 0; i < SampleCount; i++) {
      const SampleFeatures* sample = makers_[0].features(writing[i * writing.size() / SampleCount].strokes);
      for (size_t node = 0; sample && node < sample->lattice.nodeCount(); node++, count++) {
        const f32* row = sample->inputs[n].row(node);
        for (size_t j = 0; j < sums.size(); j++) sums[j] += row[j], squares[j] += row[j] * row[j];
      }
    }
    for (size_t j = 0; j < sums.size(); j++) {
      const f64 mean = sums[j] / count, deviation = std::sqrt(std::max(squares[j] / count - mean * mean, 0.0));
      if (j != network.source.constantInput) network.ranges[j] = {f32(mean), f32(1 / (Damping + deviation))};
    }
  }

  void learn(size_t n, std::span<const Lessons> batch, f32 rate) {
    Perceptron& learner = learners_[n];
    Matrix &inputs = learner.inputs(), &errors = learner.outputErrors();
    inputs.resize(0, inputs.width);
    errors.resize(0, errors.width);
    std::vector<const f32*> hiddenFactors;
    for (const Lessons& lessons : batch) {
      if (lessons.ofNetworks.empty()) continue;
      const Lesson& lesson = lessons.ofNetworks[n];
      for (size_t row = 0; row < lesson.inputs.rows; row++) {
        inputs.append({lesson.inputs.row(row), inputs.width});
        errors.append({lesson.errors.row(row), errors.width});
        hiddenFactors.push_back(lesson.hiddenFactors[row]);
      }
    }
    if (inputs.rows == 0) return;
    learner.evaluateHidden(hiddenFactors);
    learner.improve({.rate = rate, .decay = Decay, .number = step_});
  }

  /// While the networks learn from one batch, the next is read with their weights of the step before. That keeps all
  /// cores busy, and the outcome does not depend on how many there are.
  void learnEpoch(const Stage& stage, f32 firstRate, f32 lastRate) {
    const std::vector<const LabelledInk*> drawn = samples_.drawEpoch(stage.longestText, random_);
    const u64 seed = u64(++epoch_) << 32;
    std::vector<Lessons> read, reading;
    f64 loss = 0, letterCount = 0, leftOut = 0;
    for (size_t first = 0; first < drawn.size() + SamplesPerStep; first += SamplesPerStep) {
      const size_t done = std::min(first, drawn.size());
      const f32 rate = std::lerp(firstRate, lastRate, f32(done) / f32(drawn.size()));
      reading.assign(std::min(SamplesPerStep, drawn.size() - done), {});
      step_ += !read.empty();
      forEachInParallel(learners_.size() + reading.size(), [&](size_t job, u32 worker) {
        if (job < learners_.size()) return learn(job, read, rate);
        const size_t i = job - learners_.size();
        Random random(seed + first + i);
        reading[i] = makers_[worker].lessons(networks_, samples_.vary(drawn[first + i], random), stage.loss, random);
      });
      for (size_t n = 0; n < networks_.size(); n++) networks_[n].weights = learners_[n].frozen();
      std::swap(read, reading);
      for (const Lessons& lessons : read) {
        loss += lessons.loss;
        letterCount += f64(lessons.letterCount);
        leftOut += lessons.ofNetworks.empty();
      }
    }
    std::printf("round %u: %zu samples, %.0f without a path; loss a letter %.4f\n", epoch_, drawn.size(), leftOut,
                loss / letterCount);
    std::fflush(stdout);
  }

  const Samples& samples_;
  StoredBundle firstReading_;
  std::vector<Perceptron> learners_;
  std::vector<WordNetwork> networks_;  ///< as the learners were after the last step
  std::deque<LessonMaker> makers_;
  u32 step_ = 0, epoch_ = 0;
  Random random_{7};
};

}  // namespace

void trainWords(const TrainingInk& ink, u32 epochCount, const std::filesystem::path& out) {
  const Samples samples(ink);
  const StoredBundle firstReading = Trainer(samples, FirstNetworks, {}).run(epochCount / 3 + 1);
  saveBundle(Trainer(samples, MainNetworks, firstReading).run(epochCount), out);
}

}  // namespace tavorine::train
