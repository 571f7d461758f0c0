// Iterators over alternatives: whole texts (623), words at one place (622), labels at one place (621). The present one
// has labels, two scores and flags, and opens an iterator over its parts.
#pragma once

#include "results/iterators/result_iterator.h"

namespace tavorine {

class LabelResultIterator;

class ScoredResultIterator : public ResultIterator {
 public:
  static constexpr u32 typeId = TypeId::ScoredResultIterator;

  struct Methods {
    HostIterator::Methods base;
    LabelResultIterator* (*openChild)(Context&, ScoredResultIterator*);       // 4
    i32 (*labels)(Context&, ScoredResultIterator*, Label* out);               // 5
    i32 (*scores)(Context&, ScoredResultIterator*, f32* first, f32* second);  // 6
    f32 (*attribute)(Context&, ScoredResultIterator*);                        // 7, may be missing
    i32 (*flags)(Context&, ScoredResultIterator*);                            // 8
    f32 (*flagValue)(Context&, ScoredResultIterator*);                        // 9
    Object* (*extra)(Context&, ScoredResultIterator*);                        // 10, may be missing
  };

  const Methods& methods() const { return methodsOf(*this); }

  /// Over the parts of the present alternative.
  Owned<LabelResultIterator> openChild(Context&);
  /// Bytes that the labels take; -1: failed. They are written when `out` is not null.
  i32 labels(Context& ctx, Label* out) { return methods().labels(ctx, this, out); }
  bool scores(Context& ctx, f32* first, f32* second) { return methods().scores(ctx, this, first, second) != 0; }
  i32 flags(Context& ctx) { return methods().flags(ctx, this); }
  /// The share of labels that are flagged.
  f32 flagValue(Context& ctx) { return methods().flagValue(ctx, this); }
  bool hasExtra() const { return methods().extra != nullptr; }
  /// The resource that a word comes from. It stays its owner's.
  Object* extra(Context& ctx) { return methods().extra(ctx, this); }

  /// The present alternative as text.
  bool writeCandidateLabel(Context&, HostTextEncoding*, CallerTextBuffer*);
  f32 firstScore(Context&);
  f32 secondScore(Context&);

  struct Statics {
    i32 (*writeCandidateLabel)(Context&, ScoredResultIterator*, HostTextEncoding*, CallerTextBuffer*);
    f32 (*firstScore)(Context&, ScoredResultIterator*);
    f32 (*secondScore)(Context&, ScoredResultIterator*);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];
};
static_assert(offsetof(ScoredResultIterator::Methods, extra) == 10 * sizeof(void*));

/// The table of a class that has these operations. An extra is for the class to add.
template <class T>
constexpr ScoredResultIterator::Methods scoredIteratorMethods() {
  ScoredResultIterator::Methods methods = {
      .base = {.object = objectMethods<T>(), .isAtEnd = slot<&T::isAtEnd>, .next = slot<&T::next>},
      .openChild = slot<&T::openChild>,
      .labels = slot<&T::labels>,
      .scores = slot<&T::scores>,
      .attribute = nullptr,
      .flags = slot<&T::flags>,
      .flagValue = slot<&T::flagValue>,
      .extra = nullptr};
  if constexpr (requires { &T::attribute; }) methods.attribute = slot<&T::attribute>;
  return methods;
}

}  // namespace tavorine
