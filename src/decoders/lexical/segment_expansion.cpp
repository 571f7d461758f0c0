// Makes hypotheses from the segments of one span: those at the position before them are led on along the arcs of their
// states, over ink without a label, or over a hyphen at the end of a line. This is the inner loop of the search.
#include <optional>

#include "decoders/lexical/search.h"

namespace tavorine {

namespace {

/// Calls `read(label, state, path, hypothesis)` for each label that an arc with a class label stands for.
template <class Read>
bool forEachOfClass(Context& ctx, Search& search, ScoredStep& step, const GraphArc& arc, const Read& read) {
  for (u16 hypothesis : search.answers.hypothesesAfter(step)) {
    std::span<const ClassArc> found;
    if (!search.graphs.resolveClass(ctx, arc, step.position, hypothesis, found)) return false;
    step.hypothesis = hypothesis;
    for (const ClassArc& each : found) {
      if (!search.answers.canBe(ctx, step, each.label)) continue;
      GraphArc resolved = arc;
      resolved.target = each.state.id;
      resolved.targetWord = each.state.stateWord;
      resolved.path = each.path;
      resolved.label = each.label;
      read(resolved, std::span<const u16>(&hypothesis, 1));
    }
  }
  return true;
}

/// Segments that begin where the input does.
bool startText(Context& ctx, Search& search, i32 position) {
  ScoredStep step(ctx, *search.recognizer, search.answers, position, position);
  const std::span<const u16> all = search.answers.hypothesesAfter(step);
  if (all.empty()) return true;
  step.hypothesis = all[0];

  return search.graphs.forEachArcOf(ctx, {StartStateId, 0}, 0, position, position, [&](const GraphArc& arc) {
    if (search.labels.needsLetterBefore(arc.label)) return true;
    step.skipCount = arc.tag;
    step.groupKind = search.graphs.group(u32(arc.state().group())).kind();
    const bool endsWord = arc.state().has(Accepting) && !(arc.kind & BeginsEnclosure);
    const auto read = [&](const GraphArc& letter, std::span<const u16> hypotheses) {
      for (i8 slot : search.labels.readingsOf(letter.label, endsWord)) {
        if (slot < 0) continue;
        step.read(letter.label, search.shapeOf(slot));
        for (u16 hypothesis : hypotheses) {
          step.hypothesis = hypothesis;
          step.start(arc.cost);
          if (step.ink()) search.active.append(firstOfWord(ctx, search, letter, step, slot));
        }
      }
    };
    if (isClassLabel(arc.label)) return forEachOfClass(ctx, search, step, arc, read);
    if (search.answers.canBe(ctx, step, arc.label)) read(arc, all);
    return true;
  });
}

/// Leads the hypotheses within words on.
class WordContinuation {
 public:
  WordContinuation(Context& ctx, Search& search, i32 position, i32 span)
      : ctx_(ctx),
        search_(search),
        labels_(search.labels),
        step_(ctx, *search.recognizer, search.answers, position, span) {}

  bool goOn(const SearchHypothesis& parent, u32 index, bool endsLine);

 private:
  /// A letter that has one class and no rules of its own, on one hypothesis, for the words of one group.
  struct PlainLetter {
    u64 key;  ///< those three; 0: none yet
    u64 link;
    Cost cost;
    i8 slot;  ///< -1: it is no such letter
  };
  static constexpr u32 PlainLetterCount = 256;

  bool isTooLong(const SearchHypothesis&) const;
  PlainLetter describeLetter(const GraphArc&, u64 key);
  bool readPlainLetter(const GraphArc&);
  void overGap();
  void overHyphen();
  bool along(const GraphArc&);
  void readLetter(const GraphArc&, std::span<const u16> hypotheses, bool endsWord);
  void readMark(const GraphArc&);
  void readEnclosingSymbol(const GraphArc&);

  /// Scores the step onto each hypothesis, and calls `made` for those that are possible.
  template <class Made>
  void tryEach(std::span<const u16> hypotheses, Cost arcCost, bool isInWord, const Made& made) {
    for (u16 hypothesis : hypotheses) {
      step_.hypothesis = hypothesis;
      step_.start(parent_->score, arcCost);
      if (step_.link(isInWord) && step_.ink()) made();
    }
  }
  // These add a hypothesis to the active list, for the caller to finish.
  SearchHypothesis& afterStep(GraphState);
  SearchHypothesis& afterArc(const GraphArc&);
  GraphState stateAfter(const GraphArc&) const;
  GraphState parentState() const { return {parent_->state.id, parent_->state.stateWord & ~u32{SearchMarks}}; }
  void setLetter(SearchHypothesis&, i8 slot) const;

