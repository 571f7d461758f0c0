/*
 * Cuts strokes into pieces at the points where the pen turns between up and down. Turns are
 * collected in the order of the ink, with flat runs merged as they are appended; then crossings of
 * the ink give loops the point where they close, and the keys are refined, filtered and thinned
 * out. The list starts a stroke with its own key and closes with a group end, and a segment lies
 * between two neighbouring keys. The ink is kept by pointer, so it must stay in place while
 * segments are read.
 */
#include "hypothesis_models/cutters/key_point_table.h"

#include <cmath>

#include "core/remove_if.h"

namespace tavorine {

constinit const KeyPointTable::Statics KeyPointTable::statics = {
    .resetKeyPoints = slot<&KeyPointTable::resetKeyPoints>,
    .buildKeyPoints = slot<&KeyPointTable::buildKeyPoints>,
    .segmentCount = slot<&KeyPointTable::segmentCount>,
    .segmentPiece = slot<&KeyPointTable::segmentPiece>,
    .keyPointInfo = slot<&KeyPointTable::keyPointInfo>,
};

namespace {

/// Appends key points, and merges a run of turns into one for as long as the run stays flat.
class FlatRunMerger {
 public:
  FlatRunMerger(const KeyPointParameters& parameters, const Point<f32>* points, Array<KeyPoint>& keys)
      : p_(parameters), points_(points), keys_(keys) {}

  bool append(Context& ctx, u32 kind, u32 point, u32 stroke) {
    if (!keys_.append(ctx, {kind, i32(point), stroke})) return false;
    // extendRun still sees the state left by the previous key, as the new one is assigned after it
    // returns.
    state_ = keys_.count() < 2 ? State::NoRun : extendRun(keys_[keys_.count() - 2], keys_.last());
    return true;
  }

 private:
  enum class State {
    NoRun,
    Merged,
    Waiting,  ///< the last two turns are too steep by themselves, but a third may make the run wide enough
  };

  /// A boundary stands for the last point before it.
  static i32 turnOf(const KeyPoint& key) { return key.has(KeyPoint::Boundary) ? key.point - 1 : key.point; }

  State extendRun(const KeyPoint& previous, const KeyPoint& key) {
    if (!previous.has(KeyPoint::Open) || !key.has(KeyPoint::Open | KeyPoint::Boundary)) return State::NoRun;
    const i32 steps = turnOf(key) - previous.spanEnd;
    const Point<f32> from = points_[previous.spanEnd], to = points_[turnOf(key)];
    // The test for zero steps must come first, as the division depends on it. An advance of 15
    // over 10 steps with a pointStep of 2 gives 0.75 to compare with flatMinAdvance.
    if (steps == 0 || std::abs(to.y - from.y) > p_.flatMaxHeight ||
        (to.x - from.x) / (p_.pointStep * f32(steps)) < p_.flatMinAdvance) {
      return State::NoRun;
    }
    const bool rises = previous.has(KeyPoint::EndsAtBottom);
    // A run goes on: its box grows by the new leg, and as y grows downwards a rising leg can move
    // just the upper edge. After Waiting the two earlier keys are still separate, so three are
    // merged; after Merged they are already one, so two are.
    if (state_ != State::NoRun) {
      run_.maxX = to.x;
      if (rises) run_.minY = std::min(run_.minY, to.y);
      if (!rises) run_.maxY = std::max(run_.maxY, to.y);
      if (run_.maxY - run_.minY <= p_.flatMaxHeight && runIsFlat()) return mergeLast(state_ == State::Waiting ? 3 : 2);
    }
    // Otherwise a new run begins with the last leg alone.
    run_ = {from.x, rises ? to.y : from.y, to.x, rises ? from.y : to.y};
    return runIsFlat() ? mergeLast(2) : State::Waiting;
  }

  // A run is flat if it is low in itself or low for its width: with flatHeightPerWidth at 0.1, a
  // run 50 wide may be 5 high.
  bool runIsFlat() const {
    const f32 height = run_.maxY - run_.minY;
    return height <= p_.flatMinHeight || height <= (run_.maxX - run_.minX) * p_.flatHeightPerWidth;
  }

