// Ends the words of a position's stored hypotheses. Only here is a word known, so here it gains what its frequency and
// the classes of the words before are worth. From now on only the state in which the next word begins and the last
// letter matter: all words that agree in those are merged.
#include "decoders/lexical/alternatives.h"
#include "decoders/lexical/search.h"

namespace tavorine {

namespace {

// The key by which word ends are merged and sorted. State and skip count stand first, so that the
// ends WordStarter expands together lie side by side. The classes must stay in the last word,
// which putStartersFirst clears; class 3 after class 5 gives 0x00030005.
std::array<u32, 7> keyOfWordEnd(const SearchHypothesis& end) {
  return {end.nextState.stateWord,
          end.nextState.id,
          end.skipCount,
          end.label,
          end.labelKey(),
          end.hypothesis,
          u32(end.wordClass) << 16 | end.classBefore};
}

// Works on one position: endWord for each hypothesis within a word, then mergeEqual, then store.
// Ends gather in the shared active list first, so the parents in stored_ stay unchanged while they
// are read.
class WordEnder {
 public:
  WordEnder(Context& ctx, Search& search, i32 position)
      : ctx_(ctx),
        search_(search),
        graph_(search.graphs.top()),
        active_(search.active),
        stored_(search.store[position]),
        position_(position) {}

  bool endWord(u32 index);
  void mergeEqual();
  void store();

 private:
  void along(u32 index, const GraphArc&);
  GraphState nextState(const SearchHypothesis&, const GraphArc&);
  void followEachWordBefore(SearchHypothesis end, i64 score);
  i32 gainAfter(const SearchHypothesis& before, const SearchHypothesis& end);
  void append(SearchHypothesis& end, i64 score);
  u32 putStartersFirst();

