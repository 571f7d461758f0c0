// An alphabet that is stored as a part of its owner: its type and version come first, and no header stands around it.
#pragma once

#include "core/object/stored_form.h"

namespace tavorine {

template <class Form>
bool storedAlphabet(Form& form, Owned<HostAlphabet>& alphabet) {
  Context& ctx = form.ctx;
  u32 typeId = 0;
  u16 version = 0;
  if constexpr (!Form::reading) {
    if (!alphabet) return ctx.fail(ErrorNotReady);
    typeId = ctx.types->descriptorOfClass(ctx, alphabet->methodTable->getClass(ctx, alphabet.get()))->typeId;
    version = u16(interfaceOf<Persistable>(ctx, alphabet.get())->version(ctx));
  }
  if (!form.number(typeId) || !form.number(version)) return false;
  if constexpr (Form::reading) {
    if (typeId != HostAlphabet::growableId && typeId != HostAlphabet::compactId)
      return ctx.fail(ErrorBadFormat, typeId);
    alphabet = newObject<HostAlphabet>(ctx, typeId);
    if (!alphabet) return false;
  }
  return form.body(*alphabet, version);
}

}  // namespace tavorine
