// The host's own types, as far as the component uses them. Each names its type id, its fields, its method table and
// its static table, so that `statics<HostList>(ctx)` and `methodsOf(alphabet)` need no cast where they are used.
#pragma once

#include <array>
#include <span>

#include "tavorine/object_model.h"
#include "tavorine/streams.h"
#include "tavorine/text.h"

namespace tavorine {

/// The static table of a host type.
template <class T>
const typename T::Statics& statics(Context& ctx) {
  return *static_cast<const typename T::Statics*>(ctx.types->staticTableOf(ctx, T::typeId));
}

/// The method table of an object, typed by its family.
template <class T>
const typename T::Methods& methodsOf(const T& object) {
  return *reinterpret_cast<const typename T::Methods*>(object.methodTable);
}

// ---- containers ----

/// A list of shared objects; marks each in use while it holds it.
struct HostList : Object {
  static constexpr u32 typeId = 6;
  using Initialise = i32 (*)(Context&, Object*, i32 one, Class* elementClass);
  struct Statics {
    i32 (*find)(Context&, HostList*, const Object*);  ///< index or -1
    void* unused[2];
    i32 (*append)(Context&, HostList*, Object* const* objects, u32 count);  ///< all or nothing
    void* unusedToo;
    i32 (*remove)(Context&, HostList*, u32 position, u32 count);
  };
  Object** items;
  u32 count, capacity;
  Class* elementClass;
};

struct HostIterator : SharedObject {
  static constexpr u32 typeId = 8;
  struct Methods {
    ObjectMethods object;
    i32 (*isAtEnd)(Context&, HostIterator*);
    i32 (*next)(Context&, HostIterator*);
  };
};

/// Fixed-size items from large blocks, aligned to 8.
struct HostItemPool : Object {
  static constexpr u32 typeId = 9;
  using Initialise = i32 (*)(Context&, Object*, u32 itemBytes, u32 itemsPerBlock);
  struct Statics {
    void (*reset)(Context&, HostItemPool*, i32 keep);
    void* (*take)(Context&, HostItemPool*);  ///< zeroed
    void (*giveBack)(Context&, HostItemPool*, void* item);
  };
  void* state[5];
};

/// Byte strings to words. Entries stay valid as long as the map.
struct HostStringMap : Object {
  static constexpr u32 typeId = 40;
  struct Entry;
  struct Statics {
    Entry* (*findOrInsert)(Context&, HostStringMap*, const void* bytes, u32 length, u8* isNew);
    Entry* (*find)(Context&, HostStringMap*, const void* bytes, u32 length);
    void (*setValue)(Context&, Entry*, uintptr_t);
    uintptr_t (*getValue)(Context&, const Entry*);
  };
  void* state;
};

// ---- text ----

struct HostString {
  static constexpr u32 typeId = 36;
  enum CodecKind : u32 { Bytes = 1, Utf8 = 5, Utf16 = 13 };
  struct Statics {
    const TextCodec* (*defaultCodec)(Context&);
    const TextCodec* (*codec)(Context&, u32 kind);
  };
};

struct HostTextIterator : Object {
  static constexpr u32 typeId = 34;
  struct Statics {
    void* unused0;
    i32 (*fill)(Context&, HostTextIterator*, const TextCodec*, const void* bytes, u32 length);
    void* unused2[4];
    i32 (*startCursorToo)(Context&, const TextRef*, TextCursor*);
    void* unused7;
    i32 (*startCursor)(Context&, const TextRef*, TextCursor*);
    void* unused9[2];
    i32 (*decompose)(Context&, const TextRef*, i32 one, TextBuffer* out);  ///< canonical, in UTF-8; replaces `out`
    i32 (*compose)(Context&, const TextRef*, i32 one, TextBuffer* out);
  };
  TextBuffer text;  ///< UTF-8
};
static_assert(offsetof(HostTextIterator::Statics, startCursor) == 8 * sizeof(void*));
static_assert(offsetof(HostTextIterator::Statics, compose) == 12 * sizeof(void*));

struct HostTextEncoding : SharedObject {
  static constexpr u32 typeId = 101;
  struct Statics {
    void* unused[7];
    HostTextEncoding* (*defaultTextEncoding)(Context&, i32 one);
    void* unused8;
    const TextCodec* (*codecOfEncoding)(Context&, const HostTextEncoding*);
  };
  const TextCodec* codec;  ///< equal codecs mean equal encodings
};
static_assert(offsetof(HostTextEncoding::Statics, codecOfEncoding) == 9 * sizeof(void*));

struct HostByteSource : Object {
  static constexpr u32 typeId = 20;
  using Initialise = i32 (*)(Context&, Object*, const void* bytes, u32 length);  ///< 0xFFFFFFFF: up to the NUL
  const u8* data;
  u32 length, position;
};

struct HostByteSink : Object {
  static constexpr u32 typeId = 21;
  using Initialise = i32 (*)(Context&, Object*, void* bytes, u32 capacity);
  u8* data;
  u32 capacity, written;
};

struct HostTextDecoder : Object {
  static constexpr u32 typeId = 26;
  using Initialise = i32 (*)(Context&, Object*, HostByteSource*, HostTextEncoding*);
  using InitialiseWithCodec = i32 (*)(Context&, Object*, HostByteSource*, const TextCodec*);  ///< initialiser 5
  struct Statics {
    void* unused0;
    /// 1 with a code point or -1 (undecodable); 0 with ErrorEndOfInput at the end.
    i32 (*readCodePoint)(Context&, HostTextDecoder*, i32* codePoint);
    void* unused2[2];
    /// UTF-8 text of a caller; a length of 0xFFFFFFFF means up to the NUL.
    i32 (*decodeCallerText)(Context&, const char* text, u32 length, TextBuffer* out);
  };
  HostByteSource* source;
  const TextCodec* codec;
};

struct HostTextEncoder : Object {
  static constexpr u32 typeId = 27;
  using Initialise = i32 (*)(Context&, Object*, HostByteSink*, HostTextEncoding*);
  struct Statics {
    void* unused0;
    i32 (*encodeCodePoint)(Context&, HostTextEncoder*, i32 codePoint);  ///< whole or not at all
  };
  HostByteSink* sink;
  const TextCodec* codec;
};

// ---- alphabets and filter sets ----

/// How many bytes an alphabet, a filter set or a resource takes (u32).
inline constexpr u32 MemoryFootprintProperty = 0x00040002;

/// Numbers texts: labels 0 to N - 1. Types 42 (growable) and 43 (compact) share table and layout.
struct HostAlphabet : Object {
  static constexpr u32 growableId = 42, compactId = 43;
  using Initialise = i32 (*)(Context&, Object*, const HostAlphabet* source, u32 ignored);
  /// Lower case, upper case, upper case without accents.
  using CaseTriple = std::array<Label, 3>;
  struct Methods {
    ObjectMethods object;
    u32 (*labelCount)(Context&, const HostAlphabet*);
    Label (*addSymbol)(Context&, HostAlphabet*, const TextCursor*);
    Label (*addReservedLabel)(Context&, HostAlphabet*);
    Label (*labelOfText)(Context&, const HostAlphabet*, const TextCursor*);
    i32 (*textOfLabel)(Context&, const HostAlphabet*, Label, TextBuffer*);  ///< appends
    i32 (*isHiddenLabel)(Context&, const HostAlphabet*, Label);
    i32 (*mayTakeUnlabelledInk)(Context&, const HostAlphabet*, Label);
    i32 (*labelTest)(Context&, const HostAlphabet*, Label);
    void* unused10;
    i32 (*anyCaseVariants)(Context&, const HostAlphabet*);
    i32 (*labelPairOf)(Context&, const HostAlphabet*, Label, u32 set, Label out[3]);
    u32 (*hasLigatures)(Context&, const HostAlphabet*);
    i32 (*ligatureParts)(Context&, const HostAlphabet*, Label, Label out[4]);
    Label (*nextInRing)(Context&, const HostAlphabet*, Label);
    i32 (*hasPositionalForms)(Context&, const HostAlphabet*, Label);
    i32 (*countsAsText)(Context&, const HostAlphabet*, Label);
    /// The distinct triples of all case sets that relate labels; valid until a label is added.
    i32 (*caseTriples)(Context&, const HostAlphabet*, std::span<const CaseTriple>* out);
  };

