/*
 * Answers a decoder's questions about what each label costs on a hypothesis, from results that a
 * node scorer has computed and kept per node. Loading or copying settles the parameters, `attach`
 * builds the scorer on them, `evaluatePosition` fills the candidate states position by position,
 * and the question methods then only read those states. Position and hypothesis are turned into a
 * node by `nodeOf` throughout, so the lattice must stay the same between evaluating and asking.
 * Filter and mask source are merely noted in `labelChoice_` and reach the masks when a run begins.
 * The method table at the end offers all this to callers that know only the general interface.
 */
#include "candidate_models/ink/model.h"

#include "families/linguistic_graph.h"
#include "families/step_tables.h"
#include "resources/label_filter_resource.h"
#include "tavorine/properties.h"

namespace tavorine {

// ---- life ----

bool InkCandidateModel::init(Context& ctx, const InkCandidateModel& source) {
  // `parameters()` looks through a borrowed pointer, so a copy of a copy points straight at the
  // first owner and not at the model between them.
  borrowed_ = &source.parameters();
  const TemplateSettings& templates = source.templates_;
  // Only the templates are copied, so that `setKeyedTable` on the copy leaves the source's
  // settings alone. Label source, filter and options are not taken over and have to be set on the
  // copy.
  templates_ = {Used(ctx, templates.keyedTable.get()), templates.featureStageType, templates.keyedDistanceLimit,
                templates.keyedDistanceScale, templates.keyedDistanceOffset};
  return true;
}

bool InkCandidateModel::init(Context& ctx, Parameters&& parameters) {
  // The check comes before the move, so refused parameters are not moved out of the caller's
  // hands.
  if (!parameters.check(ctx)) return false;
  own_ = std::move(parameters);
  // From here on the live template settings are those in `templates_`; the ones inside `own_` have
  // been moved from and must not be read.
  templates_ = std::move(own_.templates);
  return true;
}

// One function serves both directions, so that reading and writing cannot drift apart in the order
// of their fields.
template <class Form>
bool InkCandidateModel::storedForm(Form& form) {
  if constexpr (Form::reading) {
    // The scorer works on the parameters and templates that are emptied next, so it has to go
    // first.
    detach();
    // `parameters()` prefers the borrowed pointer; one left over from an earlier life as a copy
    // would hide what is loaded now.
    borrowed_ = nullptr;
    own_ = {};
    templates_ = {};
    loadedClassLimit_ = LabelNone;
    // Reading goes into a local object. If reading or checking fails, the model is left empty and
    // not half filled.
    Parameters read;
    if (!storedParameters(form, read, read.templates, labelSource_) || !init(form.ctx, std::move(read))) return false;
    // Asked of `own_`, since `read` has been moved from by now.
    loadedClassLimit_ = own_.classIndexLimit();
    return true;
  } else {
    // `templates_` is passed separately because `init` has moved the settings out of the
    // parameters. The cast is there because the shared function takes a block that it could also
    // fill.
    return storedParameters(form, const_cast<Parameters&>(parameters()), templates_, labelSource_);
  }
}

// ---- binding ----

bool InkCandidateModel::attach(Context& ctx, const CandidateModelAttachment& attachment) {
  // Attaching twice is allowed: the second time starts from a new scorer.
  detach();
  // The filter bits are numbered by the labels of the source they were made for. A filter set
  // after `setLabelSource` survives if the attachment brings that same source.
  if (attachment.labelSource != labelSource_) labelChoice_.filterBits.release();
  labelSource_ = attachment.labelSource;
  // The switches set through `setOption` fall back to their defaults here and have to be set again
  // after each attach; the gap threshold alone is carried over.
  options_ = {.gapThreshold = options_.gapThreshold};
  // The order matters: the label count that sizes the work mask is known only once the scorer is
  // initialised.
  if (labelSource_ && scorer_.init(ctx, parameters(), templates_, options_, attachment, loadedClassLimit_) &&
      workMask_.resize(ctx, scorer_.labels().labelCount)) {
    return true;
  }
  // Also undoes a scorer that was ready when only the work mask failed, so that `isAttached` does
  // not report a half-made binding.
  detach();
  return false;
}

void InkCandidateModel::detach() {
  // Destroyed and built anew in the same place, which puts every part of the scorer back to its
  // initial state without a list of what to clear.
  scorer_.~NodeScorer();
  new (&scorer_) NodeScorer;
  workMask_.release();
}

bool InkCandidateModel::setLabelMaskSource(Context&, RecognitionDecoder* decoder) {
  labelChoice_.decoder = decoder;
  return true;
}

bool InkCandidateModel::setLabelFilter(Context& ctx, LabelFilterResource* filter) {
  // Built aside and moved in at the end, so a failure keeps the former filter. A null filter
  // leaves this empty and thereby removes the former one.
  Array<u8> bits;
  if (filter) {
    if (!labelSource_) return ctx.fail(ErrorNotReady, this);
    // One bit per label, rounded up to whole bytes: 17 labels take (17 + 7) / 8 = 3 bytes.
    if (!bits.resize(ctx, (labelSource_->labelCount(ctx) + 7) / 8) ||
        !filter->applyMaskMode(ctx, labelSource_, HostFilterSet::Set, bits.data())) {
      return false;
    }
  }
  labelChoice_.filterBits = std::move(bits);
  return true;
}

void InkCandidateModel::setKeyedTable(Context& ctx, KeyedObjectTable* keyed) {
  // Replaces the settings as a whole: feature stage type and keyed distances go back to their
  // defaults, since those in force belonged to the former table.
  templates_ = {.keyedTable = Used(ctx, keyed)};
}

bool InkCandidateModel::setGapThreshold(Context&, const u8* value) {
  constexpr u8 Off = 255;
  // A larger byte gives a lower threshold: 0 gives about 0.729, 25 about 0.276 and 254 still about
  // 0.008. As the formula stays above 0 over the whole range, -1 is free to stand for "off".
  options_.gapThreshold = !value || *value == Off ? -1 : 0.54f / (f32(*value) / 25 + 0.7f) - 0.042f;
  return true;
}

// ---- a run ----

bool InkCandidateModel::evaluatePosition(Context& ctx, i32 position, u8 span, u8 reuse, LinguisticGraph* maskReceiver,
                                         HypothesisFilter accept, void* user) {
  if (!scorer_.hasLattice()) return ctx.fail(ErrorNotReady, this);
  // The masks are built once per run, before any node is read, so all nodes of a run are judged by
  // the same choice of labels.
  if (position == 0 && span == 0 && !scorer_.buildLabelMasks(ctx, labelChoice_)) return false;
  const u16 count = scorer_.attachment().lattice->hypothesisCount(ctx, position);
  if (!scorer_.attachment().keepStaleCosts) {
    // The callback tells whether a node belongs to a hypothesis of this position. The lattice is
    // asked only from hypothesis to node, hence the search through all of them.
    scorer_.states().freeTables(span, [&](u32 node) {
      for (u16 hypothesis = 0; hypothesis < count; hypothesis++) {
        if (nodeOf(ctx, position, hypothesis) == node) return true;
      }
      return false;
    });
  }
  if (maskReceiver) {
    const SpecialLabels& labels = scorer_.labels();
    std::ranges::fill(workMask_, u8(0));
    // These labels pass whatever the costs of the nodes say. `LabelNone` stands for one that the
    // alphabet lacks and must not be used as an index.
    for (Label inkless :
         {labels.lineBreak, labels.space, labels.noBreakSpace, labels.encloseBegin, labels.zeroWidthJoiner}) {
      if (inkless != LabelNone) workMask_[inkless] = 1;
    }
  }
  for (u16 hypothesis = 0; hypothesis < count; hypothesis++) {
    // A hypothesis that is not accepted is neither evaluated nor heard for the mask.
    if (!accept(ctx, user, position, span, hypothesis)) continue;
    // A failure ends the position before the receiver is told anything, so it never gets a mask
    // gathered from only some of the hypotheses.
    if (!evaluateHypothesis(ctx, position, hypothesis, span, reuse)) return false;
    // The mask is a union: `allowedLabels` sets entries and never clears them, so a label stays
    // open if a single accepted hypothesis can pay for it.
    if (maskReceiver) allowedLabels(ctx, position, hypothesis, workMask_.data(), i32(workMask_.count()));
  }
  if (maskReceiver) maskReceiver->restrictLabels(ctx, workMask_.data());
  return true;
}

bool InkCandidateModel::evaluateHypothesis(Context& ctx, i32 position, u16 hypothesis, u8 span, bool reuse) {
  CandidateStates& states = scorer_.states();
  const CandidateModelAttachment& attachment = scorer_.attachment();
  const u32 node = nodeOf(ctx, position, hypothesis);
  // The states grow on demand, and then for the lattice's whole node count. With 40 nodes in the
  // lattice, meeting node 3 first makes room for all 40 at once.
  if (node >= states.count()) {
    const u32 nodeCount = attachment.lattice->nodeCount(ctx);
    if (node >= nodeCount) return true;  // made up by a view: there is nothing to read
    if (!states.grow(ctx, nodeCount, attachment.hypothesisModel->classCount(ctx))) return false;
  }
  // A pending node is left alone even without `reuse`. For reuse `done` is not enough, because the
  // costs may have been taken away from a state that was finished.
  if (states[node].isPending || (reuse && states[node].done && states[node].costs)) return true;
  if (!states.begin(ctx, node, span)) return false;
  states[node].done = scorer_.fillState(ctx, position, hypothesis, span, node);
  // An unfinished state is given up, so that later questions do not read half of a result.
  if (!states[node].done) states.abandon(node);
  return states[node].done;
}

bool InkCandidateModel::reset(Context& ctx) {
  // Filter, mask source and options are not touched; they hold for the next ink too.
  scorer_.forgetInk(ctx);
  return true;
}

// ---- questions ----

void InkCandidateModel::allowedLabels(Context& ctx, i32 position, u32 hypothesis, u8* mask, i32 count) {
  const CandidateStates& states = scorer_.states();
  const std::span<const Cost> costs = states.costsOf(states.find(nodeOf(ctx, position, hypothesis)));
  // Without costs for the node `end` is 0 and the mask stays as the caller gave it, as do entries
  // beyond the table.
  const i32 end = std::min(count, i32(costs.size()));
  for (i32 label = 0; label < end; label++) mask[label] = costs[u32(label)] < CostImpossible ? 1 : mask[label];
}

/// An enclosing symbol may have any size and place. The sum is not cut off at "impossible".
Cost InkCandidateModel::withClassCost(i64 cost, u32 node, Label label, i8 shape) {
  // In an alphabet without enclosing symbol both sides of the first test can be `LabelNone`; the
  // second test makes such a query keep its class cost.
  const bool hasShape = label != scorer_.labels().enclosingSymbol || label == LabelNone;
  // Summed in 64 bits and clamped, so large costs cannot wrap round to cheap ones.
  return clampTo<Cost>(cost + (hasShape ? scorer_.states().classCostOf(node, shape) : 0));
}

bool InkCandidateModel::addStepCost(Context& ctx, PathStep& step) {
  const CandidateStates& states = scorer_.states();
  const u32 node = nodeOf(ctx, step.position, step.hypothesis);
  const std::span<const Cost> costs = states.costsOf(states.find(node));
  // Covers both a label beyond the table and a node that has no costs at all.
  if (step.label >= costs.size()) return forbidStep(step);
  const Cost cost = costs[step.label];
  // Group kinds before `OutOfLexiconLower` wrap round in the unsigned subtraction, the one just
  // before it to 4294967295, and so fail the size test and have no threshold.
  const u32 threshold = u32(step.groupKind) - u32(SearchGroupKind::OutOfLexiconLower);
  // The threshold is held against the label's own cost, not the sum of the path. `own_` only lends
  // the length of the array; the values come from `parameters()`, which a copy borrows.
  if (threshold < std::size(own_.costThresholds) && cost > parameters().costThresholds[threshold]) {
    return forbidStep(step);
  }
  *step.cost = withClassCost(i64(*step.cost) + cost, node, step.label, step.currentClass);
  // The sum is written before the bound is tested, so a step that is turned down here has its cost
  // changed as well.
  return isBelowBound(step);
}

bool InkCandidateModel::addStepCostCapped(Context& ctx, PathStep& step) {
  const CandidateStates& states = scorer_.states();
  const u32 node = nodeOf(ctx, step.position, step.hypothesis);
  const CandidateState* state = states.find(node);
  const std::span<const Cost> costs = states.costsOf(state);
  if (step.label >= costs.size()) return forbidStep(step);
  // With a floor cost of 600 a label at 900 counts 600 and one at 200 stays at 200. The label test
  // above must come first, because `find` can give a null state.
  const Cost cost = std::min(costs[step.label], state->floorCost);
  *step.cost = withClassCost(i64(*step.cost) + cost, node, step.label, step.currentClass);
  return isBelowBound(step);
}

Cost InkCandidateModel::labelCost(Context& ctx, const LabelCostQuery& query) {
  const CandidateStates& states = scorer_.states();
  const u32 node = nodeOf(ctx, query.position, query.hypothesis);
  const CandidateState* state = states.find(node);
  if (!state) return CostImpossible;
  // The end score answers only a query by label for the gap entry; every other query replaces it
  // below.
  Cost score = state->endScore;
  if (query.rank != LabelCostQuery::ByLabel || query.label != scorer_.labels().gapEntry()) {
    const std::span<const Candidate> candidates = states.candidatesOf(state);
    // A query by label is turned into a rank, its place among the candidates. A label that is not
    // among 5 candidates gets rank 5, which fails the size test and so is impossible. With
    // `rankLimit` the rank must also lie below `RankCount`.
    const size_t rank =
        query.rank != LabelCostQuery::ByLabel
            ? query.rank
            : size_t(std::ranges::find(candidates, query.label, &Candidate::label) - candidates.begin());
    score =
        rank < candidates.size() && (!query.rankLimit || rank < RankCount) ? candidates[rank].score : CostImpossible;
  }
  // Impossible is tested before scaling, since a scale below 1 would turn it into a payable cost.
  // Otherwise fractions are cut off: 1001 at scale 0.5 gives 500.
  const Cost cost = score >= CostImpossible ? CostImpossible : truncateTo<Cost>(f64(f32(score) * state->scoreScale));
  return withClassCost(cost, node, query.label, query.classIndex);
}

std::span<const Candidate> InkCandidateModel::candidatesAt(Context& ctx, i32 position, u32 hypothesis) {
  // The span is only a view; use it before the next evaluation changes the states.
  const CandidateStates& states = scorer_.states();
  return states.candidatesOf(states.find(nodeOf(ctx, position, hypothesis)));
}

const Candidate* InkCandidateModel::findCandidate(Context& ctx, i32 position, u32 hypothesis, Label label) {
  const std::span<const Candidate> candidates = candidatesAt(ctx, position, hypothesis);
  const auto found = std::ranges::find(candidates, label, &Candidate::label);
  return found == candidates.end() ? nullptr : &*found;
}

Label InkCandidateModel::candidateLabel(Context& ctx, i32 position, u32 hypothesis, u16 rank) {
  const std::span<const Candidate> candidates = candidatesAt(ctx, position, hypothesis);
  // A caller can therefore count ranks up from 0 until `LabelNone` comes back.
  return rank < candidates.size() ? candidates[rank].label : LabelNone;
}

f32 InkCandidateModel::candidateProbability(Context& ctx, i32 position, u32 hypothesis, Label label) {
  const Candidate* candidate = findCandidate(ctx, position, hypothesis, label);
  // 0 also stands for a label that is no candidate; ask `candidateLabel` where the difference
  // matters.
  return candidate ? candidate->probability : 0;
}

f32 InkCandidateModel::candidateDetail(Context& ctx, i32 position, u32 hypothesis, Label label, u8 index) {
  const Candidate* candidate = findCandidate(ctx, position, hypothesis, label);
  return candidate ? scorer_.states().detailOf(*candidate, index) : 0;
}

f32 InkCandidateModel::firstCandidateDetail(Context& ctx, i32 position, u32 hypothesis) {
  const std::span<const Candidate> candidates = candidatesAt(ctx, position, hypothesis);
  return candidates.empty() ? 0 : scorer_.states().detailOf(candidates[0], 0);
}

// ---- ink beside the search ----

bool InkCandidateModel::stateWeight(Context& ctx, i32 position, u32 hypothesis, f32* weight) {
  if (!scorer_.hasLattice()) return ctx.fail(ErrorNotReady, this);
  // No span is handed in here, so the lattice is asked for the one of this hypothesis.
  const u8 span = scorer_.attachment().lattice->spanOf(ctx, position, hypothesis);
  return scorer_.stateWeight(ctx, nodeOf(ctx, position, hypothesis), span, *weight);
}

bool InkCandidateModel::computeInkFeatures(Context& ctx, const PointSequenceList* ink, u8 group, i32 source,
                                           i16 baseline, i16 height, u8* computed) {
  // A label source is enough here, as the ink comes from the caller and no node is looked up.
  if (!isAttached()) return ctx.fail(ErrorNotReady, this);
  bool isComputed;
  const bool done = scorer_.groups().computeInkFeatures(ctx, *ink, group, source, {baseline, height}, isComputed);
  *computed = isComputed;
  return done;
}

bool InkCandidateModel::scoreInkRange(Context& ctx, const WideSequenceList* ink, u32 firstStroke, u32 lastStroke,
                                      f32* score, f32* confidence) {
  if (!isAttached()) return ctx.fail(ErrorNotReady, this);
  // `labelChoice_` is handed over as it stands now, so this does not wait for a run to begin.
  return scorer_.scoreInkRange(ctx, labelChoice_, *ink, firstStroke, lastStroke, *score, *confidence);
}

// ---- tables ----

/// The operations that only show or set a field. What is not there is null or 0.
struct InkCandidateModel::Slots {
  // The cast holds because these functions are reached through the table of this class alone.
  static InkCandidateModel& model(Self* self) { return *static_cast<InkCandidateModel*>(self); }
  static const Parameters& stored(Self* self) { return model(self).parameters(); }
  // Can be null, so each user below tests it before reading a field.
  static GroupRuntime* runtime(Self* self, u32 group) { return model(self).scorer_.groups().group(group); }
  static const GroupModel* groupModel(Self* self, u32 group) {
    return group < stored(self).groupModels.count() ? &stored(self).groupModels[group] : nullptr;
  }
  static const SubModel* subModel(Self* self, u32 group, u32 source) {
    const GroupModel* found = groupModel(self, group);
    return found && source < FeatureSourceCount ? &found->sources[source] : nullptr;
  }
  template <class Owner>
  static const FeatureNormalization* normalizationOf(const Owner* owner) {
    // Empty lows mean that no normalization was stored; callers then see null and not an empty
    // object.
    return owner && !owner->normalization.lows.empty() ? &owner->normalization : nullptr;
  }

