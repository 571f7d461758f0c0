// 200,000 words in a lexicon: how long it takes to compile, store and load them, what each word takes, and how fast
// they are looked up. In each form the lexicon must give back exactly the words that went in.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "core/labels/text_services.h"
#include "host/engine.h"
#include "linguistic/lexicon/lexicon_word_iterator.h"

namespace tavorine {
namespace {

using Words = std::vector<std::string>;

/// Stems of syllables with the endings that such words have, sorted.
const Words& words() {
  // Built at the first call and then shared by all benchmarks. The fixed seed gives the same words
  // in each run of the program.
  static const Words all = [] {
    constexpr size_t wanted = 200'000;
    constexpr const char* onsets[] = {"b", "c", "d", "f", "g", "h", "k", "l", "m", "n", "p", "r", "s", "t", "st", "tr"};
    constexpr const char* vowels[] = {"a", "e", "i", "o", "u", "ea", "ou"};
    constexpr const char* endings[] = {"", "s", "ed", "er", "ers", "ing", "ings", "ingly", "able", "ably"};
    std::mt19937 random(1);
    std::set<std::string> found;
    while (found.size() < wanted) {
      std::string stem;
      for (u32 syllables = 1 + random() % 5; syllables > 0; syllables--) {
        stem += std::string(onsets[random() % 16]) + vowels[random() % 7];
      }
      // A closing consonant lets the endings follow: "ba" and "t" give "bat", "bats", "bated" and
      // so on.
      stem += onsets[random() % 16];
      for (const char* ending : endings) {
        // Checked for each ending, so that the set stops at exactly 200,000 words even in the
        // middle of a stem. Words that come up twice count once.
        if (found.size() < wanted) found.insert(stem + ending);
      }
    }
    return Words(found.begin(), found.end());
  }();
  return all;
}

// An engine with just the types a lexicon needs, and the steps that bring a lexicon from gathered
// words to its compiled form. Each benchmark declares it before the objects it makes, so it is
// destroyed after them.
class Lexicons {
 public:
  Lexicons() {
    // Describes a type that is only a link in the chain of parents: abstract, with an id and a
    // parent but null for its last three entries.
    const auto family = [](u32 id, i32 parent) {
      return ExtendedTypeDescriptor{4, 2, {KindAbstract, id, parent, -1, nullptr, nullptr, nullptr}, UsualFlags, 0};
    };
    const ExtendedTypeDescriptor types[] = {describe<ResourceBase>(KindAbstract, 4),
                                            family(TypeId::PropertyResource, TypeId::ResourceBase),
                                            family(TypeId::LabeledResource, TypeId::PropertyResource),
                                            describe<LinguisticResource>(KindAbstract, TypeId::LabeledResource),
                                            describe<LexiconResource>(KindConcrete, TypeId::LinguisticResource),
                                            describe<LexiconWordIterator>(KindConcrete, 8)};
    engine.registerTypes(types);
  }

  void add(host::Object& object, std::span<const std::string> list) {
    for (const std::string& word : list) object.as<LexiconResource>()->addLexiconWord(engine.context(), word);
  }
  host::Object collected() {
    host::Object object = engine.create(LexiconResource::typeId);
    add(object, words());
    return object;
  }
  host::Object compiled() {
    host::Object object = collected();
    engine.compile(object);
    return object;
  }

  // Lists the whole lexicon and compares it with words(), so a missing word, an extra one and a
  // duplicate all fail. An empty object, as from a failed load, gives false.
  bool hasAllWords(const host::Object& object) {
    if (!object) return false;
    Context& ctx = engine.context();
    HostTextEncoding* utf8 = statics<HostTextEncoding>(ctx).defaultTextEncoding(ctx, 1);
    const auto iterator = object.as<LexiconResource>()->openLexiconWordIterator(ctx);
    Words listed;
    for (; iterator && !iterator->isAtEnd(ctx); iterator->next(ctx)) {
      // The longest word has 5 syllables of 4 letters, 2 closing consonants and "ingly", 27 bytes
      // in all, so it fits.
      char room[100];
      CallerTextBuffer text = {room, sizeof room};
      if (!iterator->getWord(ctx, utf8, &text)) return false;
      listed.emplace_back(room, text.length);
    }
    // words() is sorted, so the listed words must be too before they are compared, whatever order
    // the iterator gives.
    std::ranges::sort(listed);
    return listed == words();
  }

