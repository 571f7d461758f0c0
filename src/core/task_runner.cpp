/*
 * Keeps one record for each added task and folds their progress, weighted, into a single fraction
 * that never falls. Running a task stamps its times and reports it complete on success, through
 * the same path that tasks use for partial progress. That path calls the host only for a higher
 * percentage, and a zero answer sets `cancelled`, which silences later calls.
 */
#include "core/task_runner.h"

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

namespace {
constexpr i32 Scale = 100;
}

constinit const TaskRunner::Statics TaskRunner::statics = {
    .addTask = slot<&TaskRunner::addTask>,
    .runTask = slot<&TaskRunner::runTask>,
    .setTaskProgress = slot<&TaskRunner::setTaskProgress>,
};

TaskRunner::TaskRecord* TaskRunner::recordOf(const Object* task) {
  for (TaskRecord& record : tasks_) {
    if (record.task == task) return &record;
  }
  return nullptr;
}

bool TaskRunner::addTask(Context& ctx, Object* task) {
  const auto* operations = interfaceOf<WeightedTask>(ctx, task);
  if (!operations) return ctx.fail(ErrorArgumentMismatch, task);
  // Recorded before `begin`, so that the task can already report progress to the runner from
  // there.
  if (!tasks_.append(ctx, {.task = task, .weight = operations->weight(ctx, task)})) return false;
  return operations->begin(ctx, task, this) != 0;
}

bool TaskRunner::runTask(Context& ctx, Object* task, void* argument) {
  TaskRecord* record = recordOf(task);
  if (!record) return ctx.fail(ErrorArgumentMismatch, task);
  record->startTime = ctx.environment->currentTime(ctx);
  if (!interfaceOf<WeightedTask>(ctx, task)->run(ctx, task, this, argument)) return false;
  setTaskProgress(ctx, task, 1.0f);
  // Looked up again because `run` receives the runner and may add tasks, which can move the
  // records.
  recordOf(task)->endTime = ctx.environment->currentTime(ctx);
  return true;
}

void TaskRunner::setTaskProgress(Context&, Object* task, f32 progress) {
  TaskRecord* own = nullptr;
  f32 weights = 0, done = 0;
  for (TaskRecord& record : tasks_) {
    weights += record.weight;
    done += record.weight * record.progress;
    if (record.task == task) own = &record;
  }
  // Written as a negated comparison so that a NaN is turned away too.
  if (!own || !(own->progress < progress)) return;
  // Swaps the task's old share for its new one. With weights 1 and 3 and nothing done, finishing
  // the second gives 3 / 4, so 75 percent.
  done = done - own->weight * own->progress + own->weight * progress;
  own->progress = progress;
  if (weights == 0) {
    // Tasks without weight count alike.
    done = 0;
    for (const TaskRecord& record : tasks_) done += record.progress;
    weights = f32(tasks_.count());
  }
  // A task added late raises the sum of weights and would pull the quotient down; the old value
  // then stands.
  overall_ = std::min(1.0f, std::max(overall_, done / weights));
  if (!callback_ || cancelled) return;
  const i32 percent = std::min(Scale, roundTo<i32>(overall_ * f32(Scale)));
  if (percent <= lastPercent_) return;
  lastPercent_ = percent;
  if (!callback_(percent, Scale, user_)) cancelled = true;
}

}  // namespace tavorine
