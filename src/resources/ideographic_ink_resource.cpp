/*
 * Stores, loads and measures the resource of the ideographic ink classifier, and sets its
 * alternative level defaults. One template serves reading and writing, so the order of its calls
 * is the order of the stream, and version bounds guard the fields that not every stream has.
 * Streams without an alphabet bring a list that the last step turns into labels for the shapes,
 * the calibration and the groups.
 */
#include "resources/ideographic_ink_resource.h"

#include <algorithm>

namespace tavorine {

bool ClassifierResource517::applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr i32 BeamWidth = 100, ClusterCount = 90;
  return applyAlternativeLevel(ctx, pipeline, BeamWidth, ClusterCount);
}

// ---- stored form ----

template <class Form>
bool ClassifierResource517::storedForm(Form& form) {
  const u32 version = form.version;
  // The two bounds are independent: a stream of version 516 has an alphabet and still pads before
  // its networks.
  const bool padded = version < 519, hasAlphabet = version >= 515;
  LegacyAlphabetOrder order;

  // Flags and sizes come before the networks because hasGroup needs them. Before version 518
  // classifierOption keeps its default of 1.
  if (!storedBase(form) || !form.number(featureFlags) || !storedFeatureSizes(form) ||
      !(version < 518 || form.number(classifierOption)) || !storedBoundsTables(form) || !form.number(hasPreSet) ||
      !storedClusters(form, padded) || !storedNetworks(form, networksA, padded) || !form.number(outputCount)) {
    return false;
  }
  if constexpr (Form::reading) {
    if (!hasAlphabet && !readLegacyOrder(form, false, order, {&order.junkOutput})) return false;
  } else if (outputSpanLow.count() != outputCount || outputSpanHigh.count() != outputCount) {
    // Both arrays are written with outputCount entries, so other lengths are refused before they
    // are touched.
    return form.ctx.fail(ErrorNotReady, this);
  }
  // Calibration follows the networks because it is sized by their number. The upgrade comes last,
  // as it renumbers what was read before. A stream of version 513, for example, has groups and
  // calibration, but no cost terms, attachment or levels, and ends with the upgrade.
  return form.array(outputSpanLow, outputCount) && form.array(outputSpanHigh, outputCount) &&
         (version < 516 || (form.number(costTermMode) && form.number(costTermOffset) && form.number(costTermSlope))) &&
         storedShapes(form, compactModel, 516) && (version < 276 || storedGroupsAndTuning(form)) &&
         (version < 514 || storedAttachment(form)) &&
         (version < 512 || storedCalibration(form, calibration, networksA)) && (version < 517 || storedLevels(form)) &&
         (hasAlphabet || upgradeOlderStream(form.ctx, order));
}

template <class Form>
bool ClassifierResource517::storedGroupsAndTuning(Form& form) {
  // Even zero groups take one offset in the stream. A writer without offsets therefore writes a
  // count of 0 and a single 0, which storedGroups reads back as one offset and no members.
  u16 count = u16(groupCount()), onlyOffset = 0;
  if (!form.number(count) ||
      !(Form::reading || !groupOffsets.empty() ? storedGroups(form, count) : form.number(onlyOffset))) {
    return false;
  }
  return form.number(tuningFlag) && form.number(tuning.minimumWidth) && form.number(tuning.maximumAspect) &&
         form.number(tuning.spanExponent) && form.number(tuning.offsetWeight) && form.number(tuning.sizeWeight) &&
         form.number(tuning.closenessWeight) && form.number(tuning.gapWeight) && form.number(tuning.idealGap) &&
         (form.version < 277 || form.number(tuning.splitFactor));
}

bool ClassifierResource517::upgradeOlderStream(Context& ctx, const LegacyAlphabetOrder& order) {
  Array<Label> map;
  if (!upgradeLabels(ctx, order, compactModel, calibration, map)) return false;
  for (Label& member : groupMembers) {
    // Members still carry the old numbers here, so each must be inside the map before it is looked
    // up.
    if (member >= map.count()) return ctx.fail(ErrorBadFormat, member);
    member = map[member];
  }
  return true;
}

bool ClassifierResource517::finishLoading(Context& ctx, bool complete) {
  if (!complete || !connectParts(ctx, {})) return false;
  // Without classes there is no smallest or largest element to read, and both limits stay 0. Lows
  // of 2, 1, 3 and highs of 4, 2, 6 give 1 and 6.
  if (outputCount > 0) {
    spanLowMin = *std::ranges::min_element(outputSpanLow);
    spanHighMax = *std::ranges::max_element(outputSpanHigh);
  }
  return true;
}

u32 ClassifierResource517::resourceMemorySize(Context& ctx) {
  return u32(sizeof *this) + partsMemorySize(ctx) + outputSpanLow.memorySize() + outputSpanHigh.memorySize() +
         compactModel.memorySize();
}

// ---- tables ----

constinit const ClassifierResource517::Methods ClassifierResource517::table =
    ideographicMethods<ClassifierResource517>();
constinit const InterfaceEntry ClassifierResource517::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<ClassifierResource517>}, {}};

}  // namespace tavorine
