// Samples, archives and the distorter as a host reaches them: by the tables of the built library.
#include "host/ink_archive.h"

#include <unistd.h>

#include "host/error_text.h"
#include "ink/samples/archive.h"
#include "ink/samples/distorter.h"
#include "library_fixture.h"

namespace tavorine {
namespace {

// Writes one-point samples into ink archives in memory and in files, reads them back, and checks
// the file sizes, the errors and the arithmetic of the distorter. One test uses the initialisers
// and functions of the library's tables directly, another the host's own wrapper. In the fixture
// one `sample` object serves all writing and reading, so each add() resets it and each read
// overwrites it. An archive writes its end when it is closed, so its stream has to outlive it.
class InkArchiveTest : public LibraryTest {
 protected:
  ~InkArchiveTest() { std::filesystem::remove(path); }

  template <class Initialiser, class... Arguments>
  Owned<InkArchive> open(Initialiser initialiser, Arguments... arguments) {
    // The storage is allocated first and initialised by the given function. If that fails, it is
    // freed here and the caller gets an empty owner, which add() and textsOf() accept.
    Object* storage = ctx.types->allocateObject(ctx, ctx.classOf(InkArchive::typeId));
    if (initialiser(ctx, storage, 0, arguments...)) return {ctx, static_cast<InkArchive*>(storage)};
    ctx.types->freeObject(ctx, storage);
    return {};
  }
  /// A sample of one point.
  bool add(const Owned<InkArchive>& archive, const std::string& text) {
    const auto& input = *interfaceOf<ShortInkInput<i32>>(ctx, sample.get(), InkInputShortI32);
    const u16 label = 'a';
    // The first character is also the coordinate of the point, so textsOf() can tell whether ink
    // and text still belong together. `text` must not be empty.
    const i32 x = text[0];
    const bool isFirst = archive && archives.archiveSampleCount(ctx, archive.get()) == 0;
    return archive && archives.addArchiveLabels(ctx, archive.get(), &label, isFirst) &&
           input.resetInput(ctx, sample.get(), isFirst) && !statics<InkSample>(ctx).sampleHasItems(ctx, sample.get()) &&
           input.addStroke(ctx, sample.get(), &x, 0, &x, 0, 1) &&
           statics<InkSample>(ctx).setSampleText(ctx, sample.get(), text.data(), u32(text.size())) &&
           archives.addArchivedSample(ctx, archive.get(), sample.get());
  }
  /// The texts of all its samples, the last first.
  std::string textsOf(const Owned<InkArchive>& archive) {
    std::string texts;
    // The unsigned index is compared before it is lowered, so two samples are read as 1, then 0,
    // and an empty archive is not read at all.
    for (u64 i = archive ? archives.archiveSampleCount(ctx, archive.get()) : 0; i-- > 0;) {
      if (!archives.readArchivedSample(ctx, archive.get(), i, sample.get())) return "?";
      EXPECT_EQ(sample->runs().points[0].x, sample->text()[0]);
      texts += sample->text();
    }
    return texts;
  }

  Context& ctx = engine.ctx;
  const InkArchive::Statics& archives = statics<InkArchive>(ctx);
  const InkArchiveInitialisers& initialisers =
      *static_cast<const InkArchiveInitialisers*>(ctx.types->initTableOf(ctx, InkArchive::typeId));
  const Owned<InkSample> sample = newObject<InkSample>(ctx, InkSample::typeId);
  // The process number keeps test programs that run side by side out of each other's file.
  const std::string path = testing::TempDir() + "tavorine_archive_" + std::to_string(getpid());
};

TEST_F(InkArchiveTest, keepsSamplesInMemoryAndInAFile) {
  const Owned<InkArchive> inMemory = open(initialisers.inMemory.arguments);
  ASSERT_TRUE(add(inMemory, "one") && add(inMemory, "two"));
  EXPECT_EQ(textsOf(inMemory), "twoone");

  for (const bool oldVersion : {false, true}) {
    const auto file = [&] { return std::make_unique<host::FileArchive>(path); };
    // The second round needs a fresh file, since an existing one opened with version 1 can only be
    // read.
    std::filesystem::remove(path);
    {
      // Declared before the archive and so destroyed after it, which lets the archive still write
      // its end: 8 more bytes in the old version, 16 in the new.
      const auto stream = file();
      const Owned<InkArchive> archive =
          oldVersion ? open(initialisers.openWithVersion, stream.get(), u8(1)) : open(initialisers.open, stream.get());
      ASSERT_TRUE(add(archive, "one"));
      EXPECT_EQ(std::filesystem::file_size(path), 42u) << "nothing waits in the program";
    }
    EXPECT_EQ(std::filesystem::file_size(path), oldVersion ? 50u : 58u);
    EXPECT_FALSE(add(open(initialisers.openWithVersion, file().get(), u8(1)), "only for reading"));
    ASSERT_TRUE(add(open(initialisers.openToAppend, file().get(), u8(0), u8(1)), "two"));
    host::FileArchive stream(path, host::FileArchive::ReadOnly);
    EXPECT_EQ(textsOf(open(initialisers.open, &stream)), "twoone");
  }
}

TEST_F(InkArchiveTest, givesAnApplicationItsInkBack) {
  const host::RecordedInk inks[] = {{"één", {{{1, -2}, {70000, 4}}, {{5, 6}}}}, {"", {}}};
  std::vector<u8> unfinished;
  {
    host::MemoryArchive stream;
    host::InkArchive archive(engine, stream);
    ASSERT_TRUE(archive.add(inks[0]) && archive.add(inks[1]));
    // Copied while the archive is open, so the end that closing writes is not in it.
    unfinished = stream.bytes();  // as a killed program leaves it
  }
  host::MemoryArchive stream(unfinished);
  EXPECT_FALSE(host::InkArchive(engine, stream));
  EXPECT_EQ(engine.lastError(), ErrorBadFormat);
  // The plain opening has just failed. Opening with `true` accepts the unfinished bytes and
  // completes them in the stream, so the plain opening below succeeds.
  EXPECT_EQ(host::InkArchive(engine, stream, true).count(), 2u);
  host::InkArchive archive(engine, stream);
  for (u32 i = 0; i < 2; i++) EXPECT_EQ(archive.read(i), inks[i]);
  EXPECT_EQ(archive.read(2), std::nullopt);

  for (const auto& [name, reason] :
       {std::pair{path + "_missing", "No such file or directory"}, {testing::TempDir(), "Is a directory"}}) {
    host::FileArchive file(name, host::FileArchive::ReadOnly);
    EXPECT_FALSE(host::InkArchive(engine, file));
    EXPECT_EQ(engine.lastError(), ErrorNoTarget);
    EXPECT_EQ(host::lastErrorText(engine), reason);
  }
}

TEST_F(InkArchiveTest, offersTheDistorter) {
  i16 points[] = {5, -5, 0, 1};
  // Two points, (5, -5) and (0, 1). The first gives x = 0.5 * 5 - 0.4 * 5 = 0.5 and y = -2.5,
  // which become 1 and -3: halves are rounded away from zero. The second gives 0.4 and 0.5, so 0
  // and 1.
  statics<InkDistorterFunctions>(ctx).transformPoints16(ctx, points, points + 4, {.a = 0.5f, .b = 0.4f, .d = 0.5f});
  EXPECT_EQ(std::to_array(points), (std::array<i16, 4>{1, -3, 0, 1}));
}

}  // namespace
}  // namespace tavorine
