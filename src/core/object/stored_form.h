// A stored form is described once, by a function template over a "form" that reads, writes or measures:
//
//   template <class Form>
//   bool MyFilter::storedForm(Form& form) {
//     return form.number(minSlant_) && (form.version < 257 || form.number(maxSlant_));
//   }
//
// `form.version` is the version that was stored, or the current one when writing. Counts from a stream are checked
// against what it can still hold before memory is taken; whether values make sense is for the class to check. A stream
// that comes piece by piece cannot tell how much there is, so `array` takes no more memory than the data call for.
#pragma once

#include <span>

#include "core/array.h"
#include "core/maths/numbers.h"
#include "core/object/class_kit.h"
#include "tavorine/streams.h"

namespace tavorine {

class FormReader {
 public:
  static constexpr bool reading = true;
  FormReader(Context& context, StreamReader* from, u32 storedVersion)
      : ctx(context), version(storedVersion), reader(from) {}

  template <class T>
  bool number(T& value) {
    static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
    return reader->stream->transfer(ctx, &value, sizeof(T), 1);
  }
  /// A number that is stored in another width than it has in memory.
  template <class Stored, class T>
  bool numberAs(T& value) {
    Stored stored;
    if (!number(stored)) return false;
    value = T(stored);
    return true;
  }
  template <class T, size_t N>
  bool values(std::span<T, N> values) {
    return reader->stream->transfer(ctx, values.data(), sizeof(T), values.size());
  }
  /// A large array grows with what has been read of it: by doubling, up to exactly its size.
  template <class T, class Growth>
  bool array(Array<T, Growth>& array, u64 count) {
    if (!canHold(count, sizeof(T))) return ctx.fail(ErrorBadFormat, uintptr_t(count));
    u32 doublings = 0;
    while ((count >> doublings) * sizeof(T) > FirstPart) doublings++;
    for (size_t done = 0;; done = array.count()) {
      if (!array.resizeForOverwrite(ctx, count >> doublings) || !values(array.all().subspan(done))) return false;
      if (doublings-- == 0) return true;
    }
  }
  bool align(u32 multiple) { return reader->stream->align(ctx, multiple); }

  /// A nested object with its header. It must be of the family that the field names.
  template <class T>
  bool object(Owned<T>& object, u32 familyId) {
    Object* read = statics<StreamReader>(ctx).readObject(ctx, reader);
    if (!read) return false;
    Owned<T> owned(ctx, static_cast<T*>(read));
    if (!ctx.isInstanceOf(read, familyId)) return ctx.fail(ErrorBadFormat, read);
    object = std::move(owned);
    return true;
  }

  /// The same for a shared object that is kept by a mark.
  template <class T>
  bool object(Used<T>& object, u32 familyId) {
    static_assert(std::is_base_of_v<SharedObject, T>, "a mark keeps no other object");
    Owned<T> read;
    if (!this->object(read, familyId)) return false;
    object = Used<T>(ctx, read.get());
    static_cast<void>(read.give());
    return true;
  }
  /// What an object stores, without a header: its class and version are known from elsewhere.
  bool body(Object& object, u32 storedVersion) {
    const auto* operations = interfaceOf<Persistable>(ctx, &object);
    return operations && operations->load(ctx, &object, reader, storedVersion) != 0;
  }

  /// The same stream for a part with a version of its own.
  FormReader part(u32 partVersion) const { return {ctx, reader, partVersion}; }

  /// Whether the stream can still hold `count` elements.
  bool canHold(u64 count, u64 elementSize) {
    return count <= UINT32_MAX && count * elementSize <= reader->stream->bytesLeft(ctx);
  }

  Context& ctx;
  const u32 version;
  StreamReader* const reader;

 private:
  static constexpr u32 FirstPart = 1 << 16;  ///< in bytes: as much of an array is read in one go
};

class FormWriter {
 public:
  static constexpr bool reading = false;
  FormWriter(Context& context, StreamWriter* to, u32 currentVersion)
      : ctx(context), version(currentVersion), writer(to) {}

