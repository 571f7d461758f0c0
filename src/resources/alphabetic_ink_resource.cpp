/*
 * Passes the body of the ink classifier's resource through a form in one template, in the order of
 * the format, and picks beam widths for the speed levels. Bodies before version 516 carry no
 * alphabet: `storedForm` reads their legacy order instead and ends in `upgradeOlderStream`, which
 * moves the stroke spans to the new labels. `finishLoading` has to run after that, because it
 * connects the networks, replaces markers for unset values and derives the span limits from the
 * final arrays.
 */
#include "resources/alphabetic_ink_resource.h"

#include <algorithm>

#include "resources/level_defaults.h"

namespace tavorine {

// ---- level defaults ----

bool ClassifierResource514::applyLevelDefaults(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr i32 beamWidths[] = {8, 30, 50, 100, 100, 100, 200, 200, 200, 200, 200, 200, 200, 200, 250, 450};
  return applyLevel(ctx, pipeline, atLevel(beamWidths, pipeline.speedQuality));
}

bool ClassifierResource514::applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr i32 BeamWidth = 200;
  return applyAlternativeLevel(ctx, pipeline, BeamWidth);
}

// ---- stored form ----

template <class Form>
bool ClassifierResource514::storedForm(Form& form) {
  Context& ctx = form.ctx;
  const u32 version = form.version;
  if (version < OldestVersion) return ctx.fail(ErrorBadFormat, version);
  // Up to version 518 the network blobs are padded to 4 bytes, and before 514 the output count is
  // a single byte. A body of version 515, for example, is padded, has the wide count and still
  // needs the alphabet upgrade.
  const bool padded = version >= 269 && version <= 518, narrow = version < 514, hasAlphabet = version >= 516;
  LegacyAlphabetOrder order;

  // A field that a version lacks keeps its initial value. A body of version 512 thus leaves
  // `maskedFeatureSet` at 0x1FFFF, so the masked network is still expected further down.
  // `hasSecondSet` must come before the network sets, as it decides whether the second one
  // follows.
  if (!storedBase(form) || !form.number(featureFlags) || !(version < 513 || form.number(maskedFeatureSet)) ||
      !storedFeatureSizes(form) || !(version < 518 || form.number(classifierOption)) || !form.number(auxFlag) ||
      !(version < 273 || form.number(hasSecondSet)) || !storedNetworkSets(form, padded) ||
      !(narrow ? form.template numberAs<u8>(outputCount) : form.number(outputCount))) {
    return false;
  }
  u16 unused = 0;
  if constexpr (Form::reading) {
    if (!hasAlphabet &&
        !readLegacyOrder(form, narrow, order,
                         {&order.junkOutput, &unused, &order.dashOutput, &unused, &order.roundOutput})) {
      return false;
    }
  }

  // The span arrays go without a length of their own, so both must match the label count before
  // anything but a reader handles them.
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
  // When reading, the stored flag replaces the one computed above. Otherwise a network with tag 0
  // is left out together with its blob.
  if (!form.number(hasOptional) ||
      !(hasOptional == 0 || ((!padded || form.align(4)) && storedBlob(form, optionalNetwork)))) {
    return false;
  }
  // One 16-bit number for each output after the first: 79 of them for 80 outputs. They are 0 when
  // written and dropped when read, but must be passed for the next fields to line up.
  for (u32 output = 1; output < outputCount; output++) {
    if (!form.number(unused)) return false;
  }

  if (!storedShapes(form, compactModel, 517) || !(version < 515 || storedScaleAndGroups(form)) ||
      !(version < 276 || storedAttachment(form)) ||
      !(version < 512 || storedCalibration(form, calibration, networksA))) {
    return false;
  }
  return hasAlphabet || upgradeOlderStream(ctx, order);
}

// `map[old]` is the new label, so `map[5] == 7` moves the span of label 5 to 7. New labels that
// nothing moves to keep low 1 and high 0, a range that no stroke count fits. The new arrays are
// sized after `upgradeLabels`, and the old ones are replaced at the end because the loop still
// reads them.
bool ClassifierResource514::upgradeOlderStream(Context& ctx, const LegacyAlphabetOrder& order) {
  Array<Label> map;
  Array<u8> low, high;
  if (!upgradeLabels(ctx, order, compactModel, calibration, map) || !low.assign(ctx, labelCount(ctx), 1) ||
      !high.assign(ctx, labelCount(ctx), 0)) {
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
  if (maskedNetwork) {
    // Its two outputs tell whether strokes part or belong together.
    const NetworkShape& shape = maskedNetwork->shape();
    if (shape.inputCount > u32(countMaskBitsPlusOne(maskedFeatureSet)) || shape.outputCount < 3) {
      return ctx.fail(ErrorBadFormat, maskedNetwork.get());
    }
  }
  // 0xFFFF and -1 stand for values that were not set; they become the same defaults that the
  // fields start with.
  if (limitCount == 0xFFFF) limitCount = 3;
  if (probabilityFloor == -1.0f) probabilityFloor = 1e-6f;
  // Without labels there is no smallest element to dereference, and both limits stay 0.
  if (!labelSpanLow.empty()) {
    spanLowMin = *std::ranges::min_element(labelSpanLow);
    spanHighMax = *std::ranges::max_element(labelSpanHigh);
  }
  return true;
}

u32 ClassifierResource514::resourceMemorySize(Context& ctx) {
  u32 size = u32(sizeof *this) + partsMemorySize(ctx) + labelSpanLow.memorySize() + labelSpanHigh.memorySize();
  for (const Owned<WeightBlob>* network : {&maskedNetwork, &optionalNetwork}) {
    if (*network) size += (*network)->blobMemorySize(ctx);
  }
  return size;
}

// ---- tables ----

constinit const ClassifierResource514::Methods ClassifierResource514::table = [] {
  // Adds access to the masked network to the shared methods; the result is null if there is none.
  Methods methods = alphabeticMethods<ClassifierResource514>();
  methods.auxiliaryObject = [](Context&, Self* self) -> WeightBlob* {
    return static_cast<ClassifierResource514*>(self)->maskedNetwork.get();
  };
  return methods;
}();
constinit const InterfaceEntry ClassifierResource514::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<ClassifierResource514>}, {}};

}  // namespace tavorine
