/*
 * Builds the labels and the runs of strokes that the networks learn from. Single characters come
 * first among the inks and the words follow, so that word n of an alignment is ink characterCount_
 * + n; joined samples go to the end and leave these numbers valid. Whole inks are kept in a list
 * of their own, and takeWords starts from it each time, then adds parts of characters and runs
 * within words. What a run counts as depends on the pieces of the alignment and their costs.
 */
#include "train/letters/training_set.h"

#include <algorithm>
#include <map>

#include "train/letters/joined_letters.h"

namespace tavorine::train {

namespace {

constexpr u32 LongestLetter = WordAligner::LongestLetter;
constexpr f32 WorstPiece = 8;          ///< pieces that cost more are taken for nothing
constexpr f32 ShareOfLongRuns = 0.3f;  ///< runs of many strokes are hardly ever taken for a letter
constexpr u32 JoinedSampleCount = 150;

}  // namespace

TrainingSet::TrainingSet(std::vector<LabelledInk> characters, std::span<const LabelledInk> words)
    : characterCount_(u32(characters.size())), inks_(std::move(characters)) {
  // The place in the sorted list without duplicates is the number of the output, so the labels
  // must be complete before outputOf is asked below.
  for (const LabelledInk& ink : inks_) labels_.push_back(ink.label);
  std::ranges::sort(labels_);
  labels_.erase(std::unique(labels_.begin(), labels_.end()), labels_.end());
  for (u32 ink = 0; ink < characterCount_; ink++) {
    wholeInks_.push_back({ink, 0, u16(inks_[ink].strokes.size()), outputOf(inks_[ink].label)});
  }
  inks_.insert(inks_.end(), words.begin(), words.end());
}

void TrainingSet::addJoinedLetters(std::span<const WordPieces> pieces, u32 pairCount, Random& random) {
  std::map<std::string, u32> counts;
  for (const WordPieces& word : pieces) {
    for (const Piece& piece : word.pieces) {
      // Both letters need a label of their own, since the samples are put together from single
      // characters.
      const auto isLetter = [&](char c) {
        return ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z')) && outputOf({&c, 1}) != residualOutput();
      };
      if (piece.letters.size() == 2 && std::ranges::all_of(piece.letters, isLetter)) {
        counts[std::string(piece.letters)]++;
      }
    }
  }
  std::vector<std::pair<u32, std::string>> order;
  for (const auto& [pair, count] : counts) order.emplace_back(count, pair);
  // Equal counts are ordered by text, backwards, so the choice at the limit is the same in every
  // run: of "on" and "th" with 12 each, "th" comes first.
  std::ranges::sort(order, std::greater());
  order.resize(std::min<size_t>(order.size(), pairCount));
  std::vector<std::string> pairs;
  for (const auto& [count, pair] : order) pairs.push_back(pair);
  // Appended without sorting, so that earlier outputs keep their numbers. With 80 labels and 100
  // pairs the new ones are 80 to 179, and the residual output moves from 80 to 180.
  labels_.insert(labels_.end(), pairs.begin(), pairs.end());

  for (LabelledInk& ink : joinLetters(singleCharacters(), pairs, JoinedSampleCount, random)) {
    const size_t strokeCount = ink.strokes.size();
    if (strokeCount > LongestLetter) continue;
    wholeInks_.push_back({u32(inks_.size()), 0, u16(strokeCount), outputOf(ink.label)});
    inks_.push_back(std::move(ink));
  }
}

void TrainingSet::takeWords(std::span<const WordPieces> pieces, Random& random) {
  examples_ = wholeInks_;
  pairs_.clear();
  takePartsOfCharacters();
  for (const WordPieces& word : pieces) takeWord(word, random);
}

// A character of three strokes gives five residual runs (three single strokes, two neighbouring
// pairs) and three stroke pairs that belong together. One with a single stroke gives nothing.
void TrainingSet::takePartsOfCharacters() {
  for (u32 ink = 0; ink < characterCount_; ink++) {
    const u32 strokeCount = u32(inks_[ink].strokes.size());
    for (u32 first = 0; first < strokeCount; first++) {
      for (u32 end = first + 1; end <= strokeCount; end++) {
        if (end - first < strokeCount) examples_.push_back({ink, u16(first), u16(end), residualOutput()});
        if (end < std::min(strokeCount, first + LongestLetter)) pairs_.push_back({ink, u16(first), u16(end), 1});
      }
    }
  }
}

/// Every run of strokes is an example, except where it is not clear what the strokes are.
void TrainingSet::takeWord(const WordPieces& word, Random& random) {
  const u32 ink = characterCount_ + word.ink, strokeCount = u32(inks_[ink].strokes.size());
  struct StrokeFacts {
    const Piece* piece = nullptr;
    u16 output = 0;  ///< of the piece
    bool isClear = false;
  };
  // Strokes that no piece covers stay unclear, so a word whose alignment failed adds nothing.
  std::vector<StrokeFacts> facts(strokeCount);
  for (const Piece& piece : word.pieces) {
    const u16 output = outputOf(piece.letters);
    const bool hasLabel = output != residualOutput() && piece.cost < WorstPiece;
    for (u32 stroke = piece.first; stroke < piece.end; stroke++) {
      // A piece with several letters but no usable label is still clear: it is surely not one
      // letter. An extra stroke or a costly single letter could be anything and stays unclear.
      facts[stroke] = {&piece, hasLabel ? output : residualOutput(), hasLabel || piece.letters.size() > 1};
    }
  }
  for (u32 first = 0; first < strokeCount; first++) {
    const StrokeFacts& start = facts[first];
    // The run ends at the first unclear stroke, so start.piece is never null inside the loop.
    for (u32 end = first + 1; end <= std::min(strokeCount, first + LongestLetter) && facts[end - 1].isClear; end++) {
      if (end < std::min(strokeCount, first + LongestLetter) && facts[end].isClear) {
        pairs_.push_back({ink, u16(first), u16(end), start.piece == facts[end].piece});
      }
      const bool isPiece = start.piece->first == first && start.piece->end == end;
      if (isPiece && start.output != residualOutput()) {
        examples_.push_back({ink, u16(first), u16(end), start.output});
      } else if (end - first <= 2 || random.share() < ShareOfLongRuns) {
        examples_.push_back({ink, u16(first), u16(end), residualOutput()});
      }
    }
  }
}

}  // namespace tavorine::train
