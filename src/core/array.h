// The one growable array. Its memory comes from the host, so whatever may grow takes the context; the array remembers
// it and frees itself. Elements are moved bitwise when it grows: they must not point into themselves.
//
// What may grow may fail, and says so. Where room was made beforehand, the `...Reserved` forms take no context and
// cannot fail; the checked build traps when the room is not there, and on an index beyond the count.
#pragma once

#include <algorithm>
#include <cstring>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

#include "core/check.h"
#include "tavorine/context.h"

namespace tavorine {

/// Growth rules: the new capacity for a need that the old one does not cover.
struct GrowByHalf {
  static constexpr u64 capacityFor(u64 needed, u64 capacity) {
    return needed > capacity + capacity / 2 ? needed : capacity + capacity / 2;
  }
};
template <u32 Step>
struct GrowBySteps {
  static constexpr u64 capacityFor(u64 needed, u64) { return (needed + Step - 1) / Step * Step; }
};
struct GrowExactly {
  static constexpr u64 capacityFor(u64 needed, u64) { return needed; }
};

template <class T, class Growth = GrowByHalf>
class Array {
 public:
  Array() = default;
  Array(Array&& other) noexcept { swap(other); }
  Array& operator=(Array&& other) noexcept {
    if (this != &other) {
      release();
      swap(other);
    }
    return *this;
  }
  ~Array() { release(); }

  u32 count() const { return count_; }
  u32 capacity() const { return capacity_; }
  bool empty() const { return count_ == 0; }
  T* data() { return data_; }
  const T* data() const { return data_; }
  size_t size() const { return count_; }  ///< makes it a range that converts to a span
  T* begin() { return data_; }
  T* end() { return data_ + count_; }
  const T* begin() const { return data_; }
  const T* end() const { return data_ + count_; }
  T& operator[](size_t i) { return data_[checked(i)]; }
  const T& operator[](size_t i) const { return data_[checked(i)]; }
  T& last() { return (*this)[count_ - 1]; }
  const T& last() const { return (*this)[count_ - 1]; }
  std::span<T> all() { return {data_, count_}; }
  std::span<const T> all() const { return {data_, count_}; }
  u32 memorySize() const { return u32(capacity_ * sizeof(T)); }

  /// Room for `needed` elements. On failure nothing changes.
  [[nodiscard]] bool reserve(Context& ctx, u64 needed) {
    if (needed <= capacity_) return true;
    u64 capacity = Growth::capacityFor(needed, capacity_);
    if (capacity > UINT32_MAX) capacity = needed;
    if (capacity > UINT32_MAX || capacity * sizeof(T) > SIZE_MAX / 2) return false;
    void* block = ctx.environment->reallocate(ctx, data_, sizeof(T), size_t(capacity));
    if (!block) return false;
    data_ = static_cast<T*>(block);
    capacity_ = u32(capacity);
    ctx_ = &ctx;
    return true;
  }

  /// New elements get their default value (zero for numbers).
  [[nodiscard]] bool resize(Context& ctx, u64 count) {
    if (!reserve(ctx, count)) return false;
    resizeReserved(u32(count));
    return true;
  }
  void resizeReserved(u32 count) {
    TAVORINE_CHECK(count <= capacity_);
    truncate(count);
    while (count_ < count) new (data_ + count_++) T{};
  }

  /// For plain data that the caller writes at once.
  [[nodiscard]] bool resizeForOverwrite(Context& ctx, u64 count) {
    if (!reserve(ctx, count)) return false;
    resizeForOverwriteReserved(u32(count));
    return true;
  }
  void resizeForOverwriteReserved(u32 count) {
    static_assert(std::is_trivially_copyable_v<T>);
    TAVORINE_CHECK(count <= capacity_);
    count_ = count;
  }

  /// Replaces the contents by `count` copies of a value.
  [[nodiscard]] bool assign(Context& ctx, u64 count, const T& value) {
    if (!reserve(ctx, count)) return false;
    assignReserved(u32(count), value);
    return true;
  }
  void assignReserved(u32 count, const T& value) {
    resizeForOverwriteReserved(count);
    std::fill_n(data_, count, value);
  }
  [[nodiscard]] bool assign(Context& ctx, std::span<const T> values) {
    if (!resizeForOverwrite(ctx, values.size())) return false;
    if (!values.empty()) std::memmove(data_, values.data(), values.size_bytes());
    return true;
  }

  /// The value may be an element of this array: it is taken before the array grows.
  [[nodiscard]] bool append(Context& ctx, T value) {
    if (!reserve(ctx, u64(count_) + 1)) return false;
    appendReserved(std::move(value));
    return true;
  }
  void appendReserved(T value) {
    TAVORINE_CHECK(count_ < capacity_);
    new (data_ + count_++) T(std::move(value));
  }

  [[nodiscard]] bool appendAll(Context& ctx, std::span<const T> values) {
    if (!reserve(ctx, u64(count_) + values.size())) return false;
    appendAllReserved(values);
    return true;
  }
  void appendAllReserved(std::span<const T> values) {
    static_assert(std::is_trivially_copyable_v<T>);
    TAVORINE_CHECK(values.size() <= capacity_ - count_);
    if (!values.empty()) std::memcpy(data_ + count_, values.data(), values.size_bytes());
    count_ += u32(values.size());
  }

  [[nodiscard]] bool insert(Context& ctx, u32 at, T value) {
    if (!reserve(ctx, u64(count_) + 1)) return false;
    insertReserved(at, std::move(value));
    return true;
  }
  void insertReserved(u32 at, T value) {
    TAVORINE_CHECK(at <= count_ && count_ < capacity_);
    std::memmove(static_cast<void*>(data_ + at + 1), data_ + at, (count_ - at) * sizeof(T));
    new (data_ + at) T(std::move(value));
    count_++;
  }

  void remove(u32 at, u32 count = 1) {
    if (count == 0) return;
    TAVORINE_CHECK(at <= count_ && count <= count_ - at);
    for (u32 i = at; i < at + count; i++) data_[i].~T();
    std::memmove(static_cast<void*>(data_ + at), data_ + at + count, (count_ - at - count) * sizeof(T));
    count_ -= count;
  }

  void truncate(u32 count) {
    while (count_ > count) data_[--count_].~T();
  }
  /// Keeps the storage.
  void clear() { truncate(0); }
  void release() {
    clear();
    if (data_) ctx_->environment->freeMemory(*ctx_, data_);
    data_ = nullptr;
    capacity_ = 0;
  }

  void swap(Array& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(count_, other.count_);
    std::swap(capacity_, other.capacity_);
    std::swap(ctx_, other.ctx_);
  }

 private:
  size_t checked(size_t i) const {
    TAVORINE_CHECK(i < count_);
    return i;
  }

  T* data_ = nullptr;
  u32 count_ = 0;
  u32 capacity_ = 0;
  Context* ctx_ = nullptr;
};

}  // namespace tavorine
