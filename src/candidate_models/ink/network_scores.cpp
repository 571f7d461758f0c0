/*
 * Turns the outputs of the groups' networks into label costs and confidences. A run goes through
 * `preselectClasses`, which sets the output masks, then `runGroupNetworks`, then `readOutNetworks`
 * and the confidence methods, which read what the networks still hold from that run. There are two
 * sets of outputs, the first for the allowed classes and the second for the wanted ones.
 * `judgeInk` stands apart: it runs the networks itself under a mask of its own and so overwrites
 * the outputs of a run.
 */
#include "candidate_models/ink/network_scores.h"

#include "candidate_models/ink/cost_table.h"
#include "core/maths/fixed_maths.h"
#include "engines/networks/fixed_point_mlp.h"

namespace tavorine {

namespace {

/// Of a Q15 probability; at most `CostFloor`.
Cost costOfOutput(i32 output) {
  // 0 has no logarithm, so output 0 counts as 1 and costs the same.
  return -fixedLog(std::max(1, output));
}

bool hasSecondOutputs(const NeuralNetwork& network) {
  return network.has(&NeuralNetwork::Methods::evaluateSoftmaxTwoMasks);
}

template <class Output>
void addWeightedCosts(std::span<const u8> mask, f32 weight, Output output, Cost* costs) {
  // Output 0 of a network is no class, so class c is read from output c + 1. Masked classes keep
  // the value they had, and the caller must not take it for a cost.
  for (u32 c = 0; c < mask.size(); c++) {
    if (!mask[c]) continue;
    const Cost cost = costOfOutput(output(c + 1));
    // Weight 1 skips the way through f32, which cannot hold every large integer exactly. With
    // weight 0.5 a cost of 301 adds 150.
    costs[c] = clampTo<Cost>(i64(costs[c]) + (weight == 1 ? cost : truncateTo<Cost>(f64(f32(cost) * weight))));
  }
}

Cost dividedCost(Cost sum, f32 totalWeight) {
  // The usual weights 1 and 2 stay in whole numbers: 901 at weight 2 gives 450. Weight 0 means
  // that no source had a say, and it is caught before the division.
  if (totalWeight == 1) return cappedCost(sum);
  if (totalWeight == 2) return cappedCost(sum >> 1);
  return totalWeight == 0 ? CostImpossible : cappedCost(truncateTo<Cost>(f64(f32(sum) * (1 / totalWeight))));
}

/// The confidence of a log score, for models that cannot calibrate each of their many classes.
f32 confidenceOfLogScore(Context& ctx, f32 score) {
  constexpr f64 Slope = 0.575, Offset = 13.9;
  // A logistic curve: a score of 13.9 gives 0.5, 20 about 0.97 and 10 about 0.10.
  const f64 odds = ctx.maths->hostExp(-Slope * (f64(score) - Offset));
  // For very low scores the exponential grows past what f32 holds, or to infinity; the confidence
  // is then plainly 0.
  return odds >= f64(std::numeric_limits<f32>::max()) ? 0 : f32(1 / (1 + odds));
}

}  // namespace

bool NetworkScores::init(Context& ctx, const InkCandidateParameters& parameters, GroupSet& groups,
                         const HostAlphabet& alphabet, const SpecialLabels& labels, u32 classCount,
                         const CandidateModelAttachment& attachment) {
  // Only pointers are kept, so these objects must outlive this one and stay where they are.
  parameters_ = &parameters;
  groups_ = &groups;
  alphabet_ = &alphabet;
  labels_ = &labels;
  classCount_ = classCount;
  // That there are label sets also matters for `preselectClasses`, which divides by their count.
  preselects_ = groups.anyClassNetwork() && !attachment.noClassPreselection && !parameters.labelSets.empty();
  classHeapSize_ = attachment.classHeapSize;

  const auto isClass = [&](Label label) { return label < classCount; };
  const auto isClassOrNone = [&](Label label) { return label == LabelNone || isClass(label); };
  const auto hasOnlyClasses = [&](const LabelSet& set) { return std::ranges::all_of(set.labels, isClass); };
  // The rest of the code indexes masks and costs by junk class, gap class and set labels without
  // testing again, so stored data that points beyond the classes is refused here.
  if (classCount > labels.labelCount || !isClassOrNone(labels.junkClass) || !isClassOrNone(labels.gapClass) ||
      (groups.anyClassNetwork() && !std::ranges::all_of(parameters.labelSets, hasOnlyClasses))) {
    return ctx.fail(ErrorBadFormat, &alphabet);
  }
  // `keepBestLabelSets` cannot report a failure, so its memory is reserved here for all sets.
  return outputs_.init(ctx, classCount) && (!preselects_ || bestSets_.reserve(ctx, parameters.labelSets.count()));
}

// ---- running ----

/// A network that cannot normalise, because nothing is selected, leaves nothing that is read.
void NetworkScores::runSourceNetwork(Context& ctx, NeuralNetwork& network, bool plainRun, const u8* mask,
                                     const u8* wanted) const {
  // Without `noRasterNet` the mask is not passed on. The second set of outputs is then not run
  // either, as that case needs both masks.
  if (!parameters_->noRasterNet) mask = nullptr;
  // A gap class goes before the second mask. A plain run skips it, because the outputs of a class
  // network stand for label sets and the gap's number would mean nothing there.
  if (labels_->gapClass != LabelNone && !plainRun) {
    network.evaluateSoftmaxSplitMasked(ctx, labels_->gapClass, mask);
  } else if (mask && wanted && hasSecondOutputs(network)) {
    network.evaluateSoftmaxTwoMasks(ctx, mask, wanted);
  } else {
    network.evaluateSoftmaxMasked(ctx, mask);
  }
  const Label junk = labels_->junkClass;
  // The junk class is named only if the network has an output for it; -1 stands for none.
  network.applyPriorsMasked(ctx, mask, junk + 1u < network.shape().outputCount ? junk : -1);
}

void NetworkScores::runGroupNetworks(Context& ctx, bool withSecondOutputs) {
  // Null for the second mask keeps the networks to a single set of outputs.
  groups_->forEachVotingSource([&](SubModelRuntime& source) {
    runSourceNetwork(ctx, *source.netB, false, outputs_.allowed.data(),
                     withSecondOutputs ? outputs_.wanted.data() : nullptr);
  });
}

// ---- choosing classes ----

void NetworkScores::preselectClasses(Context& ctx, const LabelMasks& labels) {
  // A mask that is no larger than the chosen sets would be is not worth narrowing.
  const auto start = [&](const Array<u8>& mask, Array<u8>& outputs) {
    std::copy_n(mask.begin(), classCount_, outputs.begin());
    // With 3000 classes, 100 label sets and a `classHeapSize_` of 10 the limit is 300, and a mask
    // of 300 classes or fewer stays as it is.
    const bool restricts = preselects_ && classCount_ - u32(std::ranges::count(outputs, 0)) >
                                              classCount_ * classHeapSize_ / parameters_->labelSets.count();
    if (restricts) std::ranges::fill(outputs, u8(0));
    return restricts;
  };
  const bool restrictsAllowed = start(labels.allowed, outputs_.allowed);
  const bool restrictsWanted = start(labels.wanted, outputs_.wanted);
  if (!restrictsAllowed && !restrictsWanted) return;

  keepBestLabelSets(ctx);
  // Copies from the given masks and does not set 1, so narrowing cannot let in a label that they
  // exclude.
  const auto keep = [&](u32 label) {
    outputs_.allowed[label] = labels.allowed[label];
    outputs_.wanted[label] = labels.wanted[label];
  };
  for (const RankedSet& set : bestSets_) std::ranges::for_each(parameters_->labelSets[set.index].labels, keep);
  // The alphabet's two ranges stay in whichever sets have won, but not when no set was seen at
  // all. `init` has not checked them, hence the test against the class count.
  if (!bestSets_.empty()) {
    for (const Label* range : {alphabet_->labelRangeA, alphabet_->labelRangeB}) {
      for (u32 label = range[0]; label <= range[1] && label < classCount_; label++) keep(label);
    }
  }
  // Reached only when `wanted` alone was narrowed; it then takes in every allowed class, whether a
  // chosen set holds it or not.
  if (!restrictsAllowed) {
    for (u32 c = 0; c < classCount_; c++) outputs_.wanted[c] |= outputs_.allowed[c];
  }
  // Gap and junk class come back after the narrowing, because `runSourceNetwork` names both to the
  // networks and no label set need contain them.
  outputs_.admit(labels_->gapClass);
  outputs_.admit(labels_->junkClass);
}

/// One more than `classHeapSize_`, of those that some class network has seen anything of. Of equal ones the later.
void NetworkScores::keepBestLabelSets(Context& ctx) {
  bestSets_.resizeForOverwriteReserved(parameters_->labelSets.count());
  // The resize leaves the entries unset, so each needs its cost and index before anything is
  // added.
  for (u32 i = 0; i < bestSets_.count(); i++) bestSets_[i] = {0, i};
  Cost nothingSeen = 0;
  groups_->forEachSource([&](SubModelRuntime& source) {
    if (!source.netA) return;
    runSourceNetwork(ctx, *source.netA, true, nullptr, nullptr);
    for (RankedSet& set : bestSets_) set.cost += costOfOutput(source.netA->getOutputQ15(ctx, set.index + 1));
    // Grows by the price of a zero output per class network. With two networks a set at zero in
    // both reaches 2 * `CostFloor` and is dropped, while one that either network has seen stays
    // below. Without class networks both sides are 0 and no set remains.
    nothingSeen += CostFloor;
  });
  RankedSet* const end = std::remove_if(bestSets_.begin(), bestSets_.end(), [&](const RankedSet& set) {
    return set.cost >= nothingSeen || set.cost > CostImpossible;
  });
  const u32 count = std::min(u32(end - bestSets_.begin()), classHeapSize_ + 1);
  // The best sets only have to stand in front, in no order, so no full sort is needed. Comparing
  // the index on equal costs makes the choice the same each time.
  std::nth_element(bestSets_.begin(), bestSets_.begin() + count, end, [](const RankedSet& a, const RankedSet& b) {
    return a.cost != b.cost ? a.cost < b.cost : a.index > b.index;
  });
  bestSets_.truncate(count);
}

// ---- costs ----

bool NetworkScores::readOutNetworks(Context& ctx, OutputSet which, std::span<Cost> costs) const {
  const u8* mask = (which == OutputSet::First ? outputs_.allowed : outputs_.wanted).data();
  std::fill_n(costs.begin(), classCount_, 0);
  const f32 totalWeight = addSourceCosts(ctx, which, mask, costs.data());
  // Has to come before the division, since it works on the weighted sums.
  if (parameters_->pairAdjustOn && !adjustCasePair(ctx, mask, totalWeight, costs.data())) return false;
  // Masked classes hold no real sum, so they are made impossible here, like the labels beyond the
  // classes on the next line.
  for (u32 c = 0; c < classCount_; c++) costs[c] = mask[c] ? dividedCost(costs[c], totalWeight) : CostImpossible;
  std::fill(costs.begin() + classCount_, costs.end(), CostImpossible);
  // Junk takes part in the softmax and draws probability to itself, but is never offered as a
  // label.
  if (labels_->junkClass != LabelNone) costs[labels_->junkClass] = CostImpossible;
  return true;
}

/// Gives the sum of the weights.
f32 NetworkScores::addSourceCosts(Context& ctx, OutputSet which, const u8* mask, Cost* costs) const {
  f32 totalWeight = 0;
  groups_->forEachVotingSource([&](const SubModelRuntime& source) {
    const f32 weight = groups_->weightOf(source);
    totalWeight += weight;
    const auto add = [&](auto output) { addWeightedCosts({mask, classCount_}, weight, output, costs); };
    const NeuralNetwork& network = *source.netB;
    // Comparing the tables is the type test that makes the cast below valid. In the other networks
    // a class that is wanted but not allowed counts as output 0, the highest cost.
    if (network.methodTable != &FixedPointMlp::table.object) {
      // It has one set of outputs, and there only the allowed ones are of this ink.
      return add([&](u32 j) { return outputs_.allowed[j - 1] ? network.getOutputQ15(ctx, j) : 0; });
    }
    const auto& fixed = static_cast<const FixedPointMlp&>(network);
    if (which == OutputSet::First) return add([&](u32 j) { return fixed.getOutputQ15(ctx, j); });
    add([&](u32 j) { return fixed.getSecondOutputQ15(ctx, j); });
  });
  return totalWeight;
}

/// Shape alone hardly tells the case of some letters, so the best letter's other case must stay within reach.
bool NetworkScores::adjustCasePair(Context& ctx, const u8* mask, f32 totalWeight, Cost* costs) const {
  Label best = LabelNone;
  Cost least = CostImpossible;
  for (u32 c = 0; c < classCount_; c++) {
    // Junk and gap are no letters and have no other case. Of equal costs the lower class wins.
    if (!mask[c] || c == labels_->junkClass || c == labels_->gapClass || costs[c] >= least) continue;
    best = Label(c);
    least = costs[c];
  }
  // True here only means that there is nothing to adjust; false is kept for a failed lookup.
  if (best == LabelNone || !alphabet_->labelTest(ctx, best)) return true;
  Label cases[3];
  if (!alphabet_->labelPairOf(ctx, best, 0, cases)) return false;
  const Label lower = cases[0], upper = cases[1];
  if (lower >= classCount_ || upper >= classCount_ || !mask[lower] || !mask[upper]) return true;
  const auto pullTowards = [&](Label leader, Label follower, f32 distance) {
    // The sums are not yet divided, so the distance is scaled by the total weight. With weight 2
    // and distance 0.5 the follower may lie one `CostUnit` above the leader, which the later
    // division turns into the half that was meant.
    const i64 reach = i64(costs[leader]) + roundTo<Cost>(f64(totalWeight * distance * CostUnit));
    if (reach >= costs[follower]) return false;
    costs[follower] = clampTo<Cost>(reach);
    return true;
  };
  // At most one of the two is lowered: the lower case pulls first, and only if the upper case was
  // already in reach is the opposite tried.
  if (!pullTowards(lower, upper, parameters_->pairCostSecond)) pullTowards(upper, lower, parameters_->pairCostFirst);
  return true;
}

// ---- confidences ----

f32 NetworkScores::detailOf(Context& ctx, const SubModelRuntime& source, OutputSet which, Label networkClass,
                            bool asLogScore) const {
  const u32 output = networkClass + 1u;
  // `netC` takes precedence where there is one and is evaluated for this one output on demand. Its
  // value is the same for both output sets, and a failed evaluation counts as 0.
  if (source.netC) return source.netC->evaluateOutput(ctx, i32(output)) ? source.netC->getOutputF32(ctx, output) : 0;
  const NeuralNetwork& network = *source.netB;
  if (which == OutputSet::Second) {
    if (hasSecondOutputs(network)) {
      return asLogScore ? network.getSecondOutputLogProb(ctx, output) : network.getSecondOutputF32(ctx, output);
    }
    // Without second outputs the first set is read instead, and there a class that was not allowed
    // has no value.
    if (!outputs_.allowed[networkClass]) return 0;
  }
  return asLogScore ? network.getOutputLogProb(ctx, output) : network.getOutputF32(ctx, output);
}

f32 NetworkScores::calibrate(Context& ctx, Label networkClass, u32 network, f32 value) const {
  // `network` is the running number among the sources that have a detail, not the number of the
  // source.
  return parameters_->calibrationKind == InkCandidateParameters::WeightCalibration
             ? signedLogisticCalibrate(ctx, parameters_->weightCalibration, networkClass, network, value)
             : logisticCalibrate(ctx, parameters_->pairCalibration, networkClass, network, value);
}

void NetworkScores::writeRawDetails(Context& ctx, OutputSet which, Label networkClass, std::span<f32> details) const {
  if (networkClass >= classCount_) return;
  u32 count = 0;
  groups_->forEachSource([&](const SubModelRuntime& source) {
    // Sources without detail leave no hole: if the first of three has none, the other two fill
    // `details[0]` and `details[1]`. The caller's span must have room for all that have one.
    if (hasDetail(source)) details[count++] = detailOf(ctx, source, which, networkClass, groups_->anyClassNetwork());
  });
}

f32 NetworkScores::confidenceOf(Context& ctx, OutputSet which, Label networkClass) const {
  if (networkClass >= classCount_) return 0;
  const bool asLogScore = groups_->anyClassNetwork();
  f32 sum = 0;
  u32 count = 0;
  groups_->forEachSource([&](const SubModelRuntime& source) {
    if (!hasDetail(source)) return;
    const f32 value = detailOf(ctx, source, which, networkClass, asLogScore);
    sum += asLogScore ? confidenceOfLogScore(ctx, value) : calibrate(ctx, networkClass, count, value);
    count++;
  });
  // With no source to ask, nothing speaks against the class and the answer is 1. Otherwise it is
  // the mean, held to at most 1.
  return count == 0 ? 1 : std::min(sum / f32(count), 1.0f);
}

// ---- ink as a whole ----

bool NetworkScores::judgeInk(Context& ctx, const u8* allowed, Verdict& verdict) {
  verdict = {};
  Array<Cost> costs;
  if (!costs.assign(ctx, classCount_, 0)) return false;
  u32 networkCount = 0;
  groups_->forEachSource([&](SubModelRuntime& source) {
    // Every source counts here with weight 1, not only the voting ones with their own weights.
    runSourceNetwork(ctx, *source.netB, false, allowed, nullptr);
    const auto output = [&](u32 j) { return source.netB->getOutputQ15(ctx, j); };
    addWeightedCosts({allowed, classCount_}, 1, output, costs.data());
    networkCount++;
  });
  if (networkCount == 0) return true;

  Label best = LabelNone;
  // Starts above `CostImpossible`, so a best class is found even when all are very dear. Unlike in
  // `adjustCasePair`, the gap class may win.
  Cost least = INT32_MAX;
  for (u32 c = 0; c < classCount_; c++) {
    if (!allowed[c] || c == labels_->junkClass || costs[c] >= least) continue;
    best = Label(c);
    least = costs[c];
  }
  // The mean cost per network, turned back into a probability: two networks with a sum of 2 *
  // `CostUnit` give exp(-1), about 0.37.
  verdict.score = f32(ctx.maths->hostExp(f64(-f32(least) / f32(networkCount * CostUnit))));
  if (best == LabelNone) return true;

  u32 count = 0;
  groups_->forEachSource([&](const SubModelRuntime& source) {
    if (!hasDetail(source)) return;
    // Always the calibrated value, also where `confidenceOf` would use the log score.
    verdict.confidence += calibrate(ctx, best, count++, detailOf(ctx, source, OutputSet::First, best, false));
  });
  if (count != 0) verdict.confidence = std::min(verdict.confidence / f32(count), 1.0f);
  return true;
}

}  // namespace tavorine
