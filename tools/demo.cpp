// Loads the component as a host does and lets it read handwriting from files of points.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "arguments.h"
#include "host/words.h"
#include "labelled_ink.h"
#include "require.h"

using namespace tavorine;

namespace {

constexpr const char* Usage =
    "usage: demo [INK_FILE]... [--model FILE] [--lexicon FILE] [--library FILE]\n"
    "Reads each file (a stroke a line, each point as x,y) and shows its words. Without files it reads samples.\n"
    "Without --model it reads lines of English. --lexicon names another stored resource, such as models/english.res,\n"
    "which is for single words, or nothing for none.";

/// What stands for a word in the picture.
char signOf(size_t word) {
  // There are 35 signs, and after the last they begin again: word 0 gets 1, word 9 gets a, and
  // word 35 gets 1 once more.
  constexpr std::string_view signs = "123456789abcdefghijklmnopqrstuvwxyz";
  return signs[word % signs.size()];
}

// Both ends of a range belong to it. Positions compare by stroke first and then by point, so a
// range from point 5 of stroke 0 to point 3 of stroke 2 takes in the whole of stroke 1. The first
// word that claims the point wins; ink of no word gets a dot.
char signAt(std::span<const host::Word> words, size_t stroke, size_t point) {
  const auto place = [](const SourcePosition& at) { return std::pair<size_t, size_t>(at.input, at.point); };
  for (size_t word = 0; word < words.size(); word++) {
    for (const auto& [start, end] : words[word].input) {
      if (place(start) <= std::pair(stroke, point) && std::pair(stroke, point) <= place(end)) return signOf(word);
    }
  }
  return '.';
}

/// The ink as a few lines of text, each point drawn with the sign of its word.
void draw(const std::vector<Stroke>& strokes, std::span<const host::Word> words) {
  constexpr i32 Columns = 112, MostRows = 14;
  f64 left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
  for (const Stroke& stroke : strokes) {
    for (const auto& [x, y] : stroke) {
      left = std::min<f64>(left, x), right = std::max<f64>(right, x);
      top = std::min<f64>(top, y), bottom = std::max<f64>(bottom, y);
    }
  }
  // A character cell is about twice as high as it is wide.
  const f64 cell = std::max({(right - left) / (Columns - 1), (bottom - top) / (2 * (MostRows - 1)), 1e-30});
  // With this cell a column is at most 111 and a row at most 13, so one of each is spare. The
  // lower bound of 1e-30 keeps ink of a single point from a division by zero.
  std::vector<std::string> rows(MostRows + 1, std::string(Columns + 1, ' '));
  for (size_t s = 0; s < strokes.size(); s++) {
    for (size_t i = 0; i < strokes[s].size(); i++) {
      // The first point is joined to itself, so that a stroke of one point leaves a sign too.
      const auto from = strokes[s][i == 0 ? 0 : i - 1], to = strokes[s][i];
      const f64 x = (from.x - left) / cell, y = (from.y - top) / cell;
      const f64 dx = (f64(to.x) - from.x) / cell, dy = (f64(to.y) - from.y) / cell;
      // Each step is shorter than half a cell, so a line has no holes: a way of 3 cells takes 7
      // steps.
      const i32 steps = i32(2 * std::hypot(dx, dy)) + 1;
      for (i32 k = 0; k <= steps; k++) {
        rows[size_t((y + dy * k / steps) / 2)][size_t(x + dx * k / steps)] = signAt(words, s, i);
      }
    }
  }
  // Cuts the rows below the ink. Ink 1110 wide and 100 high has a cell of 10 and keeps 100 / 10 /
  // 2 + 1 = 6 rows.
  rows.resize(size_t((bottom - top) / cell / 2) + 1);
  // In a blank row nothing is found, and npos + 1 is 0, so it prints as an empty line.
  for (const std::string& line : rows) std::printf("  %s\n", line.substr(0, line.find_last_not_of(' ') + 1).c_str());
}

// `index` must be the word's place in the list that was drawn, or the signs disagree. Strokes are
// shown counted from 1, so inputs 0 to 2 read "1 to 3".
void print(size_t index, const host::Word& word) {
  std::string others, strokes;
  for (const host::Candidate& other : word.alternatives) {
    if (other.text != word.text) others.append(others.empty() ? "or " : ", ").append(other.text);
  }
  for (const auto& [start, end] : word.input) {
    strokes.append(strokes.empty() ? "" : ", ").append(std::to_string(start.input + 1));
    if (end.input != start.input) strokes.append(" to ").append(std::to_string(end.input + 1));
  }
  std::printf("  %c  %-14s strokes %-12s %s\n", signOf(index), word.text.c_str(), strokes.c_str(), others.c_str());
}

// Keeps one recognizer with its resources for any number of files. The engine belongs to the
// caller and must outlive the reader.
class Reader {
 public:
  Reader(host::Engine& engine, const std::vector<std::string>& resources)
      : engine_(engine), recognizer_(engine.create(TypeId::FullRecognizer)) {
    require(engine, recognizer_ && engine.set(recognizer_, CandidateCountBProperty, u32(4)), "there is no recognizer");
    for (const std::string& path : resources) {
      // An empty path stands for no resource; that is how main leaves the lexicon out.
      if (path.empty()) continue;
      host::Object resource = engine.loadFile(path);
      require(engine, resource && engine.addResource(recognizer_, resource),
              "the resource " + path + " cannot be used");
    }
  }

