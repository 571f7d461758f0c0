#include "host/runtime/byte_input.h"

#include <algorithm>
#include <cstring>

#include "host/runtime/memory.h"

namespace tavorine::runtime {

// ---- blocks ----

void ByteInput::openBlock(Context& ctx, u64 size) {
  const u64 end = position(ctx) + size;
  blocks_.push_back({.end = end, .outerLimit = limit_});
  limit_ = std::min(end, limit_);
  limitChanged();
}

bool ByteInput::endBlock(Context& ctx) {
  if (blocks_.empty()) return ctx.fail(ErrorInvalidOperation);
  const OpenBlock block = blocks_.back();
  forgetBlocks(blocks_.size() - 1);
  const u64 here = position(ctx);
  return here >= block.end || skip(ctx, block.end - here);
}

void ByteInput::forgetBlocks(size_t keep) {
  if (blocks_.size() <= keep) return;
  limit_ = blocks_[keep].outerLimit;
  blocks_.resize(keep);
  limitChanged();
}

namespace {

/// The stream's table for one kind of input. `Input` is final, so that its functions are called directly.
template <class Input>
struct StreamTable {
  static Input& self(ByteStream* stream) { return *static_cast<Input*>(stream); }

  static i32 transfer(Context& ctx, ByteStream* stream, void* to, u32 elementSize, size_t count) {
    if (count == 0) return 1;
    u64 bytes;
    if (__builtin_mul_overflow(u64(count), elementSize, &bytes)) return bool(ctx.fail(ErrorEndOfInput));
    return self(stream).read(ctx, to, bytes);
  }
  static i32 skip(Context& ctx, ByteStream* stream, u32 elementSize, size_t count) {
    u64 bytes;
    if (__builtin_mul_overflow(u64(count), elementSize, &bytes)) return bool(ctx.fail(ErrorEndOfInput));
    return bytes == 0 || self(stream).skip(ctx, bytes);
  }

  static constexpr ByteStream::Methods methods = {
      .object = {.destroy = [](Context&, Object*) {},
                 .getClass = [](Context&, const Object*) -> Class* { return nullptr; }},
      .position = [](Context& ctx, ByteStream* stream) { return self(stream).position(ctx); },
      .bytesLeft = [](Context& ctx, ByteStream* stream) { return self(stream).bytesLeft(ctx); },
      .transfer = &transfer,
      .skip = &skip,
      .paddingFor = [](Context& ctx, ByteStream* stream,
                       u32 multiple) { return paddingAt(self(stream).position(ctx), multiple); },
      .currentAddress = [](Context&, ByteStream* stream, u32, u32) { return self(stream).currentAddress(); },
  };
};

// ---- memory ----

class MemoryInput final : public ByteInput {
 public:
  MemoryInput(const void* bytes, u64 length, bool resident)
      : begin_(static_cast<const u8*>(bytes)), next_(begin_), stop_(begin_ + length), resident_(resident) {
    methods = &table;
    limit_ = length;
  }

  u64 position(Context&) const override { return u64(next_ - begin_); }
  u64 bytesLeft(Context&) const override { return u64(stop_ - next_); }
  bool read(Context& ctx, void* to, u64 bytes) override {
    if (bytes > bytesLeft(ctx)) return ctx.fail(ErrorEndOfInput);
    std::memcpy(to, next_, size_t(bytes));
    next_ += bytes;
    return true;
  }
  bool skip(Context& ctx, u64 bytes) override {
    if (bytes > bytesLeft(ctx)) return ctx.fail(ErrorEndOfInput);
    next_ += bytes;
    return true;
  }
  u32 peek(Context& ctx, void* to, u32 bytes) override {
    const u32 available = u32(std::min<u64>(bytes, bytesLeft(ctx)));
    if (available != 0) std::memcpy(to, next_, available);
    return available;
  }
  const u8* currentAddress() const override { return resident_ ? next_ : nullptr; }

 private:
  void limitChanged() override { stop_ = begin_ + limit_; }

  /// Most stored forms are read number by number: one comparison and one move for each.
  static i32 transfer(Context& ctx, ByteStream* stream, void* to, u32 elementSize, size_t count) {
    auto& self = *static_cast<MemoryInput*>(stream);
    if (count == 1 && elementSize <= size_t(self.stop_ - self.next_)) {
      const u8* from = self.next_;
      switch (elementSize) {
        case 1:
          *static_cast<u8*>(to) = *from;
          break;
        case 2:
          std::memcpy(to, from, 2);
          break;
        case 4:
          std::memcpy(to, from, 4);
          break;
        case 8:
          std::memcpy(to, from, 8);
          break;
        default:
          return StreamTable<MemoryInput>::transfer(ctx, stream, to, elementSize, count);
      }
      self.next_ = from + elementSize;
      return 1;
    }
    return StreamTable<MemoryInput>::transfer(ctx, stream, to, elementSize, count);
  }
  static const ByteStream::Methods table;

  const u8 *begin_, *next_;
  const u8* stop_;  ///< the end of the innermost block
  bool resident_;
};

constinit const ByteStream::Methods MemoryInput::table = [] {
  ByteStream::Methods methods = StreamTable<MemoryInput>::methods;
  methods.transfer = &MemoryInput::transfer;
  return methods;
}();

// ---- a function of the caller ----

class SourceInput final : public ByteInput {
 public:
  SourceInput(SourceFunction source, void* user) : source_(source), user_(user) {
    methods = &StreamTable<SourceInput>::methods;
  }

