// What a recognizer knows of English, as one list of resources: the language, a lexicon whose words count by how common
// they are, and the model of letters by which it reads what the lexicon lacks.
#include <algorithm>

#include "families/labeled_resource.h"
#include "linguistic/lexicon/lexicon_resource.h"
#include "support/stored_bytes.h"
#include "train/english/letter_model.h"
#include "train/english/word_classes.h"
#include "train/trainers.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

// Costs are in units of -ln p.
constexpr f32 UnknownWordCost = 1.6f;
constexpr f32 LetterWeight = 0.58f;  ///< beside what the ink costs
constexpr f32 LoneMarkCost = -0.5f;
/// Only a classifier that cannot part a number from the mark behind it reads the two as one word.
constexpr f32 MarkBehindNumberCost = 10;
/// Of the beam, in 65,536ths: 5 %. Else the unfinished words of lexicon and grammars may crowd out all complete
/// readings.
constexpr u32 LeastShare = 3277;
/// What fits beside the lexicon into a megabyte. Classes take some room too.
constexpr size_t LetterStateCount = 200, LetterStateCountBesideClasses = 180;

constexpr std::string_view Marks = "!\"&'()+,-./:;=?@";

/// How a word is written, as the graph numbers it that lets words have capitals. Names and acronyms have theirs in the
/// lexicon.
enum Spelling : u32 { Small, Name, Capitalised, Acronym, InCapitals, NameInCapitals, SpellingCount = 9 };

/// A capital begins a sentence or stands in a title, and who writes in capitals goes on so. After a mark, which is no
/// word of the lexicon, anything may come.
WordCostModel::CharacterClasses spellingsInARow() {
  constexpr f32 Unusual = -1;
  const auto isInCapitals = [](u32 spelling) { return spelling == InCapitals || spelling == NameInCapitals; };
  const auto isUsual = [&](u32 first, u32 second) {
    if (first == Acronym || second == Acronym) return true;
    return isInCapitals(first) == isInCapitals(second) && (second != Capitalised || first == Capitalised);
  };
  WordCostModel::CharacterClasses classes = {.scales = {1, 1, 1}};
  constexpr size_t PairCount = std::size(classes.bigram);
  for (u32 pair = 0; pair < PairCount; pair++) {
    classes.bigram[pair] = isUsual(pair / SpellingCount, pair % SpellingCount) ? 0 : Unusual;
  }
  // The word before the two tells no more.
  for (u32 i = 0; i < std::size(classes.trigram); i++) classes.trigram[i] = classes.bigram[i % PairCount];
  return classes;
}

host::Object makeLexicon(host::Engine& engine, std::vector<CountedWord> words, const ClassSequence& classes) {
  // Single letters would let any word fall apart.
  std::erase_if(words,
                [](const CountedWord& each) { return each.word.size() == 1 && each.word != "a" && each.word != "I"; });
  host::Object lexicon = compileWordList(engine, words, {.weight = 0.6f, .common = -5.2f, .rare = -17}, classes);
  if (classes.classCount > 0) lexicon.as<LexiconResource>()->costModel().setCharacterClasses(spellingsInARow());
  return lexicon;
}

/// A class-sequence resource has no builder, so this writes its stored form: the last one that names labels by their
/// code units. Each mark is a class that stands alone, and each state of the model one that others may follow.
host::Object makeFreeLetters(host::Engine& engine, const LetterModel& model) {
  constexpr u16 Version = 513;
  const size_t count = model.stateCount();
  StoredBytes bytes(TypeId::ClassSequenceResource, Version);
  const auto addCost = [&](f32 cost) { bytes.add(std::min(cost, f32(CostImpossible / CostUnit))); };
  bytes.fill(4 + ResourceBase::NameSize).add(0xFFFFFFFFu, 0x01000000u, 0u);  // no name, the usual words
  bytes.add(LeastShare, u8(1), 1.0f);                                        // exact match, weight
  bytes.add(u8(0), u16(Marks.size()), u16(count));
  bytes.fill(Marks.size() + count, 1).fill(count).align(4);
  for (u32 kind = 0; kind < ClassifierKindCount; kind++) {
    bytes.addAll(std::vector(Marks.size(), LoneMarkCost)).addAll(std::vector(Marks.size(), 0.0f));
    for (size_t first = 0; first < count; first++) addCost(UnknownWordCost + LetterWeight * model.startCost(first));
    for (size_t last = 0; last < count; last++) addCost(model.mayEnd(last) ? 0 : MarkBehindNumberCost);
    for (size_t to = 0; to < count; to++) {
      for (size_t from = 0; from < count; from++) addCost(LetterWeight * model.stepCost(from, to));
    }
  }
  for (const char mark : Marks) bytes.add(u16(mark));
  for (size_t state = 0; state < count; state++) bytes.add(u16(model.labelOf(state)));
  return engine.load(bytes.bytes());
}

}  // namespace

void buildEnglish(const std::filesystem::path& wordList, const std::filesystem::path& wordPairs,
                  const std::filesystem::path& out) {
  TrainingEngine engine;
  std::vector<CountedWord> words = readWordList(wordList);
  ClassSequence classes;
  if (!wordPairs.empty()) classes = classifyWords(words, readWordList(wordPairs, 2));
  const size_t letterStateCount = wordPairs.empty() ? LetterStateCount : LetterStateCountBesideClasses;
  host::Object list = engine.create(TypeId::ResourceList);
  host::Object parts[] = {makeLanguage(engine, "en_US"), makeLexicon(engine, words, classes),
                          makeFreeLetters(engine, LetterModel(words, letterStateCount))};
  for (host::Object& part : parts) require(list && part && engine.addResource(list, part), "list of resources");
  require(engine.saveFile(list, out), "storing");
}

}  // namespace tavorine::train
