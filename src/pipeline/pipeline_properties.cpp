/*
 * Describes the settings of a pipeline as property records that a host can list, read and write. A
 * kind says how a value lies in the pipeline, and `setting` turns it into a record with a getter
 * and a setter. Each write takes the same path: copy the value or take the default, check its
 * range, ask `mayChange`, store it, and announce it if the value read back differs. Restoring the
 * defaults uses the same setters with a null value.
 */
#include "pipeline/pipeline_properties.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "tavorine/properties.h"

namespace tavorine {

namespace {

using P = RecognitionPipeline;

// ---- how each kind of setting lies in the pipeline: `get` and `set` deal in the values that the host sees ----

template <u8 P::*Field, u8 Default = 0>
struct Byte {
  // There is no `first` or `last`, so `setting` accepts any byte.
  static constexpr u8 byDefault = Default;
  static u8 get(const P& pipeline) { return pipeline.*Field; }
  static void set(P& pipeline, u8 value) { pipeline.*Field = value; }
};

/// Kept as a level; levels are Step apart.
template <u8 P::*Field, u8 Step, u8 Default>
struct Level {
  // The default is a value as the host sees it, not a level: 68 with steps of 17 is kept as 4.
  static constexpr u8 byDefault = Default;
  static u8 get(const P& pipeline) { return u8(pipeline.*Field * Step); }
  // Rounds to the nearest level, so the host may read back another value than it wrote: 60 / 17 is
  // about 3.5, which is kept as 4 and read as 68.
  static void set(P& pipeline, u8 value) { pipeline.*Field = u8(f32(value) / f32(Step) + 0.5f); }
};

/// 0, 50, 100 or 150.
struct Tolerance : Byte<&P::tolerance50> {
  // Hides the setter of `Byte`, which would keep the value as it is. 80 becomes 100, and 255 would
  // be step 5 but is held at 3, which gives 150.
  static void set(P& pipeline, u8 value) {
    pipeline.tolerance50 = u8(50 * std::min(i32(f32(value) / 50.0f + 0.5f), 3));
  }
};

// When inverted, the host's 0 means that the bit is set, so the default of 0 turns the bit on. Any
// value other than 0 reads back as 1.
template <u16 Bit, bool Inverted = false>
struct Flag {
  static constexpr u8 byDefault = 0;
  static u8 get(const P& pipeline) { return ((pipeline.flags & Bit) != 0) != Inverted; }
  static void set(P& pipeline, u8 value) {
    const bool isOn = (value != 0) != Inverted;
    pipeline.flags = u16(isOn ? pipeline.flags | Bit : pipeline.flags & ~Bit);
  }
};

struct InkMode {
  static constexpr u32 byDefault = 0, first = 0, last = 2;
  static u32 get(const P& pipeline) { return pipeline.flags & P::InkModeMask; }
  // The mode shares `flags` with the single-bit settings, so the other bits must be kept. The
  // value is not masked here; the range check in `setting` comes first.
  static void set(P& pipeline, u32 value) { pipeline.flags = u16((pipeline.flags & ~P::InkModeMask) | value); }
};

struct OverallLevel {
  static constexpr u32 byDefault = 5, first = 1, last = 7;
  static u32 get(const P& pipeline) { return pipeline.level; }
  static void set(P& pipeline, u32 value) { pipeline.level = value; }
};

template <u16 P::*Field>
struct CandidateCount {
  // The range is checked on 32 bits before `set` narrows the value; otherwise 65537 would pass as
  // 1.
  static constexpr u32 byDefault = 2, first = 1, last = 20;
  static u32 get(const P& pipeline) { return pipeline.*Field; }
  static void set(P& pipeline, u32 value) { pipeline.*Field = u16(value); }
};

/// Cannot be read until the host has chosen one.
template <i32 P::*Field, i32 Last>
struct OptionalMode {
  // A null value brings this default back, because the range check applies only to values that the
  // host passes.
  static constexpr i32 byDefault = P::Unset, first = 0, last = Last;
  static constexpr bool mayBeUnset = true;
  static i32 get(const P& pipeline) { return pipeline.*Field; }
  static void set(P& pipeline, i32 value) { pipeline.*Field = value; }
};

template <auto Field, i32... Defaults>
struct Words {
  // The number of defaults fixes the size of the property, 16 bytes for four words. It must equal
  // the length of the field, or the result of `get` does not convert and the code does not
  // compile.
  static constexpr std::array byDefault = {Defaults...};
  static auto get(const P& pipeline) { return std::to_array(pipeline.*Field); }
  static void set(P& pipeline, const std::array<i32, sizeof...(Defaults)>& value) {
    std::ranges::copy(value, pipeline.*Field);
  }
};

// ---- what all settings have in common ----

enum class Change { Always, BeforeReading, WithoutParts };

// `WithoutParts` refuses as soon as a recognizer or consumer is attached. `BeforeReading` allows a
// recognizer as long as it has no positions yet. Both are asked before anything is stored, so a
// refused change leaves the pipeline as it was.
bool mayChange(Context& ctx, P& pipeline, Change when) {
  if (when == Change::WithoutParts && (pipeline.recognizer || pipeline.consumer)) return ctx.fail(ErrorNotReady);
  if (when == Change::BeforeReading && pipeline.recognizer && pipeline.recognizer->getPositionCount(ctx) > 0) {
    return ctx.fail(ErrorInvalidOperation);
  }
  return true;
}

/// Who is told when the value has changed.
enum class Announce { Nobody, Own, OwnAndSpeed };  ///< OwnAndSpeed: the decoder gets the id of the speed setting

void announce(Context& ctx, P& pipeline, u32 id, Announce whom) {
  if (whom == Announce::Nobody) return;
  // A part need not be attached, nor have the method, so both are checked before the call.
  if (pipeline.recognizer && pipeline.recognizer->has(&CharacterRecognizer::Methods::propertyChanged)) {
    pipeline.recognizer->propertyChanged(ctx, id);
  }
  if (pipeline.consumer && pipeline.consumer->has(&RecognitionDecoder::Methods::settingChanged)) {
    pipeline.consumer->settingChanged(ctx, whom == Announce::Own ? id : SpeedQualityProperty);
  }
}

// The getter and setter are plain functions without captures, so all that distinguishes one
// setting from another has to be a template argument. The type of `byDefault` decides how many
// bytes are exchanged with the host.
template <u32 Id, class Kind, Announce Whom = Announce::Nobody, Change When = Change::Always>
constexpr PropertyRecord setting() {
  using Value = std::remove_const_t<decltype(Kind::byDefault)>;
  return {Id, sizeof(Value),
          [](Context& ctx, void* target, void* out) -> i32 {
            const Value value = Kind::get(*static_cast<P*>(target));
            if constexpr (requires { Kind::mayBeUnset; }) {
              if (value == P::Unset) return bool(ctx.fail(ErrorNotReady));
            }
            std::memcpy(out, &value, sizeof value);
            return 1;
          },
          [](Context& ctx, void* target, const void* in) -> i32 {
            P& pipeline = *static_cast<P*>(target);
            Value value = Kind::byDefault;
            // Copied as bytes, so the host's memory needs no particular alignment.
            if (in) std::memcpy(&value, in, sizeof value);
            if constexpr (requires { Kind::last; }) {
              if (in && (value < Kind::first || value > Kind::last))
                return bool(ctx.fail(ErrorInvalidArgument, u32(value)));
            }
            if (!mayChange(ctx, pipeline, When)) return 0;
            const Value old = Kind::get(pipeline);
            Kind::set(pipeline, value);
            // Compares what can be read back, not what was passed, since `set` may round. With a
            // tolerance of 50, writing 60 leaves 50 and nobody is told. The announcement comes
            // after the change, so that a part that reads the setting finds the new value.
            if (Kind::get(pipeline) != old) announce(ctx, pipeline, Id, Whom);
            return 1;
          },
          0};
}

// Listing, lookup and restoring all walk this array, so a new setting needs only an entry here.
// Ids must differ, because the lookup stops at the first match.
constexpr PropertyRecord records[] = {
    setting<InkModeProperty, InkMode, Announce::OwnAndSpeed, Change::BeforeReading>(),
    setting<AltPathProperty, Flag<P::AltPath>, Announce::OwnAndSpeed>(),
    setting<SpeedQualityProperty, Level<&P::speedQuality, 17, 68>, Announce::Nobody, Change::WithoutParts>(),
    setting<PrecisionStepProperty, Level<&P::precisionStep, 51, 102>, Announce::Nobody, Change::WithoutParts>(),
    setting<SteppingSettingProperty, Words<&P::steppingSetting, -1, -1, -1, -1>, Announce::Nobody,
            Change::WithoutParts>(),
    setting<ListSettingProperty, Words<&P::listSetting, 0, 0, -1, -1, -1>, Announce::Nobody, Change::WithoutParts>(),
    setting<CandidateCountAProperty, CandidateCount<&P::candidateCountA>, Announce::Own>(),
    setting<CandidateCountBProperty, CandidateCount<&P::candidateCountB>, Announce::Own>(),
    setting<CandidateCountCProperty, CandidateCount<&P::candidateCountC>, Announce::Own>(),
    setting<PipelineFlag4Property, Byte<&P::pipelineFlag4>, Announce::Own>(),
    setting<PipelineFlag8Property, Byte<&P::pipelineFlag8>, Announce::Own>(),
    setting<PipelineFlag5Property, Byte<&P::pipelineFlag5>, Announce::Own>(),
    setting<StrokeGapThresholdProperty, Byte<&P::strokeGapThreshold, 255>, Announce::Own>(),
    setting<Tolerance50Property, Tolerance, Announce::Own>(),
    setting<OptionalModeAProperty, OptionalMode<&P::optionalModeA, 2>>(),
    setting<OptionalModeBProperty, OptionalMode<&P::optionalModeB, 1>>(),
    setting<Flag4InvertedProperty, Flag<P::LineBreaksOn, true>, Announce::OwnAndSpeed>(),
    setting<LevelProperty, OverallLevel, Announce::Nobody, Change::BeforeReading>(),
    setting<Option65Property, Byte<&P::option65>, Announce::Own>(),
    setting<Option66Property, Byte<&P::option66>, Announce::Own>(),
    setting<Option67Property, Byte<&P::option67>>(),
    setting<Option68Property, Byte<&P::option68>, Announce::Own>(),
    setting<Option69Property, Byte<&P::option69>>(),
    setting<Option6aProperty, Byte<&P::option6a>>(),
};

}  // namespace

constinit const PipelineProperties pipelineProperties = {
    .count = [](Context&, const P*) -> u32 { return std::size(records); },
    .records = [](Context&, const P*) -> const PropertyRecord* { return records; },
};

// Null makes each setter take its default. The usual rules still hold: a setting that `mayChange`
// refuses keeps its value while the others are restored, and changed values are announced to
// attached parts.
void restoreDefaultSettings(Context& ctx, P& pipeline) {
  for (const PropertyRecord& setting : records) setting.set(ctx, &pipeline, nullptr);
}

// The target is the pipeline itself, since the getters and setters cast it back to that type. For
// an unknown id both outputs stay untouched.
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