  template <class T>
  bool number(const T& value) {
    static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
    T copy = value;
    return writer->stream->transfer(ctx, &copy, sizeof(T), 1);
  }
  template <class Stored, class T>
  bool numberAs(const T& value) {
    return number(Stored(value));
  }
  template <class T, size_t N>
  bool values(std::span<T, N> values) {
    return writer->stream->transfer(ctx, const_cast<std::remove_const_t<T>*>(values.data()), sizeof(T), values.size());
  }
  template <class T, class Growth>
  bool array(const Array<T, Growth>& array, u64) {
    return values(array.all());
  }
  bool align(u32 multiple) { return writer->stream->align(ctx, multiple); }
  template <class Holder>
  bool object(const Holder& object, u32) {
    return statics<StreamWriter>(ctx).writeObject(ctx, writer, object.get()) != 0;
  }
  bool body(Object& object, u32) {
    const auto* operations = interfaceOf<Persistable>(ctx, &object);
    return operations && operations->save(ctx, &object, writer) != 0;
  }

  FormWriter part(u32 partVersion) const { return {ctx, writer, partVersion}; }

  Context& ctx;
  const u32 version;
  StreamWriter* const writer;
};

/// Adds up the size. The sum so far serves as the position for padding.
class FormSizer {
 public:
  static constexpr bool reading = false;
  FormSizer(Context& context, u32* sum, u32 currentVersion) : ctx(context), version(currentVersion), total(sum) {}

  template <class T>
  bool number(const T&) {
    return add(sizeof(T));
  }
  template <class Stored, class T>
  bool numberAs(const T&) {
    return add(sizeof(Stored));
  }
  template <class T, size_t N>
  bool values(std::span<T, N> values) {
    return add(values.size_bytes());
  }
  template <class T, class Growth>
  bool array(const Array<T, Growth>& array, u64) {
    return add(u64(array.count()) * sizeof(T));
  }
  bool align(u32 multiple) { return add(roundUpTo(*total, multiple) - *total); }
  template <class Holder>
  bool object(const Holder& object, u32) {
    if (!object) return ctx.fail(ErrorNotReady);
    return add(16) && body(*object, 0);
  }
  bool body(Object& object, u32) {
    const auto* operations = interfaceOf<Persistable>(ctx, &object);
    return operations && operations->addSerializedSize(ctx, &object, operations->version(ctx), total) != 0;
  }
  FormSizer part(u32 partVersion) const { return {ctx, total, partVersion}; }
  bool add(u64 bytes) {
    if (bytes > UINT32_MAX - *total) return false;
    *total += u32(bytes);
    return true;
  }

  Context& ctx;
  const u32 version;
  u32* const total;
};

/// Interface 17 for a class with `formatVersion` and `storedForm`. A class whose loaded values need a check or a
/// clean-up after a failure has `bool finishLoading(Context&, bool complete)`: it may refuse, and it leaves an object
/// that can be destroyed or loaded again.
template <class T>
inline constexpr Persistable persistable = {
    .load = [](Context& ctx, Object* object, StreamReader* reader, u32 storedVersion) -> i32 {
      T* self = static_cast<T*>(object);
      FormReader form(ctx, reader, storedVersion);
      bool complete = self->storedForm(form);
      if constexpr (requires { self->finishLoading(ctx, complete); }) complete = self->finishLoading(ctx, complete);
      return complete;
    },
    .version = [](Context&) -> u32 { return T::formatVersion; },
    .addSerializedSize = [](Context& ctx, Object* object, u32, u32* total) -> i32 {
      FormSizer form(ctx, total, T::formatVersion);
      return static_cast<T*>(object)->storedForm(form);
    },
    .save = [](Context& ctx, Object* object, StreamWriter* writer) -> i32 {
      FormWriter form(ctx, writer, T::formatVersion);
      return static_cast<T*>(object)->storedForm(form);
    },
};

}  // namespace tavorine
