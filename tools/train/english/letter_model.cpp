/*
 * Learns from a word list how likely each label is after the one or two before it, and gives the
 * costs of a chain with a limited number of states. The constructor counts first and chooses the
 * states afterwards, because a pair's gain depends on the finished counts. Costs then come from
 * the same counts, blended with those of shorter memory, and stateAfter decides which state a
 * label leads to.
 */
#include "train/english/letter_model.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace tavorine::train {

namespace {

f64 sumOf(std::span<const f64> counts) {
  return std::accumulate(counts.begin(), counts.end(), 0.0);
}

}  // namespace

LetterModel::LetterModel(std::span<const CountedWord> words, size_t stateCount) : counts_(Any + 1) {
  for (const CountedWord& each : words) {
    std::string word = each.word;
    // A word counts once in each spelling, however common it is.
    count(word, 1);
    word[0] = char(std::toupper(word[0]));
    count(word, 0.5);
    std::ranges::transform(word, word.begin(), [](char c) { return char(std::toupper(c)); });
    count(word, 0.2);
  }
  // Lists of words have neither initials nor numbers, which people write often. Within a number each mark is as common
  // as each digit.
  constexpr std::string_view digits = "0123456789", marks = ".,:/-+=";
  // With 50,000 words this is 500, so "A." counts as often as 500 words and each first digit as
  // often as 1,000.
  const f64 percent = f64(words.size()) / 100;
  for (char letter = 'A'; letter <= 'Z'; letter++) count(std::string{letter, '.'}, percent);
  for (const char digit : digits) {
    counts_[Any][Start][Labels.find(digit)] += 2 * percent;
    Counts& after = counts_[Any][Labels.find(digit)];
    for (const char next : digits) after[Labels.find(next)]++;
    for (const char mark : marks) {
      after[Labels.find(mark)]++;
      counts_[Digit][Labels.find(mark)][Labels.find(digit)]++;
    }
  }

  std::vector<std::pair<f64, State>> pairs;
  for (size_t label = 0; label < Labels.size(); label++) {
    // Each label has this state whatever `stateCount` says, so stateAfter finds one for any label.
    states_.push_back({Any, label});
    if (marks.find(Labels[label]) != marks.npos) states_.push_back({Digit, label});
    for (size_t before = 0; before <= Start; before++) pairs.push_back({gainOf({before, label}), {before, label}});
  }
  std::ranges::stable_sort(pairs, std::greater(), &std::pair<f64, State>::first);
  for (size_t i = 0; states_.size() < stateCount; i++) states_.push_back(pairs[i].second);
}

void LetterModel::count(std::string_view word, f64 weight) {
  State state = {Start, Start};
  for (const char character : word) {
    const size_t next = Labels.find(character);
    if (next == Labels.npos) return;
    // In "the", the "e" is counted after the pair "th" and, below, after "h" with anything before
    // it. An unknown character ends the counting, but what came before it stays counted.
    counts_[state.before][state.label][next] += weight;
    counts_[Any][state.label][next] += weight;
    state = {state.label, next};
  }
}

/// A pair leans on its last label, and that leaves a little for everything. After a mark anything may come, unless the
/// mark is within a number.
f64 LetterModel::probability(State state, size_t next) const {
  constexpr f64 Uniform = 1.0 / Labels.size(), PairShare = 0.85, LabelShare = 0.97;
  const Counts& counts = counts_[state.before][state.label];
  const f64 total = sumOf(counts);
  const bool isMark = state.label != Start && std::ispunct(Labels[state.label]);
  // Without counts there is nothing to divide by.
  if (total == 0 || (isMark && state.before != Digit)) return Uniform;
  return state.before == Any ? std::lerp(Uniform, counts[next] / total, LabelShare)
                             : std::lerp(probability({Any, state.label}, next), counts[next] / total, PairShare);
}

/// How much likelier the words become when the pair is a state.
f64 LetterModel::gainOf(State pair) const {
  f64 gain = 0;
  for (size_t next = 0; next < Labels.size(); next++) {
    const f64 count = counts_[pair.before][pair.label][next];
    // An ordinary mark has the same uniform probability on both sides, so its pairs gain nothing.
    if (count > 0) gain += count * std::log(probability(pair, next) / probability({Any, pair.label}, next));
  }
  return gain;
}

LetterModel::State LetterModel::stateAfter(State state, size_t next) const {
  const bool isDigit = state.label != Start && std::isdigit(Labels[state.label]);
  // The longer memory is tried first.
  for (const State each : {State{state.label, next}, State{isDigit ? Digit : Any, next}}) {
    if (std::ranges::count(states_, each) != 0) return each;
  }
  return {Any, next};
}

f32 LetterModel::cost(State from, State to) const {
  // Each label has one finite way on from a state, so no reading is counted twice.
  return to == stateAfter(from, to.label) ? f32(-std::log(probability(from, to.label))) : INFINITY;
}

}  // namespace tavorine::train
