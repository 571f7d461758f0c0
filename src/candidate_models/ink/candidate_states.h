// What the ink candidate model knows of each node of the lattice: a cost for every label, and a ranked list of the best
// ones. A list stays until the store is cleared. A table of costs is as long as the alphabet and only needed while the
// search is at its node, so a few tables are passed on from node to node.
#pragma once

#include "core/array.h"
#include "core/maths/numbers.h"
#include "families/hypothesis_lattice.h"

namespace tavorine {

struct Candidate {
  f32 probability;
  Cost score;  ///< before the state's weight
  Label label;
};

struct CandidateState {
  Cost* costs = nullptr;  ///< weighted; null when the table has gone to another node
  Cost floorCost = 0;     ///< of a label that nothing speaks for
  Cost endScore = 0;      ///< of the gap entry, before the weight
  f32 scoreScale = 0;     ///< the weight
  u32 firstCandidate = 0;
  u16 candidateCount = 0, candidateRoom = 0;
  bool done = false;
  bool isPending = false;  ///< its table cannot be taken away
};

class CandidateStates {
 public:
  /// Each candidate has `detailWidth` values beside its score.
  void init(u32 entryCount, u32 detailWidth) {
    entryCount_ = entryCount;
    detailWidth_ = detailWidth;
  }
  void clear();

  // ---- questions: a node that is not done knows nothing ----

  const CandidateState* find(u32 node) const {
    return node < states_.count() && states_[node].done ? &states_[node] : nullptr;
  }
  /// Empty without a table.
  std::span<const Cost> costsOf(const CandidateState* state) const {
    return state && state->costs ? std::span<const Cost>(state->costs, entryCount_) : std::span<const Cost>();
  }
  std::span<const Candidate> candidatesOf(const CandidateState* state) const {
    if (!state) return {};
    return {candidates_.data() + state->firstCandidate, state->candidateCount};
  }
  f32 detailOf(const Candidate& candidate, u32 index) const {
    return index < detailWidth_ ? details_[placeOfDetails(candidate) + index] : 0;
  }
  /// Of the node's size and place for a character of that shape; -1 is no shape.
  Cost classCostOf(u32 node, i8 shape) const {
    return node < states_.count() && u32(shape) < classCount_ ? classCosts_[size_t(node) * classCount_ + u32(shape)]
                                                              : 0;
  }

  // ---- filling ----

  u32 count() const { return states_.count(); }
  /// `classCount` must be the same until the store is cleared.
  bool grow(Context&, u32 nodeCount, u32 classCount);
  CandidateState& operator[](u32 node) { return states_[node]; }

  /// Gives a state that is not pending a table with anything in it, and no candidates. It is not done then.
  bool begin(Context&, u32 node, u8 span);
  /// After a failure.
  void abandon(u32 node);
  /// The tables of this span whose nodes are not needed any more may go to other nodes. Until they do they stay valid.
  template <class IsNeeded>
  void freeTables(u8 span, IsNeeded isNeeded) {
    for (u32 i = 0; i < pendingCount_;) {
      if (tables_[i].span == span && !isNeeded(tables_[i].node)) {
        freeTable(i);
      } else {
        i++;
      }
    }
  }

  /// Replaces the list by so many candidates, all zero.
  bool allocateCandidates(Context&, CandidateState&, u32 count);
  void dropCandidate(CandidateState&, u32 rank);
  std::span<Cost> costs(CandidateState& state) { return {state.costs, entryCount_}; }
  std::span<Candidate> candidates(CandidateState& state) {
    return {candidates_.data() + state.firstCandidate, state.candidateCount};
  }
  std::span<f32> details(const Candidate& candidate) {
    return {details_.data() + placeOfDetails(candidate), detailWidth_};
  }
  std::span<Cost> classCosts(u32 node) { return {classCosts_.data() + size_t(node) * classCount_, classCount_}; }

 private:
  struct Table {
    Array<Cost, GrowExactly> costs;
    u32 node = NoNode;  ///< which had it last
    u8 span = 0;
  };

  size_t placeOfDetails(const Candidate& candidate) const {
    return size_t(&candidate - candidates_.data()) * detailWidth_;
  }
  void freeTable(u32 index);

  u32 entryCount_ = 0, detailWidth_ = 0, classCount_ = 0;
  Array<CandidateState> states_;
  Array<Cost> classCosts_;
  Array<Candidate> candidates_;
  Array<f32> details_;
  Array<Table> tables_;  ///< the pending ones first
  u32 pendingCount_ = 0;
};

}  // namespace tavorine
