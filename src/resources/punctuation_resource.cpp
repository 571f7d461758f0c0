/*
 * Keeps the growing alphabet of typed text and, on request, freezes it into a fixed copy with a
 * class model whose classes are punctuation groups. `buildPunctuationModel` parks the growing
 * alphabet in `growing_` and puts the fixed copy into `labelSet`; `clearPunctuationModel` moves
 * the parked one back, so that symbols can be added again. Whether `compactModel` has group values
 * is the one sign of which state holds, so alphabet and model must change together.
 */
#include "resources/punctuation_resource.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "resources/level_defaults.h"

namespace tavorine {

namespace {

constexpr std::string_view openingMarks[] = {"¡", "¿", "\u201C", "\u2018", "(", "[", "{", "<"};
constexpr std::string_view closingMarks[] = {"!", "?", "\u201D", "\u2019", ")", "]", "}", ">"};
constexpr std::string_view joiners[] = {"-", "_", "\U000F0002", "\U000F0003", "\U000F0004"};
// The straight quotes are here since they may open as well as close; two virtual labels carry
// their closing reading.
constexpr std::string_view separators[] = {".", ",", ":", ";", "\"", "'", "\u203B"};
/// Of the virtual labels: the gap, then apostrophe and quotation mark read as closing marks.
constexpr LabelCategory virtualGroups[] = {LabelCategory::Gap, LabelCategory::AltQuote, LabelCategory::AltQuote};
// Sizes the slot tables, so no category that a label gets may lie above `Gap`.
constexpr u32 GroupCount = u32(LabelCategory::Gap) + 1;

// Compares the whole text of a symbol: "(" is Opening, but "((" matches nothing. Letters, digits,
// spaces and line feed fall through to Plain.
LabelCategory punctuationGroup(std::string_view text) {
  const auto isOneOf = [=](std::span<const std::string_view> marks) {
    return std::ranges::find(marks, text) != marks.end();
  };
  if (isOneOf(openingMarks)) return LabelCategory::Opening;
  if (isOneOf(closingMarks)) return LabelCategory::Closing;
  if (isOneOf(joiners)) return LabelCategory::Joiner;
  return isOneOf(separators) ? LabelCategory::Separator : LabelCategory::Plain;
}

Owned<HostAlphabet> newAlphabet(Context& ctx) {
  Owned<HostAlphabet> alphabet = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  if (!alphabet) return {};
  for (std::string_view text : {"\n", " ", "\u00A0"}) {
    if (alphabet->addSymbol(ctx, wholeTextCursor(utf8Text(ctx, text))) == LabelNone) return {};
  }
  alphabet->marker = 1;
  return alphabet;
}

/// By speed level.
constexpr i32 beamWidths[] = {8, 30, 50, 100, 150, 150, 150, 150, 150, 150, 150, 200, 250, 300, 400, 500};

}  // namespace

bool PunctuationResource::init(Context& ctx) {
  labelSet = newAlphabet(ctx);
  return bool(labelSet);
}

bool PunctuationResource::reinitialisePunctuation(Context& ctx) {
  // Made before `renew` clears the object, so that a failure leaves the old alphabet and model in
  // place.
  Owned<HostAlphabet> alphabet = newAlphabet(ctx);
  if (!alphabet) return false;
  renew(*this);
  labelSet = std::move(alphabet);
  return true;
}

// Works on locals up to the last step that can fail, so a failure leaves the alphabet growing and
// no model behind.
bool PunctuationResource::buildPunctuationModel(Context& ctx) {
  if (isPunctuationBuilt()) return true;
  const u32 labelCount = labelSet->labelCount(ctx);
  Array<i8> groups;
  // The virtual labels follow the real ones: 3 symbols make 6 entries, where 3 is the gap, 4 the
  // apostrophe and 5 the quotation mark.
  if (!groups.resizeForOverwrite(ctx, labelCount + std::size(virtualGroups))) return false;
  for (u32 label = 0; label < labelCount; label++) {
    OwnedText text(ctx);
    if (!labelSet->textOfLabel(ctx, Label(label), text)) return false;
    groups[label] = i8(punctuationGroup(text));
  }
  std::ranges::transform(virtualGroups, groups.begin() + labelCount, [](LabelCategory group) { return i8(group); });

  // A label's group, shapes and slots are all the same number.
  ClassModel model;
  model.slotCount = GroupCount;
  for (Array<i8>* entries : {&model.labelGroup, &model.labelPrimaryShape, &model.labelSecondaryShape,
                             &model.labelSlots[0], &model.labelSlots[1], &model.labelSlots[2], &model.labelSlots[3]}) {
    if (!entries->assign(ctx, groups)) return false;
  }
  // Slot n gets group value n and shape n, so the numbers copied above hold as slots too. Filling
  // `groupValues` is also what marks the model as built.
  for (u32 group = 0; group < GroupCount; group++) {
    if (!model.groupValues.append(ctx, group) || !model.slotGroupValue.append(ctx, group) ||
        !model.slotShape.append(ctx, u8(group))) {
      return false;
    }
  }
  Owned<HostAlphabet> fixed = newObjectWith<HostAlphabet>(ctx, HostAlphabet::compactId, labelSet.get(), 0u);
  if (!fixed) return false;
  // The growing alphabet has to move out first; assigning `fixed` before that would destroy it.
  growing_ = std::move(labelSet);
  labelSet = std::move(fixed);
  compactModel = std::move(model);
  return true;
}

bool PunctuationResource::clearPunctuationModel(Context&) {
  if (!isPunctuationBuilt()) return true;
  labelSet = std::move(growing_);
  // Without this the model would still count as built, and a second call would move the emptied
  // `growing_` over the alphabet.
  compactModel = {};
  return true;
}

bool PunctuationResource::applyLevelDefaults(Context&, RecognitionPipeline& pipeline) {
  const u32 speed = pipeline.speedQuality;
  // Level 12 gets a beam of 250 and still prunes; at level 15, with a beam of 500, pruning is off.
  fillUnsetSettings(pipeline,
                    {.beamWidth = atLevel(beamWidths, speed), .noPruning = speed > 14, .settleLag = 20, .wordSpan = 0});
  return true;
}

constinit const PunctuationResource::Statics PunctuationResource::statics = {
    .reinitialisePunctuation = slot<&PunctuationResource::reinitialisePunctuation>,
    .unused1 = [](Context& ctx, PunctuationResource*) -> Label { return ctx.fail(ErrorNotImplemented); },
    .isPunctuationBuilt = [](Context&, PunctuationResource* self) -> i32 { return self->isPunctuationBuilt(); },
    .buildPunctuationModel = slot<&PunctuationResource::buildPunctuationModel>,
    .clearPunctuationModel = slot<&PunctuationResource::clearPunctuationModel>,
};
constinit const PunctuationResource::Methods PunctuationResource::table = [] {
  Methods methods = classifierResourceMethods<PunctuationResource>();
  methods.base.load = resourceMethods<PunctuationResource>().load;  // refuses and keeps the alphabet
  methods.groupModelCount = [](Context&, Self*) { return 0u; };
  return methods;
}();
constinit const InterfaceEntry PunctuationResource::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<PunctuationResource>}, {}};

}  // namespace tavorine
