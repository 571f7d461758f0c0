// What a recognizer knows of English, as one list of resources: the language, a lexicon whose words count by how common
// they are, and the model of letters by which it reads what the lexicon lacks.
#include <algorithm>

#include "families/labeled_resource.h"
#include "support/stored_bytes.h"
#include "train/english/letter_model.h"
#include "train/trainers.h"
#include "train/training_engine.h"

namespace tavorine::train {

namespace {

// Costs are in units of -ln p.
constexpr f32 UnknownWordCost = 1.6f;
constexpr f32 LetterWeight = 0.58f;  ///< beside what the ink costs
constexpr f32 LoneMarkCost = -0.5f;
constexpr size_t LetterStateCount = 200;  ///< what fits beside the lexicon into a megabyte

constexpr std::string_view Marks = "!\"&'()+,-./:;=?@";

host::Object makeLexicon(host::Engine& engine, std::vector<CountedWord> words) {
  // Single letters would let any word fall apart.
  std::erase_if(words,
                [](const CountedWord& each) { return each.word.size() == 1 && each.word != "a" && each.word != "I"; });
  return compileWordList(engine, words, {.weight = 0.6f, .common = -5.2f, .rare = -17});
}

/// A class-sequence resource has no builder, so this writes its stored form: the last one that names labels by their
/// code units. Each mark is a class that stands alone, and each state of the model one that others may follow.
host::Object makeFreeLetters(host::Engine& engine, const LetterModel& model) {
  constexpr u16 Version = 513;
  const size_t count = model.stateCount();
  StoredBytes bytes(TypeId::ClassSequenceResource, Version);
  const auto addCost = [&](f32 cost) { bytes.add(std::min(cost, f32(CostImpossible / CostUnit))); };
  bytes.fill(4 + ResourceBase::NameSize).add(0xFFFFFFFFu, 0x01000000u, 0u);  // no name, the usual words
  bytes.add(0u, u8(1), 1.0f);                                                // no least share, exact match, weight
  bytes.add(u8(0), u16(Marks.size()), u16(count));
  bytes.fill(Marks.size() + count, 1).fill(count).align(4);
  for (u32 kind = 0; kind < ClassifierKindCount; kind++) {
    bytes.addAll(std::vector(Marks.size(), LoneMarkCost)).addAll(std::vector(Marks.size(), 0.0f));
    for (size_t first = 0; first < count; first++) addCost(UnknownWordCost + LetterWeight * model.startCost(first));
    bytes.addAll(std::vector(count, 0.0f));
    for (size_t to = 0; to < count; to++) {
      for (size_t from = 0; from < count; from++) addCost(LetterWeight * model.stepCost(from, to));
    }
  }
  for (const char mark : Marks) bytes.add(u16(mark));
  for (size_t state = 0; state < count; state++) bytes.add(u16(model.labelOf(state)));
  return engine.load(bytes.bytes());
}

}  // namespace

void buildEnglish(const std::filesystem::path& wordList, const std::filesystem::path& out) {
  TrainingEngine engine;
  const std::vector<CountedWord> words = readWordList(wordList);
  host::Object list = engine.create(TypeId::ResourceList);
  host::Object parts[] = {makeLanguage(engine, "en_US"), makeLexicon(engine, words),
                          makeFreeLetters(engine, LetterModel(words, LetterStateCount))};
  for (host::Object& part : parts) require(list && part && engine.addResource(list, part), "list of resources");
  require(engine.saveFile(list, out), "storing");
}

}  // namespace tavorine::train
