// The ten best ways to read the input up to a position when no graph has a say. Results count their costs from the
// best of them, and so tell what the lexicons cost and not how well the ink is written.
#include "decoders/bounded_list.h"
#include "decoders/lexical/search.h"

namespace tavorine {

namespace {

// Carries the readings that end before one segment over that segment, and collects the outcome in
// the list stored for its end position. One step object is used throughout: readAfter ties it to
// an earlier reading and sets the hypothesis, and the other methods add up the score in it.
class FreeSearch {
 public:
  FreeSearch(Context& ctx, Search& search, i32 position, i32 span)
      : ctx_(ctx),
        search_(search),
        stored_(search.store[position]),
        step_(ctx, *search.recognizer, search.answers, position, span) {}

  /// Null: at the start of the input.
  void readAfter(const FreeReading* before);

 private:
  void readLabel(Label, i8 slot, const FreeReading* before);
  void readGap(const FreeReading& before);
  void insert(const FreeReading&);

  Context& ctx_;
  Search& search_;
  StoredPosition& stored_;
  ScoredStep step_;
};

void FreeSearch::readAfter(const FreeReading* before) {
  if (before) step_.follow(*before, search_.shapeOf(before->slot));
  const std::span<const u16> hypotheses = search_.answers.hypothesesAfter(step_);
  for (u16 hypothesis : hypotheses) {
    step_.hypothesis = hypothesis;
    // The bound stops the counter at 65535, so it cannot wrap round to 0 if LabelNone never comes.
    for (u16 rank = 0; rank < NoIndex; rank++) {
      const Label label = search_.recognizer->getRankedLabel(ctx_, step_.position, hypothesis, rank);
      if (label == LabelNone) break;
      if (label == search_.labels.gap() || !search_.answers.canBe(ctx_, step_, label)) continue;
      for (i8 slot : search_.labels.readingsOf(label, false)) {
        if (slot >= 0) readLabel(label, slot, before);
      }
    }
  }
  // The gap is read on the hypothesis that the loop leaves in the step, so there must have been at
  // least one.
  if (before && !hypotheses.empty()) readGap(*before);
}

void FreeSearch::readLabel(Label label, i8 slot, const FreeReading* before) {
  const auto keep = [&] { insert({step_.score, step_.position, step_.hypothesis, step_.hypothesis, label, slot}); };
  const bool encloses = label == search_.labels.enclosingSymbol;
  step_.read(label, search_.shapeOf(encloses && before ? i8(-1) : slot));
  step_.kind = StepKind::Join;
  step_.start(before ? before->score : 0);
  if (!step_.ink()) return;
  // Without a reading before there is no context or boundary to score. An enclosing symbol skips
  // both too, and is kept once, as a Join.
  if (!before || encloses) return keep();
  if (!step_.context()) return;
  // Ink and context cost the same for both kinds, so they are scored once. Each kind then starts
  // again from this sum; otherwise Space would also carry the boundary cost of Join.
  const Cost withoutBoundary = step_.score;
  for (StepKind kind : {StepKind::Join, StepKind::Space}) {
    step_.kind = kind;
    step_.start(withoutBoundary);
    if (step_.boundary()) keep();
  }
}

/// On the last of the hypotheses, and only right after a label.
void FreeSearch::readGap(const FreeReading& before) {
  const SearchLabels& labels = search_.labels;
  const i8 slot = labels.slotOf(labels.gap());
  if (labels.writtenGap == LabelNone || before.labelPosition != step_.previousStartPosition || slot < 0 ||
      step_.position - before.labelPosition >= search_.gapReach || !search_.answers.canBe(ctx_, step_, labels.gap())) {
    return;
  }
  step_.read(labels.gap(), {labels.classOf(slot).shape, u32(LabelCategory::Gap)});
  step_.kind = StepKind::Gap;
  step_.start(before.score);
  if (!step_.context() || !step_.boundary() || !step_.ink()) return;
  // The copy keeps the label, its slot and its place, so that the next step still follows the
  // letter and not the gap. Only score and hypothesis are new.
  FreeReading made = before;
  made.score = step_.score;
  made.hypothesis = step_.hypothesis;
  insert(made);
}

/// Of two that end alike the better one stays.
void FreeSearch::insert(const FreeReading& made) {
  if (made.score >= CostImpossible) return;
  BoundedList<FreeReading> list(stored_.freeReadings, stored_.freeReadingCount);
  FreeReading* same = std::ranges::find_if(list, [&](const FreeReading& other) {
    return other.label == made.label && other.slot == made.slot && other.hypothesis == made.hypothesis &&
           other.labelPosition == made.labelPosition && other.labelHypothesis == made.labelHypothesis;
  });
  if (same != list.end()) {
    // On a tie the older one stays. With 12 in the list, a new 12 is dropped, while a new 9
    // replaces it and is put in its new place by score.
    if (same->score <= made.score) return;
    list.remove(same);
  }
  list.insert(made, [&](const FreeReading& other) { return other.score < made.score; });
  stored_.freeReadingCount = list.count();
  // The list is kept with the lowest score first, so its head is the best score of the position.
  stored_.firstFreeScore = stored_.freeReadings[0].score;
}

}  // namespace

void extendFreeReadings(Context& ctx, Search& search, i32 position, i32 span) {
  FreeSearch free(ctx, search, position, span);
  // A segment that spans everything has no position before it: position 5 with span 5 would give
  // -1, while span 2 leads to position 2. The readings there must be finished, since they are read
  // here while the list of a later position is filled.
  if (span == position) return free.readAfter(nullptr);
  const StoredPosition& before = search.store[position - span - 1];
  for (u32 i = 0; i < before.freeReadingCount; i++) free.readAfter(&before.freeReadings[i]);
}

}  // namespace tavorine
