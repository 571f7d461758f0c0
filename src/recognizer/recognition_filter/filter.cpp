/*
 * Sorts the strokes of each open stroke group into boxes of alternatives and runs of written
 * strokes, and appends results for both to the ink's list in stroke order. A run first gets the
 * reader ready, then lets results of the previous record be copied, and reads just the segments
 * that still have none. A segment claims its results by the numbers from `firstResult` up to
 * `endResult`, so nothing else may be appended while it is being read. The task table leads to the
 * same run as a plain `apply`, but with a runner that is told the progress and can cancel.
 */
#include "recognizer/recognition_filter/filter.h"

#include "core/object/making.h"
#include "ink/filters/filter_kit.h"
#include "recognizer/recognition_filter/segment_results.h"
#include "tavorine/properties.h"

namespace tavorine {

// ---- life ----

bool InkFilter585::init(Context& ctx, const InkFilter585& source) {
  // The reader is not copied, since it borrows from the parts of one filter. The copy builds its
  // own at its first run.
  bundle_ = Used(ctx, source.bundle_.get());
  scoreExponent_ = source.scoreExponent_;
  return true;
}

bool InkFilter585::init(Context& ctx, CompositeClassifierResource& bundle, f32 scoreExponent) {
  bundle_ = Used(ctx, &bundle);
  scoreExponent_ = scoreExponent;
  return true;
}

bool InkFilter585::init(Context& ctx, const Parameters* block) {
  if (!block || block == AnsweredWithoutTable) return ctx.fail(ErrorInvalidArgument, block);
  auto* bundle = newObjectFromBlock<CompositeClassifierResource>(ctx, TypeId::ModelBundle, block->bundle).give();
  if (!bundle) return false;
  bundle->labelSet = {ctx, block->symbolSet};
  return init(ctx, *bundle, block->scoreExponent);
}

bool InkFilter585::setSpeedQuality(Context&, const u8* value) {
  // Null brings back the usual value. The reader passes the speed on when it has neither front nor
  // decoder, so a later change leaves existing parts as they are.
  speedQuality_ = value ? *value : UsualSpeedQuality;
  return true;
}

template <class Form>
bool InkFilter585::storedForm(Form& form) {
  // Reading replaces the bundle from which the reader borrows, so the reader has to let go first.
  // Without a bundle there is nothing to write, and that is an error.
  if constexpr (Form::reading) {
    reader_.release();
  } else if (!bundle_) {
    return form.ctx.fail(ErrorNotReady, this);
  }
  return form.object(bundle_, TypeId::ModelBundle) && form.number(scoreExponent_);
}

// ---- a run ----

namespace {

/// Turns the progress of one reading into the filter's. All three numbers count strokes.
struct ReadingProgress {
  Context& ctx;
  Object* filter;
  TaskRunner* runner;
  u32 total, done = 0, current = 0;