  host::Engine engine;
};

void collect(benchmark::State& state) {
  // Builds the shared list now, so that the first timed round does not pay for it.
  words();
  Lexicons lexicons;
  // Taken once the engine has its types, so that the counter shows only what the lexicon adds. It
  // has to be read while the object is still alive.
  const size_t before = lexicons.engine.liveBytes();
  for (auto _ : state) {
    const host::Object object = lexicons.collected();
    state.counters["bytes/word"] = f64(lexicons.engine.liveBytes() - before) / f64(words().size());
  }
}
BENCHMARK(collect)->Unit(benchmark::kMillisecond);

void compile(benchmark::State& state) {
  Lexicons lexicons;
  const size_t before = lexicons.engine.liveBytes();
  for (auto _ : state) {
    // Gathering the words is needed for each round, as compiling changes the object, but it is not
    // part of the time.
    state.PauseTiming();
    host::Object object = lexicons.collected();
    state.ResumeTiming();
    lexicons.engine.compile(object);
    state.counters["bytes/word"] = f64(lexicons.engine.liveBytes() - before) / f64(words().size());
  }
}
BENCHMARK(compile)->Unit(benchmark::kMillisecond);

void reopen(benchmark::State& state) {
  Lexicons lexicons;
  // The list is sorted, so these are the 100,000 words that come first in the alphabet and the
  // 100,000 after them.
  const auto first = std::span(words()).first(words().size() / 2), rest = std::span(words()).subspan(first.size());
  for (auto _ : state) {
    state.PauseTiming();
    host::Object object = lexicons.engine.create(LexiconResource::typeId);
    lexicons.add(object, first);
    lexicons.engine.compile(object);
    state.ResumeTiming();
    lexicons.engine.reopen(object);
    // Only the reopening is timed. The other half is then added and compiled, which shows that a
    // reopened lexicon keeps its old words and takes new ones.
    state.PauseTiming();
    lexicons.add(object, rest);
    if (!lexicons.engine.compile(object) || !lexicons.hasAllWords(object)) state.SkipWithError("not the same words");
    state.ResumeTiming();
  }
}
// The library picks the number of rounds by the timed part alone, which would repeat the long
// untimed part far too often; hence a fixed number.
BENCHMARK(reopen)->Unit(benchmark::kMillisecond)->Iterations(3);

// The shift binds before the |, so InPages is 4 | 32768 = 32772: the packed form with a page size
// of 4096 above the low three bits.
constexpr u32 Packed = 4, InPages = Packed | 4096 << 3;

void save(benchmark::State& state, u32 option) {
  Lexicons lexicons;
  host::Object object = lexicons.compiled();
  for (auto _ : state) {
    const auto bytes = lexicons.engine.save(object, option);
    if (!bytes) return state.SkipWithError("not stored");
    state.counters["bytes/word"] = f64(bytes->size()) / f64(words().size());
  }
}
BENCHMARK_CAPTURE(save, nodeByNode, 0)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(save, packed, Packed)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(save, inPages, InPages)->Unit(benchmark::kMillisecond);

void load(benchmark::State& state, u32 option, bool resident) {
  Lexicons lexicons;
  host::Object object = lexicons.compiled();
  const auto bytes = lexicons.engine.save(object, option);
  // Only the stored bytes are needed from here on. They outlive every object that is loaded from
  // them below.
  object.close();
  const auto loaded = [&] { return resident ? lexicons.engine.loadResident(*bytes) : lexicons.engine.load(*bytes); };
  // Checked once before the timing, as listing all words would outweigh the load. Each timed round
  // loads an object and also releases it.
  if (!lexicons.hasAllWords(loaded())) return state.SkipWithError("not the same words");
  for (auto _ : state) benchmark::DoNotOptimize(bool(loaded()));
}
BENCHMARK_CAPTURE(load, nodeByNode, 0, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(load, packed, Packed, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(load, inPages, InPages, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(load, packedResident, Packed, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(load, inPagesResident, InPages, true)->Unit(benchmark::kMillisecond);

/// As graphs do it: the labels of all children, then the one that is sought.
void lookUp(benchmark::State& state, u32 option) {
  Lexicons lexicons;
  Context& ctx = lexicons.engine.context();
  host::Object made = lexicons.compiled();
  const host::Object object = lexicons.engine.load(*lexicons.engine.save(made, option));
  LabeledResource& graph = *object.as<LabeledResource>();
  Label labelOf[128];
  // Indexed by the character itself. Only a to z are filled in, which is enough because words()
  // has no other letters.
  for (char letter = 'a'; letter <= 'z'; letter++) {
    labelOf[size_t(letter)] = labelOfUtf8(ctx, *graph.resourceAlphabet(ctx), {&letter, 1});
  }
  u8 consecutive;
  // Has room for the children of the node that has the most, so expandState can fill it for every
  // node on the way.
  std::vector<Label> labels(size_t(graph.maxSuccessorCount(ctx, &consecutive)));
  size_t next = 0, found = 0;
  for (auto _ : state) {
    u32 node = 0, first;
    Cost cost;
    for (char letter : words()[next]) {
      ResourceExpansion expansion = {node, &first, labels.data(), nullptr, &cost, &consecutive};
      const i32 count = graph.expandState(ctx, expansion);
      const auto place = std::find(labels.begin(), labels.begin() + count, labelOf[size_t(letter)]);
      // Children are numbered in a row, in the order of their labels: with `first` 40, the label
      // at place 2 leads to node 42.
      node = first + u32(place - labels.begin());
    }
    found += graph.stateIsFinal(ctx, node);
    // 7919 shares no factor with 200,000, so every word comes up once before one comes again, and
    // words that follow each other lie far apart in the sorted list.
    next = (next + 7919) % words().size();
  }
  // Each word sought is in the lexicon, so each round must have ended in a final node.
  if (found != size_t(state.iterations())) state.SkipWithError("words are missing");
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK_CAPTURE(lookUp, packed, Packed);
BENCHMARK_CAPTURE(lookUp, inPages, InPages);

}  // namespace
}  // namespace tavorine

BENCHMARK_MAIN();
