// The containers that the host lends to the component: a list that keeps its objects from ending, a pool of items of
// one size, and a map from byte strings to words.
#pragma once

#include "core/object/class_kit.h"

namespace tavorine::runtime {

class ObjectList final : public HostList {
 public:
  using Arguments = void(i32, Class*);
  bool init(Context&, i32 one, Class* elementClass);
  void destroy(Context&);

  i32 find(Context&, const Object*);
  bool append(Context&, Object* const* objects, u32 count);
  bool remove(Context&, u32 position, u32 count);

  static const Statics statics;
};

class ItemPool final : public HostItemPool {
 public:
  using Arguments = void(u32, u32);
  bool init(Context&, u32 itemBytes, u32 itemsPerBlock);
  void destroy(Context&);

  void reset(Context&, i32 keepBlocks);
  void* take(Context&);
  void giveBack(Context&, void* item);

  static const Statics statics;
};

class StringMap final : public HostStringMap {
 public:
  bool init(Context&);
  void destroy(Context&);

  Entry* findOrInsert(Context&, const void* bytes, u32 length, u8* isNew);
  Entry* find(Context&, const void* bytes, u32 length);

  static const Statics statics;
};

}  // namespace tavorine::runtime
