// A value that several owners share and that ends with the last of them. The owners count; nobody else can see it.
#pragma once

#include <new>
#include <utility>

#include "tavorine/context.h"

namespace tavorine {

template <class T>
class Counted {
 public:
  Counted() = default;
  Counted(const Counted& other) : block_(other.block_) {
    if (block_) block_->owners++;
  }
  Counted(Counted&& other) noexcept : block_(std::exchange(other.block_, nullptr)) {}
  Counted& operator=(Counted other) noexcept {
    std::swap(block_, other.block_);
    return *this;
  }
  ~Counted() {
    if (!block_ || --block_->owners > 0) return;
    Context& ctx = block_->ctx;
    block_->~Block();
    ctx.environment->freeMemory(ctx, block_);
  }

  /// A value as its default constructor leaves it. Empty: no memory.
  static Counted make(Context& ctx) {
    Counted made;
    if (void* memory = ctx.environment->allocate(ctx, sizeof(Block), 1)) made.block_ = new (memory) Block{T(), ctx, 1};
    return made;
  }

  explicit operator bool() const { return block_ != nullptr; }
  T* operator->() const { return &block_->value; }
  T& operator*() const { return block_->value; }
  u32 owners() const { return block_ ? block_->owners : 0; }

 private:
  struct Block {
    T value;
    Context& ctx;
    u32 owners;
  };
  Block* block_ = nullptr;
};

}  // namespace tavorine
