#include "labelled_ink.h"

#include <charconv>
#include <fstream>
#include <stdexcept>

namespace tavorine {

namespace {

/// Takes a number off the front of `text`.
bool takeNumber(std::string_view& text, f32& number) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc()) return false;
  text.remove_prefix(size_t(end - text.data()));
  return true;
}

bool take(std::string_view& text, char mark) {
  if (!text.starts_with(mark)) return false;
  text.remove_prefix(1);
  return true;
}

}  // namespace

bool readStrokes(std::string_view text, std::vector<Stroke>& strokes) {
  do {
    Stroke& stroke = strokes.emplace_back();
    do {
      host::Point<f32> point;
      if (!takeNumber(text, point.x) || !take(text, ',') || !takeNumber(text, point.y)) return false;
      stroke.push_back(point);
    } while (take(text, ' '));
  } while (take(text, ';'));
  return text.empty();
}

std::vector<LabelledInk> readLabelledInk(const std::filesystem::path& path) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error("cannot read " + path.string());
  std::vector<LabelledInk> samples;
  for (std::string line; std::getline(file, line);) {
    if (line.ends_with('\r')) line.pop_back();
    const size_t writer = line.find('\t') + 1, ink = line.find('\t', writer) + 1;
    LabelledInk& sample = samples.emplace_back();
    if (writer == 0 || ink == 0 || !readStrokes(std::string_view(line).substr(ink), sample.strokes)) {
      throw std::runtime_error(path.string() + ": line " + std::to_string(samples.size()) + " is no labelled ink");
    }
    sample.label = line.substr(0, writer - 1);
    sample.writer = line.substr(writer, ink - writer - 1);
  }
  return samples;
}

}  // namespace tavorine
