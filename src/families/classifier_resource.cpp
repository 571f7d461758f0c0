/*
 * Reads the 16-bit code units that older classifier streams store in place of an alphabet, and
 * later turns them into one. Loading leaves them in `legacyCodeUnits`; the upgrade then needs the
 * order of the network outputs, fills `labelSet` and tells the caller where each code unit went.
 */
#include "families/classifier_resource.h"

#include "core/labels/text_services.h"

namespace tavorine {

bool ClassifierResource::readLegacyCodeUnits(FormReader& form) {
  u16 count = 0;
  // The count is one byte up to version 269 and 16 bits from 270 on; every version but 270 in the
  // second group also aligns after it.
  if (form.version <= 269) {
    if (!form.numberAs<u8>(count)) return false;
  } else if (!form.number(count) || (form.version != 270 && !form.align(2))) {
    return false;
  }
  if (!form.array(legacyCodeUnits, count)) return false;
  // Three lists that nobody needs any more: bytes, then two of 16-bit numbers.
  ByteStream* stream = form.reader->stream;
  // With a count of 3 this skips 3 bytes, aligns to 2 and skips 12 more.
  return form.version < 272 || (stream->skip(form.ctx, count) && form.align(2) && stream->skip(form.ctx, 4 * count));
}

bool ClassifierResource::upgradeLegacyAlphabet(Context& ctx, const LegacyAlphabetOrder& order, Array<Label>& map) {
  if (labelSet) return ctx.fail(ErrorBadFormat, this);
  Array<Label> newLabels;
  Owned<HostAlphabet> alphabet = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  if (!alphabet || !newLabels.assign(ctx, legacyCodeUnits.count(), LabelNone)) return false;

  // Outputs come first, so that their labels equal their indices: entries {2, LabelNone, 0} give
  // map[2] = 0 and map[0] = 2, and label 1 has no text.
  for (u32 output = 0; output < order.entries.count(); output++) {
    const u16 entry = order.entries[output];
    Label label;
    if (entry == LabelNone) {
      label = alphabet->addReservedLabel(ctx);
      if (output == order.junkOutput) {
        alphabet->reservedLabel1 = label;
      } else if (output == order.dashOutput) {
        alphabet->dashClass = label;
      } else if (output == order.roundOutput) {
        alphabet->roundClass = label;
      } else if (output == order.gapOutput) {
        alphabet->reservedLabel2 = label;
      }
    } else {
      if (entry >= legacyCodeUnits.count()) return ctx.fail(ErrorBadFormat, entry);
      label = alphabet->addSymbol(ctx, wholeTextCursor(codeUnitText(ctx, legacyCodeUnits[entry])));
      newLabels[entry] = label;
    }
    if (label == LabelNone) return false;
    // Two outputs for one text would shift all labels after them.
    if (label != output) return ctx.fail(ErrorBadFormat, entry);
  }
  // Code units that no output refers to are added only now, so they cannot take an output's label.
  for (u32 entry = 0; entry < newLabels.count(); entry++) {
    if (newLabels[entry] != LabelNone) continue;
    newLabels[entry] = alphabet->addSymbol(ctx, wholeTextCursor(codeUnitText(ctx, legacyCodeUnits[entry])));
    if (newLabels[entry] == LabelNone) return false;
  }

  Owned<HostAlphabet> compact = newObjectWith<HostAlphabet>(ctx, HostAlphabet::compactId, alphabet.get(), 0u);
  if (!compact) return false;
  // Members and `map` change only here, after the last step that can fail.
  labelSet = std::move(compact);
  legacyCodeUnits.release();
  map = std::move(newLabels);
  return true;
}

constinit const ClassifierResource::Statics ClassifierResource::statics = {
    .unused0 = [](Context& ctx, Self*) -> Label { return ctx.fail(ErrorNotImplemented); },
    .unused1 = [](Context& ctx, Self*) -> i32 { return bool(ctx.fail(ErrorNotImplemented)); },
    .upgradeLegacyAlphabet = [](Context& ctx, Self* self, const LegacyAlphabetOrder* order, Array<Label>* map) -> i32 {
      return self->upgradeLegacyAlphabet(ctx, *order, *map);
    },
};
// Slots beyond the base stay null here; `classifierResourceMethods` fills them for members.
constinit const ClassifierResource::Methods ClassifierResource::table = {.base = resourceMethods<ClassifierResource>()};
constinit const InterfaceEntry ClassifierResource::interfaces[] = {
    {LabelList::interfaceId, &labelList<ClassifierResource>}, {}};

}  // namespace tavorine
