/*
 * Builds the short lists of rival texts that a hypothesis carries: begun from one step, lengthened
 * by a step, or joined where two paths meet. The caller owns the storage, and `closeAt` marks the
 * end that `filled` later reads up to.
 */
#include "decoders/lexical/alternatives.h"

#include "decoders/bounded_list.h"
#include "decoders/lexical/search_labels.h"

namespace tavorine {

namespace {

PathAlternative lastStepOf(const SearchHypothesis& made, TextKey before, Cost score, const SearchLabels& labels) {
  return {.text = labels.extend(before, made.written),
          .written = made.written,
          .score = score,
          .backPointer = PathAlternative::Unreached,
          .parentIndex = made.parentIndex,
          .span = made.span,
          .label = made.label,
          .rank = 0,
          .skipCount = made.skipCount};
}

}  // namespace

void beginList(PathAlternatives list, const SearchHypothesis& made, Cost score, const SearchLabels& labels) {
  if (list.empty()) return;
  list[0] = lastStepOf(made, {}, score, labels);
  // The text begins with this step, so there is no list of a parent to go back to.
  list[0].parentIndex = NoIndex;
  closeAt(list, 1);
}

void extendList(PathAlternatives list, PathAlternatives ofParent, const SearchHypothesis& made, Cost stepCost,
                const SearchLabels& labels) {
  u8 rank = 0;
  for (const PathAlternative& before : filled(ofParent)) {
    list[rank] = lastStepOf(made, before.text, before.score + stepCost, labels);
    // The rank is the entry's place in the parent's list, and the entry keeps it when a merge
    // moves it.
    list[rank].rank = rank;
    rank++;
  }
  closeAt(list, rank);
}

void mergeLists(PathAlternatives own, PathAlternatives other, Head head) {
  PathAlternative copy[MostAlternatives];
  // `merged` writes into the storage of `own`, so the old entries are read from a copy.
  PathAlternatives mine(copy, std::ranges::copy(filled(own), copy).out), theirs = filled(other);
  BoundedList<PathAlternative> merged(own);
  // A forced head holds for the first round only. By score, own 5 and 9 with other 5 and 7 give
  // other 5, own 5, other 7, own 9, if the texts differ and there is room.
  for (; !merged.isFull() && !(mine.empty() && theirs.empty()); head = Head::ByScore) {
    const bool prefersMine = [&] {
      if (mine.empty() || theirs.empty()) return theirs.empty();
      return head == Head::ByScore ? mine[0].score < theirs[0].score : head == Head::Own;
    }();
    PathAlternatives& from = prefersMine ? mine : theirs;
    if (std::ranges::find(merged, from[0].text, &PathAlternative::text) == merged.end()) merged.append(from[0]);
    from = from.subspan(1);
  }
  closeAt(own, merged.count());
}

}  // namespace tavorine
