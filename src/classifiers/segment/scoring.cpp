// The labels of a segment: what the networks say, a few rules for what they cannot see, and the costs that follow.
#include "classifiers/common/alphabetic_scores.h"
#include "classifiers/common/pen_travel.h"
#include "classifiers/segment/classifier.h"
#include "core/hoare_sort.h"
#include "core/maths/fixed_maths.h"

namespace tavorine {

// ---- which segments ----

bool SegmentClassifier::isFinished(i32 first, i32 last) const {
  const auto positions = trace().positions.all().subspan(u32(first), u32(last - first + 1));
  return last < scores_.positionCount() &&
         std::ranges::all_of(positions, [](const TracePosition& each) { return each.has(TracePosition::Finished); });
}

/// A segment that an earlier step has scored is only read again when a new stroke has changed its context.
bool SegmentClassifier::scoreTracePosition(Context& ctx, Step& step, i32 position) {
  constexpr f32 HopelessPrior = 2.8f;
  Model& model = *model_;
  const GapItems& items = lines_.lineOf(position).items;
  for (i32 span = 0; span < scores_.spanCountAt(position); span++) {
    const i32 first = position - span;
    const bool isKnown = isFinished(first, position);
    const f32 prior =
        isKnown ? segments_.at(position, span).prior : model.curves.innerGapPrior(trace(), first, position);
    const u32 strokeCount = trace().strokeCountOf(first, position);
    const bool isRead = (!prunes() || prior < HopelessPrior) && i32(strokeCount) <= model.networks.mostStrokes();
    if (isKnown && !(isRead && items.hasNewOnes())) continue;
    if (isRead) {
      const bool hasNews = model.gaps.gapContext(ctx, trace(), first, position, items);
      if (isKnown && !hasNews) continue;
      if (!model.networks.load(ctx, trace(), first, position, model.gaps.context())) return false;
      model.networks.run(ctx);
    }

    if (!announce(ctx, step, position)) return false;
    segments_.at(position, span) = {prior, strokeCount, model.curves.costsBefore(trace(), first, position)};
    if (isRead) {
      scoreSegment(ctx, position, span);
    } else {
      scores_.giveUp(position, span);
    }
  }
  return true;
}

// ---- scores ----

/// After the networks have run.
void SegmentClassifier::scoreSegment(Context& ctx, i32 position, i32 span) {
  Model& model = *model_;
  readNetworks(ctx);
  scoreEnclosing(position - span, position);
  hoareSort(model.listed.all(), [&](Label label) { return -model.scores[label]; });
  const u32 keptCount = prunes() ? countKeptLabels() : model.listed.count();
  weighBars(ctx, position - span, position);

  const ScoreTable::Rows rows = scores_.fill(position, span);
  Segment& segment = segments_.at(position, span);
  rankLabels(ctx, rows, segment);
  writeCosts(rows, segment, keptCount < model.listed.count() ? model.scores[model.listed[keptCount]] : 0);
}

void SegmentClassifier::readNetworks(Context& ctx) {
  constexpr ZeroRule rule = {.leastStandIn = 4, .whenAlone = 1};
  Model& model = *model_;
  std::ranges::fill(model.scores, -1.0f);
  model.listed.clear();
  model.junkScore = 0;
  for (Label networkClass = 0; networkClass < resource_->outputCount; networkClass++) {
    if (!labels_.isUsable(networkClass)) continue;
    const f32 score = std::min(f32(meanScore(ctx, model.networks.networks(), networkClass, rule)) / OneQ15, 1.0f);
    const auto give = [&](Label label, bool isListed) {
      model.scores[label] = score;
      if (isListed) model.listed.appendReserved(label);
    };
    if (networkClass == alphabet().reservedLabel1) {
      model.junkScore = score;
    } else if (networkClass == alphabet().dashClass) {
      forEachUsableBar(labels_, give);
    } else {
      give(networkClass == alphabet().reservedLabel2 ? gapLabel() : networkClass, true);
    }
  }
}

/// One whole stroke encloses text as surely as it is a round loop about other ink.
void SegmentClassifier::scoreEnclosing(i32 first, i32 last) {
  if (labels_.isUsable(SpecialLabel::Enclosing) && trace().strokeCountOf(first, last) == 1 &&
      trace()[first].has(TracePosition::StrokeStart) && trace()[last + 1].has(TracePosition::StrokeStart)) {
    model_->scores[labels_[SpecialLabel::Enclosing]] = loops_->shapeDescriptor(trace()[first].stroke);
  }
}

/// How many of the best labels it takes to hold most of the probability. What scores less than the next one is given
/// up.
u32 SegmentClassifier::countKeptLabels() const {
  constexpr u32 MostKept = 10;
  constexpr f32 KeptShare = 0.9f;
  const Model& model = *model_;
  u32 count = 0;
  for (f32 sum = 0; count < std::min(MostKept, model.listed.count());) {
    sum += model.scores[model.listed[count++]];
    if (sum > KeptShare * (1 - model.junkScore)) break;
  }
  return count;
}

/// Bars differ by the direction in which they were drawn, and by their side of the base line.
void SegmentClassifier::weighBars(Context& ctx, i32 first, i32 last) {
  if ((flags_ & NoClassPreselection) || !model_->networks.networks().has(TrajectoryFeatures) ||
      guideFeatureCount(resource_->featureFlags) == 0) {
    return;
  }
  const auto scoreOf = [this](SpecialLabel bar) -> f32& { return model_->scores[labels_[bar]]; };
  if (labels_.isUsable(SpecialLabel::BarLeft) && labels_.isUsable(SpecialLabel::BarRight)) {
    constexpr f32 LeastScore = 1e-10f;
    PenTravel travel;
    trace().forEachPart(first, last, [&](std::span<const Point<f32>> part) { travel.add(ctx, part); });
    const auto weigh = [&](f32& score, f32 share) {
      score = std::max(LeastScore, share * score / PenTravel::UsualShare);
    };
    weigh(scoreOf(SpecialLabel::BarLeft), travel.leftShare());
    weigh(scoreOf(SpecialLabel::BarRight), travel.rightShare());
  }
  if (labels_.isUsable(SpecialLabel::LowLine)) {
    f32 depth = 0;
    for (const Point<f32>& point : trace().pointsOf(first, last)) depth += point.y;
    scoreOf(SpecialLabel::LowLine) *= depth > 0 ? 1.01f : 0.99f;
  }
}

// ---- rows ----

/// Ink without text is no label that a result could name, but it takes one of the places that have a confidence.
void SegmentClassifier::rankLabels(Context& ctx, const ScoreTable::Rows& rows, Segment& segment) {
  const Array<Label>& listed = model_->listed;
  for (u32 place = 0, rank = 0; place < listed.count() && rank < RankCount; place++) {
    const Label label = listed[place];
    if (label == gapLabel()) {
      if (place == 0 && rows.columnCount() > 0) segment.bestConfidence = confidenceOf(ctx, label, 0);
      continue;
    }
    rows.ranked[rank] = label;
    for (u32 column = 0; column < rows.columnCount() && place < RankCount; column++) {
      rows.confidence(rank, column) = confidenceOf(ctx, label, column);
    }
    if (place == 0 && rows.columnCount() > 0) segment.bestConfidence = rows.confidence(0, 0);
    rank++;
  }
}

/// The networks' outputs, calibrated and combined; for training tools that of the column's network as it is.
f32 SegmentClassifier::confidenceOf(Context& ctx, Label label, u32 column) const {
  if (label == labels_[SpecialLabel::Enclosing]) return model_->scores[label];
  const LabelNetworks& networks = model_->networks.networks();
  Label source = label == gapLabel() ? alphabet().reservedLabel2 : labels_.classOf(label, false);
  if (source >= resource_->outputCount) source = label;  // a bar with a class of its own
  if (keepsNetworkValues()) return networks.value(ctx, networks.groups()[column], source);
  f32 calibrated[AlphabeticResource::GroupCount] = {};
  for (u32 row = 0; const u32 group : networks.groups()) {
    calibrated[group] =
        logisticCalibrate(ctx, resource().calibration, label, row++, networks.value(ctx, group, source));
  }
  return meanConfidence(ctx, networks, calibrated);
}

/// A label's cost counts once for each stroke, so that joining strokes saves nothing.
void SegmentClassifier::writeCosts(const ScoreTable::Rows& rows, Segment& segment, f32 leastScore) {
  f32 sum = 0;
  for (u32 label = 0; label < rows.costs.size(); label++) {
    const f32 score = model_->scores[label];
    if (score < 0) continue;
    sum += score;
    const i32 share = roundTo<i32>(OneQ15 * f64(score));
    if (score < leastScore || share <= 0) continue;
    const f64 cost = CostUnit * f64(segment.prior) - f64(segment.strokeCount) * fixedLog(share);
    rows.costs[label] = std::min(roundTo<Cost>(cost), CostImpossible);
  }
  segment.normaliser = sum == 0 ? 1 : 1 / sum;
}

}  // namespace tavorine
