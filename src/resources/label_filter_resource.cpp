#include "resources/label_filter_resource.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "resources/punctuation_resource.h"
#include "tavorine/api.h"

namespace tavorine {

namespace {

constexpr u32 CodeUnitCount = 0x10000;
constexpr u32 FirstVersionWithBase = 266, FirstVersionWithSet = 267, FirstVersionWithSetVersion = 268;

}  // namespace

// ---- questions ----

bool LabelFilterResource::isTextAllowed(Context& ctx, const TextCursor* text) const {
  return !filterSet_ || methodsOf(*filterSet_).isMarked(ctx, filterSet_.get(), text) != 0;
}

bool LabelFilterResource::isCodeUnitAllowed(Context& ctx, u16 unit) const {
  const TextCursor text = wholeTextCursor(codeUnitText(ctx, unit));
  return isTextAllowed(ctx, &text);
}

bool LabelFilterResource::acceptsLabelSet(Context& ctx, const HostAlphabet* alphabet) const {
  return !filterSet_ || tavorine::statics<HostFilterSet>(ctx).verdict(ctx, filterSet_.get(), alphabet) == 1;
}

bool LabelFilterResource::acceptsClassifierResource(Context& ctx, const ClassifierResource* resource) const {
  // The alphabet of typed text has whatever was typed last, and grows.
  if (ctx.isInstanceOf(resource, PunctuationResource::typeId)) return true;
  return acceptsLabelSet(ctx, resource ? resource->labelSet.get() : nullptr);
}

bool LabelFilterResource::applyMaskMode(Context& ctx, const HostAlphabet* alphabet, u32 mode, u8* mask) const {
  if (filterSet_) {
    return tavorine::statics<HostFilterSet>(ctx).fillMask(ctx, filterSet_.get(), alphabet, mode, mask) != 0;
  }
  const std::span bytes(mask, (alphabet->labelCount(ctx) + 7) / 8);
  switch (mode) {
    case HostFilterSet::Set:
      std::ranges::fill(bytes, u8(0xFF));
      break;
    case HostFilterSet::Xor:
    case HostFilterSet::Without:
      for (u8& byte : bytes) byte = u8(~byte);
      break;
    case HostFilterSet::Remove:
      std::ranges::fill(bytes, u8(0));
      break;
    default:
      break;
  }
  return true;
}

// ---- changes ----

bool LabelFilterResource::convertSet(Context& ctx, u32 wantedId) {
  if (filterSet_ && ctx.isInstanceOf(filterSet_.get(), wantedId)) return true;
  Owned<HostFilterSet> converted = filterSet_ ? newObjectWith<HostFilterSet>(ctx, wantedId, filterSet_.get())
                                              : newObject<HostFilterSet>(ctx, wantedId);
  if (!converted) return false;
  filterSet_ = std::move(converted);
  return true;
}

bool LabelFilterResource::dropFilterSet(Context&) {
  filterSet_.reset();
  return true;
}

bool LabelFilterResource::markAll(Context& ctx) {
  return convertSet(ctx, HostFilterSet::editableId) && methodsOf(*filterSet_).markAll(ctx, filterSet_.get()) != 0;
}

bool LabelFilterResource::markText(Context& ctx, const TextCursor* text) {
  return convertSet(ctx, HostFilterSet::editableId) && methodsOf(*filterSet_).mark(ctx, filterSet_.get(), text) != 0;
}

bool LabelFilterResource::unmarkAll(Context& ctx) {
  return convertSet(ctx, HostFilterSet::editableId) && methodsOf(*filterSet_).unmarkAll(ctx, filterSet_.get()) != 0;
}

bool LabelFilterResource::unmarkText(Context& ctx, const TextCursor* text) {
  return convertSet(ctx, HostFilterSet::editableId) && methodsOf(*filterSet_).unmark(ctx, filterSet_.get(), text) != 0;
}

bool LabelFilterResource::changeUnits(Context& ctx, const CodeUnitRule& rule, bool marked) {
  if (!rule.isSound()) return true;
  if (rule.namesAll()) return marked ? markAll(ctx) : unmarkAll(ctx);
  for (u32 i = 0; i < CodeUnitCount; i++) {
    if (!rule.names(i)) continue;
    const u16 unit = u16(i);
    const TextCursor text = wholeTextCursor(codeUnitText(ctx, unit));
    if (!(marked ? markText(ctx, &text) : unmarkText(ctx, &text))) return false;
  }
  return true;
}

// ---- stored form ----

template <class Form>
bool LabelFilterResource::storedForm(Form& form) {
  if constexpr (Form::reading) {
    filterSet_.reset();
  } else if (filterSet_ && !convertSet(form.ctx, HostFilterSet::compactId)) {
    return false;
  }
  if (form.version >= FirstVersionWithBase && !ResourceBase::storedForm(form)) return false;
  if constexpr (Form::reading) {
    if (form.version < FirstVersionWithSet) return readRules(form);
  }

  u8 hasSet = bool(filterSet_);
  if (!form.number(hasSet)) return false;
  if (!hasSet) return true;
  if (Form::reading && !convertSet(form.ctx, HostFilterSet::compactId)) return false;
  u16 setVersion = u16(interfaceOf<Persistable>(form.ctx, filterSet_.get())->version(form.ctx));
  if (form.version < FirstVersionWithSetVersion) {
    setVersion = 256;
  } else if (!form.number(setVersion)) {
    return false;
  }
  return form.body(*filterSet_, setVersion);
}

/// Older filters are a list of rules that mark and unmark code units one after the other.
bool LabelFilterResource::readRules(FormReader& form) {
  constexpr u32 RuleSize = 12;
  u32 ruleCount;
  if (!form.number(ruleCount)) return false;
  if (!form.canHold(ruleCount, RuleSize)) return form.ctx.fail(ErrorBadFormat, ruleCount);
  u8 marked[CodeUnitCount / 8] = {};
  for (u32 i = 0; i < ruleCount; i++) {
    u16 operation;
    CodeUnitRule rule;
    if (!(form.version <= 262 ? form.numberAs<u32>(operation) : form.number(operation)) || !form.number(rule.mask) ||
        !form.number(rule.value) || !form.number(rule.rangeMask) || !form.number(rule.low) || !form.number(rule.high)) {
      return false;
    }
    if (!rule.isSound()) continue;
    for (u32 unit = 0; unit < CodeUnitCount; unit++) {
      const u8 bit = u8(1 << unit % 8);
      if (rule.names(unit)) marked[unit / 8] = operation == 0 ? marked[unit / 8] | bit : marked[unit / 8] & ~bit;
    }
  }

  if (!unmarkAll(form.ctx)) return false;
  for (u32 i = 0; i < CodeUnitCount; i++) {
    if (!(marked[i / 8] >> i % 8 & 1)) continue;
    const u16 unit = u16(i);
    const TextCursor text = wholeTextCursor(codeUnitText(form.ctx, unit));
    if (!markText(form.ctx, &text)) return false;
  }
  return convertSet(form.ctx, HostFilterSet::compactId);
}

bool LabelFilterResource::finishLoading(Context&, bool complete) {
  if (!complete) filterSet_.reset();
  return complete;
}

u32 LabelFilterResource::resourceMemorySize(Context& ctx) {
  if (!filterSet_) return sizeof *this;
  u32 setSize;
  if (!convertSet(ctx, HostFilterSet::compactId) ||
      !ctx.queries->getObjectProperty(ctx, filterSet_.get(), MemoryFootprintProperty, &setSize, sizeof setSize)) {
    return UnknownMemorySize;
  }
  return u32(sizeof *this) + setSize;
}

// ---- tables ----

constinit const LabelFilterResource::Statics LabelFilterResource::statics = {
    .dropFilterSet = slot<&LabelFilterResource::dropFilterSet>,
    .markMatching = [](Context& ctx, Self* self, u16 mask, u16 value) -> i32 {
      return self->markMatching(ctx, {mask, value});
    },
    .unmarkMatching = [](Context& ctx, Self* self, u16 mask, u16 value) -> i32 {
      return self->unmarkMatching(ctx, {mask, value});
    },
    .markMatchingInRange = [](Context& ctx, Self* self, u16 mask, u16 value, u16 rangeMask, u16 low, u16 high) -> i32 {
      return self->markMatching(ctx, {mask, value, rangeMask, low, high});
    },
    .unmarkMatchingInRange = [](Context& ctx, Self* self, u16 mask, u16 value, u16 rangeMask, u16 low,
                                u16 high) -> i32 {
      return self->unmarkMatching(ctx, {mask, value, rangeMask, low, high});
    },
    .isCodeUnitAllowed = slot<&LabelFilterResource::isCodeUnitAllowed>,
    .acceptsClassifierResource = slot<&LabelFilterResource::acceptsClassifierResource>,
    .isTextAllowed = slot<&LabelFilterResource::isTextAllowed>,
    .acceptsLabelSet = slot<&LabelFilterResource::acceptsLabelSet>,
    .applyMaskMode = slot<&LabelFilterResource::applyMaskMode>,
    .markAll = slot<&LabelFilterResource::markAll>,
    .markText = slot<&LabelFilterResource::markText>,
    .unmarkAll = slot<&LabelFilterResource::unmarkAll>,
    .unmarkText = slot<&LabelFilterResource::unmarkText>,
};
constinit const LabelFilterResource::Methods LabelFilterResource::table = resourceMethods<LabelFilterResource>();
constinit const InterfaceEntry LabelFilterResource::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<LabelFilterResource>}, {LabelFilterApi::interfaceId, nullptr}, {}};

}  // namespace tavorine
