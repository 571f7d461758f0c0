/*
 * Describes ink by a vector of a constant, its likeness to each stored template and a choice of
 * simple measures. A matcher has to be set first, as its value count fixes the length of every
 * template. computeShapeFeatures leaves its results in features_ and measures_, and
 * writeQuantizedFeatures turns them into output, so they run in that order. Values are
 * fixed-point, with OneQ10 as 1.0.
 */
#include "engines/matching/ink_box_quantizer.h"

#include "core/object/stored_form.h"
#include "engines/features/q10.h"
#include "engines/matching/equal_steps.h"

namespace tavorine {
namespace {

constexpr u32 MeasureBits = (1u << InkBoxQuantizer::MeasureCount) - 1;
/// So that the whole vector counts in 16 bits.
constexpr u32 MostTemplates = UINT16_MAX - 1 - InkBoxQuantizer::MeasureCount;

/// Lets a form write an object that no holder keeps.
struct Borrowed {
  Object* object;
  Object* get() const { return object; }
  Object& operator*() const { return *object; }
  explicit operator bool() const { return object != nullptr; }
};

i16 toQ10(f32 value) {
  return roundTo<i16>(f64(value * OneQ10));
}

}  // namespace

bool InkBoxQuantizer::init(Context& ctx, const Parameters& block) {
  settings_ = block;
  return !block.matcher || useMatcher(ctx, block.matcher);
}

// The length of features_ records the matcher's value count at this moment. matcherFits compares
// against it, and templates_ is laid out in rows of that length.
bool InkBoxQuantizer::useMatcher(Context& ctx, InkInterpolator* matcher) {
  settings_.matcher = matcher;
  return features_.assign(ctx, matcher->matcherValueCount(ctx), 0);
}

/// A borrowed matcher may have been loaded anew, with vectors of another length.
bool InkBoxQuantizer::matcherFits(Context& ctx) const {
  return settings_.matcher && settings_.matcher->matcherValueCount(ctx) == features_.count();
}

// One routine reads and writes, so the order of the calls is the stored layout. The matcher comes
// first because reading needs its value count to know how long the templates are.
template <class Form>
bool InkBoxQuantizer::storedForm(Form& form) {
  if constexpr (Form::reading) {
    renew(*this);
    if (!form.object(loadedMatcher_, InkInterpolator::typeId) || !useMatcher(form.ctx, loadedMatcher_.get())) {
      return false;
    }
  } else {
    // If the matcher's length has changed, the templates no longer match the count that a reader
    // would derive from it.
    if (!matcherFits(form.ctx)) return form.ctx.fail(ErrorNotReady, this);
    if (!form.object(Borrowed{settings_.matcher}, InkInterpolator::typeId)) return false;
  }
  return form.number(templateCount_) && form.array(templates_, u64(templateCount_) * features_.count()) &&
         form.number(settings_.factor) && form.number(settings_.flags);
}

bool InkBoxQuantizer::finishLoading(Context& ctx, bool complete) {
  if (complete && (templateCount_ <= MostTemplates || ctx.fail(ErrorBadFormat, templateCount_))) return true;
  // A load that failed or brought too many templates leaves a fresh object, not a half-filled one.
  renew(*this);
  return false;
}

constinit const InkBoxQuantizer::Methods InkBoxQuantizer::table = {
    .object = objectMethods<InkBoxQuantizer>(),
    .templateMemorySize = slot<&InkBoxQuantizer::templateMemorySize>,
    .addTemplate = slot<&InkBoxQuantizer::addTemplate>,
    .computeShapeFeatures = slot<&InkBoxQuantizer::computeShapeFeatures>,
    .quantizerFeatureCount = slot<&InkBoxQuantizer::quantizerFeatureCount>,
    .quantizerScale = slot<&InkBoxQuantizer::quantizerScale>,
    .writeQuantizedFeatures = slot<&InkBoxQuantizer::writeQuantizedFeatures>,
};
constinit const InterfaceEntry InkBoxQuantizer::interfaces[] = {
    {Persistable::interfaceId, &persistable<InkBoxQuantizer>}, {}};

u32 InkBoxQuantizer::templateMemorySize(Context& ctx) const {
  const u32 perVector = 4 + features_.count() * u32(sizeof(i16));
  return (templateCount_ + 1u) * perVector + (settings_.matcher ? settings_.matcher->matcherExtraSize(ctx) : 0);
}

u16 InkBoxQuantizer::quantizerFeatureCount(Context&) const {
  // For 5 templates and 2 chosen measures this is 8. It has to agree with what
  // writeQuantizedFeatures writes, as that takes no length for its buffer.
  return u16(1 + templateCount_ + std::popcount(settings_.flags & MeasureBits));
}

bool InkBoxQuantizer::addTemplate(Context& ctx, const PointSequenceList* ink) {
  if (!matcherFits(ctx)) return ctx.fail(ErrorNotReady, this);
  if (templateCount_ == MostTemplates) return ctx.fail(ErrorCapacityExhausted, this);
  const u32 before = templates_.count();
  if (!templates_.resizeForOverwrite(ctx, u64(before) + features_.count())) return false;
  if (!settings_.matcher->extractMatchFeatures(ctx, ink, templates_.data() + before)) {
    // The matcher writes straight into the new tail. Cutting it off after a failure keeps
    // templates_ at templateCount_ whole rows.
    templates_.truncate(before);
    return false;
  }
  templateCount_++;
  return true;
}

bool InkBoxQuantizer::computeShapeFeatures(Context& ctx, const PointSequenceList* ink, i32 baseline, i16 unit) {
  if (!matcherFits(ctx)) return ctx.fail(ErrorNotReady, this);
  if (!settings_.matcher->extractMatchFeatures(ctx, ink, features_.data())) return false;
  if ((settings_.flags & MeasureBits) == 0) return true;

  const BoxI16 box = boundsOfPointsI16(ink->points);
  i64 sumY = 0;
  for (const Point<i16> point : ink->points) sumY += point.y;
  const i64 meanY = sumY / ink->points.count();
  const f32 length = lengthOfStrokes(ctx, *ink, 0, ink->count());

  // All but the length are divided as integers, so they move in steps of 1.0. Networks were trained on these steps.
  const auto inUnits = [&](i64 distance) { return unit == 0 ? 0 : distance / unit; };
  const auto fromMinusOne = [](i64 steps) { return clampTo<i16>((steps - 1) * OneQ10); };
  measures_[StrokeCount] = fromMinusOne(ink->count() / 4);
  measures_[Width] = fromMinusOne(inUnits(box.maxX - box.minX) / 2);
  measures_[Height] = fromMinusOne(inUnits(box.maxY - box.minY) / 2);
  // Rounded only once, at the end: a length of 130 with unit 25 gives -1 + 5.2 / 4 = 0.3.
  measures_[Length] = toQ10(-1 + (unit == 0 ? 0 : length / f32(unit)) / 4);
  // The 4 is added before the division so that a mean up to 4 units above the baseline does not go
  // negative. On the baseline the result is 0, one unit above it 3 / 4 = 0 steps and so -1.0.
  measures_[MeanY] = fromMinusOne((inUnits(meanY - baseline) + 4) / 4);
  // Measured from one unit above the baseline up to the top of the box, as y grows downwards.
  measures_[Ascent] = fromMinusOne(inUnits(i64(baseline) - unit - box.minY) / 2);
  measures_[Descent] = fromMinusOne(inUnits(box.maxY - i64(baseline)) / 2);
  return true;
}

void InkBoxQuantizer::writeQuantizedFeatures(Context& ctx, const i16* lows, const i16* highs, i16* out) const {
  u32 count = 0;
  out[count++] = OneQ10;
  const bool comparable = matcherFits(ctx);
  for (u32 i = 0; i < templateCount_; i++) {
    const i16* example = templates_.data() + size_t(i) * features_.count();
    const f32 distance =
        comparable ? settings_.factor * settings_.matcher->pointwiseDistance(ctx, features_.data(), example) : 1;
    // Maps distance to likeness: 0 gives 1, 1 gives 0, 3 gives -0.5, and large distances approach
    // -1.
    out[count++] = toQ10((1 - distance) / (1 + distance));
  }
  for (u32 bit = 0; bit < MeasureCount; bit++) {
    // Chosen measures are packed without gaps, so the place of one depends on which lower bits are
    // set.
    if (settings_.flags >> bit & 1) out[count++] = measures_[bit];
  }
  if (!lows || !highs) return;
  // lows and highs follow the output order and include an entry for the constant at index 0. If
  // either is null, the values stay unstretched.
  for (u32 i = 0; i < count; i++) out[i] = clampTo<i16>(stretchQ10(out[i], lows[i], highs[i]));
}

}  // namespace tavorine
