/*
 * Loads and stores what the segment classifier needs, and supplies its decoder defaults and
 * options. One `storedForm` serves each direction: base and feature settings come first, then the
 * networks, then the per-class spans, curves, class model and calibration. Each part relies on
 * those before it, as the flags tell which networks follow and the networks tell how many classes
 * there are. After reading, working values are derived and streams without an alphabet are
 * upgraded.
 */
#include "resources/segment_resource.h"

#include <algorithm>

#include "resources/level_defaults.h"
#include "tavorine/properties.h"

namespace tavorine {

// ---- settings ----

bool SegmentClassifierResource::applyLevelDefaults(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr i32 beamWidths[] = {8, 75, 150, 150, 150, 150, 200, 200, 200, 200, 200, 200, 200, 200, 300, 500};
  return applyLevel(ctx, pipeline, atLevel(beamWidths, pipeline.speedQuality));
}

bool SegmentClassifierResource::applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr u32 LastLevelThatPrunes = 3;
  const u32 speed = pipeline.speedQuality;
  // The beam is 200 at each level, so speed acts only through pruning and the feature options:
  // level 3 still prunes, level 4 does not.
  fillUnsetSettings(pipeline,
                    {.beamWidth = 200, .noPruning = speed > LastLevelThatPrunes, .settleLag = 20, .wordSpan = 20});
  return setLevelOptions(ctx, pipeline, featureOptionsAlternative(speed));
}

bool SegmentClassifierResource::fillClassifierOptions(Context&, ClassifierOptionRecord* record) {
  constexpr u8 bytesA[] = {0, 0, 1}, bytesB[] = {1, 1, 0, 0};
  record->classifierIndex = facts.classifierIndex;
  record->optionValueCount = u8(std::size(optionValues_));
  record->optionValues = optionValues_;
  record->optionFloatA = 0.5f;
  record->optionFloatB = 1;
  // The copies do not check for room: the record's arrays need at least three and four entries.
  std::ranges::copy(bytesA, record->optionBytesA);
  std::ranges::copy(bytesB, record->optionBytesB);
  return true;
}

// Null changes nothing and still succeeds. `workingFactorA` keeps its old value, since only
// `findWorkingValues` copies the factor there.
bool SegmentClassifierResource::setClassifierScale(Context&, const f32* value) {
  if (value) scoreFactorA = *value;
  return true;
}

// ---- stored form ----

template <class Form>
bool SegmentClassifierResource::storedForm(Form& form) {
  Context& ctx = form.ctx;
  const u32 version = form.version;
  const bool hasAlphabet = version >= 514;
  // The order of these calls is the layout of the stream. `storedModels` needs the flags read
  // before it, and `countClasses` the networks read by it. Before version 516 `classifierOption`
  // is not in the stream and keeps its value.
  if (!storedBase(form) || !form.number(featureFlags) || !form.number(featureSizeA) || !form.number(featureSizeB) ||
      !form.number(featureSizeC) || !form.number(featureSizeD) || !form.number(optionByte1) ||
      !form.number(classifierFlags) || !form.number(classifierParamA) || !form.number(classifierParamB) ||
      !form.number(classifierParamC) || !form.number(classifierLimitA) || !form.number(classifierLimitB) ||
      !(version < 516 || form.number(classifierOption)) || !storedModels(form) || !countClasses(ctx)) {
    return false;
  }

  LegacyAlphabetOrder order;
  if constexpr (Form::reading) {
    u16 unused = 0;
    if (!hasAlphabet && !readLegacyOrder(form, version < 513, order,
                                         {&order.dashOutput, &unused, &order.gapOutput, &order.junkOutput})) {
      return false;
    }
  } else if (labelSpanLow.count() != outputCount || labelSpanHigh.count() != outputCount) {
    // Both span arrays must have one entry per class before they can be written.
    return ctx.fail(ErrorNotReady, this);
  }
  if (!form.array(labelSpanLow, outputCount) || !form.array(labelSpanHigh, outputCount) || !form.number(scoreFactorA) ||
      !form.number(scoreFactorB) || !form.values(std::span(scoreParams)) || !form.values(std::span(tailParams))) {
    return false;
  }
  if (version < OldestVersion) return ctx.fail(ErrorBadFormat, version);
  if (!storedShapes(form, compactModel, 515) || !(version < 512 || storedCalibration(form, calibration, networksA))) {
    return false;
  }
  if constexpr (Form::reading) {
    // Comes last because `upgradeLabels` takes the class model and calibration just read, together
    // with the legacy order from further up. Whichever way the stream went, a resource without an
    // alphabet is refused.
    findWorkingValues();
    Array<Label> map;
    if (!hasAlphabet && !upgradeLabels(ctx, order, compactModel, calibration, map)) return false;
    if (!labelSet) return ctx.fail(ErrorBadFormat, this);
  }
  return true;
}

