// Collects what the networks shall learn from: what letters look like, alone and in words, what is no letter, and which
// strokes belong to the same one.
#pragma once

#include "train/letters/word_alignment.h"

namespace tavorine::train {

class TrainingSet {
 public:
  TrainingSet(std::vector<LabelledInk> characters, std::span<const LabelledInk> words);

  /// Adds labels for the pairs of letters that are most often written without a lift, and samples of them.
  void addJoinedLetters(std::span<const WordPieces> pieces, u32 pairCount, Random&);
  /// Takes the examples of words from these pieces, in place of those from earlier ones.
  void takeWords(std::span<const WordPieces> pieces, Random&);

  std::span<const LabelledInk> singleCharacters() const { return std::span(inks_).first(characterCount_); }
  std::span<const LabelledInk> inks() const { return inks_; }
  std::span<const std::string> labels() const { return labels_; }  ///< in the order of the networks' outputs
  /// The residual one for a text that is no label.
  u16 outputOf(std::string_view label) const { return train::outputOf(label, labels_); }
  /// The output for ink that has no label follows those of the labels.
  u16 residualOutput() const { return u16(labels_.size()); }

  std::span<const Example> wholeInks() const { return wholeInks_; }
  std::span<const Example> examples() const { return examples_; }  ///< whole inks and all others
  std::span<const StrokePair> pairs() const { return pairs_; }

 private:
  void takePartsOfCharacters();
  void takeWord(const WordPieces&, Random&);

  u32 characterCount_;
  std::vector<LabelledInk> inks_;  ///< single characters, words, joined letters
  std::vector<std::string> labels_;
  std::vector<Example> wholeInks_, examples_;
  std::vector<StrokePair> pairs_;
};

}  // namespace tavorine::train
