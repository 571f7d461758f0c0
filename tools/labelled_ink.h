// Reads files of handwriting. Strokes are separated by ";", points by a space, the coordinates of a point by ",".
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "host/engine.h"

namespace tavorine {

using Stroke = std::vector<host::Point<f32>>;

/// One sample with a stroke a line; lines with # are comments. Throws std::runtime_error when there is none.
std::vector<Stroke> readInk(const std::filesystem::path&);

struct LabelledInk {
  std::string label, writer;
  std::vector<Stroke> strokes;
};

/// Appends the strokes of one text in this notation. False: it is none.
bool readStrokes(std::string_view text, std::vector<Stroke>& strokes);

/// One sample a line, with label, writer and ink separated by tabs. Throws std::runtime_error when the file cannot be
/// read, is empty, or a line has another form.
std::vector<LabelledInk> readLabelledInk(const std::filesystem::path&);

}  // namespace tavorine
