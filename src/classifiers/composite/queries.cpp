// The decoder's questions. Most go to the child that holds the position, in its own numbering. As with every
// classifier, a hypothesis is its span.
#include <algorithm>

#include "classifiers/common/common_answers.h"
#include "classifiers/common/step_costs.h"
#include "classifiers/composite/composite.h"
#include "families/step_tables.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

/// Among ideographs the most that it costs to take a boundary for what it does not look like.
constexpr Cost LooseBoundary = CostUnit;
// Differs from both answers, nought and one, that enabledLabels_ keeps in its bytes.
constexpr u8 NotAsked = 0xFF;

}  // namespace

// ---- where a position lies ----

const CompositeRecognizer::Child* CompositeRecognizer::childAt(i32 position) const {
  // Only children that have been stepped are searched; their bases ascend from 0. With bases 0, 4
  // and 9, position 6 finds the 9 and steps back to the child at 4. Of two children with the same
  // base the later is found, so a typed child without positions is passed over. A negative
  // position counts as 0, one past the end has no child.
  if (steppedChildren_ == 0 || position >= i32(unitOfPosition_.count())) return nullptr;
  const Child* first = children_.begin();
  return std::ranges::upper_bound(first, first + steppedChildren_, std::max(position, 0), {}, &Child::base) - 1;
}

// Groups count from one here, and 0 means before the first. With groups that begin at units 0, 2
// and 2, unit 1 lies in group 1 and unit 2 in group 3, so group 2 is empty.
u32 CompositeRecognizer::groupOfUnit(u32 unit) const {
  return u32(std::ranges::upper_bound(groups_, unit, {}, &Group::firstUnit) - groups_.begin());
}

u32 CompositeRecognizer::groupAt(i32 position) const {
  if (groups_.empty() || unitOfPosition_.empty()) return 0;
  // Positions outside the input take the group of the nearest one, so that a step from before the
  // first position still has a group to compare.
  return groupOfUnit(unitOfPosition_[u32(std::clamp(position, 0, i32(unitOfPosition_.count()) - 1))]);
}

InkGroupClass CompositeRecognizer::kindOf(u32 group) const {
  return group == 0 ? InkGroupClass::None : groups_[group - 1].kind;
}

// Given the same group twice, it tells whether that one is for a character.
bool CompositeRecognizer::areCharacters(u32 group, u32 other) const {
  return kindOf(group) == InkGroupClass::Character && kindOf(other) == InkGroupClass::Character;
}

/// Where two children meet, only typed text knows what stands there. If that is nothing but separators it has no
/// position of its own, and lies between the two. Null: there is none, so that two sections meet.
const CompositeRecognizer::Child* CompositeRecognizer::childBetween(i32 previousPosition, i32 position) const {
  const Child *earlier = childAt(previousPosition), *asked = childAt(position);
  // Within one child that child knows its own boundaries, typed or not.
  if (!earlier || earlier == asked) return earlier;
  while (asked > earlier && !asked->isTyped) asked--;
  // The walk goes back from the later child and ends at the earlier one at the latest, which
  // counts only if it is typed itself.
  return asked->isTyped ? asked : nullptr;
}

/// The position that such a child is asked about, in its own numbering.
i32 CompositeRecognizer::askedPosition(const Child& between, i32 previousPosition, i32 position) {
  // Typed text is asked about the place just behind the previous segment. A typed child with base
  // 4 is asked about 3 after position 6, and about 0 after position 3. A child that reads ink is
  // asked about the later segment's own end.
  return between.isTyped ? std::max(previousPosition + 1 - between.base, 0) : position - between.base;
}

/// Two groups meet there, or two sections of one.
bool CompositeRecognizer::isBetweenParts(const Boundary& boundary) const {
  // Compares the outermost ends of the two segments. While this is false, childBetween gives a
  // child, and the methods that ask within one part rely on that.
  return groupAt(boundary.previousStart) != groupAt(boundary.end) ||
         !childBetween(boundary.previousStart, boundary.end);
}

