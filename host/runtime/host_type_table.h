// The types that every engine has from the start.
#pragma once

#include <span>

#include "tavorine/object_model.h"

namespace tavorine::runtime {

std::span<const ExtendedTypeDescriptor> hostTypes();

}  // namespace tavorine::runtime
