// The parts of a single label: there are none.
#pragma once

#include "results/iterators/label_result_iterator.h"

namespace tavorine {

// Lets a label be opened like any other alternative: the host gets a valid iterator that is at its
// end from the start.
class LabelResultIterator626 final : public LabelResultIterator {
 public:
  static constexpr u32 typeId = TypeId::PartsOfLabel;

  // The source is ignored, so no result is held and `store()` and `alphabet()` stay null.
  bool init(Context& ctx, Object* = nullptr) { return ResultIterator::init(ctx, nullptr); }

  bool isAtEnd(Context&) const { return true; }
  bool next(Context& ctx) { return refuse(ctx); }
  i32 chosenRank(Context& ctx) { return refuse(ctx); }
  Owned<ScoredResultIterator> openAlternatives(Context&);
  i32 copyItems(Context& ctx, CallerItemBuffer*) { return refuse(ctx); }
  i32 inkRange(Context& ctx, CharacterRecognizer*, KeyRange*) { return refuse(ctx); }
  bool hasScore(Context& ctx) { return refuse(ctx); }
  i32 score(Context& ctx, i32*) { return refuse(ctx); }

  static const Methods table;

 private:
  // Each operation but `isAtEnd` ends here, even `hasScore`, which thus records an error instead
  // of just answering no.
  Failure refuse(Context& ctx) { return ctx.fail(ErrorIteratorAtEnd, this); }
};

}  // namespace tavorine
