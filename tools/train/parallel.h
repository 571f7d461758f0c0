// Shares independent jobs among the cores.
#pragma once

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "tavorine/types.h"

namespace tavorine::train {

inline u32 workerCount() {
  return std::max(std::thread::hardware_concurrency(), 1u);
}

/// Calls `job(index, worker)` for each index, begun in their order. No two jobs of one worker run at the same time.
template <class Job>
void forEachInParallel(size_t count, Job job) {
  std::atomic<size_t> next = 0;
  std::vector<std::jthread> threads;
  for (u32 worker = 0; worker < workerCount(); worker++) {
    threads.emplace_back([&, worker] {
      for (size_t index; (index = next++) < count;) job(index, worker);
    });
  }
}

}  // namespace tavorine::train
