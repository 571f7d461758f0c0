// Orders the strokes of a line by their place: an insertion sort that moves a stroke only when it lies clearly before
// one that was written earlier, so that the order of writing holds within a character. n² comparisons for n strokes.
#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

/// Where a stroke begins and ends in the direction of writing.
struct Extent {
  f32 leading, trailing;
};

enum class Direction { Down, Rightwards, Leftwards };

class PositionOrder {
 public:
  PositionOrder(const ProcessedInk& ink, std::span<const Box> boxes, f32 tolerance)
      : ink_(ink), boxes_(boxes), tolerance_(tolerance) {}

  /// Boxes count like writing.
  void sortLine(std::span<u16> strokes, u8 horizontal) {
    direction_ = horizontal ? Direction::Rightwards : Direction::Down;
    sort(strokes, tolerance_, [&](u16 stroke, u16 other, f32 by) { return liesBefore(stroke, other, by); });
  }

  /// Each run of strokes with the same flag is sorted by itself, in its own direction.
  void sortClassifiedGroup(std::span<u16> strokes, u8 horizontal, bool placeExactly) {
    while (!strokes.empty()) {
      const u8 flag = ink_.strokeFlags[strokes[0]];
      size_t count = 1;
      while (count < strokes.size() && ink_.strokeFlags[strokes[count]] == flag) count++;
      direction_ = !horizontal ? Direction::Down : flag ? Direction::Leftwards : Direction::Rightwards;
      sort(strokes.first(count), placeExactly ? 0 : tolerance_,
           [&](u16 stroke, u16 other, f32 by) { return goesBefore(stroke, other, by); });
      strokes = strokes.subspan(count);
    }
  }

 private:
  Extent extentOf(u16 stroke) const {
    const Box& box = boxes_[stroke];
    if (direction_ == Direction::Down) return {box.minY, box.maxY};
    return direction_ == Direction::Rightwards ? Extent{box.minX, box.maxX} : Extent{-box.maxX, -box.minX};
  }

  bool liesBefore(u16 stroke, u16 other, f32 by) const {
    return extentOf(stroke).trailing + by < extentOf(other).leading;
  }

  bool goesBefore(u16 stroke, u16 other, f32 by) const {
    const u32 frames = !ink_.isWritten(stroke) + !ink_.isWritten(other);
    if (frames == 0) return liesBefore(stroke, other, by);
    const Box &a = boxes_[stroke], &b = boxes_[other];
    if (direction_ == Direction::Down) return a.minY < b.minY;
    const f32 centre = (b.minX + b.maxX) / 2;
    if (direction_ == Direction::Rightwards) return a.maxX < (frames == 2 ? b.minX : centre);
    return a.maxX > (frames == 2 ? b.maxX : centre);
  }

  /// The tolerance decides whether a stroke moves at all, `placingTolerance` where to.
  template <class Before>
  void sort(std::span<u16> strokes, f32 placingTolerance, Before before) const {
    for (size_t next = 1; next < strokes.size(); next++) {
      const u16 stroke = strokes[next];
      const auto firstBehind = [&](size_t end, f32 by) {
        size_t other = 0;
        while (other < end && !before(stroke, strokes[other], by)) other++;
        return other;
      };
      size_t limit = firstBehind(next, tolerance_);
      if (limit == next) continue;
      if (placingTolerance != tolerance_) limit = firstBehind(limit, placingTolerance);
      // It belongs before that one, right behind the strokes that it overlaps.
      const Extent extent = extentOf(stroke);
      size_t place = limit;
      while (place > 0 && extentOf(strokes[place - 1]).leading > extent.leading) place--;
      while (place < limit && extentOf(strokes[place]).leading < extent.trailing) place++;
      std::rotate(&strokes[place], &strokes[next], &strokes[next] + 1);
    }
  }

  const ProcessedInk& ink_;
  std::span<const Box> boxes_;
  f32 tolerance_;
  Direction direction_ = Direction::Rightwards;
};

}  // namespace

bool measureStrokeBoxes(Context& ctx, const ProcessedInk& ink, Array<Box>& boxes) {
  if (!boxes.resizeForOverwrite(ctx, ink.strokeCount())) return false;
  for (u32 stroke = 0; stroke < boxes.count(); stroke++) boxes[stroke] = boundsOfPointsF32(ink.ink.sequence(stroke));
  return true;
}

bool orderByPosition(Context& ctx, ProcessedInk& ink, const InkProcessorParams& params, ParamGraph682* assembler) {
  if (!ink.strokeFlags.assign(ctx, ink.strokeCount(), 0)) return false;
  if (params.reorderStrokes && !orderRightToLeft(ctx, ink)) return false;
  Array<u16> order;
  Array<Box> boxes;
  if (!startStrokeOrder(ctx, ink, order) || !measureStrokeBoxes(ctx, ink, boxes)) return false;

  const f32 tolerance = f32(f64(params.orderingTolerance) * ink.sizeEstimate);
  PositionOrder sorter(ink, boxes.all(), tolerance);
  for (const InkSegment& group : ink.segments) {
    if (strokeCountOf(group) < 2) continue;
    if (!isUnclassified(group)) {
      sorter.sortClassifiedGroup(order.all().subspan(group.firstStroke, strokeCountOf(group)), group.horizontal,
                                 params.estimateTypicalSize);
      continue;
    }
    if (!assembler) return ctx.fail(ErrorNotReady);
    if (!assembleGroup(ctx, ink, group, *assembler)) return false;
    u32 position = group.firstStroke;
    for (const TextLine* line = assembler->firstTextLine(ctx); line; line = line->next) {
      sorter.sortLine(placeTextLine(*line, group, order, position), group.horizontal);
    }
  }
  if (!reorderStrokes(ctx, ink, order.all())) return false;
  ink.strokeFlags.clear();
  return true;
}

}  // namespace tavorine
