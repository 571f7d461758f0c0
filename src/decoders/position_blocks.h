// The same number of records for each position, in blocks that never move, so that records may be pointed at.
#pragma once

#include "core/array.h"

namespace tavorine {

template <class T>
class PositionBlocks {
 public:
  static constexpr u32 PositionsPerBlock = 20;

  /// Another number than before drops all blocks.
  void setRecordsPerPosition(u64 count) {
    if (count != recordsPerPosition_) release();
    recordsPerPosition_ = count;
  }
  void release() { blocks_.release(); }

  /// Room for this many positions; new records have no values. On failure those that are there stay.
  bool reserve(Context& ctx, i32 positions) {
    while (blocks_.count() * PositionsPerBlock < u32(positions)) {
      Array<T, GrowExactly> block;
      if (!block.reserve(ctx, recordsPerPosition_ * PositionsPerBlock) || !blocks_.append(ctx, std::move(block))) {
        return false;
      }
    }
    return true;
  }

  T* recordsOf(i32 position) {
    return blocks_[u32(position) / PositionsPerBlock].data() +
           recordsPerPosition_ * (u32(position) % PositionsPerBlock);
  }

 private:
  u64 recordsPerPosition_ = 0;
  Array<Array<T, GrowExactly>> blocks_;
};

}  // namespace tavorine
