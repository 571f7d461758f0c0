// `InkDistorter`: random variants of ink. The class has no objects, only a table of functions. They also bring ink from
// the host's ink objects and back.
#pragma once

#include "core/ink/ink_sequences.h"
#include "tavorine/samples.h"

namespace tavorine {

struct InkDistorter {
  static constexpr u32 typeId = TypeId::InkDistorter;
  using Statics = InkDistorterFunctions;
  static const Statics statics;
};

}  // namespace tavorine
