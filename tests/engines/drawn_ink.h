// Ink drawn in code: shapes whose features can be told by hand, and random scribbles.
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "core/ink/ink_sequences.h"

namespace tavorine {

using Strokes = std::vector<std::vector<Point<i16>>>;

inline PointSequenceList inkOf(Context& ctx, const Strokes& strokes) {
  PointSequenceList ink;
  for (const auto& stroke : strokes) {
    EXPECT_TRUE(openPointSequence(ctx, ink));
    for (const auto [x, y] : stroke) EXPECT_TRUE(appendSequencePoint(ctx, ink, x, y));
  }
  return ink;
}

using WideStrokes = std::vector<std::vector<Point<f32>>>;

inline WideSequenceList wideInkOf(Context& ctx, const WideStrokes& strokes) {
  WideSequenceList ink;
  for (const auto& stroke : strokes) EXPECT_TRUE(insertWideSequence(ctx, ink, ink.count(), stroke));
  return ink;
}

/// Ink that no pen writes.
inline std::vector<WideStrokes> unsoundInks() {
  const f32 nan = std::numeric_limits<f32>::quiet_NaN(), infinite = std::numeric_limits<f32>::infinity();
  std::vector<WideStrokes> inks = {{}, {{}, {}}, {{}, {{3, 3}}, {}, {{3, 3}, {3, 3}}}};
  for (const f32 odd : {nan, infinite, -infinite, 3e38f, -3e38f, 1e15f, -1e9f, 1e-22f, 1e-44f}) {
    inks.push_back({{{0, 0}, {odd, 0}}});
    inks.push_back({{{odd, odd}, {5, 5}, {9, 1}}, {{2, odd}}, {{1, 1}, {-odd, 7}, {odd, -odd}, {4, 4}}});
  }
  return inks;
}

/// Every point as (x * scale + dx, y * scale + dy).
inline Strokes moved(Strokes strokes, i32 scale, i32 dx, i32 dy) {
  for (auto& stroke : strokes) {
    for (auto& [x, y] : stroke) {
      x = i16(x * scale + dx);
      y = i16(y * scale + dy);
    }
  }
  return strokes;
}

/// Clockwise from the right, y growing downwards; corners at every 15 degrees.
inline const Strokes circle = {{{200, 100}, {196, 125}, {186, 150}, {170, 170}, {150, 186}, {125, 196}, {100, 200},
                                {75, 196},  {50, 186},  {30, 170},  {14, 150},  {4, 125},   {0, 100},   {4, 75},
                                {14, 50},   {30, 30},   {50, 14},   {75, 4},    {100, 0},   {125, 4},   {150, 14},
                                {170, 30},  {186, 50},  {196, 75},  {200, 100}}};

/// Strokes that wander, jump or stand still within -extent to extent. Some have no point at all.
inline Strokes scribble(std::mt19937& random, i32 extent) {
  const auto below = [&](i32 n) { return i32(random() % u32(n)); };
  Strokes strokes(size_t(1 + below(below(8) == 0 ? 40 : 4)));
  for (auto& stroke : strokes) {
    const i32 reach = below(2) ? extent : extent / 16 + 1, length = below(6) == 0 ? below(2000) : below(40);
    i32 x = below(2 * extent + 1) - extent, y = below(2 * extent + 1) - extent;
    for (i32 i = 0; i < length; i++) {
      stroke.push_back({i16(x), i16(y)});
      x = std::clamp(x + below(2 * reach + 1) - reach, -extent, extent);
      y = std::clamp(y + below(2 * reach + 1) - reach, -extent, extent);
    }
  }
  return strokes;
}

/// For results that must be the same on every processor.
inline u64 mixed(u64 checksum, std::span<const i16> values) {
  for (const i16 value : values) checksum = (checksum ^ u16(value)) * 0x100000001B3;
  return checksum;
}

}  // namespace tavorine
