// The best reading of a run, word by word: what else each word might be, and which input it was read from.
#pragma once

#include "host/engine.h"
#include "tavorine/source_range.h"

namespace tavorine::host {

/// A word, or what lies between two: blanks, or no text at all, as before a full stop.
struct Word {
  std::string text;
  std::vector<Candidate> alternatives;  ///< the best first; `text` is usually among them
  std::vector<ResultItem> input;        ///< of what lies between two words: points of both
};

/// The words of `candidates(recognizer)`, with `Option66Property` 1 those of `candidates(recognizer, 1)`. Empty when
/// there is no result; the engine's last error tells why.
std::vector<Word> wordsOfBestReading(Engine&, Object& recognizer);

}  // namespace tavorine::host
