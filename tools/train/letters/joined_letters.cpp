/*
 * Makes samples of two letters written in one go. For each pair it picks a sample of either
 * letter, by the same writer where it can, scales both to a common line by their shapes and sets
 * them side by side. The longest strokes of the two become one, and the remaining strokes follow
 * it.
 */
#include "train/letters/joined_letters.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "train/letter_shapes.h"

namespace tavorine::train {

namespace {

constexpr f32 LineHeight = 100;  ///< of an x

/// A letter on its line.
struct PlacedLetter {
  std::vector<Stroke> strokes;
  f32 width = 1;
  size_t body = 0;  ///< the longest stroke

  PlacedLetter(const LabelledInk& ink, f32 left, Random& random) : strokes(ink.strokes) {
    f32 height = 1;
    for (const Stroke& stroke : strokes) {
      for (const auto& point : stroke) {
        height = std::max(height, point.y);
        width = std::max(width, point.x);
      }
    }
    const i8 index = shapesOf(ink.label).usual;
    const LetterShape& shape = letterShapes[std::max<i8>(index, 0)];
    // An "h" that is 50 high has a shape of height 2, so its scale is about 4, varied by the
    // random factor.
    const f32 scale = LineHeight * shape.height / height * (1 + 0.08f * random.normal());
    f32 longest = -1;
    for (Stroke& stroke : strokes) {
      for (auto& point : stroke) {
        // The base line is y = 0 and y grows downwards: a "g" starts at -110 and, without the
        // random factor, ends at 110.
        point = {left + point.x * scale, point.y * scale + LineHeight * (shape.bottom - shape.height)};
      }
      f32 length = 0;
      for (size_t i = 1; i < stroke.size(); i++) {
        length += std::hypot(stroke[i].x - stroke[i - 1].x, stroke[i].y - stroke[i - 1].y);
      }
      // On equal length the earlier stroke stays the body; starting at -1 lets even a single point
      // become one.
      if (length <= longest) continue;
      longest = length;
      body = size_t(&stroke - strokes.data());
    }
    width *= scale;
  }
};

/// Both bodies in one stroke, with a bow between them; then the dots and bars.
std::vector<Stroke> join(const PlacedLetter& a, const PlacedLetter& b) {
  constexpr u32 StepCount = 6;
  constexpr f32 BowDepth = 12;
  Stroke joined = a.strokes[a.body];
  const host::Point<f32> from = joined.back(), to = b.strokes[b.body].front();
  // Both ends are left out because the strokes already hold them. x advances evenly while y eases
  // in and out; step 3 is halfway in both, then 12 lower for the bow.
  for (u32 step = 1; step < StepCount; step++) {
    const f32 part = f32(step) / StepCount, eased = part * part * (3 - 2 * part);
    joined.push_back(
        {from.x + part * (to.x - from.x), from.y + eased * (to.y - from.y) + BowDepth * std::sin(3.1416f * part)});
  }
  joined.insert(joined.end(), b.strokes[b.body].begin(), b.strokes[b.body].end());
  std::vector<Stroke> strokes = {std::move(joined)};
  for (const PlacedLetter* letter : {&a, &b}) {
    for (size_t i = 0; i < letter->strokes.size(); i++) {
      if (i != letter->body) strokes.push_back(letter->strokes[i]);
    }
  }
  return strokes;
}

}  // namespace

std::vector<LabelledInk> joinLetters(std::span<const LabelledInk> letters, std::span<const std::string> pairs,
                                     u32 countOfEach, Random& random) {
  std::map<std::string, std::vector<const LabelledInk*>, std::less<>> byLabel;
  for (const LabelledInk& letter : letters) byLabel[letter.label].push_back(&letter);
  const auto pick = [&](char letter) {
    const auto& choice = byLabel.at(std::string(1, letter));
    return choice[random.below(u32(choice.size()))];
  };
  std::vector<LabelledInk> made;
  for (const std::string& pair : pairs) {
    for (u32 i = 0; i < countOfEach; i++) {
      const LabelledInk *first = pick(pair[0]), *second = pick(pair[1]);
      // After 30 more draws a letter by someone else is accepted, so a writer without this letter
      // cannot block the loop.
      for (u32 trial = 0; trial < 30 && second->writer != first->writer; trial++) second = pick(pair[1]);
      const PlacedLetter a(*first, 0, random);
      // `a.width` is already scaled, so the gap is in units of the line: a share of 0.5 leaves 25.
      const PlacedLetter b(*second, a.width + LineHeight * (0.15f + 0.2f * random.share()), random);
      made.push_back({pair, first->writer, join(a, b)});
    }
  }
  return made;
}

}  // namespace tavorine::train
