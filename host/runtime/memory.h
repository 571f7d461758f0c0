// The memory, time, error and maths tables that the host hands to the component. All memory goes through here, so that
// tests can count what is alive and let any allocation fail.
#pragma once

#include <exception>
#include <new>
#include <string>
#include <utility>

#include "tavorine/context.h"

namespace tavorine::runtime {

struct MemoryState {
  u8 newBlockFill = 0xA5;
  u64 allocations = 0;
  u64 untilFailure = 0;  ///< 1: the next allocation fails; 0: none does
  bool allLaterFail = false;
  size_t liveBlocks = 0, liveBytes = 0;
};

struct ErrorState {
  u32 code = 0;
  uintptr_t argument = 0;
  u32 count = 0;
  std::string reason = {};   ///< in words, where the host knows more than the code says
  bool outOfMemory = false;  ///< an allocation has failed, which nobody reports
};

/// Reports as `ctx.fail` does, and keeps the reason for the engine's user. Always false.
bool failBecause(Context&, u32 code, std::string_view reason, uintptr_t argument = 0);

/// Keeps in mind that an allocation has failed, until an error is reported or cleared.
void noteOutOfMemory(Context&);

extern const HostEnvironment environment;
extern const HostMath maths;

/// Lets a standard container take its memory from the engine: it is counted then, and can be made to fail. Use it for
/// what the component may run out of; `std::vector<Label, EngineAllocator<Label>> labels{EngineAllocator<Label>(ctx)}`.
template <class T>
struct EngineAllocator {
  using value_type = T;
  explicit EngineAllocator(Context& context) : ctx(&context) {}
  template <class U>
  EngineAllocator(const EngineAllocator<U>& other) : ctx(other.ctx) {}

  T* allocate(size_t count) {
    void* block = ctx->environment->allocate(*ctx, sizeof(T), count);
    if (!block) throw std::bad_alloc();
    return static_cast<T*>(block);
  }
  void deallocate(T* block, size_t) { ctx->environment->freeMemory(*ctx, block); }
  template <class U>
  bool operator==(const EngineAllocator<U>& other) const {
    return ctx == other.ctx;
  }

  Context* ctx;
};

/// Standard containers throw when memory runs out; a table function answers with its failure value instead.
template <class Work, class Result = decltype(std::declval<Work>()())>
Result orOutOfMemory(Work&& work, Result failure = {}) {
  try {
    return work();
  } catch (const std::exception&) {
    return failure;
  }
}

/// The same for what an engine's user calls, who is told the reason.
template <class Work, class Result = decltype(std::declval<Work>()())>
Result orOutOfMemory(Context& ctx, Work&& work) {
  try {
    return work();
  } catch (const std::exception&) {
    noteOutOfMemory(ctx);
    return {};
  }
}

/// The private part of a host object, in the engine's memory. Null: no memory.
template <class T, class... Arguments>
T* makeIn(Context& ctx, Arguments&&... arguments) {
  void* block = ctx.environment->allocate(ctx, sizeof(T), 1);
  if (!block) return nullptr;
  T* made = orOutOfMemory([&] { return new (block) T(std::forward<Arguments>(arguments)...); });
  if (!made) ctx.environment->freeMemory(ctx, block);
  return made;
}
template <class T>
void endIn(Context& ctx, T* part) {
  if (!part) return;
  part->~T();
  ctx.environment->freeMemory(ctx, part);
}

}  // namespace tavorine::runtime
