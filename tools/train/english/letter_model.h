// Which letter follows which in words that a lexicon lacks: a Markov chain of variable order. Each label is a state.
// Further states remember the label before as well, for those pairs where that tells most about the next ("th", "qu", a
// capital that begins a word), and marks within numbers that a digit came before. All pairs would not fit: the stored
// form has a cost from each state to each.
#pragma once

#include <span>

#include "train/words/model_file.h"
#include "word_list.h"

namespace tavorine::train {

class LetterModel {
 public:
  LetterModel(std::span<const CountedWord> words, size_t stateCount);

  size_t stateCount() const { return states_.size(); }
  /// The mark that ends a number is no part of it.
  bool mayEnd(size_t state) const { return states_[state].before != Digit; }
  char labelOf(size_t state) const { return Labels[states_[state].label]; }
  /// -ln p; infinite where the label of `to` leads to another state.
  f32 stepCost(size_t from, size_t to) const { return cost(states_[from], states_[to]); }
  f32 startCost(size_t to) const { return cost({Any, Start}, states_[to]); }

 private:
  static constexpr size_t Start = Labels.size(), Digit = Start + 1, Any = Start + 2;
  struct State {
    size_t before, label;
    bool operator==(const State&) const = default;
  };
  using Counts = std::array<f64, Labels.size()>;  ///< by the next label

  void count(std::string_view word, f64 weight);
  f64 probability(State, size_t next) const;
  f64 gainOf(State) const;
  State stateAfter(State, size_t next) const;
  f32 cost(State from, State to) const;

  std::vector<std::array<Counts, Start + 1>> counts_;  ///< by `before`, then by `label`
  std::vector<State> states_;
};

}  // namespace tavorine::train
