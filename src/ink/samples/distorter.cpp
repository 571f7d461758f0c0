/*
 * Varies ink by random affine maps and copies ink between host objects and point lists. A
 * distortion takes the box of some points, draws a variation from the seed, builds one matrix
 * about the box's centre and moves the points through it, either once for the whole ink or once
 * for each stroke. The seed is the only state carried between calls and is advanced in place.
 * Equal seeds therefore repeat a result only while the number and order of draws stay as they are.
 * The table at the end offers the templates for 16-bit and float coordinates.
 */
#include "ink/samples/distorter.h"

#include <cmath>
#include <numbers>

#include "core/ink/sequence_editing.h"
#include "core/object/class_kit.h"
#include "tavorine/ink_input.h"

namespace tavorine {

namespace {

template <class List>
using CoordinateOf = decltype(std::declval<List>().points[0].x);

// Integers lose their fraction towards zero, so a caller that wants rounding must add the half
// first, as `transformPoints` does.
template <class T>
T coordinateFrom(f32 value) {
  if constexpr (std::is_integral_v<T>) {
    return T(truncateTo<i32>(value));
  } else {
    return value;
  }
}

// ---- draws ----

/// From 0 to 1, both included: fifteen bits of a linear congruential generator.
f32 drawUniform(u32& seed) {
  constexpr u32 Multiplier = 214013, Increment = 2531011, Largest = 0x7FFF;
  // The product wraps modulo 2^32, which is the generator's modulus. From seed 0 the new seed is
  // 2531011, whose upper bits give 38, so the draw is 38 / 32767.
  seed = Multiplier * seed + Increment;
  return f32(seed >> 16 & Largest) / f32(Largest);
}

/// The polar form of the Box-Muller method. Of its two values only the second is used: seeds that users have noted
/// depend on that.
f32 drawNormal(Context& ctx, u32& seed, f32 sigma) {
  f32 second, square;
  do {
    const f32 first = 2 * drawUniform(seed) - 1;
    second = 2 * drawUniform(seed) - 1;
    // Pairs outside the unit circle are drawn again, and so is the centre, whose logarithm does
    // not exist. Each attempt takes two draws, so the number used varies with the seed.
    square = first * first + second * second;
  } while (square > 1 || square == 0);
  const f32 root = f32(ctx.maths->hostSqrt(-2 * ctx.maths->hostLog(square) / f64(square)));
  const f32 value = sigma * second * root, limit = 2 * sigma;
  // Values beyond two sigmas are moved to the limit, not drawn again.
  return value > limit ? limit : value < -limit ? -limit : value;
}

struct Variation {
  f32 turn = 0, aspect = 0, growth = 0, xShift = 0, yShift = 0;
};

// The conditions decide how far the seed advances. A rotation sigma of 0 takes no draws, while an
// aspect or shift sigma of 0 gives 0 but still takes them; only a negative shift sigma skips its
// draws. Reordering these lines would change the result of every seed.
Variation drawVariation(Context& ctx, const DistortionSigmas& sigmas, u32& seed) {
  Variation drawn;
  if (sigmas.rotation != 0) drawn.turn = drawNormal(ctx, seed, sigmas.rotation);
  drawn.aspect = drawNormal(ctx, seed, sigmas.aspect);
  drawn.growth = 2 * (drawUniform(seed) - 0.5f) * sigmas.scaleRange;
  if (sigmas.xShift >= 0) drawn.xShift = drawNormal(ctx, seed, sigmas.xShift);
  if (sigmas.yShift >= 0) drawn.yShift = drawNormal(ctx, seed, sigmas.yShift);
  return drawn;
}

// ---- maps ----

void distortInk(Context& ctx, const DistortionBase& base, const DistortionSigmas& sigmas, u32* seed,
                const CentredBox& box, AffineMatrix& out) {
  // Without a seed only the fixed angle and mirroring of `base` apply.
  const Variation drawn = seed ? drawVariation(ctx, sigmas, *seed) : Variation{};
  const f64 angle = base.angle + drawn.turn;
  const f32 cosine = f32(std::cos(angle)), sine = f32(std::cos(std::numbers::pi / 2 - angle));
  // Growth and shrinkage are reciprocal: 0.25 gives 1.25, and -0.25 gives 1 / 1.25 = 0.8.
  const f32 scale = drawn.growth >= 0 ? 1 + drawn.growth : 1 / (1 - drawn.growth);
  // The aspect stretches one axis and leaves the other: 0.2 widens by 1.2, -0.2 heightens by 1.2.
  f32 xScale = drawn.aspect >= 0 ? (1 + drawn.aspect) * scale : scale;
  f32 yScale = drawn.aspect >= 0 ? scale : (1 - drawn.aspect) * scale;
  if (base.mirrorX) xScale = -xScale;
  if (base.mirrorY) yScale = -yScale;

  const f32 x = box.centreX, y = box.centreY;
  // Turns first, then scales along the axes, both about the box's centre, which therefore moves
  // only by the shift. Shifts are fractions of the box: 0.1 moves ink 200 wide by 20.
  out = {.a = xScale * cosine,
         .b = xScale * sine,
         .tx = -xScale * (cosine * x + sine * y) + (box.maxX - box.minX) * drawn.xShift + x,
         .c = -yScale * sine,
         .d = yScale * cosine,
         .ty = yScale * (sine * x - cosine * y) + (box.maxY - box.minY) * drawn.yShift + y};
}

template <class T>
void strokeBox(Context&, const Point<T>* begin, const Point<T>* end, CentredBox& out) {
  const BoxOf<T> box = boundsOfSequence(std::span(begin, end));
  out = {.minX = f32(box.minX), .maxX = f32(box.maxX), .minY = f32(box.minY), .maxY = f32(box.maxY)};
  out.centreX = (out.minX + out.maxX) * 0.5f;
  out.centreY = (out.minY + out.maxY) * 0.5f;
}

template <class T>
void transformPoints(Context&, Point<T>* begin, Point<T>* end, const AffineMatrix& map) {
  // Adding half away from zero before the cut rounds to the nearest integer: 2.5 becomes 3 and
  // -2.5 becomes -3. Floats pass unchanged.
  const auto nearest = [](f32 value) {
    if constexpr (std::is_integral_v<T>) value += value > 0 ? 0.5f : -0.5f;
    return coordinateFrom<T>(value);
  };
  for (Point<T>& point : std::span(begin, end)) {
    const f32 x = point.x, y = point.y;
    point = {nearest(map.a * x + map.b * y + map.tx), nearest(map.c * x + map.d * y + map.ty)};
  }
}

template <class T>
void distortPoints(Context& ctx, const DistortionSigmas& sigmas, u32* seed, Point<T>* begin, Point<T>* end) {
  CentredBox box;
  AffineMatrix map;
  strokeBox<T>(ctx, begin, end, box);
  distortInk(ctx, {}, sigmas, seed, box, map);
  transformPoints(ctx, begin, end, map);
}

// One map for all points, so the strokes keep their places relative to one another.
template <class List>
void distortWhole(Context& ctx, const DistortionSigmas& sigmas, u32* seed, List& ink) {
  if (ink.count() != 0) distortPoints(ctx, sigmas, seed, ink.points.begin(), ink.points.end());
}

// The seed runs on from stroke to stroke, so each gets a variation of its own, about its own
// centre. An empty stroke takes its draws too.
template <class List>
void distortStrokes(Context& ctx, const DistortionSigmas& sigmas, u32* seed, List& ink) {
  for (u32 i = 0; i < ink.count(); i++) distortPoints(ctx, sigmas, seed, sequenceBegin(ink, i), sequenceEnd(ink, i));
}

/// For users, whose points are pairs of numbers.
template <class T>
void boxOfPairs(Context& ctx, const T* begin, const T* end, CentredBox& out) {
  // Relies on `Point<T>` being just x and then y, without padding; the range must hold whole
  // pairs.
  strokeBox(ctx, reinterpret_cast<const Point<T>*>(begin), reinterpret_cast<const Point<T>*>(end), out);
}
template <class T>
void transformPairs(Context& ctx, T* begin, T* end, const AffineMatrix& map) {
  transformPoints(ctx, reinterpret_cast<Point<T>*>(begin), reinterpret_cast<Point<T>*>(end), map);
}

// ---- moving ink about ----

template <class From, class To>
bool convertInk(Context& ctx, const From& from, To& to) {
  clearSequences(to);
  if (!reserveSequences(ctx, to, from.points.count(), from.count())) return false;
  // Points are copied one for one, so the stroke ends hold for the new list as they are.
  to.ends.appendAllReserved(from.ends);
  using T = CoordinateOf<To>;
  for (const auto [x, y] : from.points) to.points.appendReserved({coordinateFrom<T>(x), coordinateFrom<T>(y)});
  return true;
}

template <class List>
bool readHostInk(Context& ctx, const HostInkReader& reader, Object* ink, List& to) {
  const i32 strokes = std::max(reader.strokeCount(ctx, ink), 0);
  u64 total = 0;
  // Negative counts are taken as 0, and the sum has 64 bits so that many strokes can't wrap it.
  for (i32 stroke = 0; stroke < strokes; stroke++) total += u32(std::max(reader.pointCount(ctx, ink, stroke), 0));
  if (!reserveSequences(ctx, to, total, u32(strokes))) return false;
  using T = CoordinateOf<List>;
  for (i32 stroke = 0; stroke < strokes; stroke++) {
    // The host is asked for the count again and may now name more points than were reserved, hence
    // the checked `append` below.
    for (i32 i = 0, count = reader.pointCount(ctx, ink, stroke); i < count; i++) {
      f32 x, y;
      if (!reader.readX(ctx, ink, stroke, i, 1, &x) || !reader.readY(ctx, ink, stroke, i, 1, &y) ||
          !to.points.append(ctx, {coordinateFrom<T>(x), coordinateFrom<T>(y)})) {
        return false;
      }
    }
    to.ends.appendReserved(to.points.count());
  }
  return true;
}

template <class List>
bool importHostInk(Context& ctx, Object* ink, List& to) {
  clearSequences(to);
  const HostInkReader* reader = ink ? interfaceOf<HostInkReader>(ctx, ink) : nullptr;
  if (!reader) return ctx.fail(ErrorArgumentMismatch, ink);
  if (readHostInk(ctx, *reader, ink, to)) return true;
  // Drops the strokes read before the failure, so the caller never gets half an ink.
  clearSequences(to);
  return false;
}

template <class List, u32 HostTypeId, InkInputId InputId>
u32 exportInk(Context& ctx, const List& ink, i32 first, i32 end, u32 value, u8 flag) {
  if (first > end) return 0;
  // An empty range passes unchecked and exports ink without strokes. The failure becomes 0, which
  // is no handle.
  if (first < end && (first < 0 || u32(end) > ink.count())) return bool(ctx.fail(ErrorIndexOutOfRange, u32(end)));
  Owned<Object> object = newObject(ctx, HostTypeId);
  if (!object) return 0;
  using T = CoordinateOf<List>;
  const auto& input = *interfaceOf<ShortInkInput<T>>(ctx, object.get(), InputId);
  for (i32 stroke = first; stroke < end; stroke++) {
    constexpr i32 stride = sizeof(Point<T>);
    const std::span<const Point<T>> points = ink.sequence(u32(stroke));
    // An empty stroke has no first point to take the address of, so `none` lends its own, with a
    // count of 0.
    const Point<T> none = {};
    const Point<T>& start = points.empty() ? none : points[0];
    if (!input.addStroke(ctx, object.get(), &start.x, stride, &start.y, stride, i32(points.size()))) return 0;
  }
  const u32 handle = statics<HostInkStore>(ctx).store(ctx, object.get(), value, flag);
  // Once stored, the object is no longer ours to release; if storing failed, `Owned` still
  // releases it.
  if (handle != 0) static_cast<void>(object.give());
  return handle;
}

}  // namespace

constinit const InkDistorter::Statics InkDistorter::statics = {
    .importHostInk16 = slot<&importHostInk<PointSequenceList>>,
    .importHostInkF32 = slot<&importHostInk<WideSequenceList>>,
    .inkI16ToF32 = slot<&convertInk<PointSequenceList, WideSequenceList>>,
    .inkF32ToI16 = slot<&convertInk<WideSequenceList, PointSequenceList>>,
    .strokeBox16 = &boxOfPairs<i16>,
    .strokeBoxF = &boxOfPairs<f32>,
    .distortInk = &distortInk,
    .transformPoints16 = &transformPairs<i16>,
    .transformPointsF32 = &transformPairs<f32>,
    .distortInk16 = &distortWhole<PointSequenceList>,
    .distortInkF32 = &distortWhole<WideSequenceList>,
    .distortStrokes16 = &distortStrokes<PointSequenceList>,
    .distortStrokesF32 = &distortStrokes<WideSequenceList>,
    .exportInk16 = &exportInk<PointSequenceList, HostInt16InkId, InkInputShortI16>,
    .exportInkF32 = &exportInk<WideSequenceList, HostFloatInkId, InkInputShort>,
};

}  // namespace tavorine
