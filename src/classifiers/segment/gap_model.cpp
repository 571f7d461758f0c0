/*
 * Scores single strokes and pairs of neighbouring strokes with a small network, then pools the
 * scores around a segment. `findItems` passes each candidate to `judge`, which describes it by 16
 * clamped numbers, runs the network and stores an item with its class scores if it passes.
 * `gapContext` weighs the stored items by their distance from a segment and leaves the result in
 * `context_`, which the next call overwrites. `init` must succeed first: it creates the network
 * and sizes `context_`, whose length serves as the class count.
 */
#include "classifiers/segment/gap_model.h"

#include <array>
#include <bitset>

#include "classifiers/segment/line_frame.h"
#include "engines/features/pixel_line.h"
#include "engines/plane.h"

namespace tavorine {

namespace {

constexpr u32 NoPieceOutput = 1, FirstClassOutput = 2;

// There must be at least one point, since the sum is divided by their number.
PlaneVector meanOf(std::span<const Point<f32>> points) {
  PlaneVector sum = {};
  for (const Point<f32>& point : points) sum = sum + PlaneVector::of(point);
  return sum / f64(points.size());
}

/// One stroke or two.
struct GapPiece {
  const WideSequenceList& strokes;
  u32 first, end;
  // One span covers both strokes of a pair, which relies on the list keeping the points of
  // successive strokes side by side.
  std::span<const Point<f32>> points = {sequenceBegin(strokes, first), sequenceEnd(strokes, end - 1)};
  Box box = boundsOfPointsF32(points);
  PlaneVector mean = meanOf(points);
  f32 width = box.maxX - box.minX, height = box.maxY - box.minY;

