// Ink that nobody wrote: words as other writers might have written them, and words put together from characters.
#pragma once

#include <map>

#include "labelled_ink.h"
#include "train/random.h"

namespace tavorine::train {

/// Stretches, slants, turns and bends a word or a line whose small letters are about 100 units high.
void distortWriting(std::vector<Stroke>&, f32 strength, Random&);

/// Real words hold few digits, capitals and marks. This sets isolated characters of one writer side by side.
class WordMaker {
 public:
  explicit WordMaker(std::span<const LabelledInk> characters);
  /// Without a text it makes one up.
  LabelledInk make(Random&, const std::string& text = {}) const;
  /// Sets a full stop, a comma or the like behind real writing, if its last letter shows where the line is.
  void addClosingMark(LabelledInk&, Random&) const;

 private:
  using Samples = std::map<char, std::vector<const LabelledInk*>>;
  const LabelledInk& sampleOf(char, const Samples& preferred, Random&) const;

  Samples ofAll_;
  std::vector<Samples> byWriter_;
};

}  // namespace tavorine::train
