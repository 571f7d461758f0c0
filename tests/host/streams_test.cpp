// Streams and stored objects, read back from everything that a reader can be opened on.
#include <gtest/gtest.h>

#include <cstring>

#include "core/object/stored_form.h"
#include "host/archive_stream.h"
#include "host/error_text.h"
#include "support/stored_form_sweep.h"

namespace tavorine {

namespace {

using Bytes = std::vector<u8>;

/// Holds numbers that are stored with padding before them, and perhaps another crate.
class Crate final : public Object {
 public:
  static constexpr u32 typeId = 0x8001, formatVersion = 3;

  bool init(Context&) { return true; }

  // One function serves both directions. When writing, the two locals carry what the crate holds;
  // when reading, the form fills them in. The layout is the mark, a 16-bit count, padding to a
  // multiple of 8, the numbers, one byte that tells whether a crate follows, and that crate.
  template <class Form>
  bool storedForm(Form& form) {
    // Taken before anything is read, so that it points at the byte of the mark. A stream that is
    // not resident gives null here.
    if constexpr (Form::reading) storedMark = form.reader->stream->currentAddress(form.ctx);
    u16 count = u16(numbers.count());
    u8 hasInner = bool(inner);
    return form.number(mark) && form.number(count) && form.align(8) && form.array(numbers, count) &&
           form.number(hasInner) && (!hasInner || form.object(inner, typeId));
  }
  static const InterfaceEntry interfaces[];

