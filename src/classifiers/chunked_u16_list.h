// A stack of 16-bit values that grows by blocks, so that nothing is moved. Values are counted from the newest one.
#pragma once

#include <span>

#include "tavorine/context.h"

namespace tavorine {

class ChunkedU16List {
 public:
  explicit ChunkedU16List(Context& ctx) : ctx_(ctx) {}
  ChunkedU16List(const ChunkedU16List&) = delete;
  ~ChunkedU16List() { freeChunkedU16List(); }

  bool pushChunkedU16(u16 value);
  u32 chunkedU16Count() const;
  /// The value pushed `i` pushes ago; it must exist.
  u16 chunkedU16At(u32 i) const;
  /// Whether these are all values, the newest first.
  bool chunkedU16Equals(std::span<const u16> values) const;
  /// Keeps a block for what comes next.
  void clearChunkedU16List();
  void freeChunkedU16List();

 private:
  static constexpr u32 BlockSize = 128;
  /// Filled from its last value to its first.
  struct Block {
    Block* older;
    u16 values[BlockSize];
  };

  Context& ctx_;
  Block* newest_ = nullptr;
  u32 freeCount_ = 0;  ///< values that the newest block still has room for
};

}  // namespace tavorine
