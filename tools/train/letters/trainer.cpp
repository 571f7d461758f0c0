// Trains the model of the alphabetic ink classifier, in a few minutes.
#include <algorithm>
#include <cmath>
#include <cstdio>

#include "train/letters/model_file.h"
#include "train/letters/training_set.h"
#include "train/trainers.h"

namespace tavorine::train {

namespace {

// An upper limit: if the words show fewer distinct pairs, fewer labels are added.
constexpr u32 JoinedPairCount = 100;
constexpr f32 Distortion = 1;

void report(u32 epoch, f64 loss) {
  std::printf("  round %u, loss %.4f\n", epoch + 1, loss);
  std::fflush(stdout);
}

class Trainer {
 public:
  Trainer(std::vector<LabelledInk> characters, std::vector<LabelledInk> words)
      : words_(std::move(words)), set_(std::move(characters), words_) {}

  void run(const std::filesystem::path& out) {
    // First networks that know isolated characters find the letters in words. They learn from those and look again.
    std::printf("isolated characters\n");
    // takeWords has not run yet, so examples() is still empty and this round learns from the whole
    // characters alone.
    Ensemble first = trainOn(set_.wholeInks(), 192, 10);
    std::vector<WordPieces> pieces = findLetters(first);
    // This adds labels and so moves the residual output. It must come before takeWords, or the
    // examples would carry the old number.
    set_.addJoinedLetters(pieces, JoinedPairCount, random_);
    set_.takeWords(pieces, random_);
    std::printf("letters of words\n");
    Ensemble second = trainOn(set_.examples(), 192, 10);
    set_.takeWords(findLetters(second), random_);

    std::printf("pairs of strokes\n");
    FeatureTable pairTable;
    reader_.readPairs(set_.inks(), set_.pairs(), pairTable);
    Ensemble pairs(pairTable, 32, 2, 2);
    pairs.train(
        {.epochCount = 15, .dropout = 0, .smoothing = 0}, [&](u32) -> const FeatureTable& { return pairTable; },
        report);
    pairs.adjust(0.5f, {});

    std::printf("the final networks\n");
    Ensemble letters = trainOn(set_.examples(), 384, 50);
    std::printf("confidences\n");
    const std::vector<Matrix> confidences = letters.learnConfidences(5, distorted(set_.examples()));
    letters.adjust(0.6f, caseOffsets());
    saveModel({.labels = set_.labels(),
               .letters = &letters,
               .confidences = confidences,
               .pairs = &pairs,
               .longestLetter = WordAligner::LongestLetter},
              out);
  }

 private:
  Ensemble trainOn(std::span<const Example> examples, size_t hiddenCount, u32 epochCount) {
    // The plain table serves to set up the ensemble. Training then refills table_, so its contents
    // are not to be relied on afterwards.
    reader_.read(set_.inks(), examples, 0, 0, table_);
    Ensemble ensemble(table_, hiddenCount, set_.labels().size() + 1, 1);
    ensemble.train({.epochCount = epochCount}, distorted(examples), report);
    return ensemble;
  }
  // The returned function holds a view of the examples, so the set must not take words again while
  // it is in use. Each call overwrites the one shared table, and with it the result of the call
  // before.
  Ensemble::PrepareEpoch distorted(std::span<const Example> examples) {
    return [this, examples](u32 epoch) -> const FeatureTable& {
      reader_.read(set_.inks(), examples, Distortion, epoch + 1, table_);
      return table_;
    };
  }

  // The aligner is made anew for each search because its costs are sized by the labels, and those
  // grow between the two searches.
  std::vector<WordPieces> findLetters(Ensemble& ensemble) {
    return WordAligner(reader_, set_.labels(), set_.singleCharacters()).align(ensemble, words_);
  }

  /// Some capitals are only larger than their small letters. The networks do not see sizes, so they go by what is
  /// frequent; the classifier, which compares sizes, would hardly be heard.
  std::vector<f32> caseOffsets() const {
    constexpr std::string_view alikeInBothCases = "ckopsuvwxyz";
    // The gap in frequency is closed by this share, half on each side. With 400 small letters and
    // 100 capitals the offsets are 0.3 * log(0.25) = -0.42 and +0.42. Neither count is 0, since
    // each label comes from at least one whole character.
    constexpr f32 ForgottenShare = 0.6f;
    std::vector<f32> counts(set_.labels().size() + 1), offsets(set_.labels().size());
    for (const Example& example : set_.examples()) counts[example.label]++;
    for (const char letter : alikeInBothCases) {
      const u16 small = set_.outputOf({&letter, 1});
      const char otherCase = char(letter ^ 0x20);
      const u16 capital = set_.outputOf({&otherCase, 1});
      // A letter that is no label gets the residual output, which equals offsets.size(), so both
      // cases must have labels.
      if (std::max(small, capital) >= offsets.size()) continue;
      offsets[small] = ForgottenShare / 2 * std::log(counts[capital] / counts[small]);
      offsets[capital] = -offsets[small];
    }
    return offsets;
  }

  // Declared before set_, whose constructor reads it. The pieces found by the aligner refer to the
  // texts in here, so these must stay unchanged during a run.
  std::vector<LabelledInk> words_;
  TrainingSet set_;
  ExampleReader reader_;
  FeatureTable table_;
  Random random_{5};
};

}  // namespace

void trainLetters(const TrainingInk& ink, const std::filesystem::path& out) {
  std::vector<LabelledInk> words = ink.read("words-train.txt");
  for (LabelledInk& line : ink.read("lines-train.txt")) {
    // The aligner has to give every character of the text to some stroke, and a space has none.
    std::erase(line.label, ' ');
    words.push_back(std::move(line));
  }
  Trainer(ink.read("characters-train.txt"), std::move(words)).run(out);
}

}  // namespace tavorine::train