  Label reservedLabel1, dashClass, roundClass, reservedLabel2;  ///< junk, dash, round and gap class
  Label lineBreakLabel, spaceLabel, markLabel;                  ///< U+000A, U+0020, U+00A0
  Label labelRangeA[2], labelRangeB[2];                         ///< first and last; empty when first > last
  u8 marker;                                                    ///< free for the owner, stored
  void* state;                                                  ///< the host's

  u32 labelCount(Context& ctx) const { return methodsOf(*this).labelCount(ctx, this); }
  Label addSymbol(Context& ctx, const TextCursor& text) { return methodsOf(*this).addSymbol(ctx, this, &text); }
  Label addReservedLabel(Context& ctx) { return methodsOf(*this).addReservedLabel(ctx, this); }
  Label labelOfText(Context& ctx, const TextCursor& text) const {
    return methodsOf(*this).labelOfText(ctx, this, &text);
  }
  bool textOfLabel(Context& ctx, Label label, TextBuffer& out) const {
    return methodsOf(*this).textOfLabel(ctx, this, label, &out) != 0;
  }
  bool isHiddenLabel(Context& ctx, Label label) const { return methodsOf(*this).isHiddenLabel(ctx, this, label) != 0; }
  bool mayTakeUnlabelledInk(Context& ctx, Label label) const {
    return methodsOf(*this).mayTakeUnlabelledInk(ctx, this, label) != 0;
  }
  bool labelTest(Context& ctx, Label label) const { return methodsOf(*this).labelTest(ctx, this, label) != 0; }
  bool anyCaseVariants(Context& ctx) const { return methodsOf(*this).anyCaseVariants(ctx, this) != 0; }
  bool labelPairOf(Context& ctx, Label label, u32 set, Label out[3]) const {
    return methodsOf(*this).labelPairOf(ctx, this, label, set, out) != 0;
  }
  bool hasLigatures(Context& ctx) const { return methodsOf(*this).hasLigatures(ctx, this) != 0; }
  bool ligatureParts(Context& ctx, Label label, Label out[4]) const {
    return methodsOf(*this).ligatureParts(ctx, this, label, out) != 0;
  }
  Label nextInRing(Context& ctx, Label label) const { return methodsOf(*this).nextInRing(ctx, this, label); }
  bool hasPositionalForms(Context& ctx, Label label) const {
    return methodsOf(*this).hasPositionalForms(ctx, this, label) != 0;
  }
  bool countsAsText(Context& ctx, Label label) const { return methodsOf(*this).countsAsText(ctx, this, label) != 0; }
  bool caseTriples(Context& ctx, std::span<const CaseTriple>& out) const {
    return methodsOf(*this).caseTriples(ctx, this, &out) != 0;
  }
};
static_assert(offsetof(HostAlphabet::Methods, countsAsText) == 17 * sizeof(void*));

/// Labels never pass this number, so that the three virtual labels and the reserved ones stay free.
inline constexpr u32 MaximumLabelCount = 65504;

/// Which texts a recognizer may produce. Marked means allowed; a new set has everything marked.
struct HostFilterSet : SharedObject {
  static constexpr u32 typeId = 48, editableId = 49, compactId = 50;
  using Initialise = i32 (*)(Context&, Object*, const HostFilterSet* source);
  struct Methods {
    ObjectMethods object;
    void* unused2;
    i32 (*isMarked)(Context&, const HostFilterSet*, const TextCursor*);
    i32 (*markAll)(Context&, HostFilterSet*);  ///< this and the next three are null in the compact form
    i32 (*mark)(Context&, HostFilterSet*, const TextCursor*);
    i32 (*unmarkAll)(Context&, HostFilterSet*);
    i32 (*unmark)(Context&, HostFilterSet*, const TextCursor*);
  };
  enum MaskMode : u32 { Set, And, Xor, Remove, Without };
  struct Statics {
    /// 0 only when the alphabet has visible labels besides the separators and the set allows none of them.
    i32 (*verdict)(Context&, const HostFilterSet*, const HostAlphabet*);
    i32 (*fillMask)(Context&, const HostFilterSet*, const HostAlphabet*, u32 mode, u8* mask);
  };
  u8 baseState;
  void* state;
};
static_assert(offsetof(HostFilterSet::Methods, unmark) == 7 * sizeof(void*));

// ---- recognizers and ink ----

/// The first part of every ink recognizer. It records the user's input and delivers it to the current target. Its class
/// must answer the interface `ChangeNotification`, which the first run calls.
struct HostRecognizerRoot : SharedObject {
  static constexpr u32 typeId = 31;
  struct Statics {
    i32 (*setTarget)(Context&, HostRecognizerRoot*, Object* target);
    void* unused1;
    i32 (*noteInstance)(Context&, Object*, i32 one);
    i32 (*setFlag)(Context&, HostRecognizerRoot*, u32 flag);
    i32 (*startTarget)(Context&, HostRecognizerRoot*);  ///< resets a fresh target and tells it the mode flags
    i32 (*deliver)(Context&, HostRecognizerRoot*);
    i32 (*inputState)(Context&, HostRecognizerRoot*, u32* newInput, u32* hasRun);
  };
  /// Every recognizer's own table begins so; the host calls slot 4 to empty the recognizer's input.
  struct Methods {
    ObjectMethods object;
    void* unused[2];
    i32 (*resetInput)(Context&, HostRecognizerRoot*, i32 keep);
  };
  Object* target;
  u32 settingA, settingB;
  void* state;
};

/// Interface 163: a setting that matters for the input changed.
struct ChangeNotification {
  static constexpr u32 interfaceId = 163;
  i32 (*changed)(Context&, Object*, i32 one);
};

/// Type 52: takes ink over and gives its handle.
struct HostInkStore {
  static constexpr u32 typeId = 52;
  struct Statics {
    u32 (*store)(Context&, Object* ink, u32 value, u8 flag);
  };
};

/// Interface 165: reading stored ink.
struct HostInkReader {
  static constexpr u32 interfaceId = 165;
  void* unused0;
  i32 (*strokeCount)(Context&, Object*);
  i32 (*pointCount)(Context&, Object*, i32 stroke);
  i32 (*readX)(Context&, Object*, i32 stroke, i32 first, i32 count, f32* out);
  i32 (*readY)(Context&, Object*, i32 stroke, i32 first, i32 count, f32* out);
};

/// Marker and ink types that are only told apart by their class.
inline constexpr u32 HostInkInputId = 103, HostFloatInkId = 104, HostInt16InkId = 106, HostMixedInputId = 107,
                     HostInputRecorderId = 108;

/// Takes input through the tables of ink_input.h and plays it back. Recognizers make one for their second run.
struct HostInputRecorder : SharedObject {
  static constexpr u32 typeId = HostInputRecorderId;
  struct Methods {
    ObjectMethods object;
    void* unused[8];
    i32 (*replay)(Context&, HostInputRecorder*, Object* recognizer, u32 zero, u32 zeroToo);
  };
  void* state;
};
static_assert(offsetof(HostInputRecorder::Methods, replay) == 10 * sizeof(void*));

// ---- small interfaces ----

/// A host progress callback: (progress, scale, user). 0 cancels.
using Progress = i32 (*)(i32 progress, i32 scale, void* user);

/// Interface 164.
struct SingleRunInterface {
  static constexpr u32 interfaceId = 164;
  i32 (*run)(Context&, Object*, Progress, void* user);
};

/// Interface 152.
struct ResourceContainer {
  static constexpr u32 interfaceId = 152;
  i32 (*add)(Context&, Object*, Object* resource);
  i32 (*remove)(Context&, Object*, Object* resource);
  u32 (*count)(Context&, Object*);
  Object* (*get)(Context&, Object*, u32 index);
};

/// Interface 153: an object's consent to be attached.
struct AttachableInterface {
  static constexpr u32 interfaceId = 153;
  i32 (*isReady)(Context&, Object*);
  i32 (*compile)(Context&, Object*, Progress, void* user);
  i32 (*reopen)(Context&, Object*);
};

/// Interface 30.
struct RecognitionModeInterface {
  static constexpr u32 interfaceId = 30;
  i32 (*setRecognitionMode)(Context&, Object*, u32 flags);
  i32 (*endSection)(Context&, Object*);
  Object* (*modeInkProcessor)(Context&, Object*);  ///< may be missing
  u32 (*recognitionMode)(Context&, Object*);
};

/// Interface 150: iterators answer it without a table.
inline constexpr u32 HostIteratorInterfaceId = 150;

}  // namespace tavorine
