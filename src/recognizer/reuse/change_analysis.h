// What has changed between two runs: which nodes of the new lattice were there before, and which words of the last
// result still stand.
#pragma once

#include "recognizer/reuse/workspace.h"

namespace tavorine {

/// A word of the last result. Entry 0 of a list of them, and the blanks between words, have no positions.
struct WordSpan {
  i32 start = -1, end = -1;  ///< its first and last position in the previous snapshot
  bool kept = false;         ///< it stands unchanged in the current one,
  i32 shift = 0;             ///< so many positions later
};

/// Pairs the nodes of `current` with those of `previous` that have the same input and about the same size, and counts
/// the leading positions that are unchanged. `previous` has its candidates. O(n log n) in the nodes.
bool matchWorkspaces(Context&, DecoderWorkspace& current, DecoderWorkspace& previous);

/// After the match. A word has changed when ink has come into it or gone from it, or when its nodes are in another
/// order. It stays open then, as do the words that the search can join with it: their nodes offer all labels again. The
/// others are `kept`. `reach` tells for each old position how far back its open words began; without it no word is
/// kept. Linear in the hypotheses, quadratic in the words.
bool markChangedWords(Context&, DecoderWorkspace& current, DecoderWorkspace& previous, std::span<WordSpan> words,
                      const std::span<const i32>* reach, i32 margin);

}  // namespace tavorine