// False if either segment itself reaches over the edge of a group; such a pair can be neither
// joined nor parted.
bool CompositeRecognizer::liesWithinParts(const Boundary& boundary) const {
  return groupAt(boundary.previousStart) == groupAt(boundary.previousEnd) &&
         groupAt(boundary.start) == groupAt(boundary.end);
}

// ---- asking a child ----

template <auto Operation, auto Otherwise, class Result, class... Arguments>
Result CompositeRecognizer::askChildAt(Context& ctx, CharacterRecognizer* self, i32 position, Arguments... arguments) {
  // Fills those slots of the table that need nothing but a change of numbering. Otherwise is the
  // answer when no child holds the position or the child lacks the operation.
  const Child* child = static_cast<CompositeRecognizer*>(self)->childAt(position);
  if (!child || !child->recognizer->has(Operation)) return Result(Otherwise);
  return (child->recognizer->methods().*Operation)(ctx, child->recognizer.get(), position - child->base, arguments...);
}

bool CompositeRecognizer::askChild(Context& ctx, const Child& child, Question question, PathStep& step,
                                   i32 localPosition) {
  // The child gets a copy in its own numbering, and the caller's positions stay as they are. The
  // cost is a pointer, so what the child adds still reaches the caller.
  PathStep own = step;
  own.recognizer = child.recognizer.get();
  own.position = localPosition;
  // A key is twice a position plus one bit, so twice the base comes off. With base 4, key 13
  // becomes 5: position 6 turns into 2 and the low bit stays.
  own.previousPosition -= step.kind == StepKind::Enclose ? 2 * child.base : child.base;  // a key, for an enclosure
  own.previousStartPosition -= child.base;
  const bool possible = (own.recognizer->*question)(ctx, own);
  // What the child notes on the copy has to be brought back by hand.
  step.lineBreakJoined = own.lineBreakJoined;
  step.labelsOutside = own.labelsOutside;
  return possible;
}

/// Only a mixed classifier offers ligatures, and it is then the only child.
bool CompositeRecognizer::splitLamAlef(Context& ctx, Question question, PathStep& step) {
  const bool isAboutBoundary = question != &CharacterRecognizer::checkSegmentLabel;
  // A label check knows no previous segment, so only questions about a boundary move the previous
  // position.
  const LamAlefSplitter splitter(lamAlef_, {.movesPreviousPosition = isAboutBoundary, .joins = true});
  PathStep own = step;
  own.recognizer = children_[0].recognizer.get();
  const auto price = [&](PathStep& part) { return (part.recognizer->*question)(ctx, part); };
  // If both segments are ligatures, the current one is split first.
  return step.hypothesis == 1 ? splitter.splitCurrent(ctx, own, price) : splitter.splitPrevious(ctx, own, price);
}

// Keeps the last answer only, which pays when many paths ask about the same pair of segments in a
// row. The key must hold everything that compute reads from the step.
template <class Compute>
bool CompositeRecognizer::remembered(RememberedCost& memory, const RememberedCost::Key& key, PathStep& step,
                                     Compute compute) {
  if (memory.key != key) {
    // Computed from a cost of nought and not on top of the path's own. The memory thus holds the
    // price of this question alone and can be added to any other path with the same key.
    PathStep fromNothing = step;
    memory = {key, 0};
    fromNothing.cost = &memory.cost;
    if (!compute(fromNothing)) memory.cost = CostImpossible;
  }
  // A refusal is remembered as an impossible cost, so it is not worked out again either.
  return memory.cost >= CostImpossible ? forbidStep(step) : addToStep(step, memory.cost);
}

// ---- segments ----

i32 CompositeRecognizer::getCandidateListSize(Context&) const {
  const i32(&setting)[5] = pipeline->listSetting;
  // The pipeline's beam width wins only in list mode 0 and when it has been set; otherwise the
  // kind of input decides.
  if (setting[ListMode] == 0 && setting[ListBeamWidth] != RecognitionPipeline::Unset) return setting[ListBeamWidth];
  return mode_ == Mode::Mixed ? 150 : mode_ == Mode::Ink ? 200 : 0;
}

