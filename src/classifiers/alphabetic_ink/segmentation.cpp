// One step of a run: takes further strokes, finds how surely each run of them is one character, and has the likely ones
// scored.
#include <cmath>

#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/common_answers.h"

namespace tavorine {

namespace {

constexpr i32 UsualStepSize = 20;

}  // namespace

// ---- the size of steps ----

void AlphabeticInkClassifier::configureStepping(Context&) {
  const i32(&setting)[4] = pipeline->steppingSetting;
  const i32 span = setting[StepSegmentSpan] != RecognitionPipeline::Unset ? setting[StepSegmentSpan]
                   : resource_                                            ? resource_->spanHighMax
                                                                          : 1;
  pipeline->segmentSpan = std::clamp(span, 1, StrokeBonds::LongestSpan);
  pipeline->settleLag = flags_ & NoStepping ? 0 : setting[StepSettleLag] > 0 ? setting[StepSettleLag] : UsualStepSize;
  pipeline->wordSpan = 2 * pipeline->segmentSpan;
}

/// 0: everything at once.
i32 AlphabeticInkClassifier::stepSize() const {
  if ((flags_ & NoStepping) || !pipeline) return 0;
  return pipeline->settleLag > 0 ? pipeline->settleLag : UsualStepSize;
}

i32 AlphabeticInkClassifier::getProgressScale(Context&) {
  if (keepsNetworkValues()) return model_ ? i32(model_->networks.count()) : 0;
  return stepsFor(ink_.strokeCount(), stepSize());
}

i32 AlphabeticInkClassifier::getProgress(Context&) {
  return stepsFor(positionCount_, stepSize());
}

// ---- a step ----

bool AlphabeticInkClassifier::classifyInk(Context& ctx, i32 limit, i32 offset, u8* done) {
  *done = 0;
  if (!pipeline) return ctx.fail(ErrorNotReady, this);
  if (!prepareRecognition(ctx)) return false;  // the host may have changed the filter since the last step
  if (const Layout wanted = wantedLayout(); wanted != layout_) {
    forgetPositions();
    layout_ = wanted;
  }
  selected_ = NothingSelected;
  answers_.forget();
  isOneLine_ = pipeline->flags & RecognitionPipeline::AltPath;

  const i32 start = positionCount_, available = ink_.strokeCount();
  i32 end = layout_.ringSize == 0 ? available : std::min(available, start + layout_.ringSize);
  if (limit != -1) end = std::clamp(limit, start, end);
  if (RecognitionDecoder* decoder = pipeline->consumer) {
    decoder->setPositionCount(ctx, offset + start, offset + end, offset + (end == 1 ? 0 : end));
  }
  if (start < end) {
    if (!reserveTables(ctx, end)) return false;
    markUsableLabels(ctx);
    for (i32 position = start; position < end; position++) {
      measureStroke(ctx, position);
      if (!relateStroke(ctx, position)) return false;
    }
    for (i32 position = start; position < end; position++) {
      if (!scorePosition(ctx, position)) return false;
    }
    positionCount_ = end;
  }
  *done = end == available;
  return true;
}

AlphabeticInkClassifier::Layout AlphabeticInkClassifier::wantedLayout() const {
  const LabelNetworks& networks = model_->networks;
  return {.spanCount = std::clamp(pipeline->segmentSpan, 1, StrokeBonds::LongestSpan),
          .ringSize = stepSize(),
          .labelCount = model_->usable.count(),
          .valueCount = !networks.hasStages()  ? 0
                        : keepsNetworkValues() ? networks.count()
                                               : 1};
}

bool AlphabeticInkClassifier::reserveTables(Context& ctx, i32 positionCount) {
  const i32 keptCount = layout_.ringSize == 0 ? positionCount : std::min(positionCount, layout_.ringSize);
  const u64 segmentCount = u64(positionCount) * u64(layout_.spanCount);
  const u64 costCount = u64(keptCount) * u64(layout_.spanCount) * layout_.labelCount;
  return strokes_.resizeForOverwrite(ctx, u64(positionCount)) && segments_.resizeForOverwrite(ctx, segmentCount) &&
         confidences_.resizeForOverwrite(ctx, segmentCount * layout_.valueCount * RankCount) &&
         costs_.resizeForOverwrite(ctx, costCount) && probabilities_.resizeForOverwrite(ctx, costCount) &&
         guideCosts_.costs.resizeForOverwrite(ctx, layout_.labelCount) &&
         (!model_->pairNetwork || bonds_.resize(ctx, positionCount, layout_.spanCount));
}

/// Labels that neither filter nor decoder have a use for are not even computed.
void AlphabeticInkClassifier::markUsableLabels(Context& ctx) {
  Array<u8>& usable = model_->usable;
  std::ranges::fill(usable, u8(0));
  RecognitionDecoder* decoder = pipeline->consumer;
  const bool isRestricted =
      decoder && decoder->has(&RecognitionDecoder::Methods::labelMask) && decoder->labelMask(ctx, usable.data());
  for (u32 label = 0; label < usable.count(); label++) {
    usable[label] =
        (!isRestricted || usable[label]) && allowed_.has(Label(label)) && !alphabet().isHiddenLabel(ctx, Label(label));
  }

  // Classes without a text of their own stand for the labels that share them.
  const auto use = [&](Label outputClass, bool isUsed) {
    if (outputClass < usable.count()) usable[outputClass] = isUsed;
  };
  use(alphabet().roundClass, isUsable(special_[Enclosing]));
  use(alphabet().dashClass, isUsable(special_[Hyphen]) || isUsable(special_[LowLine]) || isUsable(special_[BarLeft]) ||
                                isUsable(special_[BarRight]));
  use(alphabet().reservedLabel1, true);

  model_->outputs.clear();
  for (u32 label = 0; label < resource_->outputCount; label++) {
    if (usable[label] && label != alphabet().reservedLabel1) model_->outputs.appendReserved(Label(label));
  }
}

// ---- which strokes belong together ----

AlphabeticInkClassifier::Frame::Frame(const Box& firstStroke) : origin{firstStroke.minX, firstStroke.minY} {
  constexpr i32 UnitBits = 6;
  const f32 size = std::max(firstStroke.maxX - firstStroke.minX, firstStroke.maxY - firstStroke.minY);
  if (size > 0) scale = std::ldexp(scale, UnitBits - std::ilogb(std::max(size, 1.0f)));
}

void AlphabeticInkClassifier::measureStroke(Context& ctx, i32 position) {
  const std::span<const Point<f32>> points = ink_.strokes().sequence(u32(position));
  Stroke& stroke = strokes_[u32(position)];
  stroke = {.extent = StrokeExtent(points), .leftward = 0, .rightward = 0};
  if (position == 0) frame_ = Frame(stroke.extent.bounds());
  if (!isUsable(special_[BarLeft]) || !isUsable(special_[BarRight])) return;
  for (size_t i = 1; i < points.size(); i++) {
    const f32 dx = points[i].x - points[i - 1].x, dy = points[i].y - points[i - 1].y;
    const f32 length = f32(ctx.maths->hostSqrt(f64(dx) * f64(dx) + f64(dy) * f64(dy)));
    const f32 leftShare = dx < 0 ? 1.0f : dx > 0 ? 0.0f : 0.5f;
    stroke.leftward += length * leftShare;
    stroke.rightward += length * (1 - leftShare);
  }
}

StrokeExtent AlphabeticInkClassifier::extentOf(i32 position, i32 span) const {
  StrokeExtent extent;
  for (i32 stroke = position - span; stroke <= position; stroke++) extent += strokes_[u32(stroke)].extent;
  return extent;
}

/// Compares a stroke with those before it, as far as a segment can reach.
bool AlphabeticInkClassifier::relateStroke(Context& ctx, i32 position) {
  if (!model_->pairNetwork) return true;
  bonds_.split(position) = position == 0 ? OneQ15 : 0;
  for (i32 span = 1; span < spanCountAt(position); span++) {
    if (!comparePair(ctx, position - span, position)) return false;
  }
  return true;
}

bool AlphabeticInkClassifier::comparePair(Context& ctx, i32 a, i32 b) {
  const StrokeExtent &extentA = strokes_[u32(a)].extent, &extentB = strokes_[u32(b)].extent;
  NetworkInputs& inputs = model_->inputs;
  NeuralNetwork& network = *model_->pairNetwork;
  const WideSequenceList& ink = ink_.strokes();
  if (!inputs.readPair(ctx, {ink.sequence(u32(a)), extentA}, {ink.sequence(u32(b)), extentB}) ||
      !network.setInputsI16(ctx, 0, inputs.pairVector().data(), network.shape().inputCount, inputs.pairScale()) ||
      !network.evaluateSoftmax(ctx) || !network.applyPriors(ctx, -1)) {
    return false;
  }
  // The wider the gap, the surer the split, whatever the network says.
  const Box boxA = extentA.bounds(), boxB = extentB.bounds();
  const f32 gap = boxB.minX - boxA.maxX;
  f64 gapShare = 0;
  if (gap > 0) gapShare = 2 / (ctx.maths->hostExp(-5 * f64(gap) / f64(boxB.maxX - boxA.minX)) + 1) - 1;
  const auto share = [&](u32 output) { return std::clamp(network.getOutputQ15(ctx, output), 0, OneQ15); };
  bonds_.joined(a, b) = std::min(share(2), truncateTo<i32>((1 - gapShare) * OneQ15));
  // However sure the network is, a stroke can stand alone: otherwise a scribble would make the whole text unreadable.
  if (b - a == 1) bonds_.split(b) = std::max({share(1), truncateTo<i32>(gapShare * OneQ15), 1});
  return true;
}

}  // namespace tavorine