  // Folds the last keys into the first of them, which takes over their highest, lowest and last
  // points.
  State mergeLast(u32 count) {
    const u32 firstIndex = keys_.count() - count;
    KeyPoint& first = keys_[firstIndex];
    for (u32 index = firstIndex + 1; index < keys_.count(); index++) {
      const i32 turn = turnOf(keys_[index]);
      if (keys_[index - 1].has(KeyPoint::EndsAtBottom) && points_[turn].y < points_[first.spanHigh].y) {
        first.spanHigh = turn;
      } else if (points_[turn].y > points_[first.spanLow].y) {
        first.spanLow = turn;
      }
      first.spanEnd = turn;
    }
    constexpr u32 Ending = KeyPoint::EndsAtBottom | KeyPoint::EndsAtTop | KeyPoint::EndsAtBoundary;
    const bool boundary = keys_.last().has(KeyPoint::Boundary);
    // The kind is changed after the loop, which still reads the first key's old ending, and before
    // the removal, which may take away the last key.
    first.kind &= ~(Ending | KeyPoint::BottomTurn | KeyPoint::TopTurn);
    first.kind |= KeyPoint::Merged | (boundary ? KeyPoint::EndsAtBoundary : keys_.last().kind & Ending);
    // A boundary stays as a key of its own, so of three keys ending in one just the middle key
    // goes.
    keys_.remove(firstIndex + 1, boundary ? count - 2 : count - 1);
    return State::Merged;
  }

  const KeyPointParameters& p_;
  const Point<f32>* points_;
  Array<KeyPoint>& keys_;
  State state_ = State::NoRun;
  Box run_{};
};

/// Gives loops the points where they close. Crossings must come in the order of the ink.
struct LoopCloser {
  std::span<KeyPoint> keys;
  size_t latest = 0;  ///< the last key point before the current step's end

  // The group end's point lies past the end of each step, which stops this search. The position
  // moves forward only, hence the need for crossings in order.
  void note(const GridCrossing& crossing) {
    while (keys[latest + 1].point < i32(crossing.current.end)) latest++;
    noteLoopBottom(i32(crossing.currentNear));
    if (crossing.stored.stroke == crossing.current.stroke) {
      noteLoopTop(i32(crossing.stored.end), i32(crossing.storedNear));
    }
  }

  /// A loop at the bottom is cut at the last crossing on the way up.
  void noteLoopBottom(i32 near) {
    size_t index = latest;
    while (keys[index].kind == KeyPoint::FlatTopToBottom) index--;
    // Crossings near points 35 and then 40 leave 40 here, while the top of a loop keeps 35.
    if (keys[index].kind == KeyPoint::LoopBottom) keys[index].refined = std::max(keys[index].refined, near);
  }

  /// One at the top is cut at the first, when the top is the first turn within the loop. The stroke's start lies before
  /// every step's end and stops the search.
  void noteLoopTop(i32 loopStart, i32 near) {
    KeyPoint* firstTurn = nullptr;
    // Walking back to the loop's start leaves the earliest turn in firstTurn. If that is not a
    // LoopTop, the crossing is ignored.
    for (size_t index = latest; keys[index].point >= loopStart; index--) {
      if (keys[index].kind != KeyPoint::FlatTopToBottom) firstTurn = &keys[index];
    }
    if (!firstTurn || firstTurn->kind != KeyPoint::LoopTop) return;
    if (firstTurn->refined == KeyPoint::NoPoint || firstTurn->refined > near) firstTurn->refined = near;
  }
};

// Whole kinds are compared, so one with further bits set that is not listed gets 0.
u32 kindNumberOf(u32 kind) {
  switch (kind) {
    case KeyPoint::StrokeStart:
      return 1;
    case KeyPoint::Bottom:
    case KeyPoint::FlatBottom:
      return 2;
    case KeyPoint::LoopBottom:
      return 3;
    case KeyPoint::Top:
    case KeyPoint::FlatTop:
      return 4;
    case KeyPoint::LoopTop:
      return 5;
    case KeyPoint::FlatTopToBottom:
      return 6;
    case KeyPoint::FlatBottomToTop:
      return 7;
    default:
      return 0;
  }
}

}  // namespace

// On failure the table is left empty, not half filled.
bool KeyPointTable::buildKeyPoints(Context& ctx, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke) {
  ink_ = &ink;
  keyPoints_.clear();
  if (!findTurns(ctx, firstStroke, lastStroke) || !closeLoops(ctx, firstStroke, lastStroke)) {
    keyPoints_.clear();
    return false;
  }
  refineKeyPoints(parameters_, ink, keyPoints_);
  filterKeyPoints(parameters_, ink, keyPoints_);
  // Dropped keys leave the list here, and segmentPiece then joins the neighbours that remain.
  removeIf(keyPoints_, [](const KeyPoint& each) { return each.dropped; });
  return true;
}

bool KeyPointTable::findTurns(Context& ctx, u32 firstStroke, u32 lastStroke) {
  const Point<f32>* points = ink_->points.data();
  FlatRunMerger merger(parameters_, points, keyPoints_);
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) {
    const u32 first = ink_->startOf(stroke), end = ink_->ends[stroke];
    // An empty stroke adds no key.
    if (first < end && !merger.append(ctx, KeyPoint::StrokeStart, first, stroke)) return false;
    for (u32 at = first + 1; at + 1 < end; at++) {
      const Point<f32> in{points[at].x - points[at - 1].x, points[at].y - points[at - 1].y};
      const Point<f32> out{points[at + 1].x - points[at].x, points[at + 1].y - points[at].y};
      // A level step counts as rising, so vertical steps of 3, 0 and 2 give a bottom and then a
      // top.
      if ((in.y > 0) == (out.y > 0)) continue;
      // The sign tells which way the pen bends. Going from (1, 2) to (1, -2) gives 4, a plain
      // bottom; from (0, 2) to (-1, -2) it gives -2, a loop. At a top in.y is not positive, so the
      // test is mirrored.
      const f32 turn = out.x * in.y - out.y * in.x;
      const u32 kind = in.y > 0 ? (turn < 0 ? KeyPoint::LoopBottom : KeyPoint::Bottom)
                                : (turn > 0 ? KeyPoint::LoopTop : KeyPoint::Top);
      if (!merger.append(ctx, kind, at, stroke)) return false;
    }
  }
  // The group end points one past the last point of the ink, and turnOf steps back from it.
  return merger.append(ctx, KeyPoint::GroupEnd, ink_->ends[lastStroke], lastStroke + 1);
}