  u8 mark = 0;
  const u8* storedMark = nullptr;  ///< where it lies, when it was loaded from a resident stream
  Array<f64> numbers;
  Owned<Crate> inner;
};
constinit const InterfaceEntry Crate::interfaces[] = {{Persistable::interfaceId, &persistable<Crate>}, {}};

/// A crate around `depth - 1` others.
Owned<Crate> stack(Context& ctx, u32 depth) {
  Owned<Crate> crate;
  // Built from the inside out: crate i holds i % 4 numbers of i * 0.5 and takes in the ones before
  // it. A stack of 3 has mark 3 and three times 1.5 outside, then mark 2 and twice 1.0, then mark
  // 1 and a single 0.5. Every fourth crate has no numbers at all. When an allocation fails, the
  // result is empty.
  for (u32 i = 1; i <= depth; i++) {
    Owned<Crate> outer = create<Crate>(ctx);
    if (!outer || !outer->numbers.assign(ctx, i % 4, i * 0.5)) return {};
    outer->mark = u8(i);
    outer->inner = std::move(crate);
    crate = std::move(outer);
  }
  return crate;
}

u32 append(const void* bytes, u32 count, void* user) {
  auto& all = *static_cast<Bytes*>(user);
  all.insert(all.end(), static_cast<const u8*>(bytes), static_cast<const u8*>(bytes) + count);
  return count;
}

/// Bytes that a source function hands out, a few at a time.
struct Trickle {
  Bytes bytes;
  size_t next = 0;
  static u32 read(void* to, u32 count, void* user) {
    auto& self = *static_cast<Trickle*>(user);
    // Gives at most five bytes, fewer near the end and 0 once everything is gone, so a reader has
    // to ask more than once for a number of 8 bytes.
    const u32 given = u32(std::min<size_t>({count, 5, self.bytes.size() - self.next}));
    if (given != 0) std::memcpy(to, self.bytes.data() + self.next, given);
    self.next += given;
    return given;
  }
};

struct Streams : testing::Test {
  // Must stay the first member, because the references below are bound to what it owns.
  TestEngine engine{describe<Crate>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
  const StreamReader::Statics& in = statics<StreamReader>(ctx);
  const StreamWriter::Statics& out = statics<StreamWriter>(ctx);

  Owned<StreamReader> open(const Bytes& bytes) { return {ctx, in.openMemory(ctx, bytes.data(), bytes.size())}; }
  template <class T>
  T next(const Owned<StreamReader>& reader) {
    T value{};
    EXPECT_TRUE(reader->stream->transfer(ctx, &value, sizeof value, 1));
    return value;
  }
};

}  // namespace

TEST_F(Streams, ObjectsAtOddPositionsComeBackFromEveryKindOfStream) {
  // Three bytes, an object, a block with another object in it and four bytes that nobody reads, and a number.
  const auto write = [&](const Owned<StreamWriter>& writer, u32 declared) {
    const Owned<Crate> first = stack(ctx, 3), second = stack(ctx, 2);
    StreamWriter* to = writer.get();
    // The three bytes put the object at an odd position, which the padding inside the crates has
    // to make up for.
    EXPECT_TRUE(to->stream->skip(ctx, 3) && out.writeObject(ctx, to, first.get()));
    // `declared` is not the last word on the block's length: 0 for the sink and 1000 for the
    // archive have to end in the same bytes.
    EXPECT_TRUE(out.beginBlock(ctx, to, 0xFEBB, 7, declared) && out.writeU8(ctx, to, 1));
    EXPECT_TRUE(out.writeObject(ctx, to, second.get()) && out.writeU32(ctx, to, 99) && out.endBlock(ctx, to));
    EXPECT_TRUE(out.writeF32(ctx, to, 0.25f) && out.flush(ctx, to));
  };
  Bytes bytes;
  write({ctx, out.openSink(ctx, &append, &bytes, 0)}, 0);
  host::MemoryArchive archive({9, 9, 9});
  // The writer starts 3 bytes into the archive, and the reader must be put there again later,
  // because both begin where the archive stands when they are opened.
  ASSERT_TRUE(archive.methods->seek(ctx, &archive, 3, ArchiveStream::FromStart));
  write({ctx, out.openArchive(ctx, &archive, 0)}, 1000);
  ASSERT_EQ(Bytes(archive.bytes().begin() + 3, archive.bytes().end()), bytes) << "positions count from the opening";

  const auto read = [&](const Owned<StreamReader>& reader) {
    ASSERT_TRUE(reader);
    StreamReader* from = reader.get();
    const auto readCrate = [&](u32 depth) {
      const Owned<Crate> crate(ctx, static_cast<Crate*>(in.readObject(ctx, from)));
      for (const Crate* at = crate.get(); depth > 0; at = at->inner.get(), depth--) {
        ASSERT_TRUE(at);
        EXPECT_EQ(at->mark, depth);
        EXPECT_EQ(at->numbers.count(), depth % 4);
        for (const f64 number : at->numbers) EXPECT_EQ(number, depth * 0.5);
      }
    };
    u16 tag, version;
    u32 size;
    EXPECT_TRUE(from->stream->skip(ctx, 3));
    readCrate(3);
    // Peeking does not move on, so the header can still be read afterwards; only the peek gives
    // the size.
    ASSERT_TRUE(in.peekHeader(ctx, from, &tag, &version, &size) && in.readBlockHeader(ctx, from, &tag, &version));
    EXPECT_EQ(tag, 0xFEBB);
    EXPECT_EQ(version, 7);
    EXPECT_EQ(from->stream->bytesLeft(ctx), size);
    next<u8>(reader);
    readCrate(2);
    // What is left is the number 99. Ending the block has to pass over it, or the next read would
    // not find 0.25.
    EXPECT_EQ(from->stream->bytesLeft(ctx), 4u);
    EXPECT_TRUE(in.endBlock(ctx, from));
    EXPECT_EQ(next<f32>(reader), 0.25f);
    EXPECT_EQ(from->stream->position(ctx), bytes.size());
    EXPECT_FALSE(from->stream->skip(ctx, 1));
    EXPECT_EQ(engine.lastError(), ErrorEndOfInput);
    EXPECT_FALSE(in.endBlock(ctx, from));
  };
  Trickle source{bytes};
  ASSERT_TRUE(archive.methods->seek(ctx, &archive, 3, ArchiveStream::FromStart));
  read(open(bytes));
  read({ctx, in.openSource(ctx, &Trickle::read, &source)});
  read({ctx, in.openArchive(ctx, &archive)});
}

TEST_F(Streams, ReadingStaysInsideTheBlockAndFailuresConsumeNothing) {
  // A header with the tag 0xFEBB, version 1 and a size of 3, all low byte first. The bytes 10, 11
  // and 12 are the block; 13 and 14 lie behind it.
  const Bytes bytes = {0xBB, 0xFE, 1, 0, 3, 0, 0, 0, 10, 11, 12, 13, 14};
  Trickle source{bytes};
  host::MemoryArchive archive(bytes, host::Archive::ReadOnly);
  Owned<StreamReader> readers[] = {
      open(bytes), {ctx, in.openSource(ctx, &Trickle::read, &source)}, {ctx, in.openArchive(ctx, &archive)}};
  for (auto& reader : readers) {
    StreamReader* from = reader.get();
    ByteStream& stream = *from->stream;
    u16 tag = 0, version = 0;
    u32 size = 9, number;
    EXPECT_TRUE(in.peekHeader(ctx, from, &tag, nullptr, nullptr));
    EXPECT_EQ(tag, 0xFEBB);
    if (&reader == &readers[1]) {
      EXPECT_EQ(source.next, 2u) << "took more than was asked for";
    }
    ASSERT_TRUE(in.readBlockHeader(ctx, from, &tag, &version));
    EXPECT_EQ(stream.bytesLeft(ctx), 3u);
    EXPECT_FALSE(stream.transfer(ctx, &number, 4, 1));
    EXPECT_FALSE(stream.transfer(ctx, &number, 8, SIZE_MAX / 4));
    EXPECT_EQ(engine.lastError(), ErrorEndOfInput);
    EXPECT_EQ(next<u8>(reader), 10);
    // Only 11 and 12 are left in the block. They make up the tag, 0x0C0B, and version and size
    // come back as 0 instead of taking in 13 and 14 from behind the block.
    EXPECT_TRUE(in.peekHeader(ctx, from, &tag, &version, &size));
    EXPECT_EQ(tag, 0x0C0B) << "the next 16 bits";
    EXPECT_EQ(version, 0);
    EXPECT_EQ(size, 0u) << "beyond the block";
    // Passes over 11 and 12, which leaves the position at 8 + 3. Two bytes remain after that, so
    // four are refused and two are read.
    EXPECT_TRUE(in.endBlock(ctx, from));
    EXPECT_FALSE(stream.transfer(ctx, &number, 4, 1));
    EXPECT_EQ(stream.position(ctx), 11u);
    EXPECT_EQ(next<u16>(reader), 0x0E0D);
  }
  // The header and two of the three bytes that it announces. Memory has a known end, so the
  // shortfall shows at once, and the block cannot be ended.
  const Bytes cut(bytes.begin(), bytes.begin() + 10);
  Owned<StreamReader> reader = open(cut);
  ASSERT_TRUE(in.readBlockHeader(ctx, reader.get(), nullptr, nullptr));
  EXPECT_EQ(reader->stream->bytesLeft(ctx), 2u) << "the header promises more than there is";
  EXPECT_FALSE(in.endBlock(ctx, reader.get()));
}

TEST_F(Streams, DeclaredSizes) {
  host::Object crate = engine.adopt(stack(ctx, 1).give());
  Bytes bytes = *engine.save(crate);
  const u32 size = u32(bytes.size() - 8);
  const auto loadWithSize = [&](u32 declared) {
    Bytes changed = bytes;
    std::memcpy(&changed[4], &declared, 4);
    // Ten zero bytes follow the object, so a size up to 10 too large still lies within the data,
    // and 11 is one too many.
    changed.resize(bytes.size() + 10);
    return bool(engine.load(changed));
  };
  EXPECT_TRUE(loadWithSize(size));
  EXPECT_TRUE(loadWithSize(size + 10)) << "what a later version added is left out";
  for (const u32 wrong : {0u, 7u, 8u, size - 1, size + 11, 0xFFFFFFFFu}) EXPECT_FALSE(loadWithSize(wrong)) << wrong;
}

TEST_F(Streams, ObjectsNestSixteenDeep) {
  host::Object deepest = engine.adopt(stack(ctx, 16).give()), tooDeep = engine.adopt(stack(ctx, 17).give());
  const Bytes bytes = *engine.save(deepest);
  EXPECT_TRUE(engine.load(bytes));
  EXPECT_FALSE(engine.save(tooDeep));

  // One more crate around it, written by hand.
  const auto loadWrapped = [&](host::Object& inner) {
    Bytes wrapped;
    const Owned<StreamWriter> writer(ctx, out.openSink(ctx, &append, &wrapped, 0));
    StreamWriter* to = writer.get();
    EXPECT_TRUE(out.beginBlock(ctx, to, NestedObjectTag, Crate::formatVersion, 0));
    // A crate by hand: its type, then eight zero bytes that stand for the mark, the count and the
    // padding, then the flag for an inner crate. Header and type take 16 bytes, so the padding
    // ends at 24, just where the skip does.
    EXPECT_TRUE(out.writeU64(ctx, to, Crate::typeId) && to->stream->skip(ctx, 8) && out.writeU8(ctx, to, 1));
    EXPECT_TRUE(out.writeObject(ctx, to, inner.get()) && out.endBlock(ctx, to));
    return bool(engine.load(wrapped));
  };
  host::Object shallower = engine.adopt(stack(ctx, 15).give());
  EXPECT_TRUE(loadWrapped(shallower));
  EXPECT_FALSE(loadWrapped(deepest));
  EXPECT_EQ(engine.lastError(), ErrorBadFormat);
}

// Nobody can tell whether a block that comes piece by piece is as long as its header says.
TEST_F(Streams, MemoryFollowsTheDataThatReallyCome) {
  constexpr u32 count = 100'001;
  Trickle source{{0xBB, 0xFE, 1, 0, 0xFF, 0xFF, 0xFF, 0xFF}};
  for (u32 i = 0; i < count; i++) append(&i, sizeof i, &source.bytes);
  const Owned<StreamReader> reader(ctx, in.openSource(ctx, &Trickle::read, &source));
  ASSERT_TRUE(in.readBlockHeader(ctx, reader.get(), nullptr, nullptr));
  FormReader form(ctx, reader.get(), 1);
  Array<u32> numbers, missing;
  ASSERT_TRUE(form.array(numbers, count));
  EXPECT_EQ(numbers.capacity(), count);
  for (u32 i = 0; i < count; i++) ASSERT_EQ(numbers[i], i);
  // Nothing is left to read by now. The billion numbers would take 4 GB, so the small size shows
  // that memory is not taken on the word of a count.
  EXPECT_FALSE(form.array(missing, 1'000'000'000));
  EXPECT_LT(missing.memorySize(), 100'000u);

  // An object is only made when all of its block is there.
  host::Object crate = engine.adopt(stack(ctx, 1).give());
  Trickle cut{*engine.save(crate)};
  cut.bytes.pop_back();
  const Owned<StreamReader> fromCut(ctx, in.openSource(ctx, &Trickle::read, &cut));
  // Counted after the reader is opened, so that only what readObject takes could make a
  // difference.
  const u64 allocations = engine.allocationCount();
  EXPECT_FALSE(in.readObject(ctx, fromCut.get()));
  EXPECT_EQ(engine.lastError(), ErrorBadFormat);
  EXPECT_EQ(engine.allocationCount(), allocations);
}

TEST_F(Streams, ResidentObjectsPointIntoTheirBytes) {
  host::Object crate = engine.adopt(stack(ctx, 1).give());
  const Bytes bytes = *engine.save(crate);
  EXPECT_EQ(engine.load(bytes).as<Crate>()->storedMark, nullptr);
  // The crate keeps a pointer into `bytes`, which is declared first and therefore outlives it.
  host::Object resident = engine.loadResident(bytes);
  ASSERT_TRUE(resident);
  EXPECT_EQ(*resident.as<Crate>()->storedMark, 1);
}

TEST_F(Streams, WhatCannotBeStoredIsRefused) {
  // Counts down the calls that are still allowed and takes nothing once they are used up. With 0
  // the very first call is refused, and so is each later one.
  const auto refuse = [](const void*, u32 count, void* user) { return --*static_cast<i32*>(user) < 0 ? 0 : count; };
  const Owned<Crate> crate = stack(ctx, 2);
  i32 allowedCalls = 0;
  const Owned<StreamWriter> writer(ctx, out.openSink(ctx, refuse, &allowedCalls, 0));
  EXPECT_FALSE(out.writeObject(ctx, writer.get(), crate.get())) << "the sink is full";
  EXPECT_FALSE(out.writeU8(ctx, writer.get(), 1));
  EXPECT_FALSE(out.endBlock(ctx, writer.get()));
  EXPECT_FALSE(out.writeObject(ctx, writer.get(), writer.get())) << "writers have no stored form";
  host::MemoryArchive readOnly({}, host::Archive::ReadOnly);
  const Owned<StreamWriter> toArchive(ctx, out.openArchive(ctx, &readOnly, 0));
  EXPECT_FALSE(out.writeObject(ctx, toArchive.get(), crate.get()));
}

TEST_F(Streams, FilesHoldObjectsAndArchives) {
  // The engine's handle is part of the name, and leftovers of an earlier run are removed first,
  // because the first save must meet a missing folder.
  const auto folder = std::filesystem::temp_directory_path() / ("streams_test" + std::to_string(engine.handle()));
  std::filesystem::remove_all(folder);
  host::Object crate = engine.adopt(stack(ctx, 3).give());
  const auto whyNotSaved = [&](const std::filesystem::path& path) {
    return engine.saveFile(crate, path) ? "saved" : host::lastErrorText(engine);
  };
  EXPECT_EQ(whyNotSaved(folder / "crate"), "No such file or directory");
  EXPECT_EQ(engine.lastError(), ErrorProcessingFailed);
  EXPECT_FALSE(engine.loadFile(folder / "crate"));
  ASSERT_TRUE(std::filesystem::create_directory(folder));
  engine.clearError();
  EXPECT_FALSE(engine.loadFile(folder));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  EXPECT_EQ(whyNotSaved(folder), "Is a directory");
  EXPECT_TRUE(engine.saveFile(crate, folder / "crate"));
  // Saving goes by way of a file with .new at its end. The link leads that to a device that is
  // always full, so the save fails while the old file is still untouched.
  std::filesystem::create_symlink("/dev/full", folder / "crate.new");
  EXPECT_EQ(whyNotSaved(folder / "crate"), "No space left on device");
  // The old file stays.
  host::Object loaded = engine.loadFile(folder / "crate");
  ASSERT_TRUE(loaded);
  EXPECT_EQ(engine.save(loaded), engine.save(crate));

  // Reading and writing alternate at one position, as in memory.
  host::MemoryArchive memory;
  host::FileArchive file(folder / "archive");
  ASSERT_TRUE(file.isOpen());
  for (ArchiveStream* archive : {static_cast<ArchiveStream*>(&memory), static_cast<ArchiveStream*>(&file)}) {
    const ArchiveStream::Methods& at = *archive->methods;
    u8 read[8] = {};
    // Six bytes are written, then the position goes back to 1 and "bc" is read. The four bytes
    // written from 3 replace "def" and add one, which makes "abcXYZ!" with 7 bytes.
    EXPECT_EQ(at.write(ctx, archive, "abcdef", 6), 6u);
    EXPECT_EQ(at.read(ctx, archive, read, 1), 0u);
    // A negative distance is passed as its unsigned counterpart: 6 - 5 is position 1.
    EXPECT_TRUE(at.seek(ctx, archive, u64(-5), ArchiveStream::FromEnd));
    EXPECT_EQ(at.read(ctx, archive, read, 2), 2u);
    EXPECT_EQ(at.write(ctx, archive, "XYZ!", 4), 4u);
    EXPECT_EQ(at.position(ctx, archive), 7u);
    EXPECT_FALSE(at.seek(ctx, archive, 1, ArchiveStream::FromCurrent));
    EXPECT_TRUE(at.seek(ctx, archive, 0, ArchiveStream::FromStart));
    EXPECT_EQ(at.read(ctx, archive, read, 8), 7u);
    EXPECT_EQ(std::memcmp(read, "abcXYZ!", 7), 0);
    EXPECT_TRUE(at.flush(ctx, archive));
  }
  EXPECT_EQ(std::filesystem::file_size(folder / "archive"), 7u);
  host::FileArchive reopened(folder / "archive", host::Archive::ReadOnly);
  EXPECT_EQ(reopened.methods->write(ctx, &reopened, "x", 1), 0u);
  // Opening succeeds and reading fails, which must count as no bytes.
  host::FileArchive unreadable("/proc/self/mem", host::Archive::ReadOnly);  // at 0 there is no memory
  u8 byte;
  EXPECT_EQ(unreadable.methods->read(ctx, &unreadable, &byte, 1), 0u);
  std::filesystem::remove_all(folder);
}

TEST_F(Streams, CutAndDamagedForms) {
  host::Object crate = engine.adopt(stack(ctx, 3).give());
  sweepStoredForm(engine, crate);
}

}  // namespace tavorine
