/*
 * Hands out the places of a ring of positions and keeps their scores comparable. A shape is set
 * first, memory is reserved for it, and positions are then entered in order, each taking its
 * offset from the one before. Hypotheses and their alternatives lie in two block stores, into
 * which each place points.
 */
#include "decoders/lexical/position_store.h"

namespace tavorine {

namespace {

u32 recordCount(const StoreShape& shape) {
  return u32(shape.beamWidth + shape.wordEndWidth);
}

}  // namespace

void PositionStore::begin(const StoreShape& shape) {
  shape_ = shape;
  oldest_ = 0;
  records_.setRecordsPerPosition(recordCount(shape));
  // Every record has texts, but only those within words have words: a beam of 4, 4 word ends, 2
  // texts and 3 words make 8 * 2 + 4 * 3 = 28, with words from 16.
  alternatives_.setRecordsPerPosition(recordCount(shape) * shape.textCount + u32(shape.beamWidth) * shape.wordCount);
}

void PositionStore::release() {
  ring_.release();
  records_.release();
  alternatives_.release();
}

bool PositionStore::reserve(Context& ctx, i32 limit) {
  const i32 count = std::min(limit, shape_.ringSize);
  return records_.reserve(ctx, count) && alternatives_.reserve(ctx, count) &&
         (u32(count) <= ring_.count() || ring_.resize(ctx, u32(count)));
}

StoredPosition& PositionStore::enter(i32 position) {
  const i64 offset = position > 0 ? (*this)[position - 1].offsetAfter : 0;
  // With a ring of 5, position 7 takes place 2 from position 2, and 3 becomes the oldest.
  oldest_ = std::max(oldest_, position - shape_.ringSize + 1);
  const i32 place = position % shape_.ringSize;
  StoredPosition& stored = ring_[u32(place)] = {};
  stored.records_ = records_.recordsOf(place);
  stored.texts_ = alternatives_.recordsOf(place);
  stored.words_ = stored.texts_ + recordCount(shape_) * shape_.textCount;
  stored.textCount_ = shape_.textCount;
  stored.wordCount_ = shape_.wordCount;
  stored.firstWordEnd = stored.startersEnd = stored.end = u32(shape_.beamWidth);
  stored.offset = stored.offsetAfter = offset;
  stored.mayGoOn = true;
  return stored;
}

StoredPosition& PositionStore::seenFrom(i32 position, const StoredPosition& present) {
  StoredPosition& stored = (*this)[position];
  // Score plus offset stays the same: an offset raised from 100 to 160 turns a score of 500 into
  // 440.
  const Cost less = Cost(present.offset - stored.offset);
  if (less == 0) return stored;
  stored.offset = present.offset;
  stored.forEachIndex([&](u32 index) {
    stored[index].score -= less;
    for (PathAlternative& text : filled(stored.texts(index))) text.score -= less;
  });
  for (FreeReading& reading : std::span(stored.freeReadings, stored.freeReadingCount)) reading.score -= less;
  return stored;
}

}  // namespace tavorine
