/*
 * Sorts words into classes by the company they keep, and tells for each two classes how much
 * likelier the second is after the first. Word pairs become lists of neighbours; common words are
 * moved between classes until these tell much about each other, and rare words then join the
 * finished classes with help from words of the same ending. The order matters, as rare words are
 * judged by the classes of their neighbours. The class of each word is written back into the
 * caller's list.
 */
#include "train/english/word_classes.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cmath>
#include <stdexcept>
#include <string_view>
#include <unordered_map>

namespace tavorine::train {

namespace {

// Class numbers are kept as u8, which has room for at most 256.
constexpr size_t ClassCount = 128;  ///< with class 0, which is for words that have none yet
using ByClass = std::array<f64, ClassCount>;

// `word` is a place in the word list.
struct Neighbour {
  size_t word;
  f64 count;
};
struct Neighbours {
  std::vector<Neighbour> before, after;
  // The sum over both lists, so a pair of a word with itself adds to it twice.
  f64 count = 0;

  // The line between common and rare words; each word is classified on one side of it only.
  bool areMany() const { return count >= 20; }
};

/// The classes that stand before and after a word, or before and after many words.
struct Surroundings {
  ByClass before = {}, after = {};
  // Kept apart because such pairs change on both sides at once when the word moves to another
  // class.
  f64 itself = 0;  ///< how often a word follows itself
  f64 count = 0;

  void add(const Surroundings& other, f64 weight) {
    for (size_t i = 0; i < ClassCount; i++) {
      before[i] += weight * other.before[i];
      after[i] += weight * other.after[i];
    }
    count += weight * other.count;
  }
};

/// How often each class followed each.
class PairCounts {
 public:
  void add(size_t first, size_t second, f64 count) {
    pairs_[first][second] += count;
    firsts_[first] += count;
    seconds_[second] += count;
    total_ += count;
  }
  // With -1 a word is taken out of its class, with 1 put into it. `word` must have been made from
  // the same neighbour classes as the counts, or the wrong cells change.
  void add(size_t wordClass, const Surroundings& word, f64 sign) {
    for (size_t other = 0; other < ClassCount; other++) {
      add(other, wordClass, sign * word.before[other]);
      add(wordClass, other, sign * word.after[other]);
    }
    add(wordClass, wordClass, sign * word.itself);
  }

  /// The class with which a word makes the classes tell most about each other, among those that have so many pairs.
  u8 bestClassFor(const Surroundings& word, f64 leastCount) const {
    f64 most = -INFINITY;
    // Class 0 is not tried and remains only when no class has enough pairs. Among equals the
    // lowest number wins.
    size_t best = 0;
    for (size_t each = 1; each < ClassCount; each++) {
      const f64 gain = firsts_[each] + seconds_[each] >= leastCount ? gainOf(each, word) : -INFINITY;
      if (gain > most) most = gain, best = each;
    }
    return u8(best);
  }

  /// ln P(second after first) / P(second). What was hardly ever seen tells little.
  f32 likelihoodGain(size_t first, size_t second) const {
    constexpr f64 Doubt = 2;
    // With 30 pairs that begin with the first class, 20 that end with the second and 200 in all, 3
    // are expected by chance. If 8 were seen, the gain is ln(10 / 5) = 0.69; with nothing seen and
    // nothing expected it is ln(2 / 2) = 0.
    const f64 expected = firsts_[first] * seconds_[second] / std::max(total_, 1.0);
    return f32(std::log((pairs_[first][second] + Doubt) / (expected + Doubt)));
  }

