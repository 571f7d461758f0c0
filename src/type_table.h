// The types that the component registers.
#pragma once

#include "tavorine/object_model.h"

namespace tavorine {

enum DescriptorForm : u32 { Basic, Extended };

struct TypeRow {
  DescriptorForm form;  ///< the form in which the descriptor is stored
  ExtendedTypeDescriptor descriptor;
};

inline constexpr u32 TypeCount = 201;
extern const TypeRow typeTable[TypeCount];

}  // namespace tavorine
