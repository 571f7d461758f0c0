/*
 * Keeps runs of 32-bit points and packs them into streams as a first point plus small steps. The
 * building functions pass straight on to the shared sequence functions. For storing, `Move` says
 * how many steps lead from one point to the next, `encodeSteps` fills a `StepBytes` with them, and
 * reading adds them up again from the first point. The size functions and the writers count steps
 * with the same `stepCountOf`, so a change to the splitting has to keep both in agreement.
 */
#include "ink/samples/point_runs.h"

#include <cstdlib>

#include "core/ink/sequence_editing.h"
#include "core/object/stored_fields.h"
#include "core/object/stored_form.h"

namespace tavorine {

bool reservePointRunList(Context& ctx, PointRunList& list, u64 points, u64 runs) {
  return reserveSequences(ctx, list, points, runs);
}
void clearPointRunList(PointRunList& list) {
  clearSequences(list);
}

template <class Source>
bool appendRun(Context& ctx, PointRunList& list, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
  // A negative count becomes 0 here and so gives an empty run instead of a failure.
  return appendStridedSequence<Source>(ctx, list, xs, xStride, ys, yStride, std::max(count, 0));
}
// The template's body is in this file, so other files can link only against the sources
// instantiated here.
template bool appendRun<i16>(Context&, PointRunList&, const void*, i32, const void*, i32, i32);
template bool appendRun<i32>(Context&, PointRunList&, const void*, i32, const void*, i32, i32);
template bool appendRun<f32>(Context&, PointRunList&, const void*, i32, const void*, i32, i32);

bool openPointRun(Context& ctx, PointRunList& list) {
  return openSequence(ctx, list);
}
bool appendRunPoint(Context& ctx, PointRunList& list, i32 x, i32 y) {
  return appendToLastSequence(ctx, list, Point<i32>{x, y}, x);
}
bool appendRunPointF32(Context& ctx, PointRunList& list, f32 x, f32 y) {
  return appendRunPoint(ctx, list, truncateTo<i32>(x), truncateTo<i32>(y));
}

BoxI32 boundsOfPointsI32(std::span<const Point<i32>> points) {
  return boundsOfSequence(points);
}

// ---- the compact form ----

namespace {

using Run = std::span<const Point<i32>>;
constexpr i64 LongestStep = 15;

/// From one point to the next, in as many steps as that takes.
struct Move {
  i64 dx, dy;

  // Widened before subtracting, because the difference of two i32 values can need 33 bits.
  Move(Point<i32> from, Point<i32> to) : dx(i64(to.x) - from.x), dy(i64(to.y) - from.y) {}
  // The longer axis divided by 15, rounded up: a move of (40, -7) takes (40 + 14) / 15 = 3 steps.
  // A repeated point still takes one step of length 0, or it would be lost on reading.
  i64 stepCount() const {
    return std::max<i64>(1, (std::max(std::abs(dx), std::abs(dy)) + LongestStep - 1) / LongestStep);
  }
};

u64 stepCountOf(Run run) {
  u64 steps = 0;
  for (size_t i = 1; i < run.size(); i++) steps += u64(Move(run[i - 1], run[i]).stepCount());
  return steps;
}

// The stored count is of points, one more than the steps, so at most 65534 steps fit into the u16.
bool checkStorable(Context& ctx, Run run) {
  return stepCountOf(run) < UINT16_MAX || ctx.fail(ErrorCapacityExhausted, run.size());
}

/// The signs and lengths of a run's steps, as they are stored.
class StepBytes {
 public:
  // Two sign bitmaps, each filled up to whole bytes, and one length byte a step: 10 steps take 2 *
  // 2 + 10 = 14 bytes.
  static u64 sizeFor(u64 steps) { return 2 * ((steps + 7) / 8) + steps; }

  bool init(Context& ctx, u32 steps) {
    signBytes_ = (steps + 7) / 8;
    return bytes_.resize(ctx, sizeFor(steps));
  }
  std::span<u8> all() { return bytes_.all(); }

  /// Axis 0 is x, 1 is y.
  void put(u32 step, u32 axis, bool falls, i64 length) {
    // Both lines only set bits, so the bytes must start at zero and each step and axis may be put
    // only once. With 10 steps, the y sign of step 9 is bit 1 of byte 2 + 1 = 3.
    bytes_[axis * signBytes_ + step / 8] |= u8(falls << step % 8);
    // A length above 15 in x would spill into the bits of y; `stepCount` keeps the shares within
    // that.
    bytes_[2 * signBytes_ + step] |= u8(length << 4 * axis);
  }
  i32 get(u32 step, u32 axis) const {
    const i32 length = bytes_[2 * signBytes_ + step] >> 4 * axis & 0xF;
    return bytes_[axis * signBytes_ + step / 8] >> step % 8 & 1 ? -length : length;
  }

