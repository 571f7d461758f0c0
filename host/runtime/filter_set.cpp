#include "host/runtime/filter_set.h"

#include <algorithm>
#include <new>
#include <vector>

#include "host/runtime/alphabet.h"
#include "host/runtime/memory.h"
#include "host/runtime/text.h"

namespace tavorine::runtime {

static_assert(sizeof(EditableFilterSet) == sizeof(HostFilterSet) && sizeof(CompactFilterSet) == sizeof(HostFilterSet));

// ---- life ----

bool FilterSet::init(Context&) {
  state = new (std::nothrow) Contents;
  if (!state) return false;
  clear(true);
  return true;
}

bool FilterSet::init(Context& ctx, const HostFilterSet* source) {
  if (!source) return ctx.fail(ErrorBadInitArguments);
  if (!init(ctx)) return false;
  baseState = source->baseState;
  const Contents& theirs = static_cast<const FilterSet*>(source)->contents();
  return orOutOfMemory([&] {
    std::vector<std::string_view> exceptions;
    for (u32 i = 0; i < theirs.texts.count(); i++) {
      if (theirs.isException[i]) exceptions.push_back(theirs.texts[i]);
    }
    std::ranges::sort(exceptions);
    return std::ranges::all_of(exceptions, [&](std::string_view text) { return addException(ctx, text); });
  });
}

void FilterSet::clear(bool allMarked) {
  baseState = allMarked;
  contents() = {};
}

bool FilterSet::addException(Context& ctx, std::string_view text) {
  return contents().isException.reserve(ctx, u64(contents().texts.count()) + 1) && contents().texts.add(ctx, text) &&
         contents().isException.append(ctx, 1);
}

// ---- marks ----

bool FilterSet::isMarkedText(std::string_view text) const {
  const u32 known = contents().texts.find(text);
  const bool isException = known != TextTable::Unknown && contents().isException[known];
  return isException != (baseState != 0);
}

bool FilterSet::isMarked(Context& ctx, const TextCursor* cursor) const {
  return orOutOfMemory([&] {
    std::string converted;
    return isMarkedText(textOf(ctx, *cursor, converted).value_or(std::string_view()));
  });
}

bool EditableFilterSet::setMark(Context& ctx, const TextCursor* cursor, bool marked) {
  return orOutOfMemory([&]() -> bool {
    std::string converted;
    std::vector<i32> codePoints;
    const auto text = textOf(ctx, *cursor, converted);
    // Rules mark whole ranges of character codes, and some of them are no characters.
    if (!text || text->empty() || !fromUtf8(*text, codePoints)) return true;
    if (text->size() >= NoStoredText) return ctx.fail(ErrorInvalidArgument, cursor);

    const bool isException = marked != (baseState != 0);
    const u32 known = contents().texts.find(*text);
    if (known == TextTable::Unknown) return !isException || addException(ctx, *text);
    contents().isException[known] = isException;
    return true;
  });
}

// ---- whole alphabets ----

namespace {

const TextTable& textsOf(const HostAlphabet* alphabet) {
  return static_cast<const Alphabet*>(alphabet)->texts();
}

bool allows(const HostFilterSet* set, std::string_view text) {
  return !text.empty() && static_cast<const FilterSet*>(set)->isMarkedText(text);
}

i32 verdict(Context&, const HostFilterSet* set, const HostAlphabet* alphabet) {
  if (!alphabet) return 1;
  const TextTable& texts = textsOf(alphabet);
  bool hasLetters = false;
  for (u32 label = 0; label < texts.count(); label++) {
    if (texts[label].empty() || label == alphabet->lineBreakLabel || label == alphabet->spaceLabel ||
        label == alphabet->markLabel) {
      continue;
    }
    if (allows(set, texts[label])) return 1;
    hasLetters = true;
  }
  return !hasLetters;
}

i32 fillMask(Context&, const HostFilterSet* set, const HostAlphabet* alphabet, u32 mode, u8* mask) {
  const TextTable& texts = textsOf(alphabet);
  for (u32 first = 0; first < texts.count(); first += 8, mask++) {
    u8 allowed = 0;
    for (u32 label = first; label < std::min(first + 8, texts.count()); label++) {
      if (allows(set, texts[label])) allowed |= u8(1 << (label - first));
    }
    switch (mode) {
      case HostFilterSet::Set:
        *mask = allowed;
        break;
      case HostFilterSet::And:
        *mask &= allowed;
        break;
      case HostFilterSet::Xor:
        *mask ^= allowed;
        break;
      case HostFilterSet::Remove:
        *mask &= u8(~allowed);
        break;
      case HostFilterSet::Without:
        *mask = u8(allowed & ~*mask);
        break;
    }
  }
  return 1;
}

}  // namespace

// ---- stored form ----

template <class Form>
bool CompactFilterSet::storedForm(Form& form) {
  u32 count = contents().texts.count();
  if (!form.number(baseState) || !form.number(count)) return false;
  Array<u8> room;
  if constexpr (Form::reading) {
    if (baseState > 1 || !form.canHold(count, sizeof(u16))) return form.ctx.fail(ErrorBadFormat, count);
    contents() = {};
    for (u32 i = 0; i < count; i++) {
      std::string_view text;
      if (!storedText(form, text, room)) return false;
      if (text <= (i == 0 ? std::string_view() : contents().texts[i - 1])) return form.ctx.fail(ErrorBadFormat, i);
      if (!addException(form.ctx, text)) return false;
    }
  } else {
    for (u32 i = 0; i < count; i++) {
      std::string_view text = contents().texts[i];
      if (!storedText(form, text, room)) return false;
    }
  }
  return true;
}

bool CompactFilterSet::finishLoading(Context&, bool complete) {
  if (!complete) clear(true);
  return complete;
}

bool FilterSet::memorySize(Context&, u32* bytes) {
  *bytes = u32(sizeof *this + sizeof(Contents)) + contents().texts.memorySize() + contents().isException.memorySize();
  return true;
}

// ---- tables ----

constinit const PropertyRecord FilterSet::properties[] = {
    property<&FilterSet::memorySize, nullptr>(MemoryFootprintProperty), {}};

constinit const HostFilterSet::Statics FilterSetFamily::statics = {.verdict = &verdict, .fillMask = &fillMask};

constinit const HostFilterSet::Methods EditableFilterSet::table = {
    .object = objectMethods<EditableFilterSet>(),
    .isMarked = slot<&EditableFilterSet::isMarked>,
    .markAll = slot<&EditableFilterSet::markAll>,
    .mark = slot<&EditableFilterSet::mark>,
    .unmarkAll = slot<&EditableFilterSet::unmarkAll>,
    .unmark = slot<&EditableFilterSet::unmark>,
};

constinit const InterfaceEntry CompactFilterSet::interfaces[] = {
    {Persistable::interfaceId, &persistable<CompactFilterSet>}, {}};
constinit const HostFilterSet::Methods CompactFilterSet::table = {
    .object = objectMethods<CompactFilterSet>(),
    .isMarked = slot<&CompactFilterSet::isMarked>,
};

}  // namespace tavorine::runtime
