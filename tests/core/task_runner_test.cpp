/*
 * Tests a runner that combines the progress of several weighted tasks into one percentage and
 * passes it to a callback. StepTask stands in for real work and is reached through its
 * WeightedTask table. Adding a task calls begin, which may add further tasks; runTask calls run,
 * which reports progress back to the runner. The fixture records what the callback receives and
 * can ask for cancellation through its return value.
 */
#include "core/task_runner.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

/// Reports `steps` while it runs. A task with a part adds it to the runner when it is added itself.
class StepTask final : public Object {
 public:
  static constexpr u32 typeId = 0x8000;
  using Arguments = void(f32);
  bool init(Context&, f32 ownWeight) { return weight = ownWeight, true; }

  f32 weightOf(Context&) { return weight; }
  // Runs inside addTask for this task, so the part joins the runner before that call returns.
  bool begin(Context& ctx, TaskRunner* runner) { return !part || runner->addTask(ctx, part); }
  // The last argument comes from runTask unchanged; here any pointer but null means success.
  bool run(Context& ctx, TaskRunner* runner, void* succeeds) {
    for (f32 step : steps) runner->setTaskProgress(ctx, this, step);
    return succeeds != nullptr;
  }
  static const InterfaceEntry interfaces[];

  f32 weight;
  StepTask* part = nullptr;
  std::span<const f32> steps;
};
// Defined after the class because the slots need its complete type.
constexpr WeightedTask stepTask = {
    .weight = slot<&StepTask::weightOf>, .begin = slot<&StepTask::begin>, .run = slot<&StepTask::run>};
const InterfaceEntry StepTask::interfaces[] = {{WeightedTask::interfaceId, &stepTask}, {}};

struct TaskRunnerTest : testing::Test {
  // Must stay in front of ctx, which is bound to a member of it.
  TestEngine engine{describe<TaskRunner>(KindConcrete, 3), describe<StepTask>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
  std::vector<i32> reported;
  // Above any percentage, so nothing is cancelled unless a test lowers it.
  i32 cancelAt = 1000;

  static i32 report(i32 percent, i32 scale, void* user) {
    auto* test = static_cast<TaskRunnerTest*>(user);
    EXPECT_EQ(scale, 100);
    test->reported.push_back(percent);
    return percent < test->cancelAt;
  }
  Owned<TaskRunner> makeRunner() { return create<TaskRunner>(ctx, &report, this); }
};

TEST_F(TaskRunnerTest, ReportsTheWeightedMeanOnlyWhenItGrows) {
  struct Case {
    f32 weights[2];
    std::vector<std::pair<int, f32>> progress;  ///< of which task
    std::vector<i32> reported;
  };
  const Case cases[] = {
      {{100, 200}, {{0, 1.0f}, {1, 0.5f}, {1, 0.5f}, {1, 0.1f}, {1, 1.0f}}, {33, 67, 100}},
      {{1, 0}, {{0, 0.004f}, {0, 0.006f}, {0, 0.008f}, {1, 1.0f}}, {0, 1}},
      {{0, 0}, {{0, 1.0f}, {1, 0.5f}, {1, 7.0f}}, {50, 75, 100}},  // without weights all tasks count alike
  };
  for (const Case& test : cases) {
    reported.clear();
    Owned<TaskRunner> runner = makeRunner();
    Owned<StepTask> tasks[] = {create<StepTask>(ctx, test.weights[0]), create<StepTask>(ctx, test.weights[1])};
    for (auto& task : tasks) ASSERT_TRUE(runner->addTask(ctx, task.get()));
    for (const auto& [task, progress] : test.progress) runner->setTaskProgress(ctx, tasks[task].get(), progress);
    EXPECT_EQ(reported, test.reported);
  }
}

TEST_F(TaskRunnerTest, RunsAndCancels) {
  Owned<TaskRunner> runner = makeRunner();
  Owned<StepTask> whole = create<StepTask>(ctx, 1.0f), part = create<StepTask>(ctx, 1.0f);
  const f32 steps[] = {0.2f, 0.6f};
  whole->part = part.get();
  whole->steps = part->steps = steps;
  // Adds part as well, through begin. Both weigh 1, so each makes up half of the total.
  ASSERT_TRUE(runner->addTask(ctx, whole.get()));
  EXPECT_FALSE(runner->runTask(ctx, part.get(), nullptr));
  EXPECT_EQ(reported, (std::vector<i32>{10, 30})) << "a task that failed is not complete";
  // Its steps repeat 10 and 30 and go unreported; success then completes the part and gives 50.
  EXPECT_TRUE(runner->runTask(ctx, part.get(), this));
  cancelAt = 60;
  // The first step gives (1 + 0.2) / 2 = 60%, where report asks to cancel. The task still runs to
  // its end and its progress still counts, but the callback is left alone.
  EXPECT_TRUE(runner->runTask(ctx, whole.get(), this));
  EXPECT_TRUE(runner->cancelled);
  EXPECT_EQ(reported, (std::vector<i32>{10, 30, 50, 60})) << "no report after the user cancelled";
  EXPECT_EQ(runner->progress(), 1.0f);

  EXPECT_FALSE(runner->addTask(ctx, runner.get())) << "not a task";
  EXPECT_EQ(engine.lastError(), ErrorArgumentMismatch);
  EXPECT_FALSE(engine.create(TaskRunner::typeId)) << "it needs its arguments";
}

TEST_F(TaskRunnerTest, SurvivesFailingAllocations) {
  forEachFailingAllocation(engine, [&] {
    Owned<TaskRunner> runner = makeRunner();
    Owned<StepTask> task = create<StepTask>(ctx, 1.0f);
    // runner and task are null if creating them failed, so both are tested before use.
    return runner && task && runner->addTask(ctx, task.get()) && runner->runTask(ctx, task.get(), this);
  });
}

}  // namespace
}  // namespace tavorine
