// One step of a run: brings the lines up to date with the ink, and has the next positions scored. New ink may change
// what was found before, so a step can begin up to a step's size behind the farthest position ever scored.
#include "classifiers/common/common_answers.h"
#include "classifiers/segment/classifier.h"
#include "tavorine/properties.h"

namespace tavorine {

// ---- the size of steps ----

void SegmentClassifier::configureStepping(Context&) {
  constexpr i32 UsualWordSpan = 20;
  const i32(&setting)[4] = pipeline->steppingSetting;
  const i32 span = setting[StepSegmentSpan], usualSpan = resource_ ? std::max<i32>(resource().spanHighMax, 1) : 1;
  pipeline->segmentSpan = span >= 1 && span <= LongestSpan ? span : usualSpan;
  pipeline->settleLag = wantedStepSize();
  pipeline->wordSpan = setting[StepWordSpan] >= 0 ? setting[StepWordSpan] : UsualWordSpan;
}

i32 SegmentClassifier::getProgressScale(Context&) {
  if (keepsNetworkValues()) return model_ ? i32(model_->networks.networks().count()) : 0;
  return stepsFor(trace().positionCount(), stepSize());
}

i32 SegmentClassifier::getProgress(Context&) {
  return stepsFor(scores_.positionCount(), stepSize());
}

ScoreTable::Layout SegmentClassifier::wantedLayout() const {
  return {.spanCount = std::clamp(pipeline->segmentSpan, 1, LongestSpan),
          .window = stepSize(),
          .labelCount = labels_.count() + 1,
          .columnCount = keepsNetworkValues() ? model_->networks.networks().count() : 1};
}

// ---- a step ----

bool SegmentClassifier::classifyInk(Context& ctx, i32 limit, i32 offset, u8* done) {
  *done = 0;
  if (!pipeline) return ctx.fail(ErrorNotReady, this);
  if (!buildModel(ctx)) return false;
  if (scores_.arrange(wantedLayout())) forgetPositions();
  if (!takeStep(ctx, limit, offset)) {
    // Half of it is of no use; the next run begins anew.
    forgetPositions();
    loops_->resetShapeDescriptorSet();
    return false;
  }
  *done = scores_.positionCount() == trace().positionCount();
  return true;
}

bool SegmentClassifier::takeStep(Context& ctx, i32 limit, i32 offset) {
  i32 start = scores_.positionCount();
  if (lines_.coveredStrokes() < ink_.count() && !followInk(ctx, start)) return false;
  const i32 available = trace().positionCount();
  Step step = {start, limit == -1 ? available : std::clamp(limit, start, available), limit, offset};
  if (step.start < step.end && !markUsableLabels(ctx)) return false;
  for (i32 position = start; position < step.end; position++) {
    if (!scoreTracePosition(ctx, step, position)) return false;
  }
  for (i32 position = step.start; position < step.end; position++) lines_.markFinished(position);
  scores_.close(step.end);
  highestCount_ = std::max(highestCount_, step.end);
  return true;
}

/// Lowers `start` to where new strokes may have changed something.
bool SegmentClassifier::followInk(Context& ctx, i32& start) {
  breaks_.clear();
  if (!(pipeline->flags & RecognitionPipeline::AltPath) && !tracker_.segmentTrackedLines(ctx, breaks_)) return false;
  TracedLines::Changes changes;
  if (!lines_.rebuild(ctx, {ink_, breaks_, guide_, normalizer_, model_->gaps, stepSize()}, changes) ||
      !loops_->addWideSequencesToShapeSet(ctx, ink_) || !loops_->computeShapeDescriptors(ctx)) {
    return false;
  }
  const i32 firstOpen = stepSize() == 0 ? 0 : highestCount_ - stepSize();
  start = std::max(std::min({start, changes.firstRetraced, changes.firstReplaced}), firstOpen);
  if (changes.firstReplaced < start) {
    // The decoder has settled on positions that are no more, and can only go back to the beginning.
    scores_.forget();
    start = highestCount_ = 0;
  }
  return true;
}

bool SegmentClassifier::markUsableLabels(Context& ctx) {
  if (!labels_.markUsable(ctx, pipeline->consumer)) return false;
  labels_.setUsable(alphabet().reservedLabel1, true);
  labels_.setUsable(alphabet().reservedLabel2, true);
  return true;
}

/// Before anything is stored for a position. The first time in a step this makes room and tells the decoder.
bool SegmentClassifier::announce(Context& ctx, Step& step, i32 position) {
  if (std::exchange(step.isAnnounced, true)) return true;
  const i32 available = trace().positionCount(), reach = stepEnd(position, available, -1);
  step.start = position;
  step.end = stepEnd(position, available, step.limit);
  segments_.arrange(scores_.layout().spanCount);
  if (!segments_.reserve(ctx, reach) || !scores_.open(ctx, step.end)) return false;
  const i32 firstStored = stepSize() == 0 ? 0 : std::max(std::max(reach, highestCount_) - stepSize(), 0);
  if (RecognitionDecoder* decoder = pipeline->consumer) {
    decoder->setPositionCount(ctx, step.offset + position, step.offset + reach, step.offset + firstStored);
  }
  return true;
}

}  // namespace tavorine