 private:
  /// Classes tell n ln n for each of their pairs, less the same for their sums.
  f64 gainOf(size_t wordClass, const Surroundings& word) const {
    // Only cells that the word touches change, so their growth is enough and the whole table need
    // not be summed for each try. n ln n counts as 0 at n = 0, where the logarithm itself is
    // infinite.
    const auto growth = [](f64 count, f64 by) {
      const auto information = [](f64 n) { return n > 0 ? n * std::log(n) : 0; };
      return by > 0 ? information(count + by) - information(count) : 0;
    };
    // Pairs within the class all fall into one cell and must be added together, since n ln n of a
    // sum is not the sum of its parts.
    f64 gain = growth(pairs_[wordClass][wordClass], word.before[wordClass] + word.after[wordClass] + word.itself);
    f64 asFirst = word.itself, asSecond = word.itself;
    for (size_t other = 0; other < ClassCount; other++) {
      asFirst += word.after[other];
      asSecond += word.before[other];
      if (other == wordClass) continue;
      gain += growth(pairs_[other][wordClass], word.before[other]);
      gain += growth(pairs_[wordClass][other], word.after[other]);
    }
    // Say a word is followed 4 times by class 3. A class whose own 4 pairs all lead to class 3
    // gives 8 ln 8 - 4 ln 4 for the cell and the same for the sum, so 0. One whose 4 pairs lead
    // elsewhere gives 4 ln 4 less that sum, about -5.5, and loses.
    return gain - growth(firsts_[wordClass], asFirst) - growth(seconds_[wordClass], asSecond);
  }

  std::array<ByClass, ClassCount> pairs_ = {};
  ByClass firsts_ = {}, seconds_ = {};
  f64 total_ = 0;
};

class Classifier {
 public:
  Classifier(std::span<const CountedWord> words, std::span<const CountedWord> pairs)
      : words_(words), neighbours_(words.size()), classes_(words.size()) {
    // The keys are views into the strings of the word list, so nothing is copied. If a word is
    // listed twice, the later place counts.
    std::unordered_map<std::string_view, size_t> places;
    for (size_t i = 0; i < words.size(); i++) places[words[i].word] = i;
    for (const CountedWord& pair : pairs) {
      const std::string_view text = pair.word;
      const size_t tab = text.find('\t');
      const auto first = places.find(text.substr(0, tab)), second = places.find(text.substr(tab + 1));
      // Pairs with a word outside the list are left out.
      if (first == places.end() || second == places.end()) continue;
      const f64 count = f64(pair.count);
      Neighbours &ofFirst = neighbours_[first->second], &ofSecond = neighbours_[second->second];
      ofFirst.after.push_back({second->second, count});
      ofSecond.before.push_back({first->second, count});
      ofFirst.count += count;
      ofSecond.count += count;
    }
  }

  bool hasPairs() const {
    return std::ranges::any_of(neighbours_, [](const Neighbours& each) { return each.count > 0; });
  }

  /// The exchange algorithm: each word in turn moves to the class where it tells most, for some rounds. The time is in
  /// proportion to the words, the classes, and the classes among a word's neighbours.
  void classifyCommonWords() {
    constexpr u32 RoundCount = 12;
    std::vector<size_t> common;
    for (size_t word = 0; word < words_.size(); word++) {
      if (neighbours_[word].areMany()) common.push_back(word);
    }
    std::ranges::stable_sort(common, std::greater(), [&](size_t word) { return neighbours_[word].count; });
    // Dealt out in turn over classes 1 to 127: the 127 most frequent words begin in classes of
    // their own, and the next one joins class 1.
    for (size_t i = 0; i < common.size(); i++) classes_[common[i]] = u8(1 + i % (ClassCount - 1));
    PairCounts counts = countPairs();
    for (u32 round = 0; round < RoundCount; round++) {
      for (const size_t word : common) {
        // Made anew each time, because neighbours may have moved since the last round.
        const Surroundings own = surroundingsOf(word);
        // The word leaves its class before the choice; otherwise its own pairs would speak for
        // staying. Putting it back afterwards keeps `counts` in step with `classes_` without a
        // recount.
        counts.add(classes_[word], own, -1);
        classes_[word] = counts.bestClassFor(own, 0);
        counts.add(classes_[word], own, 1);
      }
    }
  }

