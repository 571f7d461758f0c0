#include "decoders/lexical/active_list.h"

namespace tavorine {

bool ActiveList::prepare(Context& ctx, const StoreShape& shape, std::span<const SearchGroup> groups) {
  constexpr u32 RoomByWidth = 5;
  shape_ = shape;
  capacity_ = RoomByWidth * u32(shape.wordEndWidth);
  const u32 mostPruned = 2 * u32(shape.wordEndWidth);
  return beam_.prepare(ctx, groups, capacity_) && records_.reserve(ctx, capacity_) && order_.reserve(ctx, mostPruned) &&
         sorter_.reserve(ctx, mostPruned) && kept_.resizeForOverwrite(ctx, capacity_) &&
         texts_.resizeForOverwrite(ctx, mostPruned * shape.textCount) &&
         words_.resizeForOverwrite(ctx, mostPruned * shape.wordCount);
}

void ActiveList::release() {
  beam_.release();
  records_.release();
  texts_.release();
  words_.release();
  order_.release();
  sorter_.release();
  kept_.release();
}

void ActiveList::beginPosition() {
  records_.resizeForOverwriteReserved(0);
  beam_.beginPosition();
}

void ActiveList::beginWordEnds() {
  records_.resizeForOverwriteReserved(0);
  beam_.beginWordEnds();
}

void ActiveList::prune(i32 most) {
  beam_.findThresholds(truncateTo<i32>(2 * shape_.beamWidth * 0.9), most);
  const u32 kept = beam_.keepAdmitted(u32(most), kept_);
  for (u32 i = 0; i < kept; i++) records_[i] = records_[kept_[i]];
  records_.resizeForOverwriteReserved(kept);
}

void ActiveList::pruneOrder(i32 most) {
  beam_.beginAgain();
  for (const Key& key : order_) beam_.add(records_[key.index].score, records_[key.index].group());
  beam_.findThresholds(truncateTo<i32>(shape_.beamWidth * 0.98), most);
  u32 kept = 0;
  for (const Key& key : order_) {
    if (kept < u32(most) && beam_.admits(records_[key.index].score, records_[key.index].group())) order_[kept++] = key;
  }
  order_.truncate(kept);
}

}  // namespace tavorine
