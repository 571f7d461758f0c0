/*
 * Keeps the per-node results of the ink candidate model and lends a small pool of cost tables to
 * the nodes under evaluation. A node is made known by grow, gets a table from begin, then room for
 * its list from allocateCandidates. Its table is pinned until freeTables or abandon lets it go,
 * and even then the costs stay readable until begin hands the table to another node.
 */
#include "candidate_models/ink/candidate_states.h"

#include <algorithm>

namespace tavorine {

// The sizes given to init stay. pendingCount_ must fall to 0 together with tables_, because begin
// compares the two to see whether a free table is left.
void CandidateStates::clear() {
  states_.clear();
  classCosts_.clear();
  candidates_.release();
  details_.release();
  tables_.clear();
  pendingCount_ = 0;
}

// Class costs grow first: the queries check states_.count(), so a failure in between leaves no
// node without its row. With 4 classes node 3 has entries 12 to 15, which a changed classCount
// would shift.
bool CandidateStates::grow(Context& ctx, u32 nodeCount, u32 classCount) {
  classCount_ = classCount;
  return classCosts_.resize(ctx, u64(nodeCount) * classCount) && states_.resize(ctx, nodeCount);
}

bool CandidateStates::begin(Context& ctx, u32 node, u8 span) {
  if (pendingCount_ == tables_.count()) {
    Table added;
    if (!added.costs.resizeForOverwrite(ctx, entryCount_) || !tables_.append(ctx, std::move(added))) return false;
  }
  Table& table = tables_[pendingCount_++];
  // The last owner may have been given a different table since, and then its pointer must stay.
  if (table.node != NoNode && states_[table.node].costs == table.costs.data()) states_[table.node].costs = nullptr;
  table.node = node;
  table.span = span;
  CandidateState& state = states_[node];
  state.costs = table.costs.data();
  state.candidateCount = 0;
  state.done = false;
  state.isPending = true;
  return true;
}

void CandidateStates::abandon(u32 node) {
  for (u32 i = 0; i < pendingCount_; i++) {
    if (tables_[i].node == node) return freeTable(i);
  }
}

// Swapping with the last pending table keeps the pending ones in front. With three pending,
// freeing 0 puts table 2 in its place, so a loop must look at the same index again.
void CandidateStates::freeTable(u32 index) {
  states_[tables_[index].node].isPending = false;
  std::swap(tables_[index], tables_[--pendingCount_]);
}

bool CandidateStates::allocateCandidates(Context& ctx, CandidateState& state, u32 count) {
  state.candidateCount = 0;
  // A node that is evaluated again usually fits into the room that it had.
  if (count > state.candidateRoom) {
    // Details grow first, and the start is taken from candidates_, so a retry after a failure
    // begins at the same place in both. Growing may move the arrays, so spans taken earlier must
    // not be used afterwards.
    const u32 first = candidates_.count();
    if (!details_.resizeForOverwrite(ctx, (u64(first) + count) * detailWidth_) ||
        !candidates_.resizeForOverwrite(ctx, u64(first) + count)) {
      return false;
    }
    state.firstCandidate = first;
    state.candidateRoom = u16(count);
  }
  state.candidateCount = u16(count);
  std::ranges::fill(candidates(state), Candidate{});
  std::fill_n(details_.data() + size_t(state.firstCandidate) * detailWidth_, count * detailWidth_, 0.0f);
  return true;
}

// Details are found by a candidate's position, not its content, so they have to be shifted along
// with it. The rank must be below candidateCount; the freed place remains part of the room.
void CandidateStates::dropCandidate(CandidateState& state, u32 rank) {
  const std::span<Candidate> list = candidates(state);
  for (u32 i = rank + 1; i < list.size(); i++) {
    list[i - 1] = list[i];
    std::ranges::copy(details(list[i]), details(list[i - 1]).begin());
  }
  state.candidateCount--;
}

}  // namespace tavorine
