/*
 * Makes words out of single characters and bends writing so that networks see more variety.
 * WordMaker sorts samples by writer and character, and make sets one writer's samples side by side
 * on a line, borrowing from others what that writer lacks. Ink and label grow together in
 * setOnLine, so the text always matches the strokes. distortWriting works on any strokes and knows
 * nothing of letters. Distances are absolute and assume an x about `Body` high, with y growing
 * downwards.
 */
#include "train/words/made_ink.h"

#include <algorithm>
#include <numbers>
#include <stdexcept>

#include "train/distortion.h"
#include "train/letter_shapes.h"

namespace tavorine::train {

namespace {

constexpr f32 Body = 100;  ///< the height of an x

// A sine of random height, length and phase. The draws happen in the order of the members, so
// moving a member changes what a given seed produces.
class Wave {
 public:
  Wave(f32 height, f32 shortest, f32 longest, Random& random)
      : height_(height * random.normal()),
        frequency_(2 * std::numbers::pi_v<f32> / (shortest + random.share() * (longest - shortest))),
        phase_(random.within(std::numbers::pi_v<f32>)) {}
  f32 at(f32 place) const { return height_ * std::sin(frequency_ * place + phase_); }

 private:
  f32 height_, frequency_, phase_;
};

std::string madeText(Random& random) {
  constexpr std::string_view small = "abcdefghijklmnopqrstuvwxyz", capitals = "ABCDEFGHIJKLMNOPQRSTUVWXYZ",
                             digits = "0123456789", inNumbers = ".,:/-+=", inWords = "'-/&@.", closing = ".,.,:;!?)\"'",
                             opening = "(\"";
  // Both limits count: 3 and 7 give lengths from 3 to 7.
  const auto some = [&](std::string_view from, u32 least, u32 most) {
    std::string text(least + random.below(most - least + 1), ' ');
    for (char& character : text) character = from[random.below(u32(from.size()))];
    return text;
  };
  const auto one = [&](std::string_view from) { return some(from, 1, 1); };
  std::string text;
  // Works as a percentage: 10 small words, 20 in capitals, 15 capitalised, 15 numbers, 10 numbers
  // with a mark inside, 7 words with one, 6 with an opening mark and 17 with a closing one. Marks
  // that are repeated in their string come up more often.
  const u32 kind = random.below(100);
  if (kind < 10) return some(small, 3, 7);
  if (kind < 30) return some(capitals, 2, 7);
  if (kind < 45) return text.append(one(capitals)).append(some(small, 2, 5));
  if (kind < 60) return some(digits, 2, 6);
  if (kind < 70) return text.append(some(digits, 1, 3)).append(one(inNumbers)).append(some(digits, 1, 3));
  if (kind < 77) return text.append(some(small, 2, 4)).append(one(inWords)).append(some(small, 1, 3));
  if (kind < 83) return text.append(one(opening)).append(some(small, 3, 6));
  return text.append(some(small, 3, 6)).append(one(closing));
}

/// Adds a character whose left end is at `left`, on the line at `base`. Gives its right end.
f32 setOnLine(const LabelledInk& character, f32 left, f32 base, f32 tallness, Random& random, LabelledInk& word) {
  const LetterShape& shape = letterShapes[shapesOf(character.label).usual];
  const Bounds bounds = boundsOf(character.strokes);
  // The height of a dot or a dash says nothing: those keep their size.
  const f32 height = shape.height * Body * (shape.height > 1 ? tallness : 1) * std::exp(0.08f * random.normal());
  // The lower limit of 20 units keeps a nearly flat sample from being blown up: one that is 2 high
  // and should be 100 is scaled by 5, not 50.
  const f32 scale = shape.height < 0.2f ? 1 : height / std::max(bounds.bottom - bounds.top, 0.2f * Body);
  // Positive shape.bottom values reach below the line: 0.3 puts the lowest point 30 units under
  // `base`, give or take the jitter.
  const f32 bottom = base + (shape.bottom + 0.07f * random.normal()) * Body;
  // Each stroke is copied, as the sample is shared by all words made from it.
  for (Stroke stroke : character.strokes) {
    for (auto& [x, y] : stroke) x = left + (x - bounds.left) * scale, y = bottom + (y - bounds.bottom) * scale;
    word.strokes.push_back(std::move(stroke));
  }
  word.label += character.label;
  return left + (bounds.right - bounds.left) * scale;
}

}  // namespace

// All deviations grow with `strength`; at 0 the writing is merely shifted up or down. `middle` is
// taken off and not put back, so the result lies around y = 0.
void distortWriting(std::vector<Stroke>& strokes, f32 strength, Random& random) {
  const auto draw = [&](f32 deviation) { return strength * deviation * random.normal(); };
  const Bounds bounds = boundsOf(strokes);
  const f32 middle = (bounds.top + bounds.bottom) / 2;
  // The exponential keeps the stretch above 0: one deviation at strength 1 gives 1.22 or 0.82.
  const f32 stretch = std::exp(draw(0.2f)), slant = draw(0.2f);
  const f32 angle = draw(0.04f), cosine = std::cos(angle), sine = std::sin(angle);
  // These waves depend on the place and are shared by all strokes, so neighbouring strokes bend
  // together and letters hold their form.
  const Wave xByX(strength * 5.5f, 150, 600, random), xByY(strength * 5.5f, 150, 600, random),
      yByX(strength * 5.5f, 150, 600, random), yByY(strength * 5.5f, 150, 600, random),
      height(strength * 0.16f, 300, 1500, random), lean(strength * 0.12f, 400, 1200, random);
  for (Stroke& stroke : strokes) {
    // Drawn anew for each stroke, which shifts as a whole against the others.
    const f32 moveX = draw(4), moveY = draw(4);
    // The hand also strays along its way, which opens and closes loops.
    const f32 stray = strength * 3.5f;
    const Wave xByWay[] = {{stray, 120, 300, random}, {stray, 250, 700, random}};
    const Wave yByWay[] = {{stray, 120, 300, random}, {stray, 250, 700, random}};
    f32 way = 0;
    auto before = stroke[0];
    for (auto& point : stroke) {
      way += std::hypot(point.x - before.x, point.y - before.y);
      // Has to be saved before `point` is overwritten, so that `way` measures the length of the
      // undistorted stroke.
      before = point;
      const f32 x = point.x + xByWay[0].at(way) + xByWay[1].at(way);
      const f32 y = point.y + yByWay[0].at(way) + yByWay[1].at(way) - middle;
      const f32 bentY = y * (1 + height.at(x)) + yByX.at(x) + yByY.at(y) + moveY;
      // Slant multiplies the bent height, so it follows the new shape and leaves points at the
      // middle where they are.
      const f32 bentX = (x + xByX.at(x) + xByY.at(y) + moveX) * stretch + (slant + lean.at(x)) * bentY;
      point = {cosine * bentX - sine * bentY, sine * bentX + cosine * bentY};
    }
  }
}

// Keeps pointers into `characters`, which must outlive this object and not move. Labels need at
// least one character, the first of which is the key. Writers' names serve to group the samples
// and are then dropped.
WordMaker::WordMaker(std::span<const LabelledInk> characters) {
  std::map<std::string, Samples> writers;
  for (const LabelledInk& ink : characters) {
    ofAll_[ink.label[0]].push_back(&ink);
    writers[ink.writer][ink.label[0]].push_back(&ink);
  }
  for (auto& [name, samples] : writers) byWriter_.push_back(std::move(samples));
}

// Falls back on all writers when the preferred samples lack the character, and throws when nobody
// has it.
const LabelledInk& WordMaker::sampleOf(char character, const Samples& preferred, Random& random) const {
  const Samples& from = preferred.contains(character) ? preferred : ofAll_;
  if (!from.contains(character)) throw std::runtime_error(std::string("nobody has written a single ") + character);
  const auto& samples = from.at(character);
  return *samples[random.below(u32(samples.size()))];
}

LabelledInk WordMaker::make(Random& random, const std::string& text) const {
  const Samples& writer = byWriter_[random.below(u32(byWriter_.size()))];
  // One usual gap of 10 to 40 units for the whole word, as a writer sets letters evenly; each gap
  // then strays a little from it.
  const f32 usualGap = (0.1f + 0.3f * random.share()) * Body;
  const f32 tallness = std::exp(0.1f * random.normal());
  LabelledInk word;
  f32 pen = 0;
  for (const char character : text.empty() ? madeText(random) : text) {
    pen = setOnLine(sampleOf(character, writer, random), pen, 0, tallness, random, word);
    pen += usualGap + random.within(0.15f * Body);
  }
  return word;
}

void WordMaker::addClosingMark(LabelledInk& ink, Random& random) const {
  constexpr std::string_view onTheLine = "abcdehklmnorstuvwx", marks = "....,,,,;:!?)";
  constexpr f32 LastLetters = 2 * Body;
  const std::string_view text = ink.label;
  // The last three letters must all stand on the line without reaching below it, because the line
  // is guessed from their lowest point. Otherwise the ink stays unchanged.
  if (text.size() < 3 || text.substr(text.size() - 3).find_first_not_of(onTheLine) != text.npos) return;
  const Bounds bounds = boundsOf(ink.strokes);
  // Starts at the top, the least y, and takes the greatest y in the last 200 units: with a right
  // edge at 900, points beyond 700 count.
  f32 base = bounds.top;
  for (const Stroke& stroke : ink.strokes) {
    for (const auto& [x, y] : stroke) base = x > bounds.right - LastLetters ? std::max(base, y) : base;
  }
  // With no preferred samples the mark may come from any writer. Repeats in `marks` make a dot or
  // a comma come up 4 times in 13 each.
  const LabelledInk& mark = sampleOf(marks[random.below(marks.size())], {}, random);
  // Also adds the mark to the label, which `text` looks into, so `text` must not be used after
  // this.
  setOnLine(mark, bounds.right + 0.7f * Body * random.share(), base, 1, random, ink);
}

}  // namespace tavorine::train
