#include "pipeline/pipeline_properties.h"

#include <algorithm>
#include <cstring>

#include "core/class_kit.h"
#include "core/numbers.h"

namespace tavorine {

namespace {

using P = RecognitionPipeline;

/// Who is told when a setting changed.
enum class Announce { Nobody, Own, OwnAndSpeed };  ///< OwnAndSpeed: the decoder gets the id of the speed setting
constexpr u32 SpeedQualityProperty = 0x012c0000;

void announce(Context& ctx, P& pipeline, u32 id, Announce whom) {
  if (whom == Announce::Nobody) return;
  if (pipeline.recognizer && pipeline.recognizer->has(&CharacterRecognizer::Methods::propertyChanged)) {
    pipeline.recognizer->propertyChanged(ctx, id);
  }
  if (pipeline.consumer && pipeline.consumer->has(&RecognitionDecoder::Methods::settingChanged)) {
    pipeline.consumer->settingChanged(ctx, whom == Announce::Own ? id : SpeedQualityProperty);
  }
}

template <class T>
T valueFrom(const void* in, T byDefault) {
  if (in) std::memcpy(&byDefault, in, sizeof(T));
  return byDefault;
}

/// A byte stored as it is.
template <u32 Id, u8 P::*Field, u8 Default, Announce Whom>
constexpr PropertyRecord byteSetting() {
  return {Id, 1,
          [](Context&, void* target, void* out) -> i32 {
            *static_cast<u8*>(out) = static_cast<P*>(target)->*Field;
            return 1;
          },
          [](Context& ctx, void* target, const void* in) -> i32 {
            P& pipeline = *static_cast<P*>(target);
            const u8 value = valueFrom(in, Default);
            if (std::exchange(pipeline.*Field, value) != value) announce(ctx, pipeline, Id, Whom);
            return 1;
          },
          0};
}

/// A byte kept as a level; levels are Step apart.
template <u32 Id, u8 P::*Field, u8 Step, u8 Default>
constexpr PropertyRecord levelSetting() {
  return {Id, 1,
          [](Context&, void* target, void* out) -> i32 {
            *static_cast<u8*>(out) = u8(static_cast<P*>(target)->*Field * Step);
            return 1;
          },
          [](Context& ctx, void* target, const void* in) -> i32 {
            P& pipeline = *static_cast<P*>(target);
            if (pipeline.recognizer || pipeline.consumer) {
              ctx.fail(ErrorNotReady);
              return 0;
            }
            pipeline.*Field = in ? u8(f32(*static_cast<const u8*>(in)) / f32(Step) + 0.5f) : Default;
            return 1;
          },
          0};
}

/// A bit of the flags word, which may be stored inverted.
template <u32 Id, u16 Bit, bool Inverted>
constexpr PropertyRecord flagSetting() {
  return {Id, 1,
          [](Context&, void* target, void* out) -> i32 {
            *static_cast<u8*>(out) = ((static_cast<P*>(target)->flags & Bit) != 0) != Inverted;
            return 1;
          },
          [](Context& ctx, void* target, const void* in) -> i32 {
            P& pipeline = *static_cast<P*>(target);
            const bool bit = (valueFrom<u8>(in, 0) != 0) != Inverted;
            const u16 flags = u16(bit ? pipeline.flags | Bit : pipeline.flags & ~Bit);
            if (std::exchange(pipeline.flags, flags) != flags) announce(ctx, pipeline, Id, Announce::OwnAndSpeed);
            return 1;
          },
          0};
}

template <u32 Id, u16 P::*Field>
constexpr PropertyRecord candidateCountSetting() {
  return {Id, 4,
          [](Context&, void* target, void* out) -> i32 {
            const u32 value = static_cast<P*>(target)->*Field;
            std::memcpy(out, &value, sizeof value);
            return 1;
          },
          [](Context& ctx, void* target, const void* in) -> i32 {
            P& pipeline = *static_cast<P*>(target);
            const u32 value = valueFrom<u32>(in, 2);
            if (value < 1 || value > 20) {
              ctx.fail(ErrorInvalidArgument, value);
              return 0;
            }
            if (std::exchange(pipeline.*Field, u16(value)) != value) announce(ctx, pipeline, Id, Announce::Own);
            return 1;
          },
          0};
}

/// A group of words that can only be set while nothing is attached.
template <u32 Id, auto Field, i32... Defaults>
constexpr PropertyRecord wordsSetting() {
  constexpr u32 bytes = sizeof...(Defaults) * sizeof(i32);
  return {Id, bytes,
          [](Context&, void* target, void* out) -> i32 {
            std::memcpy(out, static_cast<P*>(target)->*Field, bytes);
            return 1;
          },
          [](Context& ctx, void* target, const void* in) -> i32 {
            P& pipeline = *static_cast<P*>(target);
            if (pipeline.recognizer || pipeline.consumer) {
              ctx.fail(ErrorNotReady);
              return 0;
            }
            static constexpr i32 defaults[] = {Defaults...};
            std::memcpy(pipeline.*Field, in ? in : defaults, bytes);
            return 1;
          },
          0};
}

/// A mode that is unset until the host chooses one.
template <u32 Id, i32 P::*Field, i32 Last>
constexpr PropertyRecord optionalModeSetting() {
  return {Id, 4,
          [](Context& ctx, void* target, void* out) -> i32 {
            const i32 value = static_cast<P*>(target)->*Field;
            if (value == P::Unset) {
              ctx.fail(ErrorNotReady);
              return 0;
            }
            std::memcpy(out, &value, sizeof value);
            return 1;
          },
          [](Context& ctx, void* target, const void* in) -> i32 {
            const i32 value = valueFrom(in, P::Unset);
            if (in && (value < 0 || value > Last)) {
              ctx.fail(ErrorInvalidArgument, u32(value));
              return 0;
            }
            static_cast<P*>(target)->*Field = value;
            return 1;
          },
          0};
}

/// What can no longer change once the recognizer has begun to work.
bool mayChange(Context& ctx, P& pipeline) {
  if (!pipeline.recognizer || pipeline.recognizer->getPositionCount(ctx) <= 0) return true;
  return ctx.fail(ErrorInvalidOperation);
}

i32 getInkMode(Context&, void* target, void* out) {
  const u32 value = static_cast<P*>(target)->flags & P::InkModeMask;
  std::memcpy(out, &value, sizeof value);
  return 1;
}

i32 setInkMode(Context& ctx, void* target, const void* in) {
  P& pipeline = *static_cast<P*>(target);
  const u32 value = valueFrom<u32>(in, 0);
  if (value > 2) {
    ctx.fail(ErrorInvalidArgument, value);
    return 0;
  }
  if (!mayChange(ctx, pipeline)) return 0;
  const u16 flags = u16((pipeline.flags & ~P::InkModeMask) | value);
  if (std::exchange(pipeline.flags, flags) != flags) announce(ctx, pipeline, P::InkModeProperty, Announce::OwnAndSpeed);
  return 1;
}

i32 getLevel(Context&, void* target, void* out) {
  std::memcpy(out, &static_cast<P*>(target)->level, sizeof(u32));
  return 1;
}

i32 setLevel(Context& ctx, void* target, const void* in) {
  P& pipeline = *static_cast<P*>(target);
  const u32 value = valueFrom<u32>(in, 5);
  if (value < 1 || value > 7) {
    ctx.fail(ErrorInvalidArgument, value);
    return 0;
  }
  if (!mayChange(ctx, pipeline)) return 0;
  pipeline.level = value;
  return 1;
}

constexpr PropertyRecord tolerance50() {
  PropertyRecord record = byteSetting<0x012d000a, &P::tolerance50, 0, Announce::Own>();
  record.set = [](Context& ctx, void* target, const void* in) -> i32 {
    P& pipeline = *static_cast<P*>(target);
    const u8 value = u8(std::min(i32(f32(valueFrom<u8>(in, 0)) / 50.0f + 0.5f), 3) * 50);
    if (std::exchange(pipeline.tolerance50, value) != value) announce(ctx, pipeline, 0x012d000a, Announce::Own);
    return 1;
  };
  return record;
}

constexpr PropertyRecord records[] = {
    {P::InkModeProperty, 4, &getInkMode, &setInkMode, 0},
    flagSetting<0x012e0000, P::AltPath, false>(),
    levelSetting<SpeedQualityProperty, &P::speedQuality, 17, 4>(),
    levelSetting<0x012c0001, &P::precisionStep, 51, 2>(),
    wordsSetting<0xcf, &P::steppingSetting, -1, -1, -1, -1>(),
    wordsSetting<0xd0, &P::listSetting, 0, 0, -1, -1, -1>(),
    candidateCountSetting<0x012d0001, &P::candidateCountA>(),
    candidateCountSetting<0x012d0002, &P::candidateCountB>(),
    candidateCountSetting<0x012d0003, &P::candidateCountC>(),
    byteSetting<0x012d0004, &P::pipelineFlag4, 0, Announce::Own>(),
    byteSetting<0x012d0008, &P::pipelineFlag8, 0, Announce::Own>(),
    byteSetting<0x012d0005, &P::pipelineFlag5, 0, Announce::Own>(),
    byteSetting<0x012d0009, &P::strokeGapThreshold, 255, Announce::Own>(),
    tolerance50(),
    optionalModeSetting<0x012d0006, &P::optionalModeA, 2>(),
    optionalModeSetting<0x012d0007, &P::optionalModeB, 1>(),
    flagSetting<0x012d0064, P::LineBreaksOn, true>(),
    {0xc9, 4, &getLevel, &setLevel, 0},
    byteSetting<0x012d0065, &P::option65, 0, Announce::Own>(),
    byteSetting<0x012d0066, &P::option66, 0, Announce::Own>(),
    byteSetting<0x012d0067, &P::option67, 0, Announce::Nobody>(),
    byteSetting<0x012d0068, &P::option68, 0, Announce::Own>(),
    byteSetting<0x012d0069, &P::option69, 0, Announce::Nobody>(),
    byteSetting<0x012d006a, &P::option6a, 0, Announce::Nobody>(),
};

}  // namespace

constinit const PipelineProperties pipelineProperties = {
    .count = [](Context&, const P*) -> u32 { return std::size(records); },
    .records = [](Context&, const P*) -> const PropertyRecord* { return records; },
};

void restoreDefaultSettings(Context& ctx, P& pipeline) {
  for (const PropertyRecord& setting : records) setting.set(ctx, &pipeline, nullptr);
}

bool findPipelineProperty(u32 id, P& pipeline, const PropertyRecord** record, void** target) {
  for (const PropertyRecord& setting : records) {
    if (setting.id != id) continue;
    *record = &setting;
    *target = &pipeline;
    return true;
  }
  return false;
}

}  // namespace tavorine