  // The member pointer is a template argument, so each table entry becomes a plain function
  // without captured state.
  template <Owned<WeightBlob> SubModel::*Blob>
  static WeightBlob* blob(Context&, Self* self, u32 group, u32 source) {
    const SubModel* found = subModel(self, group, source);
    return found ? (found->*Blob).get() : nullptr;
  }
  template <Owned<NeuralNetwork> SubModelRuntime::*Network>
  static NeuralNetwork* network(Context&, Self* self, u32 group, u32 source) {
    GroupRuntime* found = runtime(self, group);
    return found && source < FeatureSourceCount ? (found->sources[source].*Network).get() : nullptr;
  }
  static const i16* features(Context&, Self* self, u32 group, u32 source) {
    const GroupRuntime* found = runtime(self, group);
    if (!found) return nullptr;
    // A source number past the last one means the group's scratch features here, whereas `network`
    // and `subModel` answer it with null.
    return source < FeatureSourceCount ? found->sources[source].featureVector.data() : found->featureScratch();
  }
  template <bool Active>
  static void switchGroup(Context&, Self* self, u32 group) {
    // The switch lives in the scorer, not in the parameters: other copies of the pattern do not
    // see it, and the next attach forgets it.
    if (GroupRuntime* found = runtime(self, group)) found->active = Active;
  }
  template <u8 CandidateRunOptions::*Option>
  static i32 setOption(Context&, Self* self, u8 value) {
    model(self).options_.*Option = value;
    return 1;
  }
  static u32 packLabelKey(Context& ctx, Self* self, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out,
                          u32 capacity) {
    HypothesisLattice* lattice = model(self).scorer_.attachment().lattice;
    return lattice ? lattice->packLabelKey(ctx, position, hypothesis, skipCount, out, capacity) : 0;
  }
};

// Being `constinit`, the table is complete before any constructor of a static object could use it.
constinit const CandidateModel::Methods InkCandidateModel::table = {
    .object = objectMethods<InkCandidateModel>(),
    .memorySize = slot<&InkCandidateModel::memorySize>,
    .attach = slot<&InkCandidateModel::attach>,
    .setLabelSource = slot<&InkCandidateModel::setLabelSource>,
    .setLabelMaskSource = slot<&InkCandidateModel::setLabelMaskSource>,
    .setLabelFilter = slot<&InkCandidateModel::setLabelFilter>,
    .reset = slot<&InkCandidateModel::reset>,
    .stateWeight = slot<&InkCandidateModel::stateWeight>,
    .evaluatePosition = slot<&InkCandidateModel::evaluatePosition>,
    .allowedLabels = slot<&InkCandidateModel::allowedLabels>,
    .addStepCost = slot<&InkCandidateModel::addStepCost>,
    .addStepCostCapped = slot<&InkCandidateModel::addStepCostCapped>,
    .candidateLabel = slot<&InkCandidateModel::candidateLabel>,
    .candidateProbability = slot<&InkCandidateModel::candidateProbability>,
    .candidateDetail = slot<&InkCandidateModel::candidateDetail>,
    .labelCost = slot<&InkCandidateModel::labelCost>,
    .firstCandidateDetail = slot<&InkCandidateModel::firstCandidateDetail>,
    .classIndexLimit =
        [](Context&, Self* self) {
          const InkCandidateModel& model = Slots::model(self);
          // Before attaching, only a model that was loaded itself knows a limit; a copy answers
          // `LabelNone`, because `init` does not take the number over.
          return model.isAttached() ? model.scorer_.classIndexLimit() : model.loadedClassLimit_;
        },
    .groupModelCount = [](Context&, Self* self) { return u8(Slots::stored(self).groupModels.count()); },
    .enableGroup = Slots::switchGroup<true>,
    .disableGroup = Slots::switchGroup<false>,
    .groupFeatureExtractor =
        [](Context&, Self* self, u32 group) {
          GroupRuntime* found = Slots::runtime(self, group);
          return found ? found->extractor() : nullptr;
        },
    .groupNormalization = [](Context&, Self* self,
                             u32 group) { return Slots::normalizationOf(Slots::groupModel(self, group)); },
    .subModelNormalization = [](Context&, Self* self, u32 group,
                                u32 source) { return Slots::normalizationOf(Slots::subModel(self, group, source)); },
    .rasterStage = [](Context&, Self* self) { return Slots::model(self).scorer_.groups().rasterStage(); },
    .subModelFeatures = Slots::features,
    .subModelFeatureScale =
        [](Context& ctx, Self* self, u32 group, u32 source) {
          GroupRuntime* found = Slots::runtime(self, group);
          return found ? found->featureScale(ctx, source) : i16(0);
        },
    .subModelBlobA = Slots::blob<&SubModel::blobA>,
    .subModelNetA = Slots::network<&SubModelRuntime::netA>,
    .subModelBlobB = Slots::blob<&SubModel::blobB>,
    .subModelNetB = Slots::network<&SubModelRuntime::netB>,
    .subModelBlobC = Slots::blob<&SubModel::blobC>,
    .subModelNetC = Slots::network<&SubModelRuntime::netC>,
    .keyedTable = [](Context&, Self* self) { return Slots::model(self).templates_.keyedTable.get(); },
    .setKeyedTable = slot<&InkCandidateModel::setKeyedTable>,
    .labelSetCount = [](Context&, Self* self) { return u16(Slots::stored(self).labelSets.count()); },
    .labelSets = [](Context&, Self* self) { return Slots::stored(self).labelSets.data(); },
    .computeInkFeatures = slot<&InkCandidateModel::computeInkFeatures>,
    .scoreInkRange = slot<&InkCandidateModel::scoreInkRange>,
    .setOptionA = Slots::setOption<&CandidateRunOptions::noGapLabel>,
    .setOptionB = Slots::setOption<&CandidateRunOptions::noStrokeStart>,
    .setOptionC = Slots::setOption<&CandidateRunOptions::noStrokeEnd>,
    .packLabelKey = Slots::packLabelKey,
    .setEndOption = [](Context&, Self*, const u8*) {},
    .workMask = [](Context&, Self* self) { return Slots::model(self).workMask_.data(); },
    .groupHasTracer = [](Context&, Self* self, u32 group) -> i32 {
      const GroupRuntime* found = Slots::runtime(self, group);
      return found && found->image.isOn();
    },
    .markLabelsOn = [](Context&, Self* self) { return Slots::stored(self).markLabelsOn; },
    .costThresholds = [](Context&, Self* self,
                         Cost* three) { std::ranges::copy(Slots::stored(self).costThresholds, three); },
};
// The empty entry marks the end of the list.
constinit const InterfaceEntry InkCandidateModel::interfaces[] = {
    {Persistable::interfaceId, &persistable<InkCandidateModel>}, {}};
constinit const PropertyRecord InkCandidateModel::properties[] = {
    property<&InkCandidateModel::getGapThreshold, &InkCandidateModel::setGapThreshold>(StrokeGapThresholdProperty), {}};

}  // namespace tavorine
