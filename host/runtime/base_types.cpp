#include "host/runtime/base_types.h"

namespace tavorine::runtime {

namespace {

/// The counters are left alone: an object may be initialised again while it is held.
constexpr InitialiserTable sharedInitialisers = {.byDefault = [](Context&, Object*) -> i32 { return 1; }};
constexpr ObjectMethods sharedMethods = {
    .destroy = [](Context&, Object*) {},
    .getClass = [](Context& ctx, const Object*) { return ctx.classOf(SharedObject::typeId); },
};

}  // namespace

const ClassRecord sharedObjectClass = {
    .instanceSize = [] { return u32(sizeof(SharedObject)); },
    .methods = &sharedMethods,
    .initialisers = &sharedInitialisers,
};

}  // namespace tavorine::runtime
