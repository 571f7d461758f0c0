/*
 * Turns a text file of words, with or without counts, into a compiled lexicon, and loads lexicons
 * that are already stored. Loading looks at the first bytes of a file: a stored one goes straight
 * to the engine, a text is read into counted words and then compiled. Counts become levels of one
 * byte, and the cost model is told separately what range these levels span. Failures are thrown as
 * exceptions.
 */
#include "word_list.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "linguistic/lexicon/lexicon_resource.h"
#include "require.h"

namespace tavorine {

namespace {

void require(bool succeeded, const std::string& what) {
  if (!succeeded) throw std::runtime_error(what);
}

/// Every stored form begins with small numbers, and so has zero bytes, which no text has.
bool isStoredResource(const std::filesystem::path& path) {
  char start[16];
  std::ifstream file(path, std::ios::binary);
  file.read(start, sizeof start);
  // Only the bytes really read are counted. A file that cannot be opened gives none and passes for
  // text, so that readWordList reports the error.
  return std::count(start, start + file.gcount(), '\0') > 0;
}

}  // namespace

std::vector<CountedWord> readWordList(const std::filesystem::path& path, u32 wordsInLine) {
  std::ifstream file(path);
  file.peek();  // a folder opens, but cannot be read
  if (file.fail()) throw std::runtime_error("cannot read " + path.string() + ": " + std::strerror(errno));
  std::vector<CountedWord> words;
  u32 number = 1;
  // The number also grows on empty lines, so that an error names the true line of the file.
  for (std::string line; std::getline(file, line); number++) {
    if (line.ends_with('\r')) line.pop_back();
    if (line.empty()) continue;
    size_t tab = line.find('\t');
    // Moves to the tab behind the last word. With two words in a line, "a, tab, b, tab, 5" gives
    // both words with their tab and the count 5; "a, tab, b" has no second tab and is kept whole
    // with the count 0.
    for (u32 i = 1; i < wordsInLine && tab != line.npos; i++) tab = line.find('\t', tab + 1);
    CountedWord& each = words.emplace_back(CountedWord{line.substr(0, tab), 0});
    if (tab == line.npos) continue;
    const char* const end = line.data() + line.size();
    const auto [stop, error] = std::from_chars(line.data() + tab + 1, end, each.count);
    // The number must reach the end of the line: an empty count, a trailing space or an overflow
    // is refused.
    require(error == std::errc() && stop == end, path.string() + ", line " + std::to_string(number) + ": no count");
  }
  require(!words.empty(), path.string() + " has no words");
  return words;
}

host::Object compileWordList(host::Engine& engine, std::span<const CountedWord> words, const WordWeights& weights,
                             const ClassSequence& classes) {
  constexpr u16 LevelCount = 256;  // 0 is for a word without a level
  Context& ctx = engine.context();
  host::Object object = engine.create(TypeId::Lexicon);
  require(bool(object), "there is no lexicon");
  auto* lexicon = object.as<LexiconResource>();

  f64 total = 0;
  for (const CountedWord& each : words) total += f64(each.count);
  // Places the logarithm of a word's share between rare and common, on levels 1 to 255. Halfway is
  // 1 + 254 * 0.5 = 128. A count of 0 is taken as 1, since 0 has no logarithm.
  const auto levelOf = [&](u64 count) {
    const f64 logShare = std::log(f64(std::max<u64>(count, 1)) / total);
    const f64 height = (logShare - weights.rare) / (weights.common - weights.rare);
    return u8(1 + std::lround((LevelCount - 2) * std::clamp(height, 0.0, 1.0)));
  };
  for (const auto& [word, count, wordClass] : words) {
    require(statics<LexiconResource>(ctx).addLexiconWord(ctx, lexicon, reinterpret_cast<const u8*>(word.data()),
                                                         u32(word.size()), total > 0 ? levelOf(count) : 0, wordClass),
            "the lexicon refuses the word " + word);
  }
  // Without any counts all words keep level 0, and no range is set. Otherwise it must be the range
  // that levelOf used.
  if (total > 0) {
    lexicon->costModel().setWordLevels(weights.rare, weights.common, LevelCount, -weights.weight * weights.common,
                                       weights.weight);
  }
  if (classes.classCount > 0) {
    // Levels fine enough, and such that one of them is worth nothing.
    constexpr f32 Low = -3, High = 4, LevelsInUnit = 36;
    std::vector<u8> levels;
    for (const f32 gain : classes.gains) {
      // A gain of 0 becomes exactly 3 * 36 = 108, and the highest 7 * 36 = 252, which still fits a
      // byte.
      levels.push_back(u8(std::lround((std::clamp(gain, Low, High) - Low) * LevelsInUnit)));
    }
    require(lexicon->costModel().setClassLevels(ctx, classes.classCount, levels, Low, High,
                                                u16((High - Low) * LevelsInUnit) + 1, weights.weight),
            "the lexicon takes no classes");
  }
  // Compiled last, when all words and both sets of costs are in place.
  require(engine.compile(object), "the lexicon cannot be compiled");
  return object;
}

host::Object makeLanguage(host::Engine& engine, std::string_view name) {
  host::Object language = engine.create(TypeId::Language, nullptr, 0);
  require(language && engine.set(language, ResourceNameProperty, ResourceBase::Name{name.data(), u32(name.size())}),
          "there is no language");
  return language;
}

host::Object loadLexicon(host::Engine& engine, const std::filesystem::path& path) {
  if (!isStoredResource(path)) return compileWordList(engine, readWordList(path));
  host::Object stored = engine.loadFile(path);
  require(engine, bool(stored), path.string() + " cannot be loaded");
  return stored;
}

}  // namespace tavorine
