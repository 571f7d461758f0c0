#include "resources/alphabetic_ink_resource.h"

#include <algorithm>

#include "resources/level_defaults.h"

namespace tavorine {

namespace {

constexpr u32 OldestVersion = 268;

/// By speed level.
constexpr i32 beamWidths[] = {8, 30, 50, 100, 100, 100, 200, 200, 200, 200, 200, 200, 200, 200, 250, 450};
constexpr i32 BeamWidthAlternative = 200;

}  // namespace

// ---- level defaults ----

bool ClassifierResource514::applyLevelDefaults(Context& ctx, RecognitionPipeline& pipeline) {
  const u32 speed = pipeline.speedQuality;
  const i32 openPositions = atLevel(OpenPositions, pipeline.precisionStep);
  fillUnsetSettings(pipeline, {.beamWidth = atLevel(beamWidths, speed),
                               .noPruning = speed > 13,
                               .settleLag = openPositions,
                               .wordSpan = openPositions});
  // With fewer networks none can be spared.
  return setLevelOptions(ctx, pipeline, networkCount(networksA) == std::size(networksA) ? featureOptions(speed) : 0);
}

bool ClassifierResource514::applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
  fillUnsetSettings(pipeline, {.beamWidth = BeamWidthAlternative, .noPruning = true, .settleLag = 20, .wordSpan = 0});
  return setLevelOptions(ctx, pipeline, featureOptionsAlternative(pipeline.speedQuality));
}

// ---- stored form ----

template <class Form>
bool ClassifierResource514::storedForm(Form& form) {
  Context& ctx = form.ctx;
  const u32 version = form.version;
  if (version < OldestVersion) return ctx.fail(ErrorBadFormat, version);
  const bool padded = version >= 269 && version <= 518;
  LegacyAlphabetOrder legacyOrder;

  u16 baseVersion = version >= 512 ? ClassifierResource::formatVersion : u16(version);
  if (version >= 512 && !form.number(baseVersion)) return false;
  auto base = form.part(baseVersion);
  if (!ClassifierResource::storedForm(base)) return false;

  if (!form.number(featureFlags) || !(version < 513 || form.number(maskedFeatureSet)) || !form.number(featureSizeA) ||
      !form.number(featureSizeB) || !form.number(featureSizeC) || !form.number(featureSizeD) ||
      !form.number(classifierFlags) || !form.number(classifierParamA) || !form.number(classifierParamB) ||
      !form.number(classifierParamC) || !form.number(classifierLimitA) || !form.number(classifierLimitB) ||
      !(version < 518 || form.number(classifierOption)) || !form.number(auxFlag) ||
      !(version < 273 || form.number(hasSecondSet)) || !storedNetworks(form, networksA, padded) ||
      !(hasSecondSet == 0 || storedNetworks(form, networksB, padded)) ||
      !(version < 514 ? form.template numberAs<u8>(outputCount) : form.number(outputCount))) {
    return false;
  }
  if constexpr (Form::reading) {
    if (version < 516 && !readLegacyOrder(form, legacyOrder)) return false;
  }

  const u32 labels = labelCount(ctx);
  if (!Form::reading && (labelSpanLow.count() != labels || labelSpanHigh.count() != labels)) {
    return ctx.fail(ErrorNotReady, this);
  }
  if (!form.array(labelSpanLow, labels) || !form.array(labelSpanHigh, labels) ||
      !(maskedFeatureSet == 0 || ((!padded || form.align(4)) && storedBlob(form, maskedNetwork))) ||
      !form.number(probabilityFloor) || !form.number(limitCount)) {
    return false;
  }

  // Without a tag it counts as none.
  u8 hasOptional = optionalNetwork && optionalNetwork->shape().networkTag != 0;
  if (!form.number(hasOptional) ||
      !(hasOptional == 0 || ((!padded || form.align(4)) && storedBlob(form, optionalNetwork)))) {
    return false;
  }
  u16 unused = 0;
  for (u32 output = 1; output < outputCount; output++) {
    if (!form.number(unused)) return false;
  }

  u16 modelVersion = version >= 517 ? CompactModel512::formatVersion : version >= 512 ? 274 : u16(version);
  if (!(version < 517 || form.number(modelVersion)) || !compactModel.storedForm(form, labels, modelVersion) ||
      !(version < 515 || (form.number(scaleMode) && form.number(hasScale) && (hasScale == 0 || form.number(scale)) &&
                          storedGroups(form))) ||
      !(version < 276 || storedAttachment(form)) ||
      !(version < 512 || storedCalibration(form, calibration, networksA))) {
    return false;
  }
  if constexpr (Form::reading) return version >= 516 || upgradeLabels(ctx, legacyOrder);
  return true;
}

