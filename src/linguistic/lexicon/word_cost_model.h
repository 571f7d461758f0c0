// What a lexicon knows about its words besides their letters: how common each is, and which classes of words follow
// each other. All of it is kept as levels of one byte; what a level is worth depends on the kind of classifier.
#pragma once

#include <optional>

#include "families/labels.h"
#include "linguistic/lexicon/packed_graph.h"

namespace tavorine {

/// What the levels are worth for one kind of classifier. Levels that do not exist are worth nothing.
struct WordCosts {
  Cost floor;
  Cost levels[5][256];
};

class WordCostModel {
 public:
  /// What has levels: a word itself, its class, its class after another, two classes in a row, its class after both.
  enum Group : u32 { Word, Unigram, Bigram, Pair, Trigram };
  /// How much a model knows.
  enum Detail : u32 { Words, Bigrams, Trigrams };
  using WordValues = PackedGraph::WordValues;

  /// How words in small letters, in capitals and so on follow each other, for the graph that a decoder lays over that
  /// of the lexicon and that tells them apart (`PatternClassModel`).
  struct CharacterClasses {
    f32 offsets[3], scales[3];  ///< by kind of classifier
    f32 bigram[81], trigram[729];
  };

  /// The level that comes nearest to a cost.
  struct QuantizedCost {
    Cost cost;
    f32 value;
    u16 level;
    f32 offset, slope, high, low;
  };

  /// For whoever makes a lexicon with levels for its words. Level 0 is worth as much as level 1, the last one `high`;
  /// a word's score is offset + slope * worth, for every kind of classifier.
  void setWordLevels(f32 low, f32 high, u16 count, f32 offset, f32 slope) {
    levels_[Word] = {.low = low, .high = high, .count = count};
    zeroValue_ = low;
    for (auto& line : weights_[Word]) line[0] = offset, line[1] = slope;
  }
  /// The same for classes that follow each other, with a row of levels for each first class. Level 0 is worth `low`,
  /// and a class that follows none is worth nothing.
  bool setClassLevels(Context& ctx, u16 classCount, std::span<const u8> levels, f32 low, f32 high, u16 count,
                      f32 slope) {
    TAVORINE_CHECK(levels.size() == u32(classCount) * classCount);
    Levels unigram = {.count = 2}, bigram = {.low = low, .high = high, .count = count};
    if (!unigram.table.resize(ctx, classCount) || !bigram.table.assign(ctx, levels)) return false;
    levels_[Unigram] = std::move(unigram);
    levels_[Bigram] = std::move(bigram);
    for (auto& line : weights_[Bigram]) line[0] = 0, line[1] = slope;
    classCount_ = classCount;
    detail_ = Bigrams;
    return true;
  }

  void setCharacterClasses(const CharacterClasses& classes) { characterClasses_ = classes; }

  Detail detail() const { return detail_; }
  u16 classCount() const { return classCount_; }
  const CharacterClasses* characterClasses() const { return characterClasses_ ? &*characterClasses_ : nullptr; }

  /// False for an unknown kind.
  bool fillCosts(ClassifierKind, f32 weight, const PackedGraph::Layout& values, WordCosts&) const;
  bool quantize(Group, ClassifierKind, f32 weight, Cost, QuantizedCost&) const;

  Cost wordCost(const WordCosts&, WordValues) const;
  Cost wordCostAfterClass(const WordCosts&, u8 previous, WordValues) const;
  Cost classPairCost(const WordCosts&, u8 a, u8 b) const;
  Cost wordCostAfterClasses(const WordCosts&, u8 a, u8 b, WordValues) const;
  bool findClassTrigram(u8 a, u8 b, u8 c, u8& level) const;

  template <class Form>
  bool storedForm(Form&, Detail);
  template <class Form>
  bool storedFloors(Form& form) {
    return form.values(std::span(floors_));
  }
  u32 memorySize() const;

 private:
  struct Levels {
    f32 low = 0, high = 0;
    u16 count = 0;
    Array<u8, GrowExactly> table;  ///< the level of each class, pair of classes or trigram

    f64 stepCount(Group group) const { return std::max(count - (group == Word ? 2 : 1), 0); }
    template <class Form>
    bool storedForm(Form& form, u64 size) {
      return form.number(low) && form.number(high) && form.number(count) && form.array(table, size);
    }
  };
  struct Line {
    f64 offset, slope;
  };
  /// Rows of ascending keys; row i goes from `starts[i]` to `starts[i + 1]`.
  struct KeyRows {
    Array<u32, GrowExactly> starts;
    Array<u8, GrowExactly> keys;

    bool find(u32 row, u8 key, u32& place) const;
    template <class Form>
    bool storedForm(Form&, u64 rowCount);
  };

  Line lineOf(Group, u32 kind, f32 weight) const;
  Cost levelCost(const WordCosts&, Group, u32 place) const;

  u16 classCount_ = 0;
  Detail detail_ = Words;
  Levels levels_[5];
  f32 zeroValue_ = 0;  ///< of a word's level 0
  KeyRows secondClasses_, thirdClasses_;
  f32 weights_[5][3][2] = {{{4, 0.4f}, {2, 0.2f}, {1.5f, 0.15f}},  ///< by group and kind of classifier: offset, slope
                           {{0, 0.4f}, {0, 0.2f}, {0, 0.15f}},
                           {{0, 0.4f}, {0, 0.2f}, {0, 0.15f}},
                           {{0, 0.4f}, {0, 0.2f}, {0, 0.15f}},
                           {{0, 0.4f}, {0, 0.2f}, {0, 0.15f}}};
  Cost floors_[3] = {CostLowest, CostLowest, CostLowest};
  std::optional<CharacterClasses> characterClasses_;
};

}  // namespace tavorine
