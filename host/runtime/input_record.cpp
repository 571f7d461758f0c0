#include "host/runtime/input_record.h"

#include "core/maths/numbers.h"
#include "core/object/held.h"
#include "host/runtime/memory.h"

namespace tavorine::runtime {

namespace {

/// The interfaces with coordinates of one type, the usual one first.
template <class T>
constexpr u32 fullForms[] = {InkInputFullThree, InkInputFullToo, InkInputFull};
template <>
constexpr u32 fullForms<i32>[] = {InkInputFullI32};
template <>
constexpr u32 fullForms<i16>[] = {InkInputFullI16};
template <class T>
constexpr u32 shortForms[] = {InkInputShort, InkInputShortToo};
template <>
constexpr u32 shortForms<i32>[] = {InkInputShortI32};
template <>
constexpr u32 shortForms<i16>[] = {InkInputShortI16};

template <class T>
T coordinateAs(f64 value) {
  if constexpr (std::is_floating_point_v<T>) {
    return T(value);
  } else {
    return truncateTo<T>(value);
  }
}

}  // namespace

template <class T>
bool InputPort::findTable(InkInput<T>& table, bool shortForm) {
  if (shortForm) {
    for (const u32 id : shortForms<T>) {
      const auto* found = interfaceOf<ShortInkInput<T>>(ctx_, target_, id);
      if (!found) continue;
      table = {.resetInput = found->resetInput,
               .setInputCoordinate = found->setInputCoordinate,
               .setGuideByGap = found->setGuideByGap,
               .setGuideByKind = found->setGuideByKind,
               .setGuideRecord = found->setGuideRecord,
               .addStroke = found->addStroke};
      return true;
    }
  } else {
    for (const u32 id : fullForms<T>) {
      const auto* found = interfaceOf<InkInput<T>>(ctx_, target_, id);
      if (!found) continue;
      table = *found;
      return true;
    }
  }
  return false;
}

InputPort::InputPort(Context& ctx, Object* target) : ctx_(ctx), target_(target) {
  for (const bool shortForm : {false, true}) {
    hasF32_ = findTable(f32_, shortForm);
    hasI32_ = findTable(i32_, shortForm);
    hasI16_ = findTable(i16_, shortForm);
    if (hasF32_ || hasI32_ || hasI16_) return;
  }
}

bool InputPort::reset() {
  const auto resetInput = hasF32_ ? f32_.resetInput : hasI32_ ? i32_.resetInput : i16_.resetInput;
  return !resetInput || resetInput(ctx_, target_, 1) != 0;
}

bool InputPort::deliver(std::span<const InputEntry> entries) {
  return orOutOfMemory([&] {
    for (const InputEntry& entry : entries) {
      if (!deliver(entry)) return false;
    }
    return true;
  });
}

bool InputPort::deliver(const InputEntry& entry) {
  if (entry.kind == InputEntry::EndSection) {
    const auto* mode = interfaceOf<RecognitionModeInterface>(ctx_, target_);
    return !mode || !mode->endSection || mode->endSection(ctx_, target_) != 0;
  }
  // In the coordinates that the user gave, else as floats, else in whatever there is.
  if (hasI32_ && entry.type == CoordinateType::I32) return deliver(i32_, entry);
  if (hasI16_ && entry.type == CoordinateType::I16) return deliver(i16_, entry);
  if (!hasF32_ && hasI32_) return deliver(i32_, entry);
  if (!hasF32_ && hasI16_) return deliver(i16_, entry);
  return deliver(f32_, entry);
}

template <class T>
bool InputPort::deliver(const InkInput<T>& table, const InputEntry& entry) {
  const auto number = [&](u32 i) { return coordinateAs<T>(entry.coordinates[i]); };
  // What a target cannot be told is left out; what it cannot read is a failure.
  const auto tell = [&](auto* operation, auto... arguments) {
    return !operation || operation(ctx_, target_, arguments...) != 0;
  };
  const auto give = [&](auto* operation, auto... arguments) -> bool {
    if (!operation) return ctx_.fail(ErrorInvalidOperation, target_);
    return operation(ctx_, target_, arguments...) != 0;
  };
  switch (entry.kind) {
    case InputEntry::Flags:
      return tell(table.setInputValue, entry.value);
    case InputEntry::BeginGroup:
      return tell(table.beginInkGroup, entry.value);
    case InputEntry::EndGroup:
      return tell(table.endInkGroup, entry.value);
    case InputEntry::Resolution:
      return tell(table.setInputCoordinate, number(0));
    case InputEntry::GuideByGap:
      return tell(table.setGuideByGap, number(0), number(1), number(2), number(3));
    case InputEntry::GuideByKind:
      return tell(table.setGuideByKind, entry.value, number(0), number(1), number(2));
    case InputEntry::GuideLines:
      return tell(table.setGuideRecord, entry.value, number(0), number(1), number(2), number(3), number(4));
    case InputEntry::TypedText:
      return give(table.addTypedText, entry.texts[0].text.data(), u32(entry.texts[0].text.size()));
    case InputEntry::Stroke:
    case InputEntry::TaggedStroke: {
      std::vector<T> points(entry.coordinates.size());
      for (u32 i = 0; i < points.size(); i++) points[i] = number(i);
      constexpr i32 stride = 2 * sizeof(T);
      const i32 count = i32(points.size() / 2);
      if (entry.kind == InputEntry::TaggedStroke && table.addStrokeTagged) {
        return give(table.addStrokeTagged, points.data(), stride, points.data() + 1, stride, count, entry.value);
      }
      return give(table.addStroke, points.data(), stride, points.data() + 1, stride, count);
    }
    case InputEntry::Alternatives: {
      std::vector<Alternative> texts;
      for (const auto& [text, score] : entry.texts) texts.push_back({text.data(), u32(text.size()), score});
      return give(table.addTextAlternatives, texts.data(), u32(texts.size()), number(0), number(1), number(2),
                  number(3));
    }
    case InputEntry::EndSection:
      break;
  }
  return false;
}

}  // namespace tavorine::runtime
