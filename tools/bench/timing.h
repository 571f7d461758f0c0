// For the benchmarks that time the parts of a piece of work by themselves.
#pragma once

#include <algorithm>
#include <chrono>
#include <stdexcept>

namespace tavorine {

inline void require(bool condition) {
  if (!condition) throw std::runtime_error("the recognizer does not work");
}

/// The least of many times.
template <class Work>
double secondsFor(const Work& work) {
  using Clock = std::chrono::steady_clock;
  double least = 1e9;
  for (int round = 0; round < 30; round++) {
    const auto start = Clock::now();
    work();
    least = std::min(least, std::chrono::duration<double>(Clock::now() - start).count());
  }
  return least;
}

}  // namespace tavorine
