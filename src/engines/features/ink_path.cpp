/*
 * Scales strokes to a square grid and resamples them, with the pen-up gaps between them, to a
 * fixed number of points. The ink's box gives scale and shift; the strokes are then copied in grid
 * units as vertices, and as parts that alternate stroke, gap, stroke. The points are dealt out to
 * the parts by length, and the parts are walked in writing order, each filling the array from
 * where the one before it stopped.
 */
#include "engines/features/ink_path.h"

#include "core/maths/fixed_maths.h"

namespace tavorine {
namespace {

template <class A, class B>
i32 lengthBetween(const A& a, const B& b) {
  // Sixteenths keep a fraction in the whole-number root: a step of 1, 1 gives 22, not 1.
  const i32 dx = (b.x - a.x) * 16, dy = (b.y - a.y) * 16;
  return i32(isqrt(u32(dx * dx) + u32(dy * dy)));
}

}  // namespace

// Ink without extent returns true before anything is resampled, so ask `isDot` before using the
// points or their total length.
bool InkPath::follow(Context& ctx, const PointSequenceList& ink, i32 first, i32 end) {
  strokeCount_ = 0;
  i32 last = first;
  for (i32 i = first; i < end; i++) {
    if (ink.sequence(i).empty()) continue;
    strokeCount_++;
    last = i + 1;
  }
  placeOnGrid(strokeCount_ == 0 ? BoxI16{}
                                : boundsOfPointsI16({sequenceBegin(ink, first), sequenceEnd(ink, last - 1)}));
  if (isDot_) return true;
  // The limit is tested first because each part takes at least one point: with 30 points, 15
  // strokes and 14 gaps fit, but 16 strokes would need 31 and overrun the array.
  if (strokeCount_ > mostStrokes() || !copyStrokes(ctx, ink, first, last) ||
      !points_.resizeForOverwrite(ctx, u32(pointCount_))) {
    return false;
  }

  PathPoint* next = points_.begin();
  for (u32 i = 0; i < parts_.count(); i += 2) {
    next = walkStroke(parts_[i], next);
    if (i + 1 < parts_.count()) next = crossGap(parts_[i + 1], vertices_[parts_[i + 2].begin], next);
  }
  totalLength_ = 0;
  // The last point has no successor and keeps a length of 0.
  for (PathPoint* point = points_.begin(); point + 1 < points_.end(); point++) {
    point->dx = (point[1].x - point->x) * 16;
    point->dy = (point[1].y - point->y) * 16;
    point->length = lengthBetween(*point, point[1]);
    totalLength_ += point->length;
  }
  return true;
}

/// The longer extent fills the grid, the shorter one is centred.
void InkPath::placeOnGrid(const BoxI16& box) {
  const i32 width = box.maxX - box.minX, height = box.maxY - box.minY;
  origin_ = {box.minX, box.minY};
  shift_ = {};
  isDot_ = width == 0 && height == 0;
  if (isDot_) return;
  // Not 0 by 0 here, so the division holds. Rounding down keeps the ink inside the grid: with side
  // 128, ink of 300 by 100 gets scale 433, becomes 126 by 42 and is shifted by 42 in y.
  scale_ = (side_ - 1) * 1024 / std::max(width, height);
  const i32 gridWidth = width * scale_ >> 10, gridHeight = height * scale_ >> 10;
  box_ = {0, 0, gridWidth, gridHeight};
  i32 shift = 0;
  if (gridWidth > gridHeight) {
    shift = (side_ - 1 - gridHeight) >> 1;
    box_.minY += shift;
    box_.maxY += shift;
  } else if (gridWidth < gridHeight) {
    shift = (side_ - 1 - gridWidth) >> 1;
    box_.minX += shift;
    box_.maxX += shift;
  }
  // The points follow the longer side of the shifted box, which for nearly square ink may be the other one.
  (box_.maxX > box_.maxY ? shift_.y : shift_.x) = shift;
}

bool InkPath::copyStrokes(Context& ctx, const PointSequenceList& ink, i32 first, i32 end) {
  const u32 vertexCount = ink.ends[end - 1] - ink.startOf(first);
  if (!vertices_.resizeForOverwrite(ctx, vertexCount) || !parts_.resizeForOverwrite(ctx, u32(strokeCount_ * 2 - 1))) {
    return false;
  }
  Vertex* vertex = vertices_.begin();
  Part* part = parts_.begin();
  i64 totalLength = 0;
  for (i32 i = first; i < end; i++) {
    const auto stroke = ink.sequence(i);
    if (stroke.empty()) continue;
    const u32 begin = u32(vertex - vertices_.begin());
    i64 length = 0;
    for (const auto [x, y] : stroke) {
      *vertex++ = {((x - origin_.x) * scale_ >> 10) + shift_.x, ((y - origin_.y) * scale_ >> 10) + shift_.y, 0};
    }
    for (Vertex* from = &vertices_[begin]; from + 1 < vertex; from++) {
      from->length = lengthBetween(from[0], from[1]);
      length += from->length;
    }
    if (begin != 0) {
      const i32 gap = lengthBetween(vertices_[begin - 1], vertices_[begin]);
      *part++ = {begin, gap, gap, 1};
      totalLength += gap;
    }
    *part++ = {begin, length, length, 1};
    totalLength += length;
  }
  sharePoints(totalLength);
  return true;
}

/// Each stroke and gap has one point; each further point goes to where most length is left. Gaps count for less.
void InkPath::sharePoints(i64 length) {
  const i64 step = length / pointCount_;
  for (u32 i = 1; i < parts_.count(); i += 2) parts_[i].left -= 2 * step;
  // With 10 points, a stroke of 600, a gap of 200 and a stroke of 200, the step is 100 and the gap
  // starts with 0 left. The seven further points go six to the first stroke and one to the last,
  // as the earlier part wins a tie: 7, 1 and 2.
  for (i32 i = i32(parts_.count()); i < pointCount_; i++) {
    Part* longest = parts_.begin();
    for (Part& part : parts_) {
      if (part.left > longest->left) longest = &part;
    }
    longest->pointCount++;
    longest->left -= step;
  }
}

PathPoint* InkPath::walkStroke(const Part& stroke, PathPoint* next) const {
  const Vertex* vertex = &vertices_[stroke.begin];
  const PathPoint start = {vertex->x, vertex->y, true, 0, 0, 0};
  PathPoint* const end = next + stroke.pointCount;
  *next++ = start;
  // The first point lies at the start, so n points span n - 1 steps. Rounded down, these never add
  // up to more than the stroke, which keeps the walk below from passing the last vertex.
  const i64 step = stroke.pointCount == 1 ? 0 : stroke.length / (stroke.pointCount - 1);
  if (step == 0) {  // too short for its points: they all lie at its start
    while (next != end) *next++ = start;
    return end;
  }
  i64 reach = 0;  // from the last point to the end of the segment
  while (next != end) {
    i64 before = 0;
    const Vertex* from = vertex;
    // `reach` is less than `step` on entry, so this moves on by at least one segment, and the one
    // it stops in has a length above 0 to divide by.
    while (reach < step) {
      from = vertex++;
      before = reach;
      reach += from->length;
    }
    const i32 dx = from[1].x - from->x, dy = from[1].y - from->y;
    const auto place = [&](i32 part, i32 whole) {
      *next++ = {from->x + part * dx / whole, from->y + part * dy / whole, true, 0, 0, 0};
    };
    place(i32(step - before), from->length);
    i64 left = reach - step;
    for (i64 walked = 2 * step; left >= step && next != end; walked += step, left -= step) {
      place(i32(walked), i32(reach));
    }
    reach = left;
  }
  return end;
}

PathPoint* InkPath::crossGap(const Part& gap, const Vertex& to, PathPoint* next) const {
  i32 left = i32(gap.length);
  const i32 step = left / (gap.pointCount + 1);
  for (PathPoint* const end = next + gap.pointCount; next != end; next++) {
    // Each point starts from the one before it and goes its share of what is left, so rounding
    // does not add up. From x = 0 to 19 with two points, 101 of 304 gives 6, then 101 of 203 gives
    // 12.
    const PathPoint& from = next[-1];
    *next = {from.x, from.y, false, 0, 0, 0};
    // The pen came down where it was lifted: the gap's points stay there, and nothing is divided
    // by 0.
    if (left == 0) continue;
    next->x += step * (to.x - from.x) / left;
    next->y += step * (to.y - from.y) / left;
    left -= step;
  }
  return next;
}

void InkPath::release() {
  vertices_.release();
  parts_.release();
  points_.release();
}

}  // namespace tavorine