  /// At 0 the pipeline ends its run and reports that it was cancelled.
  static i32 report(i32 progress, i32 scale, void* user) {
    const auto& self = *static_cast<ReadingProgress*>(user);
    // `apply` gives no runner; 1 then lets the reading go on.
    if (!self.runner) return 1;
    // With 10 strokes in total, 4 done and a run of 3 that stands at 50 of 100, this gives 4 + 0.5
    // * 3 = 5.5 strokes, reported as 0.55.
    const f32 strokes = f32(self.done) + f32(progress) / f32(scale) * f32(self.current);
    self.runner->setTaskProgress(self.ctx, self.filter, strokes / f32(self.total));
    return !self.runner->cancelled;
  }
};

bool enclosesOthers(const ProcessedInk& ink, u32 stroke) {
  constexpr f32 LeastEnclosing = 0.5f;
  // A stroke without a measured value does not count as enclosing. Exactly 0.5 does, and so does a
  // value that is not a number, because the comparison is negated.
  return stroke < ink.shapeValues.count() && !(ink.shapeValues[stroke] < LeastEnclosing);
}

}  // namespace

bool InkFilter585::run(Context& ctx, TaskRunner* runner, ProcessedInk& ink) {
  if (ink.processingDisabled) return true;
  if (!bundle_) return ctx.fail(ErrorNotReady, this);
  // The reader comes first because the copies are measured with its class model, which is not null
  // once it is prepared. The copies come before the loop below, which then passes over the
  // segments they filled.
  if (!reader_.prepare(ctx, *bundle_, speedQuality_, ink.inputFlags) ||
      !reusePreviousResults(ctx, ink, reader_.classModel(ctx))) {
    return false;
  }
  return std::ranges::all_of(ink.segments, [&](InkSegment& segment) {
    const bool isOpen = segment.kind() == SegmentKind::StrokeGroup && resultCountOf(segment) == 0;
    return !isOpen || recognizeSegment(ctx, runner, ink, segment);
  });
}

/// Boxes of alternatives cut the segment into runs of written strokes, and each run is read by itself.
bool InkFilter585::recognizeSegment(Context& ctx, TaskRunner* runner, ProcessedInk& ink, InkSegment& segment) {
  // The end moves only after the last stroke. If a step fails, the segment still counts as having
  // no results, and what was appended for it belongs to no segment.
  segment.firstResult = segment.endResult = ink.segmentResults.count();
  // No run is longer than its segment, so the unchecked appends below have room.
  if (!fedStrokes_.reserve(ctx, strokeCountOf(segment))) return false;
  ReadingProgress progress = {ctx, this, runner, ink.strokeCount()};
  for (u32 stroke = segment.firstStroke, end = endStrokeOf(segment); stroke < end;) {
    if (!ink.isWritten(stroke)) {
      // A box takes the place of one stroke and gives one result.
      const AlternativeList& box = ink.alternativeLists[u32(ink.strokeAlternatives[stroke++])];
      if (!ink.segmentResults.append(ctx, resultOfBox(box, reader_.classModel(ctx)))) return false;
      continue;
    }
    const u32 first = stroke;
    fedStrokes_.clear();
    for (; stroke < end && ink.isWritten(stroke); stroke++) {
      // Enclosing strokes are left out, but the first of a run is kept, so the reader gets at
      // least one stroke. If 5 encloses others in the run 3 to 6, then 3, 4 and 6 are fed.
      if (stroke == first || !enclosesOthers(ink, stroke)) fedStrokes_.appendReserved(u16(stroke));
    }
    // Strokes left out count too, so `done` grows by the full length of the run.
    progress.current = stroke - first;
    if (!reader_.read(ctx, ink.ink, fedStrokes_, &ReadingProgress::report, &progress) ||
        !reader_.appendResults(ctx, ink, fedStrokes_, scoreExponent_)) {
      return false;
    }
    progress.done += progress.current;
  }
  segment.endResult = ink.segmentResults.count();
  return true;
}

// ---- tables ----

namespace {

constexpr WeightedTask task = {
    .weight = [](Context&, Object*) { return 50.0f; },
    .begin = [](Context&, Object*, TaskRunner*) { return 1; },
    .run = [](Context& ctx, Object* self, TaskRunner* runner, void* ink) -> i32 {
      return static_cast<InkFilter585*>(self)->run(ctx, runner, *static_cast<ProcessedInk*>(ink));
    },
};

}  // namespace

constinit const InkFilter585::Methods InkFilter585::table = filterMethods<InkFilter585>();
constinit const InterfaceEntry InkFilter585::interfaces[] = {
    storable<InkFilter585>, {WeightedTask::interfaceId, &task}, {}};
// The speed can be set but not asked for: the getter is null.
constinit const PropertyRecord InkFilter585::properties[] = {
    property<nullptr, &InkFilter585::setSpeedQuality>(SpeedQualityProperty), {}};

}  // namespace tavorine
