// The front keeps no ink. Whatever table a call comes through, it goes to the ink processor with float coordinates.
#include "recognizer/front/front.h"

namespace tavorine {

namespace {

using Input = InkInput<f32>;

/// The operation's own parameter types say which arguments are coordinates.
template <auto Operation>
struct Forward {
  // The first parameter is there for its type alone: Wanted is deduced from the operation's
  // signature, Given from the slot through which the call came.
  template <class... Wanted, class... Given>
  static i32 convert(i32 (*Input::*)(Context&, Object*, Wanted...), Context& ctx, Object* self, Given... arguments) {
    // Each argument is converted to the type the f32 table declares in its place, so an i32
    // coordinate becomes a float while a parameter declared i32 stays whole.
    return static_cast<RecognizerFront*>(self)->feed<Operation>(ctx, Wanted(arguments)...);
  }
  template <class... Given>
  constexpr operator kit::TableFunction<i32, Object*, Given...>() const {
    return [](Context& ctx, Object* self, Given... arguments) { return convert(Operation, ctx, self, arguments...); };
  }
};

// Strokes come as untyped pointers with strides, so converting the arguments one by one would not
// touch the coordinates. Tag is empty for addStroke and a single u32 for addStrokeTagged.
template <class Coordinate, auto Operation, class... Tag>
i32 forwardStroke(Context& ctx, Object* self, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count,
                  Tag... tag) {
  auto* front = static_cast<RecognizerFront*>(self);
  if constexpr (std::is_same_v<Coordinate, f32>) {
    return front->feed<Operation>(ctx, xs, xStride, ys, yStride, count, tag...);
  } else {
    // An integer stroke needs at least one point, because points[0] is addressed below. Float
    // strokes are handed on with their count as given.
    if (count <= 0) return bool(ctx.fail(ErrorInvalidArgument, u32(count)));
    constexpr auto append = sizeof(Coordinate) == sizeof(i16) ? &appendWideSequenceI16 : &appendWideSequenceI32;
    WideSequenceList stroke;
    if (!append(ctx, stroke, xs, xStride, ys, yStride, count)) return 0;
    // The widened x and y lie interleaved in Point<f32>, so both strides are one whole point. The
    // list is local: these pointers hold only until feed returns.
    constexpr i32 stride = sizeof(Point<f32>);
    return front->feed<Operation>(ctx, &stroke.points[0].x, stride, &stroke.points[0].y, stride, count, tag...);
  }
}

template <template <class> class Table, class Coordinate>
constexpr Table<Coordinate> inputTable() {
  Table<Coordinate> table{};
  // Goes to the front's own method and not through feed, which would first build the recognition
  // context when there is no ink processor.
  table.resetInput = slot<&RecognizerFront::resetInput>;
  table.setInputCoordinate = Forward<&Input::setInputCoordinate>{};
  table.setGuideByGap = Forward<&Input::setGuideByGap>{};
  table.setGuideRecord = Forward<&Input::setGuideRecord>{};
  table.addStroke = &forwardStroke<Coordinate, &Input::addStroke>;
  // Only a table type that has addTypedText gets these six entries; for one without it the block
  // is not compiled.
  if constexpr (requires { table.addTypedText; }) {
    table.setInputValue = Forward<&Input::setInputValue>{};
    table.beginInkGroup = Forward<&Input::beginInkGroup>{};
    table.endInkGroup = Forward<&Input::endInkGroup>{};
    table.addTypedText = Forward<&Input::addTypedText>{};
    table.addStrokeTagged = &forwardStroke<Coordinate, &Input::addStrokeTagged, u32>;
    table.addTextAlternatives = Forward<&Input::addTextAlternatives>{};
  }
  return table;
}

}  // namespace

constinit const InkInput<f32> frontInputF32 = inputTable<InkInput, f32>();
constinit const InkInput<i32> frontInputI32 = inputTable<InkInput, i32>();
constinit const InkInput<i16> frontInputI16 = inputTable<InkInput, i16>();
constinit const ShortInkInput<f32> frontShortInputF32 = inputTable<ShortInkInput, f32>();
constinit const ShortInkInput<i32> frontShortInputI32 = inputTable<ShortInkInput, i32>();
constinit const ShortInkInput<i16> frontShortInputI16 = inputTable<ShortInkInput, i16>();

}  // namespace tavorine
