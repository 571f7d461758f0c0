// Streams: all numbers are little-endian, blocks nest, reading stays inside the innermost one, and padding goes by the
// position from where the stream was opened.
//
// Block headers, alphabets and filter sets are stored by the host. A host that is to load the shipped models must
// give them the same forms; `host/runtime/` in the sources shows these.
#pragma once

#include "tavorine/object_model.h"

namespace tavorine {

struct ByteStream {
  struct Methods {
    ObjectMethods object;
    u64 (*position)(Context&, ByteStream*);
    u64 (*bytesLeft)(Context&, ByteStream*);  ///< in the innermost open block; all ones when unknown
    /// Reads or writes, all or nothing. The element size is 1, 2, 4 or 8.
    i32 (*transfer)(Context&, ByteStream*, void* buffer, u32 elementSize, size_t count);
    i32 (*skip)(Context&, ByteStream*, u32 elementSize, size_t count);  ///< writes zeros when writing
    u32 (*paddingFor)(Context&, ByteStream*, u32 multiple);
    /// The next byte's address on a resident stream, whose bytes outlive every object loaded from them; else null.
    const u8* (*currentAddress)(Context&, ByteStream*, u32 zero, u32 zeroToo);
  };
  const Methods* methods;

  u64 position(Context& ctx) { return methods->position(ctx, this); }
  u64 bytesLeft(Context& ctx) { return methods->bytesLeft(ctx, this); }
  bool transfer(Context& ctx, void* buffer, u32 elementSize, size_t count) {
    return methods->transfer(ctx, this, buffer, elementSize, count) != 0;
  }
  bool skip(Context& ctx, size_t bytes) { return methods->skip(ctx, this, 1, bytes) != 0; }
  bool align(Context& ctx, u32 multiple) { return skip(ctx, methods->paddingFor(ctx, this, multiple)); }
  const u8* currentAddress(Context& ctx) { return methods->currentAddress(ctx, this, 0, 0); }
};

/// The random-access stream on which an archive lives.
struct ArchiveStream {
  enum Origin : u32 { FromStart, FromCurrent, FromEnd };
  struct Methods {
    ObjectMethods object;
    u64 (*position)(Context&, ArchiveStream*);
    i32 (*seek)(Context&, ArchiveStream*, u64 offset, u32 origin);
    u32 (*read)(Context&, ArchiveStream*, void* buffer, u32 count);         ///< the count read
    u32 (*write)(Context&, ArchiveStream*, const void* buffer, u32 count);  ///< the count written
    i32 (*flush)(Context&, ArchiveStream*);
  };
  const Methods* methods;
};

struct StreamReader : Object {
  static constexpr u32 typeId = 15;
  struct Statics {
    i32 (*readBlockHeader)(Context&, StreamReader*, u16* tag, u16* version);
    /// Consumes nothing; null pointers are allowed and fields beyond the data become 0.
    i32 (*peekHeader)(Context&, StreamReader*, u16* tag, u16* version, u32* size);
    i32 (*endBlock)(Context&, StreamReader*);
    Object* (*readObject)(Context&, StreamReader*);
    StreamReader* (*openMemory)(Context&, const void* bytes, u64 length);
    StreamReader* (*openSource)(Context&, u32 (*read)(void* buffer, u32 count, void* user), void* user);
    StreamReader* (*openArchive)(Context&, ArchiveStream*);
  };
  ByteStream* stream;
};

struct StreamWriter : Object {
  static constexpr u32 typeId = 16;
  struct Statics {
    i32 (*beginBlock)(Context&, StreamWriter*, u16 tag, u16 version, u32 size);
    i32 (*endBlock)(Context&, StreamWriter*);
    i32 (*flush)(Context&, StreamWriter*);
    i32 (*writeObject)(Context&, StreamWriter*, Object*);
    i32 (*writeU8)(Context&, StreamWriter*, u8);
    i32 (*writeU16)(Context&, StreamWriter*, u16);
    i32 (*writeU32)(Context&, StreamWriter*, u32);
    i32 (*writeU64)(Context&, StreamWriter*, u64);
    i32 (*writeF32)(Context&, StreamWriter*, f32);
    StreamWriter* (*openSink)(Context&, u32 (*write)(const void*, u32 count, void* user), void* user, u32 option);
    StreamWriter* (*openArchive)(Context&, ArchiveStream*, u32 option);
  };
  ByteStream* stream;
  u32 option;  ///< bit 2: packed lexicon graphs, as resident streams need; from bit 3 on their page size in bytes
};

/// Interface 17: what can be stored. `writeObject` always asks for the size before it saves. That may be more than
/// `save` writes, so a block's size must be set at its end.
struct Persistable {
  static constexpr u32 interfaceId = 17;
  i32 (*load)(Context&, Object*, StreamReader*, u32 storedVersion);
  u32 (*version)(Context&);
  i32 (*addSerializedSize)(Context&, Object*, u32 version, u32* total);
  i32 (*save)(Context&, Object*, StreamWriter*);
};

/// The tag of a nested object's block header; type id and a zero word follow it.
inline constexpr u16 NestedObjectTag = 0xFE0B;

}  // namespace tavorine
