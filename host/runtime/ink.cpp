#include "host/runtime/ink.h"

#include "host/runtime/input_record.h"
#include "host/runtime/memory.h"

namespace tavorine::runtime {

template <class T>
bool Ink<T>::resetInput(Context&, i32 keep) {
  strokes_.clear();
  if (!keep) strokes_.shrink_to_fit();
  return true;
}

template <class T>
bool Ink<T>::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
  return orOutOfMemory([&] {
    std::vector<T> points;
    if (!readPoints(ctx, xs, xStride, ys, yStride, count, points)) return false;
    strokes_.push_back(std::move(points));
    return true;
  });
}

template <class T>
i32 Ink<T>::pointCount(Context& ctx, i32 stroke) const {
  if (stroke < 0 || stroke >= strokeCount(ctx)) return ctx.fail(ErrorIndexOutOfRange, uintptr_t(stroke));
  return i32(strokes_[size_t(stroke)].size() / 2);
}

template <class T>
template <u32 axis>
bool Ink<T>::read(Context& ctx, i32 stroke, i32 first, i32 count, f32* out) const {
  const i32 available = pointCount(ctx, stroke);
  if (available < 0) return false;
  if (first < 0 || count < 0 || first > available - count) return ctx.fail(ErrorIndexOutOfRange, uintptr_t(first));
  const std::vector<T>& points = strokes_[size_t(stroke)];
  for (i32 i = 0; i < count; i++) out[i] = f32(points[size_t(first + i) * 2 + axis]);
  return true;
}

namespace {

template <class T>
constexpr ShortInkInput<T> inkInput = {
    .resetInput = slot<&Ink<T>::resetInput>,
    .addStroke = slot<&Ink<T>::addStroke>,
};
template <class T>
constexpr HostInkReader inkReader = {
    .unused0 = nullptr,
    .strokeCount = slot<&Ink<T>::strokeCount>,
    .pointCount = slot<&Ink<T>::pointCount>,
    .readX = slot<&Ink<T>::template read<0>>,
    .readY = slot<&Ink<T>::template read<1>>,
};

}  // namespace

template <class T>
constinit const InterfaceEntry Ink<T>::interfaces[] = {
    {std::is_same_v<T, f32> ? InkInputShort : InkInputShortI16, &inkInput<T>},
    {HostInkReader::interfaceId, &inkReader<T>},
    {},
};
template class Ink<f32>;
template class Ink<i16>;

constinit const HostInkStore::Statics InkStore::statics = {
    .store = [](Context& ctx, Object* ink, u32 value, u8 flag) -> u32 {
      if (!ctx.isInstanceOf(ink, HostFloatInkId) && !ctx.isInstanceOf(ink, HostInt16InkId)) {
        return bool(ctx.fail(ErrorArgumentMismatch, ink));
      }
      const u32 handle = ctx.handles->handleOf(ctx, ink, 1);
      if (handle != 0) {
        static_cast<InkObject*>(ink)->storedValue = value;
        static_cast<InkObject*>(ink)->storedFlag = flag;
      }
      return handle;
    },
};

}  // namespace tavorine::runtime
