// A set of byte strings in one compact array: words share their beginnings, and nodes are named by their index.
#pragma once

#include <span>

#include "core/array.h"
#include "core/object/light_object.h"

namespace tavorine {

struct ByteTrieNode {
  u32 firstChild : 24;  ///< the newest child comes first
  u32 byte : 8;
  u32 nextSibling : 24;
  u32 endOfWord : 8;
};
static_assert(sizeof(ByteTrieNode) == 8);

class ByteTrie final : public LightObject {
 public:
  static constexpr u32 None = 0xFFFFFF, MaxNodes = 0x7FFFFF;

  static const LightClassRecord record;
  bool init(Context&, InitCursor&);
  u32 extraSize() const { return nodes_.memorySize(); }

  /// Inserts bytes below a node; node 0 is the root. Without `endFlag` they are only the beginning of words. On failure
  /// such a beginning may be left.
  bool insertByteRange(Context&, u32 startNode, std::span<const u8> bytes, u8 endFlag);
  bool insertByteString(Context&, const char* text);
  /// The node where the word ends, or `None`.
  u32 findByteRange(std::span<const u8> bytes) const;
  u32 findByteString(const char* text) const;

  u32 longestWord() const { return longestWord_; }
  std::span<const ByteTrieNode> nodes() const { return nodes_; }

 private:
  u32 takeByteTrieNode(Context&, ByteTrieNode);
  u32 childOf(u32 node, u8 byte) const;

  Array<ByteTrieNode> nodes_;
  u32 longestWord_ = 0;
};

}  // namespace tavorine
