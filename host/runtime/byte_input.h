// What a stream reader reads from: bytes in memory, a function of the caller, or an archive. All three keep count of
// the open blocks, and nothing is ever read past the end of the innermost one.
#pragma once

#include <memory>
#include <vector>

#include "tavorine/streams.h"

namespace tavorine::runtime {

/// A position or size that nobody knows.
inline constexpr u64 Unknown = ~u64{0};

/// The bytes from a position up to the next multiple.
constexpr u32 paddingAt(u64 position, u32 multiple) {
  return multiple == 0 ? 0 : u32((multiple - position % multiple) % multiple);
}

struct BlockHeader {
  u16 tag, version;
  u32 size;  ///< of what follows the header
};
static_assert(sizeof(BlockHeader) == 8);

/// A function that reads `count` bytes and returns how many there were.
using SourceFunction = u32 (*)(void* buffer, u32 count, void* user);

class ByteInput : public ByteStream {
 public:
  virtual ~ByteInput() = default;

  virtual u64 position(Context&) const = 0;
  /// Up to the end of the innermost block or of the data, whichever comes first.
  virtual u64 bytesLeft(Context&) const = 0;
  /// Whether so many bytes really follow. A function of the caller must deliver them to tell.
  virtual bool has(Context& ctx, u64 bytes) { return bytes <= bytesLeft(ctx); }
  /// All or nothing; reports when the data end before.
  virtual bool read(Context&, void* to, u64 bytes) = 0;
  virtual bool skip(Context&, u64 bytes) = 0;
  /// Copies what comes next without consuming it, and returns how much there was of it.
  virtual u32 peek(Context&, void* to, u32 bytes) = 0;
  virtual const u8* currentAddress() const { return nullptr; }

  /// Starts a block that `size` bytes from here ends.
  void openBlock(Context&, u64 size);
  /// Goes to the end of the innermost block, whatever was read of it.
  bool endBlock(Context&);
  size_t openBlocks() const { return blocks_.size(); }
  /// Forgets the blocks that were opened since and stays where it is.
  void forgetBlocks(size_t keep);

  /// How many objects that are being read lie around the current position.
  u32 objectDepth = 0;

 protected:
  /// Where the innermost block ends, or the data as far as that is known.
  u64 limit_ = Unknown;
  virtual void limitChanged() {}

 private:
  struct OpenBlock {
    u64 end;  ///< as its header has it
    u64 outerLimit;
  };
  std::vector<OpenBlock> blocks_;
};

/// With `resident`, the bytes outlive everything that is loaded from them and may be pointed to.
std::unique_ptr<ByteInput> inputFromMemory(const void* bytes, u64 length, bool resident);
std::unique_ptr<ByteInput> inputFromSource(SourceFunction, void* user);
/// Shares the archive's position.
std::unique_ptr<ByteInput> inputFromArchive(Context&, ArchiveStream*);

}  // namespace tavorine::runtime