// Has to come before isQueryLabelEnabled, whose remembered answers belong to the segment selected
// here.
bool CompositeRecognizer::selectSegment(Context& ctx, i32 position, i32 span, u8 costsOnly, LinguisticGraph* mask) {
  if (!askChildAt<&Methods::selectSegment, 0, i32>(ctx, this, position, span, costsOnly, mask)) return false;
  // The least costs are read from this object, so it shows those of its child. The child exists,
  // since without one the question above is answered with nought.
  leastLabelCosts = childAt(position)->recognizer->leastLabelCosts;
  // Selecting the same segment again keeps the answers collected so far. Any other one starts
  // afresh, and is noted only after the array has been filled.
  if (position == selectedPosition_ && span == selectedSpan_) return true;
  if (!enabledLabels_.assign(ctx, u64(chosenResource()->labelCount(ctx)) + 3, NotAsked)) return false;
  selectedPosition_ = position;
  selectedSpan_ = span;
  return true;
}

// Asks the child at most once for each label of the selected segment. The step must be about that
// segment, for the memory is indexed by label alone.
bool CompositeRecognizer::isQueryLabelEnabled(Context& ctx, const PathStep* step) {
  const Child* child = childAt(step->position);
  // A label beyond the array is refused before it can be used as an index.
  if (!child || step->label >= enabledLabels_.count()) return false;
  u8& answer = enabledLabels_[step->label];
  if (answer == NotAsked) {
    PathStep own = *step;
    own.recognizer = child->recognizer.get();
    own.position -= child->base;
    const auto isEnabled = [&](PathStep& part) { return part.recognizer->isQueryLabelEnabled(ctx, part); };
    // A ligature stands for two letters, so its label is checked through the splitter and not
    // directly.
    answer = splitsLamAlef_ && step->span == 1
                 ? LamAlefSplitter(lamAlef_, {.joins = true}).splitCurrent(ctx, own, isEnabled)
                 : isEnabled(own);
  }
  return answer != 0;
}

bool CompositeRecognizer::checkSegmentLabel(Context& ctx, PathStep* step) {
  constexpr Question question = &CharacterRecognizer::checkSegmentLabel;
  const Child* child = childAt(step->position);
  if (!child) return false;
  // Comes before the check of the groups, because a ligature has the span 1 that would otherwise
  // be compared.
  if (splitsLamAlef_ && step->hypothesis == 1) return splitLamAlef(ctx, question, *step);
  // A segment must not reach over the edge of a group: with position 7 and hypothesis 2, the
  // groups of 7 and 5 have to agree.
  if (groupAt(step->position) != groupAt(step->position - step->hypothesis)) return forbidStep(*step);
  return askChild(ctx, *child, question, *step, step->position - child->base);
}

// ---- from one segment to the next ----

namespace {

bool touchesLigature(const PathStep& step) {
  return step.hypothesis == 1 || step.previousHypothesis == 1;
}

}  // namespace

bool CompositeRecognizer::addContextCost(Context& ctx, PathStep* step) {
  constexpr Question question = &CharacterRecognizer::addContextCost;
  const Child* child = childAt(step->position);
  if (!child) return false;
  // Steps that touch a ligature go past the memory, as the splitter puts the question in pieces of
  // its own.
  if (splitsLamAlef_ && touchesLigature(*step)) return splitLamAlef(ctx, question, *step);
  // For an enclosure the previous position is a key, and no answer to another kind of step holds for it.
  const bool encloses = step->kind == StepKind::Enclose;
  // All kinds but an enclosure are stored as a join, so that a joining and a parting step between
  // the same two segments share one answer.
  const RememberedCost::Key key = {step->position,
                                   step->previousPosition,
                                   step->hypothesis,
                                   step->previousHypothesis,
                                   step->currentClass,
                                   step->previousClass,
                                   encloses ? step->kind : StepKind::Join};
  return remembered(contextCost_, key, *step, [&](PathStep& own) {
    // Segments of different children have no context in common; the cost stays nought and the step
    // remains possible. The shift turns an enclosure's key back into a position.
    if (childAt(encloses ? own.previousPosition >> 1 : own.previousPosition) != child) return true;
    return askChild(ctx, *child, question, own, own.position - child->base);
  });
}

