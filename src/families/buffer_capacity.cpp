/*
 * Keeps a capacity and a used count in each class's extension record and offers them as two
 * properties, of which only the capacity can be set. Other code reaches the same pair through the
 * access table, so a write to the capacity must not undo a change to the count.
 */
#include "families/buffer_capacity.h"

#include <cstring>

#include "core/maths/numbers.h"

namespace tavorine {

namespace {

using Capacity = ClassExtension::Capacity;
constexpr u32 DefaultCapacity = 128;

struct Record {
  u32 hostWords[2];
  Capacity capacity;
};

i32 getCapacity(Context&, void* target, void* out) {
  std::memcpy(out, &static_cast<Record*>(target)->capacity.capacity, sizeof(u32));
  return 1;
}

i32 getUsed(Context&, void* target, void* out) {
  std::memcpy(out, &static_cast<Record*>(target)->capacity.used, sizeof(u32));
  return 1;
}

i32 setCapacity(Context& ctx, void* target, const void* in) {
  u32 wanted = DefaultCapacity;
  if (in) std::memcpy(&wanted, in, sizeof wanted);
  // Rounds up to a multiple of 16, so 100 becomes 112. Values above 4294967280 are held at that
  // number, since rounding them up would wrap to 0.
  wanted = wanted > UINT32_MAX - 15 ? UINT32_MAX & ~15u : roundUpTo(wanted, 16);
  Capacity& pair = static_cast<Record*>(target)->capacity;
  for (;;) {
    const Capacity old = pair;
    // Swaps both halves as one 64-bit word. If either has changed since it was read, the swap
    // fails and the loop starts again from the new pair.
    if (old.capacity == wanted || ctx.environment->compareAndSwap64(ctx, reinterpret_cast<u64*>(&pair), old.capacity,
                                                                    old.used, wanted, old.used)) {
      return 1;
    }
  }
}

constexpr PropertyRecord properties[] = {{BufferCapacityProperty, 4, &getCapacity, &setCapacity, 0},
                                         {BufferUsedProperty, 4, &getUsed, nullptr, 0}};

constexpr ClassExtension::Access access = {
    .unused = {},
    .capacityOf = [](void* record) { return &static_cast<Record*>(record)->capacity; },
};

}  // namespace

constinit const ClassExtension bufferCapacityExtension = {
    .recordSize = sizeof(Record),
    .init = [](Context&, void* record) -> i32 {
      static_cast<Record*>(record)->capacity = {.capacity = DefaultCapacity, .used = 0};
      return 1;
    },
    .fini = nullptr,
    .property = [](u32 index) -> const PropertyRecord* { return index < 2 ? &properties[index] : nullptr; },
    .access = &access,
};

}  // namespace tavorine
