// Ink objects that the component makes, fills and hands over (types 104 and 106), the place that takes them (52), and
// the two marker types that recognizers are asked about (103 and 107).
#pragma once

#include <type_traits>
#include <vector>

#include "core/object/class_kit.h"

namespace tavorine::runtime {

/// Says which kind of input a recognizer takes; there is nothing in it.
template <u32 id>
class InputMarker final : public SharedObject {
 public:
  static constexpr u32 typeId = id;
  bool init(Context&) { return true; }
};

class InkObject : public tavorine::Object {
 public:
  u32 storedValue = 0;  ///< given along when the ink was handed over
  u8 storedFlag = 0;
};

/// Strokes with coordinates of one type.
template <class T>
class Ink final : public InkObject {
 public:
  static constexpr u32 typeId = std::is_same_v<T, f32> ? HostFloatInkId : HostInt16InkId;

  bool init(Context&) { return true; }

  bool resetInput(Context&, i32 keep);
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  i32 strokeCount(Context&) const { return i32(strokes_.size()); }
  i32 pointCount(Context&, i32 stroke) const;
  /// `axis` 0 is x, 1 is y.
  template <u32 axis>
  bool read(Context&, i32 stroke, i32 first, i32 count, f32* out) const;

  static const InterfaceEntry interfaces[];

 private:
  std::vector<std::vector<T>> strokes_;  ///< x and y in turn
};
using FloatInk = Ink<f32>;
using Int16Ink = Ink<i16>;

struct InkStore {
  static constexpr u32 typeId = HostInkStore::typeId;
  static const HostInkStore::Statics statics;
};

}  // namespace tavorine::runtime
