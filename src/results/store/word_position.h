// The words that may stand at one place of a text: one for each candidate that passes here, and what the decoder adds
// when somebody first looks at the place.
#pragma once

#include "results/store/word.h"

namespace tavorine {

class LabelHelper629 : public Object {
 public:
  static constexpr u32 typeId = TypeId::WordPosition;
  using Arguments = void(i32 first, i32 last);

  LabelHelper629() : Object{} {}
  LabelHelper629(i32 first, i32 last) : Object{}, range{first, last} {}
  bool init(Context&, i32 first, i32 last) {
    range = {first, last};
    return true;
  }

  KeyRange range{};
  u8 complete = 0;  ///< the decoder has been asked for its words
  Array<LabelHelper630, GrowBySteps<10>> words;
  f32 score = -1;  ///< -1: none
  ResultItems items;

  /// Adds a copy of the word with its keys in reading order; `byInk` puts digits in the order in which they stand on
  /// the paper. Gives its index, or -1 without memory.
  i32 addWordAlternative(Context&, LabelHelper627& store, const LabelHelper630& word, bool byInk);
  /// Turns the scores of the words of the tree's present pass into shares, and takes repeated words out (score -1).
  void rankWordAlternatives(Context&, LabelHelper627& store);
  /// Distinct words, the first pass's before the second's, the best first.
  i32 orderWordAlternatives(Context&, const LabelHelper627& store, i32 chosen, AlternativeOrder& order) const;

  struct Statics {
    i32 (*addWordAlternative)(Context&, LabelHelper629*, LabelHelper627&, const LabelHelper630&, u8 byInk);
    void (*rankWordAlternatives)(Context&, LabelHelper629*, LabelHelper627&);
    i32 (*orderWordAlternatives)(Context&, LabelHelper629*, const LabelHelper627&, i32 chosen, AlternativeOrder&);
  };
  static const Statics statics;
};

}  // namespace tavorine
