/*
 * Writes blocks, numbers and nested objects to a sink function or an archive. A block's size
 * stands before its content but is known only at its end, so `ByteOutput` collects everything in
 * `waiting_` while any block is open, with the start of each in `blocks_`. Closing the outermost
 * block hands the bytes on in one go; outside blocks they pass straight through. `Writer` builds
 * on this: an object that fails to save is cut off again before it leaves the buffer.
 */
#include "host/runtime/stream_writer.h"

#include <algorithm>
#include <cstring>

#include "host/runtime/memory.h"
#include "host/runtime/stream_reader.h"

namespace tavorine::runtime {

static_assert(sizeof(Writer) == sizeof(StreamWriter));

namespace {

ByteOutput& outputOf(ByteStream* stream) {
  return *static_cast<ByteOutput*>(stream);
}

// Lets an output stand in where a `ByteStream` is expected. `transfer` takes bytes from the
// caller, `skip` writes zeros, and there is no address to give, since nothing can be read back.
// Sizes are multiplied in 64 bits.
constexpr ByteStream::Methods outputMethods = {
    .object = {.destroy = [](Context&, Object*) {},
               .getClass = [](Context&, const Object*) -> Class* { return nullptr; }},
    .position = [](Context& ctx, ByteStream* stream) { return outputOf(stream).position(ctx); },
    .bytesLeft = [](Context&, ByteStream*) { return Unknown; },
    .transfer = [](Context& ctx, ByteStream* stream, void* from, u32 elementSize, size_t count) -> i32 {
      return outputOf(stream).write(ctx, from, u64(count) * elementSize);
    },
    .skip = [](Context& ctx, ByteStream* stream, u32 elementSize, size_t count) -> i32 {
      return outputOf(stream).writeZeros(ctx, u64(count) * elementSize);
    },
    .paddingFor = [](Context& ctx, ByteStream* stream,
                     u32 multiple) { return paddingAt(outputOf(stream).position(ctx), multiple); },
    .currentAddress = [](Context&, ByteStream*, u32, u32) -> const u8* { return nullptr; },
};

}  // namespace

// ---- the stream ----

ByteOutput::ByteOutput(SinkFunction sink, void* user) : sink_(sink), user_(user) {
  methods = &outputMethods;
}

ByteOutput::ByteOutput(Context& ctx, ArchiveStream* archive)
    : archive_(archive), origin_(archive->methods->position(ctx, archive)) {
  methods = &outputMethods;
}

u64 ByteOutput::position(Context& ctx) const {
  // If the archive began at 100 and is at 140 now, with 12 bytes waiting, the position is 52.
  return waiting_.size() + (archive_ ? archive_->methods->position(ctx, archive_) - origin_ : handedOn_);
}

bool ByteOutput::write(Context& ctx, const void* from, u64 bytes) {
  if (blocks_.empty()) return handOn(ctx, from, bytes);
  return orOutOfMemory([&] {
    const auto* first = static_cast<const u8*>(from);
    waiting_.insert(waiting_.end(), first, first + bytes);
    return true;
  });
}

bool ByteOutput::writeZeros(Context& ctx, u64 bytes) {
  static constexpr u8 zeros[4096] = {};
  // 10000 zeros go out as 4096, 4096 and 1808.
  for (; bytes > sizeof zeros; bytes -= sizeof zeros) {
    if (!write(ctx, zeros, sizeof zeros)) return false;
  }
  return write(ctx, zeros, bytes);
}

bool ByteOutput::flush(Context& ctx) {
  // Bytes of an open block keep waiting. A sink has nothing to flush, so for it this succeeds at
  // once.
  return !archive_ || archive_->methods->flush(ctx, archive_) != 0;
}

bool ByteOutput::beginBlock(Context&, const BlockHeader& header) {
  return orOutOfMemory([&] {
    const auto* bytes = reinterpret_cast<const u8*>(&header);
    // Room for the offset is made first: a failing `push_back` after the insert would leave a
    // header in the buffer that belongs to no block.
    blocks_.reserve(blocks_.size() + 1);
    waiting_.insert(waiting_.end(), bytes, bytes + sizeof header);
    // An offset, not a pointer, as `waiting_` moves when it grows.
    blocks_.push_back(waiting_.size() - sizeof header);
    return true;
  });
}

bool ByteOutput::endBlock(Context& ctx) {
  if (blocks_.empty()) return ctx.fail(ErrorInvalidOperation);
  const size_t header = blocks_.back();
  // A header at 20 in a buffer of 60 bytes gives a length of 40 less the header's own size. Inner
  // blocks count with their headers.
  const u64 length = waiting_.size() - header - sizeof(BlockHeader);
  if (length > UINT32_MAX) {
    // The block that is too long is removed whole, while those around it stay open and intact.
    dropBlocks(blocks_.size() - 1);
    return ctx.fail(ErrorCapacityExhausted);
  }
  const u32 size = u32(length);
  // Replaces whatever size `beginBlock` was given. Copied bytewise, because the header may lie
  // unaligned in the buffer.
  std::memcpy(waiting_.data() + header + offsetof(BlockHeader, size), &size, sizeof size);
  blocks_.pop_back();
  if (!blocks_.empty()) return true;
  // The buffer is emptied before handing on; otherwise `position` would count the bytes twice, and
  // after a failure they would stay to be sent again.
  const std::vector<u8> complete = std::exchange(waiting_, {});
  return handOn(ctx, complete.data(), complete.size());
}

void ByteOutput::dropBlocks(size_t keep) {
  if (blocks_.size() <= keep) return;
  // With blocks at 0, 20 and 50 and `keep` 1, the buffer is cut to 20 bytes and the first block
  // remains.
  waiting_.resize(blocks_[keep]);
  blocks_.resize(keep);
}

bool ByteOutput::handOn(Context& ctx, const void* from, u64 bytes) {
  const auto* next = static_cast<const u8*>(from);
  return orOutOfMemory([&] {
    while (bytes != 0) {
      // Receivers count in 32 bits, so large data goes in pieces of at most 1 GiB.
      const u32 count = u32(std::min<u64>(bytes, 1u << 30));
      const u32 taken = archive_ ? archive_->methods->write(ctx, archive_, next, count)
                        : sink_  ? sink_(next, count, user_)
                                 : 0;
      // Taking less than offered is fine and the rest is offered again. Nothing taken, or more
      // than offered, is a failure, and what was taken before stays taken.
      if (taken == 0 || taken > count) return bool(ctx.fail(ErrorCapacityExhausted));
      next += taken;
      bytes -= taken;
      handedOn_ += taken;
    }
    return true;
  });
}

// ---- the writer ----

bool Writer::init(Context& ctx) {
  // With neither sink nor archive, handing on any bytes fails.
  return orOutOfMemory([&] { return init(ctx, std::make_unique<ByteOutput>(nullptr, nullptr), 0); });
}

bool Writer::init(Context&, std::unique_ptr<ByteOutput> output, u32 writerOption) {
  stream = output.release();
  option = writerOption;
  return true;
}

bool Writer::writeObject(Context& ctx, Object* object) {
  ByteOutput& to = output();
  if (!object) return ctx.fail(ErrorInvalidArgument);
  const auto* operations = interfaceOf<Persistable>(ctx, object);
  // The reader has the same depth limit, so what is nested deeper could not be loaded again.
  if (!operations || to.objectDepth == MaximumObjectDepth) return ctx.fail(ErrorInvalidOperation, object);
  // Some objects take their storable form when they are asked for their size.
  const u32 version = operations->version(ctx);
  u32 size = 0;
  // The block header has 16 bits for the version.
  if (version > UINT16_MAX) return ctx.fail(ErrorInvalidOperation, object);
  if (!operations->addSerializedSize(ctx, object, version, &size)) return false;

  const size_t blocksAround = to.openBlocks();
  // The class is asked for after `addSerializedSize`, which may have changed the object's form.
  const u32 storedId = ctx.types->descriptorOfClass(ctx, object->methodTable->getClass(ctx, object))->typeId;
  const ObjectHeader header = {.typeId = storedId, .zero = 0};
  if (!beginBlock(ctx, NestedObjectTag, u16(version), size + u32(sizeof header))) return false;
  to.objectDepth++;
  const bool saved = to.write(ctx, &header, sizeof header) && operations->save(ctx, object, this);
  to.objectDepth--;
  if (saved) {
    // Exactly the object's own block must be open here, or `endBlock` would close the wrong one.
    if (to.openBlocks() == blocksAround + 1) return endBlock(ctx);
    ctx.fail(ErrorInvalidOperation, object);  // it left a block of its own open
  }
  to.dropBlocks(blocksAround);
  return false;
}

constinit const StreamWriter::Statics Writer::statics = {
    .beginBlock = slot<&Writer::beginBlock>,
    .endBlock = slot<&Writer::endBlock>,
    .flush = slot<&Writer::flush>,
    .writeObject = slot<&Writer::writeObject>,
    .writeU8 = slot<&Writer::writeNumber<u8>>,
    .writeU16 = slot<&Writer::writeNumber<u16>>,
    .writeU32 = slot<&Writer::writeNumber<u32>>,
    .writeU64 = slot<&Writer::writeNumber<u64>>,
    .writeF32 = slot<&Writer::writeNumber<f32>>,
    .openSink = [](Context& ctx, SinkFunction sink, void* user, u32 option) -> StreamWriter* {
      if (!sink) return ctx.fail(ErrorInvalidArgument);
      // Making the output or the writer may throw; the component gets null instead.
      return orOutOfMemory([&]() -> StreamWriter* {
        return create<Writer>(ctx, std::make_unique<ByteOutput>(sink, user), option).give();
      });
    },
    .openArchive = [](Context& ctx, ArchiveStream* archive, u32 option) -> StreamWriter* {
      if (!archive) return ctx.fail(ErrorInvalidArgument);
      return orOutOfMemory([&]() -> StreamWriter* {
        return create<Writer>(ctx, std::make_unique<ByteOutput>(ctx, archive), option).give();
      });
    },
};

// Appends to what `bytes` already holds. The lambda may throw when the vector cannot grow;
// `handOn` catches that and the save fails.
bool saveObject(Context& ctx, Object* object, u32 option, std::vector<u8>& bytes) {
  const auto append = [](const void* from, u32 count, void* user) {
    const auto* first = static_cast<const u8*>(from);
    auto& all = *static_cast<std::vector<u8>*>(user);
    all.insert(all.end(), first, first + count);
    return count;
  };
  const Owned<StreamWriter> writer(ctx, Writer::statics.openSink(ctx, append, &bytes, option));
  return writer && Writer::statics.writeObject(ctx, writer.get(), object) != 0;
}

}  // namespace tavorine::runtime