/// Within one part.
bool CompositeRecognizer::askAboutBoundary(Context& ctx, Question question, PathStep& step,
                                           const Boundary& boundary) const {
  // Not null, as callers come here only when isBetweenParts is false.
  const Child* asked = childBetween(boundary.previousStart, boundary.end);
  const i32 position = askedPosition(*asked, boundary.previousEnd, boundary.end);
  const bool possible = askChild(ctx, *asked, question, step, position);
  // For typed ideographs the boundary is never impossible, and its price is capped: a refusal or a
  // cost of three units both become one unit. This needs a step whose cost began at nought, or the
  // cap would cut into the cost of the path.
  if (!isIdeographic_ || !asked->isTyped) return possible;
  *step.cost = possible ? std::min(*step.cost, LooseBoundary) : LooseBoundary;
  return true;
}

/// A group for one character or one word has no other words in it. But typed separators may be such that nothing can be
/// read on over them, and then the text would be lost.
bool CompositeRecognizer::mayPartWords(Context& ctx, const PathStep& step, const Boundary& boundary) const {
  const InkGroupClass kind = kindOf(groupAt(boundary.end));
  if (kind != InkGroupClass::Character && kind != InkGroupClass::Word) return true;
  // Ink in such a group is never parted into words; only typed text gets the trial below.
  if (mode_ == Mode::Ink && !childBetween(boundary.previousStart, boundary.end)->isTyped) return false;
  // The same boundary is tried as a join, at a cost of its own so that the trial leaves no trace
  // in the step. Words may part here only if that join is impossible.
  Cost cost = 0;
  PathStep joined = step;
  joined.kind = StepKind::Join;
  joined.cost = &cost;
  return !askAboutBoundary(ctx, &CharacterRecognizer::checkBoundary, joined, boundary);
}

/// Boxes for single characters that follow each other make a word; all other groups part words.
bool CompositeRecognizer::joinCostOfParts(PathStep& step, const Boundary& boundary) const {
  const u32 earlier = groupAt(boundary.previousStart), later = groupAt(boundary.end);
  const bool areNeighbours = later == earlier + 1, joins = step.kind == StepKind::Join;
  // The step does what the groups ask for, so it is free: a join from character box 2 to box 3, or
  // a break from 2 to 4, where box 3 is empty.
  if (joins == (areNeighbours && areCharacters(earlier, later))) return true;
  // What remains goes against the groups. A join is still allowed, at a price, if the groups are
  // neighbours and just one is for a character. Ideographs may go against them in every case; for
  // others the step is impossible.
  const bool besideCharacter =
      joins && areNeighbours && (areCharacters(earlier, earlier) || areCharacters(later, later));
  return (isIdeographic_ || besideCharacter) && addToStep(step, LooseBoundary);
}

// The price of a new word where two parts meet. It is free except between boxes for single
// characters, which would rather make one word.
bool CompositeRecognizer::breakCostOfParts(Context& ctx, PathStep& step, const Boundary& boundary) const {
  const u32 earlier = groupAt(boundary.previousStart), later = groupAt(boundary.end);
  const Child& child = *childAt(boundary.end);
  if (!areCharacters(earlier, later)) return true;
  // The only child has seen both boxes, so it can judge the boundary itself.
  if (mode_ == Mode::Mixed) {
    return askChild(ctx, child, &CharacterRecognizer::addBoundaryCost, step, boundary.end - child.base);
  }
  // An empty box between the two, or two sections of one group, parts the words at no cost.
  if (later != earlier + 1) return true;
  // A new part that begins exactly with this segment makes a break likely, so it costs next to
  // nothing.
  if (child.startsNewPart && boundary.start == child.base) return addToStep(step, 1);
  // Row and column index a square table; a step beyond its sides is refused.
  if (step.row >= StepTableSide || step.column >= StepTableSide) return false;
  const Cost cost = unpartedWordCost(step.row, step.column);
  return addToStep(step, isIdeographic_ ? std::min(cost, LooseBoundary) : cost);
}

