// What a decoder asks of the candidate decoder. Labels and their costs come from the last snapshot where it has the
// node, steps in and between unchanged words are decided here, and the rest goes to the front.
#include <algorithm>

#include "families/candidate_model.h"
#include "families/linguistic_graph.h"
#include "families/step_tables.h"
#include "recognizer/reuse/candidate_decoder.h"

namespace tavorine {

namespace {

using Methods = CharacterRecognizer::Methods;

/// The front answers, and so it does the questions that its models ask on the way.
template <auto Slot>
i32 askFrontAlone(Context& ctx, CharacterRecognizer* self, PathStep* step) {
  CharacterRecognizer* front = static_cast<CandidateDecoder*>(self)->front;
  // The step must carry this decoder again when it goes back to the caller, so the exchange holds
  // only for the one call.
  step->recognizer = front;
  const i32 answer = (front->methods().*Slot)(ctx, front, step);
  step->recognizer = self;
  return answer;
}

/// The two labels after the gap label stand for apostrophe and quotation mark, which an alphabet may lack.
template <class T>
void copyToOtherForms(std::span<T> byLabel, Label apostrophe, Label quote, T lacking) {
  // Must come after the plain forms have their values, since it copies them. In a list of 83
  // entries the apostrophe's value goes to 81 and the quotation mark's to 82, behind the gap label
  // at 80.
  byLabel[byLabel.size() - 2] = apostrophe == LabelNone ? lacking : byLabel[apostrophe];
  byLabel[byLabel.size() - 1] = quote == LabelNone ? lacking : byLabel[quote];
}

}  // namespace

// ---- preparing a span ----

/// Takes the graph's place when the candidate model tells which labels there are, and adds those of the cached nodes.
struct CandidateDecoder::MaskProxy : LinguisticGraph {
  CandidateDecoder& owner;
  LinguisticGraph* graph;

