/*
 * Keeps the engine's list of recognizers in step with their lifetimes, closes libraries and marks
 * recognizers whose input must be read afresh.
 */
#include "host/runtime/state.h"

#include <dlfcn.h>

#include "tavorine/host_types.h"

namespace tavorine::runtime {

void LibraryCloser::operator()(void* library) const {
  dlclose(library);
}

RecognizerState::RecognizerState(EngineState& engine) : engine_(engine) {
  engine.recognizers.push_back(this);
}

RecognizerState::~RecognizerState() {
  std::erase(engine_.recognizers, this);
}

void markChanged(Context& ctx, Object* recognizer) {
  if (!ctx.isInstanceOf(recognizer, HostRecognizerRoot::typeId)) return;
  // The state is null until `RecognizerRoot::init` has succeeded.
  if (void* state = static_cast<HostRecognizerRoot*>(recognizer)->state) {
    static_cast<RecognizerState*>(state)->changePending = true;
  }
}

}  // namespace tavorine::runtime