  template <class Visit>
  void forEachStep(const Visit& visit) const {
    // Steps stay within a stroke, so the jump of the pen between two strokes adds neither ink nor
    // length.
    for (u32 stroke = first; stroke < end; stroke++) {
      const std::span<const Point<f32>> own = strokes.sequence(stroke);
      for (size_t i = 1; i < own.size(); i++) visit(own[i - 1], own[i]);
    }
  }
};

/// How often a column and a row of a small picture meet the ink, on average.
std::pair<f32, f32> runsPerColumnAndRow(const GapPiece& piece) {
  // A single point has no steps, so nothing would be drawn and both averages would be 0.
  if (piece.points.size() == 1) return {1, 1};
  constexpr i32 Side = 128;
  // The longer side fills the picture and the proportions are kept. The small addend prevents a
  // division by zero when all points coincide.
  const f32 scale = (Side - 1) / (std::max(piece.width, piece.height) + 1e-6f);
  const auto cellOf = [=](f32 offset) { return std::clamp(roundTo<i32>(f64(scale * offset)), 0, Side - 1); };
  std::bitset<Side> rows[Side];
  piece.forEachStep([&](Point<f32> from, Point<f32> to) {
    const Box& box = piece.box;
    forEachPixelOfLine(cellOf(from.x - box.minX), cellOf(from.y - box.minY), cellOf(to.x - box.minX),
                       cellOf(to.y - box.minY), [&](i32 x, i32 y) { rows[y][size_t(x)] = true; });
  });
  // A run begins where the cell before is blank.
  const i32 columnCount = cellOf(piece.width) + 1, rowCount = cellOf(piece.height) + 1;
  size_t vertical = 0, horizontal = 0;
  for (i32 y = 0; y < rowCount; y++) {
    // Shifting by one puts each cell's left neighbour in its place. Ink in cells 2, 3 and 7 leaves
    // 2 and 7, which makes two runs.
    horizontal += (rows[y] & ~(rows[y] << 1)).count();
    // The same test against the row above counts the runs of all columns at once; the top row has
    // nothing above it, so all its ink begins runs.
    vertical += (y == 0 ? rows[y] : rows[y] & ~rows[y - 1]).count();
  }
  return {f32(vertical) / f32(columnCount), f32(horizontal) / f32(rowCount)};
}

/// `reachBefore` is how far to the right the line had come before the piece.
std::array<f32, GapModel::InputCount> describePiece(Context& ctx, const GapPiece& piece, f32 reachBefore) {
  f32 up = 0, down = 0, left = 0, right = 0, length = 0;
  piece.forEachStep([&](Point<f32> from, Point<f32> to) {
    const f32 dx = to.x - from.x, dy = to.y - from.y;
    (dx > 0 ? right : left) += std::abs(dx);
    (dy > 0 ? down : up) += std::abs(dy);
    length += f32(PlaneVector{f64(dx), f64(dy)}.length(ctx));
  });
  // A dot has no length. Dividing by 1 instead leaves its four direction shares at 0.
  if (length == 0) length = 1;
  const auto [perColumn, perRow] = runsPerColumnAndRow(piece);
  const Point<f32> start = piece.points.front(), stop = piece.points.back();
  // The order is that of the network's inputs, beginning with a constant 1. The scales bring usual
  // sizes near the range from -1 to 1: a width of 99 gives 100 / 200 - 1 = -0.5, and whatever
  // falls outside is clamped below.
  std::array<f32, GapModel::InputCount> inputs = {1,
                                                  piece.box.minY / 400,
                                                  f32(piece.mean.y) / 400,
                                                  (piece.width + 1) / 200 - 1,
                                                  (piece.height + 1) / 200 - 1,
                                                  length / 400 - 1,
                                                  perColumn / 2 - 1,
                                                  perRow / 2 - 1,
                                                  f32(piece.end - piece.first) / 2,
                                                  up / length,
                                                  down / length,
                                                  left / length,
                                                  right / length,
                                                  (piece.box.minX - reachBefore) / 400,
                                                  (stop.x - start.x) / 200,
                                                  (stop.y - start.y) / 200};
  for (f32& input : inputs) input = std::clamp(input, -1.0f, 1.0f);
  return inputs;
}

}  // namespace

bool GapModel::init(Context& ctx, const SegmentClassifierResource& resource) {
  WeightBlob* blob = resource.baseNetwork.get();
  if (!blob) return ctx.fail(ErrorNotReady, &resource);
  const NetworkShape& shape = blob->shape();
  // At least one class must follow the first two outputs, and the input count must match what
  // `describePiece` fills in.
  if (shape.inputCount != InputCount || shape.outputCount <= FirstClassOutput) return ctx.fail(ErrorBadFormat, blob);
  leftVariance_ = resource.baseFactors[0];
  rightVariance_ = resource.baseFactors[1];
  leftReach_ = resource.baseFactors[2];
  network_ = blob->createNetwork(ctx);
  return network_ && context_.resize(ctx, shape.outputCount - FirstClassOutput);
}

// ---- items ----

bool GapModel::findItems(Context& ctx, const InkTrace& trace, u32 first, u32 firstUnseen, u32 end, GapItems& found) {
  // Items are in stroke order, so those that run past the end are at the back. With `end` 7 a pair
  // that starts at 6 goes, while one that starts at 5 stays. The scores are cut to the same number
  // of items, because they are found by item index.
  const auto dropBeyondEnd = [&](GapItems::List& list, u32 strokeCount) {
    Array<GapItem>& items = list.items;
    while (!items.empty() && items.last().firstStroke + strokeCount > end) items.truncate(items.count() - 1);
    list.scores.truncate(items.count() * classCount());
  };
  dropBeyondEnd(found.singles, 1);
  dropBeyondEnd(found.pairs, 2);
  // Means that nothing is new; `add` lowers it to the first stroke of each item that it stores.
  found.firstNewStroke = end;
  const auto add = [&](GapItems::List& list, u32 firstStroke, u32 lastStroke, f32 reachBefore) {
    const u32 before = list.items.count();
    if (!judge(ctx, trace.strokes, firstStroke, lastStroke + 1, reachBefore, list)) return false;
    if (list.items.count() > before) found.firstNewStroke = std::min(found.firstNewStroke, firstStroke);
    return true;
  };

  // Nothing comes before a line's first stroke that it could be a piece of.
  const auto reachBefore = [&](u32 stroke) { return trace.positions[trace.firstPositionOf(stroke) - 1].reach; };
  // Each new stroke is tried alone and together with the one before it, so a pair of an old and a
  // new stroke is covered too. For a line that starts at 0 and has three unseen strokes this tries
  // 1, 2 and the pair 1 and 2.
  for (u32 stroke = std::max(first + 1, firstUnseen); stroke < end; stroke++) {
    if (!add(found.singles, stroke, stroke, reachBefore(stroke))) return false;
    if (stroke - 1 > first && !add(found.pairs, stroke - 1, stroke, reachBefore(stroke - 1))) return false;
  }
  return true;
}

// False means failure. A candidate that is turned down gives true and leaves the list as it was.
bool GapModel::judge(Context& ctx, const WideSequenceList& strokes, u32 first, u32 end, f32 reachBefore,
                     GapItems::List& list) {
  const GapPiece piece = {strokes, first, end};
  if (!network_->setInputsF32(ctx, 0, describePiece(ctx, piece, reachBefore).data(), InputCount) ||
      !network_->evaluateSoftmax(ctx)) {
    return false;
  }
  const auto scoreOf = [&](u32 pieceClass) { return network_->getOutputF32(ctx, FirstClassOutput + pieceClass); };
  f32 sum = 0;
  for (u32 i = 0; i < classCount(); i++) sum += scoreOf(i);
  // The classes are weighed together: 0.2 and 0.15 beat a no-piece output of 0.3, though neither
  // does so alone. The negated comparison also turns down a sum that is not a number.
  if (!(sum > network_->getOutputF32(ctx, NoPieceOutput))) return true;
  // Room for the scores comes first, so that after the item is appended nothing can fail and the
  // two arrays stay in step.
  if (!list.scores.reserve(ctx, u64(list.scores.count()) + classCount()) ||
      !list.items.append(ctx, {first, f32(piece.mean.x)})) {
    return false;
  }
  for (u32 i = 0; i < classCount(); i++) list.scores.appendReserved(scoreOf(i));
  return true;
}

// ---- context ----

/// A bell on either side of the segment, with a flat top of `fullReach` to its left. In body heights.
f32 GapModel::weightAt(Context& ctx, f32 offset, f32 fullReach) const {
  constexpr f32 LeastExponent = -75;
  // With `fullReach` 2 an item 1.5 to the left weighs 1, and one 3 to the left is treated as 1
  // away.
  if (offset <= 0 && offset + fullReach > 0) return 1;
  const f32 distance = offset > 0 ? offset : offset + fullReach;
  const f32 exponent = -0.5f * distance * distance / (offset > 0 ? rightVariance_ : leftVariance_);
  // Too small an exponent gives 0 without calling the exponential. The upper bound of 0 keeps the
  // weight from exceeding 1.
  return exponent >= LeastExponent ? f32(ctx.maths->hostExp(f64(std::min(exponent, 0.0f)))) : 0;
}

bool GapModel::gapContext(Context& ctx, const InkTrace& trace, i32 first, i32 last, const GapItems& line) {
  std::ranges::fill(context_, 0.0f);
  const f32 middle = f32(meanOf(trace.pointsOf(first, last)).x);
  bool hasNews = false;
  const auto pool = [&](const GapItems::List& list, u32 strokeCount, f32 fullReach) {
    for (u32 index = 0; index < list.items.count(); index++) {
      const GapItem& item = list.items[index];
      // Skips items that share a stroke with the segment, as that ink is its own. For strokes 4 to
      // 5 the pair from 3 is skipped and the pair from 2 is kept.
      if (item.firstStroke + strokeCount > trace[first].stroke && item.firstStroke <= trace[last].stroke) continue;
      const f32 weight = weightAt(ctx, (item.meanX - middle) / LineFrame::BodyHeight, fullReach);
      for (u32 i = 0; i < classCount(); i++) {
        const f32 value = weight * list.scores[index * classCount() + i];
        // Each class keeps its strongest item rather than a sum, so several faint ones do not add
        // up to a sure one.
        if (!(value > context_[i])) continue;
        context_[i] = value;
        // Stays set even if a later item surpasses this value.
        hasNews |= item.firstStroke >= line.firstNewStroke;
      }
    }
  };
  pool(line.singles, 1, leftReach_);
  pool(line.pairs, 2, 0);

  constexpr f32 Faint = -0.99f;
  // Maps 0 to 1 onto -1 to 1 and flattens faint values: 0.004 would give -0.992 and becomes -1,
  // the same as no item at all.
  for (f32& value : context_) value = 2 * value - 1 < Faint ? -1 : 2 * value - 1;
  return hasNews;
}

}  // namespace tavorine
