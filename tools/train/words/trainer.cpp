// Trains the networks of the bundle from words whose text is known but not where their letters are.
//
// Every node of a sample's lattice is scored. Over the paths that spell the text each node gets a share in being each
// letter, and over all paths another. The networks learn to move the second towards the first (maximum mutual
// information), and a little to call everything off the true paths "no character". Nobody cuts letters out by hand: at
// first a rough idea of their widths has to do, on short words.
#include <algorithm>
#include <cstdio>
#include <numeric>

#include "train/parallel.h"
#include "train/trainers.h"
#include "train/words/feature_reader.h"
#include "train/words/made_ink.h"

namespace tavorine::train {

namespace {

constexpr size_t HiddenCounts[SourceCount] = {1536, 1024};
constexpr size_t SamplesPerStep = 24;
constexpr size_t MadeWordsPerEpoch = 3000, CharactersPerEpoch = 3000;
constexpr size_t NoCharacter = Labels.size();  ///< the last output
/// How much a network learns from its own errors, in place of those of all together.
constexpr f32 OwnShare = 0.5f;
constexpr f32 Rate = 0.003f, Decay = 0.05f;

/// What an epoch learns from, and how.
struct Stage {
  size_t longestText;
  f32 nodeLoss;      ///< how much each node counts on its own
  f32 offPathLoss;   ///< and of that, where it is no letter
  f32 sequenceLoss;  ///< how much the paths count
  bool guessesWidths;
};
constexpr Stage FirstSteps = {5, 1, 0.1f, 0, true}, Settling = {7, 1, 1, 0, true};
constexpr Stage Learning = {SIZE_MAX, 0.1f, 1, 1, false};

/// The nodes of a sample that a network has something to learn from, a row each.
struct Lesson {
  Matrix inputs, errors;
};
struct Lessons {
  Lesson of[SourceCount];
  f64 loss = 0;
  size_t letterCount = 0;  ///< 0: no path spells the text
};

std::vector<Letter> lettersOf(std::string_view text) {
  std::vector<Letter> letters;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] != ' ') letters.push_back({u16(Labels.find(text[i])), i > 0 && text[i - 1] == ' '});
  }
  return letters;
}

bool canBeSpelt(const LabelledInk& ink) {
  return std::ranges::all_of(ink.label, [](char c) { return c == ' ' || Labels.find(c) != Labels.npos; });
}

/// Favours the nodes that are about as wide as the letter usually is.
void weighByWidth(const InkLattice& lattice, Matrix& weights) {
  constexpr std::string_view wide = "mwMW", narrow = "ijlI1!'(),.:;";
  for (size_t label = 0; label < Labels.size(); label++) {
    const f32 usual = wide.find(Labels[label]) != wide.npos       ? 1.6f
                      : narrow.find(Labels[label]) != narrow.npos ? 0.6f
                                                                  : 1.1f;
    for (size_t node = 0; node < lattice.nodeCount(); node++) {
      const f32 off = std::log((lattice.nodeWidths[node] + 0.3f) / (usual + 0.3f));
      weights.row(node)[label] *= std::exp(-3 * off * off);
    }
  }
}

void appendRow(Matrix& to, const f32* row, size_t width) {
  to.resize(to.rows + 1, width);
  std::copy_n(row, width, to.row(to.rows - 1));
}

/// What one thread needs to turn a sample into lessons.
class Reader {
 public:
  const SampleFeatures* features(const std::vector<Stroke>& strokes) {
    return product_.read(strokes, sample_) ? &sample_ : nullptr;
  }

  /// From the sample that `features` read last. The letters are placed by all networks together, as they will be read.
  Lessons lessons(std::span<const FrozenPerceptron> networks, std::span<const std::vector<InputRange>> ranges,
                  std::span<const Letter> text, const Stage& stage, Random& random) {
    for (u32 source = 0; source < SourceCount; source++) score(source, networks[source], ranges[source]);
    together_ = outputs_[0];
    for (u32 source = 1; source < SourceCount; source++) {
      for (size_t i = 0; i < together_.values.size(); i++) together_.values[i] *= outputs_[source].values[i];
    }
    for (f32& weight : together_.values) weight = std::pow(weight, 1.0f / SourceCount);
    if (stage.guessesWidths) weighByWidth(sample_.lattice, together_);
    const f64 ofText = shareAmongText(sample_.lattice, text, together_, wanted_);
    const f64 ofAll = shareAmongAll(sample_.lattice, Labels.size(), together_, givenTogether_);
    if (!std::isfinite(ofText) || !std::isfinite(ofAll)) return {};

    Lessons lessons = {.loss = ofAll - ofText, .letterCount = text.size()};
    for (u32 source = 0; source < SourceCount; source++) {
      if (!std::isfinite(shareAmongAll(sample_.lattice, Labels.size(), outputs_[source], given_))) continue;
      for (size_t i = 0; i < given_.values.size(); i++) {
        given_.values[i] += (1 - OwnShare) * (givenTogether_.values[i] - given_.values[i]);
      }
      for (size_t node = 0; node < given_.rows; node++) addNode(source, node, stage, random, lessons.of[source]);
    }
    return lessons;
  }