  u64 position(Context&) const override { return position_; }
  u64 bytesLeft(Context&) const override { return limit_ == Unknown ? Unknown : limit_ - position_; }
  bool has(Context& ctx, u64 bytes) override { return bytes <= bytesLeft(ctx) && gather(bytes) == bytes; }
  bool read(Context& ctx, void* to, u64 bytes) override {
    if (!has(ctx, bytes)) return ctx.fail(ErrorEndOfInput);
    std::memcpy(to, waiting_.data() + next_, size_t(bytes));
    next_ += size_t(bytes);
    position_ += bytes;
    return true;
  }
  bool skip(Context& ctx, u64 bytes) override {
    if (!has(ctx, bytes)) return ctx.fail(ErrorEndOfInput);
    next_ += size_t(bytes);
    position_ += bytes;
    return true;
  }
  u32 peek(Context& ctx, void* to, u32 bytes) override {
    const u32 available = u32(gather(std::min<u64>(bytes, bytesLeft(ctx))));
    if (available != 0) std::memcpy(to, waiting_.data() + next_, available);
    return available;
  }

 private:
  /// Asks the source for what is missing of the next bytes, and for no more. Gives how many of them there are. They
  /// come in small portions, so that memory is only taken for what the source really has.
  u64 gather(u64 bytes) {
    constexpr u64 portion = 1 << 16;
    return orOutOfMemory([&]() -> u64 {
      if (next_ == waiting_.size()) {
        waiting_.clear();
        next_ = 0;
      }
      while (waiting_.size() - next_ < bytes) {
        const size_t before = waiting_.size();
        const u32 wanted = u32(std::min(bytes - (before - next_), portion));
        waiting_.resize(before + wanted);
        const u32 read = source_(&waiting_[before], wanted, user_);
        waiting_.resize(before + (read <= wanted ? read : 0));
        if (waiting_.size() == before) break;
      }
      return std::min<u64>(waiting_.size() - next_, bytes);
    });
  }

  SourceFunction source_;
  void* user_;
  u64 position_ = 0;
  std::vector<u8> waiting_;  ///< taken from the source
  size_t next_ = 0;          ///< the first of them that is not read yet
};

// ---- an archive ----

class ArchiveInput final : public ByteInput {
 public:
  ArchiveInput(Context& ctx, ArchiveStream* archive)
      : archive_(archive), origin_(archive->methods->position(ctx, archive)) {
    methods = &StreamTable<ArchiveInput>::methods;
  }

  u64 position(Context& ctx) const override { return archive_->methods->position(ctx, archive_) - origin_; }
  u64 bytesLeft(Context& ctx) const override { return std::min(blockLeft(ctx), archiveLeft(ctx)); }
  bool read(Context& ctx, void* to, u64 bytes) override {
    const u64 start = archive_->methods->position(ctx, archive_);
    if (bytes <= blockLeft(ctx) && fetch(ctx, to, bytes) == bytes) return true;
    archive_->methods->seek(ctx, archive_, start, ArchiveStream::FromStart);
    return ctx.fail(ErrorEndOfInput);
  }
  bool skip(Context& ctx, u64 bytes) override {
    if (bytes > bytesLeft(ctx)) return ctx.fail(ErrorEndOfInput);
    return archive_->methods->seek(ctx, archive_, bytes, ArchiveStream::FromCurrent) != 0;
  }
  u32 peek(Context& ctx, void* to, u32 bytes) override {
    const u64 start = archive_->methods->position(ctx, archive_);
    const u64 got = fetch(ctx, to, std::min<u64>(bytes, blockLeft(ctx)));
    archive_->methods->seek(ctx, archive_, start, ArchiveStream::FromStart);
    return u32(got);
  }

 private:
  u64 blockLeft(Context& ctx) const {
    const u64 here = position(ctx);
    return limit_ == Unknown ? Unknown : here > limit_ ? 0 : limit_ - here;
  }
  u64 archiveLeft(Context& ctx) const {
    const auto& archive = *archive_->methods;
    const u64 here = archive.position(ctx, archive_);
    if (!archive.seek(ctx, archive_, 0, ArchiveStream::FromEnd)) return Unknown;
    const u64 end = archive.position(ctx, archive_);
    archive.seek(ctx, archive_, here, ArchiveStream::FromStart);
    return end > here ? end - here : 0;
  }
  u64 fetch(Context& ctx, void* to, u64 bytes) {
    u64 got = 0;
    while (got < bytes) {
      const u32 wanted = u32(std::min<u64>(bytes - got, 1u << 30));
      const u32 read = archive_->methods->read(ctx, archive_, static_cast<u8*>(to) + got, wanted);
      if (read == 0 || read > wanted) break;
      got += read;
    }
    return got;
  }

  ArchiveStream* archive_;
  u64 origin_;
};

}  // namespace

std::unique_ptr<ByteInput> inputFromMemory(const void* bytes, u64 length, bool resident) {
  return std::make_unique<MemoryInput>(bytes, length, resident);
}
std::unique_ptr<ByteInput> inputFromSource(SourceFunction source, void* user) {
  return std::make_unique<SourceInput>(source, user);
}
std::unique_ptr<ByteInput> inputFromArchive(Context& ctx, ArchiveStream* archive) {
  return std::make_unique<ArchiveInput>(ctx, archive);
}

}  // namespace tavorine::runtime
