// Point runs, samples, archives and the distorter.
#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "families/classifier_resource.h"
#include "host/archive_stream.h"
#include "ink/samples/archive.h"
#include "ink/samples/distorter.h"
#include "support/alphabets.h"
#include "support/test_engine.h"
#include "tavorine/ink_input.h"

namespace tavorine {
namespace {

using Bytes = std::vector<u8>;
using host::MemoryArchive;
template <class T>
using Points = std::vector<Point<T>>;

// Each value contributes the bytes of its own type in the order of the machine. The type of an
// argument therefore fixes the layout: a plain 0 takes four bytes, u16(0) two and u64(0) eight.
template <class... T>
Bytes bytesOf(T... values) {
  Bytes bytes;
  (bytes.insert(bytes.end(), reinterpret_cast<u8*>(&values), reinterpret_cast<u8*>(&values + 1)), ...);
  return bytes;
}
Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}
template <class List>
auto allPointsOf(const List& list) {
  return std::vector(list.points.begin(), list.points.end());
}

// Gives fewer bytes than asked for at the end of the contents. `at` must not lie behind the end,
// because the rest is an unsigned difference.
u32 copyOut(const Bytes& bytes, u64 at, void* to, u32 count) {
  count = std::min(count, u32(bytes.size() - at));
  std::copy_n(bytes.data() + at, count, static_cast<u8*>(to));
  return count;
}

/// Takes no byte beyond its room.
class SmallArchive final : public host::Archive {
 public:
  // `room` is the largest size the archive can reach and must not be smaller than the contents.
  SmallArchive(Bytes contents, size_t room) : Archive(ReadAndWrite), bytes(std::move(contents)), room_(room) {}
  Bytes bytes;

 private:
  u64 size() const override { return bytes.size(); }
  u32 readAt(u64 at, void* to, u32 count) override { return copyOut(bytes, at, to, count); }
  // A write that does not fit is cut short and reports the shorter count, so the writer learns of
  // it. With 3 bytes of room left, a write of 8 stores 3 and returns 3.
  u32 writeAt(u64 at, const void* from, u32 count) override {
    count = std::min(count, u32(room_ - at));
    bytes.resize(std::max(bytes.size(), size_t(at) + count));
    std::copy_n(static_cast<const u8*>(from), count, bytes.data() + at);
    return count;
  }
  size_t room_;
};

/// Only for reading, and with zeros behind the contents.
class LongArchive final : public host::Archive {
 public:
  // The zeros are counted but not stored, which allows an archive of many megabytes without the
  // memory for it.
  LongArchive(Bytes contents, u64 zeros) : Archive(ReadOnly), contents_(std::move(contents)), zeros_(zeros) {}

 private:
  u64 size() const override { return contents_.size() + zeros_; }
  u32 readAt(u64 at, void* to, u32 count) override {
    count = u32(std::min<u64>(count, size() - at));
    for (u32 i = 0; i < count; i++) static_cast<u8*>(to)[i] = at + i < contents_.size() ? contents_[at + i] : u8(0);
    return count;
  }
  u32 writeAt(u64, const void*, u32) override { return 0; }
  Bytes contents_;
  u64 zeros_;
};

/// What is on the disk after a program was killed: only the first bytes that it wrote.
class DiskOfKilledProgram final : public host::Archive {
 public:
  // Members are initialised in the order of their declaration. `disk` comes before `seen_`, so it
  // is copied before the contents are moved away.
  DiskOfKilledProgram(Bytes contents, size_t kept)
      : Archive(ReadAndWrite), disk(contents), seen_(std::move(contents)), left_(kept) {}
  Bytes disk;

 private:
  static void put(Bytes& bytes, u64 at, const void* from, size_t count) {
    bytes.resize(std::max(bytes.size(), size_t(at) + count));
    std::copy_n(static_cast<const u8*>(from), count, bytes.data() + at);
  }
  u64 size() const override { return seen_.size(); }
  u32 readAt(u64 at, void* to, u32 count) override { return copyOut(seen_, at, to, count); }
  // The program sees all of its writes and gets the full count back, so it carries on as if
  // nothing had happened. The disk takes bytes until `left_` is used up, and that may be in the
  // middle of a write: with 5 left, a write of 8 leaves its first 5 bytes.
  u32 writeAt(u64 at, const void* from, u32 count) override {
    put(seen_, at, from, count);
    const size_t kept = std::min<size_t>(count, left_);
    // Even with a count of 0, put would lengthen the disk up to `at`, and so show a write that did
    // not get there.
    if (kept != 0) put(disk, at, from, kept);
    left_ -= kept;
    return count;
  }
  Bytes seen_;  ///< by the program
  // How many bytes still reach the disk. SIZE_MAX stands for a program that is not killed.
  size_t left_;
};

class SamplesTest : public testing::Test {
 protected:
  /// What `write` writes; nothing when it fails.
  Bytes written(const std::function<bool(StreamWriter*)>& write) {
    MemoryArchive stream;
    const Owned<StreamWriter> writer(ctx, statics<StreamWriter>(ctx).openArchive(ctx, &stream, 0));
    return write(writer.get()) ? stream.bytes() : Bytes();
  }
  Owned<StreamReader> readerOf(const Bytes& bytes) {
    return {ctx, statics<StreamReader>(ctx).openMemory(ctx, bytes.data(), bytes.size())};
  }
  Bytes stored(const InkSample& sample) {
    return written([&](StreamWriter* writer) { return sample.saveInkSample(ctx, writer); });
  }
  Bytes recordOf(const InkSample& sample) {
    // A record is an eight-byte header, made of tag, version and the size of the body, with the
    // body as saveInkSample writes it.
    const Bytes body = stored(sample);
    return bytesOf(u16(0xFEBB), u16(259), u32(body.size())) + body;
  }
  template <class T>
  const ShortInkInput<T>& input() {
    // Two bytes select the i16 interface, and of the two types with four bytes the integral one is
    // i32.
    constexpr u32 id = sizeof(T) == 2 ? InkInputShortI16 : std::is_integral_v<T> ? InkInputShortI32 : InkInputShort;
    return *static_cast<const ShortInkInput<T>*>(ctx.types->interfaceOfType(ctx, InkSample::typeId, id));
  }
  template <class T>
  bool addStroke(InkSample& sample, const Points<T>& points) {
    // x and y alternate in memory, so each coordinate is two values away from the next one of its
    // kind.
    return input<T>().addStroke(ctx, &sample, &points[0].x, 2 * sizeof(T), &points[0].y, 2 * sizeof(T),
                                i32(points.size()));
  }
  /// Each number gives another one, of another size.
  Owned<InkSample> sampleNumber(i32 number) {
    // Sample n has n + 1 points at (n, -n) and the number itself as its text. Its body takes 16
    // bytes for 0, 24 for 1 and 32 for 2, and the offsets in the tests below follow from these
    // sizes.
    Owned<InkSample> sample = create<InkSample>(ctx);
    const std::string text = std::to_string(number);
    const bool filled = sample && addStroke(*sample, Points<i32>(size_t(number + 1), {number, -number})) &&
                        sample->setSampleText(ctx, text.data(), u32(text.size()));
    return filled ? std::move(sample) : Owned<InkSample>();
  }

