// What the user of a recognizer wrote and typed, in order. It can be handed to any object that takes ink, again and
// again, through whichever of the ink tables the object has.
#pragma once

#include <cstring>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "tavorine/ink_input.h"

namespace tavorine::runtime {

enum class CoordinateType : u8 { F32, I32, I16 };
template <class T>
inline constexpr CoordinateType coordinateTypeOf = std::is_floating_point_v<T> ? CoordinateType::F32
                                                   : sizeof(T) == 4            ? CoordinateType::I32
                                                                               : CoordinateType::I16;

/// One call of the user.
struct InputEntry {
  enum Kind : u8 {
    Flags,
    BeginGroup,
    EndGroup,
    EndSection,
    TypedText,
    Resolution,
    GuideByGap,
    GuideByKind,
    GuideLines,
    Stroke,
    TaggedStroke,
    Alternatives,
  };
  struct Text {
    std::string text;
    f32 score = 0;
  };

  Kind kind;
  u32 value = 0;                              ///< flags, kind, number of lines or tag
  CoordinateType type = CoordinateType::F32;  ///< in which the coordinates were given
  std::vector<f64> coordinates;               ///< exact for every type; of a stroke x and y in turn
  std::vector<Text> texts;
};

using InputRecord = std::vector<InputEntry>;

/// The ways in which an object takes input.
class InputPort {
 public:
  InputPort(Context&, Object* target);

  /// Empties the target's input; it keeps its memory. True as well when the target has nothing to reset.
  bool reset();
  bool deliver(std::span<const InputEntry>);

 private:
  bool deliver(const InputEntry&);  ///< may throw bad_alloc
  template <class T>
  bool findTable(InkInput<T>& table, bool shortForm);
  template <class T>
  bool deliver(const InkInput<T>& table, const InputEntry&);

  Context& ctx_;
  Object* target_;
  bool hasF32_ = false, hasI32_ = false, hasI16_ = false;
  InkInput<f32> f32_{};
  InkInput<i32> i32_{};
  InkInput<i16> i16_{};
};

/// Copies a caller's points, x and y in turn. Strides are in bytes. Reports and gives false when there are none to
/// read.
template <class T>
bool readPoints(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count,
                std::vector<T>& points) {
  if (count < 0) return ctx.fail(ErrorInvalidArgument, uintptr_t(count));
  if (count > 0 && (!xs || !ys)) return ctx.fail(ErrorBadBuffer);
  points.resize(size_t(count) * 2);
  for (ptrdiff_t i = 0; i < count; i++) {
    std::memcpy(&points[size_t(i) * 2], static_cast<const u8*>(xs) + i * xStride, sizeof(T));
    std::memcpy(&points[size_t(i) * 2 + 1], static_cast<const u8*>(ys) + i * yStride, sizeof(T));
  }
  return true;
}

}  // namespace tavorine::runtime
