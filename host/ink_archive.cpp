/*
 * Keeps recorded ink in an archive by way of the component's function tables for samples and
 * archives. One sample object, made by the constructor, serves both directions: add fills it and
 * appends it, while read lets the archive fill it, stores it into memory and takes the ink out of
 * those bytes. Each add or read therefore overwrites what the one before left in the sample, and
 * two calls on one InkArchive must not overlap.
 */
#include "host/ink_archive.h"

#include <algorithm>
#include <cstring>

#include "core/object/held.h"
#include "host/runtime/memory.h"
#include "tavorine/samples.h"

namespace tavorine::host {

namespace {

const InkSampleFunctions& samples(Context& ctx) {
  return statics<InkSampleFunctions>(ctx);
}
const InkArchiveFunctions& archives(Context& ctx) {
  return statics<InkArchiveFunctions>(ctx);
}

/// Takes numbers from a stored sample. Nothing is checked: the component has just written it.
struct StoredSample {
  // There is no end to compare with, so the takes have to follow the stored order and sizes
  // exactly.
  const u8* next;

  template <class T>
  T take() {
    T value;
    // The fields are packed, so they may be unaligned: after a count of two bytes and a kind of
    // one, the first stroke's length starts at byte 3. Hence the copy instead of a cast.
    std::memcpy(&value, next, sizeof value);
    next += sizeof value;
    return value;
  }
};

RecordedInk inkOf(StoredSample stored) {
  // GuideBytes is indexed by kind and tells how many bytes follow the kind byte: kind 2 skips 8,
  // kind 4 skips 14. Entry 1 is not used, as strokes are taken apart before.
  constexpr u8 Stroke = 1, GuideBytes[] = {0, 0, 8, 8, 14, 16, 14, 16};
  RecordedInk ink;
  for (u32 items = stored.take<u16>(); items > 0; items--) {
    const u8 kind = stored.take<u8>();
    if (kind == Stroke) {
      // The vector is made with its full number of points, which the loop then overwrites.
      auto& points = ink.strokes.emplace_back(stored.take<u16>());
      for (Point<i32>& point : points) point = stored.take<Point<i32>>();
    } else if (kind < std::size(GuideBytes)) {
      stored.next += GuideBytes[kind];
    }
  }
  const u16 length = stored.take<u16>();
  ink.text.assign(reinterpret_cast<const char*>(stored.next), length);
  return ink;
}

}  // namespace

InkArchive::InkArchive(Engine& engine, ArchiveStream& stream, bool append)
    : engine_(engine), sample_(engine.create(TypeId::InkSample)) {
  Context& ctx = engine.context();
  // Without a sample no archive is opened. The other methods can thus test archive_ alone and rely
  // on sample_.
  if (!sample_) return;
  const auto& initialisers =
      *static_cast<const InkArchiveInitialisers*>(ctx.types->initTableOf(ctx, TypeId::InkArchive));
  tavorine::Object* archive = ctx.types->allocateObject(ctx, ctx.classOf(TypeId::InkArchive));
  if (!archive) return;
  if (initialisers.openToAppend(ctx, archive, 0, &stream, 0, append)) {
    // The engine takes over the archive only once it is initialised. One that failed to open is
    // given back as bare memory below.
    archive_ = engine.adopt(archive);
  } else {
    ctx.types->freeObject(ctx, archive);
  }
}

u64 InkArchive::count() const {
  Context& ctx = engine_.context();
  return archive_ ? archives(ctx).archiveSampleCount(ctx, archive_.get()) : 0;
}

bool InkArchive::add(const RecordedInk& ink) {
  Context& ctx = engine_.context();
  tavorine::Object* sample = sample_.get();
  if (!archive_) return bool(ctx.fail(ErrorNotReady));
  const size_t textBytes = std::min<size_t>(ink.text.size(), UINT32_MAX);  // the component says how many are too many
  const auto& input =
      *static_cast<const ShortInkInput<i32>*>(ctx.types->interfaceOfType(ctx, TypeId::InkSample, InkInputShortI32));
  // This drops the ink and text that an earlier add or read left in the shared sample.
  if (!input.resetInput(ctx, sample, 1)) return false;
  if (!samples(ctx).setSampleText(ctx, sample, ink.text.data(), u32(textBytes))) return false;
  for (const std::vector<Point<i32>>& points : ink.strokes) {
    constexpr i32 Stride = sizeof(Point<i32>);
    // An empty stroke has no points[0] and is left out, so three strokes with an empty one among
    // them come back as two.
    if (points.empty()) continue;
    const i32 count = i32(std::min<size_t>(points.size(), INT32_MAX));
    if (!input.addStroke(ctx, sample, &points[0].x, Stride, &points[0].y, Stride, count)) return false;
  }
  // The archive sees the sample only when it is complete; a failure above appends nothing.
  return archives(ctx).addArchivedSample(ctx, archive_.get(), sample) != 0;
}

std::optional<RecordedInk> InkArchive::read(u64 index) {
  Context& ctx = engine_.context();
  if (!archive_) return ctx.fail(ErrorNotReady), std::nullopt;
  return runtime::orOutOfMemory(ctx, [&]() -> std::optional<RecordedInk> {
    if (!archives(ctx).readArchivedSample(ctx, archive_.get(), index, sample_.get())) return std::nullopt;
    // All its memory is taken here: when it runs out later, the stream only says that it is full.
    MemoryArchive stored(std::vector<u8>(samples(ctx).inkSampleSize(ctx, sample_.get())));
    // The writer is declared after `stored` and so ends before the memory it writes to.
    const Owned<StreamWriter> writer(ctx, statics<StreamWriter>(ctx).openArchive(ctx, &stored, 0));
    if (!writer || !samples(ctx).saveInkSample(ctx, sample_.get(), writer.get())) return std::nullopt;
    return inkOf({stored.bytes().data()});
  });
}

}  // namespace tavorine::host
