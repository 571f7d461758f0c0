// Gives a record another ink. Everything that can fail is built beside the record first and swapped in at the end.
#include "core/maths/numbers.h"
#include "ink/processor/processed_ink.h"

namespace tavorine {

namespace {

template <class T, class Growth>
bool reserveMore(Context& ctx, Array<T, Growth>& array, u64 more) {
  const u64 needed = array.count() + more;
  return needed <= array.capacity() || array.reserve(ctx, GrowByHalf::capacityFor(needed, array.capacity()));
}

// Entry i names the old point behind new point i. Points may be dropped or repeated, but the
// number of strokes must stay the same, or the values held for each stroke would no longer match.
bool mapFits(const WideSequenceList& old, const WideSequenceList& ink, const Array<u32>& map) {
  return ink.count() == old.count() && map.count() == ink.points.count() &&
         std::ranges::all_of(map, [&](u32 point) { return point < old.points.count(); });
}

// `order` carries no length and must hold an entry for each stroke of `ink`. The range is tested
// first because the entry is then used as an index. Old strokes may be left out.
bool orderFits(const WideSequenceList& old, const WideSequenceList& ink, const u16* order) {
  for (u32 i = 0; i < ink.count(); i++) {
    if (order[i] >= old.count() || old.sequence(order[i]).size() != ink.sequence(i).size()) return false;
  }
  return true;
}

/// What a record holds for each stroke and point, in a new order of the strokes.
class Reordering {
 public:
  Reordering(Context& ctx, ProcessedInk& record, std::span<const u16> order)
      : ctx_(ctx), record_(record), order_(order) {}

  // Reads the record and writes only this object's lists, so a failure halfway changes nothing.
  // The record must still hold the old ink, whose strokes are walked here.
  bool build(u32 pointCount) {
    return permute(record_.strokeTags, tags_, NoStrokeTag) && permute(record_.strokeAlternatives, alternatives_, -1) &&
           permute(record_.shapeValues, shapes_, 0.0f) && permute(record_.strokeWeights, weights_, -1.0f) &&
           permute(record_.strokeFlags, flags_, u8(0)) && buildPointMap(pointCount) && buildRanges();
  }

  void commit() {
    record_.strokeTags.swap(tags_);
    record_.strokeAlternatives.swap(alternatives_);
    record_.shapeValues.swap(shapes_);
    record_.strokeWeights.swap(weights_);
    record_.strokeFlags.swap(flags_);
    record_.pointMap.swap(pointMap_);
    if (record_.pointMap.empty()) record_.pointSources.clear();  // or later points would pass for the dropped ones
    for (u32 i = 0; i < ranges_.count(); i++) record_.segmentResults[i].ranges.swap(ranges_[i]);
  }

 private:
  /// Values that no run has filled yet stay empty.
  template <class T>
  bool permute(const Array<T>& from, Array<T>& to, T missing) {
    if (from.empty()) return true;
    if (!to.reserve(ctx_, order_.size())) return false;
    // A list may be shorter than the order asks for: {5, 6} in the order {2, 0} becomes {missing,
    // 5}.
    for (const u16 stroke : order_) to.appendReserved(stroke < from.count() ? from[stroke] : missing);
    return true;
  }

  bool buildPointMap(u32 pointCount) {
    if (!pointMap_.reserve(ctx_, pointCount)) return false;
    for (const u16 stroke : order_) {
      for (u32 point = record_.ink.startOf(stroke); point < record_.ink.ends[stroke]; point++) {
        // Without an old map a point stands for itself: strokes that end at 3 and 5, taken in the
        // order {1, 0}, give 3, 4, 0, 1, 2.
        pointMap_.appendReserved(record_.pointMap.empty() ? point : record_.pointMap[point]);
      }
    }
    return true;
  }

  bool buildRanges() {
    if (record_.segmentResults.empty()) return true;
    if (!newNumbers_.assign(ctx_, record_.strokeCount(), -1)) return false;
    // Inverts the order, and -1 remains for a dropped stroke: {2, 0} over three strokes gives {1,
    // -1, 0}.
    for (u32 i = 0; i < order_.size(); i++) newNumbers_[order_[i]] = i32(i);
    if (!ranges_.resize(ctx_, record_.segmentResults.count())) return false;
    for (u32 i = 0; i < ranges_.count(); i++) {
      for (const ResultItem& range : record_.segmentResults[i].ranges) {
        if (!renumber(range, ranges_[i])) return false;
      }
    }
    return true;
  }

