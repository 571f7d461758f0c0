// Sound resources in their stored form. The fuzzer damages them, and uses them to try out what else it has made.
#pragma once

#include <vector>

#include "host/engine.h"

namespace tavorine::fuzz {

using Bytes = std::vector<u8>;

struct Stock {
  /// Small ones of each type, the bundles first.
  std::vector<Bytes> classifiers;
  size_t bundleCount;
  /// Lexicon, grammar, language, label filter.
  std::vector<Bytes> others;
};
const Stock& stock();

/// They are too large to be damaged to any purpose, and slow.
constexpr const char* shippedModels[] = {"latin_words.res", "latin.res", "japanese.res"};
host::Object loadShipped(host::Engine&, const std::string& name);

/// A bundle like the given one, but with these parts in their places: filters go before its own, and what has no place
/// goes among the tuning objects. Empty when it cannot be stored and loaded.
host::Object bundleWith(host::Engine&, host::Object& bundle, const std::vector<Object*>& parts);

/// A filter that reads the ink with the bundle. Several other filters work only with what it finds.
host::Object makeRecognitionFilter(host::Engine&, host::Object& bundle);

}  // namespace tavorine::fuzz
