/*
 * Turns one lattice node into a table of label costs and a ranked list of candidates. Typed items,
 * existing records and network outputs each fill the cost tables in their own way and then meet in
 * one step that prunes, lists and weights. The label masks must be built before a node is filled,
 * since all three ways read them. Ink, masks, second table and label order are working memory
 * shared by the calls, so one node has to be finished before the next begins. Ink given as a range
 * of strokes takes a shorter way that yields only a score and a confidence.
 */
#include "candidate_models/ink/node_scorer.h"

#include "candidate_models/ink/special_label_costs.h"

namespace tavorine {

namespace {

template <class Range>
auto leading(Range range, size_t most) {
  return range.first(std::min(range.size(), most));
}

/// What a caller typed is not trusted to be a probability.
f32 probabilityOf(const LabelAlternative& entry) {
  // The comparison is also false for NaN, which therefore becomes 0 like any negative score.
  return entry.score > 0 ? std::min(entry.score, 1.0f) : 0;
}

/// Cut towards zero after adding a half, which is one below the rounded cost.
Cost costOfTyped(Context& ctx, f32 probability) {
  // Zero is caught first because its logarithm is not finite. A product of -10.3 becomes -9.8, is
  // cut to -9 and gives cost 9; probability 1 gives 0.5, which is cut to 0.
  return probability == 0 ? CostImpossible : -truncateTo<Cost>(CostUnit * ctx.maths->hostLog(f64(probability)) + 0.5);
}

/// What speaks against every label of a record.
f32 doubtOf(const SegmentResult& record) {
  f32 surest = 0;
  for (const auto& entry : record.scores) surest = std::max(surest, entry.secondValue);
  return 1 - surest;
}

/// An alphabet works out how its labels are related when it is first asked. Most questions cannot tell that there was
/// no memory for that; this one can.
bool prepareRelations(Context& ctx, const HostAlphabet& alphabet) {
  // Walking the forms of label 0 with an empty callback is enough to have the relations built. An
  // alphabet without labels has no label 0 to ask about.
  return alphabet.labelCount(ctx) == 0 || forEachPositionalForm(ctx, alphabet, 0, [](Label) {});
}

}  // namespace

// The order matters: the groups tell how many networks there are, that decides the class limit,
// the special labels are built from the limit, and the tables are sized by the entry count of
// those labels.
bool NodeScorer::init(Context& ctx, const InkCandidateParameters& parameters, const TemplateSettings& templates,
                      const CandidateRunOptions& options, const CandidateModelAttachment& attachment,
                      u16 classIndexLimit) {
  parameters_ = &parameters;
  templates_ = &templates;
  options_ = &options;
  attachment_ = attachment;
  inkView_ = ProcessedInkView::of(ctx, attachment.inkProcessor);
  if ((attachment.inkProcessor && !inkView_) || !groups_.init(ctx, parameters, attachment)) return false;

  u32 networkCount = 0;
  groups_.forEachSource([&](const SubModelRuntime&) { networkCount++; });
  // With at least one network the parameters decide, and the caller's limit is ignored.
  classIndexLimit_ = networkCount != 0 ? parameters.classIndexLimit() : classIndexLimit;
  const HostAlphabet& alphabet = *attachment.labelSource;
  labels_ = SpecialLabels(ctx, alphabet, classIndexLimit_);
  if (std::ranges::any_of(parameters.segmentTableItems, [&](Label label) { return label >= labels_.labelCount; })) {
    return ctx.fail(ErrorBadFormat, &alphabet);
  }
  states_.init(labels_.entryCount(), networkCount + (attachment.noCandidateTrim ? 0 : 1));
  // Without a class limit there is nothing to read out, so the network scores stay uninitialised;
  // `fillState` and `scoreInkRange` test for the same value before they use them.
  return (classIndexLimit_ == LabelNone ||
          scores_.init(ctx, parameters, groups_, alphabet, labels_, classIndexLimit_, attachment)) &&
         prepareRelations(ctx, alphabet) &&
         matcher_.prepare(ctx, templates.keyedTable.get(), alphabet, templates.featureStageType) &&
         masks_.init(ctx, labels_.labelCount) && secondCosts_.resize(ctx, labels_.entryCount()) &&
         labelOrder_.init(ctx, labels_.entryCount());
}

void NodeScorer::forgetInk(Context& ctx) {
  states_.clear();
  groups_.forgetInk(ctx);
}

// The masks stay in force for the nodes filled afterwards. `scoreInkRange` builds them anew for
// its own choice, so a search that goes on after it needs its masks built again.
bool NodeScorer::buildLabelMasks(Context& ctx, const LabelChoice& choice) {
  return tavorine::buildLabelMasks(ctx, *attachment_.labelSource, labels_, choice, parameters_->markLabelsOn, masks_);
}

// ---- the three kinds of node ----

bool NodeScorer::fillState(Context& ctx, i32 position, u16 hypothesis, u8 span, u32 node) {
  HypothesisLattice& lattice = *attachment_.lattice;
  CandidateState& state = states_[node];
  const std::span<Cost> classCosts = states_.classCosts(node);
  const auto askForClassCosts = [&] {
    return attachment_.hypothesisModel->hypothesisCosts(ctx, classCosts.data(), position, hypothesis);
  };
  if (lattice.nodeKind(ctx, node) != NodeKind::Ink) {
    // Typed text fits its place whatever its size, so the answers are not kept. But a node that the hypothesis model
    // cannot judge fails here like any other.
    if (!fillFromItem(ctx, state, *inkView_.alternativeList(ctx, lattice.nodeItem(ctx, node))) || !askForClassCosts()) {
      return false;
    }
  } else if (classIndexLimit_ == LabelNone) {
    // No networks: no label is possible, and only the floor cost, for a measure of `span` + 1, is
    // left to the node.
    std::ranges::fill(states_.costs(state), CostImpossible);
    state.floorCost = weightOf(ctx, span + 1u).flatCost();
  } else {
    // A group that carries a result is priced from it, and the networks are not run.
    const SegmentResult* record = inkView_.segment(ctx, lattice.nodeGroup(ctx, node))->resultLink;
    // Only here do the answers of the hypothesis model stay in the table; the other ways go on to
    // the zeros below.
    return (record ? fillFromRecord(ctx, state, *record, span) : fillFromNetworks(ctx, state, node, span)) &&
           askForClassCosts();
  }
  std::ranges::fill(classCosts, 0);
  return true;
}

bool NodeScorer::fillFromItem(Context& ctx, CandidateState& state, const AlternativeList& item) {
  const Tables tables = bothTables(state);
  std::ranges::fill(tables.primary, CostImpossible);
  std::ranges::fill(tables.listed, CostImpossible);
  for (const LabelAlternative& entry : item.entries) {
    const Label label = entry.label;
    if (label >= labels_.labelCount || labels_.isSeparator(label)) continue;
    const Cost cost = costOfTyped(ctx, probabilityOf(entry));
    // The masks are asked about the typed label, not the form, so an allowed label brings all its
    // positional forms along at the same cost. If a label occurs twice, the later entry overwrites
    // the cost.
    const auto price = [&](Label form) {
      if (masks_.allowed[label]) tables.primary[form] = cost;
      if (masks_.wanted[label]) tables.listed[form] = cost;
    };
    price(label);
    if (!forEachPositionalForm(ctx, *attachment_.labelSource, label, price)) return false;
  }
  if (!rankAndWeight(ctx, state, tables, 1)) return false;
  normalizeCandidates(ctx, state);
  for (const Candidate& candidate : states_.candidates(state)) {
    // A form that was not typed itself has no entry here and keeps the details it was allocated
    // with.
    const LabelAlternative* entry = std::ranges::find(item.entries, candidate.label, &LabelAlternative::label);
    if (entry != item.entries.end()) std::ranges::fill(states_.details(candidate), probabilityOf(*entry));
  }
  return true;
}

bool NodeScorer::fillFromRecord(Context& ctx, CandidateState& state, const SegmentResult& record, u8 span) {
  const Tables tables = bothTables(state);
  const Cost flatCost = cappedCost(weightOf(ctx, span + 1u).flatCost());
  const auto fill = [&](std::span<const u8> mask, std::span<Cost> costs) {
    // The table is longer than the mask: entries past the labels start as impossible. Permitted
    // labels start at the flat cost, and those that the record names get its own cost below.
    for (u32 i = 0; i < costs.size(); i++) costs[i] = i < mask.size() && mask[i] ? flatCost : CostImpossible;
    for (u32 i = 0; i < SegmentResult::MostLabels && record.labels[i] != LabelNone; i++) {
      const Label label = record.labels[i];
      if (label < mask.size() && mask[label]) costs[label] = cappedCost(record.costs[i]);
    }
  };
  fill(masks_.allowed, tables.primary);
  fill(masks_.wanted, tables.listed);
  // The measure comes from the span whatever `weightFromSpan` says, because no ink was assembled
  // here and the stroke count would be that of another node.
  if (!rankAndWeight(ctx, state, tables, span + 1u)) return false;

  // Only as many labels of the record are searched as there are candidates. With 3 candidates, one
  // that stands fourth in the record gets the value 0.
  const auto searched = leading(std::span<const Label>(record.labels), state.candidateCount);
  for (const Candidate& candidate : states_.candidates(state)) {
    const size_t entry = size_t(std::ranges::find(searched, candidate.label) - searched.begin());
    const f32 value = entry < searched.size() ? record.scores[entry].secondValue : 0;
    std::ranges::fill(states_.details(candidate), candidate.label == labels_.unreadable ? doubtOf(record) : value);
  }
  return true;
}

bool NodeScorer::fillFromNetworks(Context& ctx, CandidateState& state, u32 node, u8 span) {
  // Candidates are ranked apart from what the decoder allows where one run of the networks can give both.
  const bool twoTables =
      (attachment_.consumerIsTwoPass || !trims()) && parameters_->noRasterNet && labels_.gapClass == LabelNone;
  // With a single table both names point to the same costs, so `areTwo` is false and the table is
  // pruned once.
  const Tables tables = twoTables ? bothTables(state) : Tables{states_.costs(state), states_.costs(state)};
  if (!readInk(ctx, node, true) || !matcher_.measure(ctx, ink_.fitted())) return false;
  scores_.preselectClasses(ctx, masks_);
  scores_.runGroupNetworks(ctx, twoTables);
  if (!priceInk(ctx, OutputSet::First, masks_.allowed, tables.primary) ||
      (twoTables && !priceInk(ctx, OutputSet::Second, masks_.wanted, tables.listed)) ||
      !rankAndWeight(ctx, state, tables, measureOfInk(span))) {
    return false;
  }
  // The ink does not resemble a label that stayed as the last resort: its details stay 0, and trimming drops it.
  if (!labelOrder_.isLastResort()) {
    // The details have to come from the same set of outputs as the table from which the candidates
    // were listed.
    fillCandidateDetails(ctx, state, twoTables ? OutputSet::Second : OutputSet::First);
  }
  // Trimming compares the first detail as a confidence, which is only what it holds when
  // `noCandidateTrim` is off. It runs before normalizing so that the probabilities are shared
  // among the survivors.
  if (trims() && !attachment_.noCandidateTrim && !trimCandidates(ctx, state, tables)) return false;
  normalizeCandidates(ctx, state);
  return true;
}

// ---- costs of ink ----

/// Up to the inputs of the networks.
bool NodeScorer::readInk(Context& ctx, u32 node, bool resample) {
  // Each step needs the one before it: resampling and features both work on the assembled strokes.
  // `stateWeight` leaves out the resampling.
  return ink_.assembleNodeInk(ctx, *parameters_, inkView_, *attachment_.lattice, node, groups_.strokeLimit()) &&
         (!resample || groups_.resampleNodeInk(ctx, ink_)) &&
         groups_.computeNodeFeatures(ctx, node, ink_, !options_->noStrokeStart, !options_->noStrokeEnd);
}

bool NodeScorer::priceInk(Context& ctx, OutputSet outputs, std::span<const u8> mask, std::span<Cost> costs) {
  // Fills the whole table, so it has to come before the two steps that only adjust costs.
  if (!scores_.readOutNetworks(ctx, outputs, costs)) return false;
  adjustSpecialLabelCosts(ctx, *parameters_, labels_, ink_, mask, !options_->noGapLabel, costs);
  if (matcher_.isMeasured()) rescoreByKeyedTable(ctx, mask, costs);
  return true;
}

/// Likely labels get cheaper or dearer by how near the ink is to their stored examples.
void NodeScorer::rescoreByKeyedTable(Context& ctx, std::span<const u8> mask, std::span<Cost> costs) const {
  for (Label label = 0; label < mask.size(); label++) {
    // The limit is compared with the cost so far, not with the distance: labels that are already
    // this dear are left alone.
    if (!mask[label] || !matcher_.knows(label) || costs[label] >= templates_->keyedDistanceLimit) continue;
    const f32 excess = f32(matcher_.distance(ctx, label)) - templates_->keyedDistanceOffset;
    // With offset 10 and scale 2, a distance of 7 gives -6 and makes the label cheaper, while 13
    // gives 6 and makes it dearer.
    const Cost delta = roundTo<Cost>(f64(excess * templates_->keyedDistanceScale));
    addCost(costs[label], delta);
    // The quotes have a second entry beyond the labels, which must move by the same amount to keep
    // its relation to the first.
    if (label == labels_.apostrophe) addCost(costs[labels_.apostropheEntry()], delta);
    if (label == labels_.quotationMark) addCost(costs[labels_.quotationMarkEntry()], delta);
  }
}

// ---- the list of candidates ----

bool NodeScorer::rankAndWeight(Context& ctx, CandidateState& state, Tables tables, u32 measure) {
  const PruningRule rule = {parameters_->pruneCostLimit, parameters_->pruneMinCount, parameters_->pruneMaxCount,
                            attachment_.noPruning != 0};
  if (tables.areTwo()) labelOrder_.pruneCostTable(tables.primary, rule);
  // The listed table comes last because `collectCandidates` reads the order that this call leaves
  // behind.
  labelOrder_.pruneCostTable(tables.listed, rule);
  if (!collectCandidates(ctx, state, tables.listed)) return false;
  const StateWeight weight = weightOf(ctx, measure);
  state.scoreScale = weight.scale();
  state.floorCost = weight.flatCost();
  // Weighted only after the candidates were collected, so their scores stay unweighted even when
  // both names mean one table. A separate listed table is not weighted at all.
  weight.weightCostTable(tables.primary);
  return true;
}

/// The two entries of the quotes, and gaps that only copy a cost, take up places but are not listed.
bool NodeScorer::collectCandidates(Context& ctx, CandidateState& state, std::span<const Cost> costs) {
  const u32 placeCount = std::min(labelOrder_.keptCount(), MostCandidates);
  if (!states_.allocateCandidates(ctx, state, placeCount)) return false;
  const std::span<Candidate> candidates = states_.candidates(state);
  state.candidateCount = 0;
  for (u32 rank = 0; rank < placeCount; rank++) {
    const Label label = labelOrder_[rank];
    // A skipped place is not refilled from further down: 150 places with 2 skipped give 148
    // candidates, and from there on a candidate's rank differs from its place in the label order.
    if (label >= labels_.labelCount || (parameters_->markLabelsOn && labels_.isNamedGap(label))) continue;
    candidates[state.candidateCount++] = {.probability = 0, .score = costs[label], .label = label};
  }
  state.endScore = costs[labels_.gapEntry()];
  return true;
}

// Candidates past `RankCount` get no details here. A label without a network class is judged by
// the roundness of the ink instead, in all its values.
void NodeScorer::fillCandidateDetails(Context& ctx, CandidateState& state, OutputSet outputs) {
  for (const Candidate& candidate : leading(states_.candidates(state), RankCount)) {
    const std::span<f32> details = states_.details(candidate);
    const Label networkClass = labels_.classOf(candidate.label);
    if (networkClass == LabelNone) {
      std::ranges::fill(details, ink_.roundness(ctx));
    } else if (attachment_.noCandidateTrim) {
      scores_.writeRawDetails(ctx, outputs, networkClass, details);
    } else {
      details[0] = scores_.confidenceOf(ctx, outputs, networkClass);
    }
  }
}

/// Drops what the networks are not sure enough of. When nothing is left the ink is unreadable.
bool NodeScorer::trimCandidates(Context& ctx, CandidateState& state, Tables tables) {
  // Both tables must agree on what was dropped; if they are one table, the second write changes
  // nothing.
  const auto setCost = [&](Label label, Cost cost) { tables.primary[label] = tables.listed[label] = cost; };
  const std::span<const Candidate> candidates = states_.candidates(state);
  const f32 threshold = options_->gapThreshold;
  const f32 surest = candidates.empty() ? 0 : states_.detailOf(candidates[0], 0);
  if (threshold > surest) state.candidateCount = 0;
  // Runs backwards so that a drop does not disturb the ranks still to be visited, and the best
  // candidate, against which the others are measured, comes last.
  for (u32 rank = state.candidateCount; rank-- > 0;) {
    const Candidate& candidate = candidates[rank];
    // A candidate one `CostUnit` dearer than the best has odds of about 0.37. With threshold 0.5
    // the bar is 0.25: a detail of 0.6 gives 0.22 and is dropped, 0.7 gives 0.26 and stays.
    const f64 odds = ctx.maths->hostExp(f64(candidates[0].score - candidate.score) / CostUnit);
    if (!(f64(states_.detailOf(candidate, 0)) * odds < f64(threshold * threshold))) continue;
    // Done before the drop, since `candidate` refers into the list that the drop changes.
    setCost(candidate.label, CostImpossible);
    states_.dropCandidate(state, rank);
  }
  for (u32 rank = state.candidateCount; rank < labelOrder_.count(); rank++) setCost(labelOrder_[rank], CostImpossible);
  if (state.candidateCount != 0) return true;

  if (!states_.allocateCandidates(ctx, state, 1)) return false;
  Candidate& unreadable = states_.candidates(state)[0];
  unreadable = {.probability = 0, .score = CostFloor, .label = labels_.unreadable};
  // If the best confidence was 0.2, the ink is unreadable with 0.8; if there was no candidate at
  // all, with 1.
  std::ranges::fill(states_.details(unreadable), 1 - surest);
  setCost(labels_.unreadable, CostFloor);
  return true;
}

/// The probabilities of the listed ranks add up to 1. Named gaps count in the sum, but keep their own.
void NodeScorer::normalizeCandidates(Context& ctx, CandidateState& state) {
  // Candidates past `RankCount` keep the probability 0 they were listed with. A lone candidate
  // gets 1 whatever its cost.
  const std::span<Candidate> candidates = leading(states_.candidates(state), RankCount);
  if (candidates.size() == 1) {
    candidates[0].probability = 1;
    return;
  }
  f32 sum = 0;
  for (Candidate& candidate : candidates) sum += candidate.probability = f32(probabilityOfCost(ctx, candidate.score));
  for (Candidate& candidate : candidates) {
    // A label with 0.6 beside a named gap with 0.2 becomes 0.75, while the gap stays at 0.2. If
    // the sum is 0 nothing is divided.
    if (sum > 0 && !labels_.isNamedGap(candidate.label)) candidate.probability /= sum;
  }
}

// ---- questions beside the search ----

bool NodeScorer::stateWeight(Context& ctx, u32 node, u8 span, f32& weight) {
  if (attachment_.lattice->nodeKind(ctx, node) != NodeKind::Ink) return false;
  const bool isRead = readInk(ctx, node, false);
  // Must follow `readInk`, which sets the stroke count that the measure may use. The weight is
  // written even if reading failed, but for a node that is not ink it is left untouched.
  weight = weightOf(ctx, measureOfInk(span)).scale();
  return isRead;
}

namespace {

/// Whether a group's networks would miss something on ink that has no line and is no node.
bool needsContext(const GroupRuntime& group) {
  constexpr u16 GuideFeatureBits = 0x0F00;
  const GroupModel& model = group.model();
  const auto appends = [](const SubModel& source) { return source.appendRaster || source.appendBoundary; };
  // Inactive groups do not matter. For the others, a guide bit in either set of flags or one
  // source that appends a raster or boundary is enough.
  return group.active && (((model.extractorFlags | model.classifierFlags) & GuideFeatureBits) != 0 ||
                          std::ranges::any_of(model.sources, appends));
}

bool fitStrokes(Context& ctx, const InkCandidateParameters& parameters, const WideSequenceList& ink, u32 first,
                u32 last, PointSequenceList& out) {
  // An empty range succeeds and adds nothing. Past this point `first` is not above `last`, so
  // checking `last` alone covers both.
  if (first > last) return true;
  if (last >= ink.count()) return ctx.fail(ErrorIndexOutOfRange, last);
  // One mapping for the whole range, from the first point of `first` to the last point of `last`,
  // so that the strokes keep their relative size and place.
  const InkMapping mapping(parameters, StrokeExtent({sequenceBegin(ink, first), sequenceEnd(ink, last)}), std::nullopt);
  for (u32 stroke = first; stroke <= last; stroke++) {
    if (!mapping.append(ctx, ink.sequence(stroke), out)) return false;
  }
  return true;
}

}  // namespace

bool NodeScorer::scoreInkRange(Context& ctx, const LabelChoice& choice, const WideSequenceList& ink, u32 first,
                               u32 last, f32& score, f32& confidence) {
  if (std::ranges::any_of(groups_.groups(), needsContext)) {
    // Such ink cannot be judged fairly without its context, so the call succeeds with an even 0.5
    // and runs nothing.
    score = confidence = 0.5f;
    return true;
  }
  PointSequenceList fitted;
  bool computed;
  if (!fitStrokes(ctx, *parameters_, ink, first, last, fitted) ||
      !groups_.computeInkFeatures(ctx, fitted, GroupSet::AllGroups, GroupRuntime::AllSources, {0, 0}, computed)) {
    return false;
  }
  NetworkScores::Verdict verdict;
  // If no features were computed or there are no networks, the verdict keeps its zeros and the
  // call still succeeds.
  if (computed && classIndexLimit_ != LabelNone &&
      (!buildLabelMasks(ctx, choice) || !scores_.judgeInk(ctx, masks_.allowed.data(), verdict))) {
    return false;
  }
  score = verdict.score;
  confidence = attachment_.noCandidateTrim ? 0 : verdict.confidence;
  return true;
}

}  // namespace tavorine
