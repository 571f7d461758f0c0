/*
 * Keeps the settings of a linguistic resource, builds its alphabet from character codes and reads
 * settings from a stream. Each setting has a getter and a setter that the property table exposes;
 * a setter given null restores the default. The match mode and the case mode share modeWord, so
 * whatever writes one must leave the other's bits alone. Settings from the flagged form are
 * checked by acceptLoadedSettings, as they do not pass through the setters.
 */
#include "linguistic/linguistic_resource.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "linguistic/symbol_set_resource.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

// The match mode takes bits 0 to 2 and the case mode bits 3 and 4: a mode word of 17 holds match
// mode 1 and case mode 2.
constexpr u32 MatchModeBits = 7, CaseModeShift = 3, CaseModeBits = 3 << CaseModeShift;

bool setShare(Context& ctx, u32& share, const f32* value, u32 otherwise) {
  // Written as a negated range so that NaN, which fails every comparison, is refused as well.
  if (value && !(*value >= 0 && *value <= 1)) return ctx.fail(ErrorInvalidArgument, value);
  share = value ? roundTo<u32>(f64(*value) * LinguisticResource::FullScale) : otherwise;
  return true;
}

}  // namespace

// ---- labels ----

bool LinguisticResource::visitLabels(Context& ctx, VisitLabel visit, void* user) {
  if (!alphabet) return ctx.fail(ErrorNotReady, this);
  const u32 count = alphabet->labelCount(ctx);
  for (u32 label = 0; label < count; label++) {
    if (!visit(ctx, Label(label), user)) return false;
  }
  return true;
}

// Gives code i the label i, so that codes and labels can be used for each other. The alphabet in
// use is replaced only when the new one is complete.
bool LinguisticResource::buildResourceAlphabet(Context& ctx, std::span<const u16> codes) {
  constexpr u16 NoText = 0x1A;
  auto labels = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  if (!labels) return false;
  for (u32 i = 0; i < codes.size(); i++) {
    Label label = LabelNone;
    if (codes[i] != NoText) {
      label = labels->addSymbol(ctx, wholeTextCursor(codeUnitText(ctx, codes[i])));
      if (label == LabelNone) return false;
    }
    // A code that comes again keeps its place, but only the first one has the text.
    if (label != i && labels->addReservedLabel(ctx) != i) return false;
  }
  auto built = newObjectWith<HostAlphabet>(ctx, HostAlphabet::compactId, labels.get(), 0);
  if (!built) return false;
  alphabet = std::move(built);
  return true;
}

// ---- properties ----

bool LinguisticResource::getWeight(Context&, f32* value) {
  // The comma makes the result true whatever was stored; a value of 0 must not look like a
  // failure.
  return *value = weight, true;
}

bool LinguisticResource::setWeight(Context& ctx, const f32* value) {
  if (SymbolSetResource::isInUseBeyondViews(ctx, *this)) return ctx.fail(ErrorObjectInUse, this);
  // Refuses 0, negative numbers and NaN.
  if (value && !(*value > 0)) return ctx.fail(ErrorInvalidArgument, value);
  weight = value ? *value : 1;
  return true;
}

bool LinguisticResource::getMinShare(Context&, f32* value) {
  return *value = f32(minShare) / FullScale, true;
}
bool LinguisticResource::setMinShare(Context& ctx, const f32* value) {
  // Null means no lower limit here, and FullScale, no upper limit, in setMaxShare.
  return setShare(ctx, minShare, value, 0);
}
bool LinguisticResource::getMaxShare(Context&, f32* value) {
  return *value = f32(maxShare) / FullScale, true;
}
bool LinguisticResource::setMaxShare(Context& ctx, const f32* value) {
  return setShare(ctx, maxShare, value, FullScale);
}

bool LinguisticResource::getExactMatch(Context&, u8* value) {
  return *value = (modeWord & MatchModeBits) == u32(MatchMode::Exact), true;
}

bool LinguisticResource::setExactMatch(Context& ctx, const u8* value) {
  // A simpler view of the match mode: null and 0 select CasePatterns, whatever mode was set
  // before.
  const u32 mode = u32(value && *value != 0 ? MatchMode::Exact : MatchMode::CasePatterns);
  return setMatchMode(ctx, &mode);
}

bool LinguisticResource::getMatchMode(Context&, u32* value) {
  return *value = modeWord & MatchModeBits, true;
}

bool LinguisticResource::setMatchMode(Context& ctx, const u32* value) {
  const u32 mode = value ? *value : u32(MatchMode::CasePatterns);
  // Checked before it is merged, since a larger number could spill into the bits of the case mode.
  if (mode > u32(MatchMode::CaseVariants)) return ctx.fail(ErrorInvalidArgument, mode);
  modeWord = (modeWord & ~MatchModeBits) | mode;
  return true;
}