  /// A range falls apart where its strokes no longer follow each other.
  bool renumber(const ResultItem& range, Array<ResultItem>& pieces) {
    // Pieces are joined only from here on, so two ranges never run together.
    const u32 firstPiece = pieces.count();
    for (u32 stroke = range.start.input; stroke <= range.end.input && stroke < newNumbers_.count(); stroke++) {
      if (newNumbers_[stroke] < 0) continue;
      // Taken as i64, the size of an empty stroke less one reaches the clamp as -1, not as a huge
      // unsigned number.
      const u16 lastPoint = clampTo<u16>(i64(record_.ink.sequence(stroke).size()) - 1);
      ResultItem piece = {{range.start.group, 0, 0}, {range.start.group, 0, lastPoint}};
      if (stroke == range.start.input) piece.start = range.start;
      if (stroke == range.end.input) piece.end = range.end;
      // Must follow the two copies above, which bring old stroke numbers along. With strokes 1 to
      // 3 renumbered 3, 1, 2, the range becomes two pieces: 3 alone, and 1 to 2.
      piece.start.input = piece.end.input = u16(newNumbers_[stroke]);
      if (pieces.count() > firstPiece && pieces.last().end.input + 1 == piece.start.input) {
        pieces.last().end = piece.end;
      } else if (!pieces.append(ctx_, piece)) {
        return false;
      }
    }
    return true;
  }

  Context& ctx_;
  ProcessedInk& record_;
  std::span<const u16> order_;
  Array<u32> tags_, pointMap_;
  Array<i32> alternatives_, newNumbers_;
  Array<f32> shapes_, weights_;
  Array<u8> flags_;
  Array<Array<ResultItem>> ranges_;
};

}  // namespace

bool reserveMoreInk(Context& ctx, WideSequenceList& ink, u64 points, u64 strokes) {
  return reserveMore(ctx, ink.points, points) && reserveMore(ctx, ink.ends, strokes);
}

// With an order, the values of the record move with their strokes; with a map, only the map of
// points changes; with neither, each stroke must keep its length. An order and a map together are
// refused.
bool inkRunStep(Context& ctx, ProcessedInk& record, WideSequenceList* newInk, Array<u32>* pointMap,
                const u16* strokeOrder) {
  const WideSequenceList& ink = newInk ? *newInk : record.ink;
  if (strokeOrder) {
    if (pointMap || !orderFits(record.ink, ink, strokeOrder)) return ctx.fail(ErrorArgumentMismatch, strokeOrder);
    Reordering reordering(ctx, record, {strokeOrder, ink.count()});
    if (!reordering.build(ink.points.count())) return false;
    reordering.commit();
  } else if (pointMap) {
    if (!mapFits(record.ink, ink, *pointMap)) return ctx.fail(ErrorArgumentMismatch, pointMap);
    if (!record.pointMap.empty()) {
      // Leads through the old map: with {4, 7, 9} there, an incoming {2, 0} becomes {9, 4}. The
      // caller's list is changed, then moved from.
      for (u32& point : *pointMap) point = record.pointMap[point];
    }
    record.pointMap = std::move(*pointMap);
  } else if (!std::ranges::equal(ink.ends, record.ink.ends)) {
    return ctx.fail(ErrorArgumentMismatch, newInk);
  }
  if (newInk) record.ink = std::move(*newInk);
  return true;
}

// Each entry is the old number of the stroke for that place. It must name a stroke of the record,
// since its points are read before `inkRunStep` checks the order.
bool reorderStrokes(Context& ctx, ProcessedInk& record, std::span<const u16> order) {
  bool unchanged = order.size() == record.strokeCount();
  u64 pointCount = 0;
  for (u32 i = 0; i < order.size(); i++) {
    unchanged &= order[i] == i;
    pointCount += record.ink.sequence(order[i]).size();
  }
  if (unchanged) return true;

  WideSequenceList ink;
  if (!reserveWideSequenceList(ctx, ink, pointCount, order.size())) return false;
  for (const u16 stroke : order) {
    ink.points.appendAllReserved(record.ink.sequence(stroke));
    ink.ends.appendReserved(ink.points.count());
  }
  static constexpr u16 noStroke = 0;  // an empty order is an order all the same
  // A null order would make `inkRunStep` compare stroke ends, and an empty list never equals those
  // of a record that still has strokes.
  return inkRunStep(ctx, record, &ink, nullptr, order.empty() ? &noStroke : order.data());
}

}  // namespace tavorine
