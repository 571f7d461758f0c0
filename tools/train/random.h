// Random numbers that are the same on every machine and quick to start, so that each sample can have its own.
#pragma once

#include <cmath>

#include "tavorine/types.h"

namespace tavorine::train {

class Random {
 public:
  explicit Random(u64 seed) : state_(seed * 0x9E3779B97F4A7C15u + 0x632BE59BD9B4E019u) {}

  u32 next() {
    u64 mixed = state_ += 0x9E3779B97F4A7C15u;
    mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9u;
    mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EBu;
    return u32((mixed ^ mixed >> 31) >> 32);
  }
  u32 below(u32 end) { return u32(u64(next()) * end >> 32); }
  /// From 0 to 1.
  f32 share() { return f32(next() >> 8) / f32(1 << 24); }
  /// From -range to range.
  f32 within(f32 range) { return (2 * share() - 1) * range; }
  /// Nearly normal, with deviation 1.
  f32 normal() { return (share() + share() + share() + share() - 2) * std::sqrt(3.0f); }

 private:
  u64 state_;
};

}  // namespace tavorine::train
