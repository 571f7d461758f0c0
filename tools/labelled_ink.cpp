/*
 * Turns text files of pen strokes into lists of points, and throws with the file's name and, for a
 * malformed line, its number. Both readers open the file and split it into lines the same way, and
 * both leave the notation of points to readStrokes. That works through small helpers which each
 * cut what they recognise off the front of one shared view, so the order of their calls is the
 * grammar.
 */
#include "labelled_ink.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstring>
#include <fstream>
#include <stdexcept>

namespace tavorine {

namespace {

/// Takes a number off the front of `text`; "inf" and "nan" are none.
bool takeNumber(std::string_view& text, f32& number) {
  // from_chars skips neither blanks nor a plus sign, so the number has to begin at the very front.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || !std::isfinite(number)) return false;
  text.remove_prefix(size_t(end - text.data()));
  return true;
}

bool take(std::string_view& text, char mark) {
  if (!text.starts_with(mark)) return false;
  text.remove_prefix(1);
  return true;
}

/// However many there are. False: none.
bool takeBlanks(std::string_view& text) {
  const size_t count = std::min(text.find_first_not_of(" \t"), text.size());
  text.remove_prefix(count);
  return count > 0;
}

/// Without the line's end, whichever it is.
bool readLine(std::istream& file, std::string& line) {
  if (!std::getline(file, line)) return false;
  if (line.ends_with('\r')) line.pop_back();
  return true;
}

std::ifstream openFile(const std::filesystem::path& path) {
  std::ifstream file(path);
  file.peek();  // a folder opens, but cannot be read
  // An empty file only reaches its end in peek, which is no failure; the readers report it
  // themselves.
  if (file.fail()) throw std::runtime_error("cannot read " + path.string() + ": " + std::strerror(errno));
  return file;
}

}  // namespace

bool readStrokes(std::string_view text, std::vector<Stroke>& strokes) {
  do {
    Stroke& stroke = strokes.emplace_back();
    takeBlanks(text);
    do {
      host::Point<f32> point;
      // On failure the strokes added so far stay in the list, the last one perhaps without points.
      if (!takeNumber(text, point.x) || !take(text, ',') || !takeNumber(text, point.y)) return false;
      stroke.push_back(point);
    } while (takeBlanks(text) && !text.empty() && text[0] != ';');
  } while (take(text, ';'));
  // Anything left over makes the text wrong: "1,2x" arrives here with "x".
  return text.empty();
}

std::vector<Stroke> readInk(const std::filesystem::path& path) {
  std::ifstream file = openFile(path);
  std::vector<Stroke> strokes;
  size_t number = 0;
  for (std::string line; readLine(file, line);) {
    number++;
    if (line.find_first_not_of(" \t") == std::string::npos || line[0] == '#') continue;
    if (!readStrokes(line, strokes)) {
      throw std::runtime_error(path.string() + ", line " + std::to_string(number) +
                               ": a stroke is a row of points, such as 10,113 12,119 11,125");
    }
  }
  if (strokes.empty()) throw std::runtime_error(path.string() + " has no strokes");
  return strokes;
}

std::vector<LabelledInk> readLabelledInk(const std::filesystem::path& path) {
  std::ifstream file = openFile(path);
  std::vector<LabelledInk> samples;
  for (std::string line; readLine(file, line);) {
    // A missing tab gives npos, and npos + 1 wraps to 0. For "a", tab, "w1", tab, ink, `writer` is
    // 2 and `ink` is 5, so the writer's name has 5 - 2 - 1 = 2 characters.
    const size_t writer = line.find('\t') + 1, ink = line.find('\t', writer) + 1;
    LabelledInk& sample = samples.emplace_back();
    if (writer == 0 || ink == 0 || !readStrokes(std::string_view(line).substr(ink), sample.strokes)) {
      throw std::runtime_error(
          path.string() + ", line " + std::to_string(samples.size()) +
          ": a sample is label, writer and ink with tabs between them, and ink is such as 10,113 12,119;16,61");
    }
    sample.label = line.substr(0, writer - 1);
    sample.writer = line.substr(writer, ink - writer - 1);
  }
  if (samples.empty()) throw std::runtime_error(path.string() + " has no samples");
  return samples;
}

}  // namespace tavorine
