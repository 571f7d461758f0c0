// The search of the plain decoder at one position: dynamic programming over all ways to cut the input (a Viterbi search
// with short lists). A hypothesis is a label, in one of its classes, on a segment that ends at the position:
//
//   score(label on segment) = label on ink + min over the hypotheses before the segment, joined or after a space, of
//                             score(before) + joining forms + boundary + context
//
// What is pruned: only the recognizer's 20 best labels of a segment are tried, where it ranks them, and of a position
// only the best few hypotheses stay (the resource says how many, as a rule 5). A step is left unasked only when even
// the least that the recognizer vouches for could not bring it into the list, and so is a label. To know early what it
// takes to get in, a trial run fills the list with the first few labels of each segment.
//
// Ties: the first predecessor wins, a join wins against a space, and in a list the older record stays ahead. Segments
// come by span, the shortest first, and labels by rank.
//
// Effort: segments x labels x hypotheses kept, two steps each, for every position. Then a second pass over the
// survivors alone finds the best words and texts that end in each: hypotheses kept, squared, times list length.
#include "decoders/plain/decoder.h"
#include "families/character_recognizer.h"

namespace tavorine {

namespace {

/// Answers may change these fields, so they are set before every question.
PathStep& asking(PathStep& step, LabelClass labelClass, Cost& cost) {
  step.currentClass = labelClass.shape;
  step.column = labelClass.category;
  step.lineBreakJoined = step.labelsOutside = 0;
  step.cost = &cost;
  return step;
}

void follow(PathStep& step, const PlainHypothesis& last, const PlainHypothesis& context) {
  step.previousPosition = context.position;
  step.previousHypothesis = context.hypothesis;
  step.previousStartHypothesis = last.hypothesis;
  step.previousClass = context.labelClass.shape;
  step.row = context.labelClass.category;
  step.previousLabel = context.label;
}

}  // namespace

PathStep PlainDecoder::stepOnto(i32 position, i32 span, u16 hypothesis) const {
  PathStep step{};
  step.position = position;
  step.previousStartPosition = position - span - 1;
  step.hypothesis = hypothesis;
  step.recognizer = recognizer_;
  step.span = span;
  step.bound = CostImpossible;
  step.costsOnly = 1;
  return step;
}

/// False: the segment continues nothing.
bool PlainDecoder::findPredecessors(Context& ctx, PathStep step) {
  constexpr u16 NoHypothesis = 65535;
  predecessors_.clear();
  if (step.previousStartPosition < 0) {
    step.previousHypothesis = NoHypothesis;
    return mayFollow(ctx, step, NoHypothesis);
  }
  for (const PlainHypothesis& last : lists_.hypotheses(step.previousStartPosition)) {
    if (last.isEnd()) break;
    if (mayFollow(ctx, step, last.hypothesis)) predecessors_.appendReserved(Predecessor(last));
  }
  return !predecessors_.empty();
}

Cost PlainDecoder::labelCost(Context& ctx, PathStep& step, LabelClass labelClass, u16 rank) {
  if (ranksLabels_) {
    return recognizer_->getPositionCost(ctx, {.recognizer = recognizer_,
                                              .position = step.position,
                                              .hypothesis = step.hypothesis,
                                              .rank = rank,
                                              .label = step.label,
                                              .classIndex = labelClass.shape,
                                              .rankLimit = 1});
  }
  Cost cost = 0;
  return recognizer_->checkSegmentLabel(ctx, asking(step, labelClass, cost)) ? cost : CostImpossible;
}

/// What `made` costs when it follows this predecessor, in the same word or as the first label of another one.
Cost PlainDecoder::costAfter(Context& ctx, PathStep& step, const Predecessor& before, const PlainHypothesis& made,
                             bool wordStart, Cost own) {
  const JoiningForms forms = before.context->forms;
  Cost cost = own;
  addCost(cost, wordStart ? forms.penaltyApart(made.forms) : forms.penaltyInWord(made.forms));
  if (cost >= CostImpossible) return CostImpossible;
  step.kind = wordStart ? StepKind::Space : made.label == gapLabel() ? StepKind::Gap : StepKind::Join;
  asking(step, made.labelClass, cost);
  if (!(wordStart ? recognizer_->addBoundaryCost(ctx, step) : recognizer_->checkBoundary(ctx, step))) {
    return CostImpossible;
  }
  return recognizer_->addContextCost(ctx, asking(step, made.labelClass, cost)) ? cost : CostImpossible;
}

// ---- hypotheses ----

bool PlainDecoder::findHypotheses(Context& ctx, i32 position) {
  NBestList found(lists_.hypotheses(position));
  // Ranked labels come best first anyway.
  if (!ranksLabels_ && recognizer_->leastStepCost > CostLowest) {
    if (!trySegments(ctx, position, &PlainDecoder::tryFavourites, found)) return false;
    found.startOver();
  }
  if (!trySegments(ctx, position, &PlainDecoder::tryLabels, found)) return false;
  for (PlainHypothesis& made : found)
    made.confidence = confidenceIn(ctx, *recognizer_, position, made.hypothesis, made.label);
  found.close();
  return true;
}

bool PlainDecoder::trySegments(Context& ctx, i32 position, Trial trial, NBestList& found) {
  const i32 spanCount = std::min(recognizer_->getSpanCount(ctx, position), position + 1);
  const u32 hypothesisCount = recognizer_->hypothesisCount(ctx, position);
  for (i32 span = 0; span < spanCount; span++) {
    if (!recognizer_->selectSegment(ctx, position, span, 1, nullptr)) return false;
    for (u32 hypothesis = 0; hypothesis < hypothesisCount; hypothesis++) {
      if (recognizer_->getSpanIndex(ctx, position, i32(hypothesis)) != span) continue;
      const PathStep segment = stepOnto(position, span, u16(hypothesis));
      if (findPredecessors(ctx, segment)) (this->*trial)(ctx, segment, found);
    }
  }
  return true;
}

void PlainDecoder::tryFavourites(Context& ctx, const PathStep& segment, NBestList& found) {
  for (u16 rank = 0; rank < std::min(basis_.listLength, RankCount); rank++) {
    const Label label = recognizer_->getRankedLabel(ctx, segment.position, segment.hypothesis, rank);
    if (label == LabelNone) break;
    // A label may be ranked twice.
    const auto isSame = [&](const PlainHypothesis& made) {
      return made.label == label && made.hypothesis == segment.hypothesis;
    };
    if (label < basis_.labelCount && std::ranges::none_of(found, isSame)) {
      tryReadings(ctx, segment, label, Unranked, found);
    }
  }
}

/// What a label must cost less than on the present segment to have a chance.
Cost PlainDecoder::labelCostLimit(const NBestList& found) const {
  if (found.worstScore() == NoPath) return CostImpossible;
  // The first predecessor is the best one.
  const PathCost before = predecessors_.empty() ? 0 : predecessors_[0].last->score + recognizer_->leastStepCost;
  return Cost(std::clamp<PathCost>(found.worstScore() - before, CostLowest, CostImpossible));
}

void PlainDecoder::tryLabels(Context& ctx, const PathStep& segment, NBestList& found) {
  if (ranksLabels_) {
    for (u16 rank = 0; rank < RankCount; rank++) {
      const Label label = recognizer_->getRankedLabel(ctx, segment.position, segment.hypothesis, rank);
      if (label == LabelNone) break;
      if (label < basis_.labelCount) tryReadings(ctx, segment, label, rank, found);
    }
  } else {
    const std::span<const Cost> least = recognizer_->leastLabelCosts;
    Cost limit = labelCostLimit(found);
    for (u32 label = 0; label < basis_.labelCount; label++) {
      if (label < least.size() && least[label] >= limit) continue;
      tryReadings(ctx, segment, Label(label), Unranked, found);
      limit = labelCostLimit(found);
    }
  }

  const bool startsInput = segment.previousStartPosition < 0;
  const auto tryOwnClass = [&](Label label, JoiningForms forms) {
    const LabelClass labelClass = classOfLabel(classes_, label, 0);
    if (labelClass.shape >= 0) tryLabel(ctx, segment, label, Unranked, labelClass, forms, found);
  };
  if (basis_.alphabet->reservedLabel2 != LabelNone && !startsInput) tryOwnClass(gapLabel(), {});
  if (shadda_ != LabelNone) {
    if (startsInput) {
      tryOwnClass(shadda_, {});
    } else {
      tryOwnClass(shadda_, JoiningForms::Joins | JoiningForms::Initial);
      tryOwnClass(shadda_, JoiningForms::Joins | JoiningForms::Final);
    }
  }
  // Ink without a letter counts as the first class, whichever that is.
  const bool hasClasses = classes_ && !classes_->slotShape.empty();
  const LabelClass first =
      hasClasses ? LabelClass{i8(classes_->slotShape[0]), classes_->slotGroupValue[0]} : LabelClass{0, 0};
  if (unreadable_ != LabelNone) tryLabel(ctx, segment, unreadable_, Unranked, first, {}, found);
  if (spaceGap_ != LabelNone && !startsInput) tryLabel(ctx, segment, spaceGap_, Unranked, first, {}, found);
}

/// An ordinary label, in each of the classes that it may belong to.
void PlainDecoder::tryReadings(Context& ctx, const PathStep& segment, Label label, u16 rank, NBestList& found) {
  const LabelFacts& facts = labels_[label];
  if (facts.isSpecial) return;
  const LabelClass first = classOfLabel(classes_, label, 0), second = classOfLabel(classes_, label, 1);
  if (first.shape >= 0) tryLabel(ctx, segment, label, rank, first, facts.forms, found);
  if (second.shape >= 0 && second != first) tryLabel(ctx, segment, label, rank, second, facts.forms, found);
}

void PlainDecoder::tryLabel(Context& ctx, const PathStep& segment, Label label, u16 rank, LabelClass labelClass,
                            JoiningForms forms, NBestList& found) {
  PathStep step = segment;
  step.label = label;
  const Cost own = labelCost(ctx, step, labelClass, rank);
  if (own >= CostImpossible) return;

  const bool isGap = label == gapLabel(), isInkGap = this->isInkGap(label);
  PlainHypothesis made = {.score = NoPath,
                          .previous = nullptr,
                          .path = nullptr,
                          .position = segment.position,
                          .hypothesis = segment.hypothesis,
                          .label = label,
                          .labelClass = labelClass,
                          .forms = forms,
                          .wordStart = true,
                          .transparent = isGap || isInkGap || label == shadda_ || label == unreadable_,
                          .confidence = 0};
  if (segment.previousStartPosition < 0) {
    made.score = PathCost(own) + JoiningForms().penaltyApart(forms);
  }
  const PathCost worst = found.worstScore();
  for (const Predecessor& before : predecessors_) {
    // Most labels cannot get into the list any more, and asking about a step takes long.
    if (before.last->score + own + recognizer_->leastStepCost >= std::min(worst, made.score)) continue;
    const Label last = before.last->label;
    if (singleGaps_ && isGap && last == gapLabel()) continue;
    follow(step, *before.last, *before.context);
    const bool mayJoin = !isInkGap && !this->isInkGap(last), mayStart = !isGap && label != shadda_;
    const Cost joined = mayJoin ? costAfter(ctx, step, before, made, false, own) : CostImpossible;
    const Cost started = mayStart ? costAfter(ctx, step, before, made, true, own) : CostImpossible;
    const Cost cost = std::min(joined, started);
    if (cost >= CostImpossible || before.last->score + cost >= made.score) continue;
    made.score = before.last->score + cost;
    made.previous = before.last;
    made.wordStart = started < joined;
  }
  if (!made.isEnd()) found.insert(made);
}

// ---- what else the ink of a hypothesis may be ----

void PlainDecoder::findAlternatives(Context& ctx, i32 position) {
  const std::span<PlainHypothesis> hypotheses = lists_.hypotheses(position);
  u32 row = 0;
  for (const PlainHypothesis& made : hypotheses) {
    if (made.isEnd()) break;
    const auto isSameInk = [&](const PlainHypothesis& other) { return other.hypothesis == made.hypothesis; };
    if (&*std::ranges::find_if(hypotheses, isSameInk) != &made) continue;

    NBestList found(lists_.alternatives(position, row++));
    for (u16 rank = 0; rank < RankCount && !found.isFull(); rank++) {
      const Label label = recognizer_->getRankedLabel(ctx, position, made.hypothesis, rank);
      if (label == LabelNone) break;
      if (label == enclosingSymbol_ || label >= basis_.labelCount) continue;
      const u8 confidence = confidenceIn(ctx, *recognizer_, position, made.hypothesis, label);
      const auto isVariant = [&](const PlainHypothesis& other) {
        return labels_[other.label].folded == labels_[label].folded;
      };
      if (const auto same = std::ranges::find_if(found, isVariant); same != found.end()) {
        same->confidence = confidenceByte(same->confidence + confidence);
        continue;
      }
      PlainHypothesis alternative = made;
      alternative.label = label;
      alternative.confidence = confidence;
      found.append(alternative);
    }
    found.close();
  }
  if (row < hypotheses.size()) NBestList(lists_.alternatives(position, row)).close();
}

// ---- words and texts ----

bool PlainDecoder::findPaths(Context& ctx, i32 position) {
  i32 selected = -1;
  u32 row = 0;
  for (const PlainHypothesis& made : lists_.hypotheses(position)) {
    if (made.isEnd()) break;
    NBestList words(lists_.words(position, row)), texts(lists_.texts(position, row));
    if (!made.previous) {
      PlainHypothesis first = made;
      first.path = paths_.cacheCellForLabel(ctx, nullptr, labels_[made.label].folded);
      words.insert(first);
      texts.insert(first);
    } else {
      const i32 span = made.span();
      if (span != selected && !recognizer_->selectSegment(ctx, position, span, 1, nullptr)) return false;
      selected = span;
      PathStep step = stepOnto(position, span, made.hypothesis);
      step.label = made.label;
      const Cost own = labelCost(ctx, step, made.labelClass, Unranked);
      if (own < CostImpossible) extendPaths(ctx, step, made, own, words, texts);
    }
    words.close();
    texts.close();
    row++;
  }
  return true;
}

void PlainDecoder::extendPaths(Context& ctx, PathStep& step, const PlainHypothesis& made, Cost own, NBestList& words,
                               NBestList& texts) {
  const bool isGap = made.label == gapLabel(), hasInkGaps = lineBreakGap_ != LabelNone;
  const Label folded = labels_[made.label].folded;
  const auto extend = [&](const PlainHypothesis& last, bool wordStart, NBestList& list) {
    const Predecessor before(last);
    follow(step, last, *before.context);
    PlainHypothesis next = made;
    const Cost cost = costAfter(ctx, step, before, made, wordStart, own);
    if (cost >= CostImpossible) return;
    next.score = last.score + cost;
    next.previous = &last;
    next.wordStart = wordStart;
    LabelPathNode* path = last.path;
    if (wordStart && &list == &words) {
      path = nullptr;
    } else if (wordStart && !hasInkGaps) {
      path = paths_.cacheCellForLabel(ctx, path, LabelSpace);
    }
    next.path = isGap ? path : paths_.cacheCellForLabel(ctx, path, folded);
    list.insert(next);
  };

  const i32 before = made.previous->position;
  u32 row = 0;
  for (const PlainHypothesis& last : lists_.hypotheses(before)) {
    if (last.isEnd()) break;
    const u32 lastRow = row++;
    if (isGap && (&last != made.previous || (singleGaps_ && last.label == gapLabel()))) continue;
    if (!mayFollow(ctx, step, last.hypothesis)) continue;
    for (const PlainHypothesis& word : lists_.words(before, lastRow)) {
      if (word.isEnd()) break;
      extend(word, made.wordStart, words);
    }
    for (const PlainHypothesis& text : lists_.texts(before, lastRow)) {
      if (text.isEnd()) break;
      if (!hasInkGaps || !made.wordStart) extend(text, false, texts);
      if (!isGap && made.label != shadda_ && (!hasInkGaps || made.wordStart)) extend(text, true, texts);
    }
  }
}

}  // namespace tavorine
