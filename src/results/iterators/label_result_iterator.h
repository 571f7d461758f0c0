// Iterators over the parts of an alternative: word positions of a text (625), label positions of a word (624), nothing
// for a label (626). The present part has its stretches of input and opens an iterator over its alternatives.
#pragma once

#include "results/iterators/scored_result_iterator.h"

namespace tavorine {

class LabelResultIterator : public ResultIterator {
 public:
  static constexpr u32 typeId = TypeId::LabelResultIterator;

  struct Methods {
    HostIterator::Methods base;
    i32 (*chosenRank)(Context&, LabelResultIterator*);                                 // 4
    ScoredResultIterator* (*openAlternatives)(Context&, LabelResultIterator*);         // 5
    i32 (*copyItems)(Context&, LabelResultIterator*, CallerItemBuffer*);               // 6
    i32 (*inkRange)(Context&, LabelResultIterator*, CharacterRecognizer*, KeyRange*);  // 7
    i32 (*hasScore)(Context&, LabelResultIterator*);                                   // 8
    i32 (*score)(Context&, LabelResultIterator*, i32* out);                            // 9
  };

  const Methods& methods() const { return methodsOf(*this); }

  /// Rank of the alternative that the text uses; -1: it is not among them.
  i32 chosenRank(Context& ctx) { return methods().chosenRank(ctx, this); }
  Owned<ScoredResultIterator> openAlternatives(Context& ctx) { return {ctx, methods().openAlternatives(ctx, this)}; }
  /// `RecordWritten`, or -1 on failure; the same for the ink range.
  i32 copyItems(Context& ctx, CallerItemBuffer* out) { return methods().copyItems(ctx, this, out); }
  i32 inkRange(Context& ctx, CharacterRecognizer* source, KeyRange* out) {
    return methods().inkRange(ctx, this, source, out);
  }
  bool hasScore(Context& ctx) { return methods().hasScore(ctx, this) != 0; }
  /// 16 bits after the point. 4, or -1 when there is no score.
  i32 score(Context& ctx, i32* out) { return methods().score(ctx, this, out); }

  /// For a buffer of the host's user.
  bool copyLabelItems(Context&, CallerItemBuffer*);
  /// The second score of the alternative that the text uses.
  f32 chosenAlternativeScore(Context&);

  struct Statics {
    i32 (*copyLabelItems)(Context&, LabelResultIterator*, CallerItemBuffer*);
    f32 (*chosenAlternativeScore)(Context&, LabelResultIterator*);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 protected:
  i32 writeScore(Context&, f32 score, i32* out);
};
static_assert(offsetof(LabelResultIterator::Methods, score) == 9 * sizeof(void*));

/// The table of a class that has these operations.
template <class T>
constexpr LabelResultIterator::Methods labelIteratorMethods() {
  return {.base = {.object = objectMethods<T>(), .isAtEnd = slot<&T::isAtEnd>, .next = slot<&T::next>},
          .chosenRank = slot<&T::chosenRank>,
          .openAlternatives = slot<&T::openAlternatives>,
          .copyItems = slot<&T::copyItems>,
          .inkRange = slot<&T::inkRange>,
          .hasScore = slot<&T::hasScore>,
          .score = slot<&T::score>};
}

}  // namespace tavorine