  /// These have few neighbours or none. Those of all rare words with the same ending help out.
  void classifyRareWords() {
    constexpr f64 ShareOfEnding = 5, LeastCount = 100;  ///< neighbours
    std::unordered_map<std::string, Surroundings> endings;
    for (size_t word = 0; word < words_.size(); word++) {
      if (neighbours_[word].count == 0 || neighbours_[word].areMany()) continue;
      const Surroundings own = surroundingsOf(word);
      // Length 0 leaves only the mark for a capital or small first letter, so it gathers all such
      // rare words as a last resort.
      for (size_t length = 0; length <= LongestEnding; length++) endings[endingOf(word, length)].add(own, 1);
    }
    const PairCounts counts = countPairs();
    // New classes go into a copy, while surroundings and counts still use the old ones. So the
    // order of the rare words makes no difference.
    std::vector<u8> classes = classes_;
    for (size_t word = 0; word < words_.size(); word++) {
      if (neighbours_[word].areMany()) continue;
      auto ending = endings.end();
      // Runs from 5 letters down to 0 and stops at the longest ending with at least 100 neighbours
      // behind it.
      for (size_t length = LongestEnding + 1; length-- > 0 && ending == endings.end();) {
        ending = endings.find(endingOf(word, length));
        if (ending != endings.end() && ending->second.count < LeastCount) ending = endings.end();
      }
      // Without a usable ending the word stays in class 0.
      if (ending == endings.end()) continue;
      Surroundings surroundings = surroundingsOf(word);
      // Scales the ending to 5 neighbours whatever its size: with 250 behind it the weight is
      // 0.02. A word with 2 neighbours of its own thus leans on its ending, one with 19 mostly on
      // itself.
      surroundings.add(ending->second, ShareOfEnding / ending->second.count);
      classes[word] = counts.bestClassFor(surroundings, LeastCount);
    }
    classes_ = std::move(classes);
  }

  std::span<const u8> classes() const { return classes_; }
  PairCounts countPairs() const {
    PairCounts counts;
    for (size_t word = 0; word < words_.size(); word++) {
      // Each pair is stored with both its words, so reading only the `after` lists counts it once.
      for (const auto& [next, count] : neighbours_[word].after) counts.add(classes_[word], classes_[next], count);
    }
    return counts;
  }

 private:
  static constexpr size_t LongestEnding = 5;

  Surroundings surroundingsOf(size_t word) const {
    Surroundings own = {.count = neighbours_[word].count};
    for (const auto& [other, count] : neighbours_[word].before) {
      // A word's pair with itself is in both lists; it is left out here and counted below.
      if (other != word) own.before[classes_[other]] += count;
    }
    for (const auto& [other, count] : neighbours_[word].after) {
      (other == word ? own.itself : own.after[classes_[other]]) += count;
    }
    return own;
  }
  /// Names are another matter than other words.
  std::string endingOf(size_t word, size_t length) const {
    const std::string& text = words_[word].word;
    std::string ending = text.substr(text.size() - std::min(length, text.size()));
    // Keeps the endings of "Boston" and "cotton" apart: with two letters they are "onA" and "ona".
    ending.push_back(std::isupper(text[0]) ? 'A' : 'a');
    return ending;
  }

  std::span<const CountedWord> words_;
  std::vector<Neighbours> neighbours_;
  std::vector<u8> classes_;
};

}  // namespace

ClassSequence classifyWords(std::span<CountedWord> words, std::span<const CountedWord> pairs) {
  Classifier classifier(words, pairs);
  if (!classifier.hasPairs()) throw std::runtime_error("the list of pairs has none of two words of the word list");
  classifier.classifyCommonWords();
  classifier.classifyRareWords();
  for (size_t i = 0; i < words.size(); i++) words[i].wordClass = classifier.classes()[i];
  // Counted again, since the rare words have classes only now.
  const PairCounts counts = classifier.countPairs();
  // Row 0 and column 0 stay 0, so a word without a class neither gains nor loses. The gain of
  // class 3 after class 2 is at 2 * 128 + 3 = 259.
  ClassSequence sequence = {ClassCount, std::vector<f32>(ClassCount * ClassCount)};
  for (size_t first = 1; first < ClassCount; first++) {
    for (size_t second = 1; second < ClassCount; second++) {
      sequence.gains[first * ClassCount + second] = counts.likelihoodGain(first, second);
    }
  }
  return sequence;
}

}  // namespace tavorine::train
