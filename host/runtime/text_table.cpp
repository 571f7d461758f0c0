/*
 * Finds a text's number by hashing it into an index of numbers and comparing the stored bytes,
 * moving on to the next slot on a mismatch. add appends the bytes and their end, then enters the
 * number; growIndex rebuilds the index from those two arrays.
 */
#include "host/runtime/text_table.h"

#include <functional>

namespace tavorine::runtime {

u32& TextTable::slotOf(std::string_view text) {
  const size_t mask = index_.count() - 1;
  size_t slot = std::hash<std::string_view>()(text) & mask;
  while (index_[slot] != Unknown && (*this)[index_[slot]] != text) slot = (slot + 1) & mask;
  return index_[slot];
}

u32 TextTable::find(std::string_view text) const {
  return text.empty() || index_.empty() ? Unknown : const_cast<TextTable*>(this)->slotOf(text);
}

bool TextTable::add(Context& ctx, std::string_view text) {
  const u32 number = count();
  // With 64 slots number 31 still fits, and number 32 doubles them. Free slots must remain,
  // because they end the search in slotOf.
  if (index_.count() < 2 * (u64(number) + 1) && !growIndex(ctx)) return false;
  const std::span<const u8> bytes(reinterpret_cast<const u8*>(text.data()), text.size());
  if (!ends_.reserve(ctx, u64(number) + 1) || !bytes_.appendAll(ctx, bytes)) return false;
  ends_.appendReserved(bytes_.count());
  if (!text.empty()) slotOf(text) = number;
  return true;
}

bool TextTable::growIndex(Context& ctx) {
  Array<u32> larger;
  if (!larger.assign(ctx, index_.empty() ? 64 : u64(index_.count()) * 2, Unknown)) return false;
  index_ = std::move(larger);
  for (u32 number = 0; number < count(); number++) {
    if (const std::string_view text = (*this)[number]; !text.empty()) slotOf(text) = number;
  }
  return true;
}

}  // namespace tavorine::runtime
