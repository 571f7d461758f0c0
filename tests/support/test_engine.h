// The real host layer for tests, with the types that a test needs.
#pragma once

#include <functional>
#include <initializer_list>
#include <iosfwd>

#include "core/object/class_kit.h"
#include "host/engine.h"

namespace tavorine {

/// An engine that knows the given types besides the host's own: `TestEngine engine{describe<TaskRunner>(KindConcrete,
/// 3)};`, or the whole component: `TestEngine engine{TavorineHWR};` with "component.h". At its end it checks that no
/// block and no object is left.
class TestEngine : public host::Engine {
 public:
  TestEngine(std::initializer_list<ExtendedTypeDescriptor> types = {});
  explicit TestEngine(const ComponentRecord& component, std::initializer_list<ExtendedTypeDescriptor> more = {});
  ~TestEngine();

  Context& ctx;

 private:
  struct Alive {
    size_t objects, blocks;
    bool operator==(const Alive&) const = default;
  };
  friend std::ostream& operator<<(std::ostream&, const Alive&);
  friend void forEachFailingAllocation(TestEngine&, const std::function<bool()>&);
  Alive alive() const { return {liveObjects(), liveBlocks()}; }

  Alive atStart_;
};

/// Runs the scenario with its first allocation failing, then with its second, and so on until it gets through without a
/// failure. It returns whether it succeeded: that must be so exactly in the last run, and no run may leave anything.
void forEachFailingAllocation(TestEngine& engine, const std::function<bool()>& scenario);

}  // namespace tavorine
