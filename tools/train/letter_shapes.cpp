/*
 * Finds the shapes for a label: a single character by its own entry, a longer label by the
 * reliable shape closest to the extent of its letters together.
 */
#include "train/letter_shapes.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace tavorine::train {

LabelShapes shapesOf(std::string_view label) {
  const auto find = [](char character, std::string_view LetterShape::*list) {
    const auto found = std::ranges::find_if(letterShapes, [&](const LetterShape& shape) {
      return (shape.*list).find(character) != std::string_view::npos;
    });
    return found == std::end(letterShapes) ? i8(-1) : i8(found - letterShapes);
  };
  if (label.empty()) return {-1, -1};
  if (label.size() == 1) return {find(label[0], &LetterShape::characters), find(label[0], &LetterShape::others)};

  // For "gh" the deepest reach is 1.1 and the tallest 2, which no shape has; index 4 is closest,
  // at a distance of 0.4. Starting at 0 keeps marks above the base line from raising the bottom.
  f32 bottom = 0, top = 0;
  for (const char letter : label) {
    const i8 index = find(letter, &LetterShape::characters);
    if (index < 0) return {-1, -1};
    bottom = std::max(bottom, letterShapes[index].bottom);
    top = std::max(top, letterShapes[index].height - letterShapes[index].bottom);
  }
  const auto distance = [&](const LetterShape& shape) {
    return shape.isReliable ? std::abs(shape.bottom - bottom) + std::abs(shape.height - shape.bottom - top)
                            : std::numeric_limits<f32>::max();
  };
  return {i8(std::ranges::min_element(letterShapes, {}, distance) - letterShapes), -1};
}

}  // namespace tavorine::train