 private:
  void score(u32 source, const FrozenPerceptron& network, std::span<const InputRange> ranges) {
    constexpr f32 LeastProbability = 1e-9f;  // keeps the products of a line within a double
    Matrix &inputs = sample_.inputs[source], &outputs = outputs_[source];
    for (size_t node = 0; node < inputs.rows; node++) {
      f32* row = inputs.row(node);
      for (size_t i = 0; i < ranges.size(); i++) row[i] = (row[i] - ranges[i].mean) * ranges[i].scale;
    }
    network.evaluate(inputs, hidden_, outputs);
    for (size_t node = 0; node < outputs.rows; node++) softmax({outputs.row(node), NoCharacter + 1});
    for (f32& output : outputs.values) output = std::max(output, LeastProbability);
  }

  void addNode(u32 source, size_t node, const Stage& stage, Random& random, Lesson& lesson) const {
    const Matrix& inputs = sample_.inputs[source];
    const f32 *outputs = outputs_[source].row(node), *wanted = wanted_.row(node), *given = given_.row(node);
    const f32 onPath = std::accumulate(wanted, wanted + NoCharacter, 0.0f);
    const f32 taken = std::accumulate(given, given + NoCharacter, 0.0f);
    const f32 offPath = stage.offPathLoss * (1 - onPath);
    f32 errors[paddedWidth(NoCharacter + 1)] = {}, size = 0;
    for (size_t c = 0; c <= NoCharacter; c++) {
      errors[c] = stage.nodeLoss * ((onPath + offPath) * outputs[c] - wanted[c] - (c == NoCharacter ? offPath : 0)) +
                  stage.sequenceLoss * (given[c] - wanted[c] - (taken - onPath) * outputs[c]);
      size += std::abs(errors[c]);
    }
    // Most nodes have next to no error. A few of those stand in for all.
    constexpr f32 SmallError = 0.1f;
    if (size < SmallError) {
      if (random.share() * SmallError >= size) return;
      for (f32& error : errors) error *= SmallError / size;
    }
    appendRow(lesson.inputs, inputs.row(node), inputs.width);
    appendRow(lesson.errors, errors, std::size(errors));
  }

  LatticeReader product_;
  SampleFeatures sample_;
  Matrix hidden_, outputs_[SourceCount], together_;
  Matrix wanted_, given_, givenTogether_;  ///< shares: among the paths of the text, and among all
};

class Trainer {
 public:
  explicit Trainer(const TrainingInk& ink)
      : characters_(ink.read("characters-train.txt")), maker_(characters_), readers_(workerCount()) {
    // The file of joined words is the largest by far, and has hardly any capitals and no marks: the others count twice.
    for (const char* name :
         {"words-train.txt", "lines-train.txt", "cursive-words-train.txt", "words-train.txt", "lines-train.txt"}) {
      std::ranges::copy_if(ink.read(name), std::back_inserter(writing_), canBeSpelt);
    }
    for (u32 source = 0; source < SourceCount; source++) {
      ranges_[source] = measureRanges(source);
      networks_.emplace_back(InputCounts[source], HiddenCounts[source], NoCharacter + 1, 0, Random(source));
    }
  }

  void run(u32 epochCount, const std::filesystem::path& out) {
    for (const Stage& stage : {FirstSteps, Settling}) learnEpoch(stage, Rate, Rate);
    // The rate holds for three tenths of the way and then falls to 0.
    const auto rateAt = [&](u32 epoch) { return Rate * std::min(1.0f, (1 - f32(epoch) / f32(epochCount)) / 0.7f); };
    for (u32 epoch = 0; epoch < epochCount; epoch++) learnEpoch(Learning, rateAt(epoch), rateAt(epoch + 1));
    saveBundle(networks_, ranges_, out);
  }

