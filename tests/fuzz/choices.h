// Turns the fuzzer's bytes into decisions. When they are used up every answer is 0, so that is the usual case
// everywhere.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string>

#include "tavorine/types.h"

namespace tavorine::fuzz {

class Choices {
 public:
  explicit Choices(std::span<const u8> bytes) : rest_(bytes) {}

  bool areLeft() const { return !rest_.empty(); }

  /// At most so many.
  std::span<const u8> bytes(size_t count) {
    const auto taken = rest_.first(std::min(count, rest_.size()));
    rest_ = rest_.subspan(taken.size());
    return taken;
  }
  template <class T>
  T any() {
    T value = {};
    std::ranges::copy(bytes(sizeof value), reinterpret_cast<u8*>(&value));
    return value;
  }
  u32 below(size_t end) { return u32(any<u8>() % end); }
  bool yes() { return below(2) != 0; }
  template <class T, size_t Count>
  T oneOf(const T (&values)[Count]) {
    return values[below(Count)];
  }

  /// Mostly of the size of writing, but all numbers occur.
  f32 coordinate() {
    const u8 byte = any<u8>();
    if (byte < 240) return f32(byte) * 5;
    if (byte < 244) return any<i16>();
    return byte < 248 ? any<f32>() : oneOf<f32>({-1, 1e-3f, 1e-30f, 1e-44f, 32768, 3e9f, -3e9f, 1e20f, 3e38f, -3e38f});
  }
  std::string text() {
    const auto taken = bytes(below(24));
    return {taken.begin(), taken.end()};
  }

 private:
  std::span<const u8> rest_;
};

}  // namespace tavorine::fuzz
