/*
 * Finds leaks by comparing how many objects and blocks are alive at two moments. The constructors
 * count after registering types, so what registration holds is no leak, and the destructor expects
 * the same numbers again. forEachFailingAllocation makes the same comparison after each of its
 * runs.
 */
#include "support/test_engine.h"

#include <gtest/gtest.h>

#include <ostream>

/// A request that no machine can fulfil gives null, as it does without the address checks.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "allocator_may_return_null=1";
}

namespace tavorine {

TestEngine::TestEngine(std::initializer_list<ExtendedTypeDescriptor> types) : ctx(context()) {
  EXPECT_TRUE(registerTypes({types.begin(), types.size()})) << "refused type " << lastErrorArgument();
  atStart_ = alive();
}

// The other constructor has already counted once, without the component. The count at the end
// replaces that one.
TestEngine::TestEngine(const ComponentRecord& component, std::initializer_list<ExtendedTypeDescriptor> more)
    : TestEngine() {
  EXPECT_TRUE(loadComponent(component)) << "refused type " << lastErrorArgument();
  EXPECT_TRUE(registerTypes({more.begin(), more.size()})) << "refused type " << lastErrorArgument();
  atStart_ = alive();
}

// This runs before the base class is destroyed, so the engine can still be asked. Objects declared
// after the engine in a test are gone by then.
TestEngine::~TestEngine() {
  EXPECT_EQ(alive(), atStart_) << "something was not let go";
}

std::ostream& operator<<(std::ostream& out, const TestEngine::Alive& alive) {
  return out << alive.objects << " objects and " << alive.blocks << " blocks";
}

void forEachFailingAllocation(TestEngine& engine, const std::function<bool()>& scenario) {
  const TestEngine::Alive before = engine.alive();
  bool failed = true;
  // An earlier failure of the same test ends the loop too, even before its first run.
  for (u64 n = 1; failed && !testing::Test::HasFailure(); n++) {
    const u64 allocations = engine.allocationCount();
    engine.failAllocation(n);
    const bool succeeded = scenario();
    engine.failAllocation(0);
    // The allocation numbered n was reached if at least n were asked for, the refused one
    // included. A scenario with 3 allocations must fail in runs 1 to 3; run 4 counts only 3 and
    // must succeed.
    failed = engine.allocationCount() - allocations >= n;
    if (failed) {
      EXPECT_FALSE(succeeded) << "passed for success although allocation " << n << " failed";
    } else {
      EXPECT_TRUE(succeeded) << "failed with all the memory it wanted";
    }
    EXPECT_EQ(engine.alive(), before) << "left after allocation " << n << " of the run failed";
  }
}

}  // namespace tavorine
