// What a recognizer knows of English, as one list of resources: the language, a lexicon whose words count by how common
// they are, and the pairs of letters by which it reads what the lexicon lacks.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "families/labeled_resource.h"
#include "support/stored_bytes.h"
#include "train/trainers.h"
#include "train/training_engine.h"
#include "train/words/model_file.h"
#include "word_list.h"

namespace tavorine::train {

namespace {

// Costs are in units of -ln p.
constexpr f32 UnknownWordCost = 2.1f;
constexpr f32 PairWeight = 0.53f;  ///< beside what the ink costs
constexpr f32 LoneMarkCost = -0.5f;

constexpr std::string_view Marks = "!\"&'()+,-./:;=?@";

host::Object makeLexicon(host::Engine& engine, std::vector<CountedWord> words) {
  // Single letters would let any word fall apart.
  std::erase_if(words,
                [](const CountedWord& each) { return each.word.size() == 1 && each.word != "a" && each.word != "I"; });
  return compileWordList(engine, words, {.weight = 0.5f, .common = -5.2f, .rare = -17});
}

/// How often each label follows each other; the last row is for the beginning of a word.
class PairCounts {
 public:
  static constexpr size_t Start = Labels.size();

  explicit PairCounts(std::span<const CountedWord> words) {
    for (const CountedWord& each : words) {
      std::string word = each.word;
      add(word, 1);
      word[0] = char(std::toupper(word[0]));
      add(word, 0.5);
      std::ranges::transform(word, word.begin(), [](char c) { return char(std::toupper(c)); });
      add(word, 0.2);
    }
    // A tenth as many numbers as words, some with a mark between their digits.
    const f64 perDigit = f64(words.size()) / 100;
    for (char digit = '0'; digit <= '9'; digit++) {
      counts_[Start][Labels.find(digit)] += perDigit;
      for (const char next : std::string_view("0123456789")) counts_[Labels.find(digit)][Labels.find(next)] += 10;
      for (const char next : std::string_view(".,:/-")) counts_[Labels.find(digit)][Labels.find(next)] += 1;
    }
  }

  /// -ln p. A little is left for every pair, and after a mark anything may come.
  f32 cost(size_t previous, size_t next) const {
    constexpr f64 Uniform = 1.0 / Labels.size();
    const auto& row = counts_[previous];
    const f64 total = std::accumulate(std::begin(row), std::end(row), 0.0);
    const bool isFree = total == 0 || (previous != Start && Marks.find(Labels[previous]) != Marks.npos);
    return f32(-std::log(isFree ? Uniform : 0.97 * row[next] / total + 0.03 * Uniform));
  }

 private:
  void add(std::string_view word, f64 weight) {
    size_t previous = Start;
    for (const char character : word) {
      const size_t label = Labels.find(character);
      if (label == Labels.npos) return;
      counts_[previous][label] += weight;
      previous = label;
    }
  }

  f64 counts_[Start + 1][Labels.size()] = {};
};

/// A class-sequence resource has no builder, so this writes its stored form: the last one that names labels by their
/// code units. Each mark is a class that stands alone, and each label one that others may follow.
host::Object makeLetterPairs(host::Engine& engine, std::span<const CountedWord> words) {
  constexpr u16 Version = 513;
  const PairCounts pairs(words);
  StoredBytes bytes(TypeId::ClassSequenceResource, Version);
  bytes.fill(4 + ResourceBase::NameSize).add(0xFFFFFFFFu, 0x01000000u, 0u);  // no name, the usual words
  bytes.add(0u, u8(1), 1.0f);                                                // no least share, exact match, weight
  bytes.add(u8(0), u16(Marks.size()), u16(Labels.size()));
  bytes.fill(Marks.size() + Labels.size(), 1).fill(Labels.size()).align(4);
  for (u32 kind = 0; kind < ClassifierKindCount; kind++) {
    bytes.addAll(std::vector(Marks.size(), LoneMarkCost)).addAll(std::vector(Marks.size(), 0.0f));
    for (size_t first = 0; first < Labels.size(); first++) {
      bytes.add(UnknownWordCost + PairWeight * pairs.cost(PairCounts::Start, first));
    }
    bytes.addAll(std::vector(Labels.size(), 0.0f));
    for (size_t next = 0; next < Labels.size(); next++) {
      for (size_t previous = 0; previous < Labels.size(); previous++)
        bytes.add(PairWeight * pairs.cost(previous, next));
    }
  }
  for (const std::string_view labels : {Marks, Labels}) {
    for (const char label : labels) bytes.add(u16(label));
  }
  return engine.load(bytes.bytes());
}

}  // namespace

void buildEnglish(const std::filesystem::path& wordList, const std::filesystem::path& out) {
  TrainingEngine engine;
  const std::vector<CountedWord> words = readWordList(wordList);
  host::Object list = engine.create(TypeId::ResourceList);
  host::Object parts[] = {makeLanguage(engine, "en_US"), makeLexicon(engine, words), makeLetterPairs(engine, words)};
  for (host::Object& part : parts) require(list && part && engine.addResource(list, part), "list of resources");
  require(engine.saveFile(list, out), "storing");
}

}  // namespace tavorine::train
