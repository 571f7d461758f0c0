// Type 108: keeps the input that it is given and hands all of it on when asked. Every recognizer root has one, which
// holds what the user wrote.
#pragma once

#include <initializer_list>

#include "core/object/class_kit.h"
#include "host/runtime/input_record.h"

namespace tavorine::runtime {

class InputRecorder final : public HostInputRecorder {
 public:
  bool init(Context&);
  void destroy(Context&) { delete &record(); }

  /// Hands everything to a recognizer that was just reset.
  bool replay(Context&, tavorine::Object* recognizer, u32, u32);
  const InputRecord& entries() { return record(); }

  static const Methods table;
  static const InterfaceEntry interfaces[];
  /// The same functions for each type of coordinates.
  template <class T>
  static const InkInput<T> inkInput;
  static const RecognitionModeInterface modes;

 private:
  InputRecord& record() { return *static_cast<InputRecord*>(state); }

  template <class T = f32>
  bool add(Context&, InputEntry::Kind, u32 value, std::initializer_list<T> numbers = {});
  template <class T>
  bool addPoints(Context&, InputEntry::Kind, u32 tag, const void* xs, i32 xStride, const void* ys, i32 yStride,
                 i32 count);

  bool resetInput(Context&, i32 keep);
  bool setMode(Context&, u32) { return true; }  ///< the recognizer that gets the input is told by others
  bool endSection(Context& ctx) { return add(ctx, InputEntry::EndSection, 0); }
  template <InputEntry::Kind kind>
  bool addValue(Context& ctx, u32 value) {
    return add(ctx, kind, value);
  }
  bool addText(Context&, const void* text, u32 length);
  template <class T>
  bool addResolution(Context& ctx, T dotsPerInch) {
    return add<T>(ctx, InputEntry::Resolution, 0, {dotsPerInch});
  }
  template <class T>
  bool addGuideByGap(Context& ctx, T x, T top, T width, T gap) {
    return add<T>(ctx, InputEntry::GuideByGap, 0, {x, top, width, gap});
  }
  template <class T>
  bool addGuideByKind(Context& ctx, u32 kind, T baseline, T third, T height) {
    return add<T>(ctx, InputEntry::GuideByKind, kind, {baseline, third, height});
  }
  template <class T>
  bool addGuideLines(Context& ctx, u32 count, T first, T spacing, T height, T fourth, T fifth) {
    return add<T>(ctx, InputEntry::GuideLines, count, {first, spacing, height, fourth, fifth});
  }
  template <class T>
  bool addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
    return addPoints<T>(ctx, InputEntry::Stroke, 0, xs, xStride, ys, yStride, count);
  }
  template <class T>
  bool addTaggedStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count, u32 tag) {
    return addPoints<T>(ctx, InputEntry::TaggedStroke, tag, xs, xStride, ys, yStride, count);
  }
  template <class T>
  bool addAlternatives(Context&, const Alternative*, u32 count, T x, T y, T width, T height);
};

}  // namespace tavorine::runtime
