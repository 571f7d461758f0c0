/*
 * Passes the body of the mixed classifier's resource through a form and chooses its beam widths.
 * The layout resembles that of the ink resource without stroke spans and extra networks, but
 * several version limits are one lower. Bodies without an alphabet are upgraded at the end of
 * `storedForm`, when the compact model and the calibration that have to follow the new labels are
 * loaded.
 */
#include "resources/alphabetic_mixed_resource.h"

#include "families/resource_name.h"
#include "resources/level_defaults.h"

namespace tavorine {

bool ClassifierResource513::isArabicLanguage() const {
  const std::string_view language = localePrefix(nameOf(*this));
  return language == "ar" || language == "arabic";
}

bool ClassifierResource513::applyLevelDefaults(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr i32 beamWidths[] = {8, 30, 50, 100, 100, 100, 150, 200, 200, 200, 200, 200, 200, 200, 300, 400};
  return applyLevel(ctx, pipeline, atLevel(beamWidths, pipeline.speedQuality));
}

bool ClassifierResource513::applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
  constexpr i32 BeamWidth = 150;
  return applyAlternativeLevel(ctx, pipeline, BeamWidth);
}

template <class Form>
bool ClassifierResource513::storedForm(Form& form) {
  const u32 version = form.version;
  if (version < OldestVersion) return form.ctx.fail(ErrorBadFormat, version);
  // The alphabet is stored from version 515 on. Version 514 is padded, has the wide output count
  // and takes the upgrade path.
  const bool padded = version >= 269 && version <= 517, narrow = version < 513, hasAlphabet = version >= 515;
  LegacyAlphabetOrder order;

  // `hasSecondSet` is present in all accepted versions here, and has to be known before the
  // network sets are passed.
  if (!storedBase(form) || !form.number(featureFlags) || !storedFeatureSizes(form) ||
      !(version < 517 || form.number(classifierOption)) || !form.number(hasSecondSet) ||
      !storedNetworkSets(form, padded) ||
      !(narrow ? form.template numberAs<u8>(outputCount) : form.number(outputCount))) {
    return false;
  }
  if constexpr (Form::reading) {
    u16 unused;
    if (!hasAlphabet && !readLegacyOrder(form, narrow, order, {&order.junkOutput, &unused, &order.dashOutput})) {
      return false;
    }
  }
  if (!storedShapes(form, compactModel, 516) || !(version < 514 || storedScaleAndGroups(form)) ||
      !(version < 276 || storedAttachment(form)) ||
      !(version < 512 || storedCalibration(form, calibration, networksA))) {
    return false;
  }
  // Receives the moves from old to new labels, which are not needed afterwards: this class has no
  // further arrays per label to rearrange.
  Array<Label> map;
  return hasAlphabet || upgradeLabels(form.ctx, order, compactModel, calibration, map);
}

constinit const ClassifierResource513::Methods ClassifierResource513::table =
    alphabeticMethods<ClassifierResource513>();
constinit const InterfaceEntry ClassifierResource513::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<ClassifierResource513>}, {}};

}  // namespace tavorine
