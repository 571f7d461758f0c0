// Two values that the host keeps for each class of recognizers and resources: a buffer's capacity and how much of it is
// used.
#pragma once

#include "tavorine/object_model.h"

namespace tavorine {

inline constexpr u32 BufferCapacityProperty = 0, BufferUsedProperty = 1;
extern const ClassExtension bufferCapacityExtension;

}  // namespace tavorine