namespace {

// A hypothesis is how far a segment reaches back from its last position. Position 7 with
// hypothesis 1 after position 5 with hypothesis 2 gives 3 to 5 and 6 to 7.
template <class Boundary>
Boundary boundaryOf(const PathStep& step) {
  return {step.previousPosition - step.previousHypothesis, step.previousPosition, step.position - step.hypothesis,
          step.position};
}

// Unlike the key for context, this one holds the kind as it is, and also row and column, since the
// price of a boundary depends on them.
template <class Key>
Key boundaryKeyOf(const PathStep& step) {
  return {step.position,     step.previousPosition, step.hypothesis, step.previousHypothesis,
          step.currentClass, step.previousClass,    step.kind,       step.column,
          step.row};
}

}  // namespace

bool CompositeRecognizer::checkBoundary(Context& ctx, PathStep* step) {
  constexpr Question question = &CharacterRecognizer::checkBoundary;
  if (!childAt(step->position)) return false;
  if (splitsLamAlef_ && touchesLigature(*step)) return splitLamAlef(ctx, question, *step);
  // Joins and breaks have a memory each: the two questions can have different answers for the same
  // key.
  return remembered(joinCost_, boundaryKeyOf<RememberedCost::Key>(*step), *step, [&](PathStep& own) {
    const auto boundary = boundaryOf<Boundary>(own);
    // Decided first, because within one part there is sure to be a child to ask, and between parts
    // there may be none.
    if (isBetweenParts(boundary)) return liesWithinParts(boundary) && joinCostOfParts(own, boundary);
    return askAboutBoundary(ctx, question, own, boundary);
  });
}

bool CompositeRecognizer::addBoundaryCost(Context& ctx, PathStep* step) {
  constexpr Question question = &CharacterRecognizer::addBoundaryCost;
  if (!childAt(step->position)) return false;
  if (splitsLamAlef_ && touchesLigature(*step)) return splitLamAlef(ctx, question, *step);
  return remembered(breakCost_, boundaryKeyOf<RememberedCost::Key>(*step), *step, [&](PathStep& own) {
    const auto boundary = boundaryOf<Boundary>(own);
    if (isBetweenParts(boundary)) return liesWithinParts(boundary) && breakCostOfParts(ctx, own, boundary);
    // Whether words may part at all comes first; only then does the child set a price.
    return mayPartWords(ctx, own, boundary) && askAboutBoundary(ctx, question, own, boundary);
  });
}

// ---- results ----

/// One end of the input of a position, counted from the beginning of its group.
SourcePosition CompositeRecognizer::placeOf(Context& ctx, i32 position, u8 beforeInk,
                                            SourcePosition ResultItem::*end) const {
  const Child* child = childAt(position);
  if (!child) return {};
  const i32 local = position - child->base;
  ResultItem range{};
  CallerItemBuffer buffer = {&range, 1};
  // The two keys are the two ends of this one position, in the child's numbering, so the range
  // covers nothing else.
  child->recognizer->getInputRange(ctx, 2 * local, 2 * local + 1, beforeInk, &buffer);
  // The child counts units from its own first one.
  const u32 unit = child->firstUnit + (range.*end).input;
  // The lesser group begins at or before the unit, so the subtraction below cannot wrap, even when
  // the range reaches into a later group.
  const u32 group = std::min(groupAt(position), groupOfUnit(unit));
  const u32 first = group == 0 ? 0 : groups_[group - 1].firstUnit;
  // Callers count groups from zero: unit 7 in group 2, which begins at unit 5, gives group 1 and
  // input 2. Input outside any group also gets group 0.
  return {clampTo<u16>(group == 0 ? 0 : group - 1), clampTo<u16>(unit - first), (range.*end).point};
}

