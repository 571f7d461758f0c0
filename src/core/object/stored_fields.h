// Shorthands for stored forms that are long rows of numbers.
#pragma once

#include <type_traits>

#include "tavorine/types.h"

namespace tavorine {

template <class Form, class... Numbers>
bool storedNumbers(Form& form, Numbers&... numbers) {
  return (form.number(numbers) && ...);
}

/// A number that streams have held since some version. Older ones give it the other value.
template <class Form, class T>
bool storedSince(Form& form, u32 firstVersion, T& number, std::type_identity_t<T> before = {}) {
  if (form.version >= firstVersion) return form.number(number);
  number = before;
  return true;
}

}  // namespace tavorine
