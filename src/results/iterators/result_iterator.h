// The root of all iterators over a result. An iterator is bound to a result, to a bare label store, or to another
// iterator whose present part it opens, and keeps the result from ending.
#pragma once

#include "results/iterable_result.h"

namespace tavorine {

class ResultIterator : public HostIterator {
 public:
  static constexpr u32 typeId = TypeId::ResultIterator;
  using Methods = HostIterator::Methods;
  using Arguments = void(Object* source);

  /// Without a source there is nothing to iterate over.
  bool init(Context&, Object* source);

  LabelHelper627* store() const { return store_; }
  /// The alphabet that the labels index; null without a store.
  const HostAlphabet* alphabet() const;

  bool isAtEnd(Context& ctx) { return methodsOf<HostIterator>(*this).isAtEnd(ctx, this) != 0; }
  bool next(Context& ctx) { return methodsOf<HostIterator>(*this).next(ctx, this) != 0; }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Used<IterableResult> result_;
  LabelHelper627* store_ = nullptr;
};

}  // namespace tavorine
