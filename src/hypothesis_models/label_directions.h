// Which way a step between two labels is written, as far as the labels tell.
#pragma once

#include <string_view>

#include "hypothesis_models/shared/spacing_engine.h"

namespace tavorine {

/// Hebrew letters and the joined forms of Arabic ones run leftward, other letters with case rightward; digits, marks
/// and all the rest go either way.
class LabelDirections {
 public:
  using Direction = SpacingEngine::Direction;

  bool classify(Context&, const HostAlphabet&);

  /// One leftward label decides; rightward takes both.
  Direction ofStep(const PathStep& step) const {
    const Direction previous = of(step.previousLabel), current = of(step.label);
    if (previous == Direction::Leftward || current == Direction::Leftward) return Direction::Leftward;
    return previous == current ? current : Direction::Either;
  }

  /// All that the costs of steps know of a label: its direction, and whether it has case.
  std::span<const u8> kinds() const { return kinds_; }

 private:
  Direction of(Label label) const { return label < directions_.count() ? directions_[label] : Direction::Either; }
  bool markIfJoinedForm(Context&, const HostAlphabet&, Label, std::string_view text);

  Array<Direction> directions_;
  Array<u8> kinds_;
};

}  // namespace tavorine
