/*
 * Resamples strokes to points at equal distances along their path. walkInEqualSteps divides the
 * total length into steps and hands each piece of the path to a Walker, which carries the
 * unfinished part of a step from one piece to the next.
 */
#include "engines/matching/equal_steps.h"

namespace tavorine {
namespace {

template <class T>
Point<f32> widened(Point<T> point) {
  return {f32(point.x), f32(point.y)};
}

class Walker {
 public:
  Walker(Context& ctx, f32 step, WideSequenceList& to) : ctx_(ctx), to_(to), step_(step) {}

  /// The next point begins a stroke.
  void liftPen() { lifted_ = true; }
  bool place(Point<f32> point) {
    // An output stroke is opened when its first point arrives, so strokes without a point leave no
    // empty sequence.
    if (std::exchange(lifted_, false) && !openWideSequence(ctx_, to_)) return false;
    return appendWidePointF32(ctx_, to_, point.x, point.y);
  }

  bool walk(Point<f32> from, Point<f32> to) {
    const f32 length = stepLength(ctx_, from, to);
    if (!(carried_ + length >= step_)) {
      carried_ += length;
      return true;
    }
    // carried_ can already be a whole step, as a point due exactly at the end of a piece is left
    // to the next one. A piece without length must then not be divided by.
    if (length == 0) {
      carried_ = 0;
      return place(to);
    }
    const f32 firstPart = (step_ - carried_) / length, partPerStep = step_ / length;
    f32 part = firstPart;
    // With step 5, 2 carried and length 10, points fall at parts 0.3 and 0.8, and 2 is carried on.
    // Multiplying from firstPart avoids summing rounding errors.
    for (u32 placed = 1;; placed++) {
      if (!place({from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part})) return false;
      const f32 next = firstPart + f32(placed) * partPerStep;
      if (!(next < 1)) break;
      part = next;
    }
    carried_ = (1 - part) * length;
    return true;
  }

  /// The end of the ink counts when more than half a step is left. It goes with the point before it.
  bool finish(Point<f32> last) {
    lifted_ = to_.count() == 0;
    return !(carried_ / step_ > 0.5f) || place(last);
  }

 private:
  Context& ctx_;
  WideSequenceList& to_;
  f32 step_;
  f32 carried_ = 0;  ///< the way since the last point
  bool lifted_ = true;
};

}  // namespace

template <class List>
bool walkInEqualSteps(Context& ctx, const List& ink, u32 first, u32 end, u32 pointCount, KeptStarts starts,
                      WideSequenceList& to) {
  clearWideSequenceList(to);
  const f32 step = lengthOfStrokes(ctx, ink, first, end) / f32(pointCount - 1);
  Walker walker(ctx, step, to);
  bool firstStroke = true;
  for (u32 i = first; i < end; i++) {
    const auto stroke = ink.sequence(i);
    if (stroke.empty()) continue;
    walker.liftPen();
    // True for the first stroke that is not empty under FirstStroke, and for the ones after it
    // under LaterStrokes.
    const bool keepsStart = std::exchange(firstStroke, false) == (starts == KeptStarts::FirstStroke);
    if ((keepsStart || step == 0) && !walker.place(widened(stroke[0]))) return false;
    for (size_t j = 1; step != 0 && j < stroke.size(); j++) {
      if (!walker.walk(widened(stroke[j - 1]), widened(stroke[j]))) return false;
    }
  }
  return step == 0 || walker.finish(widened(pointsOfStrokes(ink, first, end).back()));
}

template bool walkInEqualSteps(Context&, const PointSequenceList&, u32, u32, u32, KeptStarts, WideSequenceList&);
template bool walkInEqualSteps(Context&, const WideSequenceList&, u32, u32, u32, KeptStarts, WideSequenceList&);

}  // namespace tavorine