bool LinguisticResource::getCaseMode(Context&, u32* value) {
  return *value = (modeWord & CaseModeBits) >> CaseModeShift, true;
}

bool LinguisticResource::setCaseMode(Context& ctx, const u32* value) {
  const u32 mode = value ? *value : u32(CaseMode::AsWritten);
  if (mode > u32(CaseMode::VariantRing)) return ctx.fail(ErrorInvalidArgument, mode);
  modeWord = (modeWord & ~CaseModeBits) | mode << CaseModeShift;
  return true;
}

// ---- stored form ----

bool LinguisticResource::acceptLoadedSettings(Context& ctx) {
  // Shares that are too large are cut down to FullScale, while a mode that does not exist makes
  // loading fail.
  minShare = std::min(minShare, FullScale);
  maxShare = std::min(maxShare, FullScale);
  // The bit fields can hold numbers beyond the last mode, so masking alone does not prove them
  // valid.
  const u32 matchMode = modeWord & MatchModeBits, caseMode = (modeWord & CaseModeBits) >> CaseModeShift;
  if (matchMode <= u32(MatchMode::CaseVariants) && caseMode <= u32(CaseMode::VariantRing)) return true;
  return ctx.fail(ErrorBadFormat, modeWord);
}

bool LinguisticResource::isFlaggedForm(FormReader& form) {
  // Starts at 0, which counts as the plain form if the peek leaves it unset.
  u16 word = 0;
  tavorine::statics<StreamReader>(form.ctx).peekHeader(form.ctx, form.reader, &word, nullptr, nullptr);
  // Bits 4 to 7 of the header's first word decide: 0x01A3 has A there and is flagged, 0x0193 has 9
  // and is not.
  return (word >> 4 & 0xF) >= 0xA;
}

bool LinguisticResource::readPlainFields(FormReader& form) {
  auto part = form.part(256);
  return ResourceBase::storedForm(part) && storedSettings(part);
}

bool LinguisticResource::readFlaggedFields(FormReader& form) {
  enum : u32 { HasName = 1, HasResourceWord = 2, HasMinShare = 4, HasExactMatch = 8, HasWeight = 16 };
  u32 flags = 0;
  // A field whose flag is missing takes no bytes and keeps its present value; one that is there
  // starts at a multiple of 4. The flags are captured by reference because they are read only
  // afterwards.
  const auto field = [&](u32 flag, auto read) { return !(flags & flag) || (form.align(4) && read()); };
  if (!form.align(4) || !form.number(flags) || !field(HasName, [&] { return form.values(std::span(name)); }) ||
      !field(HasResourceWord, [&] { return form.number(resourceWord); }) ||
      !field(HasMinShare, [&] { return form.number(minShare); }) ||
      !field(HasExactMatch, [&] { return form.numberAs<u8>(modeWord) && (modeWord ^= 1, true); }) ||
      !field(HasWeight, [&] { return form.number(weight); })) {
    return false;
  }
  return acceptLoadedSettings(form.ctx);
}

// ---- tables ----

constinit const LinguisticResource::Statics LinguisticResource::statics = {
    .buildResourceAlphabet = [](Context& ctx, LinguisticResource* self, u32 count, Statics::CodeAt codeAt) -> i32 {
      Array<u16, GrowExactly> codes;
      if (!codes.resize(ctx, count)) return 0;
      // All codes are fetched before building starts, so the callback does not run while the
      // alphabet is half made.
      for (u32 i = 0; i < count; i++) codes[i] = codeAt(ctx, self, i);
      return self->buildResourceAlphabet(ctx, codes);
    },
};
constinit const LabeledResource::Methods LinguisticResource::table = {.base = resourceMethods<LinguisticResource>()};
// ExactMatchProperty and MatchModeProperty work on the same bits, so setting one changes what the
// other returns.
constinit const PropertyRecord LinguisticResource::properties[] = {
    property<&LinguisticResource::getWeight, &LinguisticResource::setWeight>(ResourceWeightProperty),
    property<&LinguisticResource::getMinShare, &LinguisticResource::setMinShare>(UnitScaleAProperty),
    property<&LinguisticResource::getExactMatch, &LinguisticResource::setExactMatch>(ExactMatchProperty),
    property<&LinguisticResource::getMaxShare, &LinguisticResource::setMaxShare>(UnitScaleBProperty),
    property<&LinguisticResource::getMatchMode, &LinguisticResource::setMatchMode>(MatchModeProperty),
    property<&LinguisticResource::getCaseMode, &LinguisticResource::setCaseMode>(CaseModeProperty),
    {}};

}  // namespace tavorine
