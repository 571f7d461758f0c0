/*
 * Keeps a recognizer's input and remembers for each target how much of it was delivered, so that a
 * run hands over just what is new. The recognizer picks a target with `setTarget`, readies it with
 * `startTarget` and feeds it with `deliver`; `inputState` tells whether there is anything to do.
 * Changes don't empty the targets at once: they are marked fresh and emptied when next used.
 */
#include "host/runtime/recognizer_root.h"

#include <unordered_map>

#include "host/runtime/memory.h"
#include "host/runtime/state.h"

namespace tavorine::runtime {

// The class may add no fields of its own, as it has to fit the layout of the host type. What it
// needs besides lives in `State`.
static_assert(sizeof(RecognizerRoot) == sizeof(HostRecognizerRoot));

struct RecognizerRoot::Target {
  size_t delivered = 0;  ///< so much of the input
  bool fresh = true;     ///< its own input must be emptied before it gets anything

  bool prepare(InputPort& port) {
    if (!fresh) return true;
    // If emptying fails the target stays fresh, and the next call tries again.
    if (!port.reset()) return false;
    fresh = false;
    delivered = 0;
    return true;
  }
};

struct RecognizerRoot::State final : RecognizerState {
  State(EngineState& engine, RecognizerRoot& owner) : RecognizerState(engine), root(owner) {}

  void objectEnds(Object* object) override {
    // Without this, a new object at the same address would inherit the old progress and miss the
    // beginning of the input.
    targets.erase(object);
    if (root.target == object) root.target = nullptr;
  }

  RecognizerRoot& root;
  Part<HostInputRecorder> input;
  std::unordered_map<Object*, Target> targets;
  u32 modeFlags = 0, flag = 0;
  bool hasRun = false;
  size_t usedByLastRun = 0;  ///< so much of the input
};

RecognizerRoot::State& RecognizerRoot::own() const {
  // `state` is an untyped pointer made from a `RecognizerState*`, so it must be cast back through
  // that same type.
  return *static_cast<State*>(static_cast<RecognizerState*>(state));
}

bool RecognizerRoot::init(Context& ctx) {
  target = nullptr;
  settingA = settingB = 0;
  auto own = orOutOfMemory([&] { return std::make_unique<State>(stateOf(ctx), *this); });
  // On failure the unique pointer deletes the state, which also takes it off the engine's list of
  // recognizers.
  if (!own || !own->input.init(ctx)) return false;
  state = static_cast<RecognizerState*>(own.release());
  return true;
}

void RecognizerRoot::destroy(Context&) {
  delete &own();
}

InputRecorder& RecognizerRoot::input() {
  return *static_cast<InputRecorder*>(own().input.get());
}

// ---- while the recognizer runs ----

bool RecognizerRoot::setTarget(Context&, Object* newTarget) {
  // A target that is already known keeps its progress. Null is accepted but not recorded, so
  // `currentTarget` will report it.
  const auto know = [&] { return own().targets.try_emplace(newTarget), true; };
  if (newTarget && !orOutOfMemory(know)) return false;
  target = newTarget;
  return true;
}

bool RecognizerRoot::setFlag(Context&, u32 flag) {
  own().flag = flag;
  return true;
}

RecognizerRoot::Target* RecognizerRoot::currentTarget(Context& ctx) {
  const auto known = own().targets.find(target);
  return known == own().targets.end() ? static_cast<Target*>(ctx.fail(ErrorNoTarget)) : &known->second;
}

bool RecognizerRoot::startTarget(Context& ctx) {
  Target* current = currentTarget(ctx);
  if (!current) return false;
  InputPort port(ctx, target);
  if (!current->prepare(port)) return false;
  const auto* mode = interfaceOf<RecognitionModeInterface>(ctx, target);
  // A target without the mode interface, or without that function in it, counts as started.
  return !mode || !mode->setRecognitionMode || mode->setRecognitionMode(ctx, target, own().modeFlags) != 0;
}

bool RecognizerRoot::deliver(Context& ctx) {
  Target* current = currentTarget(ctx);
  if (!current) return false;
  const std::span<const InputEntry> all = input().entries();
  InputPort port(ctx, target);
  // With five entries and three delivered, the target gets the last two. `prepare` must run before
  // the subspan is taken, because it may set `delivered` back to 0.
  if (!current->prepare(port) || !port.deliver(all.subspan(current->delivered))) {
    // An unknown part may have arrived, so the next attempt empties the target and delivers
    // everything again.
    current->fresh = true;
    return false;
  }
  current->delivered = own().usedByLastRun = all.size();
  own().hasRun = true;
  return true;
}

bool RecognizerRoot::inputState(Context& ctx, u32* newInput, u32* hasRun) {
  // A pending change is carried out first; it sets `usedByLastRun` to 0, so any input at all then
  // counts as new.
  if (own().changePending && !change(ctx)) return false;
  *newInput = input().entries().size() > own().usedByLastRun;
  *hasRun = own().hasRun;
  return true;
}

// ---- changes ----

bool RecognizerRoot::reset(Context& ctx, i32 keepBuffers) {
  const auto& recognizer = methodsOf<HostRecognizerRoot>(*this);
  // On failure nothing below is reset, and a pending change stays pending.
  if (recognizer.resetInput && !recognizer.resetInput(ctx, this, keepBuffers)) return false;
  State& own = this->own();
  for (auto& [object, known] : own.targets) known.fresh = true;
  own.hasRun = own.changePending = false;
  own.usedByLastRun = 0;
  return true;
}

bool RecognizerRoot::clearInput(Context& ctx, i32 keepBuffers) {
  // The targets are marked fresh before the input is reset; otherwise `delivered` could lie beyond
  // its end.
  return reset(ctx, keepBuffers) && InputRecorder::inkInput<f32>.resetInput(ctx, &input(), keepBuffers) != 0;
}

void RecognizerRoot::setModeFlags(Context&, u32 flags) {
  // Setting the same flags again costs no new run over all input.
  if (flags != own().modeFlags) own().changePending = true;
  own().modeFlags = flags;
}

constinit const HostRecognizerRoot::Statics RecognizerRoot::statics = {
    .setTarget = slot<&RecognizerRoot::setTarget>,
    .unused1 = nullptr,
    .noteInstance = [](Context&, Object*, i32) -> i32 { return 1; },
    .setFlag = slot<&RecognizerRoot::setFlag>,
    .startTarget = slot<&RecognizerRoot::startTarget>,
    .deliver = slot<&RecognizerRoot::deliver>,
    .inputState = slot<&RecognizerRoot::inputState>,
};

namespace {
constexpr ChangeNotification changeNotification = {.changed = slot<&RecognizerRoot::change>};
}
constinit const InterfaceEntry RecognizerRoot::interfaces[] = {
    {ChangeNotification::interfaceId, &changeNotification},
    {},
};

}  // namespace tavorine::runtime