// Both ends are worked out position by position, so the first and the last key may lie in
// different children.
void CompositeRecognizer::getInputRange(Context& ctx, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer* out) {
  const auto startOf = [&](i32 position) { return placeOf(ctx, position, beforeInk, &ResultItem::start); };
  const auto endOf = [&](i32 position) { return placeOf(ctx, position, beforeInk, &ResultItem::end); };
  writeInputRange(firstKey, lastKey, *out, startOf, endOf);
}

// Writes what stands between two segments. The labels are filled from the back: they end just
// before end, and the new beginning is returned.
i32 CompositeRecognizer::writeSegmentLabels(Context& ctx, Label* labels, i32 end, i32 previousPosition,
                                            u16 previousSpan, Label previousLabel, i32 position, u16 span, Label label,
                                            MarkerKind kind) {
  const Child* later = childAt(position);
  if (!later || !childAt(previousPosition)) return end;
  const auto repeat = [&](Label marker, u32 count) {
    // Never writes before the beginning of the labels. With end 5 and two markers, places 3 and 4
    // are filled and 3 is returned; with no room left, end comes back unchanged.
    const i32 start = end - i32(std::min(count, u32(std::max(end, 0))));
    std::fill(labels + start, labels + end, marker);
    return start;
  };
  const u32 earlierGroup = groupAt(previousPosition), laterGroup = groupAt(position);
  const bool isOneGroup = earlierGroup == laterGroup;
  // True only for the first segment of a child that starts a part, not for later ones in it.
  const bool startsPart = later->startsNewPart && position - span == later->base;

  // The separators of typed text where there are any, else one blank for each empty group. The child that reads ink and
  // text alike is asked behind free text too, or what was typed there would be lost.
  const Child* asked = childBetween(previousPosition, position);
  if (asked && (isOneGroup || earlierGroup == 0 || asked->isTyped)) {
    // Because filling runs backwards, the line break goes in first and so stands behind the typed
    // separators. It is left out if the later child is asked itself.
    const i32 behind = isOneGroup || asked == later ? end : repeat(LabelLineBreak, startsPart);
    const i32 start = asked->recognizer->writeSegmentLabels(
        ctx, labels, behind, previousPosition - asked->base, previousSpan, previousLabel,
        askedPosition(*asked, previousPosition, position), span, label, kind);
    // Within one group the child's answer is final, even if it wrote nothing. Between groups,
    // nothing written leads on to the blanks.
    if (isOneGroup || start != end) return start;
  }
  const Label blank = kind == MarkerKind::NoBreakSpace ? LabelNoBreakSpace : LabelSpace;
  const bool needsNoBlank =
      kind == MarkerKind::WordBreak && (ctx.isInstanceOf(later->recognizer.get(), TypeId::IdeographicMixedClassifier) ||
                                        ctx.isInstanceOf(later->recognizer.get(), TypeId::IdeographicInkClassifier));
  // Groups 2 and 5 have two empty ones between them and get two blanks.
  const u32 emptyGroups = isOneGroup ? 0 : laterGroup - earlierGroup - 1;
  // Neighbouring groups still get one marker, unless a word break leads to an ideographic child,
  // which then gets none.
  return repeat(startsPart ? LabelLineBreak : blank, std::max<u32>(emptyGroups, !needsNoBlank));
}

// ---- the table ----

