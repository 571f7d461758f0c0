// Begins words after the word ends of an earlier position. Word ends that lead to the same state lie side by side, so
// each state is expanded once. A first letter follows only the one of them that suits it best: the others come back as
// alternatives when the position is committed, and only for the few letters that survive.
#include "decoders/decoding.h"
#include "decoders/lexical/search.h"

namespace tavorine {

namespace {

class WordStarter {
 public:
  WordStarter(Context& ctx, Search& search, i32 position, i32 span)
      : ctx_(ctx),
        search_(search),
        labels_(search.labels),
        starts_(search.wordStarts),
        wordEnds_(search.store[position - span - 1]),
        step_(ctx, *search.recognizer, search.answers, position, span) {}

  bool startAll();

 private:
  bool along(const GraphArc&);
  bool readLetter(const GraphArc&, bool endsWord);
  bool readClass(const GraphArc&, bool endsWord);
  bool readGap(const GraphArc&);

  /// Calls `visit(index)` with the step set for each word end and each hypothesis that may follow it.
  template <class Visit>
  bool forEachWay(const Visit& visit) {
    for (u32 index = first_; index < end_; index++) {
      step_.follow(wordEnds_[index], labels_.classOf(wordEnds_[index].slot));
      for (u16 hypothesis : search_.answers.hypothesesAfter(step_)) {
        step_.hypothesis = hypothesis;
        if (!visit(index)) return false;
      }
    }
    return true;
  }
  void beginStarts() { firstStart_ = starts_.count(); }
  std::span<WordStart> newStarts() { return starts_.all().subspan(firstStart_); }
  bool findStarts(const GraphArc&, i8 slot, std::span<WordStart>& found);
  WordStart* find(i8 slot);
  WordStart* add(i8 slot, Label, LabelPathNode*);
  void tryAfter(u32 index, WordStart&);
  bool tryAfter(u32 index, const GraphArc&, i8 slot);
  bool finishStep(const GraphArc&, const WordStart&);
  SearchHypothesis hypothesisOf(const GraphArc&, const WordStart&);
  LabelPathNode* withoutSpaces(LabelPathNode*);

