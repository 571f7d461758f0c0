#include "decoders/lexical/step.h"

namespace tavorine {

bool SegmentAnswers::begin(Context& ctx, CharacterRecognizer& recognizer, i32 position, i32 span, u32 labelCount) {
  ScoredStep step(ctx, recognizer, position, span);
  const bool startsInput = step.previousStartPosition < 0;
  const u16 countBefore = startsInput ? 1 : recognizer.hypothesisCount(ctx, step.previousStartPosition);
  if (!labels_.assign(ctx, labelCount, Unknown) || !firstFollower_.assign(ctx, countBefore + 1u, 0)) return false;
  followers_.clear();
  for (u16 before = 0; before < countBefore; before++) {
    step.previousStartHypothesis = startsInput ? NoIndex : before;
    const u16 count = recognizer.getQueryCandidateCount(ctx, step);
    for (u16 i = 0; i < count; i++) {
      if (!followers_.append(ctx, recognizer.getQueryCandidate(ctx, step, i))) return false;
    }
    firstFollower_[before + 1u] = followers_.count();
  }
  return true;
}

}  // namespace tavorine
