// Trains the model that the component is shipped with.
//
//   train_model <folder with labelled ink> <resource to write>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <stdexcept>

#include "train/model_file.h"
#include "train/word_alignment.h"

using namespace tavorine;
using namespace tavorine::train;

namespace {

u32 partOf(const std::string& writer) {
  u32 hash = 2166136261u;
  for (char c : writer) hash = (hash ^ u8(c)) * 16777619u;
  return (hash ^ hash >> 15) % 10;
}
f64 opt(const char* n, f64 d) { const char* v = getenv(n); return v ? atof(v) : d; }

std::vector<LabelledInk> keep(std::vector<LabelledInk> inks) {
  if (!opt("ALL", 0)) std::erase_if(inks, [](const LabelledInk& ink) { return partOf(ink.writer) < 3; });
  return inks;
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 3) {
    std::fprintf(stderr, "usage: train_model <folder with labelled ink> <resource to write>\n");
    return 2;
  }
  const std::filesystem::path folder = argv[1];
  std::vector<LabelledInk> inks = keep(readLabelledInk(folder / "characters-train.txt"));
  const u32 characterCount = u32(inks.size());
  std::map<std::string, u16> outputs;
  for (const LabelledInk& ink : inks) outputs[ink.label] = 0;
  std::vector<std::string> labels;
  for (auto& [label, output] : outputs) {
    output = u16(labels.size());
    labels.push_back(label);
  }
  const u16 residual = u16(labels.size());
  std::vector<Example> characters;
  for (u32 i = 0; i < characterCount; i++) characters.push_back({i, 0, u16(inks[i].strokes.size()), outputs[inks[i].label]});
  ExampleReader reader;
  FeatureTable table;
  const auto report = [](u32 epoch, f64 loss) { if (epoch % 5 == 4) std::printf("%u %.4f\n", epoch + 1, loss), std::fflush(stdout); };
  const f32 strength = f32(opt("S", 1));
  const auto prepare = [&](const std::vector<Example>& examples) {
    return [&](u32 epoch) -> const FeatureTable& { reader.read(inks, examples, strength, epoch + 1, table); return table; };
  };
  reader.read(inks, characters, 0, 0, table);
  Ensemble aligner(table, 192, labels.size(), 1);
  aligner.train({.epochCount = 10}, prepare(characters), report);

  const std::vector<LabelledInk> words = keep(readLabelledInk(folder / "words-train.txt"));
  WordAligner finder(reader, labels, inks);
  const std::vector<WordPieces> found = finder.align(aligner, words);
  inks.insert(inks.end(), words.begin(), words.end());

  std::vector<Example> examples = characters;
  std::vector<StrokePair> pairs;
  Random random(5);
  const f32 partial = f32(opt("PARTIAL", 1)), far = f32(opt("FAR", 0.3));
  u32 letters = 0, junk = 0;
  for (u32 i = 0; i < characterCount; i++) {
    const u32 n = u32(inks[i].strokes.size());
    for (u32 a = 0; a < n; a++) {
      for (u32 b = a + 1; b < std::min(n, a + 5); b++) pairs.push_back({i, u16(a), u16(b), 1});
      for (u32 b = a + 1; b <= n; b++) if (b - a < n && random.share() < partial) examples.push_back({i, u16(a), u16(b), residual}), junk++;
    }
  }
  for (const WordPieces& word : found) {
    const u32 ink = characterCount + word.ink, n = u32(inks[ink].strokes.size());
    std::vector<int> piece(n, -1), kind(n, 0);
    int k = 0;
    for (const Piece& p : word.pieces) {
      for (u32 s = p.first; s < p.end; s++) piece[s] = k, kind[s] = p.letters.size() == 1 && p.cost < opt("MAXC", 8) ? 1 : p.letters.size() > 1 ? 2 : 0;
      k++;
    }
    for (u32 a = 0; a < n; a++) {
      for (u32 b = a + 1; b <= std::min(n, a + 5); b++) {
        bool good = true;
        for (u32 s = a; s < b; s++) good = good && kind[s];
        if (!good) continue;
        if (b < n && b < a + 5 && kind[b] && (piece[a] != piece[b] || kind[a] == 1)) pairs.push_back({ink, u16(a), u16(b), u16(piece[a] == piece[b])});
        const Piece& p = word.pieces[size_t(piece[a])];
        if (p.first == a && p.end == b && p.letters.size() == 1) {
          examples.push_back({ink, u16(a), u16(b), outputs[std::string(p.letters)]});
          letters++;
        } else if (random.share() < (b - a <= 2 ? 1 : far)) {
          examples.push_back({ink, u16(a), u16(b), residual}), junk++;
        }
      }
    }
  }
  std::printf("%u characters, %u letters of words, %u without label, %zu pairs\n", characterCount, letters, junk, pairs.size());

  FeatureTable pairTable;
  reader.readPairs(inks, pairs, pairTable);
  Ensemble pairNetwork(pairTable, 32, 2, 2);
  pairNetwork.train({.epochCount = 15, .dropout = 0, .smoothing = 0}, [&](u32) -> const FeatureTable& { return pairTable; }, report);

  reader.read(inks, examples, 0, 0, table);
  Ensemble ensemble(table, size_t(opt("H", 192)), labels.size() + 1, 1);
  ensemble.train({.epochCount = u32(opt("E", 20)), .rate = f32(opt("LR", 0.004)), .decay = f32(opt("WD", 0.02)), .dropout = f32(opt("DROP", 0.2)), .ownShare = f32(opt("OWN", 0.5)), .smoothing = f32(opt("SMOOTH", 0.05))}, prepare(examples), report);
  saveModel({.labels = labels, .letters = &ensemble, .pairs = opt("PAIRS", 1) ? &pairNetwork : nullptr, .longestLetter = u32(opt("SPAN", 5))}, argv[2]);
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
