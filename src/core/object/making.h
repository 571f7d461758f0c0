// Making objects whose class is known only by its number, or by an example.
#pragma once

#include "core/object/held.h"

namespace tavorine {

/// A new object from its parameter block. Empty: refused or no memory, and what the block names is still the caller's.
template <class T, class Block>
Owned<T> newObjectFromBlock(Context& ctx, u32 typeId, const Block& block) {
  return {ctx, static_cast<T*>(ctx.types->newObjectFromBlock(ctx, ctx.classOf(typeId), &block, sizeof block))};
}

/// Replaces an object by a decorator, made from a block that names it. On failure both are gone.
template <class T, class Block>
[[nodiscard]] bool wrapObject(Context& ctx, Owned<T>& object, u32 decoratorId, const Block& block) {
  Owned<T> decorator = newObjectFromBlock<T>(ctx, decoratorId, block);
  if (decorator) static_cast<void>(object.give());
  object = std::move(decorator);
  return bool(object);
}
/// The same for a decorator whose block is just the inner object.
template <class T>
[[nodiscard]] bool wrapObject(Context& ctx, Owned<T>& object, u32 decoratorId) {
  return wrapObject(ctx, object, decoratorId, object.get());
}

/// An object to work with, made from one that a resource keeps as a pattern. It may borrow the pattern's data.
template <class T>
Owned<T> createInnerObject(Context& ctx, T* pattern, Object* owner) {
  if (!pattern) return {};
  return {ctx, static_cast<T*>(ctx.queries->createInnerObject(ctx, pattern, owner, 0))};
}

}  // namespace tavorine
