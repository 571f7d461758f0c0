// How a tool ends when something fails: by an exception whose text `main` prints.
#pragma once

#include <stdexcept>
#include <string>

#include "host/error_text.h"

namespace tavorine {

/// For a call to the engine, whose reason follows `what`.
inline void require(host::Engine& engine, bool succeeded, std::string_view what) {
  if (!succeeded) throw std::runtime_error(std::string(what) + ": " + host::lastErrorText(engine));
}

}  // namespace tavorine
