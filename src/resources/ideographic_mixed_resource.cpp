/*
 * Stores, loads and measures the resource of the ideographic mixed classifier, whose networks can
 * have a second set of output stages on top. The flag for that set is stored ahead of the
 * networks, and both the check after loading and the method table depend on what was loaded there.
 */
#include "resources/ideographic_mixed_resource.h"

namespace tavorine {

bool ClassifierResource516::applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr i32 BeamWidth = 200, ClusterCount = 1000;
  return applyAlternativeLevel(ctx, pipeline, BeamWidth, ClusterCount);
}

template <class Form>
bool ClassifierResource516::storedForm(Form& form) {
  const u32 version = form.version;
  const bool padded = version < 520, hasAlphabet = version >= 515;
  LegacyAlphabetOrder order;

  // Both sets are read by the same group test, so the second has a stage for each group that has a
  // network in the first.
  if (!storedBase(form) || !form.number(featureFlags) || !storedFeatureSizes(form) ||
      !(version < 519 || form.number(classifierOption)) || !storedBoundsTables(form) || !form.number(hasPreSet) ||
      !form.number(hasSecondSet) || !storedClusters(form, padded) || !storedNetworks(form, networksA, padded) ||
      !(hasSecondSet == 0 || storedNetworks(form, networksB, padded)) || !form.number(outputCount)) {
    return false;
  }
  if constexpr (Form::reading) {
    if (!hasAlphabet && !readLegacyOrder(form, false, order, {&order.junkOutput})) return false;
  }
  if (!(version < 517 || form.number(penaltyMode)) || !storedShapes(form, compactModel, 516) ||
      !(version < 514 || storedAttachment(form)) ||
      !(version < 512 || storedCalibration(form, calibration, networksA)) || !(version < 518 || storedLevels(form))) {
    return false;
  }
  // Only the shapes and the calibration need the map; this form stores no label groups that would
  // have to be renumbered.
  Array<Label> map;
  return hasAlphabet || upgradeLabels(form.ctx, order, compactModel, calibration, map);
}

u32 ClassifierResource516::resourceMemorySize(Context& ctx) {
  return u32(sizeof *this) + partsMemorySize(ctx) + networkMemorySize(ctx, networksB) + compactModel.memorySize();
}

constinit const ClassifierResource516::Methods ClassifierResource516::table = [] {
  Methods methods = ideographicMethods<ClassifierResource516>();
  // Going through stages() gives null for every source when hasSecondSet is 0.
  methods.subModelBlobC = [](Context&, Self* self, u32, u32 source) {
    return blobAt(static_cast<ClassifierResource516*>(self)->stages(), source);
  };
  return methods;
}();
constinit const InterfaceEntry ClassifierResource516::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<ClassifierResource516>}, {}};

}  // namespace tavorine
