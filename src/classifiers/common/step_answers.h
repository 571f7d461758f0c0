// Remembers what steps between segments cost. A decoder asks about every label, but only a label's shape and category
// matter for how two segments lie to each other, so most questions come again and again.
#pragma once

#include <algorithm>

#include "families/search_records.h"

namespace tavorine {

class StepAnswers {
 public:
  enum Question : u32 { WordBreak, Boundary, Context };

  /// Must be called whenever ink changes.
  void forget() { age_++; }

  /// `work` is only done for what is not remembered.
  template <class Work>
  Cost find(Question question, const PathStep& step, const Work& work) {
    constexpr u64 mixA = 0x9E3779B97F4A7C15, mixB = 0xC2B2AE3D27D4EB4F;
    const Key key(question, step);
    Entry& entry = entries_[(key.places * mixA ^ key.labels * mixB) >> (64 - SizeBits)];
    if (entry.age != age_ || !(entry.key == key)) entry = {key, work(), age_};
    return entry.cost;
  }

 private:
  static constexpr u32 SizeBits = 10;

  struct Key {
    u64 places = 0, labels = 0;
    Key() = default;
    Key(Question question, const PathStep& step)
        : places(u64(u32(step.position)) << 32 | u32(step.previousPosition)),
          labels(u64(step.hypothesis) << 48 | u64(step.previousHypothesis) << 32 | u32(u8(step.currentClass)) << 24 |
                 u32(u8(step.previousClass)) << 16 | question) {
      if (question != Context) labels |= u32(step.kind) << 8;
      // Categories only matter between words. There are six, and all others are refused.
      if (question == WordBreak) labels |= std::min(step.row, 7u) << 5 | std::min(step.column, 7u) << 2;
    }
    bool operator==(const Key&) const = default;
  };
  struct Entry {
    Key key;
    Cost cost = 0;
    u32 age = 0;
  };

  Entry entries_[1 << SizeBits];
  u32 age_ = 1;
};

}  // namespace tavorine
