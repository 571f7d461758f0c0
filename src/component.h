// The component's record, for programs that link it instead of loading the library.
#pragma once

#include "tavorine/object_model.h"

extern "C" const tavorine::ComponentRecord TavorineHWR;
