// Stored objects written by hand, as older versions of the component wrote them.
#pragma once

#include <cstring>
#include <span>
#include <vector>

#include "tavorine/streams.h"

namespace tavorine {

class StoredBytes {
 public:
  StoredBytes(u32 typeId, u16 version) { add(NestedObjectTag, version, u32(0), typeId, u32(0)); }

  template <class... T>
  StoredBytes& add(T... values) {
    (append(&values, sizeof values), ...);
    return *this;
  }
  /// All values of a span, vector or array.
  template <class Values>
  StoredBytes& addAll(const Values& values) {
    return append(std::data(values), std::size(values) * sizeof(*std::data(values)));
  }
  StoredBytes& fill(u32 count, u8 value = 0) {
    bytes_.insert(bytes_.end(), count, value);
    return *this;
  }
  StoredBytes& align(u32 multiple) { return fill((multiple - u32(bytes_.size()) % multiple) % multiple); }

  /// With the true size in the header.
  std::vector<u8> bytes() const {
    std::vector<u8> bytes = bytes_;
    const u32 size = u32(bytes.size() - 8);
    std::memcpy(&bytes[4], &size, sizeof size);
    return bytes;
  }

 private:
  StoredBytes& append(const void* data, size_t size) {
    bytes_.resize(bytes_.size() + size);
    if (size > 0) std::memcpy(bytes_.data() + bytes_.size() - size, data, size);
    return *this;
  }
  std::vector<u8> bytes_;
};

}  // namespace tavorine
