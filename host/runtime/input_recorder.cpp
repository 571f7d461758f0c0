#include "host/runtime/input_recorder.h"

#include <span>

#include "host/runtime/memory.h"

namespace tavorine::runtime {

static_assert(sizeof(InputRecorder) == sizeof(HostInputRecorder));

bool InputRecorder::init(Context&) {
  state = new (std::nothrow) InputRecord;
  return state != nullptr;
}

bool InputRecorder::replay(Context& ctx, Object* recognizer, u32, u32) {
  return InputPort(ctx, recognizer).deliver(record());
}

bool InputRecorder::resetInput(Context&, i32 keep) {
  record().clear();
  if (!keep) InputRecord().swap(record());
  return true;
}

template <class T>
bool InputRecorder::add(Context& ctx, InputEntry::Kind kind, u32 value, std::initializer_list<T> numbers) {
  return orOutOfMemory(ctx, [&] {
    record().push_back({kind, value, coordinateTypeOf<T>, {numbers.begin(), numbers.end()}, {}});
    return true;
  });
}

template <class T>
bool InputRecorder::addPoints(Context& ctx, InputEntry::Kind kind, u32 tag, const void* xs, i32 xStride, const void* ys,
                              i32 yStride, i32 count) {
  return orOutOfMemory(ctx, [&] {
    std::vector<T> points;
    if (!readPoints(ctx, xs, xStride, ys, yStride, count, points)) return false;
    record().push_back({kind, tag, coordinateTypeOf<T>, {points.begin(), points.end()}, {}});
    return true;
  });
}

bool InputRecorder::addText(Context& ctx, const void* text, u32 length) {
  if (!ctx.isReadable(text, length)) return ctx.fail(ErrorBadBuffer, text);
  return orOutOfMemory(ctx, [&] {
    const auto* first = static_cast<const char*>(text);
    record().push_back({InputEntry::TypedText, 0, CoordinateType::F32, {}, {{std::string(first, first + length), 0}}});
    return true;
  });
}

template <class T>
bool InputRecorder::addAlternatives(Context& ctx, const Alternative* texts, u32 count, T x, T y, T width, T height) {
  if (!ctx.isReadable(texts, u64(count) * sizeof *texts)) return ctx.fail(ErrorBadBuffer, texts);
  return orOutOfMemory(ctx, [&] {
    std::vector<InputEntry::Text> copies;
    for (const Alternative& one : std::span(texts, count)) {
      if (!ctx.isReadable(one.text, one.length)) return bool(ctx.fail(ErrorBadBuffer, one.text));
      copies.push_back({std::string(one.text, one.text + one.length), one.score});
    }
    record().push_back({InputEntry::Alternatives,
                        0,
                        coordinateTypeOf<T>,
                        {f64(x), f64(y), f64(width), f64(height)},
                        std::move(copies)});
    return true;
  });
}

// ---- tables ----

template <class T>
constinit const InkInput<T> InputRecorder::inkInput = {
    .resetInput = slot<&InputRecorder::resetInput>,
    .setInputValue = slot<&InputRecorder::addValue<InputEntry::Flags>>,
    .beginInkGroup = slot<&InputRecorder::addValue<InputEntry::BeginGroup>>,
    .endInkGroup = slot<&InputRecorder::addValue<InputEntry::EndGroup>>,
    .addTypedText = slot<&InputRecorder::addText>,
    .setInputCoordinate = slot<&InputRecorder::addResolution<T>>,
    .setGuideByGap = slot<&InputRecorder::addGuideByGap<T>>,
    .unused = {},
    .setGuideByKind = slot<&InputRecorder::addGuideByKind<T>>,
    .setGuideRecord = slot<&InputRecorder::addGuideLines<T>>,
    .addStroke = slot<&InputRecorder::addStroke<T>>,
    .addStrokeTagged = slot<&InputRecorder::addTaggedStroke<T>>,
    .addTextAlternatives = slot<&InputRecorder::addAlternatives<T>>,
};
template const InkInput<f32> InputRecorder::inkInput<f32>;
template const InkInput<i32> InputRecorder::inkInput<i32>;
template const InkInput<i16> InputRecorder::inkInput<i16>;

constinit const RecognitionModeInterface InputRecorder::modes = {
    .setRecognitionMode = slot<&InputRecorder::setMode>,
    .endSection = slot<&InputRecorder::endSection>,
    .modeInkProcessor = nullptr,
    .recognitionMode = nullptr,
};

constinit const InputRecorder::Methods InputRecorder::table = {
    .object = objectMethods<InputRecorder>(),
    .unused = {},
    .replay = slot<&InputRecorder::replay>,
};

constinit const InterfaceEntry InputRecorder::interfaces[] = {
    {InkInputFull, &inkInput<f32>},
    {InkInputFullToo, &inkInput<f32>},
    {InkInputFullThree, &inkInput<f32>},
    {InkInputFullI32, &inkInput<i32>},
    {InkInputFullI16, &inkInput<i16>},
    {RecognitionModeInterface::interfaceId, &modes},  // so that the ends of sections are kept as well
    {},
};

}  // namespace tavorine::runtime
