// How surely neighbouring strokes belong to the same character, pair by pair, and what follows from that for a whole
// run of them. All values are shares in Q15.
#pragma once

#include "core/array.h"
#include "core/maths/numbers.h"

namespace tavorine {

class StrokeBonds {
 public:
  static constexpr i32 LongestSpan = 255;  ///< as much as a resource can ask for

  /// Room for so many strokes, in runs of at most `spanCount`. What is known stays while that number does.
  bool resize(Context&, i32 strokeCount, i32 spanCount);

  /// Another character begins with the stroke.
  i32& split(i32 stroke) { return rowOf(stroke)[0]; }
  i32 split(i32 stroke) const { return rowOf(stroke)[0]; }
  /// Both strokes are parts of one character; a run must be able to hold them.
  i32& joined(i32 a, i32 b) { return rowOf(b)[b - a]; }
  i32 joined(i32 a, i32 b) const { return rowOf(b)[b - a]; }

  /// A run is one character when another one begins with it and every cut inside is bridged: by a pair of strokes that
  /// belong together, one of them right beside the cut. Entry k is for the strokes from `last` - k to `last`.
  void findLikelihoods(i32 last, std::span<i32> likelihoods) const;

 private:
  i32* rowOf(i32 stroke) { return &bonds_[size_t(stroke) * size_t(spanCount_)]; }
  const i32* rowOf(i32 stroke) const { return &bonds_[size_t(stroke) * size_t(spanCount_)]; }

  i32 spanCount_ = 1;
  Array<i32> bonds_;  ///< for each stroke its split, then its bonds with those before it
};

}  // namespace tavorine
