// Random-access streams on which ink archives live: in memory or in a file, for reading, writing or both. The component
// is handed one as an argument, for example when it opens an ink archive.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "tavorine/streams.h"

namespace tavorine::host {

/// What all archives share: one position for reading and writing, which never lies past the end.
class Archive : public ArchiveStream {
 public:
  enum Access { ReadAndWrite, ReadOnly, WriteOnly };

  Archive(const Archive&) = delete;
  virtual ~Archive() = default;
  virtual bool isOpen() const { return true; }

 protected:
  explicit Archive(Access access) : ArchiveStream{&table}, access_(access) {}

  virtual u64 size() const = 0;
  /// Both return how much there was or was taken.
  virtual u32 readAt(u64 position, void* to, u32 count) = 0;
  virtual u32 writeAt(u64 position, const void* from, u32 count) = 0;
  virtual bool flush() { return true; }

  std::string whyClosed_;  ///< what the system said when it could not be opened

 private:
  static const Methods table;
  static Archive& self(ArchiveStream* stream) { return *static_cast<Archive*>(stream); }
  bool seek(u64 offset, u32 origin);

  Access access_;
  u64 position_ = 0;
};

class MemoryArchive final : public Archive {
 public:
  explicit MemoryArchive(std::vector<u8> contents = {}, Access access = ReadAndWrite)
      : Archive(access), bytes_(std::move(contents)) {}

  const std::vector<u8>& bytes() const { return bytes_; }

 private:
  u64 size() const override { return bytes_.size(); }
  u32 readAt(u64 position, void* to, u32 count) override;
  u32 writeAt(u64 position, const void* from, u32 count) override;

  std::vector<u8> bytes_;
};

class FileArchive final : public Archive {
 public:
  /// Keeps what is in the file. For writing, the file is made when there is none.
  explicit FileArchive(const std::filesystem::path&, Access = ReadAndWrite);
  bool isOpen() const override { return file_.is_open(); }

 private:
  u64 size() const override { return size_; }
  u32 readAt(u64 position, void* to, u32 count) override;
  u32 writeAt(u64 position, const void* from, u32 count) override;
  bool flush() override { return file_.pubsync() == 0; }
  bool moveTo(u64 position, bool forWriting);

  std::filebuf file_;
  u64 size_ = 0;
  u64 filePosition_ = 0;
  bool writing_ = false;  ///< a file must be told when reading and writing alternate
};

}  // namespace tavorine::host
