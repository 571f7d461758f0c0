// The tables through which the host hands ink to a feature classifier. They hold what every such class has; the rest of
// their slots is empty.
#pragma once

#include "core/object/class_kit.h"
#include "tavorine/ink_input.h"

namespace tavorine {

/// `Table` is the full form or the short one.
template <class T, class Table>
inline constexpr Table inkInput = [] {
  Table table{};
  table.resetInput = slot<&T::resetClassifierInput>;
  table.setGuideByGap = slot<&T::setGuideByGap>;
  table.setGuideByKind = slot<&T::setGuideByKind>;
  table.addStroke = slot<&T::addStroke>;
  return table;
}();

}  // namespace tavorine