 private:
  std::vector<InputRange> measureRanges(u32 source) {
    constexpr size_t SampleCount = 500;
    constexpr f64 Damping = 0.15;  // keeps inputs that hardly vary from being blown up
    std::vector<f64> sums(InputCounts[source]), squares(sums.size());
    f64 count = 0;
    for (size_t i = 0; i < SampleCount; i++) {
      const SampleFeatures* sample = readers_[0].features(writing_[i * writing_.size() / SampleCount].strokes);
      for (size_t node = 0; sample && node < sample->lattice.nodeCount(); node++, count++) {
        const f32* row = sample->inputs[source].row(node);
        for (size_t j = 0; j < sums.size(); j++) sums[j] += row[j], squares[j] += row[j] * row[j];
      }
    }
    std::vector<InputRange> ranges;
    for (size_t j = 0; j < sums.size(); j++) {
      const f64 mean = sums[j] / count, deviation = std::sqrt(std::max(squares[j] / count - mean * mean, 0.0));
      ranges.push_back({f32(mean), f32(1 / (Damping + deviation))});
    }
    ranges[ConstantInputs[source]] = {0, 1};
    return ranges;
  }

  /// Null stands for a word that is made up when its turn comes.
  std::vector<const LabelledInk*> drawEpoch(const Stage& stage) {
    std::vector<const LabelledInk*> samples(MadeWordsPerEpoch);
    for (const LabelledInk& ink : writing_) {
      if (ink.label.size() <= stage.longestText) samples.push_back(&ink);
    }
    for (size_t i = 0; i < CharactersPerEpoch; i++) {
      samples.push_back(&characters_[random_.below(u32(characters_.size()))]);
    }
    for (u32 i = u32(samples.size()); i > 1; i--) std::swap(samples[i - 1], samples[random_.below(i)]);
    return samples;
  }

  Lessons readSample(Reader& reader, const LabelledInk* given, const Stage& stage, Random random) const {
    LabelledInk ink = given ? *given : maker_.make(random);
    distortWriting(ink.strokes, 0.5f + random.share(), random);
    if (!reader.features(ink.strokes)) return {};
    return reader.lessons(frozen_, ranges_, lettersOf(ink.label), stage, random);
  }

  void learn(u32 source, std::span<const Lessons> batch, f32 rate) {
    Perceptron& network = networks_[source];
    Matrix &inputs = network.inputs(), &errors = network.outputErrors();
    inputs.resize(0, inputs.width);
    errors.resize(0, errors.width);
    for (const Lessons& lessons : batch) {
      const Lesson& lesson = lessons.of[source];
      for (size_t row = 0; row < lesson.inputs.rows; row++) {
        appendRow(inputs, lesson.inputs.row(row), inputs.width);
        appendRow(errors, lesson.errors.row(row), errors.width);
      }
    }
    if (inputs.rows == 0) return;
    network.evaluate();
    network.improve({.rate = rate, .decay = Decay, .number = ++steps_[source]});
  }

  /// While the networks learn from one batch, the next is read with their weights of the step before. That keeps all
  /// cores busy, and the outcome does not depend on how many there are.
  void learnEpoch(const Stage& stage, f32 firstRate, f32 lastRate) {
    const std::vector<const LabelledInk*> samples = drawEpoch(stage);
    const u64 seed = u64(++epoch_) << 32;
    std::vector<Lessons> read, reading;
    f64 loss = 0, letterCount = 0, leftOut = 0;
    for (size_t first = 0; first < samples.size() + SamplesPerStep; first += SamplesPerStep) {
      const size_t done = std::min(first, samples.size());
      const f32 rate = std::lerp(firstRate, lastRate, f32(done) / f32(samples.size()));
      for (u32 s = 0; s < SourceCount; s++) frozen_[s] = {networks_[s].first.values, networks_[s].second.values};
      reading.assign(std::min(SamplesPerStep, samples.size() - done), {});
      forEachInParallel(SourceCount + reading.size(), [&](size_t job, u32 worker) {
        if (job < SourceCount) return learn(u32(job), read, rate);
        const size_t i = job - SourceCount;
        reading[i] = readSample(readers_[worker], samples[first + i], stage, Random(seed + first + i));
      });
      std::swap(read, reading);
      for (const Lessons& lessons : read) {
        loss += lessons.loss;
        letterCount += f64(lessons.letterCount);
        leftOut += lessons.letterCount == 0;
      }
    }
    std::printf("round %u: %zu samples, %.0f without a path; loss a letter %.4f\n", epoch_, samples.size(), leftOut,
                loss / letterCount);
    std::fflush(stdout);
  }

  std::vector<LabelledInk> characters_, writing_;
  WordMaker maker_;
  std::vector<Reader> readers_;
  std::vector<InputRange> ranges_[SourceCount];
  std::vector<Perceptron> networks_;
  FrozenPerceptron frozen_[SourceCount];
  u32 steps_[SourceCount] = {};
  u32 epoch_ = 0;
  Random random_{7};
};

}  // namespace

void trainWords(const TrainingInk& ink, u32 epochCount, const std::filesystem::path& out) {
  Trainer(ink).run(epochCount, out);
}

}  // namespace tavorine::train
