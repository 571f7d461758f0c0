// What the codes of tavorine/errors.h mean, in words.
#pragma once

#include <string>

#include "host/engine.h"

namespace tavorine::host {

const char* errorText(u32 code);

/// Why the engine's last call failed: what the system said of a library or a file, that memory ran out, or else the
/// text of the code.
std::string lastErrorText(Engine&);

}  // namespace tavorine::host
