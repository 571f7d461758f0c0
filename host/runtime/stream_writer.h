// Type 16: writes blocks and nested objects. A block's length is only known when it ends, so everything since the
// outermost open block waits in memory; then the true lengths are in the headers and the bytes go on.
#pragma once

#include <memory>
#include <vector>

#include "core/object/class_kit.h"
#include "host/runtime/byte_input.h"

namespace tavorine::runtime {

/// A function that takes `count` bytes and returns how many it took.
using SinkFunction = u32 (*)(const void* bytes, u32 count, void* user);

class ByteOutput final : public ByteStream {
 public:
  ByteOutput(SinkFunction sink, void* user);
  ByteOutput(Context&, ArchiveStream*);  ///< shares the archive's position

  u64 position(Context&) const;
  bool write(Context&, const void* from, u64 bytes);
  bool writeZeros(Context&, u64 bytes);
  bool flush(Context&);

  bool beginBlock(Context&, const BlockHeader&);
  bool endBlock(Context&);
  size_t openBlocks() const { return blocks_.size(); }
  /// Drops the innermost blocks and what was written into them.
  void dropBlocks(size_t keep);

  /// How many objects that are being written lie around the current position.
  u32 objectDepth = 0;

 private:
  bool handOn(Context&, const void* from, u64 bytes);

  SinkFunction sink_ = nullptr;
  void* user_ = nullptr;
  ArchiveStream* archive_ = nullptr;
  u64 origin_ = 0;    ///< of an archive: its position when this was opened
  u64 handedOn_ = 0;  ///< to a sink
  std::vector<u8> waiting_;
  std::vector<size_t> blocks_;  ///< where the open blocks' headers lie in `waiting_`
};

class Writer final : public StreamWriter {
 public:
  bool init(Context&);  ///< to nowhere: what leaves the outermost block is refused
  bool init(Context&, std::unique_ptr<ByteOutput> output, u32 option);
  void destroy(Context&) { delete &output(); }

  bool beginBlock(Context& ctx, u16 tag, u16 version, u32 size) {
    return output().beginBlock(ctx, {tag, version, size});
  }
  bool endBlock(Context& ctx) { return output().endBlock(ctx); }
  bool flush(Context& ctx) { return output().flush(ctx); }
  bool writeObject(Context&, tavorine::Object* object);
  template <class T>
  bool writeNumber(Context& ctx, T value) {
    return output().write(ctx, &value, sizeof value);
  }

  static const Statics statics;

 private:
  ByteOutput& output() { return *static_cast<ByteOutput*>(stream); }
};

/// Appends the object's stored form to the bytes.
bool saveObject(Context&, tavorine::Object*, u32 option, std::vector<u8>& bytes);

}  // namespace tavorine::runtime
