// The types that the component registers.
#pragma once

#include <span>

#include "tavorine/object_model.h"

namespace tavorine {

enum DescriptorForm : u32 { Basic, Extended };

struct TypeRow {
  DescriptorForm form;  ///< the form in which the descriptor is stored
  ExtendedTypeDescriptor descriptor;
};

extern const std::span<const TypeRow> typeTable;

}  // namespace tavorine
