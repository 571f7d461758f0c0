// Finds the letters in the ink of words whose text is known, so that networks also learn from joined-up neighbours and
// from ink that is no letter at all.
#pragma once

#include "train/letters/examples.h"

namespace tavorine::train {

/// A run of strokes that is a letter of the word, or one that holds several letters or none.
struct Piece {
  u16 first, end;
  std::string_view letters;
  f32 cost;
};

struct WordPieces {
  u32 ink;
  std::vector<Piece> pieces;
};

class WordAligner {
 public:
  WordAligner(ExampleReader& reader, std::span<const std::string> labels, std::span<const LabelledInk> characters);

  /// By what the networks think of each run of strokes.
  std::vector<WordPieces> align(Ensemble&, std::span<const LabelledInk> words);

  static constexpr u32 LongestLetter = 5;  ///< in strokes

 private:
  std::vector<Piece> alignWord(const LabelledInk& word, const Matrix& scores, size_t firstScore) const;

  ExampleReader& reader_;
  std::span<const std::string> labels_;
  std::vector<std::array<f32, LongestLetter + 1>> strokeCosts_;  ///< for each label and number of strokes
};

}  // namespace tavorine::train
