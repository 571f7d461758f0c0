// One step of a run: joins new strokes into units, and has the runs of units scored that may be one character.
#include "classifiers/common/common_answers.h"
#include "classifiers/ideographic_ink/classifier.h"
#include "tavorine/properties.h"

namespace tavorine {

// ---- the size of steps ----

void IdeographicInkClassifier::configureStepping(Context&) {
  const i32 wanted = pipeline->steppingSetting[StepSegmentSpan], usual = resource_ ? resource().spanHighMax : 0;
  const i32 span = wanted >= 1 && wanted <= LongestSpan ? wanted : std::max(usual, 1);
  pipeline->segmentSpan = span;
  pipeline->settleLag = flags_ & NoStepping ? 0 : std::max(wantedStepSize(), span + StrokeUnits::OpenCount);
  pipeline->wordSpan = 2 * span;
}

i32 IdeographicInkClassifier::getProgressScale(Context&) {
  if (keepsNetworkValues()) return model_ ? i32(model_->networks().count()) : 0;
  return stepsFor(units_.count(), stepSize());
}

i32 IdeographicInkClassifier::getProgress(Context&) {
  return stepsFor(scores_.positionCount(), stepSize());
}

// ---- a step ----

bool IdeographicInkClassifier::classifyInk(Context& ctx, i32 limit, i32 offset, u8* done) {
  *done = 0;
  if (!pipeline) return ctx.fail(ErrorNotReady, this);
  if (!buildIdeographicModel(ctx)) return false;
  if (scores_.arrange(wantedLayout())) rewindSegmentTables();
  if (ink_.strokeCount() > 0 && scores_.positionCount() >= units_.count() && !takeNewInk(ctx)) return false;

  const i32 start = scores_.positionCount(), end = stepEnd(start, units_.count(), limit);
  announceStep(ctx, start, end, offset);
  if (start < end && !scorePositions(ctx, start, end)) return false;
  // Strokes that came while units were left over from a run that was cut short are taken in by the next step.
  *done = end == units_.count() && units_.strokeCount() == ink_.strokes().count();
  return true;
}

ScoreTable::Layout IdeographicInkClassifier::wantedLayout() const {
  return {.spanCount = std::clamp(pipeline->segmentSpan, 1, LongestSpan),
          .window = stepSize(),
          .labelCount = labels_.count(),
          .columnCount = keepsNetworkValues() ? model_->networks().count() : 1};
}

/// Scoring goes back to the first unit that has changed.
bool IdeographicInkClassifier::takeNewInk(Context& ctx) {
  const std::optional<i32> unchanged = units_.update(ctx, ink_.strokes());
  if (!unchanged) return false;
  if (*unchanged >= scores_.positionCount() - StrokeUnits::OpenCount) {
    scores_.close(*unchanged);
  } else {
    scores_.forget();  // the window of costs does not reach back so far
  }
  return true;
}

bool IdeographicInkClassifier::scorePositions(Context& ctx, i32 start, i32 end) {
  segments_.arrange(scores_.layout().spanCount);
  if (!segments_.reserve(ctx, end) || !scores_.open(ctx, end) || !labels_.markUsable(ctx, pipeline->consumer)) {
    return false;
  }
  labels_.setUsable(alphabet().roundClass, true);

  for (i32 position = start; position < end; position++) {
    for (i32 span = 0; span < scores_.spanCountAt(position); span++) {
      segments_.at(position, span) = measureSegment(ctx, position, span);
      if (!mayBeCharacter(position, span)) {
        scores_.giveUp(position, span);
        continue;
      }
      if (!runNetworks(ctx, position, span)) return false;
      scoreSegment(ctx, position, span);
    }
  }
  scores_.close(end);
  return true;
}

// ---- a segment ----

Box IdeographicInkClassifier::placeOf(i32 first, i32 last) const {
  const Box box = units_.extentOf(first, last).bounds();
  return {Fine * box.minX, Fine * box.minY, Fine * box.maxX, Fine * box.maxY};
}

IdeographicInkClassifier::Segment IdeographicInkClassifier::measureSegment(Context& ctx, i32 position, i32 span) const {
  const Box box = placeOf(position - span, position);
  const f64 exponent = resource().tuning.spanExponent;
  return {.box = box,
          .width = box.maxX - box.minX + Fine,
          .height = box.maxY - box.minY + Fine,
          .mass = 0,
          .spanFactor = exponent == 1 ? span + 1 : ctx.maths->hostPow(span + 1, exponent)};
}

/// Not with too many strokes, nor when several units make something that is both wide and thin.
bool IdeographicInkClassifier::mayBeCharacter(i32 position, i32 span) {
  const i64 strokeCount = units_.firstStroke(position + 1) - units_.firstStroke(position - span);
  if (strokeCount >= resource_->strokeLimit() || strokeCount > model_->features().mostStrokes()) return false;
  if (!resource().tuningFlag || span == 0) return true;
  const Segment& segment = segments_.at(position, span);
  const ClassifierResource517::Tuning& tuning = resource().tuning;
  const bool isWide = segment.width / units_.scale() >= f32(truncateTo<i32>(Fine * tuning.minimumWidth));
  const bool isThin = std::max(segment.height / segment.width, segment.width / segment.height) >= tuning.maximumAspect;
  return !(isWide && isThin);
}

}  // namespace tavorine
