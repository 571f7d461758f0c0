// The component's record, for programs that link it instead of loading the library.
#pragma once

#include "tavorine/object_model.h"

extern "C" const tavorine::ComponentRecord TavorineHWR;

namespace tavorine {

i32 registerTypes(Context&, AcceptType accept, void* user);
/// The descriptor itself, or its basic part for hosts that read no other form.
const void* chooseDescriptorForm(Context&, const ExtendedTypeDescriptor&);

}  // namespace tavorine
