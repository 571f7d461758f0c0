// The makers of the shipped files, one folder each. They throw std::runtime_error when something fails.
#pragma once

#include "train/training_ink.h"

namespace tavorine::train {

/// Isolated characters and separate letters, for the alphabetic ink classifier.
void trainLetters(const TrainingInk&, const std::filesystem::path& out);

/// The bundle for free handwriting.
void trainWords(const TrainingInk&, u32 epochCount, const std::filesystem::path& out);
/// The networks of a trained bundle with the settings that the trainer has now.
void retuneWords(const std::filesystem::path& trained, const std::filesystem::path& out);

/// Kanji and kana, for the ideographic ink classifier.
void trainJapanese(const std::filesystem::path& inkFolder, u32 epochCount, const std::filesystem::path& out);

/// Language, lexicon and a model of letters, from a list of words with their counts in a billion. With a list of pairs
/// of words the lexicon also knows which words like to follow each other.
void buildEnglish(const std::filesystem::path& wordList, const std::filesystem::path& wordPairs,
                  const std::filesystem::path& out);
/// Files of numbers with marks and of initials, put together from isolated characters of one writer each.
void makeNumbers(const std::filesystem::path& characters, const std::filesystem::path& folder);

}  // namespace tavorine::train
