// Loads the component as a host does and lets it read: typed text first, then handwriting from a file of points.
//
//   demo [samples/hello.txt]...
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "labelled_ink.h"

using namespace tavorine;

namespace {

constexpr u32 Recognizer = TypeId::SimpleRecognizer, TypedSigns = TypeId::PunctuationResource;

void require(bool condition, const char* what) {
  if (!condition) throw std::runtime_error(what);
}

/// The ink as a few lines of text.
void draw(const std::vector<Stroke>& strokes) {
  constexpr i32 Columns = 76, MostRows = 14;
  f32 left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
  for (const Stroke& stroke : strokes) {
    for (const auto& [x, y] : stroke) {
      left = std::min(left, x), right = std::max(right, x);
      top = std::min(top, y), bottom = std::max(bottom, y);
    }
  }
  // A character cell is about twice as high as it is wide.
  const f32 cell = std::max({(right - left) / (Columns - 1), (bottom - top) / (2 * (MostRows - 1)), 1e-6f});
  const auto column = [&](f32 x) { return size_t((x - left) / cell); };
  const auto row = [&](f32 y) { return size_t((y - top) / (2 * cell)); };
  std::vector<std::string> rows(row(bottom) + 1, std::string(column(right) + 1, ' '));
  for (const Stroke& stroke : strokes) {
    for (size_t i = 0; i < stroke.size(); i++) {
      const auto from = stroke[i == 0 ? 0 : i - 1], to = stroke[i];
      const i32 steps = i32(std::hypot(to.x - from.x, to.y - from.y) / cell * 2) + 1;
      for (i32 k = 0; k <= steps; k++) {
        const f32 t = f32(k) / f32(steps);
        rows[row(from.y + (to.y - from.y) * t)][column(from.x + (to.x - from.x) * t)] = '#';
      }
    }
  }
  for (const std::string& line : rows) std::printf("    %s\n", line.c_str());
}

void print(const std::vector<host::Candidate>& candidates) {
  for (const host::Candidate& candidate : candidates) {
    std::printf("    %-24s score %.3f\n", candidate.text.c_str(), f64(candidate.score));
  }
}

void readTypedText(host::Engine& engine, std::string_view text) {
  host::Object recognizer = engine.create(Recognizer), signs = engine.create(TypedSigns);
  require(recognizer && engine.addResource(recognizer, signs) && engine.input(recognizer).text(text) &&
              engine.run(recognizer),
          "typed text cannot be read");
  std::printf("Typed text \"%.*s\" comes back as\n", int(text.size()), text.data());
  print(engine.candidates(recognizer));
}

void readHandwriting(host::Engine& engine, host::Object& recognizer, const std::string& path) {
  const std::vector<Stroke> strokes = readInk(path);
  std::printf("\n%s, %zu strokes:\n\n", path.c_str(), strokes.size());
  draw(strokes);
  require(engine.clearInput(recognizer), "the old ink stays");
  host::Input input = engine.input(recognizer);
  for (const Stroke& stroke : strokes) require(input.stroke<f32>(stroke), "the ink is refused");
  i32 steps = 0;
  require(engine.run(recognizer, [&](i32, i32) { return ++steps > 0; }), "the run fails");
  std::printf("\n  is read, in %d %s, as\n", steps, steps == 1 ? "step" : "steps");
  print(engine.candidates(recognizer));
}

}  // namespace

int main(int argc, char** argv) try {
  host::Engine engine;
  require(engine.loadComponent(TAVORINE_LIBRARY), "the library cannot be loaded");
  readTypedText(engine, "hello world");

  host::Object model = engine.loadFile(TAVORINE_MODELS "/latin.res"), recognizer = engine.create(Recognizer);
  require(model && recognizer && engine.addResource(recognizer, model), "the model cannot be used");
  std::vector<std::string> files(argv + 1, argv + argc);
  if (files.empty()) files = {TAVORINE_SAMPLES "/hello_world.txt", TAVORINE_SAMPLES "/year.txt"};
  for (const std::string& file : files) readHandwriting(engine, recognizer, file);
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "demo: %s\n", error.what());
  return 1;
}
