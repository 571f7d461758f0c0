// Takes a known beginning off a text. `starts_with` and `substr` would do, but without optimisation they call into the
// C++ runtime library, which the component does not link.
#pragma once

#include <string_view>

namespace tavorine {

/// False when the text begins otherwise; it then stays as it is.
constexpr bool removePrefix(std::string_view& text, std::string_view prefix) {
  if (text.size() < prefix.size() || std::string_view(text.data(), prefix.size()) != prefix) return false;
  text.remove_prefix(prefix.size());
  return true;
}

}  // namespace tavorine
