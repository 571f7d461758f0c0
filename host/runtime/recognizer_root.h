// Type 31: what every ink recognizer begins with. It holds all input that the user gave, and hands each target (the
// recognizer's current worker, or a recorder) what is new to it.
#pragma once

#include "host/runtime/input_recorder.h"

namespace tavorine::runtime {

class RecognizerRoot final : public HostRecognizerRoot {
 public:
  bool init(Context&);
  void destroy(Context&);

  // ---- called by the recognizer while it runs ----

  bool setTarget(Context&, tavorine::Object* target);
  bool setFlag(Context&, u32 flag);
  bool startTarget(Context&);
  bool deliver(Context&);
  bool inputState(Context&, u32* newInput, u32* hasRun);
  /// Something changed that matters for all input: the next run starts from its beginning.
  bool change(Context& ctx, i32 = 1) { return reset(ctx, 1); }

  // ---- called for the user ----

  bool clearInput(Context&, i32 keepBuffers);
  void setModeFlags(Context&, u32 flags);
  InputRecorder& input();

  static const Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  struct State;
  struct Target;
  State& own() const;

  bool reset(Context&, i32 keepBuffers);
  /// The current target; reports when there is none.
  Target* currentTarget(Context&);
};

}  // namespace tavorine::runtime
