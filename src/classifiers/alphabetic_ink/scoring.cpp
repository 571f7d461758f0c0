// The labels of a segment: what the networks say, corrected for characters that look alike, as costs and confidences.
#include <cmath>

#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/alphabetic_ink/line_heights.h"
#include "core/maths/fixed_maths.h"

namespace tavorine {

namespace {

constexpr i32 KeptLabelCount = 200;    ///< labels beyond that rank are given up
constexpr i32 AllowedInnerGap = 4096;  ///< between strokes of a character, in 8192ths of the line's height

/// The geometric mean of two network outputs. A network that rules a label out has a say, but no veto.
i32 meanOutput(i32 x, i32 y) {
  i32 product = x * y;
  if (product == 0) product = y >= 4 ? y >> 2 : x >= 4 ? x >> 2 : 0;
  return i32(isqrt(u32(product)));
}

/// Combines the outputs of the groups that there are: within the extractor's side and the classifier's first, then both
/// sides. With three groups the last two go together.
template <class T, class Inner, class Outer>
T combineGroups(const LabelNetworks& networks, const T (&values)[LabelNetworks::GroupCount], Inner inner, Outer outer) {
  const auto [trajectory, raster, runs, shapes] = values;
  const bool hasTrajectory = networks.has(TrajectoryFeatures), hasRaster = networks.has(RasterFeatures);
  const bool hasRuns = networks.has(RunFeatures), hasShapes = networks.has(ShapeGridFeatures);
  if (hasTrajectory && hasRaster && hasShapes && !hasRuns) return outer(inner(shapes, raster), trajectory);
  const T ink = hasTrajectory && hasRaster ? inner(trajectory, raster) : hasTrajectory ? trajectory : raster;
  const T parts = hasRuns && hasShapes ? inner(runs, shapes) : hasRuns ? runs : shapes;
  if (!hasRuns && !hasShapes) return ink;
  return hasTrajectory || hasRaster ? outer(ink, parts) : parts;
}

}  // namespace

// ---- a position ----

bool AlphabeticInkClassifier::scorePosition(Context& ctx, i32 position) {
  const i32 spanCount = spanCountAt(position), readableCount = model_->inputs.features().mostStrokes();
  const bool hasBonds = bool(model_->pairNetwork);
  i32 likelihoods[StrokeBonds::LongestSpan];
  if (hasBonds) bonds_.findLikelihoods(position, {likelihoods, size_t(spanCount)});
  // Unlikely segments need not be classified. The stroke behind has no say: it may be there or come later, and ink has
  // the same costs either way.
  const i32 leastLikelihood = truncateTo<i32>(f64(resource_->probabilityFloor) * OneQ15);
  for (i32 span = 0; span < spanCount; span++) {
    measureSegment(position, span);
    Segment& segment = segmentAt(position, span);
    segment.likelihood = hasBonds ? likelihoods[span] : OneQ15;
    const bool mayBeSkipped = hasBonds && span >= resource_->limitCount;
    segment.isSkipped =
        segment.likelihood == 0 || span >= readableCount || (mayBeSkipped && segment.likelihood <= leastLikelihood);
    if (segment.isSkipped) continue;
    if (!classifySegment(ctx, position, span)) return false;
    scoreSegment(ctx, position, span);
    if (span + 1 == ink_.strokeCount()) scoreAgainstGuide(position, span);
  }
  return true;
}

void AlphabeticInkClassifier::measureSegment(i32 position, i32 span) {
  constexpr f32 PenWidth = 64;
  const Box box = placeOf(position, span);
  Segment& segment = segmentAt(position, span);
  segment.left = box.minX;
  segment.right = box.maxX;
  segment.centre = (box.minY + box.maxY) / 2;
  segment.width = box.maxX - box.minX + PenWidth;
  segment.height = box.maxY - box.minY + PenWidth;
}

bool AlphabeticInkClassifier::classifySegment(Context& ctx, i32 position, i32 span) {
  NetworkInputs& inputs = model_->inputs;
  if (!inputs.readSegment(ctx, ink_.strokes(), u32(position - span), u32(position + 1), extentOf(position, span)) ||
      !model_->networks.evaluate(ctx, inputs.features(), model_->usable.data(), alphabet().reservedLabel1)) {
    return false;
  }
  return !templates_.stage || templates_.stage->computeFeatures(ctx, &inputs.fittedInk(), &templates_.isMeasured);
}

bool AlphabeticInkClassifier::classifyStrokeRange(Context& ctx, i32 position, i32 span, f32*) {
  if (position < 0 || position >= positionCount_ || span < 0 || span > position) {
    return ctx.fail(ErrorIndexOutOfRange, u32(position));
  }
  return buildModel(ctx) && classifySegment(ctx, position, span);
}

// ---- a segment ----

void AlphabeticInkClassifier::scoreSegment(Context& ctx, i32 position, i32 span) {
  Segment& segment = segmentAt(position, span);
  LabelScores& scores = model_->scores;
  readNetworks(ctx);
  adjustLookalikes();
  const Label firstGivenUp = rankLabels(segment);
  storeConfidences(ctx, position, span);
  weighBars(position, span);

  // The corrected scores share what the networks gave.
  if (scores.kept > 0) {
    for (i32& score : scores.of) {
      if (score >= 0) score = i32(scores.total * score / scores.kept);
    }
  }
  const i32 leastScore = firstGivenUp == LabelNone ? 1 : std::max(scores.of[firstGivenUp], 1);
  writeCosts(ctx, position, span, leastScore);
}

/// The share of one output, from all networks.
i32 AlphabeticInkClassifier::networkScore(Context& ctx, Label output) const {
  const LabelNetworks& networks = model_->networks;
  i32 values[LabelNetworks::GroupCount] = {};
  for (u32 group = 0; group < std::size(values); group++) {
    if (networks.has(group)) values[group] = std::clamp(networks.score(ctx, group, output), 0, OneQ15);
  }
  return combineGroups(networks, values, meanOutput, [](i32 x, i32 y) { return i32(isqrt(u32(x * y))); });
}

void AlphabeticInkClassifier::readNetworks(Context& ctx) {
  LabelScores& scores = model_->scores;
  std::ranges::fill(scores.of, -1);
  scores.listed.clear();
  scores.total = scores.kept = 0;
  const Label dashClass = alphabet().dashClass, roundClass = alphabet().roundClass;
  for (const Label output : model_->outputs) {
    const i32 score = networkScore(ctx, output);
    scores.total += score;
    const auto give = [&](Label label) {
      scores.kept += score;
      scores.of[label] = score;
    };
    if (output == dashClass) {
      // One of the bars is enough in the list: they differ in ways that the networks do not see.
      bool isListed = false;
      for (const SpecialLabel bar : {Hyphen, LowLine, BarLeft, BarRight}) {
        if (!isUsable(special_[bar])) continue;
        give(special_[bar]);
        if (!isListed) scores.listed.appendReserved(special_[bar]);
        isListed = true;
      }
    } else if (const Label label = output == roundClass ? special_[Enclosing] : output; isUsable(label)) {
      give(label);
      scores.listed.appendReserved(label);
    }
  }
}

void AlphabeticInkClassifier::adjustLookalikes() {
  LabelScores& scores = model_->scores;
  if (const Label enclosing = special_[Enclosing]; isUsable(enclosing)) {
    for (const SpecialLabel round : {SmallO, CapitalO, Zero}) {
      if (special_[round] != LabelNone) scores.of[enclosing] += scores.of[special_[round]];
    }
  }
  for (u32 group = 0; group < resource_->groupCount(); group++) {
    const u16* const bounds = &resource_->groupOffsets[group];
    const std::span members = resource_->groupMembers.all().subspan(bounds[0], size_t(bounds[1] - bounds[0]));
    i32 sum = 0, best = 0;
    for (const Label label : members) {
      if (!isUsable(label)) continue;
      sum += scores.of[label];
      best = std::max(best, scores.of[label]);
    }
    if (sum == 0) continue;
    for (const Label label : members) {
      if (isUsable(label)) scores.change(label, 0.667 * scores.of[label] + 0.333 * best);
    }
  }
}

/// Gives the best of those that are given up, if any.
Label AlphabeticInkClassifier::rankLabels(Segment& segment) {
  const LabelScores& scores = model_->scores;
  const auto isBetter = [&](Label a, Label b) {
    return scores.of[a] != scores.of[b] ? scores.of[a] > scores.of[b] : a < b;
  };
  Label *const begin = model_->scores.listed.begin(), *end = model_->scores.listed.end();
  Label firstGivenUp = LabelNone;
  const bool prunes = !(pipeline->steppingSetting[StepOptions] & StepOptionNoPruning);
  if (prunes && end - begin > KeptLabelCount) {
    std::nth_element(begin, begin + KeptLabelCount, end, isBetter);
    end = begin + KeptLabelCount;
    firstGivenUp = *end;
  }
  const i64 rankCount = std::min<i64>(end - begin, RankCount);
  std::partial_sort(begin, begin + rankCount, end, isBetter);
  std::fill(std::copy_n(begin, rankCount, segment.ranked), std::end(segment.ranked), LabelNone);
  return firstGivenUp;
}

/// Strokes tell the direction of a bar, and a low line is rarer than a hyphen.
void AlphabeticInkClassifier::weighBars(i32 position, i32 span) {
  LabelScores& scores = model_->scores;
  if (isUsable(special_[BarLeft]) && isUsable(special_[BarRight])) {
    f64 leftward = 0, rightward = 0;
    for (i32 stroke = position - span; stroke <= position; stroke++) {
      leftward += f64(strokes_[u32(stroke)].leftward);
      rightward += f64(strokes_[u32(stroke)].rightward);
    }
    const f64 length = leftward + rightward;
    const f64 leftShare = length == 0 ? 0.5 : leftward / length;
    scores.change(special_[BarLeft], scores.of[special_[BarLeft]] * leftShare / 0.9);
    scores.change(special_[BarRight], scores.of[special_[BarRight]] * (1 - leftShare) / 0.9);
  }
  if (const Label lowLine = special_[LowLine]; isUsable(lowLine)) scores.change(lowLine, scores.of[lowLine] * 0.99);
}

// ---- what is kept of a segment ----

/// The output stages tell how much the best labels can be trusted.
void AlphabeticInkClassifier::storeConfidences(Context& ctx, i32 position, i32 span) {
  const u32 valueCount = layout_.valueCount;
  if (valueCount == 0) return;
  LabelNetworks& networks = model_->networks;
  f32* const values = &confidences_[confidenceIndex(position, span)];
  std::fill_n(values, valueCount * RankCount, 0.0f);
  for (u32 rank = 0; rank < RankCount; rank++) {
    const Label label = segmentAt(position, span).ranked[rank];
    if (label == LabelNone) return;
    const Label source = outputOf(label);
    f32 groups[LabelNetworks::GroupCount] = {};
    u32 network = 0;
    for (u32 group = 0; group < std::size(groups); group++) {
      if (!networks.has(group)) continue;
      const f32 value = source < resource_->outputCount ? networks.stageScore(ctx, group, source) : 1.0f;
      if (keepsNetworkValues()) {
        values[network * RankCount + rank] = value;
      } else {
        groups[group] = logisticCalibrate(ctx, resource_->calibration, label, network, value);
      }
      network++;
    }
    if (keepsNetworkValues()) continue;
    const auto mean = [&](f32 x, f32 y) { return f32(ctx.maths->hostSqrt(f64(x) * f64(y))); };
    const f32 confidence = combineGroups(networks, groups, mean, mean);
    values[rank] = source < resource_->outputCount ? std::min(confidence, 1.0f) : 1.0f;
  }
}

/// The output that stands for a label.
Label AlphabeticInkClassifier::outputOf(Label label) const {
  const bool isBar = label == special_[Hyphen] || label == special_[LowLine] || label == special_[BarLeft] ||
                     label == special_[BarRight];
  const Label shared = isBar ? alphabet().dashClass : label == special_[Enclosing] ? alphabet().roundClass : LabelNone;
  return shared == LabelNone ? label : shared;
}

void AlphabeticInkClassifier::writeCosts(Context& ctx, i32 position, i32 span, i32 leastScore) {
  const Model& model = *model_;
  const Segment& segment = segmentAt(position, span);
  const u32 labelCount = layout_.labelCount;
  const size_t begin = costIndex(position, span);
  const std::span costs(&costs_[begin], labelCount);
  const std::span probabilities(&probabilities_[begin], labelCount);

  i64 gapCosts[CompactModel512::MaximumShapeCount + 1] = {};
  addInnerGaps(position, span, gapCosts);
  const i64 likelihoodCost = -fixedLog(segment.likelihood);
  const f32 total = f32(model.scores.total);
  f64 exampleTotal = 0;
  for (u32 label = 0; label < labelCount; label++) {
    costs[label] = CostImpossible;
    probabilities[label] = 0;
    const i32 score = model.scores.of[label];
    if (score < 1 || !model.usable[label]) continue;
    probabilities[label] = f32(score) / total;
    if (score < leastScore) continue;
    const i64 gapCost = gapCosts[model.shapesOf[label].primary];
    i64 cost = i64(span + 1) * -fixedLog(score) + likelihoodCost + gapCost;
    if (cost >= CostImpossible) continue;
    if (templates_.isMeasured) {
      const i64 distance = exampleDistance(ctx, Label(label), score);
      probabilities[label] = 0;
      if (distance >= 0) {
        cost += i64(span + 1) * 8 * (distance - 10000);
        probabilities[label] = f32(ctx.maths->hostExp(f64(gapCost - cost) / ((span + 1) * CostUnit)));
        exampleTotal += f64(probabilities[label]);
      }
    }
    costs[label] = Cost(std::clamp<i64>(cost, CostLowest, CostImpossible));
  }
  if (exampleTotal != 0) {
    for (f32& probability : probabilities) probability = f32(f64(probability) / exampleTotal);
  }
}

/// Gaps between the strokes of a character, for each shape by the height that a line would have. Labels without a shape
/// may have any.
void AlphabeticInkClassifier::addInnerGaps(i32 position, i32 span, std::span<i64> gapCosts) const {
  for (i32 rest = 0; rest < span; rest++) {
    const f32 gap = segmentAt(position, rest).left - segmentAt(position - 1 - rest, span - 1 - rest).right;
    if (!(gap > 0)) continue;
    for (u32 shape = 0; shape < model_->noShape(); shape++) {
      const f32 lineHeight = segmentAt(position, span).lineHeight(model_->references[shape]);
      gapCosts[shape] += 10 * std::max<i64>(0, truncateTo<i32>(f64(gap) * 8192 / f64(lineHeight)) - AllowedInnerGap);
    }
  }
}

/// From the stored examples of a label, -1 when they have no say.
i64 AlphabeticInkClassifier::exampleDistance(Context& ctx, Label label, i32 score) {
  constexpr i32 LeastScore = 4;
  const Label key = templates_.keys[label];
  if (key == LabelNone || score < LeastScore) return -1;
  return u32(templates_.stage->bestDistance(ctx, templates_.table->entries()[key]));
}

/// When all ink is one character, its size and place on the guide tell "o" from "O" and a comma from an apostrophe.
void AlphabeticInkClassifier::scoreAgainstGuide(i32 position, i32 span) {
  const WritingGuide& guide = ink_.groupOf(position).guide;
  const bool isUseful = guide.isGiven && guide.height > 0;
  guideCosts_.span = isUseful ? span : -1;
  if (!isUseful) return;
  const Box box = extentOf(position, span).bounds();
  const f32 lineHeight = 64 * guide.height;
  const f32 centre = inLineHeights(32 * (box.minY + box.maxY) - 64 * guide.baseline, lineHeight);
  const f32 height = inLineHeights(64 * (box.maxY - box.minY), lineHeight);
  const auto costOf = [&](const Reference& shape) {
    return i64(truncateTo<i32>(3 * std::abs(height - f32(shape.height)))) +
           truncateTo<i32>(std::abs(centre - shape.centre()));
  };
  const Model& model = *model_;
  for (u32 label = 0; label < layout_.labelCount; label++) {
    Cost& result = guideCosts_.costs[label];
    result = 0;
    const auto [primary, secondary] = model.shapesOf[label];
    if (!model.usable[label] || primary == model.noShape()) continue;
    const Reference& shape = model.references[primary];
    i64 cost = costOf(shape);
    if (label == special_[FullStop]) {
      const f32 width = 64 * (box.maxX - box.minX);
      cost += truncateTo<i32>(3 * std::abs(width / orOne(lineHeight - f32(shape.height))));
    }
    if (secondary != model.noShape()) cost = std::min(cost, costOf(model.references[secondary]));
    result = Cost(std::min<i64>(cost * 128, CostImpossible));
  }
}

}  // namespace tavorine
