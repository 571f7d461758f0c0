/*
 * Answers stream calls from a C++ object. The function table turns the stream back into its
 * Archive and hands the shared position to a virtual readAt or writeAt; the position then moves by
 * the count that comes back. Because seek refuses whatever lies past the end, both archives may
 * rely on a position within their size.
 */
#include "host/archive_stream.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "host/runtime/memory.h"

namespace tavorine::host {

using runtime::orOutOfMemory;

constinit const ArchiveStream::Methods Archive::table = {
    .object = {.destroy = [](Context&, Object*) {},
               .getClass = [](Context&, const Object*) -> Class* { return nullptr; }},
    .position = [](Context&, ArchiveStream* stream) { return self(stream).position_; },
    .seek = [](Context& ctx, ArchiveStream* stream, u64 offset, u32 origin) -> i32 {
      Archive& archive = self(stream);
      // Or it would pass for an empty one.
      if (!archive.isOpen()) return runtime::failBecause(ctx, ErrorNoTarget, archive.whyClosed_);
      return archive.seek(offset, origin) || bool(ctx.fail(ErrorInvalidArgument, uintptr_t(offset)));
    },
    .read = [](Context&, ArchiveStream* stream, void* to, u32 count) -> u32 {
      Archive& archive = self(stream);
      const u32 read = archive.access_ == WriteOnly ? 0 : archive.readAt(archive.position_, to, count);
      archive.position_ += read;
      return read;
    },
    .write = [](Context&, ArchiveStream* stream, const void* from, u32 count) -> u32 {
      Archive& archive = self(stream);
      const u32 written = archive.access_ == ReadOnly ? 0 : archive.writeAt(archive.position_, from, count);
      archive.position_ += written;
      return written;
    },
    .flush = [](Context&, ArchiveStream* stream) -> i32 { return self(stream).flush(); },
};

/// Offsets may point back: they are added modulo 2^64.
bool Archive::seek(u64 offset, u32 origin) {
  if (origin > FromEnd) return false;
  // At position 10 an offset of 2^64 - 4 from there gives 6. At position 3 it wraps to 2^64 - 1,
  // which is past the size and is refused, with the position left as it was.
  const u64 position = offset + (origin == FromStart ? 0 : origin == FromCurrent ? position_ : size());
  if (position > size()) return false;
  position_ = position;
  return true;
}

// ---- memory ----

u32 MemoryArchive::readAt(u64 position, void* to, u32 count) {
  const u32 available = u32(std::min<u64>(count, bytes_.size() - position));
  if (available != 0) std::memcpy(to, bytes_.data() + position, available);
  return available;
}

u32 MemoryArchive::writeAt(u64 position, const void* from, u32 count) {
  return orOutOfMemory([&] {
    // The room is found by subtraction, which can't wrap because the position is at most the size.
    // With 10 bytes, position 8 and count 5, 2 < 5 grows them to 13; a write that fits leaves the
    // size alone.
    if (bytes_.size() - position < count) bytes_.resize(size_t(position) + count);
    if (count != 0) std::memcpy(bytes_.data() + position, from, count);
    return count;
  });
}

// ---- a file ----

FileArchive::FileArchive(const std::filesystem::path& path, Access access) : Archive(access) {
  std::error_code error;
  auto mode = std::ios::in | std::ios::binary;
  if (access != ReadOnly) mode |= std::ios::out;
  // Opening for in and out does not make a file. trunc does, but it would empty one that is there,
  // so it is added only when there is none.
  if (access != ReadOnly && !std::filesystem::exists(path, error)) mode |= std::ios::trunc;
  // This has to come before open: libstdc++ ignores it on an open file.
  if (access != ReadOnly) file_.pubsetbuf(nullptr, 0);  // what was written stays when the program is killed
  const bool isFolder = std::filesystem::is_directory(path, error);  // it would open, and then fail to be read
  if (isFolder || !file_.open(path, mode)) whyClosed_ = std::strerror(isFolder ? EISDIR : errno);
  const auto end = file_.is_open() ? std::streamoff(file_.pubseekoff(0, std::ios::end)) : 0;
  filePosition_ = size_ = end > 0 ? u64(end) : 0;
}

bool FileArchive::moveTo(u64 position, bool forWriting) {
  if (position == filePosition_ && forWriting == writing_) return true;
  if (std::streamoff(file_.pubseekpos(std::streamoff(position))) < 0) return false;
  filePosition_ = position;
  writing_ = forWriting;
  return true;
}

u32 FileArchive::readAt(u64 position, void* to, u32 count) {
  if (!moveTo(position, false)) return 0;
  // A disk that can't be read throws here, and nobody knows where the file stands then.
  const u32 read = orOutOfMemory([&] { return u32(file_.sgetn(static_cast<char*>(to), std::streamsize(count))); });
  // After a read of nothing the position is set to one that no caller asks for, so the next moveTo
  // must seek.
  filePosition_ = read != 0 ? position + read : UINT64_MAX;
  return read;
}

u32 FileArchive::writeAt(u64 position, const void* from, u32 count) {
  if (!moveTo(position, true)) return 0;
  const u32 written = u32(file_.sputn(static_cast<const char*>(from), std::streamsize(count)));
  filePosition_ += written;
  size_ = std::max(size_, filePosition_);
  return written;
}

}  // namespace tavorine::host