  /// As a host does it.
  Owned<InkArchive> open(ArchiveStream& stream, u8 append = 0, u8 oldVersion = 0) {
    // Until openToAppend has returned true the storage is bare memory. On failure it goes back
    // through freeObject, and an Owned takes it over only after success.
    const auto* table = static_cast<const InkArchiveInitialisers*>(ctx.types->initTableOf(ctx, InkArchive::typeId));
    Object* storage = ctx.types->allocateObject(ctx, ctx.classOf(InkArchive::typeId));
    if (storage && table->openToAppend(ctx, storage, 0, &stream, oldVersion, append)) {
      return {ctx, static_cast<InkArchive*>(storage)};
    }
    ctx.types->freeObject(ctx, storage);
    return {};
  }
  bool add(const Owned<InkArchive>& archive, i32 first, i32 end) {
    constexpr u16 label = 'a';
    // Labels can be added only before the first sample, so this is done when `first` is 0. A call
    // that continues an archive leaves its labels alone.
    bool added = archive && (first != 0 || archive->addArchiveLabels(ctx, &label, 1));
    for (i32 i = first; added && i < end; i++) {
      const Owned<InkSample> sample = sampleNumber(i);
      added = sample && archive->addArchivedSample(ctx, sample.get());
    }
    return added;
  }
  Bytes archiveOf(i32 count, u8 oldVersion = 0) {
    MemoryArchive stream;
    // The opened archive is a temporary that ends with this statement. Closing it completes the
    // index, so the bytes must not be read any earlier.
    EXPECT_TRUE(add(open(stream, 0, oldVersion), 0, count));
    return stream.bytes();
  }
  /// The number of its samples, which must be those from 0 on; -1: it does not open.
  i32 checkSamples(const Owned<InkArchive>& archive) {
    if (!archive) return -1;
    const i32 count = i32(archive->archiveSampleCount(ctx));
    const Owned<InkSample> sample = create<InkSample>(ctx);
    // The samples are read from the last to the first into one and the same object. Each read must
    // find its own place and replace all that the previous one left.
    for (i32 i = count; i-- > 0;) {
      EXPECT_TRUE(archive->readArchivedSample(ctx, u64(i), sample.get()));
      EXPECT_EQ(stored(*sample), stored(*sampleNumber(i)));
    }
    return count;
  }
  i32 checkSamples(const Bytes& bytes) {
    MemoryArchive stream(bytes, MemoryArchive::ReadOnly);
    return checkSamples(open(stream));
  }
  Bytes repaired(const Bytes& bytes) {
    MemoryArchive stream(bytes);
    // Opening for appending and closing at once is the whole repair. If the archive does not open,
    // the bytes come back as they were.
    open(stream, 1);
    return stream.bytes();
  }

