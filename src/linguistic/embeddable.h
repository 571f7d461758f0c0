// The base of a class that the host can make by its number, and that the component also keeps as a plain member or
// variable. Only an object of the host's has a method table, and it keeps that when another's contents are moved in.
#pragma once

#include "core/object/class_kit.h"

namespace tavorine {

class Embeddable : public Object {
 public:
  Embeddable() : Object{} {}
  Embeddable(Embeddable&&) noexcept : Object{} {}
  Embeddable& operator=(Embeddable&&) noexcept { return *this; }
};

}  // namespace tavorine