template <class Form>
bool ClassifierResource514::storedGroups(Form& form) {
  u16 count = u16(groupCount());
  if (!form.number(count)) return false;
  if (count == 0) return true;
  if (!form.array(groupOffsets, count + 1u)) return false;
  if (Form::reading && !std::ranges::is_sorted(groupOffsets)) return form.ctx.fail(ErrorBadFormat, count);
  if (!Form::reading && groupOffsets.last() != groupMembers.count()) return form.ctx.fail(ErrorNotReady, this);
  return form.array(groupMembers, groupOffsets.last());
}

bool ClassifierResource514::readLegacyOrder(FormReader& form, LegacyAlphabetOrder& order) {
  const auto readOutput = [&](u16& output) {
    if (form.version >= 514) return form.number(output);
    u8 narrow;
    if (!form.number(narrow)) return false;
    output = narrow == 0xFF ? LabelNone : narrow;
    return true;
  };
  if (!order.entries.resize(form.ctx, outputCount) || !std::ranges::all_of(order.entries, readOutput)) return false;
  u16 unused;
  return readOutput(order.junkOutput) && readOutput(unused) && readOutput(order.dashOutput) && readOutput(unused) &&
         readOutput(order.roundOutput);
}

bool ClassifierResource514::upgradeLabels(Context& ctx, const LegacyAlphabetOrder& order) {
  Array<Label> map;
  if (!upgradeLegacyAlphabet(ctx, order, map)) return false;
  const u32 newCount = labelSet->labelCount(ctx);
  Array<u8> low, high;
  if (!compactModel.remapLabels(ctx, newCount, map) || !calibration.remapColumns(ctx, newCount, map) ||
      !low.assign(ctx, newCount, 1) || !high.assign(ctx, newCount, 0)) {
    return false;
  }
  for (u32 label = 0; label < map.count(); label++) {
    low[map[label]] = labelSpanLow[label];
    high[map[label]] = labelSpanHigh[label];
  }
  labelSpanLow = std::move(low);
  labelSpanHigh = std::move(high);
  return true;
}

/// Checks what the classifier relies on.
bool ClassifierResource514::finishLoading(Context& ctx, bool complete) {
  if (!complete || !connectNetworks(ctx, networksA, networksB)) return false;
  const u32 labels = labelCount(ctx);
  if (!std::ranges::all_of(groupMembers, [=](Label label) { return label < labels; })) {
    return ctx.fail(ErrorBadFormat, groupMembers.data());
  }
  if (maskedNetwork) {
    // Its two outputs tell whether strokes part or belong together.
    const NetworkShape& shape = maskedNetwork->shape();
    if (shape.inputCount > u32(countMaskBitsPlusOne(maskedFeatureSet)) || shape.outputCount < 3) {
      return ctx.fail(ErrorBadFormat, maskedNetwork.get());
    }
  }
  if (limitCount == 0xFFFF) limitCount = 3;
  if (probabilityFloor == -1.0f) probabilityFloor = 1e-6f;
  if (labels > 0) {
    spanLowMin = *std::ranges::min_element(labelSpanLow);
    spanHighMax = *std::ranges::max_element(labelSpanHigh);
  }
  return true;
}

u32 ClassifierResource514::resourceMemorySize(Context& ctx) {
  u32 size = u32(sizeof *this) + networkMemorySize(ctx, networksA) + networkMemorySize(ctx, networksB) +
             labelSpanLow.memorySize() + labelSpanHigh.memorySize() + compactModel.memorySize() +
             groupOffsets.memorySize() + groupMembers.memorySize() + calibration.memorySize();
  for (const Owned<WeightBlob>* network : {&maskedNetwork, &optionalNetwork}) {
    if (*network) size += (*network)->blobMemorySize(ctx);
  }
  return size;
}

// ---- tables ----

constinit const ClassifierResource514::Methods ClassifierResource514::table = [] {
  Methods methods = classifierResourceMethods<ClassifierResource514>();
  methods.classCount = [](Context&, Self* self) -> u32 {
    return static_cast<ClassifierResource514*>(self)->outputCount;
  };
  methods.getModelAt = [](Context&, Self* self, u32, u32 source) -> WeightBlob* {
    return source < 4 ? static_cast<ClassifierResource514*>(self)->networksA[source].get() : nullptr;
  };
  methods.subModelBlobC = [](Context&, Self* self, u32, u32 source) -> WeightBlob* {
    return source < 4 ? static_cast<ClassifierResource514*>(self)->networksB[source].get() : nullptr;
  };
  methods.auxiliaryObject = [](Context&, Self* self) -> WeightBlob* {
    return static_cast<ClassifierResource514*>(self)->maskedNetwork.get();
  };
  methods.keyedTable = [](Context& ctx, Self* self) {
    return static_cast<ClassifierResource514*>(self)->examples(ctx);
  };
  methods.setKeyedTable = [](Context& ctx, Self* self, KeyedObjectTable* table) {
    static_cast<ClassifierResource514*>(self)->attachedObject = Used<SharedObject>(ctx, table);
  };
  return methods;
}();
constinit const InterfaceEntry ClassifierResource514::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<ClassifierResource514>}, {}};

}  // namespace tavorine
