/*
 * Splits the strokes of each word among the letters of its known text by dynamic programming. The
 * constructor learns from single characters how many strokes a label usually takes. Then align has
 * the networks score all short runs of all words in one table, and alignWord looks up its rows
 * there by a fixed layout, adds the stroke costs and picks the cheapest path. The pieces view the
 * labels of the words passed in, which must outlive them.
 */
#include "train/letters/word_alignment.h"

#include <algorithm>

namespace tavorine::train {

namespace {

constexpr f32 CostOfUnseparated = 3;  ///< for each letter of a stroke that holds several
constexpr f32 CostOfExtraStroke = 6;  ///< such as a dot that was set after the word
constexpr u32 MostUnseparated = 30;

}  // namespace

WordAligner::WordAligner(ExampleReader& reader, std::span<const std::string> labels,
                         std::span<const LabelledInk> characters)
    : reader_(reader), labels_(labels), strokeCosts_(labels.size()) {
  // Each number of strokes from 1 to 5 starts with a count of 1, so none becomes impossible. With
  // 15 samples, 12 of them in one stroke, that costs -log(13/20) = 0.43 and an unseen number
  // -log(1/20) = 3. A label without samples pays log 5 for any number.
  std::vector<f32> totals(labels.size(), LongestLetter);
  for (auto& costs : strokeCosts_) costs.fill(1);
  for (const LabelledInk& character : characters) {
    // Every character's label must be among the labels, as its output is used as an index.
    const size_t output = outputOf(character.label, labels);
    totals[output]++;
    strokeCosts_[output][std::min<size_t>(character.strokes.size(), LongestLetter)]++;
  }
  for (size_t output = 0; output < labels.size(); output++) {
    for (f32& cost : strokeCosts_[output]) cost = -std::log(cost / totals[output]);
  }
}

std::vector<WordPieces> WordAligner::align(Ensemble& ensemble, std::span<const LabelledInk> words) {
  std::vector<Example> runs;
  std::vector<size_t> firstRuns;
  for (u32 ink = 0; ink < words.size(); ink++) {
    firstRuns.push_back(runs.size());
    const u32 count = u32(words[ink].strokes.size());
    for (u32 first = 0; first < count; first++) {
      for (u32 length = 1; length <= LongestLetter; length++) {
        // Each stroke gets exactly LongestLetter runs, cut off and repeated near the end of the
        // word, so that a row can be found by arithmetic.
        runs.push_back({ink, u16(first), u16(std::min(first + length, count)), 0});
      }
    }
  }
  FeatureTable table;
  reader_.read(words, runs, 0, 0, table);
  const Matrix scores = ensemble.score(table);
  std::vector<WordPieces> found;
  for (u32 ink = 0; ink < words.size(); ink++) {
    found.push_back({ink, alignWord(words[ink], scores, firstRuns[ink])});
  }
  return found;
}

/// The cheapest way to give all letters to all strokes, in their order.
std::vector<Piece> WordAligner::alignWord(const LabelledInk& word, const Matrix& scores, size_t firstScore) const {
  const u32 strokeCount = u32(word.strokes.size()), letterCount = u32(word.label.size());
  struct Step {
    // Marks a state that has not been reached; its zero strokes tell the walk back that there is
    // no path.
    f32 cost = 1e9f;
    u32 strokes = 0, letters = 0;  ///< taken by the last piece
  };
  std::vector<Step> steps((strokeCount + 1) * (letterCount + 1));
  const auto at = [&](u32 strokes, u32 letters) -> Step& { return steps[strokes * (letterCount + 1) + letters]; };
  at(0, 0).cost = 0;
  // Every offer takes at least one stroke, so all costs in this row are final when they are read.
  for (u32 stroke = 0; stroke < strokeCount; stroke++) {
    for (u32 letter = 0; letter <= letterCount; letter++) {
      const f32 before = at(stroke, letter).cost;
      const auto offer = [&](u32 strokes, u32 letters, f32 cost) {
        Step& step = at(stroke + strokes, letter + letters);
        if (before + cost < step.cost) step = {before + cost, strokes, letters};
      };
      offer(1, 0, CostOfExtraStroke);
      for (u32 letters = 2; letters <= std::min(letterCount - letter, MostUnseparated); letters++) {
        offer(1, letters, CostOfUnseparated * f32(letters));
      }
      for (u32 letters = 1; letters <= std::min(letterCount - letter, 2u); letters++) {
        const size_t output = outputOf(std::string_view(word.label).substr(letter, letters), labels_);
        if (output == labels_.size()) continue;
        for (u32 strokes = 1; strokes <= std::min(LongestLetter, strokeCount - stroke); strokes++) {
          // For three strokes from stroke 2 on, the row is 2 * 5 + 3 - 1 = 12 after the word's
          // first.
          const f32 score = scores.row(firstScore + stroke * LongestLetter + strokes - 1)[output];
          // The score counts once per stroke, so that a long piece has no advantage over several
          // short ones that cover the same strokes.
          offer(strokes, letters, strokeCosts_[output][strokes] - f32(strokes) * score);
        }
      }
    }
  }
  std::vector<Piece> pieces;
  for (u32 stroke = strokeCount, letter = letterCount; stroke > 0;) {
    const Step& step = at(stroke, letter);
    // No way fits, for example when one stroke would have to hold more than MostUnseparated
    // letters.
    if (step.strokes == 0) return {};
    const u32 first = stroke - step.strokes, firstLetter = letter - step.letters;
    // The cost of this piece alone is the difference of two totals: 9.5 after it and 7 before it
    // make 2.5.
    pieces.push_back({u16(first), u16(stroke), std::string_view(word.label).substr(firstLetter, step.letters),
                      step.cost - at(first, firstLetter).cost});
    stroke = first;
    letter = firstLetter;
  }
  std::ranges::reverse(pieces);
  return pieces;
}

}  // namespace tavorine::train
