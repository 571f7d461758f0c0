/*
 * Turns levels of one byte into costs and costs back into levels, and reads or writes the model
 * behind them. fillCosts first expands the levels into a WordCosts table for one kind of
 * classifier and one weight; after that the word functions only look up and add. Pair and trigram
 * levels are found through two chained KeyRows or by row and column. One storedForm body serves
 * reading, writing and measuring, so the order of its calls is the format.
 */
#include "linguistic/lexicon/word_cost_model.h"

#include <algorithm>

namespace tavorine {

// ---- costs ----

WordCostModel::Line WordCostModel::lineOf(Group group, u32 kind, f32 weight) const {
  const f32* line = weights_[group][kind];
  return {f64(weight) * f64(line[0]), f64(weight) * f64(line[1])};
}

bool WordCostModel::fillCosts(ClassifierKind kind, f32 weight, const PackedGraph::Layout& values,
                              WordCosts& costs) const {
  const u32 place = placeOfKind(kind);
  if (place >= ClassifierKindCount) return false;
  // This also sets the levels to 0, so a group skipped below adds nothing to a word.
  costs = {.floor = floors_[place]};
  const bool isPresent[] = {values.hasLevels, values.hasClasses, values.hasClasses, detail_ == Trigrams,
                            detail_ == Trigrams};
  for (const Group group : {Word, Unigram, Bigram, Pair, Trigram}) {
    if (!isPresent[group]) continue;
    const Levels& levels = levels_[group];
    const Line line = lineOf(group, place, weight);
    // Words keep level 0 apart for zeroValue_, so their scale begins at level 1. With a count of 5
    // there are 3 steps: level 1 is worth low, level 3 lies two thirds of the way up and level 4
    // is worth high.
    const u32 zeroLevels = group == Word;
    const f64 steps = levels.stepCount(group);
    for (u32 i = 0; i < std::min<u32>(levels.count, 256); i++) {
      const f64 t = steps > 0 ? (f64(i) - zeroLevels) / steps : 0;
      const f64 value = i < zeroLevels ? f64(zeroValue_) : (1 - t) * f64(levels.low) + t * f64(levels.high);
      // A weight of 0 would wipe out the differences between levels, so the levels become
      // impossible instead.
      costs.levels[group][i] = weight > 0 ? toCost(line.offset + line.slope * value) : CostImpossible;
    }
  }
  return true;
}

bool WordCostModel::quantize(Group group, ClassifierKind kind, f32 weight, Cost cost, QuantizedCost& out) const {
  const u32 place = placeOfKind(kind);
  if (place >= ClassifierKindCount) return false;
  const Levels& levels = levels_[group];
  const Line line = weight > 0 ? lineOf(group, place, weight) : Line{CostUnit, CostUnit};
  // Solves score = offset + slope * worth for the worth; a cost is the negated score in units of
  // CostUnit.
  const f64 value = (-line.offset - f64(cost) / CostUnit) / line.slope;
  out = {cost, f32(value), 0, f32(line.offset), f32(line.slope), levels.high, levels.low};
  if (value < f64(levels.low)) {
    out.value = f32(line.offset + line.slope * f64(zeroValue_));
  } else {
    const f64 width = f64(levels.high) - f64(levels.low);
    // Reverses the interpolation in fillCosts. For words with low -10, high -4 and a count of 5, a
    // worth of -6 gives 3 * 4 / 6 = 2 steps and so level 3. Equal ends would divide by zero and
    // count as step 0.
    const f64 step = width != 0 ? levels.stepCount(group) * (value - f64(levels.low)) / width : 0;
    out.level = roundTo<u16>(step + (group == Word ? 1 : 0));
  }
  return true;
}

// ---- words ----

Cost WordCostModel::levelCost(const WordCosts& costs, Group group, u32 place) const {
  const auto& table = levels_[group].table;
  // A place beyond the table costs nothing, which also covers a model that has no such table.
  return place < table.count() ? costs.levels[group][table[place]] : 0;
}

Cost WordCostModel::wordCost(const WordCosts& costs, WordValues word) const {
  Cost cost = costs.levels[Word][word.level];
  addCost(cost, levelCost(costs, Unigram, word.wordClass));
  return std::max(cost, costs.floor);
}

Cost WordCostModel::wordCostAfterClass(const WordCosts& costs, u8 previous, WordValues word) const {
  Cost cost = costs.levels[Word][word.level];
  // The table has one row for each previous class: with 4 classes, class 3 after class 2 is at 2 *
  // 4 + 3 = 11.
  addCost(cost, levelCost(costs, Bigram, u32(previous) * classCount_ + word.wordClass));
  return std::max(cost, costs.floor);
}

Cost WordCostModel::classPairCost(const WordCosts& costs, u8 a, u8 b) const {
  return levelCost(costs, Pair, u32(a) * classCount_ + b);
}

Cost WordCostModel::wordCostAfterClasses(const WordCosts& costs, u8 a, u8 b, WordValues word) const {
  Cost cost = costs.levels[Word][word.level];
  u8 level;
  // A listed trigram stands in for both other costs; one that is not listed falls back to the pair
  // a, b plus the word's class after b.
  if (findClassTrigram(a, b, word.wordClass, level)) {
    addCost(cost, costs.levels[Trigram][level]);
  } else {
    addCost(cost, classPairCost(costs, a, b));
    addCost(cost, levelCost(costs, Bigram, u32(b) * classCount_ + word.wordClass));
  }
  return std::max(cost, costs.floor);
}

bool WordCostModel::findClassTrigram(u8 a, u8 b, u8 c, u8& level) const {
  u32 place;
  // The place of b among the second classes is also its row among the third classes, so the second
  // search needs the result of the first. The last place indexes the trigram levels.
  if (!secondClasses_.find(a, b, place) || !thirdClasses_.find(place, c, place)) return false;
  level = levels_[Trigram].table[place];
  return true;
}

bool WordCostModel::KeyRows::find(u32 row, u8 key, u32& place) const {
  // A row needs its own start and the next one, so empty starts have no rows at all.
  if (row + 1 >= starts.count()) return false;
  const u8* end = keys.begin() + starts[row + 1];
  const u8* found = std::lower_bound(keys.begin() + starts[row], end, key);
  place = u32(found - keys.begin());
  return found != end && *found == key;
}

u32 WordCostModel::memorySize() const {
  u32 size = 0;
  for (const Levels& levels : levels_) size += levels.table.memorySize();
  for (const KeyRows* rows : {&secondClasses_, &thirdClasses_}) {
    size += rows->starts.memorySize() + rows->keys.memorySize();
  }
  return size;
}

// ---- stored form ----

template <class Form>
bool WordCostModel::KeyRows::storedForm(Form& form, u64 rowCount) {
  u32 keyCount = keys.count();
  if (!form.array(starts, rowCount + 1) || !form.number(keyCount) || !form.array(keys, keyCount)) return false;
  // Starts that ascend and end within the keys keep the rows that find searches inside the array.
  if (!Form::reading || (std::is_sorted(starts.begin(), starts.end()) && starts.last() <= keyCount)) return true;
  return form.ctx.fail(ErrorBadFormat, keyCount);
}

template <class Form>
bool WordCostModel::storedForm(Form& form, Detail detail) {
  Levels& words = levels_[Word];
  // Each group has an offset and a slope for 3 kinds, which makes 6 numbers.
  const auto weights = [&](u32 groups) { return form.values(std::span(&weights_[0][0][0], groups * 6)); };
  if (detail != Words && !form.number(classCount_)) return false;
  if (!form.number(words.low) || !form.number(words.high) || !form.number(zeroValue_) || !form.number(words.count)) {
    return false;
  }
  if (detail == Words) {
    if (form.version >= 258) return weights(1);
    // One kind of classifier for all.
    if (!form.values(std::span(weights_[Word][0]))) return false;
    for (const u32 kind : {1, 2}) std::copy_n(weights_[Word][0], 2, weights_[Word][kind]);
    return true;
  }

  // Widened first, because 65535 * 65535 does not fit the int that two u16 would be multiplied in.
  const u64 pairs = u64(classCount_) * classCount_;
  if (!levels_[Unigram].storedForm(form, classCount_) || !levels_[Bigram].storedForm(form, pairs)) return false;
  if (detail == Trigrams) {
    // Each size comes from the array before it: the second classes give the rows of the third, and
    // those the number of trigram levels.
    if (!levels_[Pair].storedForm(form, pairs) || !secondClasses_.storedForm(form, classCount_) ||
        !thirdClasses_.storedForm(form, secondClasses_.keys.count()) ||
        !levels_[Trigram].storedForm(form, thirdClasses_.keys.count())) {
      return false;
    }
  }
  if (!weights(detail == Trigrams ? 5 : 3)) return false;
  // Reading a smaller detail later does not take back a larger one.
  detail_ = std::max(detail_, detail);
  if (form.version <= (detail == Trigrams ? 516 : 517)) return true;

  bool hasCharacterClasses = characterClasses_.has_value();
  if (!form.template numberAs<u8>(hasCharacterClasses)) return false;
  if (!hasCharacterClasses) return true;
  // The values below are read into the optional's own storage, so it must exist first.
  if (Form::reading) characterClasses_.emplace();
  CharacterClasses& classes = *characterClasses_;
  if (!form.values(std::span(classes.bigram)) || !form.values(std::span(classes.trigram))) return false;
  for (u32 kind = 0; kind < 3; kind++) {
    if (!form.number(classes.offsets[kind]) || !form.number(classes.scales[kind])) return false;
  }
  return true;
}
template bool WordCostModel::storedForm(FormReader&, Detail);
template bool WordCostModel::storedForm(FormWriter&, Detail);
template bool WordCostModel::storedForm(FormSizer&, Detail);

}  // namespace tavorine
