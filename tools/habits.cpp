/*
 * Changes labelled ink as if it had been written in another way, by moving points and by adding,
 * dropping or reordering strokes. writtenWith splits a habit into name and number and then takes
 * one of two ways: the page habits gather three lines of a writer into one sample, the others
 * change a copy of each sample by itself. Labels stay as they are, except that a page joins those
 * of its lines with line breaks. Late words are found while a line still stands alone, because
 * words are told apart by x only. The random numbers have a fixed seed, so that runs can be
 * compared.
 */
#include "habits.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <numbers>
#include <random>
#include <stdexcept>

namespace tavorine {

namespace {

// A small x is about 100 high.
constexpr f32 LineDistance = 400;
constexpr size_t LinesOfPage = 3;

// Serves for strokes and for the gaps between them; a gap begins where the ink to its left ends.
struct Extent {
  f32 left, right;
};

// The stroke needs at least one point. For a single point both ends are equal.
Extent extentOf(const Stroke& stroke) {
  const auto [first, last] = std::ranges::minmax(stroke, {}, &host::Point<f32>::x);
  return {first.x, last.x};
}

// Never less than 0, even if all ink lies to the left of it.
f32 rightEnd(const LabelledInk& ink) {
  f32 right = 0;
  for (const Stroke& stroke : ink.strokes) right = std::max(right, extentOf(stroke).right);
  return right;
}

/// Where the ink of a line or word has its weight.
f32 middle(const LabelledInk& ink) {
  f64 sum = 0, count = 0;
  for (const Stroke& stroke : ink.strokes) {
    for (const auto& point : stroke) sum += point.y, count++;
  }
  return f32(sum / count);
}

// `change` gets both old coordinates by value, so the new x cannot slip into the sum for the new
// y.
template <class Change>
void changePoints(LabelledInk& ink, const Change& change) {
  for (Stroke& stroke : ink.strokes) {
    for (auto& point : stroke) point = change(point.x, point.y);
  }
}

// Turns about the origin, not the middle of the ink, so ink far from it also moves. As y grows
// downwards, a positive angle turns clockwise.
void turn(LabelledInk& ink, f32 degrees) {
  const f32 angle = degrees * std::numbers::pi_v<f32> / 180, cosine = std::cos(angle), sine = std::sin(angle);
  changePoints(ink, [&](f32 x, f32 y) { return host::Point<f32>{cosine * x - sine * y, sine * x + cosine * y}; });
}

/// The strokes of the `number`-th word come last; gives their count. A line is parted into words at its widest gaps.
size_t writeLast(LabelledInk& line, size_t number) {
  const size_t spaces = size_t(std::ranges::count(line.label, ' '));
  std::vector<Extent> extents;
  for (const Stroke& stroke : line.strokes) extents.push_back(extentOf(stroke));
  // Going from left to right, a gap opens only where a stroke begins beyond all ink so far.
  // Strokes at 0-50, 10-20 and 70-90 leave the one gap 50-70.
  std::ranges::sort(extents, {}, &Extent::left);
  std::vector<Extent> gaps;
  f32 right = extents[0].right;
  for (const Extent& extent : extents) {
    if (extent.left > right) gaps.push_back({right, extent.left});
    right = std::max(right, extent.right);
  }
  std::ranges::sort(gaps, std::greater(), [](const Extent& gap) { return gap.right - gap.left; });
  // A label with two spaces keeps the two widest gaps; the narrower ones lie within words. With
  // fewer gaps than spaces, fewer words are found.
  gaps.resize(std::min(gaps.size(), spaces));
  const auto wordOf = [&](const Stroke& stroke) {
    const f32 left = extentOf(stroke).left;
    // Words count from 1, from the left: with the gap 50-70 a stroke that begins at 70 is in word
    // 2.
    return 1 + size_t(std::ranges::count_if(gaps, [&](const Extent& gap) { return gap.right <= left; }));
  };
  const auto isOther = [&](const Stroke& stroke) { return wordOf(stroke) != number; };
  // Stable, so both parts keep their order of writing. A number that no word has moves nothing and
  // gives 0.
  return size_t(line.strokes.end() - std::stable_partition(line.strokes.begin(), line.strokes.end(), isOther));
}

/// The first line may be a heading.
LabelledInk pageOf(std::span<const LabelledInk> lines, f32 distance, f32 headingSize = 1) {
  LabelledInk page = {.writer = lines[0].writer};
  for (size_t i = 0; i < lines.size(); i++) {
    // A copy, because its strokes are moved out while writtenWith still needs their count in the
    // first line.
    LabelledInk line = lines[i];
    const f32 size = i == 0 ? headingSize : 1, from = middle(line), to = f32(i) * distance;
    changePoints(line, [&](f32 x, f32 y) { return host::Point<f32>{size * x, to + size * (y - from)}; });
    page.label += (i > 0 ? "\n" : "") + line.label;
    std::ranges::move(line.strokes, std::back_inserter(page.strokes));
  }
  return page;
}

// A page is done when a writer's third line comes. Lines left over are dropped: seven of one
// writer make two pages.
std::vector<std::vector<LabelledInk>> linesOfPages(std::span<const LabelledInk> lines) {
  std::map<std::string, std::vector<LabelledInk>> writers;
  std::vector<std::vector<LabelledInk>> pages;
  for (const LabelledInk& line : lines) {
    std::vector<LabelledInk>& waiting = writers[line.writer];
    waiting.push_back(line);
    if (waiting.size() == LinesOfPage) pages.push_back(std::exchange(waiting, {}));
  }
  return pages;
}

/// The pen rests where the word ends, and the sensor trembles by 0.2 % of a small letter.
void rest(LabelledInk& ink, size_t points, std::mt19937& random) {
  std::normal_distribution<f32> tremble(0, 0.2f);
  Stroke& stroke = ink.strokes.back();
  // A copy, since push_back may move the points. Each trembling is measured from here, so the pen
  // does not drift.
  const host::Point<f32> end = stroke.back();
  for (size_t i = 0; i < points; i++) stroke.push_back({end.x + tremble(random), end.y + tremble(random)});
}

/// Draws a part of a letter again when the word is written.
void touchUp(LabelledInk& ink, std::mt19937& random) {
  constexpr f32 Length = 80, Inaccuracy = 4;
  const Stroke& stroke = ink.strokes[random() % ink.strokes.size()];
  Stroke again;
  f32 way = 0;
  for (size_t i = random() % stroke.size(); i < stroke.size() && way < Length; i++) {
    // The way counts from the starting point, which also keeps i - 1 from being used at the first
    // point of a stroke.
    if (!again.empty()) way += std::hypot(stroke[i].x - stroke[i - 1].x, stroke[i].y - stroke[i - 1].y);
    again.push_back({stroke[i].x + Inaccuracy, stroke[i].y + Inaccuracy});
  }
  // Last, because `stroke` refers into the vector that may move here.
  ink.strokes.push_back(std::move(again));
}

}  // namespace

const char* const HabitUsage =
    "  late=N      a line whose N-th word is written last\n"
    "  page=N      three lines of one writer, N apart\n"
    "  tilt=N      the same, 400 apart and turned by N degrees\n"
    "  heading=N   the same, the first line N times as large\n"
    "  page-late=N the same, the N-th word of the first line written last\n"
    "  slope=N     a line or a word turned by N degrees\n"
    "  tap=N       a stray tap N to the right of where a word is then written\n"
    "  rest=N      a pen that rests for N points where a word ends\n"
    "  touched=N   N parts of letters drawn again behind the word\n"
    "  typed=0     no ink, but the text typed";

std::vector<LabelledInk> writtenWith(const std::string& habit, std::span<const LabelledInk> samples) {
  constexpr f32 LargestNumber = 100'000;
  const std::string name = habit.substr(0, habit.find('='));
  const char* const end = habit.data() + habit.size();
  f32 number = 0;
  // Without a "=" the start would lie behind the end; min makes the number empty instead, and that
  // is refused below.
  const auto [stop, error] = std::from_chars(std::min(habit.data() + name.size() + 1, end), end, number);
  // Refuses trailing characters, as in 5x. The negated comparison also catches NaN, which
  // from_chars accepts.
  if (error != std::errc() || stop != end || !(std::abs(number) <= LargestNumber)) {
    throw std::runtime_error("a habit needs a number; there are\n" + std::string(HabitUsage));
  }
  // Negative numbers become 0, and fractions are cut off: 2.7 counts as 2.
  const size_t count = size_t(std::max(number, 0.0f));
  std::mt19937 random(1);
  std::vector<LabelledInk> made;
  if (name == "page" || name == "tilt" || name == "heading" || name == "page-late") {
    for (std::vector<LabelledInk>& lines : linesOfPages(samples)) {
      const size_t late = name == "page-late" ? writeLast(lines[0], count) : 0;
      made.push_back(pageOf(lines, name == "page" ? number : LineDistance, name == "heading" ? number : 1));
      if (name == "tilt") turn(made.back(), number);
      const auto firstLineEnd = made.back().strokes.begin() + std::ssize(lines[0].strokes);
      // Moves the late word from the end of the first line behind all other lines. With 9 strokes
      // in that line, 2 of them late, and 10 below, strokes 7 and 8 become 17 and 18. If none is
      // late, nothing moves.
      std::rotate(firstLineEnd - std::ptrdiff_t(late), firstLineEnd, made.back().strokes.end());
    }
    if (made.empty()) throw std::runtime_error("a page needs three lines of one writer, and there are none");
    return made;
  }
  for (LabelledInk ink : samples) {
    if (name == "late") {
      writeLast(ink, count);
    } else if (name == "slope") {
      turn(ink, number);
    } else if (name == "tap") {
      // A stroke of one point, put first. Its place is worked out before it is inserted, from the
      // word alone.
      ink.strokes.insert(ink.strokes.begin(), {{rightEnd(ink) + number, middle(ink)}});
    } else if (name == "rest") {
      rest(ink, count, random);
    } else if (name == "touched") {
      for (size_t i = 0; i < count; i++) touchUp(ink, random);
    } else if (name == "typed") {
      ink.strokes.clear();
    } else {
      throw std::runtime_error(name + " is no habit; there are\n" + HabitUsage);
    }
    made.push_back(std::move(ink));
  }
  return made;
}

}  // namespace tavorine
