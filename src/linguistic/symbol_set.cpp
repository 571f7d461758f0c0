/*
 * Presents a wrapped resource in the labels of another alphabet. `init` builds a table from the
 * wrapped resource's labels to those of the given alphabet; from then on labels are replaced on
 * their way out, whether visited, asked for by state or listed in an expansion. When both sides
 * have the same alphabet, no table is made and labels pass unchanged. Operations that the method
 * table does not replace go straight to the wrapped resource.
 */
#include "linguistic/symbol_set.h"

#include "core/labels/text_services.h"
#include "core/unicode/utf8.h"
#include "families/labels.h"

namespace tavorine {

bool SymbolSet::init(Context& ctx, HostAlphabet* alphabet, LabeledResource* wrapped) {
  if (!alphabet) return ctx.fail(ErrorInvalidArgument);
  if (!SymbolSetResource::init(ctx, wrapped)) return false;
  const HostAlphabet* own = wrapped->resourceAlphabet(ctx);
  if (!own) return ctx.fail(ErrorNotReady, wrapped);
  alphabet_ = alphabet;
  isTranslating_ = own != alphabet;
  if (!isTranslating_) return true;
  // Hidden labels, which the loop skips, keep `LabelNone`.
  if (!labels_.assign(ctx, own->labelCount(ctx), LabelNone)) return false;
  for (u32 label = 0; label < labels_.count(); label++) {
    if (own->isHiddenLabel(ctx, Label(label))) continue;
    OwnedText text(ctx);
    if (!own->textOfLabel(ctx, Label(label), text)) return false;
    u32 end = 0;
    const i32 symbol = decodeUtf8(text.data, text.length, &end);
    // Only a text that is a single symbol can become a reserved label: for "ab", `end` is 1 and
    // the length 2, so the whole text is looked up in the alphabet instead.
    if (end == text.length) labels_[label] = reservedLabelOf(symbol);
    if (labels_[label] == LabelNone) labels_[label] = labelOfUtf8(ctx, *alphabet, text);
  }
  return true;
}

bool SymbolSet::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  struct Visit {
    const SymbolSet* self;
    VisitLabel visit;
    void* user;
  } translating = {this, visit, user};
  // Without captures, so that it converts to a plain function pointer; what it needs travels
  // through `user`.
  const VisitLabel visitTranslated = [](Context& context, Label label, void* data) -> i32 {
    const auto& [self, callback, callbackUser] = *static_cast<const Visit*>(data);
    return callback(context, self->translated(label), callbackUser);
  };
  return wrapped().forEachLabel(ctx, visitTranslated, &translating);
}

i32 SymbolSet::expandState(Context& ctx, ResourceExpansion* expansion) {
  const i32 count = wrapped().expandState(ctx, *expansion);
  if (expansion->labels && isTranslating_) {
    for (i32 i = 0; i < count; i++) expansion->labels[i] = translated(expansion->labels[i]);
  }
  return count;
}

u32 SymbolSet::resourceMemorySize(Context& ctx) const {
  const u32 size = SymbolSetResource::resourceMemorySize(ctx);
  // The parent has already counted its own part of the object, so only the difference in size is
  // added.
  return size == UnknownMemorySize ? size : size + labels_.memorySize() + u32(sizeof *this - sizeof(SymbolSetResource));
}

constinit const LabeledResource::Methods SymbolSet::table = [] {
  auto methods = forwardingMethods<SymbolSet>();
  methods.resourceAlphabet = slot<&SymbolSet::resourceAlphabet>;
  methods.forEachLabel = slot<&SymbolSet::forEachLabel>;
  methods.stateLabel = slot<&SymbolSet::stateLabel>;
  methods.expandState = slot<&SymbolSet::expandState>;
  return methods;
}();

}  // namespace tavorine