template <class Form>
bool SegmentClassifierResource::storedModels(Form& form) {
  // Version 517 still pads each blob to 4 bytes, 518 no longer does. An optional blob has its
  // presence byte first and the padding after it, so an absent one takes that byte alone.
  const bool padded = form.version >= 269 && form.version <= 517;
  const auto stored = [&](Owned<WeightBlob>& blob) { return (!padded || form.align(4)) && storedBlob(form, blob); };
  const auto storedIfPresent = [&](Owned<WeightBlob>& blob) {
    u8 isPresent = blob && blob->shape().networkTag != 0;  // without a tag it counts as none
    return form.number(isPresent) && (isPresent == 0 || stored(blob));
  };
  // Streams before 517 have only the first two factors; the third then keeps its default of 0.
  if (!stored(baseNetwork) || !form.values(std::span(baseFactors, form.version >= 517 ? 3 : 2))) return false;

  // The position here is the index into `networksA` and `extraModels`, so the order must not
  // change. A group without a flag set has nothing in the stream.
  const i32 bits[GroupCount] = {featureFlags & PointFeatureBits, featureFlags & RasterFeatureBits,
                                classifierFlags & RunFeatureBits, classifierFlags & ShapeGridBits};
  for (u32 group = 0; group < GroupCount; group++) {
    if (bits[group] == 0) continue;
    if (!stored(networksA[group])) return false;
    if (group < std::size(extraModels) && !std::ranges::all_of(extraModels[group], storedIfPresent)) return false;
  }
  return true;
}

/// Their number is not stored: the first network tells it.
bool SegmentClassifierResource::countClasses(Context& ctx) {
  for (const Owned<WeightBlob>& network : networksA) {
    if (!network) continue;
    // One output is not a class: 101 outputs make 100 classes. With no outputs at all the
    // subtraction wraps to a huge number, which the next test rejects too.
    const u32 count = network->shape().outputCount - 1;
    if (count >= LabelNone) return ctx.fail(ErrorBadFormat, count);
    outputCount = u16(count);
    return true;
  }
  return false;
}

// 255 means no span. It can't lower the minimum and needs no test there, but it would swamp the
// maximum: highs of 3, 255 and 5 must give 5. Both extremes start from the members' defaults, 255
// and 0.
void SegmentClassifierResource::findWorkingValues() {
  for (const u8 span : labelSpanLow) spanLowMin = std::min(spanLowMin, span);
  for (const u8 span : labelSpanHigh) {
    if (span != NoSpan) spanHighMax = std::max(spanHighMax, span);
  }
  workingFactorA = scoreFactorA;
  workingFactorB = -scoreFactorB;
}

u32 SegmentClassifierResource::resourceMemorySize(Context& ctx) {
  // The span arrays have one byte per class each, hence `2u * outputCount`.
  return u32(sizeof *this) + networkMemorySize(ctx, {&baseNetwork, 1}) + networkMemorySize(ctx, networksA) +
         2u * outputCount + compactModel.memorySize();
}

// ---- tables ----

constinit const SegmentClassifierResource::Methods SegmentClassifierResource::table = [] {
  Methods methods = alphabeticMethods<SegmentClassifierResource>();
  methods.fillClassifierOptions = slot<&SegmentClassifierResource::fillClassifierOptions>;
  // Does nothing, so a caller may hand over a table without asking which kind of resource this is.
  methods.setKeyedTable = [](Context&, Self*, KeyedObjectTable*) {};
  return methods;
}();
constinit const InterfaceEntry SegmentClassifierResource::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<SegmentClassifierResource>}, {}};
constinit const PropertyRecord SegmentClassifierResource::properties[] = {
    property<nullptr, &SegmentClassifierResource::setClassifierScale>(ClassifierScaleProperty), {}};

}  // namespace tavorine