  void show(const std::filesystem::path& path) {
    const std::vector<Stroke> strokes = readInk(path);
    // The recognizer is used again for the next file, so the ink of the last one has to go first.
    require(engine_, engine_.clearInput(recognizer_), "the old ink stays");
    host::Input input = engine_.input(recognizer_);
    for (const Stroke& stroke : strokes) require(engine_, input.stroke<f32>(stroke), "the ink is refused");
    require(engine_, engine_.run(recognizer_), path.string() + " cannot be read");
    const std::vector<host::Candidate> texts = engine_.candidates(recognizer_);
    std::vector<host::Word> words = wordsOfBestReading(engine_, recognizer_);
    // Gaps and line breaks come as words too. They go before drawing and printing, so that they
    // use up no signs and both count the same words.
    std::erase_if(words, [](const host::Word& word) { return word.text.find_first_not_of(" \n") == word.text.npos; });

    std::printf("%s, %zu strokes:\n\n", path.filename().c_str(), strokes.size());
    draw(strokes, words);
    std::printf("\n  is read as \"%s\"\n\n", texts.empty() ? "" : texts[0].text.c_str());
    for (size_t i = 0; i < words.size(); i++) print(i, words[i]);
    std::printf("\n");
  }

 private:
  host::Engine& engine_;
  host::Object recognizer_;
};

}  // namespace

int main(int argc, char** argv) try {
  const Arguments arguments(argc, argv, Usage, {"--model", "--lexicon", "--library"});
  host::Engine engine;
  const std::string library = arguments.text("--library", TAVORINE_LIBRARY);
  require(engine, engine.loadComponent(library.c_str()), "the library " + library + " cannot be loaded");

  // The English lexicon is the default only beside the default model. With --model alone its path
  // is empty, and the reader passes over it.
  Reader reader(engine,
                {arguments.text("--model", TAVORINE_MODELS "/latin_words.res"),
                 arguments.text("--lexicon", arguments.has("--model") ? "" : TAVORINE_MODELS "/english_lines.res")});
  for (const std::string& file : arguments.files) reader.show(file);
  if (!arguments.files.empty()) return 0;
  reader.show(TAVORINE_SAMPLES "/sentence.txt");
  reader.show(TAVORINE_SAMPLES "/year.txt");
  // A reader keeps the resources it was made with, so the Japanese sample gets another one on the
  // same engine.
  if (!arguments.has("--model"))
    Reader(engine, {TAVORINE_MODELS "/japanese.res"}).show(TAVORINE_SAMPLES "/japanese.txt");
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "demo: %s\n", error.what());
  return 1;
}
