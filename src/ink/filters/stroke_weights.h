// `InkFilter672`: tells for each stroke how much of it was recognised as labels that count as text, from 0 to 1. A
// stroke that no result covers gets 1.
#pragma once

#include "ink/filters/filter_kit.h"

namespace tavorine {

class InkFilter672 final : public PlainFilter<InkFilter672, NoFilterSettings> {
 public:
  static constexpr u32 typeId = TypeId::StrokeWeightFilter;
  static constexpr u32 wrongBlockError = ErrorNone;

  bool apply(Context&, ProcessedInk&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
};

}  // namespace tavorine
