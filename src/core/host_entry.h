// The process-wide word through which the public entries find an engine by its handle.
#pragma once

#include "tavorine/object_model.h"

namespace tavorine {

i32 setHostEntry(const HostEntryTable*);

/// The engine's context, or null for an unknown handle.
Context* contextOfEngine(u32 engineHandle);

}  // namespace tavorine
