/*
 * Opens readers on memory, a source function or an archive, and rebuilds stored objects from them.
 * `readObject` checks the block's header before consuming it, creates the object by its stored
 * type and lets the object's own `load` read the rest through the same reader, which may lead to
 * nested calls. The shared `ByteInput` holds the open blocks and the nesting depth.
 */
#include "host/runtime/stream_reader.h"

#include "host/runtime/memory.h"

namespace tavorine::runtime {

static_assert(sizeof(Reader) == sizeof(StreamReader));

namespace {

/// The class of a stored object, if one can be made of it.
Class* storableClass(Context& ctx, u32 typeId, const Persistable** operations) {
  Class* type = ctx.classOf(typeId);
  // Abstract kinds are refused here. `AnsweredWithoutTable` is a marker and must not be used as a
  // table. `operations` is set on success alone.
  if (!type || ctx.types->descriptorOfClass(ctx, type)->kind != KindConcrete) return nullptr;
  const void* table = ctx.types->queryInterface(ctx, type, Persistable::interfaceId);
  if (!table || table == AnsweredWithoutTable) return nullptr;
  *operations = static_cast<const Persistable*>(table);
  return type;
}

template <class MakeInput>
StreamReader* open(Context& ctx, MakeInput&& makeInput) {
  // The input is made inside the guard, so running out of memory there gives null too.
  return orOutOfMemory([&]() -> StreamReader* { return create<Reader>(ctx, makeInput()).give(); });
}

}  // namespace

bool Reader::init(Context& ctx) {
  return orOutOfMemory([&] { return init(ctx, inputFromMemory(nullptr, 0, false)); });
}

bool Reader::init(Context&, std::unique_ptr<ByteInput> input) {
  // The reader owns the input from now on and deletes it in `destroy`.
  stream = input.release();
  return true;
}

bool Reader::readBlockHeader(Context& ctx, u16* tag, u16* version) {
  BlockHeader header;
  if (!input().read(ctx, &header, sizeof header)) return false;
  if (tag) *tag = header.tag;
  if (version) *version = header.version;
  // Opening a block may throw for lack of memory, which must not reach the component.
  return orOutOfMemory([&] {
    input().openBlock(ctx, header.size);
    return true;
  });
}

bool Reader::peekHeader(Context& ctx, u16* tag, u16* version, u32* size) {
  BlockHeader header{};
  // A source is asked for no more than the caller wants to see.
  const u32 wanted = size ? sizeof header : version ? offsetof(BlockHeader, size) : offsetof(BlockHeader, version);
  const u32 got = input().peek(ctx, &header, wanted);
  // A field that is not completely there reads as 0, and the call still succeeds; callers see a
  // missing block by its tag.
  if (tag) *tag = got < offsetof(BlockHeader, version) ? 0 : header.tag;
  if (version) *version = got < offsetof(BlockHeader, size) ? 0 : header.version;
  if (size) *size = got < sizeof header ? 0 : header.size;
  return true;
}

Object* Reader::readObject(Context& ctx) {
  ByteInput& from = input();
  const size_t blocksAround = from.openBlocks();
  u16 tag, version;
  u32 size;
  peekHeader(ctx, &tag, &version, &size);
  ObjectHeader header;
  // Loaders trust that an object's block is as long as it says.
  if (tag != NestedObjectTag || size < sizeof header || from.objectDepth == MaximumObjectDepth ||
      !from.has(ctx, sizeof(BlockHeader) + u64(size))) {
    return ctx.fail(ErrorBadFormat);
  }
  if (!readBlockHeader(ctx, nullptr, nullptr)) return nullptr;

  Owned<Object> object;
  const Persistable* operations;
  if (from.read(ctx, &header, sizeof header)) {
    // `operations` is set whenever an object is made. A type that is known but not storable is
    // told apart from one that no loaded component knows, for which the user gets a reason in
    // words.
    if (Class* type = storableClass(ctx, header.typeId, &operations)) {
      object = Owned<Object>(ctx, ctx.types->newObject(ctx, type));
    } else if (ctx.classOf(header.typeId)) {
      ctx.fail(ErrorBadFormat, header.typeId);
    } else {
      failBecause(ctx, ErrorBadFormat, "no component is loaded that knows such objects", header.typeId);
    }
  }
  if (object) {
    from.objectDepth++;
    const bool loaded = operations->load(ctx, object.get(), this, version) != 0;
    from.objectDepth--;
    // The object may have left blocks of its own open.
    from.forgetBlocks(blocksAround + 1);
    // With two blocks around, the object's own is the third: `load` may leave five open, three are
    // kept and `endBlock` closes the third. If either step fails, `object` still owns the new
    // object and releases it.
    if (loaded && endBlock(ctx)) return object.give();
  }
  from.forgetBlocks(blocksAround);
  return nullptr;
}

constinit const StreamReader::Statics Reader::statics = {
    .readBlockHeader = slot<&Reader::readBlockHeader>,
    .peekHeader = slot<&Reader::peekHeader>,
    .endBlock = slot<&Reader::endBlock>,
    .readObject = slot<&Reader::readObject>,
    .openMemory = [](Context& ctx, const void* bytes, u64 length) -> StreamReader* {
      if (!ctx.isReadable(bytes, length)) return ctx.fail(ErrorBadBuffer, bytes);
      return open(ctx, [&] { return inputFromMemory(bytes, length, false); });
    },
    .openSource = [](Context& ctx, SourceFunction source, void* user) -> StreamReader* {
      if (!source) return ctx.fail(ErrorInvalidArgument);
      return open(ctx, [&] { return inputFromSource(source, user); });
    },
    .openArchive = [](Context& ctx, ArchiveStream* archive) -> StreamReader* {
      if (!archive) return ctx.fail(ErrorInvalidArgument);
      return open(ctx, [&] { return inputFromArchive(ctx, archive); });
    },
};

// The reader lasts just for this call. With `resident`, the bytes must stay in place as long as
// the object lives.
Object* loadObject(Context& ctx, std::span<const u8> bytes, bool resident) {
  const Owned<StreamReader> reader(ctx,
                                   open(ctx, [&] { return inputFromMemory(bytes.data(), bytes.size(), resident); }));
  return reader ? Reader::statics.readObject(ctx, reader.get()) : nullptr;
}

}  // namespace tavorine::runtime