  // The candidate model evaluates only new hypotheses, so its mask knows nothing of the labels of
  // cached nodes, and the graph would close them. The mask is copied before it is widened, as the
  // model's own must stay as it is. entries_ has to be filled before this is called.
  void markCachedLabels(Context& ctx, const u8* mask) {
    Array<u8>& widened = owner.graphMask_;
    std::copy_n(mask, owner.labelAlphabetEnd_, widened.data());
    for (const PositionEntry& entry : owner.entries_) {
      if (!entry.candidates) continue;
      for (const CandidateItem& item : entry.candidates->items) {
        if (!item.excluded && item.label < owner.labelAlphabetEnd_) widened[item.label] = 1;
      }
    }
    graph->restrictLabels(ctx, widened.data());
  }
};

// Geometry is prepared first, then the entries are found, and only then does the model run,
// because both its filter and the proxy read the entries. Cached hypotheses get their costs
// afterwards from the snapshot and the geometry.
bool CandidateDecoder::prepareCandidateSegment(Context& ctx, i32 position, i32 span, u8 costsOnly,
                                               LinguisticGraph* labelFilter) {
  // The proxy has only this one slot filled, so the candidate model may call nothing else on it.
  // It also lives no longer than this call.
  static constexpr LinguisticGraph::Methods proxyTable = {.restrictLabels = slot<&MaskProxy::markCachedLabels>};
  // Keeps the model from evaluating hypotheses of another span and those that the snapshot already
  // answers.
  constexpr HypothesisFilter isNew = [](Context&, void* self, i32, u8, u16 hypothesis) -> i32 {
    const Array<PositionEntry>& entries = static_cast<CandidateDecoder*>(self)->entries_;
    return hypothesis < entries.count() && entries[hypothesis].hasSpan && !entries[hypothesis].candidates;
  };
  HypothesisModel& geometry = *frontParts(ctx).hypothesisModel(ctx, front);
  CandidateModel& model = *frontParts(ctx).candidateModel(ctx, front);
  MaskProxy proxy = {{}, *this, labelFilter};
  proxy.methodTable = &proxyTable.object;
  if (!geometry.preparePosition(ctx, position, u8(span)) ||
      !findEntries(ctx, position, span, geometry.classCount(ctx)) ||
      !model.evaluatePosition(ctx, position, u8(span), costsOnly, labelFilter ? &proxy : nullptr, isNew, this)) {
    return false;
  }
  for (u16 hypothesis = 0; hypothesis < entries_.count(); hypothesis++) {
    const PositionEntry& entry = entries_[hypothesis];
    if (!entry.candidates) continue;
    // When only costs are wanted, excluded labels get theirs too; otherwise they stay impossible.
    fillCosts(entry, costsOnly);
    std::ranges::fill(entry.modelCosts, 0);
    geometry.hypothesisCosts(ctx, entry.modelCosts.data(), position, hypothesis);
  }
  // With costsOnly the label mask of the last full preparation stays in force.
  if (!costsOnly) fillLabelMask(ctx, model);
  labelKinds = front->labelKinds;  // kept words and cached nodes add nothing that would break its promise
  return true;
}

bool CandidateDecoder::findEntries(Context& ctx, i32 position, i32 span, u32 shapeCount) {
  const u32 count = front->hypothesisCount(ctx, position), labelCount = labelMask_.count();
  // The old entries point into costStore_, which may move when it grows. Once they are cleared,
  // candidateLabelCost turns to the front even if an allocation fails.
  entries_.clear();
  if (!costStore_.resizeForOverwrite(ctx, u64(count) * (labelCount + shapeCount)) || !entries_.resize(ctx, count)) {
    return false;
  }
  preparedPosition_ = position;
  for (u32 hypothesis = 0; hypothesis < count; hypothesis++) {
    // Entries keep the index of their hypothesis. One with another span stays empty, and the front
    // answers for it.
    if (front->getSpanIndex(ctx, position, i32(hypothesis)) != span) continue;
    // Each hypothesis has a row of label costs followed by shape costs. With 100 labels and 30
    // shapes, the row of hypothesis 2 begins at 260 and its shapes at 360.
    Cost* room = costStore_.data() + hypothesis * (labelCount + shapeCount);
    entries_[hypothesis] = {true,
                            currentWorkspace_->lookupCandidates(position, hypothesis),
                            {room, labelCount},
                            {room + labelCount, shapeCount}};
  }
  return true;
}

void CandidateDecoder::fillCosts(const PositionEntry& entry, bool withExcluded) {
  std::ranges::fill(entry.costs, CostImpossible);
  for (const CandidateItem& item : entry.candidates->items) {
    if ((withExcluded || !item.excluded) && item.label < labelAlphabetEnd_) entry.costs[item.label] = item.cost;
  }
  // The gap label gets its cost even where extraClosed is set; whether it is offered is for
  // fillLabelMask to decide.
  entry.costs[labelAlphabetEnd_] = entry.candidates->extraCost;
  copyToOtherForms(entry.costs, labelApostrophe_, labelQuote_, CostImpossible);
}

// Gathers the labels of all hypotheses of the span in one mask. A label may thus be offered
// because of one hypothesis and still have an impossible cost in another.
void CandidateDecoder::fillLabelMask(Context& ctx, CandidateModel& model) {
  std::ranges::fill(labelMask_, 0);
  for (u32 hypothesis = 0; hypothesis < entries_.count(); hypothesis++) {
    const PositionEntry& entry = entries_[hypothesis];
    if (entry.candidates) {
      for (const CandidateItem& item : entry.candidates->items) {
        if (!item.excluded && item.label < labelMask_.count()) labelMask_[item.label] = 1;
      }
      if (!entry.candidates->extraClosed) labelMask_[labelAlphabetEnd_] = 1;
    } else if (entry.hasSpan) {
      model.allowedLabels(ctx, preparedPosition_, hypothesis, labelMask_.data(), i32(labelMask_.count()));
    }
  }
  copyToOtherForms<u8>(labelMask_, labelApostrophe_, labelQuote_, 0);
}

// ---- steps ----

bool CandidateDecoder::isLabelOffered(Context&, const PathStep* step) const {
  // The step's position is not looked at: the answer holds for the span that was prepared last, so
  // the decoder must ask before it prepares another.
  return step->label < labelMask_.count() && labelMask_[step->label];
}

bool CandidateDecoder::candidateLabelCost(Context& ctx, PathStep* step) {
  const bool isPrepared = step->position == preparedPosition_ && step->hypothesis < entries_.count();
  if (!isPrepared || !entries_[step->hypothesis].candidates) {
    return askFrontAlone<&Methods::checkSegmentLabel>(ctx, this, step);
  }
  const PositionEntry& entry = entries_[step->hypothesis];
  if (step->label >= entry.costs.size()) return forbidStep(*step);
  const Cost cost = entry.costs[step->label];
  // The subtraction is unsigned, so a kind before OutOfLexiconLower becomes a huge number and has
  // no limit. The first of the three kinds gives 0 and takes costLimits_[0]. The limit is held
  // against the label's cost alone, without the shape.
  const u32 kind = u32(step->groupKind) - u32(SearchGroupKind::OutOfLexiconLower), shape = u32(step->currentClass);
  if (kind < std::size(costLimits_) && cost > costLimits_[kind]) return forbidStep(*step);
  // A negative class also turns into a huge number here and adds no shape cost. The sum is formed
  // in 64 bits and then clamped to the range of a Cost.
  const bool hasShape = step->label != labelF0001_ && shape < entry.modelCosts.size();
  *step->cost = clampTo<Cost>(i64(*step->cost) + cost + (hasShape ? entry.modelCosts[shape] : 0));
  return isBelowBound(*step);
}

// Inside a kept word the front is not asked. A word from 4 to 8 with a shift of 2 now lies from 6
// to 10, so cuts at 6 and 10 are allowed and those at 7 to 9 are not.
bool CandidateDecoder::positionCutAllowed(Context& ctx, i32 position) {
  if (wordAt(position) == 0) return front->checkPosition(ctx, position);
  const WordSpan& word = words_[u32(wordAt(position))];
  return position <= word.start + word.shift || position >= word.end + word.shift;
}

bool CandidateDecoder::wordBreakTransition(Context& ctx, PathStep* step) {
  const i32 word = wordAt(step->position - step->span);
  // The test for 0 is needed because two positions outside all kept words both give 0, which does
  // not make them one word.
  if (word != 0 && word == wordAt(step->previousPosition)) return forbidStep(*step);
  return front->addBoundaryCost(ctx, *step);
}

bool CandidateDecoder::inWordTransition(Context& ctx, PathStep* step) {
  const i32 word = wordAt(step->position - step->span), previous = wordAt(step->previousPosition);
  // Within one kept word the step is free and adds no cost. If only one side is kept, the front
  // decides, since an open word may still join its neighbour.
  if (word != 0 && previous != 0) {
    if (word == previous) return true;
    if (blockCrossWord_) return forbidStep(*step);
  }
  return front->checkBoundary(ctx, *step);
}

// ---- candidates ----

const CandidateItem* CandidateDecoder::itemOf(const NodeCandidates& known, Label label) const {
  // A soft hyphen is answered with the item of the plain hyphen.
  return known.find(label == labelSoftHyphen_ ? labelHyphen_ : label);
}

// Value names the field that is read from a cached item, FrontSlot the method that answers for a
// node the snapshot does not have. The gap label and labels without an item give 0.
template <f32 CandidateItem::*Value, auto FrontSlot>
f32 CandidateDecoder::cachedCandidateValue(Context& ctx, i32 position, i32 hypothesis, Label label) {
  const NodeCandidates* known = currentWorkspace_->lookupCandidates(position, u32(hypothesis));
  if (!known) return (front->methods().*FrontSlot)(ctx, front, position, hypothesis, label);
  const CandidateItem* item = label == labelAlphabetEnd_ ? nullptr : itemOf(*known, label);
  return item ? item->*Value : 0;
}

f32 CandidateDecoder::firstCachedValueB(Context& ctx, i32 position, i32 hypothesis) {
  const NodeCandidates* known = currentWorkspace_->lookupCandidates(position, u32(hypothesis));
  if (!known) return front->getSegmentProbability(ctx, position, hypothesis);
  // Takes the first label still offered, so the value can change when a word is opened again. A
  // node that offers nothing gives 0.
  const CandidateItem* item = known->offered(0);
  return item ? item->valueB : 0;
}

Label CandidateDecoder::cachedCandidateLabel(Context& ctx, i32 position, i32 hypothesis, u32 rank) {
  const NodeCandidates* known = currentWorkspace_->lookupCandidates(position, u32(hypothesis));
  if (!known) return front->getRankedLabel(ctx, position, hypothesis, u16(rank));
  // Ranks are counted by offered(), whereas cachedCandidateCost applies its rank to the whole item
  // list.
  const CandidateItem* item = known->offered(rank);
  return item ? item->label : LabelNone;
}

/// Excluded labels count too. Unlike the front, this adds no cost for the shape, so the plain decoder, which prices its
/// labels here, may read a cached node otherwise than a new one.
Cost CandidateDecoder::cachedCandidateCost(Context& ctx, const LabelCostQuery* query) {
  const NodeCandidates* known = currentWorkspace_->lookupCandidates(query->position, query->hypothesis);
  if (!known) return front->getPositionCost(ctx, *query);
  if (query->rank != LabelCostQuery::ByLabel)
    return query->rank < known->items.size() ? known->items[query->rank].cost : CostImpossible;
  // The gap label has no item of its own; its cost is kept beside the list.
  if (query->label == labelAlphabetEnd_) return known->extraCost;
  const CandidateItem* item = itemOf(*known, query->label);
  return item ? item->cost : CostImpossible;
}

// ---- the table ----

namespace {

// Turns into whatever function type the table slot has, from which result and arguments are
// deduced. The front is fetched at each call, so the table holds no state and serves all decoders.
template <auto Slot>
struct FrontSlot {
  template <class Result, class... Arguments>
  constexpr operator kit::TableFunction<Result, CharacterRecognizer*, Arguments...>() const {
    return [](Context& ctx, CharacterRecognizer* self, Arguments... arguments) -> Result {
      CharacterRecognizer* front = static_cast<CandidateDecoder*>(self)->front;
      return (front->methods().*Slot)(ctx, front, arguments...);
    };
  }
};

template <auto... Slots>
constexpr void handOn(Methods& methods) {
  ((methods.*Slots = FrontSlot<Slots>{}), ...);
}

}  // namespace

constinit const CandidateDecoder::Methods CandidateDecoder::table = [] {
  using M = Methods;
  using Own = CandidateDecoder;
  // Slots that are not named here stay empty until handOn fills them.
  M methods = {
      .object = objectMethods<Own>(),
      .classifyInk = [](Context& ctx, CharacterRecognizer* self, i32 limit, i32 offset, u8* done) -> i32 {
        // The plain entry point has no task runner, so it packs its arguments and passes null for
        // it.
        RunParams params = {limit, offset, done};
        return static_cast<Own*>(self)->runCandidateDecoder(ctx, nullptr, &params);
      },
      .selectSegment = slot<&Own::prepareCandidateSegment>,
      .checkPosition = slot<&Own::positionCutAllowed>,
      .isQueryLabelEnabled = slot<&Own::isLabelOffered>,
      .addBoundaryCost = slot<&Own::wordBreakTransition>,
      .addBoundaryCostSecondary = askFrontAlone<&M::addBoundaryCostSecondary>,
      .checkBoundary = slot<&Own::inWordTransition>,
      .checkBoundarySecondary = askFrontAlone<&M::checkBoundarySecondary>,
      .checkSegmentLabel = slot<&Own::candidateLabelCost>,
      .checkSegmentLabelSecondary = askFrontAlone<&M::checkSegmentLabelSecondary>,
      .addContextCost = askFrontAlone<&M::addContextCost>,
      .getLabelProbability = slot<&Own::cachedCandidateValue<&CandidateItem::valueA, &M::getLabelProbability>>,
      .getSegmentProbability = slot<&Own::firstCachedValueB>,
      .getRankedLabel = slot<&Own::cachedCandidateLabel>,
      .getRankedLabelScore = slot<&Own::cachedCandidateValue<&CandidateItem::valueB, &M::getRankedLabelScore>>,
      .getPositionCost = slot<&Own::cachedCandidateCost>,
  };
  // A method added to the recognizer's table must be named either above or here, or its slot stays
  // empty. One named in both would go to the front, since this assignment comes last.
  handOn<&M::attachClassifierResource, &M::getClassifierResource, &M::setRecognizerFlags, &M::getRecognizerFlags,
         &M::setLabelFilter, &M::getLabelFilter, &M::getLabelClasses, &M::configureStepping, &M::getInkVerticalExtent,
         &M::prepareRecognition, &M::getPositionCount, &M::getSpanCount, &M::getSpanCountSecondary, &M::getSpanIndex,
         &M::hypothesisCount, &M::getCandidateListSize, &M::classifyStrokeRange, &M::segmentHook, &M::positionGroupAt,
         &M::getQueryCandidateCount, &M::getQueryCandidate, &M::addContextCostSecondary, &M::segmentStartKey,
         &M::segmentEndKey, &M::positionOfKey, &M::isAlternative, &M::getInputRange, &M::getFullInputRange, &M::nodeBox,
         &M::writeSegmentLabels, &M::hasRecognizerParameters, &M::parameterHook, &M::parameterHookSecondary,
         &M::getResourceParameter, &M::getRecognizerParameter, &M::getRecognizerParameterWide, &M::ink,
         &M::labelSetCount, &M::labelSets, &M::computeInkFeatures, &M::propertyChanged, &M::getCandidateModelData,
         &M::getLatticeData, &M::beginDecoding, &M::getCandidateModelExtra, &M::groupHasTracer>(methods);
  return methods;
}();

}  // namespace tavorine
