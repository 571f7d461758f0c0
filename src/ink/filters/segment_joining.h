// `InkFilter614`: undoes the cut into lines. Filters before it work line by line; what comes after it sees each group
// as the host gave it. Lines that have line metrics or a cell of their own stay apart.
#pragma once

#include "ink/filters/filter_kit.h"

namespace tavorine {

class InkFilter614 final : public PlainFilter<InkFilter614, NoFilterSettings> {
 public:
  static constexpr u32 typeId = TypeId::SegmentJoiningFilter;

  bool apply(Context&, ProcessedInk&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
};

}  // namespace tavorine
