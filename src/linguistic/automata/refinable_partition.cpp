/*
 * Turns the marks that `mark` gathered into new sets and clears them for the next round.
 */
#include "linguistic/automata/refinable_partition.h"

namespace tavorine {

void RefinablePartition::split() {
  for (; !touched_.empty(); touched_.truncate(touched_.count() - 1)) {
    Set& set = sets_[touched_.last()];
    const u32 middle = set.first + set.marked;
    set.marked = 0;
    if (middle == set.end) continue;
    // Of 5 members with 2 marked, those 2 move; with 3 marked, the other 2 do.
    const bool markedMove = middle - set.first <= set.end - middle;
    const Set part = markedMove ? Set{set.first, middle, 0} : Set{middle, set.end, 0};
    (markedMove ? set.first : set.end) = middle;
    for (u32 i = part.first; i < part.end; i++) setOf_[members_[i]] = sets_.count();
    sets_.appendReserved(part);
  }
}

}  // namespace tavorine
