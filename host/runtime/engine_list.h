// All engines of the process, by handle. The public entries of a component find their engine this way.
#pragma once

#include "tavorine/object_model.h"

namespace tavorine::runtime {

u32 addEngine(Context&);  ///< gives its handle
void removeEngine(u32 handle);
Context* engineContext(u32 handle);  ///< null for an unknown handle

/// What every component is given at its start.
const HostEntryTable& hostEntryTable();

}  // namespace tavorine::runtime