  Context& ctx_;
  Search& search_;
  const SearchLabels& labels_;
  Array<WordStart>& starts_;  ///< of the present state
  u32 firstStart_ = 0;        ///< those from here on are being looked for
  StoredPosition& wordEnds_;
  u32 first_ = 0, end_ = 0;  ///< the word ends that lead to the present state
  ScoredStep step_;
};

bool WordStarter::startAll() {
  for (first_ = wordEnds_.firstWordEnd; first_ < wordEnds_.startersEnd; first_ = end_) {
    const SearchHypothesis& head = wordEnds_[first_];
    for (end_ = first_ + 1; end_ < wordEnds_.startersEnd; end_++) {
      if (wordEnds_[end_].nextState != head.nextState || wordEnds_[end_].skipCount != head.skipCount) break;
    }
    // Stops at the first way on, and leaves the step set for it.
    const bool isDeadEnd = forEachWay([](u32) { return false; });
    if (isDeadEnd) continue;
    if (!search_.findReadableArcs(ctx_, step_, head.nextState, head.skipCount)) return false;
    starts_.clear();
    search_.knownStarts.clear();
    for (const GraphArc* arc : search_.readableArcs) {
      if (!along(*arc)) return false;
    }
  }
  return true;
}

bool WordStarter::along(const GraphArc& arc) {
  if (labels_.needsLetterBefore(arc.label)) return true;
  step_.kind = StepKind(arc.endKind());
  step_.skipCount = arc.tag;
  step_.groupKind = search_.graphs.group(u32(arc.state().group())).kind();
  const bool endsWord = arc.state().has(Accepting) && !(arc.kind & BeginsEnclosure);
  if (isClassLabel(arc.label)) return readClass(arc, endsWord);
  return labels_.isInkGap(arc.label) ? readGap(arc) : readLetter(arc, endsWord);
}

// ---- the best word end for each hypothesis ----

/// Of the step's hypothesis; slot -1: in any class.
WordStart* WordStarter::find(i8 slot) {
  for (WordStart& start : newStarts()) {
    if (start.hypothesis == step_.hypothesis && (slot < 0 || start.slot == slot)) return &start;
  }
  return nullptr;
}

WordStart* WordStarter::add(i8 slot, Label label, LabelPathNode* path) {
  const WordStart start = {
      .hypothesis = step_.hypothesis, .slot = slot, .label = label, .score = CostImpossible, .path = path};
  return starts_.append(ctx_, start) ? &starts_.last() : nullptr;
}

void WordStarter::tryAfter(u32 index, WordStart& start) {
  step_.start(wordEnds_[index].score);
  if (!step_.link() || step_.score >= start.score) return;
  start.score = step_.score;
  start.parentIndex = u16(index);
  start.partsWithoutSpace = step_.partsWithoutSpace;
}

/// For the start in this class, which is added when it is new. False: no memory.
bool WordStarter::tryAfter(u32 index, const GraphArc& arc, i8 slot) {
  WordStart* start = find(slot);
  if (!start && !(start = add(slot, arc.label, arc.path))) return false;
  tryAfter(index, *start);
  return true;
}

/// For the label that is read. Letters of the same kind and class follow the same word ends, so that is looked for
/// once. False: no memory.
bool WordStarter::findStarts(const GraphArc& arc, i8 slot, std::span<WordStart>& found) {
  Array<KnownStarts>& known = search_.knownStarts;
  step_.hypothesis = NoIndex;  // the question is about all of them
  const u64 question = step_.linkQuestion();
  if (const KnownStarts* same = std::ranges::find(known, question, &KnownStarts::question); same != known.end()) {
    found = starts_.all().subspan(same->first, same->count);
    return true;
  }
  beginStarts();
  if (!forEachWay([&](u32 index) { return tryAfter(index, arc, slot); })) return false;
  found = newStarts();
  return !step_.isListed() || known.append(ctx_, {question, firstStart_, u32(found.size())});
}

/// Adds what does not depend on the word before.
bool WordStarter::finishStep(const GraphArc& arc, const WordStart& start) {
  if (start.score >= CostImpossible) return false;
  const SearchHypothesis& parent = wordEnds_[start.parentIndex];
  step_.follow(parent, labels_.classOf(parent.slot));
  step_.hypothesis = start.hypothesis;
  step_.start(start.score, arc.cost);
  return step_.ink();
}

LabelPathNode* WordStarter::withoutSpaces(LabelPathNode* path) {
  if (!path) return nullptr;
  const Label label = path->label == LabelSpace ? LabelWordBreak : path->label;
  return search_.graphs.paths.cacheCellForLabel(ctx_, withoutSpaces(path->parent), label);
}

SearchHypothesis WordStarter::hypothesisOf(const GraphArc& arc, const WordStart& start) {
  SearchHypothesis made = firstOfWord(ctx_, search_, arc, step_, start.slot);
  made.parentIndex = start.parentIndex;
  made.written = start.partsWithoutSpace ? withoutSpaces(start.path) : start.path;
  return made;
}

// ---- the three kinds of arcs ----

bool WordStarter::readLetter(const GraphArc& arc, bool endsWord) {
  for (i8 slot : labels_.readingsOf(arc.label, endsWord)) {
    if (slot < 0) continue;
    step_.read(arc.label, labels_.classOf(slot));
    std::span<WordStart> found;
    if (!findStarts(arc, slot, found)) return false;
    for (WordStart& start : found) {
      start.slot = slot;
      start.path = arc.path;
      if (finishStep(arc, start)) search_.active.append(hypothesisOf(arc, start));
    }
  }
  return true;
}

/// A class stands only for its best label on each hypothesis here, and that goes on in its first class.
bool WordStarter::readClass(const GraphArc& arc, bool endsWord) {
  beginStarts();
  const auto resolve = [&]() -> WordStart* {
    std::span<const ClassArc> found;
    if (!search_.graphs.resolveClass(ctx_, arc, step_.position, step_.hypothesis, found)) return nullptr;
    if (found.empty()) return add(-1, LabelNone, nullptr);
    return add(labels_.slotOf(found[0].label), found[0].label, found[0].path);
  };
  for (u32 reading = 0; reading < 2; reading++) {
    const bool tried = forEachWay([&](u32 index) {
      WordStart* start = find(-1);
      if (!start && !(start = resolve())) return false;
      const i8 slot = start->slot < 0 ? start->slot : labels_.readingsOf(start->label, endsWord)[reading];
      if (slot < 0) return true;
      step_.read(start->label, labels_.classOf(slot));
      tryAfter(index, *start);
      return true;
    });
    if (!tried) return false;
  }
  for (const WordStart& start : newStarts()) {
    step_.read(start.label, labels_.classOf(start.slot));
    if (finishStep(arc, start)) search_.active.append(hypothesisOf(arc, start));
  }
  return true;
}

/// What follows a gap is judged by the last letter of the word before, so each of their classes goes on.
bool WordStarter::readGap(const GraphArc& arc) {
  const i8 ownSlot = labels_.slotOf(arc.label);
  if (ownSlot < 0) return true;
  beginStarts();
  step_.read(arc.label, labels_.classOf(ownSlot));
  if (!forEachWay([&](u32 index) { return tryAfter(index, arc, wordEnds_[index].slot); })) return false;
  for (const WordStart& start : newStarts()) {
    if (!finishStep(arc, start)) continue;
    SearchHypothesis made = hypothesisOf(arc, start);
    const SearchHypothesis& parent = wordEnds_[start.parentIndex];
    made.label = parent.label;
    made.labelPosition = parent.labelPosition;
    made.labelHypothesis = parent.labelHypothesis;
    search_.active.append(made);
  }
  return true;
}

}  // namespace

bool startWords(Context& ctx, Search& search, i32 position, i32 span) {
  return WordStarter(ctx, search, position, span).startAll();
}

SearchHypothesis firstOfWord(Context& ctx, const Search& search, const GraphArc& arc, const ScoredStep& step, i8 slot) {
  const i32 startKey = search.recognizer->segmentStartKey(ctx, step.position, step.hypothesis);
  return {.state = {arc.target, (arc.targetWord & ~(u32{SearchMarks} | LabelAccepted)) | search.gapFlagOf(step.label)},
          .nextState = NoState,
          .written = arc.path,
          .score = step.score,
          .enclosureKey = arc.kind & BeginsEnclosure ? startKey : NoKey,
          .wordKey = startKey,
          .firstKey = startKey,
          .hypothesis = step.hypothesis,
          .span = i16(step.span),
          .parentIndex = NoIndex,
          .kind = u8(step.kind),
          .skipCount = arc.tag,
          .label = step.label,
          .labelPosition = i16(step.position),
          .labelHypothesis = step.hypothesis,
          .slot = slot,
          .firstPosition = i16(step.position),
          .firstIndex = NoIndex,
          .positionBefore = i16(step.previousStartPosition),
          .wordBefore = NoIndex,
          .wordClass = NoIndex,
          .classBefore = NoIndex};
}

FirstStep::FirstStep(Context& ctx, Search& search, const SearchHypothesis& first, i32 position)
    : ctx_(ctx), labels_(search.labels), step_(ctx, *search.recognizer, search.answers, position, first.span) {
  step_.hypothesis = first.hypothesis;
  step_.kind = first.stepKind();
  step_.skipCount = first.skipCount;
  step_.groupKind = search.graphs.group(first.group()).kind();
  step_.read(first.label, labels_.classOf(first.slot));
}

Cost FirstStep::after(const SearchHypothesis& wordEnd, Cost score) {
  if (wordEnd.hypothesis != step_.previousStartHypothesis) mayFollow_ = mayFollow(ctx_, step_, wordEnd.hypothesis);
  if (!mayFollow_) return CostImpossible;
  step_.follow(wordEnd, labels_.classOf(wordEnd.slot));
  step_.start(score);
  return step_.link() ? step_.score : CostImpossible;
}

}  // namespace tavorine
