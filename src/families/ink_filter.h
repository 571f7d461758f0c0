// An ink filter is one step of the ink processor's run: it changes the processed ink in place. A model bundle stores
// the chain of filters, and each processor works with copies of its own.
#pragma once

#include "tavorine/host_types.h"

namespace tavorine {

struct ProcessedInk;

struct InkFilter : Object {
  struct Methods {
    ObjectMethods object;
    i32 (*reset)(Context&, InkFilter*, i32 keep);       // 2
    i32 (*apply)(Context&, InkFilter*, ProcessedInk&);  // 3
  };

  static constexpr u32 familyId = TypeId::InkFilter;

  const Methods& methods() const { return methodsOf(*this); }

  /// The input was emptied. `keep` keeps storage.
  bool reset(Context& ctx, i32 keep) { return methods().reset(ctx, this, keep) != 0; }
  /// Once in each run. The record is consistent afterwards, whatever the answer.
  bool apply(Context& ctx, ProcessedInk& ink) { return methods().apply(ctx, this, ink) != 0; }
};

/// Three types of the family are stages with operations of their own, and have no place in a chain.
inline bool isChainFilter(Context& ctx, const Object* object) {
  return ctx.isInstanceOf(object, InkFilter::familyId) && !ctx.isInstanceOf(object, TypeId::StrokeResampler) &&
         !ctx.isInstanceOf(object, TypeId::InkRasterizer) && !ctx.isInstanceOf(object, TypeId::InkBoxQuantizer);
}

}  // namespace tavorine
