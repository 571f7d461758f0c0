/*
 * Varies ink by random steps whose order matters. inAnotherHand first thins points and makes
 * slips, then changes places and proportions, and joins, rounds and shakes strokes last. badlyCut
 * sends both its characters through it, then cuts them or sets them side by side. All draws come
 * from the one Random passed along, so an added or moved draw changes those behind it.
 */
#include "train/japanese/other_hands.h"

#include <algorithm>
#include <span>

#include "train/distortion.h"

namespace tavorine::train {

namespace {

using Place = host::Point<f32>;

/// Of a character in the training ink; all lengths below are shares of it.
constexpr f32 Size = 300;

bool happens(f32 share, Random& random) {
  return random.share() < share;
}

f32 distance(Place a, Place b) {
  return std::sqrt((a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y));
}

Place between(Place a, Place b, f32 share) {
  return {a.x + share * (b.x - a.x), a.y + share * (b.y - a.y)};
}

/// The method of Douglas and Peucker: the farthest point stays, and both halves are treated alike. Leaves out the
/// first.
void appendCorners(std::span<const Place> points, f32 tolerance, Stroke& out) {
  const Place a = points.front(), b = points.back();
  // A stroke that ends where it began has no direction; the floor avoids a division by 0, and
  // distances are then taken from `a`.
  const f32 square = std::max((b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y), 1e-6f);
  size_t farthest = 0;
  f32 most = tolerance;
  for (size_t i = 1; i + 1 < points.size(); i++) {
    const f32 along = ((points[i].x - a.x) * (b.x - a.x) + (points[i].y - a.y) * (b.y - a.y)) / square;
    if (const f32 away = distance(points[i], between(a, b, std::clamp(along, 0.0f, 1.0f))); away > most) {
      most = away;
      farthest = i;
    }
  }
  // The search starts at 1 and `most` at the tolerance, so 0 means that no point strays too far.
  if (farthest == 0) return out.push_back(b);
  // Each call adds its last point but not its first, so the corner that both halves share is added
  // once.
  appendCorners(points.first(farthest + 1), tolerance, out);
  appendCorners(points.subspan(farthest), tolerance, out);
}

// ---- single strokes ----

/// Cuts each corner off, by the method of Chaikin.
void roundCorners(Stroke& stroke) {
  if (stroke.size() < 3) return;
  Stroke rounded = {stroke.front()};
  for (size_t i = 1; i + 1 < stroke.size(); i++) {
    const auto towards = [&](Place other) {
      // Cuts about 21 units, but at most a quarter of the side: a side of 299 loses 20.9 units,
      // one of 40 loses 10. The 1 guards against equal points.
      return between(stroke[i], other, std::min(0.25f, 0.07f * Size / (distance(stroke[i], other) + 1)));
    };
    rounded.insert(rounded.end(), {towards(stroke[i - 1]), towards(stroke[i + 1])});
  }
  rounded.push_back(stroke.back());
  stroke = std::move(rounded);
}

/// The pen is lifted late, on its way to the next stroke, or the stroke loses the hook that it had.
void changeEnd(Stroke& stroke, Place next, Random& random) {
  const Place end = stroke.back();
  if (happens(0.5f, random)) {
    stroke.push_back(between(end, next, std::min(0.5f, 0.1f * Size * random.share() / (distance(end, next) + 1))));
  } else if (stroke.size() > 2 && distance(end, stroke[stroke.size() - 2]) < 0.16f * Size) {
    // Only a last piece under 48 units counts as a hook, and at least two points stay.
    stroke.pop_back();
  }
}

void tremble(Stroke& stroke, f32 strength, Random& random) {
  Stroke shaky = {stroke.front()};
  for (size_t i = 1; i < stroke.size(); i++) {
    // Pieces are at most about 30 units long: 75 units give 3 steps of 25.
    const u32 steps = 1 + u32(distance(stroke[i - 1], stroke[i]) / (0.1f * Size));
    for (u32 step = 1; step <= steps; step++) {
      const Place place = between(stroke[i - 1], stroke[i], f32(step) / f32(steps));
      shaky.push_back({place.x + random.within(strength), place.y + random.within(strength)});
    }
  }
  stroke = std::move(shaky);
}

// ---- proportions ----

/// Turns, stretches and moves some strokes about their middle.
void displace(std::span<Stroke> strokes, f32 turn, f32 stretch, f32 move, Random& random) {
  const Bounds bounds = boundsOf({strokes.begin(), strokes.end()});
  const Place middle = {(bounds.left + bounds.right) / 2, (bounds.top + bounds.bottom) / 2};
  const f32 angle = turn * random.normal(), cosine = std::cos(angle), sine = std::sin(angle);
  // The exponential keeps both factors above 0 and makes double the size as likely as half.
  const f32 wider = std::exp(stretch * random.normal()), taller = std::exp(stretch * random.normal());
  const Place target = {middle.x + move * Size * random.normal(), middle.y + move * Size * random.normal()};
  for (Stroke& stroke : strokes) {
    for (Place& point : stroke) {
      const f32 x = (point.x - middle.x) * wider, y = (point.y - middle.y) * taller;
      point = {target.x + cosine * x - sine * y, target.y + sine * x + cosine * y};
    }
  }
}

/// Strokes that follow each other mostly form a part of the character, and parts move as a whole.
void displaceParts(Ink& ink, f32 strength, Random& random) {
  for (size_t first = 0; first < ink.size();) {
    const size_t count = std::min<size_t>(2 + random.below(6), ink.size() - first);
    displace(std::span(ink).subspan(first, count), 0.03f * strength, 0.1f * strength, 0.018f * strength, random);
    first += count;
  }
  for (Stroke& stroke : ink) {
    // Only the ends are compared, so a long stroke that closes on itself counts as short too.
    const bool isShort = distance(stroke.front(), stroke.back()) < 0.25f * Size;
    displace({&stroke, 1}, (isShort ? 0.2f : 0.05f) * strength, (isShort ? 0.2f : 0.1f) * strength, 0, random);
  }
}

/// Gives one side of the character more room than the other, or its middle more than its edges.
void shiftWeight(Ink& ink, f32 Place::*axis, f32 low, f32 high, f32 strength, Random& random) {
  const f32 extent = std::max(high - low, 1.0f), side = 0.2f * strength * random.normal(),
            middle = 0.35f * strength * random.normal();
  for (Stroke& stroke : ink) {
    for (Place& point : stroke) {
      const f32 t = (point.*axis - low) / extent;
      // t * (1 - t) is 0 at both edges, so the bounds stay. A `side` of 0.2 moves the centre by
      // 0.05 of the extent; `middle` pushes the two halves in opposite ways and leaves the centre
      // alone.
      point.*axis += extent * t * (1 - t) * (side + middle * (1 - 2 * t));
    }
  }
}

// ---- order and number of strokes ----

void reorder(Ink& ink, Random& random) {
  if (ink.size() < 2) return;
  // As a rule a stroke is early or late by one or two places; now and then a whole part is.
  const u32 count = u32(ink.size()), longest = happens(0.15f, random) ? count : std::min(count, 4u);
  const u32 length = 2 + random.below(longest - 1);
  const auto first = ink.begin() + random.below(count - length + 1);
  // Turning A B C by 1 gives B C A, so A comes late; by 2 it gives C A B, so C comes early. The
  // turn is at least 1, so the order does change.
  std::rotate(first, first + 1 + random.below(length - 1), first + length);
}

/// The nearer the next stroke begins, the likelier the pen stays down.
void joinStrokes(Ink& ink, f32 haste, Random& random) {
  Ink joined;
  for (Stroke& stroke : ink) {
    // At a haste of 0.5 a gap of 60 units is joined in half of the cases, one of 360 never. The
    // gap counts from the end of what is already joined, so several strokes can run together.
    if (!joined.empty() && happens(haste * (1.2f - distance(joined.back().back(), stroke.front()) / Size), random)) {
      joined.back().insert(joined.back().end(), stroke.begin(), stroke.end());
    } else {
      joined.push_back(std::move(stroke));
    }
  }
  ink = std::move(joined);
}

void makeSlips(Ink& ink, Random& random) {
  // Called anew for each slip, as inserting and erasing make older iterators invalid. The ink must
  // not be empty.
  const auto any = [&] { return ink.begin() + random.below(u32(ink.size())); };
  while (happens(0.3f, random)) reorder(ink, random);
  if (happens(0.08f, random)) std::ranges::reverse(*any());
  if (ink.size() > 9 && happens(0.04f, random)) ink.erase(any());
  if (const auto stroke = any(); stroke->size() > 2 && happens(0.15f, random)) {
    const auto corner = stroke->begin() + 1 + random.below(u32(stroke->size() - 2));
    // Both pieces keep the corner, so they still touch. The rest is copied before the stroke is
    // shortened.
    Stroke rest(corner, stroke->end());
    stroke->erase(corner + 1, stroke->end());
    ink.insert(stroke + 1, std::move(rest));
  }
}

// ---- rows ----

/// Where strokes lie wholly or nearly to the right of those before them.
std::vector<u32> possibleCuts(const Ink& ink) {
  std::vector<u32> cuts;
  for (u32 cut = 1; cut < ink.size(); cut++) {
    const f32 right = boundsOf({ink.begin(), ink.begin() + cut}).right;
    // An overlap of less than 36 units is allowed. Only cuts in the order of writing are tried.
    if (boundsOf({ink.begin() + cut, ink.end()}).left > right - 0.12f * Size) cuts.push_back(cut);
  }
  return cuts;
}

}  // namespace

void keepCorners(Stroke& stroke, f32 tolerance) {
  if (stroke.size() < 3) return;
  Stroke corners = {stroke.front()};
  appendCorners(stroke, tolerance, corners);
  stroke = std::move(corners);
}

Ink inAnotherHand(Ink ink, Random& random) {
  // The strength runs from 0.4 to 1.45, for simple ink to 1.975.
  const f32 freedom = isSimple(ink) ? 1.5f : 1, strength = 0.4f + 1.05f * freedom * random.share();
  if (happens(0.5f, random)) {
    const f32 tolerance = Size * (0.015f + 0.07f * freedom * random.share());
    for (Stroke& stroke : ink) keepCorners(stroke, tolerance * (0.5f + random.share()));
  }
  // Slips come before hooks, because a late pen heads for the stroke that follows in the new
  // order; the last stroke heads for the first.
  makeSlips(ink, random);
  const f32 hookShare = happens(0.5f, random) ? 0.6f * random.share() : 0;
  for (size_t i = 0; i < ink.size(); i++) {
    if (happens(hookShare, random)) changeEnd(ink[i], ink[(i + 1) % ink.size()].front(), random);
  }
  displaceParts(ink, strength, random);
  // Measured after the parts have moved. The shift along x leaves y alone, so the same bounds
  // still hold for the second call.
  const Bounds bounds = boundsOf(ink);
  shiftWeight(ink, &Place::x, bounds.left, bounds.right, strength, random);
  shiftWeight(ink, &Place::y, bounds.top, bounds.bottom, strength, random);
  distort(ink, 0.55f * std::min(strength, 1.6f), random);

  // The product of two shares leans to low values: haste lies between 0.1 and 0.9, on average at
  // 0.3.
  if (happens(0.35f, random)) joinStrokes(ink, 0.1f + 0.8f * random.share() * random.share(), random);
  if (happens(0.3f, random)) std::ranges::for_each(ink, roundCorners);
  const f32 shakiness = happens(0.3f, random) ? 0.01f * Size * random.share() : 0;
  for (Stroke& stroke : ink) {
    if (shakiness > 0) tremble(stroke, shakiness, random);
    for (Place& point : stroke) point = {std::round(point.x), std::round(point.y)};
  }
  return ink;
}

Ink badlyCut(const Ink& character, const Ink& next, Random& random) {
  Ink left = inAnotherHand(character, random);
  if (const std::vector<u32> cuts = possibleCuts(left); !cuts.empty() && happens(0.75f, random)) {
    const auto cut = left.begin() + cuts[random.below(u32(cuts.size()))];
    // Here the front part returns alone; otherwise the back part stays, alone or with the next
    // character. A character left uncut is followed by strokes of the next one.
    if (happens(0.35f, random)) return {left.begin(), cut};
    left.erase(left.begin(), cut);
    if (happens(0.4f, random)) return left;
  }
  Ink right = inAnotherHand(next, random);
  if (const std::vector<u32> cuts = possibleCuts(right); !cuts.empty() && happens(0.75f, random)) {
    right.resize(cuts[random.below(u32(cuts.size()))]);
  }
  const Bounds before = boundsOf(left), after = boundsOf(right);
  // Leaves a gap of 0 to 105 units. The line below brings the middles of both to about the same
  // height.
  const f32 moveX = before.right - after.left + 0.35f * Size * random.share();
  const f32 moveY = (before.top + before.bottom - after.top - after.bottom) / 2 + 0.06f * Size * random.normal();
  for (Stroke& stroke : right) {
    for (Place& point : stroke) point = {point.x + moveX, point.y + moveY};
    left.push_back(std::move(stroke));
  }
  return left;
}

}  // namespace tavorine::train
