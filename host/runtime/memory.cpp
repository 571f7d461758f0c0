/*
 * Implements the tables through which the component gets memory, time, error reports and maths
 * from the host. Every block has a header in front that records its size, so that freeing and
 * moving need no size from the caller and the live counts in `MemoryState` stay exact. Refused
 * allocations leave a mark in `ErrorState` and return null; reporting or clearing an error
 * replaces that state as a whole, except for its running count.
 */
#include "host/runtime/memory.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "host/runtime/state.h"

namespace tavorine::runtime {

namespace {

/// Lies before every block and keeps the block itself aligned.
struct alignas(16) BlockHeader {
  size_t bytes;
};
constexpr size_t Alignment = alignof(BlockHeader);

BlockHeader* headerOf(void* block) {
  // Works for pointers that `allocate` returned, and for no others.
  return static_cast<BlockHeader*>(block) - 1;
}

bool byteCount(size_t elementSize, size_t count, size_t* bytes) {
  // The limit of half the address range leaves room for the header, so the sum in `allocate`
  // cannot overflow.
  return !__builtin_mul_overflow(elementSize, count, bytes) && *bytes <= SIZE_MAX / 2;
}

bool isAllowed(MemoryState& memory) {
  memory.allocations++;
  if (memory.untilFailure == 0) return true;
  // Counts down to the failure: from 3, two allocations pass and the third is refused. The counter
  // then goes to 0, or stays at 1 with `allLaterFail`, which refuses every later one too.
  if (memory.untilFailure > 1) {
    memory.untilFailure--;
    return true;
  }
  if (!memory.allLaterFail) memory.untilFailure = 0;
  return false;
}

void* allocate(Context& ctx, size_t elementSize, size_t count) {
  MemoryState& memory = stateOf(ctx).memory;
  size_t bytes;
  void* raw;
  if (!isAllowed(memory) || !byteCount(elementSize, count, &bytes) ||
      posix_memalign(&raw, Alignment, sizeof(BlockHeader) + bytes) != 0) {
    noteOutOfMemory(ctx);
    return nullptr;
  }
  auto* header = new (raw) BlockHeader{bytes};
  memory.liveBlocks++;
  memory.liveBytes += bytes;
  // The fill makes reads of memory that nobody has set show up. For zero bytes the block is still
  // a real, non-null one, since the header is allocated anyway.
  std::memset(header + 1, memory.newBlockFill, bytes);
  return header + 1;
}

void freeMemory(Context& ctx, void* block) {
  if (!block) return;
  MemoryState& memory = stateOf(ctx).memory;
  memory.liveBlocks--;
  memory.liveBytes -= headerOf(block)->bytes;
  std::free(headerOf(block));
}

/// Always moves the block, so that a pointer into the old one shows up at once under the address checks.
void* reallocate(Context& ctx, void* block, size_t elementSize, size_t count) {
  void* moved = allocate(ctx, elementSize, count);
  // When no new block can be had, the old one is untouched and still belongs to the caller. A null
  // block makes this a plain allocation.
  if (!block || !moved) return moved;
  std::memcpy(moved, block, std::min(headerOf(block)->bytes, headerOf(moved)->bytes));
  freeMemory(ctx, block);
  return moved;
}

i32 checkBuffer(const void* pointer, size_t bytes) {
  // Checks the range by arithmetic and doesn't touch the memory: four bytes from `UINTPTR_MAX - 3`
  // just fit, five would wrap round.
  return bytes == 0 || (pointer && reinterpret_cast<uintptr_t>(pointer) <= UINTPTR_MAX - (bytes - 1));
}

i32 compareAndSwap64(Context&, u64* address, u32 oldLow, u32 oldHigh, u32 newLow, u32 newHigh) {
  // Low 2 and high 1 make 0x100000002. The address must be aligned as `std::atomic_ref<u64>`
  // requires. The value found on a mismatch is not passed back.
  u64 expected = oldLow | u64(oldHigh) << 32;
  return std::atomic_ref<u64>(*address).compare_exchange_strong(expected, newLow | u64(newHigh) << 32);
}

u64 currentTime(Context&) {
  using namespace std::chrono;
  // A steady clock has no fixed starting point, so the values are good for differences, not for
  // dates.
  return u64(duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count());
}

}  // namespace

const HostEnvironment environment = {
    .allocate = &allocate,
    .reallocate = &reallocate,
    .freeMemory = &freeMemory,
    .copyElements = [](Context&, void* to, const void* from, size_t elementSize,
                       size_t count) { return count ? std::memcpy(to, from, elementSize * count) : to; },
    .moveElements = [](Context&, void* to, const void* from, size_t elementSize,
                       size_t count) { return count ? std::memmove(to, from, elementSize * count) : to; },
    .fillElements = [](Context&, void* to, u8 value, size_t elementSize,
                       size_t count) { return count ? std::memset(to, value, elementSize * count) : to; },
    .swapElements =
        [](Context&, void* a, void* b, size_t elementSize, size_t count) {
          std::swap_ranges(static_cast<u8*>(a), static_cast<u8*>(a) + elementSize * count, static_cast<u8*>(b));
        },
    .checkReadableBuffer = [](Context&, const void* pointer, size_t bytes) { return checkBuffer(pointer, bytes); },
    .checkWritableBuffer = [](Context&, void* pointer, size_t bytes) { return checkBuffer(pointer, bytes); },
    .compareAndSwap64 = &compareAndSwap64,
    .currentTime = &currentTime,
    .clearError =
        [](Context& ctx) {
          ErrorState& errors = stateOf(ctx).errors;
          // The count survives clearing, so it tells whether errors were reported in between.
          errors = {.count = errors.count};
        },
    .reportError =
        [](Context& ctx, u32 code, uintptr_t argument) {
          ErrorState& errors = stateOf(ctx).errors;
          // This also wipes `reason` and `outOfMemory`, which is why `failBecause` stores its
          // reason after reporting.
          errors = {code, argument, errors.count + 1};
        },
    .lastError = [](Context& ctx) { return stateOf(ctx).errors.code; },
};

void noteOutOfMemory(Context& ctx) {
  stateOf(ctx).errors.outOfMemory = true;
}

bool failBecause(Context& ctx, u32 code, std::string_view reason, uintptr_t argument) {
  ctx.environment->reportError(ctx, code, argument);
  // If there is no memory for the text, the error itself stays reported.
  orOutOfMemory([&] { return stateOf(ctx).errors.reason = reason, true; });
  return false;
}

const HostMath maths = {
    .hostExp = [](f64 x) { return std::exp(x); },
    .hostLog = [](f64 x) { return std::log(x); },
    .hostSqrt = [](f64 x) { return std::sqrt(x); },
    .hostPow = [](f64 x, f64 y) { return std::pow(x, y); },
    .fmod = [](f64 x, f64 y) { return std::fmod(x, y); },
    .hostAtan2 = [](f64 y, f64 x) { return y == 0 && x == 0 ? 0.0 : std::atan2(y, x); },
};

}  // namespace tavorine::runtime
