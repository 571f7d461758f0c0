// The processor's run: raw input becomes lines of level, upright, evenly scaled writing.
#include "ink/processor/ink_processor.h"
#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

// Groups that get a class here are passed over by the line splitting, which cuts unclassified ones
// only, and are later sorted without the assembler.
void takeGroupsAsLines(ProcessedInk& ink) {
  for (InkSegment& segment : ink.segments) {
    if (isUnclassified(segment)) segment.groupClass = InkGroupClass::Line;
  }
}

bool applyOptional(Context& ctx, InkFilter* filter, ProcessedInk& ink) {
  return !filter || filter->apply(ctx, ink);
}

/// Coordinates near the largest float, or a guide without height, make the filters overflow.
bool checkFinite(Context& ctx, const ProcessedInk& ink) {
  bool finite = true;
  for (const auto [x, y] : ink.ink.points) finite &= std::isfinite(x) & std::isfinite(y);
  return finite || ctx.fail(ErrorProcessingFailed);
}

}  // namespace

// `previous` is set only for the length of the run. The steps sit in a function of their own so
// that it is cleared after each of their early returns. The results are linked after a failure
// too.
bool InkProcessor::runInkProcessor(Context& ctx, TaskRunner* runner) {
  ProcessedInk& ink = record();
  ink.previous = alternateRecord();
  const bool done = runSteps(ctx, runner);
  ink.previous = nullptr;
  linkResults(ink);
  return done;
}

bool InkProcessor::runSteps(Context& ctx, TaskRunner* runner) {
  ProcessedInk& ink = record();
  if (place_.separatorPending && !ink.segments.append(ctx, place_.segment(SegmentKind::GroupSeparator))) return false;
  if (!appendReservedLists(ctx, ink)) return false;
  if (params_.defaultGroupKind) takeGroupsAsLines(ink);
  if (!findBreaksBetweenGroups(ctx, ink)) return false;
  measureGridSteps(ink);
  // Comes before the ordering by position, whose tolerance is a multiple of the size estimate.
  estimateSize(ink, params_, sizeSamples_.all());

  if (!applyOptional(ctx, optionalFilterA_, ink) || !findLines(ctx)) return false;
  if (!applyOptional(ctx, optionalFilterB_, ink)) return false;
  // This counts as success, though the segments have not been brought into their final form.
  if (stopAfterB_) return true;

  const bool byPosition = params_.orderBySecondSegmenter && params_.secondSegmenterMode == 0;
  if (byPosition && !orderByPosition(ctx, ink, params_, secondSegmenter(ctx))) return false;
  if (ink.previous) matchPreviousRecord(ink, *ink.previous);
  if (!makeGuideMetrics(ctx, ink) || !describeShapes(ctx)) return false;
  // Checked after the filters and before the steps that measure or walk the points again.
  if (!applyFilters(ctx, runner) || !checkFinite(ctx, ink)) return false;

  if (params_.estimateTypicalSize && !estimateTypicalSize(ctx, ink, params_.typicalSizeQuantile)) return false;
  if (params_.resample && !resampleInk(ctx, ink, params_.maximumStep)) return false;
  // Ordering by position clears the flags at its end, and `orderRightToLeft` writes one at each
  // stroke's new place, so the list must have its full length first.
  if (!ink.strokeFlags.resize(ctx, ink.strokeCount())) return false;
  if (params_.reorderStrokes && !orderRightToLeft(ctx, ink)) return false;
  // Comes last, because it takes the boxes out of the stroke groups that the steps above go
  // through.
  return finishSegments(ctx, ink);
}

bool InkProcessor::findLines(Context& ctx) {
  const auto splitWith = [&](ParamGraph680* segmenter) -> bool {
    if (!segmenter) return ctx.fail(ErrorNotReady, this);
    return splitAsWritten(ctx, record(), *segmenter);
  };
  if (params_.useFirstSegmenter && !splitWith(firstSegmenter_.get())) return false;
  if (!params_.useSecondSegmenter) return true;
  ParamGraph682* assembler = secondSegmenter(ctx);
  ParamGraph680* inner = assembler ? assembler->segmenter(ctx) : nullptr;
  // Mode 0 needs the whole assembler, the other modes only its segmenter. A missing segmenter goes
  // to `splitWith` in either case, which reports it, so `assembler` is not null below.
  if (!inner || params_.secondSegmenterMode != 0) return splitWith(inner);
  return splitIntoTextLines(ctx, record(), *assembler);
}

bool InkProcessor::describeShapes(Context& ctx) {
  ProcessedInk& ink = record();
  if (!ink.shapeValues.assign(ctx, ink.strokeCount(), 0)) return false;
  if (!shapes_) return true;
  // Descriptors are fetched by stroke number further down, so the set has to start afresh for this
  // ink.
  shapes_->resetShapeDescriptorSet();
  if (!shapes_->addWideSequencesToShapeSet(ctx, ink.ink) || !shapes_->computeShapeDescriptors(ctx)) return false;
  for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) ink.shapeValues[stroke] = shapes_->shapeDescriptor(stroke);
  return true;
}

bool InkProcessor::applyFilters(Context& ctx, TaskRunner* runner) {
  return std::ranges::all_of(filters_, [&](Owned<InkFilter>& filter) {
    // Without a runner each filter is applied directly. The test for a task is the same as in
    // `beginTask`, which adds just these filters to the runner.
    const bool isTask = runner && interfaceOf<WeightedTask>(ctx, filter.get());
    return isTask ? runner->runTask(ctx, filter.get(), &record()) : filter->apply(ctx, record());
  });
}

bool InkProcessor::beginTask(Context& ctx, TaskRunner* runner) {
  return std::ranges::all_of(filters_, [&](Owned<InkFilter>& filter) {
    return !interfaceOf<WeightedTask>(ctx, filter.get()) || runner->addTask(ctx, filter.get());
  });
}

constinit const WeightedTask InkProcessor::task = {
    .weight = [](Context&, Object*) { return 0.0f; },
    .begin = slot<&InkProcessor::beginTask>,
    .run = [](Context& ctx, Object* self, TaskRunner* runner, void*) -> i32 {
      return static_cast<InkProcessor*>(self)->runInkProcessor(ctx, runner);
    },
};

constinit const SingleRunInterface InkProcessor::singleRun = {
    .run = [](Context& ctx, Object* self, Progress, void*) -> i32 {
      return static_cast<InkProcessor*>(self)->runInkProcessor(ctx);
    },
};

}  // namespace tavorine
