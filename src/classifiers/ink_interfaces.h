// The tables through which the host hands ink to a feature classifier. They hold what the class has; the rest of their
// slots is empty.
#pragma once

#include "core/class_kit.h"
#include "tavorine/ink_input.h"

namespace tavorine {

/// For interfaces 154, 159 and 160.
template <class T>
inline constexpr InkInput<f32> fullInkInput = [] {
  InkInput<f32> table{};
  table.resetInput = slot<&T::resetClassifierInput>;
  table.setGuideByGap = slot<&T::setGuideByGap>;
  table.setGuideByKind = slot<&T::setGuideByKind>;
  table.addStroke = slot<&T::addStroke>;
  if constexpr (requires { &T::addTypedText; }) table.addTypedText = slot<&T::addTypedText>;
  return table;
}();

/// For interfaces 155 and 156.
template <class T>
inline constexpr ShortInkInput<f32> shortInkInput = [] {
  ShortInkInput<f32> table{};
  table.resetInput = slot<&T::resetClassifierInput>;
  table.setGuideByGap = slot<&T::setGuideByGap>;
  table.setGuideByKind = slot<&T::setGuideByKind>;
  table.addStroke = slot<&T::addStroke>;
  return table;
}();

}  // namespace tavorine
