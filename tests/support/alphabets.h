// Small alphabets for tests.
#pragma once

#include <initializer_list>
#include <string_view>
#include <vector>

#include "host/engine.h"

namespace tavorine {

/// An alphabet with one label for each text, in this order; an empty text gives a reserved label.
inline host::Object makeAlphabet(host::Engine& engine, std::initializer_list<std::string_view> texts) {
  std::vector<host::AlphabetEntry> entries;
  for (std::string_view text : texts) entries.push_back({.text = std::string(text), .reserved = text.empty()});
  return engine.makeAlphabet(entries);
}

}  // namespace tavorine
