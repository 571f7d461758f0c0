// What an engine keeps for itself. The host's functions reach it from the context; nobody else sees it.
//
// Names: `tavorine::host` is what users of an engine see (engine.h); everything behind it is in `tavorine::runtime`.
#pragma once

#include <memory>
#include <vector>

#include "host/runtime/life.h"
#include "host/runtime/memory.h"
#include "host/runtime/types.h"

namespace tavorine::runtime {

struct EngineState;

/// What the rest of the host needs of a recognizer root: the root's `state` points to an object of a derived class.
class RecognizerState {
 public:
  explicit RecognizerState(EngineState&);  ///< may throw bad_alloc
  virtual ~RecognizerState();
  RecognizerState(const RecognizerState&) = delete;

  /// A target, or another object, is about to end.
  virtual void objectEnds(Object*) = 0;

  /// Something changed since the last run: it is carried out before the next one.
  bool changePending = false;

 private:
  EngineState& engine_;
};

struct LibraryCloser {
  void operator()(void* library) const;
};

struct EngineState {
  std::vector<std::unique_ptr<void, LibraryCloser>> libraries;  ///< first, so that they are closed last
  std::vector<std::vector<u8>> residentBytes;                   ///< loaded objects point into them
  Context context;
  u32 handle = 0;
  HostCapabilities capabilities;
  MemoryState memory;
  ErrorState errors;
  TypeRegistry types;
  LiveObjects objects;
  std::vector<RecognizerState*> recognizers;
  std::vector<u32> encodings;  ///< handles of the text encodings, the default one first; open as long as the engine
};

inline EngineState& stateOf(Context& ctx) {
  return *static_cast<EngineState*>(ctx.engine);
}

/// The recognizer's input must be looked at afresh in its next run. Other objects are left alone.
void markChanged(Context&, Object* recognizer);

}  // namespace tavorine::runtime
