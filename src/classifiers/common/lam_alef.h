// The Arabic ligatures of lam with alef, which an alphabet has as labels of their own.
#pragma once

#include <string_view>

namespace tavorine {

inline constexpr std::string_view LamAlefLigatures[] = {"\u0644\u0627", "\u0644\u0623", "\u0644\u0625", "\u0644\u0622",
                                                        "\u0644\u0671"};

// Each letter takes two bytes.
constexpr std::string_view lamOf(std::string_view ligature) {
  return {ligature.data(), 2};
}
constexpr std::string_view alefOf(std::string_view ligature) {
  return {ligature.data() + 2, 2};
}

}  // namespace tavorine