bool KeyPointTable::closeLoops(Context& ctx, u32 firstStroke, u32 lastStroke) {
  if (!grid_)
    grid_ = create<SegmentGrid>(ctx, SegmentGrid::Parameters{parameters_.pointStep, parameters_.gridCellSize});
  const Box box = boundsOfPointsF32({wideSequenceBegin(*ink_, firstStroke), wideSequenceEnd(*ink_, lastStroke)});
  if (!grid_ || !grid_->setupSegmentGrid(ctx, box)) return false;

  // The closer looks into keyPoints_ directly, so no key may be appended or removed until the
  // crossings are done.
  LoopCloser closer{keyPoints_};
  const auto note = [](Context&, void* user, const GridCrossing& crossing) -> i32 {
    static_cast<LoopCloser*>(user)->note(crossing);
    return 1;
  };
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) {
    // A step is named by its end point, so the first one ends at the stroke's second point.
    for (u32 end = ink_->startOf(stroke) + 1; end < ink_->ends[stroke]; end++) {
      if (!grid_->testSegmentCrossing(ctx, *ink_, {end, stroke}, note, &closer)) return false;
    }
  }
  return true;
}

void KeyPointTable::segmentPiece(Context&, u32 segment, Piece* piece) const {
  const KeyPoint &key = keyPoints_[segment], &next = keyPoints_[segment + 1];
  const u32 strokeStart = ink_->startOf(key.stroke);
  // Neighbouring pieces share the turn between them, while a boundary already lies one past the
  // piece. With the stroke at 100 and keys at 110 and 125, the piece is 10 to 26 at a turn and 10
  // to 25 at a boundary. The segment needs a key after it, which is not checked here.
  const u32 end = u32(next.refined) + !next.has(KeyPoint::Boundary);
  *piece = {key.stroke, u32(key.refined) - strokeStart, end - strokeStart};
}

// Null outputs are skipped, and none is written when the segment is out of range. Both indices
// count from the start of the stroke.
bool KeyPointTable::keyPointInfo(Context& ctx, u32 segment, u32* kindNumber, u32* stroke, u32* refinedIndex,
                                 u32* pointIndex) const {
  if (segment >= segmentCount(ctx)) return false;
  const KeyPoint& key = keyPoints_[segment];
  if (kindNumber) *kindNumber = kindNumberOf(key.kind);
  if (stroke) *stroke = key.stroke;
  if (refinedIndex) *refinedIndex = u32(key.refined) - ink_->startOf(key.stroke);
  if (pointIndex) *pointIndex = u32(key.spanEnd) - ink_->startOf(key.stroke);
  return true;
}

}  // namespace tavorine
