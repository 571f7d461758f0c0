// The built library in an engine of its own, used through the functions that it offers to a host's user.
#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "support/test_engine.h"
#include "tavorine/api.h"

namespace tavorine {

/// The record that the library exports.
inline const ComponentRecord& libraryRecord() {
  static void* const library = dlopen(TAVORINE_LIBRARY, RTLD_NOW | RTLD_LOCAL);
  return *static_cast<const ComponentRecord*>(dlsym(library, "TavorineHWR"));
}

class LibraryTest : public testing::Test {
 protected:
  template <class Api>
  const Api& api() {
    return *engine.publicTable<Api>();
  }

  /// The present alternative's text, "?" when it is refused.
  std::string textAt(u32 iterator) {
    char room[500];
    CallerTextBuffer text{room, sizeof room};
    const bool done = api<ScoredIteratorApi>().scoredIteratorGetLabel(user, iterator, 0, &text);
    return done ? std::string(room, text.length) : "?";
  }

  TestEngine engine{libraryRecord()};
  const u32 user = engine.handle();
};

}  // namespace tavorine
