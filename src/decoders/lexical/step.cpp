#include "decoders/lexical/step.h"

namespace tavorine {

bool SegmentAnswers::begin(Context& ctx, CharacterRecognizer& recognizer, i32 position, i32 span, u32 labelCount) {
  // When the count comes round, old answers must not pass for new ones.
  if (++selection_ == 0) {
    costs_.clear();
    selection_++;
  }
  if (!recognizer.labelKinds.empty() && !costs_.resize(ctx, 1u << PlaceBits)) return false;

  ScoredStep step(ctx, recognizer, *this, position, span);
  const bool startsInput = step.previousStartPosition < 0;
  const u16 countBefore = startsInput ? 1 : recognizer.hypothesisCount(ctx, step.previousStartPosition);
  if (!labels_.assign(ctx, labelCount + 1, Unknown) || !firstFollower_.assign(ctx, countBefore + 1u, 0)) return false;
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

bool SegmentAnswers::pickReadable(Context& ctx, PathStep& step, std::span<const GraphArc> arcs,
                                  Array<const GraphArc*>& readable) {
  if (!readable.resizeForOverwrite(ctx, arcs.size())) return false;
  // Most are known not to be. They go without a branch, which would be guessed wrong at each of the others.
  const std::span<const Answer> answers = labels_;
  const std::span<const GraphArc*> picked = readable.all();
  u32 left = 0, count = 0;
  for (const GraphArc& arc : arcs) {
    picked[left] = &arc;
    left += answers[std::min<size_t>(arc.label, answers.size() - 1)] != No;
  }
  for (const GraphArc* arc : picked.first(left)) {
    if (canBe(ctx, step, arc->label) || isClassLabel(arc->label)) picked[count++] = arc;
  }
  readable.resizeForOverwriteReserved(count);
  return true;
}

bool ScoredStep::ask(Part part) {
  return part == Part::Ink ? ask(answers_.checkSegmentLabel) : boundary(part == Part::LinkInWord) && context();
}

/// Asks with a sum below all moderate ones: what is refused then is refused for all of them. A cost that is nearly
/// impossible is not refused there, and must be asked for with each sum.
const ScoredStep::KnownCost* ScoredStep::learn(Part part, SegmentAnswers::Question question) {
  constexpr Cost Probe = CostLowest / 2;
  const Cost sum = std::exchange(score, Probe);
  const bool wasJoined = std::exchange(isJoinedOverLines, false), wasParted = std::exchange(partsWithoutSpace, false);
  const bool isPossible = ask(part);
  KnownCost& known = memory_.noteCost(question);
  known.cost = clampTo<Cost>(i64(std::exchange(score, sum)) - Probe);
  known.verdict = !isPossible ? KnownCost::Refuses : isModerate(known.cost) ? KnownCost::Adds : KnownCost::Varies;
  known.isJoinedOverLines = std::exchange(isJoinedOverLines, wasJoined);
  known.partsWithoutSpace = std::exchange(partsWithoutSpace, wasParted);
  return &known;
}

}  // namespace tavorine