  Context& ctx_;
  Search& search_;
  LinguisticGraph& graph_;
  ActiveList& active_;
  StoredPosition& stored_;
  const i32 position_;
};

// One hypothesis can give several ends: one for each hidden word end arc, and one for its own
// state if that accepts. False comes from the arc search alone.
bool WordEnder::endWord(u32 index) {
  const SearchHypothesis& last = stored_[index];
  const auto visit = [&](const GraphArc& arc) {
    along(index, arc);
    return true;
  };
  if (search_.graphs.mayHideArcs() && !search_.labels.isLoneSlot(last.slot) &&
      !search_.graphs.forEachArcOf<&LinguisticGraph::expandWordEndArcs>(ctx_, last.state, 0, position_, last.span,
                                                                        visit)) {
    return false;
  }
  if (last.state.has(Accepting))
    visit({.target = last.state.id, .targetWord = last.state.stateWord, .label = last.label});
  return true;
}

GraphState WordEnder::nextState(const SearchHypothesis& last, const GraphArc& arc) {
  GraphState next = graph_.nextWordState(ctx_, {.state = arc.state(),
                                                .position = position_,
                                                .wordClass = search_.labels.classOf(last.slot).category,
                                                .endKind = u8(arc.endKind())});
  // The separator becomes part of the state, and so of the merge key: ends that differ in it stay
  // apart.
  SeparatorKindBits::set(next.stateWord, u32(arc.endKind()));
  return next;
}

void WordEnder::along(u32 index, const GraphArc& arc) {
  const SearchRules& rules = search_.rules;
  SearchHypothesis end = stored_[index];
  const i64 score = i64(end.score) + arc.cost;
  end.nextState = nextState(end, arc);
  end.state = arc.state();
  end.written = arc.path;
  // A step's parent lies at position - span - 1. For a word end that is the same position: at 7, 7
  // + 1 - 1 = 7.
  end.span = -1;
  end.parentIndex = u16(index);
  end.skipCount = arc.tag;

  const bool isFirstWord = end.positionBefore < 0;
  if (rules.usesWordClasses && (search_.graphs.group(end.group()).flags & GroupHasWordClasses)) {
    end.wordClass = graph_.classOfState(ctx_, end.state, arc.label);
    // Word ends further back than lookBack must not be read. With lookBack 20 at position 30, one
    // at 10 still counts; one at 9 does not, and the plain word score below applies.
    const bool knowsWordsBefore = !isFirstWord && position_ - end.positionBefore <= search_.shape().lookBack;
    if (knowsWordsBefore) return followEachWordBefore(end, score);
  }
  const bool gains = rules.usesWordScores && (rules.scoresLoneLetters || !isFirstWord || !end.state.has(WordInitial));
  append(end, gains ? score - graph_.stateScore(ctx_, end.state) : score);
}

/// The word began after the word end that suited its first letter. With the classes another may be better.
void WordEnder::followEachWordBefore(SearchHypothesis end, i64 score) {
  const SearchHypothesis& first = search_.store[end.firstPosition][end.firstIndex];
  StoredPosition& wordEnds = search_.store[end.positionBefore];
  const SearchHypothesis& parent = wordEnds[first.parentIndex];
  FirstStep step(ctx_, search_, first, end.firstPosition);
  // What the first letter cost after its old parent, to be taken out of the score below. If that
  // is impossible, no end is made.
  const Cost afterParent = step.after(parent, parent.score);
  if (afterParent >= CostImpossible) return;
  // Runs to end, not startersEnd: ends that started no words because only their classes differed
  // are wanted here too. The old parent is among them.
  for (u32 index = wordEnds.firstWordEnd; index < wordEnds.end; index++) {
    const SearchHypothesis& before = wordEnds[index];
    if (before.nextState != parent.nextState) continue;
    const Cost afterThis = step.after(before, before.score);
    if (afterThis >= CostImpossible) continue;
    end.wordBefore = u16(index);
    end.classBefore = before.wordClass;
    // Exchanges one first step for the other and takes off the gain. With score 900, 300 after the
    // old parent, 340 after this one and a gain of 80, the end costs 900 - 300 + 340 - 80 = 860.
    append(end, score - afterParent + afterThis - gainAfter(before, end));
  }
}

/// Classes of one resource say nothing about the words of another.
i32 WordEnder::gainAfter(const SearchHypothesis& before, const SearchHypothesis& end) {
  if (before.group() != end.group()) return graph_.stateScore(ctx_, end.state);
  // Without a usable class two words back, the class of the word before decides alone. That one is
  // set, as its group has word classes.
  if (before.classBefore == NoIndex || graph_.groupOfClass(ctx_, before.classBefore) != i32(end.group())) {
    return graph_.classScore(ctx_, before.wordClass, 0, end.state);
  }
  return graph_.classPairScore(ctx_, before.classBefore, before.wordClass, end.state);
}

void WordEnder::append(SearchHypothesis& end, i64 score) {
  end.score = Cost(std::clamp<i64>(score, CostLowest, CostImpossible));
  active_.append(end);
}

void WordEnder::mergeEqual() {
  for (u32 i = 0; i < active_.count(); i++) {
    const SearchHypothesis& end = active_[i];
    // All that ending the word added, gains included, so it may be negative: 860 after a parent at
    // 900 gives -40. The lists must be extended before the merge below joins them.
    const Cost stepCost = end.score - stored_[end.parentIndex].score;
    extendList(active_.texts(i), stored_.texts(end.parentIndex), end, stepCost, search_.labels);
  }
  active_.mergeEqual(
      keyOfWordEnd, [](const SearchHypothesis&, const SearchHypothesis&) { return true; },
      [&](u32 best, u32 other) { mergeLists(active_.texts(best), active_.texts(other), Head::Own); });
}

/// Classes do not matter until the next word ends. So of word ends that differ in nothing else only the best starts
/// words. These come first in the order; gives their number.
u32 WordEnder::putStartersFirst() {
  const std::span<ActiveList::Key> order = active_.order();
  for (ActiveList::Key& key : order) key.words.back() = 0;
  active_.sortOrder();
  u32 starters = 0;
  for (ActiveList::Key& key : order) {
    if (starters == 0 || key.words != order[starters - 1].words) {
      // Entries before starters are the best of their keys so far; those between there and here
      // are beaten. For A1 A2 B, B changes places with A2, which gives A1 B A2.
      std::swap(order[starters++], key);
    } else if (active_[key.index].score < active_[order[starters - 1].index].score) {
      std::swap(order[starters - 1], key);
    }
  }
  return starters;
}

void WordEnder::store() {
  const u32 starters = search_.rules.usesWordClasses ? putStartersFirst() : u32(active_.order().size());
  // Relies on end being equal to firstWordEnd at this point, with no word ends stored yet.
  stored_.startersEnd = stored_.firstWordEnd + starters;
  for (const ActiveList::Key& key : active_.order()) {
    const u32 index = stored_.end++;
    stored_[index] = active_[key.index];
    std::ranges::copy(active_.texts(key.index), stored_.texts(index).begin());
  }
  stored_.triedWordEnds = true;
}

}  // namespace

bool endWords(Context& ctx, Search& search, i32 position) {
  const i32 width = search.shape().wordEndWidth;
  WordEnder ender(ctx, search, position);
  search.active.beginWordEnds();
  for (u32 index = 0; index < search.store[position].inWordEnd; index++) {
    if (!ender.endWord(index)) return false;
  }
  // The first cut is twice as wide, because merging folds some ends together. The final width
  // applies to what is left.
  search.active.prune(2 * width);
  ender.mergeEqual();
  search.active.pruneOrder(width);
  ender.store();
  return true;
}

}  // namespace tavorine