constinit const CompositeRecognizer::Methods CompositeRecognizer::table = [] {
  using Self = CharacterRecognizer;
  using Composite = CompositeRecognizer;
  // Starts from the common numbering by spans; the assignments below replace single entries and so
  // have to follow it.
  Methods methods = spanNumbering();
  methods.object = objectMethods<Composite>();
  methods.attachClassifierResource = [](Context& ctx, Self*, ClassifierResource* resource) -> i32 {
    return bool(ctx.fail(ErrorInvalidOperation, resource));  // they are bound together
  };
  methods.getClassifierResource = slot<&Composite::getClassifierResource>;
  methods.setRecognizerFlags = slot<&Composite::setRecognizerFlags>;
  methods.getRecognizerFlags = [](Context&, Self* self) { return static_cast<Composite*>(self)->flags_; };
  methods.setLabelFilter = slot<&Composite::setLabelFilter>;
  methods.getLabelFilter = [](Context&, Self* self) { return static_cast<Composite*>(self)->filter_; };
  methods.isLabelAllowed = slot<&Composite::isLabelAllowed>;
  // The first child speaks for all of them; before there is one, the answer is null.
  methods.getLabelClasses = [](Context& ctx, Self* self) {
    const Array<Child>& children = static_cast<Composite*>(self)->children_;
    return children.empty() ? nullptr : children[0].recognizer->getLabelClasses(ctx);
  };
  methods.configureStepping = slot<&Composite::configureStepping>;
  methods.getInkVerticalExtent = slot<&Composite::getInkVerticalExtent>;
  methods.prepareRecognition = slot<&Composite::prepareRecognition>;
  methods.classifyInk = slot<&Composite::classifyInk>;
  methods.getProgressScale = methods.getProgress = [](Context&, Self*) { return 0; };
  methods.getPositionCount = [](Context&, Self* self) {
    return i32(static_cast<Composite*>(self)->unitOfPosition_.count());
  };
  // Position -1 asks about no position in particular and is answered from the pipeline. It has to
  // be caught here, because childAt would take it for the first position.
  methods.getSpanCount = [](Context& ctx, Self* self, i32 position) {
    return position == -1 ? self->pipeline->segmentSpan
                          : askChildAt<&Methods::getSpanCount, 0, i32>(ctx, self, position);
  };
  methods.getSpanCountSecondary = [](Context& ctx, Self* self, i32 position) {
    return position == -1 ? self->pipeline->segmentSpan
                          : askChildAt<&Methods::getSpanCountSecondary, 0, i32>(ctx, self, position);
  };
  methods.hypothesisCount = &askChildAt<&Methods::hypothesisCount, 0>;
  methods.getCandidateListSize = slot<&Composite::getCandidateListSize>;
  methods.selectSegment = slot<&Composite::selectSegment>;
  methods.positionGroupAt = &askChildAt<&Methods::positionGroupAt, 0>;
  // Unlike its neighbours it answers 1 by default, so a position that no child can judge is not
  // ruled out.
  methods.checkPosition = &askChildAt<&Methods::checkPosition, 1>;
  methods.isQueryLabelEnabled = slot<&Composite::isQueryLabelEnabled>;
  // Both variants of each question share one method, so they also share its memory.
  methods.addBoundaryCost = methods.addBoundaryCostSecondary = slot<&Composite::addBoundaryCost>;
  methods.checkBoundary = methods.checkBoundarySecondary = slot<&Composite::checkBoundary>;
  methods.checkSegmentLabel = methods.checkSegmentLabelSecondary = slot<&Composite::checkSegmentLabel>;
  methods.addContextCost = methods.addContextCostSecondary = slot<&Composite::addContextCost>;
  methods.getLabelProbability = &askChildAt<&Methods::getLabelProbability, 0>;
  methods.getSegmentProbability = &askChildAt<&Methods::getSegmentProbability, 0>;
  methods.getRankedLabel = &askChildAt<&Methods::getRankedLabel, LabelNone>;
  methods.getInputRange = slot<&Composite::getInputRange>;
  methods.writeSegmentLabels = slot<&Composite::writeSegmentLabels>;
  methods.getRankedLabelScore = &askChildAt<&Methods::getRankedLabelScore, 0>;
  return methods;
}();

}  // namespace tavorine
