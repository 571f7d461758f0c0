/*
 * Gathers strokes into one list and splits them into groups, each with its own copy of the writing
 * guide. A group stores where its strokes end, so it begins where the group before it ends, and
 * groupOfStroke_ leads back from a stroke to its group. closeGroup starts the next group and
 * addStroke extends the last one. A guide set in between still reaches a group opened as Word that
 * has no stroke yet.
 */
#include "classifiers/guided_ink.h"

#include <algorithm>

namespace tavorine {

namespace {

/// Farther out, neighbouring numbers lie more than one unit apart.
constexpr f32 FarthestCoordinate = 1 << 24;

// Each axis is mended by itself: an unsound value takes the last sound one before it, or the first
// sound one if none came before. NaN, 5, 2^25, 7 becomes 5, 5, 5, 7; without a sound value all
// become 0.
template <f32 Point<f32>::*Axis>
void mendCoordinates(std::span<Point<f32>> points) {
  const auto isSound = [](const Point<f32>& point) {  // not so for what is no number at all
    return point.*Axis >= -FarthestCoordinate && point.*Axis <= FarthestCoordinate;
  };
  const auto first = std::ranges::find_if(points, isSound);
  f32 last = first == points.end() ? 0 : (*first).*Axis;
  for (Point<f32>& point : points) {
    if (isSound(point)) last = point.*Axis;
    point.*Axis = last;
  }
}

}  // namespace

// ---- guides ----

/// Whether the last group is one that was opened on purpose and has no stroke yet.
bool GuidedInk::lastGroupIsOpen() const {
  if (groups_.empty() || groups_.last().kind != Word) return false;
  const u32 begin = groups_.count() == 1 ? 0 : groups_[groups_.count() - 2].endStroke;
  return groups_.last().endStroke == begin;
}

void GuidedInk::guideOpenGroup() {
  if (lastGroupIsOpen()) groups_.last().guide = guide_;
}

void GuidedInk::setGuideByGap(f32 top, f32 gap) {
  guide_.setByGap(top, gap);
  guideOpenGroup();
}

bool GuidedInk::setGuideByKind(Context& ctx, u32 kind, f32 baseline, f32 height) {
  if (!guide_.setByKind(ctx, kind, baseline, height)) return false;
  guideOpenGroup();
  return true;
}

// ---- strokes and groups ----

/// Ink may be long: its lists grow by half, so that no point is moved again and again.
bool GuidedInk::reserveStroke(Context& ctx, i32 pointCount) {
  const u64 points = u64(strokes_.points.count()) + u32(pointCount), strokes = strokes_.count() + 1u;
  // A need of 120 with room for 100 asks for 180; a need that fits is passed on unchanged.
  const auto withRoom = [](u64 needed, u32 capacity) { return needed > capacity ? needed + needed / 2 : needed; };
  return groups_.reserve(ctx, u64(groups_.count()) + 1) && groupOfStroke_.reserve(ctx, strokes) &&
         reserveWideSequenceList(ctx, strokes_, withRoom(points, strokes_.points.capacity()),
                                 withRoom(strokes, strokes_.ends.capacity()));
}

bool GuidedInk::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
  if (count < 1) return ctx.fail(ErrorInvalidArgument, u32(count));
  // Room for the group and its index is made here too, so the steps after the append need no
  // failure path that would leave a stroke without a group.
  if (!reserveStroke(ctx, count) || !appendWideSequenceF32(ctx, strokes_, xs, xStride, ys, yStride, count)) {
    return false;
  }
  const std::span<Point<f32>> points = strokes_.sequence(strokes_.count() - 1);
  mendCoordinates<&Point<f32>::x>(points);
  mendCoordinates<&Point<f32>::y>(points);
  if (groups_.empty()) groups_.appendReserved({Opening, 0, guide_});
  groups_.last().endStroke = strokes_.count();
  groupOfStroke_.appendReserved(groups_.count() - 1);
  return true;
}

bool GuidedInk::closeGroup(Context& ctx, u32 kind, i32 classifiedCount) {
  if (kind == Opening) return groups_.empty() || ctx.fail(ErrorNotReady, groups_.count());
  if (kind <= WeakBreak && groups_.empty() && classifiedCount > 0) return ctx.fail(ErrorNotReady, u32(classifiedCount));
  // An unused Word gives way to the new group. It has no stroke, so no entry of groupOfStroke_
  // refers to it.
  if (lastGroupIsOpen()) groups_.truncate(groups_.count() - 1);

  Group* last = groups_.empty() ? nullptr : &groups_.last();
  if (kind == WeakBreak && (!last || last->kind == Break || last->kind == WeakBreak)) return true;
  // Just the kind changes, so the group indices held for strokes stay valid.
  if (kind == Break && last && last->kind == WeakBreak) {
    last->kind = Break;
    return true;
  }
  return groups_.append(ctx, {kind, strokes_.count(), guide_});
}

// guide_ outlives both this and release(), and so serves the ink that follows.
void GuidedInk::clear() {
  clearWideSequenceList(strokes_);
  groups_.clear();
  groupOfStroke_.clear();
}

void GuidedInk::release() {
  strokes_ = {};
  groups_.release();
  groupOfStroke_.release();
}

}  // namespace tavorine
