// The order is the one in which Moore's algorithm tells the classes apart. It begins with two blocks, the final states
// and the others. Each pass splits every block by the blocks that its states' arcs lead into, and the parts take its
// place: in the first pass the part with the highest state first, in the next the one with the lowest, and so by turns.
//
// The classes are known, so one state stands for each, and a hash for its arcs: a collision could change a number but
// no word. A pass costs O(m + n log n) for the n classes still in question and their m arcs. A long chain of states
// needs a pass for each, so the passes are bounded; classes that are not apart by then stay as they stand.
#include "linguistic/automata/class_numbering.h"

namespace tavorine {

namespace {

/// Passes go on while either is not reached.
constexpr u32 PassesForAnySize = 32;
constexpr u64 WorkForAnyDepth = 1 << 20;

class ClassOrder {
 public:
  ClassOrder(const MutableAutomaton& automaton, const RefinablePartition& classes, Array<u32>& blockOf)
      : automaton_(automaton), classes_(classes), blockOf_(blockOf) {}

  bool run(Context& ctx) {
    if (!listClasses(ctx)) return false;
    for (u32 pass = 0; pass < PassesForAnySize || work_ < WorkForAnyDepth; pass++) {
      if (!splitBlocks(pass % 2 == 0)) break;
    }
    for (u32 place = 0; place < order_.count(); place++) blockOf_[order_[place].id] = place;
    return true;
  }

 private:
  struct StateClass {
    u32 id, lowest, highest;  ///< the last two are states
    u32 block;                ///< the place at which its block begins
    u64 key;                  ///< what it is being sorted by
  };

  template <class Visit>
  static void forEachRun(std::span<StateClass> items, auto StateClass::*field, Visit visit) {
    for (size_t first = 0, end = 0; first < items.size(); first = end) {
      while (end < items.size() && items[end].*field == items[first].*field) end++;
      visit(items.subspan(first, end - first));
    }
  }
  static void sortByKey(std::span<StateClass> items) {
    std::ranges::sort(items, {}, [](const StateClass& item) { return std::pair(item.key, item.id); });
  }

  bool listClasses(Context& ctx) {
    if (!order_.reserve(ctx, classes_.count()) || !blockOf_.resize(ctx, classes_.count()) ||
        !automaton_.listFirstArcs(ctx, firstArcs_)) {
      return false;
    }
    for (u32 id = 0; id < classes_.count(); id++) {
      const auto [lowest, highest] = std::ranges::minmax(classes_[id]);
      order_.appendReserved({id, lowest, highest, 0, !automaton_.finals.contains(i32(lowest))});
    }
    makeBlocksByKey(order_);
    return true;
  }

  void makeBlocksByKey(std::span<StateClass> items) {
    sortByKey(items);
    forEachRun(items, &StateClass::key, [&](std::span<StateClass> block) {
      for (StateClass& item : block) item.block = u32(block.data() - order_.data());
    });
  }

  u64 hashOfArcs(u32 state) {
    u64 hash = 0x9E3779B97F4A7C15;
    for (u32 i = firstArcs_[state]; i < firstArcs_[state + 1]; i++, work_++) {
      const ArcTriple& arc = automaton_.arcs[i];
      hash = (hash ^ (u64(arc.label) << 32 | blockOf_[classes_.setOf(u32(arc.to))])) * 0xD6E8FEB86659FD93;
      hash ^= hash >> 32;
    }
    return hash;
  }

  /// False when every class had a block of its own.
  bool splitBlocks(bool highestFirst) {
    for (const StateClass& item : order_) blockOf_[item.id] = item.block;
    work_ += order_.count();
    bool anyInQuestion = false;
    forEachRun(order_, &StateClass::block, [&](std::span<StateClass> block) {
      if (block.size() == 1) return;
      anyInQuestion = true;
      for (StateClass& item : block) item.key = hashOfArcs(item.lowest);
      sortByKey(block);
      forEachRun(block, &StateClass::key, [&](std::span<StateClass> part) {
        u32 rank = UINT32_MAX;
        for (const StateClass& item : part) rank = std::min(rank, highestFirst ? ~item.highest : item.lowest);
        for (StateClass& item : part) item.key = rank;
      });
      makeBlocksByKey(block);
    });
    return anyInQuestion;
  }

  const MutableAutomaton& automaton_;
  const RefinablePartition& classes_;
  Array<u32>& blockOf_;  ///< by class, as it was when the pass began
  Array<StateClass> order_;
  Array<u32> firstArcs_;
  u64 work_ = 0;
};

}  // namespace

bool numberClasses(Context& ctx, const MutableAutomaton& automaton, const RefinablePartition& classes,
                   Array<u32>& numbers) {
  return ClassOrder(automaton, classes, numbers).run(ctx);
}

}  // namespace tavorine
