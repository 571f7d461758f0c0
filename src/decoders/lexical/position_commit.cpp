// Turns the active hypotheses of a position into stored ones. Two that agree in everything that later steps depend on
// have the same future, so only the better one goes on (recombination); the other lives on among its alternatives.
#include "decoders/lexical/alternatives.h"
#include "decoders/lexical/search.h"

namespace tavorine {

namespace {

class Commit {
 public:
  Commit(Context& ctx, Search& search, i32 position)
      : ctx_(ctx), search_(search), labels_(search.labels), active_(search.active), position_(position) {}

  void makeAlternatives(u32 index);
  void mergeEqual();
  void store();

 private:
  void addOtherWordsBefore(SearchHypothesis&, PathAlternatives texts, StoredPosition& wordEnds);
  const SearchHypothesis* firstOf(const SearchHypothesis&);
  GraphState stateBeforeWord(const SearchHypothesis&);
  void merge(u32 best, u32 other);

  Context& ctx_;
  Search& search_;
  const SearchLabels& labels_;
  ActiveList& active_;
  const i32 position_;
};

// ---- alternatives ----

void Commit::makeAlternatives(u32 index) {
  SearchHypothesis& made = active_[index];
  const PathAlternatives texts = active_.texts(index), words = active_.words(index);
  if (made.parentIndex == NoIndex) {
    beginList(texts, made, made.score, labels_);
    beginList(words, made, made.score, labels_);
    return;
  }
  StoredPosition& before = search_.store[position_ - made.span - 1];
  const Cost stepCost = made.score - before[made.parentIndex].score;
  const bool startsWord = before.isWordEnd(made.parentIndex);
  extendList(texts, before.texts(made.parentIndex), made, stepCost, labels_);
  if (startsWord || made.stepKind() == StepKind::LineBreak || made.stepKind() == StepKind::Space) {
    beginList(words, made, stepCost, labels_);
  } else {
    extendList(words, before.words(made.parentIndex), made, stepCost, labels_);
  }
  if (startsWord && texts.size() > 1) addOtherWordsBefore(made, texts, before);
}

/// A word's first hypothesis has followed only the best word end. The others that lead to the same state give texts
/// too.
void Commit::addOtherWordsBefore(SearchHypothesis& made, PathAlternatives texts, StoredPosition& wordEnds) {
  const u32 parentIndex = made.parentIndex;
  const SearchHypothesis& parent = wordEnds[parentIndex];
  FirstStep step(ctx_, search_, made, position_);
  const Cost upToLabel = step.after(parent, parent.score);
  if (upToLabel >= CostImpossible) return closeAt(texts, 1);
  const Cost labelCost = made.score - upToLabel;

  PathAlternative room[MostAlternatives];
  const PathAlternatives others(room, texts.size());
  for (u32 index = wordEnds.firstWordEnd; index < wordEnds.end; index++) {
    const SearchHypothesis& other = wordEnds[index];
    if (index == parentIndex || other.nextState != parent.nextState || other.skipCount != parent.skipCount) continue;
    const Cost stepCost = step.after(other, labelCost);
    if (stepCost >= CostImpossible) continue;
    const bool isTooLate = filled(texts).size() == texts.size() && other.score + stepCost > texts.back().score;
    if (isTooLate) continue;
    made.parentIndex = u16(index);
    extendList(others, wordEnds.texts(index), made, stepCost, labels_);
    mergeLists(texts, others, Head::ByScore);
  }
  made.score = texts[0].score;
  made.parentIndex = texts[0].parentIndex;
}

// ---- recombination ----

/// The first hypothesis of its word. Null when that is too long ago, which it never is for a word with a class.
const SearchHypothesis* Commit::firstOf(const SearchHypothesis& made) {
  if (made.firstIndex == NoIndex) return &made;
  if (position_ - made.positionBefore > search_.shape().lookBack) return nullptr;
  return &search_.store[made.firstPosition][made.firstIndex];
}

GraphState Commit::stateBeforeWord(const SearchHypothesis& made) {
  const SearchHypothesis* first = firstOf(made);
  if (!first || made.positionBefore < 0) return NoState;
  return search_.store[made.positionBefore][first->parentIndex].nextState;
}

void Commit::merge(u32 best, u32 other) {
  mergeLists(active_.texts(best), active_.texts(other), Head::Own);
  const PathAlternatives words = active_.words(best), otherWords = active_.words(other);
  if (words.empty()) return;
  // The scores of two words that begin here say nothing about the texts before them.
  const bool beginHere = words[0].isRoot() && otherWords[0].isRoot();
  const Head byText = active_[best].score < active_[other].score ? Head::Own : Head::Other;
  mergeLists(words, otherWords, beginHere ? byText : Head::ByScore);
}

/// Where the words before count at the end of a word, words must also have begun alike.
void Commit::mergeEqual() {
  const bool byBeginning = search_.rules.usesWordClasses;
  const auto keyOf = [&](const SearchHypothesis& made) {
    const SearchHypothesis* first = byBeginning ? firstOf(made) : nullptr;
    return std::array<u32, 7>{made.state.stateWord,     made.state.id,
                              made.labelKey(),          signedWord(made.enclosureKey),
                              signedWord(made.wordKey), first ? first->labelKey() : 0,
                              made.hypothesis};
  };
  const auto isSame = [&](const SearchHypothesis& a, const SearchHypothesis& b) {
    return !byBeginning || stateBeforeWord(a) == stateBeforeWord(b);
  };
  active_.mergeEqual(keyOf, isSame, [&](u32 best, u32 other) { merge(best, other); });
}

void Commit::store() {
  StoredPosition& stored = search_.store[position_];
  for (const ActiveList::Key& key : active_.order()) {
    const u32 index = stored.inWordEnd++;
    stored[index] = active_[key.index];
    if (stored[index].firstIndex == NoIndex) stored[index].firstIndex = u16(index);
    std::ranges::copy(active_.texts(key.index), stored.texts(index).begin());
    std::ranges::copy(active_.words(key.index), stored.words(index).begin());
  }
}

}  // namespace

void commitPosition(Context& ctx, Search& search, i32 position) {
  const i32 width = search.shape().beamWidth;
  Commit commit(ctx, search, position);
  search.active.prune(2 * width);
  for (u32 index = 0; index < search.active.count(); index++) commit.makeAlternatives(index);
  commit.mergeEqual();
  search.active.pruneOrder(width);
  commit.store();
}

}  // namespace tavorine