  Context& ctx_;
  Search& search_;
  const SearchLabels& labels_;
  ScoredStep step_;
  const SearchHypothesis* parent_ = nullptr;
  u16 parentIndex_ = 0;
  std::span<const u16> hypotheses_;
  std::optional<GraphState> expanded_;  ///< whose arcs the search has at hand
  PlainLetter plainLetters_[PlainLetterCount] = {};
};

bool WordContinuation::goOn(const SearchHypothesis& parent, u32 index, bool endsLine) {
  step_.follow(parent, search_.shapeOf(parent.slot));
  hypotheses_ = search_.answers.hypothesesAfter(step_);
  if (hypotheses_.empty() || isTooLong(parent)) return true;
  step_.hypothesis = hypotheses_[0];
  parent_ = &parent;
  parentIndex_ = u16(index);

  step_.skipCount = 0;
  step_.groupKind = search_.graphs.group(parent.group()).kind();
  if (labels_.writtenGap != LabelNone) overGap();
  if (endsLine) overHyphen();
  if (labels_.isLoneSlot(parent.slot)) return true;
  // Hypotheses in the same state lie side by side.
  if (expanded_ != parent.state && !search_.findReadableArcs(ctx_, step_, parent.state, 0)) return false;
  expanded_ = parent.state;
  const bool isPlain = hypotheses_.size() == 1 && parent.enclosureKey == NoKey && !parent.hasMark(AfterHyphen) &&
                       ScoredStep::isModerate(parent.score);
  for (const GraphArc* arc : search_.readableArcs) {
    if (!(isPlain && readPlainLetter(*arc)) && !along(*arc)) return false;
  }
  return true;
}

/// A word with a class is scored by the words before it when it ends, so those must still be there.
bool WordContinuation::isTooLong(const SearchHypothesis& parent) const {
  return search_.rules.usesWordClasses && (search_.graphs.group(parent.group()).flags & GroupHasWordClasses) &&
         step_.position - parent.positionBefore >= search_.rules.longestClassedWord;
}

inline SearchHypothesis& WordContinuation::afterStep(GraphState state) {
  SearchHypothesis& made = search_.active.appendAfter(*parent_, state, step_.score);
  made.parentIndex = parentIndex_;
  made.span = i16(step_.span);
  made.hypothesis = step_.hypothesis;
  made.kind = u8(step_.kind);
  made.skipCount = step_.skipCount;
  return made;
}

void WordContinuation::setLetter(SearchHypothesis& made, i8 slot) const {
  made.label = step_.label;
  made.labelPosition = i16(step_.position);
  made.labelHypothesis = step_.hypothesis;
  made.slot = slot;
}

// ---- without an arc ----

void WordContinuation::overGap() {
  const i8 slot = labels_.slotOf(labels_.gap(), SearchLabels::Neutral);
  if (parent_->state.has(LabelAccepted) == search_.rules.isSegmentModel || slot < 0 ||
      step_.position - parent_->labelPosition >= search_.gapReach ||
      !search_.answers.canBe(ctx_, step_, labels_.gap())) {
    return;
  }
  step_.kind = StepKind::Gap;
  step_.read(labels_.gap(), {labels_.classOf(slot).shape, u32(LabelCategory::Gap)});
  tryEach(hypotheses_, 0, true, [&] {
    SearchHypothesis& made = afterStep(parentState());
    made.state.stateWord |= LabelAccepted;
    made.written = nullptr;
  });
}

/// The ink is a hyphen, the text gets a soft one, and the word stays in its state.
void WordContinuation::overHyphen() {
  if (labels_.softHyphen == LabelNone || !search_.answers.canBe(ctx_, step_, labels_.hyphen)) return;
  const i8 slot = labels_.slotOf(labels_.hyphen, SearchLabels::Neutral);
  if (slot < 0) return;
  step_.kind = StepKind::Join;
  step_.read(labels_.hyphen, {labels_.classOf(slot).shape, u32(LabelCategory::Joiner)});
  tryEach(hypotheses_, 0, true, [&] {
    SearchHypothesis& made = afterStep(parentState());
    made.state.stateWord = (made.state.stateWord & ~u32{Accepting}) | AfterHyphen;
    made.written = search_.graphs.paths.cacheCellForLabel(ctx_, nullptr, labels_.softHyphen);
    setLetter(made, slot);
  });
}

// ---- the short way along an arc: what `along` does for nine arcs in ten, at a quarter of the work ----

WordContinuation::PlainLetter WordContinuation::describeLetter(const GraphArc& arc, u64 key) {
  const PlainLetter none = {.key = key, .slot = -1};
  const auto [slot, secondSlot] = labels_.readingsOf(arc.label, false);
  if (slot < 0 || secondSlot >= 0 || labels_.readingsOf(arc.label, true)[1] >= 0 ||
      labels_.needsLetterBefore(arc.label) || labels_.isInkGap(arc.label)) {
    return none;
  }
  step_.hypothesis = hypotheses_[0];
  step_.skipCount = 0;
  step_.kind = StepKind::Join;
  step_.groupKind = search_.graphs.group(u32(arc.state().group())).kind();
  step_.read(arc.label, search_.shapeOf(slot));
  step_.start(0);
  if (!step_.isListed() || !step_.ink() || !ScoredStep::isModerate(step_.score)) return none;
  return {key, step_.linkQuestion(), step_.score, slot};
}

/// False: it takes the long way.
inline bool WordContinuation::readPlainLetter(const GraphArc& arc) {
  if (arc.kind != 0 || arc.tag != 0 || !ScoredStep::isModerate(arc.cost)) return false;
  const u16 hypothesis = hypotheses_[0];
  const u32 group = GroupBits::of(arc.targetWord);
  const u64 key = u64(hypothesis + 1u) << 32 | group << 16 | arc.label;
  PlainLetter& letter = plainLetters_[(2 * arc.label + group) % PlainLetterCount];
  if (letter.key != key) letter = describeLetter(arc, key);
  Cost link;
  if (letter.slot < 0 || !step_.knowsLink(letter.link, link)) return false;

  SearchHypothesis& made =
      search_.active.appendAfter(*parent_, stateAfter(arc), parent_->score + arc.cost + link + letter.cost);
  made.written = arc.path;
  made.hypothesis = made.labelHypothesis = hypothesis;
  made.span = i16(step_.span);
  made.parentIndex = parentIndex_;
  made.kind = u8(StepKind::Join);
  made.skipCount = 0;
  made.label = arc.label;
  made.labelPosition = i16(step_.position);
  made.slot = letter.slot;
  return true;
}

// ---- along an arc ----

bool WordContinuation::along(const GraphArc& arc) {
  const Label label = arc.label;
  // Enclosures do not nest, and only one that is open can be closed.
  const bool isEnclosed = parent_->enclosureKey != NoKey, closes = label == labels_.enclosingSymbol;
  if (isEnclosed ? (arc.kind & BeginsEnclosure) != 0 : closes) return true;

  step_.skipCount = arc.tag;
  step_.kind = parent_->hasMark(AfterHyphen) ? StepKind::LineBreak : StepKind(arc.endKind());
  step_.groupKind = search_.graphs.group(u32(arc.state().group())).kind();
  const bool endsWord = arc.state().has(Accepting) && !isEnclosed;
  if (isClassLabel(label)) {
    return forEachOfClass(ctx_, search_, step_, arc, [&](const GraphArc& letter, std::span<const u16> hypotheses) {
      readLetter(letter, hypotheses, endsWord);
    });
  }
  if (closes) {
    readEnclosingSymbol(arc);
  } else if (label == labels_.shadda || labels_.isInkGap(label)) {
    readMark(arc);
  } else {
    readLetter(arc, hypotheses_, endsWord);
  }
  return true;
}

inline GraphState WordContinuation::stateAfter(const GraphArc& arc) const {
  const bool keepsGapFlag =
      arc.endKind() == EndKind::None && !search_.rules.isSegmentModel && arc.label != labels_.gap();
  const u32 gapFlag = search_.gapFlagOf(arc.label) | (keepsGapFlag ? parent_->state.stateWord & LabelAccepted : 0);
  return {arc.target, (arc.targetWord & ~(u32{SearchMarks} | LabelAccepted)) | gapFlag};
}

SearchHypothesis& WordContinuation::afterArc(const GraphArc& arc) {
  SearchHypothesis& made = afterStep(stateAfter(arc));
  const EndKind crossed = arc.endKind();
  made.written = arc.path;
  if (step_.isJoinedOverLines && arc.path) {
    LabelPathTrie& paths = search_.graphs.paths;
    LabelPathNode* joined = paths.cacheCellForLabel(ctx_, arc.path->parent, LabelJoinedLineBreak);
    made.written = paths.cacheCellForLabel(ctx_, joined, arc.path->label);
  }
  const auto startKey = [&] { return search_.recognizer->segmentStartKey(ctx_, step_.position, step_.hypothesis); };
  if (arc.kind & BeginsEnclosure) made.enclosureKey = startKey();
  if (crossed == EndKind::LineBreak || crossed == EndKind::Space) made.wordKey = startKey();
  return made;
}

void WordContinuation::readLetter(const GraphArc& arc, std::span<const u16> hypotheses, bool endsWord) {
  const bool isInWord = step_.kind == StepKind::Join || parent_->hasMark(AfterHyphen);
  for (i8 slot : labels_.readingsOf(arc.label, endsWord)) {
    if (slot < 0) continue;
    step_.read(arc.label, search_.shapeOf(slot));
    tryEach(hypotheses, arc.cost, isInWord, [&] {
      SearchHypothesis& made = afterArc(arc);
      if (arc.label == labels_.shadda) {  // as one of a class
        made.state.stateWord |= AfterMark;
      } else {
        setLetter(made, slot);
      }
    });
  }
}

/// What follows a mark is judged by the letter before it.
void WordContinuation::readMark(const GraphArc& arc) {
  const i8 slot = labels_.slotOf(arc.label);
  if (slot < 0) return;
  step_.read(arc.label, search_.shapeOf(slot));
  tryEach(hypotheses_, arc.cost, step_.kind == StepKind::Join, [&] { afterArc(arc).state.stateWord |= AfterMark; });
}

/// The symbol is judged by the ink that it encloses.
void WordContinuation::readEnclosingSymbol(const GraphArc& arc) {
  step_.kind = StepKind::Enclose;
  step_.read(arc.label, {-1, 0});
  step_.previousPosition = parent_->enclosureKey;
  for (u16 hypothesis : hypotheses_) {
    step_.hypothesis = hypothesis;
    step_.start(parent_->score, arc.cost);
    if (!step_.context() || !step_.ink()) continue;
    SearchHypothesis& made = afterStep({arc.target, arc.targetWord & ~(u32{SearchMarks} | LabelAccepted)});
    made.written = arc.path;
    made.labelPosition = i16(step_.previousStartPosition);
    // An index means something only with its position.
    made.labelHypothesis = parent_->hypothesis;
    made.enclosureKey = NoKey;
  }
  step_.previousPosition = parent_->labelPosition;
}

}  // namespace

bool expandSegments(Context& ctx, Search& search, i32 position, i32 span, bool endsLine) {
  CharacterRecognizer& recognizer = *search.recognizer;
  if (!recognizer.selectSegment(ctx, position, span, 0, &search.graphs.top()) ||
      !search.answers.begin(ctx, recognizer, position, span, search.labels.withVirtualLabels())) {
    return false;
  }
  const i32 before = position - span - 1;
  StoredPosition* parents = before < 0 ? nullptr : &search.store.seenFrom(before, search.store[position]);
  if (search.rules.isSegmentModel) extendFreeReadings(ctx, search, position, span);
  if (!parents) return startText(ctx, search, position);
  if (!parents->mayGoOn) return true;

  const bool mayStartWord = (search.hasLanguage || search.graphs.top().isFinalPosition(ctx, position)) &&
                            (search.rules.wordsStartAnywhere() || recognizer.checkPosition(ctx, before + 1));
  if (mayStartWord && !startWords(ctx, search, position, span)) return false;

  WordContinuation continuation(ctx, search, position, span);
  for (u32 index = 0; index < parents->inWordEnd; index++) {
    if (!continuation.goOn((*parents)[index], index, endsLine)) return false;
  }
  return true;
}

}  // namespace tavorine
