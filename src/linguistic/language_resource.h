// Names the language of what is written, as a number.
#pragma once

#include "families/labeled_resource.h"

namespace tavorine {

class SimpleResource317 final : public PropertyResource {
 public:
  static constexpr u32 typeId = TypeId::Language;
  static constexpr u32 formatVersion = 266;
  using Parameters = NoParameters;

  struct Methods {
    ResourceBase::Methods base;
    // The table sets only its base, so both of these are null.
    void* unused[2];
  };

  bool init(Context&, Parameters) { return true; }

  template <class Form>
  bool storedForm(Form& form) {
    // Streams up to version 265 hold nothing but the number. From 266 on the base's part comes
    // before it, and the order must stay.
    return (form.version <= 265 || ResourceBase::storedForm(form)) && form.number(value);
  }
  u32 resourceMemorySize(Context&) { return sizeof *this; }

  u16 value = 0;

  static const Methods table;
  static const InterfaceEntry interfaces[];
};

}  // namespace tavorine