 private:
  Array<u8, GrowExactly> bytes_;
  u32 signBytes_ = 0;
};

void encodeSteps(Run run, StepBytes& out) {
  u32 step = 0;
  for (size_t i = 1; i < run.size(); i++) {
    const Move move(run[i - 1], run[i]);
    const i64 count = move.stepCount();
    // `step` runs on through the whole run, while `k` starts anew with each move.
    for (i64 k = 0; k < count; k++, step++) {
      // The difference of two rounded-down running totals, so the shares add up to exactly the
      // whole way. 40 in 3 steps gives 13, 13 and 14; 7 gives 2, 2 and 3.
      const auto share = [&](i64 way) { return std::abs(way) * (k + 1) / count - std::abs(way) * k / count; };
      out.put(step, 0, move.dx < 0, share(move.dx));
      out.put(step, 1, move.dy < 0, share(move.dy));
    }
  }
}

}  // namespace

// A run from (0, 0) to (40, -7) has 3 steps and takes 2 + 8 + 2 + 3 = 15 bytes. A run too long to
// be stored gets a size as well; only writing refuses it.
u64 pointRunSize(const PointRunList& list, u32 run) {
  const Run points = list.sequence(run);
  return sizeof(u16) + (points.empty() ? 0 : sizeof points[0] + StepBytes::sizeFor(stepCountOf(points)));
}

u64 pointRunListSize(const PointRunList& list) {
  u64 size = sizeof(u16);
  for (u32 run = 0; run < list.count(); run++) size += pointRunSize(list, run);
  return size;
}

bool writePointRun(Context& ctx, const PointRunList& list, u32 run, StreamWriter* writer) {
  FormWriter form(ctx, writer, PointRunListVersion);
  const Run points = list.sequence(run);
  if (points.empty()) return form.number(u16(0));
  const u32 stepCount = u32(stepCountOf(points));
  StepBytes steps;
  // The narrowed `stepCount` is used only after this check has passed.
  if (!checkStorable(ctx, points) || !steps.init(ctx, stepCount)) return false;
  encodeSteps(points, steps);
  return form.number(u16(stepCount + 1)) && storedNumbers(form, points[0].x, points[0].y) && form.values(steps.all());
}

bool writePointRunList(Context& ctx, const PointRunList& list, StreamWriter* writer) {
  if (list.count() > UINT16_MAX) return ctx.fail(ErrorCapacityExhausted, list.count());
  // Every run is checked before the count goes out, since a refusal halfway would leave part of a
  // list in the stream.
  for (u32 run = 0; run < list.count(); run++) {
    if (!checkStorable(ctx, list.sequence(run))) return false;
  }
  bool written = FormWriter(ctx, writer, PointRunListVersion).number(u16(list.count()));
  for (u32 run = 0; written && run < list.count(); run++) written = writePointRun(ctx, list, run, writer);
  return written;
}

// The list is touched only after everything has been read and room reserved, so a failed read adds
// no part of a run.
bool readPointRun(Context& ctx, PointRunList& list, StreamReader* reader, u32 storedVersion) {
  FormReader form(ctx, reader, storedVersion);
  u16 count;
  if (!form.number(count)) return false;
  if (count == 0) return openPointRun(ctx, list);

  const auto coordinate = [&](i32& value) {
    return storedVersion <= 256 ? form.numberAs<i16>(value) : form.number(value);
  };
  const u32 stepCount = count - 1u;
  Point<i32> point;
  StepBytes steps;
  // `steps.init` has to come before `form.values`, as it gives the span its size.
  if (!coordinate(point.x) || !coordinate(point.y) || !steps.init(ctx, stepCount) || !form.values(steps.all()) ||
      !reservePointRunList(ctx, list, u64(list.points.count()) + count, u64(list.count()) + 1)) {
    return false;
  }
  list.points.appendReserved(point);
  for (u32 step = 0; step < stepCount; step++) {
    // Added in 64 bits and then limited, so that steps leading past the i32 range do not wrap
    // around.
    point = {clampTo<i32>(i64(point.x) + steps.get(step, 0)), clampTo<i32>(i64(point.y) + steps.get(step, 1))};
    list.points.appendReserved(point);
  }
  // The end index closes the run; until then its points belong to none.
  list.ends.appendReserved(list.points.count());
  return true;
}

// Each successful `readPointRun` adds exactly one run, which is what ends the loop. After a
// failure the runs read so far stay in the list.
bool readPointRunList(Context& ctx, PointRunList& list, StreamReader* reader, u32 storedVersion) {
  clearPointRunList(list);
  u16 count;
  bool read = FormReader(ctx, reader, storedVersion).number(count);
  while (read && list.count() < count) read = readPointRun(ctx, list, reader, storedVersion);
  return read;
}

}  // namespace tavorine
