/*
 * Keeps an alphabet of keys and, under the same numbers, the feature vectors stored for each key.
 * Vectors are added on a growable alphabet; the sizing pass turns it into the compact kind, which
 * the writing pass then demands. Streams before version 512 name their keys by code unit, and an
 * alphabet is made of these after the entries are read. Entries hold plain pointers to memory of
 * the context's environment, which releaseEntries gives back.
 */
#include "resources/keyed_object_table.h"

#include <algorithm>

#include "core/labels/text_services.h"

namespace tavorine {

namespace {

constexpr u32 OldestTableId = TypeId::QuickFeatureStage;
constexpr u16 OldestVectorLength = 210;
/// Stands for a key without text where older streams name keys by code unit.
constexpr u16 ReservedKey = 0x001A;

}  // namespace

bool KeyedObjectTable::init(Context&, const Parameters* parameters) {
  if (parameters) {
    id = parameters->id;
    vectorLength = parameters->vectorLength;
  }
  return true;
}

Label KeyedObjectTable::findKeyIndex(Context& ctx, std::string_view text) const {
  if (!alphabet_) return LabelNone;
  // All three bars are looked up as a hyphen, so they share its vectors.
  const bool isBar = text == "_" || text == "\U000F0002" || text == "\U000F0003";
  return labelOfUtf8(ctx, *alphabet_, isBar ? "-" : text);
}

// ---- building ----

bool KeyedObjectTable::convertAlphabet(Context& ctx, u32 wantedId) {
  if (alphabet_ && ctx.isInstanceOf(alphabet_.get(), wantedId)) return true;
  // The new alphabet is complete before the old one is replaced, so a failure leaves the table as
  // it was.
  Owned<HostAlphabet> converted = alphabet_ ? newObjectWith<HostAlphabet>(ctx, wantedId, alphabet_.get(), 1u)
                                            : newObject<HostAlphabet>(ctx, wantedId);
  if (!converted) return false;
  alphabet_ = std::move(converted);
  return true;
}

bool KeyedObjectTable::addKeyVector(Context& ctx, std::string_view text, const u16* vector) {
  if (vectorLength == 0) return ctx.fail(ErrorNotReady, this);
  // Room for a new key's entry comes first, so that no key is ever without one.
  if (!convertAlphabet(ctx, HostAlphabet::growableId) || !reserveEntries(ctx, entries_.count() + 1)) return false;
  const Label key = alphabet_->addSymbol(ctx, wholeTextCursor(utf8Text(ctx, text)));
  if (key == LabelNone) return false;
  // A label equal to the number of entries is a new key; a smaller one has its entry already and
  // gets a further vector. With 3 entries, label 3 is new and label 1 is not. Room was reserved
  // above, so appending needs no check.
  if (key == entries_.count()) entries_.appendReserved(KeyedEntry{.position = key});
  u16* copy = appendVector(ctx, entries_[key]);
  if (!copy) return false;
  std::copy_n(vector, vectorLength, copy);
  return true;
}

bool KeyedObjectTable::reserveVectors(Context& ctx, KeyedEntry& entry, u32 count) {
  if (count <= u32(entry.vectorCapacity)) return true;
  void* vectors = ctx.environment->reallocate(ctx, entry.vectors, sizeof(u16*), count);
  // The entry keeps its old pointer and capacity until the larger block is there.
  if (!vectors) return false;
  entry.vectors = static_cast<u16**>(vectors);
  entry.vectorCapacity = i32(count);
  return true;
}

u16* KeyedObjectTable::appendVector(Context& ctx, KeyedEntry& entry) {
  if (!reserveVectors(ctx, entry, u32(entry.vectorCount) + 1)) return nullptr;
  auto* vector = static_cast<u16*>(ctx.environment->allocate(ctx, sizeof(u16), vectorLength));
  // The count rises only once the vector exists, so releaseEntries never meets a slot that was not
  // filled.
  if (vector) entry.vectors[entry.vectorCount++] = vector;
  return vector;
}

void KeyedObjectTable::releaseEntries(Context& ctx) {
  for (KeyedEntry& entry : entries_) {
    // The vectors go before the block that holds their addresses.
    for (i32 i = 0; i < entry.vectorCount; i++) ctx.environment->freeMemory(ctx, entry.vectors[i]);
    ctx.environment->freeMemory(ctx, entry.vectors);
  }
  entries_.release();
}

// ---- stored form ----

/// Streams before version 260 have settings around the vector length that nobody needs any more.
bool KeyedObjectTable::readOldHeader(FormReader& form) {
  if (form.version >= 260) return form.number(id) && form.number(vectorLength);
  ByteStream* stream = form.reader->stream;
  id = OldestTableId;
  vectorLength = OldestVectorLength;
  // Up to version 257 the length is fixed at 210; versions 258 and 259 store it between the two
  // skipped stretches.
  return stream->skip(form.ctx, 7) && (form.version <= 257 || form.number(vectorLength)) && stream->skip(form.ctx, 6);
}

template <class Form>
bool KeyedObjectTable::storedEntry(Form& form, KeyedEntry& entry) {
  if (!form.number(form.version >= 512 ? entry.position : entry.key)) return false;
  if constexpr (Form::reading) {
    // A stream of version 258 has 12 bytes to pass over here, one of version 256 has 8.
    const u32 unusedWords = form.version >= 260 ? 0 : form.version >= 257 ? 3 : 2;
    if (!form.reader->stream->skip(form.ctx, 4 * unusedWords)) return false;
  }
  i32 count = entry.vectorCount;
  if (!form.number(count)) return false;
  if constexpr (Form::reading) {
    // The size in the stream, not in memory: a vector of 210 values takes 420 bytes from version
    // 260 on and 210 before. A count that the stream cannot hold is thus refused before memory is
    // reserved for it.
    const u32 vectorSize = vectorLength * (form.version >= 260 ? 2 : 1);
    if (count < 0 || (count > 0 && vectorSize == 0) || !form.canHold(u32(count), vectorSize)) {
      return form.ctx.fail(ErrorBadFormat, u32(count));
    }
    // Reserving all at once keeps appendVector from growing the block for each vector.
    if (!reserveVectors(form.ctx, entry, u32(count))) return false;
  }
  for (i32 i = 0; i < count; i++) {
    u16* vector = Form::reading ? appendVector(form.ctx, entry) : entry.vectors[i];
    if (!vector) return false;
    if (form.version >= 260) {
      if (!form.values(std::span(vector, vectorLength))) return false;
      continue;
    }
    for (u32 k = 0; k < vectorLength; k++) {
      // Older values are signed bytes and keep their sign when widened: the byte 0xFF is -1 and
      // becomes 0xFFFF.
      i16 value = 0;
      if (!form.template numberAs<i8>(value)) return false;
      vector[k] = u16(value);
    }
  }
  return true;
}

template <class Form>
bool KeyedObjectTable::storedForm(Form& form) {
  Context& ctx = form.ctx;
  if constexpr (Form::reading) {
    // Reading replaces whatever the table held, so the old vectors are freed before the entries
    // are resized.
    releaseEntries(ctx);
    alphabet_.reset();
  }
  if constexpr (std::is_same_v<Form, FormSizer>) {
    if (!alphabet_) return ctx.fail(ErrorNotReady, this);
    // Asking for the size changes the table: its alphabet becomes compact, and the next
    // addKeyVector makes it growable again.
    if (!convertAlphabet(ctx, HostAlphabet::compactId)) return false;
  } else if constexpr (!Form::reading) {
    // The host asks for the size first.
    if (!alphabet_ || !ctx.isInstanceOf(alphabet_.get(), HostAlphabet::compactId)) return ctx.fail(ErrorNotReady, this);
  }

  u32 count = entries_.count();
  if (form.version >= 512) {
    if (!form.number(id) || !storedAlphabet(form, alphabet_) || !form.number(vectorLength)) return false;
    // These streams carry no count of entries; there is one for each label of the alphabet, which
    // must therefore come first.
    count = alphabet_->labelCount(ctx);
  } else if constexpr (Form::reading) {
    if (!readOldHeader(form) || !form.template numberAs<u16>(count)) return false;
  }
  if (Form::reading && !entries_.resize(ctx, count)) return false;
  for (u32 i = 0; i < count; i++) {
    // Streams before version 512 store a key in place of the position, so this is where their
    // entries get one.
    if (Form::reading) entries_[i].position = u16(i);
    if (!storedEntry(form, entries_[i])) return false;
  }
  if constexpr (Form::reading) return form.version >= 512 || makeAlphabetOfKeys(ctx);
  return true;
}

/// Keys that make no alphabet leave an empty table: the owner goes on without examples.
bool KeyedObjectTable::makeAlphabetOfKeys(Context& ctx) {
  // Built aside and moved in at the end, so that alphabet_ stays empty if the keys turn out not to
  // fit.
  Owned<HostAlphabet> keys = newObject<HostAlphabet>(ctx, HostAlphabet::growableId);
  if (!keys) return false;
  for (u32 i = 0; i < entries_.count(); i++) {
    const u16 unit = entries_[i].key;
    const bool isSurrogate = unit >= 0xD800 && unit < 0xE000;
    Label key = LabelNone;
    // Surrogates and keys past the maximum keep LabelNone and so fail the comparison below.
    if (!isSurrogate && i < MaximumLabelCount) {
      key = unit == ReservedKey ? keys->addReservedLabel(ctx)
                                : keys->addSymbol(ctx, wholeTextCursor(codeUnitText(ctx, unit)));
      if (key == LabelNone) return false;
    }
    // Entries are found by label, so key i has to become label i. If the third key came back as
    // label 0, its vectors would be out of step, and the table is emptied; loading still succeeds.
    if (key != i) {
      releaseEntries(ctx);
      return true;
    }
  }
  alphabet_ = std::move(keys);
  return true;
}

// A load that broke off may leave some entries filled, so all of them are dropped together with
// the alphabet.
bool KeyedObjectTable::finishLoading(Context& ctx, bool complete) {
  if (complete) return true;
  releaseEntries(ctx);
  alphabet_.reset();
  return false;
}

// ---- tables ----

static std::string_view viewOf(const TextBuffer& text) {
  // The view borrows the buffer's bytes and takes its length from the buffer, so no terminator is
  // needed.
  return {reinterpret_cast<const char*>(text.data), text.length};
}

constinit const KeyedObjectTable::Statics KeyedObjectTable::statics = {
    .findKeyIndex = [](Context& ctx, KeyedObjectTable* self,
                       const TextBuffer* text) { return self->findKeyIndex(ctx, viewOf(*text)); },
    .reserveEntries = slot<&KeyedObjectTable::reserveEntries>,
    .addKeyVector = [](Context& ctx, KeyedObjectTable* self, const TextBuffer* text, const u16* vector) -> i32 {
      return self->addKeyVector(ctx, viewOf(*text), vector);
    },
};
constinit const InterfaceEntry KeyedObjectTable::interfaces[] = {
    {Persistable::interfaceId, &persistable<KeyedObjectTable>},
    {LabelList::interfaceId, &labelList<KeyedObjectTable>},
    {}};

}  // namespace tavorine
