// Long operations report progress and can be cancelled. A runner holds weighted tasks, turns their progress into one
// whole percentage, and calls the host only when that grows.
#pragma once

#include "core/array.h"
#include "core/object/class_kit.h"

namespace tavorine {

class TaskRunner;

/// Interface 592, answered by everything that a runner drives.
struct WeightedTask {
  static constexpr u32 interfaceId = TypeId::WeightedTask;
  f32 (*weight)(Context&, Object*);
  i32 (*begin)(Context&, Object*, TaskRunner*);  ///< once, when added; a composite task adds its own tasks here
  i32 (*run)(Context&, Object*, TaskRunner*, void* argument);
};

class TaskRunner final : public Object {
 public:
  static constexpr u32 typeId = TypeId::TaskRunner;
  using Arguments = void(Progress, void*);

  bool init(Context&, Progress callback, void* user) {
    callback_ = callback;
    user_ = user;
    return true;
  }

  bool addTask(Context& ctx, Object* task);
  /// Calls the task's `run`; when it succeeds its progress is complete.
  bool runTask(Context& ctx, Object* task, void* argument);
  /// From 0 to 1. A task's progress never falls back.
  void setTaskProgress(Context& ctx, Object* task, f32 progress);

  f32 progress() const { return overall_; }

  /// Set by the host's callback. The runner stops nothing itself: tasks and callers look at this after each step.
  bool cancelled = false;

  struct Statics {
    i32 (*addTask)(Context&, TaskRunner*, Object* task);
    i32 (*runTask)(Context&, TaskRunner*, Object* task, void* argument);
    void (*setTaskProgress)(Context&, TaskRunner*, Object* task, f32 progress);
  };
  static const Statics statics;

 private:
  struct TaskRecord {
    Object* task;
    f32 weight;
    f32 progress;
    u64 startTime, endTime;
  };
  TaskRecord* recordOf(const Object* task);

  Progress callback_ = nullptr;
  void* user_ = nullptr;
  i32 lastPercent_ = -1;
  f32 overall_ = 0;
  Array<TaskRecord, GrowExactly> tasks_;
};

}  // namespace tavorine