  TestEngine engine{describe<InkSample>(KindConcrete, 3), describe<InkArchive>(KindConcrete, 4)};
  // Declared behind the engine, because it is bound to a member of it.
  Context& ctx = engine.ctx;
};

// ---- point runs ----

TEST_F(SamplesTest, runsAreStoredInShortSteps) {
  PointRunList list, back;
  // A point needs an open run, and the list has none yet.
  EXPECT_FALSE(appendRunPoint(ctx, list, 1, 2));
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
  for (const Points<i32>& run : {Points<i32>{{5, 7}, {45, 7}, {60, -8}}, {}, {{-1, 70000}}}) {
    ASSERT_TRUE(openPointRun(ctx, list));
    for (const auto [x, y] : run) ASSERT_TRUE(appendRunPoint(ctx, list, x, y));
  }
  const auto write = [&](StreamWriter* writer) { return writePointRunList(ctx, list, writer); };
  // The first run is stored as 5 points, because a step covers at most 15 in each direction. The
  // way of 40 becomes 13, 13 and 14, and (15, -15) fits into one. One bit per step gives the sign,
  // first a map for x and then one for y, so 0b1000 makes the fourth y step negative. Each step is
  // then a byte with x in the low half and y in the high one.
  const Bytes bytes = written(write), steps = {0, 0b1000, 13, 13, 14, 0xFF};
  EXPECT_EQ(bytes, bytesOf(u16(3), u16(5), 5, 7) + steps + bytesOf(u16(0), u16(1), -1, 70000));
  EXPECT_EQ(pointRunListSize(list), bytes.size());
  ASSERT_TRUE(readPointRunList(ctx, back, readerOf(bytes).get(), 257));
  EXPECT_EQ(allPointsOf(back), (Points<i32>{{5, 7}, {18, 7}, {31, 7}, {45, 7}, {60, -8}, {-1, 70000}}));
  // The ends are counted from the start of the list. The empty run in the middle repeats the end
  // of the one before.
  EXPECT_TRUE(std::ranges::equal(back.ends, std::array{5u, 5u, 6u}));
  // In version 256 the first point has two bytes per coordinate. The step 0x21 is 1 in x, negative
  // by the first map, and 2 in y, which leads from (-3, 4) to (-4, 6).
  ASSERT_TRUE(
      readPointRunList(ctx, back, readerOf(bytesOf(u16(1), u16(2), i16(-3), i16(4)) + Bytes{1, 0, 0x21}).get(), 256));
  EXPECT_EQ(allPointsOf(back), (Points<i32>{{-3, 4}, {-4, 6}}));

  // 65534 steps fit; one more does not, nor does a way beyond 32 bits.
  ASSERT_TRUE(appendRunPoint(ctx, list, -1 + 15 * 65534, 70000));
  // Each step adds one byte, and each of the two sign maps takes 65534 bits, which is 8192 bytes
  // when rounded up. With its first point the run has 65535 points, the most that a u16 can count.
  EXPECT_EQ(written(write).size(), bytes.size() + 65534 + 2 * 8192);
  for (const Point<i32> end : {Point<i32>{15 * 65534, 70000}, {INT32_MAX, INT32_MIN}}) {
    // From x = -1, an x of 15 * 65534 is one unit too far and would need a 65535th step. The way
    // from -1 to INT32_MAX is 2^31, which is more than an i32 holds.
    list.points.last() = end;
    EXPECT_EQ(written(write), Bytes());
    EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
  }
}

// ---- samples ----

TEST_F(SamplesTest, aSampleKeepsItsInputInOrder) {
  const Owned<InkSample> sample = create<InkSample>(ctx), back = create<InkSample>(ctx);
  // An empty sample is two u16 zeros: no inputs, and a text of length 0.
  EXPECT_EQ(stored(*sample), Bytes(4));
  InkSample* s = sample.get();
  ASSERT_TRUE(input<i16>().setGuideByKind(ctx, s, 7, 1, 2, 3) && input<i16>().setGuideByGap(ctx, s, 1, 2, 3, -4) &&
              addStroke<f32>(*s, {{-2.7f, 2.7f}}) && input<i32>().setGuideByKind(ctx, s, 7, 1, 2, 3) &&
              input<i32>().setGuideByGap(ctx, s, 1, 2, 3, 4) && input<f32>().setGuideByKind(ctx, s, 7, 1, 2, 3) &&
              input<f32>().setGuideByGap(ctx, s, 1, 2, 3, 4) && addStroke<i16>(*s, {{-1, 1}, {2, 3}}) &&
              s->setSampleText(ctx, "hi", 2));
  // Eight inputs follow their count, each with a byte for its kind. Strokes have kind 1 whatever
  // their type, and their points are stored as i32, so -2.7 becomes -2 and 2.7 becomes 2. Guides
  // keep their type: kinds 2 and 3 are i16, 4 and 5 are i32, 6 and 7 are f32. The text comes last,
  // although it could be set at any time.
  const Bytes expected =
      bytesOf(u16(8), u8(2), i16(1), i16(3), i16(7), i16(2), u8(3), i16(1), i16(2), i16(3), i16(-4)) +
      bytesOf(u8(1), u16(1), -2, 2, u8(4), 1, 3, u16(7), 2, u8(5), 1, 2, 3, 4) +
      bytesOf(u8(6), 1.f, 3.f, u16(7), 2.f, u8(7), 1.f, 2.f, 3.f, 4.f) +
      bytesOf(u8(1), u16(2), -1, 1, 2, 3, u16(2), 'h', 'i');
  // A count of points and a length of text are both u16, so 65536 of either is refused. The
  // comparison below shows that the sample has not changed.
  EXPECT_FALSE(addStroke(*s, Points<i16>(65536)));
  EXPECT_FALSE(s->setSampleText(ctx, std::string(65536, 'x').data(), 65536));
  EXPECT_EQ(stored(*s), expected);
  EXPECT_EQ(s->inkSampleSize(ctx), expected.size());
  ASSERT_TRUE(back->loadInkSample(ctx, readerOf(expected).get(), 259, 0, {}));
  EXPECT_EQ(stored(*back), expected);
  // Each zero byte is an input without data, and the last two zeros are the length of the text.
  // 65531 inputs are refused. With 65529 there is room for exactly one more, so the limit is
  // 65530.
  EXPECT_FALSE(back->loadInkSample(ctx, readerOf(bytesOf(u16(65531)) + Bytes(65533)).get(), 259, 0, {}));
  ASSERT_TRUE(back->loadInkSample(ctx, readerOf(bytesOf(u16(65529)) + Bytes(65531)).get(), 259, 0, {}));
  EXPECT_TRUE(addStroke(*back, Points<i16>(1)));
  EXPECT_FALSE(addStroke(*back, Points<i16>(1)));
}

TEST_F(SamplesTest, aTextFitsAnAlphabetCharacterByCharacter) {
  constexpr u32 type = ClassifierResource::typeId;
  // The resource lives on the stack and not in the engine, so it gets a method table by hand, with
  // getClass as its one entry.
  const ObjectMethods methods = {.getClass = [](Context& c, const Object*) { return c.classOf(type); }};
  ASSERT_TRUE(engine.registerType({4, 2, {KindAbstract, type, 4, -1, nullptr, nullptr, nullptr}, 0x01000000, 0}));
  ClassifierResource resource{};
  resource.methodTable = &methods;
  resource.labelSet = {ctx, static_cast<HostAlphabet*>(makeAlphabet(engine, {"a", "ل", "آ", "ّ"}).give())};
  const Owned<InkSample> sample = create<InkSample>(ctx);
  // The fourth text is refused although both of its letters are in the alphabet, so these two are
  // not looked up one by one. The letter with a mark in the last text does fit.
  for (const auto& [text, fits] :
       {std::pair<std::string, bool>{"", true}, {"aa", true}, {"ab", false}, {"لآ", false}, {"لّ", true}}) {
    ASSERT_TRUE(sample->setSampleText(ctx, text.data(), u32(text.size())));
    EXPECT_EQ(sample->textFitsAlphabet(ctx, &resource), fits) << text;
  }
  EXPECT_FALSE(sample->textFitsAlphabet(ctx, sample.get()));
  EXPECT_EQ(engine.lastError(), ErrorArgumentMismatch);
}

// ---- archives ----

TEST_F(SamplesTest, archivesHaveTheirLayouts) {
  // The first record takes 8 + 16 = 24 bytes and the second 8 + 24 = 32, together 56. Offsets
  // count from the start of the records, so the second one is 24.
  const Bytes first = bytesOf(u16(0xFEBB), u16(259), 16) + stored(*sampleNumber(0));
  const Bytes records = first + bytesOf(u16(0xFEBB), u16(259), 24) + stored(*sampleNumber(1));
  EXPECT_EQ(archiveOf(2), bytesOf(u16(0xFEBA), u16(258), 0, u64(56)) + records + bytesOf(u64(2), u64(0), u64(24)));
  // Version 256 stores the labels and has 32-bit numbers in its index. The 76 is the length behind
  // the first eight bytes: 8 for the rest of the header, 56 for the records and 12 for the index.
  EXPECT_EQ(archiveOf(2, 1), bytesOf(u16(0xFEBA), u16(256), 76, u16(1), u16('a'), 56) + records + bytesOf(2, 0, 24));
  EXPECT_EQ(archiveOf(0), bytesOf(u16(0xFEBA), u16(258), 0, u64(0), u64(0)));

  MemoryArchive stream;
  const Owned<InkArchive> archive = open(stream, 0, 1);
  EXPECT_EQ(archive->findArchiveLabel(ctx, 'a'), LabelNone);
  // An archive in the old layout takes no sample before it has its labels.
  EXPECT_FALSE(archive->addArchivedSample(ctx, sampleNumber(0).get()));
  EXPECT_EQ(engine.lastErrorArgument(), 257u);
  ASSERT_TRUE(add(archive, 0, 1));
  constexpr u16 late = 'b';
  EXPECT_FALSE(archive->addArchiveLabels(ctx, &late, 1));
  // Sample 0 exists, but an archive that is being written to a stream cannot be read. An index
  // beyond the count gives a different error.
  EXPECT_FALSE(archive->readArchivedSample(ctx, 0, sampleNumber(0).get()));
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
  EXPECT_FALSE(archive->readArchivedSample(ctx, 1, sampleNumber(0).get()));
  EXPECT_EQ(engine.lastError(), ErrorIndexOutOfRange);
}

TEST_F(SamplesTest, samplesComeBackFromEveryKindOfArchive) {
  // Without a stream, samples can be added and read in turn.
  const Owned<InkArchive> inMemory = newObject<InkArchive>(ctx, InkArchive::typeId);
  ASSERT_TRUE(add(inMemory, 0, 2));
  EXPECT_EQ(checkSamples(inMemory), 2);
  ASSERT_TRUE(add(inMemory, 2, 5));
  EXPECT_EQ(checkSamples(inMemory), 5);
  for (const u8 old : Bytes{0, 1}) {
    // The stream cannot be read, so a new archive has to be written without looking back at what
    // is there.
    MemoryArchive blind({}, MemoryArchive::WriteOnly);
    ASSERT_TRUE(add(open(blind, 0, old), 0, 5));
    EXPECT_EQ(checkSamples(blind.bytes()), 5);
    for (const i32 before : {0, 2}) {
      // The archive grows from 0 or from 2 samples. The result must be the same, byte for byte, as
      // when all five are written in one go.
      MemoryArchive stream(archiveOf(before, old));
      EXPECT_FALSE(add(open(stream), before, 5)) << "only for reading";
      ASSERT_TRUE(add(open(stream, 1, !old), before, 5)) << "the stored version holds";
      EXPECT_EQ(stream.bytes(), blind.bytes());
    }
  }
}

TEST_F(SamplesTest, anArchiveOfVersion257KeepsItsLabelsWhenItGrows) {
  const auto withLabels = [&](i32 count) {
    const Bytes current = archiveOf(count);
    // Version 257 differs from the current one in its head. Tag, version and the number behind
    // them are the first eight bytes, which are replaced here. From the length of the records on,
    // both are alike.
    return bytesOf(u16(0xFEBA), u16(257), 0, u16(1), u16('a')) + Bytes(current.begin() + 8, current.end());
  };
  MemoryArchive stream(withLabels(1));
  ASSERT_TRUE(add(open(stream, 1), 1, 3));
  EXPECT_EQ(stream.bytes(), withLabels(3));
  EXPECT_EQ(checkSamples(stream.bytes()), 3);
}

TEST_F(SamplesTest, oldTextsAreIndicesIntoTheLabels) {
  const struct {
    // The version of the record, which decides how its text is read. The archive around it stays
    // at 257.
    u16 version;
    Bytes text;
    std::string expected;
  } cases[] = {{0, bytesOf(i16(1), u8(1)), "é"},
               {256, bytesOf(i16(2), u8(1), u8(0)), "éa"},
               {256, bytesOf(i16(-2)), ""},
               {257, bytesOf(i16(1), u8(0)), "a"},
               {258, bytesOf(i16(-2), u16(0), u16(1)), "aé"},
               {258, bytesOf(i16(1), u8(2)), "refused"}};
  for (const auto& [version, text, expected] : cases) {
    // The body is a u16 zero for no inputs, followed by the text. A positive length is followed by
    // indices of one byte, and in version 258 a negative one by as many indices of two bytes: -2,
    // 0, 1 gives labels 0 and 1, which is "aé". Index 2 lies behind the two labels, so that record
    // is refused.
    const Bytes record = bytesOf(u16(0xFEBB), version, u32(2 + text.size()), u16(0)) + text;
    const Bytes archive = bytesOf(u16(0xFEBA), u16(257), 1, u8(9), u16(2), u16('a'), u16(0xE9), u64(record.size())) +
                          record + bytesOf(u64(1), u64(0));
    const auto textIn = [&](const Bytes& bytes) {
      MemoryArchive stream(bytes);
      // The sample begins with points and a text of its own, so an empty result shows that reading
      // has replaced them.
      const Owned<InkSample> sample = sampleNumber(3);
      return open(stream)->readArchivedSample(ctx, 0, sample.get()) ? std::string(sample->text()) : "refused";
    };
    EXPECT_EQ(textIn(archive), expected) << version;
    // They stay when a program adds a sample, and is killed at any of the 68 bytes that it writes.
    for (size_t kept = 0; kept <= 68; kept++) {
      DiskOfKilledProgram killed(archive, kept);
      ASSERT_TRUE(add(open(killed, 1), 1, 2)) << version;
      ASSERT_EQ(textIn(repaired(killed.disk)), expected) << version << " " << kept;
    }
  }
}

TEST_F(SamplesTest, aDamagedArchiveGivesItsWholeSamplesOrNothing) {
  for (const u8 old : Bytes{0, 1}) {
    const Bytes whole = archiveOf(3, old);
    // Read-only opening refuses each shortened archive, even where whole samples are left. The
    // repair then brings back those that end before the cut.
    for (size_t at = 1; at < whole.size(); at++) {
      const Bytes cut(whole.data(), whole.data() + at);
      EXPECT_EQ(checkSamples(cut), -1) << at;
      // Eight bytes are what a new archive has before its first sample.
      EXPECT_EQ(checkSamples(repaired(cut)), (at >= 8) + (at >= 40) + (at >= 72) + (at >= 112) - 1) << at;

      Bytes changed = whole;
      // This flips the highest and the lowest bit of one byte. Nothing is expected of the results
      // below; the calls have to come back without a crash.
      changed[at] ^= 0x81;
      MemoryArchive stream(changed);
      if (const Owned<InkArchive> archive = open(stream)) {
        for (u32 i = 0; i < 3; i++) archive->readArchivedSample(ctx, i, sampleNumber(0).get());
      }
      add(open(stream, 1), 3, 4);
    }
  }
}

TEST_F(SamplesTest, aRecordMustBeOneAndLieAmongTheRecords) {
  // The second record begins at byte 40, its offset at 88.
  for (const auto& [at, value] : {std::pair(40u, u8(0xBA)), {44u, u8(25)}, {88u, u8(56)}}) {
    Bytes bytes = archiveOf(2);
    bytes[at] = value;
    MemoryArchive stream(bytes);
    EXPECT_TRUE(open(stream)->readArchivedSample(ctx, 0, sampleNumber(0).get()));
    EXPECT_FALSE(open(stream)->readArchivedSample(ctx, 1, sampleNumber(0).get())) << at;
    EXPECT_EQ(engine.lastError(), ErrorBadFormat);
  }
  // Nothing is added behind such a record, so the others can still be read.
  Bytes bytes = archiveOf(3);
  bytes[40] = 0xBA;
  MemoryArchive stream(bytes);
  EXPECT_FALSE(open(stream, 1));
  EXPECT_EQ(engine.lastError(), ErrorBadFormat);
  EXPECT_EQ(stream.bytes(), bytes);

  Bytes uncounted = archiveOf(2);
  // Byte 72 is the lowest byte of the count, which becomes 0 while 56 bytes of records are still
  // there. The repair goes by the records and finds both.
  uncounted[72] = 0;
  EXPECT_EQ(checkSamples(uncounted), -1) << "it is not empty";
  EXPECT_EQ(checkSamples(repaired(uncounted)), 2);
}

TEST_F(SamplesTest, anAppendThatFailsLosesNothing) {
  const Bytes before = archiveOf(2);
  // The room grows by one byte at a time, from none for the new sample up to enough for all of it.
  for (size_t room = before.size(); room <= archiveOf(3).size(); room++) {
    SmallArchive stream(before, room);
    const bool added = add(open(stream, 1), 2, 3);
    // The sample may have been added while the index, written on closing, no longer found room.
    // Such an archive needs the repair. When adding itself failed, the archive must open as it is.
    EXPECT_EQ(checkSamples(added ? repaired(stream.bytes) : stream.bytes), 2 + added) << room;
  }
  // The results are kept and compared after the loop, because checkSamples allocates memory itself
  // and would fail along with the rest.
  std::vector<std::pair<Bytes, bool>> outcomes;
  forEachFailingAllocation(engine, [&] {
    MemoryArchive stream(before);
    const bool added = add(open(stream, 1), 2, 3);
    outcomes.emplace_back(stream.bytes(), added);
    const Owned<InkArchive> inMemory = create<InkArchive>(ctx);
    const Owned<InkSample> sample = create<InkSample>(ctx);
    return added && sample && add(inMemory, 0, 2) && inMemory->readArchivedSample(ctx, 1, sample.get());
  });
  for (const auto& [bytes, added] : outcomes) EXPECT_EQ(checkSamples(bytes), 2 + added);
}

/// A program adds a sample to a closed archive and closes it again, and is killed at each byte that it writes. Where
/// the sample goes may lie old offsets, enough to pass for its rest. Its points look like a count of 1 and an offset of
/// 0, and a half-written data length leads to them.
TEST_F(SamplesTest, aSampleThatBreaksOffIsNone) {
  const Owned<InkSample> small = sampleNumber(0), large = create<InkSample>(ctx);
  Points<i32> points(65);
  // Two neighbouring points are then the integers 1, 0, 0, 0. Read as two u64 these are a count of
  // 1 and an offset of 0.
  for (size_t i = 0; i < points.size(); i += 2) points[i].x = 1;
  ASSERT_TRUE(addStroke(*large, points) && large->setSampleText(ctx, "sample", 6));
  const Bytes record = recordOf(*large);
  for (const auto& [old, samples] : {std::pair(u8(0), 0), {0, 300}, {1, 0}, {1, 300}}) {
    MemoryArchive stream(archiveOf(0, old));
    // Each sample is added by a program of its own, so the archive is closed in between and has a
    // complete index each time.
    for (i32 i = 0; i < samples; i++) ASSERT_TRUE(open(stream, 1)->addArchivedSample(ctx, small.get()));
    const Bytes before = stream.bytes();
    ASSERT_TRUE(open(stream, 1)->addArchivedSample(ctx, large.get()));
    const Bytes after = stream.bytes();
    Bytes disk;
    // One byte more is kept in each round, until the disk holds all that was written.
    for (size_t kept = 0; disk != after; kept++) {
      DiskOfKilledProgram killed(before, kept);
      ASSERT_TRUE(open(killed, 1)->addArchivedSample(ctx, large.get()));
      disk = killed.disk;
      // The whole record decides. If it is on the disk, the repair must find the new sample, and
      // otherwise it must bring back exactly the old archive.
      const Bytes& expected = std::ranges::search(disk, record).empty() ? before : after;
      Bytes found = repaired(disk);
      found.resize(expected.size());  // what was written of the sample may go on behind the archive
      ASSERT_EQ(found, expected) << kept;
    }
  }
  // A copy that lost its end still says where its index was, and there may lie such points soon.
  MemoryArchive stream(archiveOf(1));
  ASSERT_TRUE(open(stream, 1)->addArchivedSample(ctx, large.get()));
  // The record of the large sample begins at byte 40 and takes 541 bytes, so the cut at 500 lies
  // within it.
  MemoryArchive copy(Bytes(stream.bytes().begin(), stream.bytes().begin() + 500));
  const Owned<InkArchive> unfinished = open(copy, 1);
  for (const InkSample* sample : {small.get(), small.get(), large.get()}) {
    ASSERT_TRUE(unfinished->addArchivedSample(ctx, sample));
  }
  // `unfinished` is still open here and its index has not been completed, so opening a copy of its
  // bytes for reading must fail.
  EXPECT_EQ(checkSamples(copy.bytes()), -1);
}

/// A few programs after one another add samples to an archive, and many are killed. Now and then the disk damages some
/// bytes. Whatever samples were whole before are so afterwards, and without damage all can be read.
TEST_F(SamplesTest, noSampleIsLostFromTheDisk) {
  std::vector<Bytes> records;
  for (i32 i = 0; i < 20; i++) records.push_back(recordOf(*sampleNumber(i)));
  const auto wholeRecords = [&](const Bytes& disk) {
    std::vector<i32> whole;
    for (i32 i = 0; i < 20; i++) {
      // A record counts as whole when its bytes are found anywhere on the disk. The numbers come
      // out in rising order, which std::ranges::includes needs further down.
      if (!std::ranges::search(disk, records[size_t(i)]).empty()) whole.push_back(i);
    }
    return whole;
  };
  std::minstd_rand random;
  for (u32 round = 0; round < 300; round++) {
    const u8 old = round % 2;
    bool damaged = false;
    i32 next = 0;
    for (Bytes disk; next < 17;) {
      const std::vector<i32> before = wholeRecords(disk);
      // One program in four is not killed. The others get at least 8 bytes, since a new archive
      // with fewer could not be opened again, and without damage that would fail the test.
      DiskOfKilledProgram stream(disk, random() % 4 == 0 ? SIZE_MAX : 8 + random() % 300);
      {
        // The block closes the archive before the disk is looked at, so the writes made on closing
        // are part of it.
        const Owned<InkArchive> archive = open(stream, 1, old);
        if (!archive) {
          EXPECT_TRUE(damaged);
          break;
        }
        // A killed program may have lost its samples, so without damage the count says which
        // number comes next. After damage the count need not match the numbers, and they simply go
        // on.
        if (!damaged) next = i32(archive->archiveSampleCount(ctx));
        // At most three samples are added, and the loop goes on only below 17. The highest number
        // is therefore 18, within the 20 records.
        const i32 end = next + i32(random() % 4);
        EXPECT_TRUE(add(archive, next, end) || damaged);
        next = end;
      }
      disk = stream.disk;
      ASSERT_TRUE(std::ranges::includes(wholeRecords(disk), before)) << round;
      if (!damaged) {
        EXPECT_EQ(checkSamples(repaired(disk)), i32(wholeRecords(disk).size())) << round;
      }
      if (round % 3 != 0 || random() % 4 != 0) continue;
      damaged = true;
      const size_t at = random() % disk.size();
      // Up to 11 bytes become 0, 127 or 254, cut off at the end of the disk.
      std::fill_n(disk.begin() + at, std::min(disk.size() - at, random() % 12), u8(random() % 3 * 127));
    }
  }
}

TEST_F(SamplesTest, theHeaderOfANewRecordIsNoSampleCount) {
  // A version 256 archive that was not completed. Its second record begins where the count was, and as a number that is
  // 17,039,035. So many offsets would fit.
  const Bytes whole = archiveOf(1, 1);
  constexpr u32 size = 69'000'000;
  // Tag and version read as one u32 are 259 * 65536 + 65211 = 17,039,035. As many offsets of four
  // bytes take 68,156,140 bytes, and the 69,000,000 zeros have room for them. Read as a record
  // instead, the same zeros are exactly its body.
  LongArchive stream(Bytes(whole.begin(), whole.end() - 8) + bytesOf(u16(0xFEBB), u16(259), size), size);
  EXPECT_FALSE(open(stream));
  EXPECT_EQ(open(stream, 1)->archiveSampleCount(ctx), 2u);
}

/// Behind the last whole sample may lie points of one that broke off earlier.
TEST_F(SamplesTest, aPointIsNoRecord) {
  const Bytes whole = archiveOf(1);
  for (const i32 x : {-325, 65211}) {  // both begin with the tag
    // In place of the 16 bytes of index come a point and four bytes more. The low half of x is
    // 0xFEBB, y reads as a size of 4, and four bytes do follow. What tells them from a record is
    // the high half of x, 0xFFFF or 0 where the version would be.
    MemoryArchive stream(Bytes(whole.begin(), whole.end() - 16) + bytesOf(x, 4, 0));
    EXPECT_EQ(open(stream, 1)->archiveSampleCount(ctx), 1u);
  }
}

// ---- the distorter ----

class DistorterTest : public SamplesTest {
 protected:
  WideSequenceList twoStrokes() {
    constexpr Point<f32> points[] = {{0, 0}, {100, 40}, {300, -60}, {250, 200}};
    WideSequenceList ink;
    // The ends are counts from the start, so the strokes are points 0 to 1 and 2 to 3.
    EXPECT_TRUE(ink.points.assign(ctx, points) && ink.ends.assign(ctx, std::array{2u, 4u}));
    return ink;
  }
  const InkDistorter::Statics& distorter = InkDistorter::statics;
  const DistortionSigmas sigmas = {0.2f, 0.1f, 0.3f, 0.05f, 0.15f};
};

/// The numbers are worked out apart from this code, and hold to the last bit for x86-64 and 32-bit ARM.
TEST_F(DistorterTest, aSeedGivesTheSameInkEverywhere) {
  WideSequenceList whole = twoStrokes(), each = twoStrokes(), none;
  u32 seed = 12345;
  // Empty ink must not use up any draws. The next call still has to give the numbers that belong
  // to 12345.
  distorter.distortInkF32(ctx, sigmas, &seed, none);
  distorter.distortInkF32(ctx, sigmas, &seed, whole);
  EXPECT_EQ(allPointsOf(whole), (Points<f32>{{22.8431854f, 8.93705368f},
                                             {115.024391f, 34.6771088f},
                                             {284.730774f, -64.0587616f},
                                             {261.438416f, 156.740524f}}));
  EXPECT_EQ(seed, 980411738u);
  seed = 12345;
  distorter.distortStrokesF32(ctx, sigmas, &seed, each);
  // Here each stroke gets a map of its own. The first one is turned and scaled as in `whole`,
  // since the step between its two points is about (92.18, 25.74) in both, but it lies elsewhere.
  EXPECT_EQ(allPointsOf(each), (Points<f32>{{7.88580322f, 4.95958328f},
                                            {100.067009f, 30.6996365f},
                                            {245.469177f, -81.8837814f},
                                            {298.427246f, 197.750946f}}));
  EXPECT_EQ(seed, 2406323101u);

  PointSequenceList narrow;
  ASSERT_TRUE(distorter.inkF32ToI16(ctx, twoStrokes(), narrow));
  seed = 12345;
  distorter.distortInk16(ctx, sigmas, &seed, narrow);
  for (u32 i = 0; i < 4; i++) {
    // The i16 points must be the f32 result rounded to the nearest, so both ways have to take the
    // same draws.
    EXPECT_EQ(narrow.points[i], (Point<i16>{i16(std::lround(whole.points[i].x)), i16(std::lround(whole.points[i].y))}));
  }
}

TEST_F(DistorterTest, drawsStayWithinTheirLimits) {
  // The box is 100 wide and 20 high about the origin. The limits of the shifts follow from that: 2
  // * 0.05 * 100 = 10 and 2 * 0.15 * 20 = 6. The turn also goes to twice its sigma, 0.4.
  const CentredBox box = {-50, 50, -10, 10, 0, 0};
  f32 turn = 0, aspect = 0, smallest = 1, largest = 1, xShift = 0, yShift = 0;
  u32 seed = 1;
  for (u32 i = 0; i < 3000; i++) {
    AffineMatrix map;
    distorter.distortInk(ctx, {}, sigmas, &seed, box, map);
    // The two lengths are the scales along x and y, whatever the turn. The smaller one counts as
    // the scale, and the larger divided by it as the aspect, which is therefore at least 1.
    const f32 xScale = std::hypot(map.a, map.b), yScale = std::hypot(map.c, map.d), scale = std::min(xScale, yScale);
    turn = std::max(turn, std::abs(std::atan2(map.b, map.a)));
    aspect = std::max(aspect, std::max(xScale, yScale) / scale);
    smallest = std::min(smallest, scale);
    largest = std::max(largest, scale);
    xShift = std::max(xShift, std::abs(map.tx));
    yShift = std::max(yShift, std::abs(map.ty));
  }
  for (const auto& [seen, limit] :
       {std::pair{turn, 0.4f}, {aspect, 1.2f}, {smallest, 1 / 1.3f}, {largest, 1.3f}, {xShift, 10.f}, {yShift, 6.f}}) {
    // The largest value seen must come close to its limit and not only stay below it, so a range
    // that is too narrow fails as well.
    EXPECT_NEAR(seen, limit, 0.002f);
  }
}

TEST_F(DistorterTest, onlyNoRotationAndNegativeShiftsTakeNoDraws) {
  const auto seedAfter = [&](DistortionSigmas wanted) {
    u32 seed = 12345;
    AffineMatrix map;
    distorter.distortInk(ctx, {}, wanted, &seed, {}, map);
    return seed;
  };
  // A sigma of 0 for aspect, scale or shift still takes its draws, so the seed ends where it does
  // with all five set.
  EXPECT_EQ(seedAfter({0.2f, 0, 0, 0, 0}), seedAfter(sigmas));
  // From this seed the first pair of steps is accepted, for the aspect. One more is for the scale.
  u32 seed = 12345;
  // Two steps for the pair and one for the scale make three. The u32 wraps at 2^32, as the
  // generator does.
  for (u32 step = 0; step < 3; step++) seed = 214013 * seed + 2531011;
  EXPECT_EQ(seedAfter({0, 0.1f, 0.3f, -1, -1}), seed);
}

TEST_F(DistorterTest, turnsAndMirrorsAboutTheCentre) {
  const auto moved = [&](DistortionBase base) {
    AffineMatrix map;
    Point<i16> point = {13, -19};
    // The centre is (10, -20), so the point lies at (3, 1) from it. The quarter turn takes that to
    // (1, -3), which is (11, -23), and the mirrors change the sign of one part each. Without a
    // seed nothing is drawn.
    distorter.distortInk(ctx, base, sigmas, nullptr, {0, 20, -40, 0, 10, -20}, map);
    // The range ends one behind the last coordinate, hence &point.y + 1.
    distorter.transformPoints16(ctx, &point.x, &point.y + 1, map);
    return point;
  };
  EXPECT_EQ(moved({}), (Point<i16>{13, -19}));
  EXPECT_EQ(moved({std::numbers::pi_v<f32> / 2}), (Point<i16>{11, -23}));
  EXPECT_EQ(moved({0, 1, 0}), (Point<i16>{7, -19}));
  EXPECT_EQ(moved({0, 0, 1}), (Point<i16>{13, -21}));
}

TEST_F(DistorterTest, inkGoesToTheHostAndBack) {
  WideSequenceList ink = twoStrokes();
  ink.points[2] = {1.9f, -1.9f};
  // This opens a third stroke without points. Strokes 1 and 2 are exported, and the empty one must
  // survive both ways, hence the count of 2 at the end.
  ASSERT_TRUE(openWideSequence(ctx, ink));
  forEachFailingAllocation(engine, [&] {
    PointSequenceList narrow;
    WideSequenceList wide;
    const host::Object floats(engine.handle(), distorter.exportInkF32(ctx, ink, 1, 3, 0, 0));
    if (!floats || !distorter.importHostInk16(ctx, floats.get(), narrow)) return false;
    const host::Object shorts(engine.handle(), distorter.exportInk16(ctx, narrow, 0, 2, 0, 0));
    if (!shorts || !distorter.importHostInkF32(ctx, shorts.get(), wide)) return false;
    // On the way through i16 the fractions are cut off and not rounded: 1.9 becomes 1 and -1.9
    // becomes -1.
    return wide.count() == 2 && allPointsOf(wide) == Points<f32>{{1, -1}, {250, 200}};
  });
  // A range that ends before it begins gives no object, and an object that is not ink is not
  // imported.
  EXPECT_EQ(distorter.exportInkF32(ctx, ink, 2, 1, 0, 0), 0u);
  EXPECT_FALSE(distorter.importHostInkF32(ctx, sampleNumber(0).get(), ink));
}

}  // namespace
}  // namespace tavorine
