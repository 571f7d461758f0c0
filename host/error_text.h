// What the codes of tavorine/errors.h mean, in words.
#pragma once

#include "tavorine/types.h"

namespace tavorine::host {

/// For the `lastError` of a call that failed. There, 0 means that memory ran out.
const char* errorText(u32 code);

}  // namespace tavorine::host
