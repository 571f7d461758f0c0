// Makes what a recognizer needs to read words and lines out of a list of words: a lexicon, and a language, without
// which no word follows another. The engine must have loaded the component. What fails throws std::runtime_error.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "host/engine.h"

namespace tavorine {

struct CountedWord {
  std::string word;
  u64 count;         ///< 0: the list has none
  u8 wordClass = 0;  ///< see ClassSequence
};

/// UTF-8, a word a line, with or without a tab and a count after it. Empty lines are left out. Where a line has more
/// words, tabs stay between them.
std::vector<CountedWord> readWordList(const std::filesystem::path&, u32 wordsInLine = 1);

/// What it costs that a word is rare. Costs are in units of -ln p, p being the word's share of all counts.
struct WordWeights {
  f32 weight = 0.3f;            ///< beside what the ink costs
  f32 common = -9, rare = -17;  ///< ln p from which on a word costs nothing, and no more
};

/// Which classes of words like to follow each other.
struct ClassSequence {
  u16 classCount = 0;
  std::vector<f32> gains = {};  ///< how much more a word of class b is worth after one of a, at a * classCount + b
};

/// A compiled lexicon. Without counts all words are alike. Classes weigh as much as counts.
host::Object compileWordList(host::Engine&, std::span<const CountedWord>, const WordWeights& = {},
                             const ClassSequence& = {});

/// `name` is a locale such as "en_US".
host::Object makeLanguage(host::Engine&, std::string_view name);

/// A stored resource, or else a list of words.
host::Object loadLexicon(host::Engine&, const std::filesystem::path&);

}  // namespace tavorine
