// The labels of a segment: what the networks say, corrected for characters that look alike, as costs and confidences.
#include <cmath>

#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/alphabetic_ink/line_heights.h"
#include "classifiers/common/alphabetic_scores.h"
#include "classifiers/common/pen_travel.h"
#include "core/maths/fixed_maths.h"

namespace tavorine {

using enum SpecialLabel;

namespace {

/// A power of two that `RankCount` of the scores reach, as high as can be. Where there is none, the lowest number.
i32 leastScoreOfBest(std::span<const Label> labels, const Array<i32>& scores) {
  u32 counts[32] = {};  // by the number of bits
  for (const Label label : labels) counts[std::bit_width(u32(std::max(scores[label], 0)))]++;
  for (u32 bits = 31, count = 0; bits > 0; bits--) {
    count += counts[bits];
    if (count >= RankCount) return 1 << (bits - 1);
  }
  return INT32_MIN;
}

/// Writes the best labels, of equal ones the lower first, and spoils the list. Sorting is slow by its mispredicted
/// branches, so most labels are sifted out without one, and the few others are inserted as plain numbers.
void findBest(std::span<Label> labels, const Array<i32>& scores, std::span<Label> ranked) {
  const i32 leastScore = leastScoreOfBest(labels, scores);
  size_t left = 0;
  for (const Label label : labels) {
    labels[left] = label;
    left += scores[label] >= leastScore;
  }
  i64 best[RankCount];
  u32 count = 0;
  for (const Label label : labels.first(left)) {
    const i64 key = i64(scores[label]) << 16 | Label(~label);
    if (count == RankCount && key <= best[count - 1]) continue;
    u32 place = count < RankCount ? count++ : count - 1;
    for (; place > 0 && best[place - 1] < key; place--) best[place] = best[place - 1];
    best[place] = key;
  }
  for (u32 rank = 0; rank < count; rank++) ranked[rank] = Label(~best[rank]);
}

}  // namespace

// ---- a position ----

/// `end` is that of the step.
bool AlphabeticInkClassifier::scorePosition(Context& ctx, i32 position, i32 end) {
  const i32 spanCount = scores_.spanCountAt(position), readableCount = model_->inputs.features().mostStrokes();
  const bool hasBonds = bool(model_->pairNetwork);
  i32 likelihoods[StrokeBonds::LongestSpan];
  if (hasBonds) bonds_.findLikelihoods(position, {likelihoods, size_t(spanCount)});
  // A segment need not be classified when it is unlikely to be a character and to end here, as far as that is known.
  const i32 splitBehind = hasBonds && position + 1 < end ? bonds_.split(position + 1) : OneQ15;
  const i32 threshold = truncateTo<i32>(f64(resource().probabilityFloor) * OneQ15 * OneQ15 + 0.5);
  for (i32 span = 0; span < spanCount; span++) {
    measureSegment(position, span);
    const i32 likelihood = hasBonds ? likelihoods[span] : OneQ15;
    const bool isUnlikely = hasBonds && span >= resource().limitCount && likelihood * splitBehind <= threshold;
    if (isUnlikely || span >= readableCount) {
      scores_.giveUp(position, span);
      continue;
    }
    if (!classifySegment(ctx, position, span)) return false;
    scoreSegment(ctx, position, span, likelihood);
    if (span + 1 == ink_.strokeCount()) scoreAgainstGuide(position, span);
  }
  return true;
}

void AlphabeticInkClassifier::measureSegment(i32 position, i32 span) {
  constexpr f32 PenWidth = 64;
  const Box box = placeOf(position, span);
  Segment& segment = segments_.at(position, span);
  segment.left = box.minX;
  segment.right = box.maxX;
  segment.centre = (box.minY + box.maxY) / 2;
  segment.width = box.maxX - box.minX + PenWidth;
  segment.height = box.maxY - box.minY + PenWidth;
}

bool AlphabeticInkClassifier::classifySegment(Context& ctx, i32 position, i32 span) {
  NetworkInputs& inputs = model_->inputs;
  if (!inputs.readSegment(ctx, ink_.strokes(), u32(position - span), u32(position + 1), extentOf(position, span))) {
    return false;
  }
  model_->networks.evaluate(ctx, inputs.features(), labels_.usable().data(), alphabet().reservedLabel1);
  return templates_.measure(ctx, inputs.features().fittedInk());
}

bool AlphabeticInkClassifier::classifyStrokeRange(Context& ctx, i32 position, i32 span, f32*) {
  if (position < 0 || position >= scores_.positionCount() || span < 0 || span > position) {
    return ctx.fail(ErrorIndexOutOfRange, u32(position));
  }
  return buildModel(ctx) && classifySegment(ctx, position, span);
}

// ---- a segment ----

void AlphabeticInkClassifier::scoreSegment(Context& ctx, i32 position, i32 span, i32 likelihood) {
  const ScoreTable::Rows rows = scores_.fill(position, span);
  LabelScores& scores = model_->scores;
  readNetworks(ctx);
  adjustLookalikes();
  const Label firstGivenUp = rankLabels(rows);
  writeStageConfidences(ctx, rows, model_->networks, resource(), labels_, true, keepsNetworkValues());
  weighBars(ctx, position, span);

  // The corrected scores share what the networks gave.
  if (scores.kept > 0) {
    for (i32& score : scores.of) {
      if (score >= 0) score = clampTo<i32>(scores.total * score / scores.kept);
    }
  }
  const i32 leastScore = firstGivenUp == LabelNone ? 1 : std::max(scores.of[firstGivenUp], 1);
  if (likelihood > 0) writeCosts(ctx, rows, position, span, likelihood, leastScore);
}

void AlphabeticInkClassifier::readNetworks(Context& ctx) {
  constexpr ZeroRule zeroRule = {.leastStandIn = 4, .whenAlone = 0};
  LabelScores& scores = model_->scores;
  std::ranges::fill(scores.of, -1);
  scores.listed.clear();
  scores.total = scores.kept = 0;
  const Label dashClass = alphabet().dashClass, roundClass = alphabet().roundClass;
  meanScores(ctx, model_->networks, model_->outputs, zeroRule, model_->outputScores.data());
  for (u32 i = 0; const Label output : model_->outputs) {
    const i32 score = model_->outputScores[i++];
    scores.total += score;
    const auto give = [&](Label label, bool isListed) {
      scores.kept += score;
      scores.of[label] = score;
      if (isListed) scores.listed.appendReserved(label);
    };
    if (output == dashClass) {
      forEachUsableBar(labels_, give);
    } else if (const Label label = output == roundClass ? labels_[Enclosing] : output; labels_.isUsable(label)) {
      give(label, true);
    }
  }
}

void AlphabeticInkClassifier::adjustLookalikes() {
  LabelScores& scores = model_->scores;
  if (labels_.isUsable(Enclosing)) {
    for (const SpecialLabel round : {SmallO, CapitalO, Zero}) {
      if (labels_[round] != LabelNone) scores.of[labels_[Enclosing]] += scores.of[labels_[round]];
    }
  }
  poolLookalikes(*resource_, labels_, scores.of, [&](Label label, f64 score) { scores.change(label, score); });
}

/// Gives the best of those that are given up, if any.
Label AlphabeticInkClassifier::rankLabels(const ScoreTable::Rows& rows) {
  const LabelScores& scores = model_->scores;
  const auto isBetter = [&](Label a, Label b) {
    return scores.of[a] != scores.of[b] ? scores.of[a] > scores.of[b] : a < b;
  };
  Label *const begin = model_->scores.listed.begin(), *end = model_->scores.listed.end();
  Label firstGivenUp = LabelNone;
  if (prunes() && scores.listed.count() > KeptLabelCount) {
    std::nth_element(begin, begin + KeptLabelCount, end, isBetter);
    end = begin + KeptLabelCount;
    firstGivenUp = *end;
  }
  findBest({begin, end}, scores.of, rows.ranked);
  return firstGivenUp;
}

void AlphabeticInkClassifier::weighBars(Context& ctx, i32 position, i32 span) {
  LabelScores& scores = model_->scores;
  const auto weigh = [&](SpecialLabel bar, f64 share, f64 usual) {
    scores.change(labels_[bar], scores.of[labels_[bar]] * share / usual);
  };
  if (labels_.isUsable(BarLeft) && labels_.isUsable(BarRight)) {
    const PenTravel travel(ctx, ink_.strokes(), u32(position - span), u32(position + 1));
    weigh(BarLeft, travel.leftShare(), PenTravel::UsualShare);
    weigh(BarRight, travel.rightShare(), PenTravel::UsualShare);
  }
  if (labels_.isUsable(LowLine)) weigh(LowLine, LowLineShare, 1);
}

// ---- what is kept of a segment ----

void AlphabeticInkClassifier::writeCosts(Context& ctx, const ScoreTable::Rows& rows, i32 position, i32 span,
                                         i32 likelihood, i32 leastScore) {
  // Examples have a say from this score on. One at the usual distance changes nothing.
  constexpr i32 LeastComparedScore = 4, UsualDistance = 10000, CostOfDistance = 8;
  const Model& model = *model_;
  i64 gapCosts[CompactModel512::MaximumShapeCount + 1] = {};
  addInnerGaps(position, span, gapCosts);
  const i64 strokeCount = span + 1, likelihoodCost = -fixedLog(likelihood);
  const f32 total = f32(model.scores.total);
  f64 exampleTotal = 0;
  for (Label label = 0; label < labels_.count(); label++) {
    const i32 score = model.scores.of[label];
    if (score < 1 || !labels_.isUsable(label)) continue;
    f32& probability = rows.probabilities[label];
    probability = f32(score) / total;
    if (score < leastScore) continue;
    const i64 gapCost = gapCosts[model.shapesOf[label].primary];
    i64 cost = strokeCount * -fixedLog(score) + likelihoodCost + gapCost;
    if (cost >= CostImpossible) continue;
    if (templates_.knows(label) && score >= LeastComparedScore) {
      cost += strokeCount * CostOfDistance * (i64(templates_.distance(ctx, label)) - UsualDistance);
      probability = f32(ctx.maths->hostExp(f64(gapCost - cost) / f64(strokeCount * CostUnit)));
      exampleTotal += f64(probability);
    } else if (templates_.isMeasured()) {
      probability = 0;
    }
    rows.costs[label] = Cost(std::clamp<i64>(cost, CostLowest, CostImpossible));
  }
  if (exampleTotal != 0) {
    for (f32& probability : rows.probabilities) probability = f32(f64(probability) / exampleTotal);
  }
}

/// Gaps between the strokes of a character, for each shape by the height that a line would have. Labels without a shape
/// may have any.
void AlphabeticInkClassifier::addInnerGaps(i32 position, i32 span, std::span<i64> gapCosts) const {
  constexpr i32 AllowedGap = 4096;  // in 8192ths of the line's height
  for (i32 rest = 0; rest < span; rest++) {
    const f32 gap = segments_.at(position, rest).left - segments_.at(position - 1 - rest, span - 1 - rest).right;
    if (!(gap > 0)) continue;
    for (u32 shape = 0; shape < model_->noShape(); shape++) {
      if (!model_->references[shape].isShape) continue;
      const f32 lineHeight = segments_.at(position, span).lineHeight(model_->references[shape]);
      gapCosts[shape] += 10 * std::max<i64>(0, truncateTo<i32>(f64(gap) * 8192 / f64(lineHeight)) - AllowedGap);
    }
  }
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
  for (Label label = 0; label < labels_.count(); label++) {
    Cost& result = guideCosts_.costs[label];
    result = 0;
    const auto [primary, secondary] = model.shapesOf[label];
    const Reference &shape = model.references[primary], &otherShape = model.references[secondary];
    if (!labels_.isUsable(label) || !shape.isShape) continue;
    i64 cost = costOf(shape);
    if (label == labels_[FullStop]) {
      const f32 width = 64 * (box.maxX - box.minX);
      cost += truncateTo<i32>(3 * std::abs(width / orOne(lineHeight - f32(shape.height))));
    }
    if (otherShape.isShape) cost = std::min(cost, costOf(otherShape));
    result = Cost(std::min<i64>(cost * 128, CostImpossible));
  }
}

}  // namespace tavorine
