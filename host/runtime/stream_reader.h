// Type 15: reads blocks and nested objects from a byte input.
#pragma once

#include <span>

#include "core/object/class_kit.h"
#include "host/runtime/byte_input.h"

namespace tavorine::runtime {

/// How deep stored objects may lie in each other.
inline constexpr u32 MaximumObjectDepth = 16;

/// What a stored object begins with, inside its block.
struct ObjectHeader {
  u32 typeId;
  u32 zero;
};

class Reader final : public StreamReader {
 public:
  bool init(Context&);  ///< on no data at all
  bool init(Context&, std::unique_ptr<ByteInput> input);
  void destroy(Context&) { delete &input(); }

  bool readBlockHeader(Context&, u16* tag, u16* version);
  bool peekHeader(Context&, u16* tag, u16* version, u32* size);
  bool endBlock(Context& ctx) { return input().endBlock(ctx); }
  tavorine::Object* readObject(Context&);

  static const Statics statics;

 private:
  ByteInput& input() { return *static_cast<ByteInput*>(stream); }
};

/// Reads the object that the bytes begin with. With `resident`, it may point into them.
tavorine::Object* loadObject(Context&, std::span<const u8> bytes, bool resident);

}  // namespace tavorine::runtime
