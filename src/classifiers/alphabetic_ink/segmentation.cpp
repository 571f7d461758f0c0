// One step of a run: takes further strokes, finds how surely each run of them is one character, and has the likely ones
// scored.
#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/common/common_answers.h"
#include "tavorine/properties.h"

namespace tavorine {

// ---- the size of steps ----

void AlphabeticInkClassifier::configureStepping(Context&) {
  const i32(&setting)[4] = pipeline->steppingSetting;
  // A span that was set wins over the resource's, and 1 serves until there is a resource. The
  // clamp matters because scorePosition() keeps its likelihoods in an array of LongestSpan
  // entries.
  const i32 span = setting[StepSegmentSpan] != RecognitionPipeline::Unset ? setting[StepSegmentSpan]
                   : resource_                                            ? resource().spanHighMax
                                                                          : 1;
  pipeline->segmentSpan = std::clamp(span, 1, StrokeBonds::LongestSpan);
  pipeline->settleLag = wantedStepSize();
  pipeline->wordSpan = 2 * pipeline->segmentSpan;
}

i32 AlphabeticInkClassifier::getProgressScale(Context&) {
  // Counts networks instead of steps here, and gives 0 until the model is built.
  if (keepsNetworkValues()) return model_ ? i32(model_->networks.count()) : 0;
  return stepsFor(ink_.strokeCount(), stepSize());
}

i32 AlphabeticInkClassifier::getProgress(Context&) {
  return stepsFor(scores_.positionCount(), stepSize());
}

// ---- a step ----

bool AlphabeticInkClassifier::classifyInk(Context& ctx, i32 limit, i32 offset, u8* done) {
  *done = 0;
  if (!pipeline) return ctx.fail(ErrorNotReady, this);
  if (!buildModel(ctx)) return false;
  // wantedLayout() reads both the pipeline and the networks, so it must come after the two checks
  // above.
  if (scores_.arrange(wantedLayout())) forgetPositions();
  // Remembered answers depend on isOneLine_, which may change with the next line.
  answers_.forget();
  isOneLine_ = pipeline->flags & RecognitionPipeline::AltPath;

  const i32 start = scores_.positionCount(), available = ink_.strokeCount(), end = stepEnd(start, available, limit);
  announceStep(ctx, start, end, offset);
  if (start < end) {
    if (!reserveTables(ctx, end) || !markUsableLabels(ctx)) return false;
    // All strokes of the step are related before the first is scored, since scorePosition() looks
    // at the split before the following stroke.
    for (i32 position = start; position < end; position++) {
      strokes_[u32(position)] = StrokeExtent(ink_.strokes().sequence(u32(position)));
      if (!relateStroke(ctx, position)) return false;
    }
    for (i32 position = start; position < end; position++) {
      if (!scorePosition(ctx, position, end)) return false;
    }
    scores_.close(end);
  }
  *done = end == available;
  return true;
}

ScoreTable::Layout AlphabeticInkClassifier::wantedLayout() const {
  const LabelNetworks& networks = model_->networks;
  // Networks without stages need no columns. With stages there is one column for each network if
  // their values are kept, else a single one.
  return {.spanCount = std::clamp(pipeline->segmentSpan, 1, StrokeBonds::LongestSpan),
          .window = stepSize(),
          .labelCount = labels_.count(),
          .columnCount = !networks.hasStages()  ? 0
                         : keepsNetworkValues() ? networks.count()
                                                : 1,
          .hasProbabilities = true};
}

bool AlphabeticInkClassifier::reserveTables(Context& ctx, i32 positionCount) {
  const i32 spanCount = scores_.layout().spanCount;
  segments_.arrange(spanCount);
  // Stops at the first table that gets no memory. The bonds are sized only with a pair network, as
  // nothing else fills them.
  return strokes_.resizeForOverwrite(ctx, u64(positionCount)) && segments_.reserve(ctx, positionCount) &&
         guideCosts_.costs.resizeForOverwrite(ctx, labels_.count()) &&
         (!model_->pairNetwork || bonds_.resize(ctx, positionCount, spanCount)) && scores_.open(ctx, positionCount);
}

/// Labels that neither filter nor decoder have a use for are not even computed.
bool AlphabeticInkClassifier::markUsableLabels(Context& ctx) {
  if (!labels_.markUsable(ctx, pipeline->consumer)) return false;
  const Label residual = alphabet().reservedLabel1;
  // readNetworks() gives the score of roundClass to Enclosing, so the one is worth computing just
  // when the other is usable.
  labels_.setUsable(alphabet().roundClass, labels_.isUsable(SpecialLabel::Enclosing));
  // The residual label is marked usable for the networks, but the loop below keeps it out of the
  // outputs whose scores are read.
  labels_.setUsable(residual, true);

  model_->outputs.clear();
  for (Label label = 0; label < resource_->outputCount; label++) {
    if (labels_.isUsable(label) && label != residual) model_->outputs.appendReserved(label);
  }
  return true;
}

// ---- which strokes belong together ----

StrokeExtent AlphabeticInkClassifier::extentOf(i32 position, i32 span) const {
  // A span is one less than the number of strokes: position 5 with span 2 sums strokes 3, 4 and 5.
  StrokeExtent extent;
  for (i32 stroke = position - span; stroke <= position; stroke++) extent += strokes_[u32(stroke)];
  return extent;
}

Box AlphabeticInkClassifier::placeOf(i32 position, i32 span) const {
  const Box box = extentOf(position, span).bounds();
  // Segments are measured in this scale, 64 times that of the ink; extentOf() stays in the ink's
  // own.
  return {64 * box.minX, 64 * box.minY, 64 * box.maxX, 64 * box.maxY};
}

/// Compares a stroke with those before it, as far as a segment can reach.
bool AlphabeticInkClassifier::relateStroke(Context& ctx, i32 position) {
  if (!model_->pairNetwork) return true;
  // Nothing comes before the first stroke, so its split is certain. For later ones comparePair()
  // replaces the 0 when it compares direct neighbours.
  bonds_.split(position) = position == 0 ? OneQ15 : 0;
  for (i32 span = 1; span < scores_.spanCountAt(position); span++) {
    if (!comparePair(ctx, position - span, position)) return false;
  }
  return true;
}

bool AlphabeticInkClassifier::comparePair(Context& ctx, i32 a, i32 b) {
  const StrokeExtent &extentA = strokes_[u32(a)], &extentB = strokes_[u32(b)];
  NetworkInputs& inputs = model_->inputs;
  NeuralNetwork& network = *model_->pairNetwork;
  const WideSequenceList& ink = ink_.strokes();
  // The order is fixed: the vector must be measured before it is set as input, and the priors
  // apply to evaluated outputs.
  if (!inputs.readPair(ctx, {ink.sequence(u32(a)), extentA}, {ink.sequence(u32(b)), extentB}) ||
      !network.setInputsI16(ctx, 0, inputs.pairVector().data(), network.shape().inputCount, inputs.pairScale()) ||
      !network.evaluateSoftmax(ctx) || !network.applyPriors(ctx, -1)) {
    return false;
  }
  // The wider the gap, the surer the split, whatever the network says.
  const Box boxA = extentA.bounds(), boxB = extentB.bounds();
  const f32 gap = boxB.minX - boxA.maxX;
  f64 gapShare = 0;
  // Grows from 0 with the gap's part of the width of both strokes: a fifth gives 2 / (0.37 + 1) -
  // 1, about 0.46. The width is at least the gap, so the divisor is above 0 here.
  if (gap > 0) gapShare = 2 / (ctx.maths->hostExp(-5 * f64(gap) / f64(boxB.maxX - boxA.minX)) + 1) - 1;
  const auto share = [&](u32 output) { return std::clamp(network.getOutputQ15(ctx, output), 0, OneQ15); };
  // The gap caps the likelihood of joining and lifts that of a split: with a share of 0.46,
  // joining gets at most 0.54 of OneQ15.
  bonds_.joined(a, b) = std::min(share(2), truncateTo<i32>((1 - gapShare) * OneQ15));
  // A split lies between direct neighbours, so pairs further apart must not overwrite it.
  if (b - a == 1) bonds_.split(b) = std::max(share(1), truncateTo<i32>(gapShare * OneQ15));
  return true;
}

}  // namespace tavorine
