/*
 * Stores values in linked blocks that fill from the back, so reading a block upwards and then
 * going to the older one gives the newest value first. Only the newest block can have room, and
 * its free places are both the count's correction and the offset of the newest value.
 */
#include "classifiers/chunked_u16_list.h"

#include <algorithm>
#include <utility>

namespace tavorine {

bool ChunkedU16List::pushChunkedU16(u16 value) {
  if (freeCount_ == 0) {
    auto* block = static_cast<Block*>(ctx_.environment->allocate(ctx_, sizeof(Block), 1));
    if (!block) return false;
    block->older = newest_;
    newest_ = block;
    freeCount_ = BlockSize;
  }
  newest_->values[--freeCount_] = value;
  return true;
}

u32 ChunkedU16List::chunkedU16Count() const {
  u32 blockCount = 0;
  for (const Block* block = newest_; block; block = block->older) blockCount++;
  return blockCount * BlockSize - freeCount_;
}

u16 ChunkedU16List::chunkedU16At(u32 i) const {
  const Block* block = newest_;
  // With 100 free places and i = 30 the search starts at 130, which is place 2 of the next older
  // block.
  for (i += freeCount_; i >= BlockSize; i -= BlockSize) block = block->older;
  return block->values[i];
}

bool ChunkedU16List::chunkedU16Equals(std::span<const u16> values) const {
  if (values.size() != chunkedU16Count()) return false;
  u32 first = freeCount_;
  for (const Block* block = newest_; block; block = block->older) {
    const u32 count = BlockSize - first;
    if (!std::equal(block->values + first, block->values + BlockSize, values.begin())) return false;
    values = values.subspan(count);
    first = 0;
  }
  return true;
}

void ChunkedU16List::clearChunkedU16List() {
  if (!newest_) return;
  while (Block* older = newest_->older) ctx_.environment->freeMemory(ctx_, std::exchange(newest_, older));
  // The oldest block stays and counts as empty, so the next push needs no allocation.
  freeCount_ = BlockSize;
}

void ChunkedU16List::freeChunkedU16List() {
  clearChunkedU16List();
  if (newest_) ctx_.environment->freeMemory(ctx_, newest_);
  newest_ = nullptr;
  freeCount_ = 0;
}

}  // namespace tavorine
