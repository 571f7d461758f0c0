/*
 * Stores byte strings as paths through nodes that name each other by their index in one array.
 * `init` makes node 0, the root, from which lookups start. Insertion and lookup go down one byte
 * at a time through `childOf`; insertion adds the nodes that are missing, and lookup accepts a
 * path only if its last node ends a word.
 */
#include "core/labels/byte_trie.h"

#include <algorithm>

namespace tavorine {

constinit const LightClassRecord ByteTrie::record = lightRecord<ByteTrie>(LightObject::record);

bool ByteTrie::init(Context& ctx, InitCursor&) {
  return takeByteTrieNode(ctx, {.firstChild = None, .byte = 0, .nextSibling = None, .endOfWord = 0}) != None;
}

u32 ByteTrie::takeByteTrieNode(Context& ctx, ByteTrieNode node) {
  const u32 index = nodes_.count();
  if (index == MaxNodes) {
    ctx.fail(ErrorCapacityExhausted, MaxNodes);
    return None;
  }
  return nodes_.append(ctx, node) ? index : None;
}

u32 ByteTrie::childOf(u32 node, u8 byte) const {
  u32 child = nodes_[node].firstChild;
  while (child != None && nodes_[child].byte != byte) child = nodes_[child].nextSibling;
  return child;
}

bool ByteTrie::insertByteRange(Context& ctx, u32 startNode, std::span<const u8> bytes, u8 endFlag) {
  if (startNode >= nodes_.count()) return false;
  u32 node = startNode;
  for (size_t i = 0; i < bytes.size(); i++) {
    // The end flag goes to the last byte alone, so an empty range marks nothing.
    const u8 end = i + 1 == bytes.size() ? endFlag : 0;
    u32 child = childOf(node, bytes[i]);
    if (child == None) {
      // The new node goes in front of its siblings: after "ab", inserting "ac" makes c point to b
      // and a point to c. The parent is looked up again by index afterwards, because the append
      // may move the array.
      child = takeByteTrieNode(
          ctx, {.firstChild = None, .byte = bytes[i], .nextSibling = nodes_[node].firstChild, .endOfWord = end});
      if (child == None) return false;
      nodes_[node].firstChild = child & 0xFFFFFF;
    } else if (end) {
      nodes_[child].endOfWord = 1;
    }
    node = child;
  }
  if (endFlag) longestWord_ = std::max(longestWord_, u32(bytes.size()));
  return true;
}

u32 ByteTrie::findByteRange(std::span<const u8> bytes) const {
  u32 node = 0;
  for (u8 byte : bytes) {
    node = childOf(node, byte);
    if (node == None) return None;
  }
  return nodes_[node].endOfWord ? node : None;
}

static std::span<const u8> bytesOf(const char* text) {
  return {reinterpret_cast<const u8*>(text), std::strlen(text)};
}

bool ByteTrie::insertByteString(Context& ctx, const char* text) {
  return insertByteRange(ctx, 0, bytesOf(text), 1);
}
u32 ByteTrie::findByteString(const char* text) const {
  return findByteRange(bytesOf(text));
}

}  // namespace tavorine
