#include "hypothesis_models/cutters/slice_cutter.h"

#include <numeric>
#include <tuple>

#include "core/maths/numbers.h"

namespace tavorine {

namespace {

constexpr f32 PointsPerSlice = 27.5f;
constexpr f64 MostColumns = 1 << 27;  ///< half a gigabyte; a line whose small letters are a million wide has fewer
constexpr u32 MostSlices = 1 << 20;   ///< lines have far fewer, but dots that lie far apart could ask for gigabytes

i64 columnOf(f32 x) {
  return roundTo<i32>(f64(x));
}

/// How often the ink passes each whole x.
class Coverage {
 public:
  explicit Coverage(const Box& box) : box_(box) {}

  bool begin(Context& ctx) {
    const f64 columns = f64(box_.maxX - box_.minX) + 2;
    if (!(columns <= MostColumns)) return ctx.fail(ErrorCapacityExhausted);
    return counts_.resize(ctx, truncateTo<u32>(columns));
  }

  void addStroke(std::span<const Point<f32>> stroke) {
    if (stroke.empty()) return;
    i64 from = columnInBox(stroke[0].x);
    addColumns(from, from);
    for (const Point<f32> point : stroke.subspan(1)) {
      const i64 to = columnInBox(point.x);
      addColumns(std::min(from, to), from < to ? to - 1 : from);
      from = to;
    }
  }
  /// To be called after the last stroke.
  void sumUp() { std::partial_sum(counts_.begin(), counts_.end(), counts_.begin()); }

  u32 coveredColumns() const { return counts_.count() - u32(std::ranges::count(counts_, 0u)); }

  /// The least passed of the columns less than `reach` away. Each side offers its nearest; of two equal offers the
  /// farther is taken, and then the left.
  i64 thinnestNear(i64 cut, i32 reach) const {
    const Offer left = offerOfSide(cut, -1, reach), right = offerOfSide(cut, 1, reach);
    const bool takeLeft = left.count == right.count ? left.distance >= right.distance : left.count < right.count;
    return takeLeft ? cut - left.distance : cut + right.distance;
  }

 private:
  struct Offer {
    u32 count = 10000;
    i32 distance = 0;
  };
  Offer offerOfSide(i64 cut, i32 direction, i32 reach) const {
    Offer offer;
    for (i32 distance = 0; distance < reach; distance++) {
      const u32 count = counts_[indexOf(cut + direction * distance)];
      if (count < offer.count) offer = {count, distance};
    }
    return offer;
  }

  /// Notes only where the count changes, so that a scribble over wide ink takes no time for each column.
  void addColumns(i64 first, i64 last) {
    counts_[indexOf(first)]++;
    const u32 end = indexOf(last) + 1;
    if (end < counts_.count()) counts_[end]--;
  }

  i64 columnInBox(f32 x) const { return std::clamp(columnOf(x), columnOf(box_.minX), columnOf(box_.maxX)); }
  u32 indexOf(i64 column) const {
    return u32(std::clamp<i64>(columnOf(f32(column) - box_.minX), 0, counts_.count() - 1));
  }

  Box box_;
  Array<u32> counts_;
};

}  // namespace

bool SliceCutter::cut(Context& ctx, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke) {
  clear();
  const std::span points(wideSequenceBegin(ink, firstStroke), wideSequenceEnd(ink, lastStroke));
  const Box box = boundsOfPointsF32(points);
  Coverage coverage(box);
  if (points.empty() || !coverage.begin(ctx)) return false;
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) coverage.addStroke(ink.sequence(stroke));
  coverage.sumUp();

  const f32 width = PointsPerSlice * f32(coverage.coveredColumns()) / f32(points.size());
  const u32 nominalCount = std::max(1u, roundTo<u32>(f64((box.maxX - box.minX) / width)));
  if (nominalCount > MostSlices) return ctx.fail(ErrorCapacityExhausted);
  Array<i64> cuts;  // the first column of each slice but the first
  if (!cuts.reserve(ctx, nominalCount - 1)) return false;
  for (u32 slice = 1; slice < nominalCount; slice++) {
    cuts.appendReserved(coverage.thinnestNear(columnOf(box.minX + f32(slice) * width), roundTo<i32>(f64(width / 2))));
  }
  if (!collectPieces(ctx, ink, firstStroke, lastStroke, cuts) || !sliceEnds_.reserve(ctx, pieces_.count()))
    return false;

  std::ranges::sort(pieces_, {}, [](const SlicedPiece& sliced) {
    return std::tuple(sliced.slice, sliced.piece.stroke, sliced.piece.first);
  });
  for (u32 end = 1; end <= pieces_.count(); end++) {
    if (end == pieces_.count() || pieces_[end].slice != pieces_[end - 1].slice) sliceEnds_.appendReserved(end);
  }
  return true;
}

bool SliceCutter::collectPieces(Context& ctx, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke,
                                std::span<const i64> cuts) {
  pieces_.clear();
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) {
    const std::span points = ink.sequence(stroke);
    for (u32 at = 0; at < points.size(); at++) {
      const u32 slice = u32(std::ranges::upper_bound(cuts, columnOf(points[at].x)) - cuts.begin());
      if ((at == 0 || slice != pieces_.last().slice) && !pieces_.append(ctx, {slice, {stroke, at, at}})) return false;
      pieces_.last().piece.end++;
    }
  }
  return true;
}

u8 mergedSlicePiece(const SegmentPath& path, u32 index, Piece* piece) {
  Piece merged[UINT8_MAX];
  Piece* end = merged;
  const auto absorbs = [](Piece& earlier, const Piece& later) {
    if (earlier.stroke != later.stroke || (earlier.end != later.first && later.end != earlier.first)) return false;
    earlier = {earlier.stroke, std::min(earlier.first, later.first), std::max(earlier.end, later.end)};
    return true;
  };
  for (const PieceList& list : std::span(path.lists, path.count)) {
    for (const Piece& next : list.items) {
      Piece* grown = std::find_if(merged, end, [&](Piece& earlier) { return absorbs(earlier, next); });
      if (grown != end) {
        // The new piece may have closed the gap to one more.
        end = std::remove_if(grown + 1, end, [&](const Piece& later) { return absorbs(*grown, later); });
      } else if (end != std::end(merged)) {
        *end++ = next;
      }
    }
  }
  const u8 count = u8(end - merged);
  if (piece && index < count) *piece = merged[index];
  return count;
}

}  // namespace tavorine
