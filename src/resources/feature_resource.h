// What the resources of the four feature classifiers have in common: how ink is turned into features, networks that
// score them, group by group, and stored examples. The classifiers read the fields directly; they were checked against
// each other when the resource was loaded. `AlphabeticResource` and `IdeographicResource` go on from here.
#pragma once

#include <span>

#include "engines/features/feature_classifier.h"
#include "engines/features/feature_groups.h"
#include "engines/features/ink_feature_extractor.h"
#include "engines/networks/stored_blob.h"
#include "families/classifier_resource.h"
#include "resources/keyed_object_table.h"

namespace tavorine {

/// For each value of a feature vector the two that are stretched to -1.0 and 1.0.
struct FeatureBoundsTable {
  u8 present = 0;
  Array<i16> low, high;

  const i16* lows() const { return present ? low.data() : nullptr; }
  const i16* highs() const { return present ? high.data() : nullptr; }
  bool covers(u32 vectorLength) const { return !present || std::min(low.count(), high.count()) >= vectorLength; }
};

struct FeatureResource : ClassifierResource {
  using Blobs = std::span<const Owned<WeightBlob>>;

  // ---- how ink is fitted into a square ----
  u8 scaleMode = 0, hasScale = 0;  ///< always centre, always scale
  u16 scale = 8192;                ///< the side

  // ---- arguments of `initFeatureExtractor` ----
  u16 featureFlags = 0;
  i16 featureSizeA = 0, featureSizeB = 0, featureSizeC = 0,
      featureSizeD = 0;  ///< points, zones, zone size, binary places

  // ---- settings of the `FeatureClassifier` ----
  u16 classifierFlags = 0;
  i16 classifierParamA = 0, classifierParamB = 0, classifierParamC = 0;  ///< points, cell of the crossing search, runs
  i16 classifierLimitA = 0, classifierLimitB = 0;                        ///< columns and rows of the shape grid
  i8 classifierOption = 1;
  u8 tightExtents = 1;  ///< the same for all resources of a class

  // ---- only for ideographs ----
  bool knowsDirectionGrid = false;
  i16 classifierLimitC = 0, classifierLimitD = 0;  ///< its columns and rows
  FeatureBoundsTable pointFeatureBounds;           ///< for both groups of the extractor
  FeatureBoundsTable runFeatureBounds, shapeFeatureBounds, directionFeatureBounds;

  u16 outputCount = 0;                ///< class c of the networks is label c
  Used<SharedObject> attachedObject;  ///< usually examples, see `examples`

  /// Labels that pool their scores: group g has the members from groupOffsets[g] to before groupOffsets[g + 1].
  Array<u16> groupOffsets;
  Array<Label> groupMembers;
  u32 groupCount() const { return groupOffsets.empty() ? 0 : groupOffsets.count() - 1; }
  std::span<const Label> labelGroup(u32 group) const {
    return groupMembers.all().subspan(groupOffsets[group], size_t(groupOffsets[group + 1] - groupOffsets[group]));
  }

  /// The flags to use are what the recognizer's options leave of `featureFlags` and `classifierFlags`. `pairFeatures`
  /// are the features of stroke pairs.
  bool initExtractor(Context&, InkFeatureExtractor&, u32 usedFlags, u32 pairFeatures) const;
  FeatureClassifierSettings featureClassifierSettings(u32 usedFlags) const;
  /// The extractor's points must leave each stroke of a character three.
  i32 strokeLimit() const { return featureSizeA / 3; }
  /// Vectors for a classifier to compare ink with; null when something else is attached.
  KeyedObjectTable* examples(Context&) const;

 protected:
  bool hasGroup(u32 group) const;

  // ---- parts of the stored forms ----

  /// The part of `ClassifierResource`, with its version where that is stored.
  template <class Form>
  bool storedBase(Form& form) {
    u16 version = form.version >= 512 ? ClassifierResource::formatVersion : u16(form.version);
    if (form.version >= 512 && !form.number(version)) return false;
    auto base = form.part(version);
    return ClassifierResource::storedForm(base);
  }
  /// From `featureSizeA` to the last grid.
  template <class Form>
  bool storedFeatureSizes(Form& form) {
    return form.number(featureSizeA) && form.number(featureSizeB) && form.number(featureSizeC) &&
           form.number(featureSizeD) && form.number(classifierFlags) && form.number(classifierParamA) &&
           form.number(classifierParamB) && form.number(classifierParamC) && form.number(classifierLimitA) &&
           form.number(classifierLimitB) &&
           (!knowsDirectionGrid || (form.number(classifierLimitC) && form.number(classifierLimitD)));
  }
  /// A network for each group that is on. Some older streams pad before each of them.
  template <class Form>
  bool storedNetworks(Form& form, std::span<Owned<WeightBlob>> networks, bool padded) {
    for (u32 group = 0; group < networks.size(); group++) {
      if (hasGroup(group) && ((padded && !form.align(4)) || !storedBlob(form, networks[group]))) return false;
    }
    return true;
  }
  /// An older stream's entry for each output, then its special outputs. Narrow ones take a byte each.
  bool readLegacyOrder(FormReader&, bool narrow, LegacyAlphabetOrder&, std::initializer_list<u16*> specialOutputs);
  /// Offsets and members of so many groups of labels; their count comes before.
  template <class Form>
  bool storedGroups(Form& form, u16 count) {
    if (!form.array(groupOffsets, count + 1u)) return false;
    if (Form::reading && !std::ranges::is_sorted(groupOffsets)) return form.ctx.fail(ErrorBadFormat, count);
    if (!Form::reading && groupOffsets.last() != groupMembers.count()) return form.ctx.fail(ErrorNotReady, this);
    return form.array(groupMembers, groupOffsets.last());
  }
  /// A class model with two shapes for each label. Streams before `versionStoredFrom` do not say which body it has.
  template <class Form, class Model>
  bool storedShapes(Form& form, Model& model, u32 versionStoredFrom) {
    constexpr u16 LastBodyWithoutBands = 274;
    const bool isStored = form.version >= versionStoredFrom;
    u16 version = isStored ? Model::formatVersion : form.version >= 512 ? LastBodyWithoutBands : u16(form.version);
    return (!isStored || form.number(version)) && model.storedForm(form, labelCount(form.ctx), version);
  }
  template <class Form>
  bool storedAttachment(Form& form) {
    u8 hasObject = bool(attachedObject);
    return form.number(hasObject) &&
           (hasObject == 0 || (form.align(4) && form.object(attachedObject, SharedObject::typeId)));
  }
  /// One cell for each label and each network that there is.
  template <class Form, class Matrix>
  bool storedCalibration(Form& form, Matrix& matrix, Blobs networks) {
    u16 version = u16(matrix.version());
    if (!form.number(version)) return false;
    if (Form::reading && version != 0 && !matrix.create(form.ctx, labelCount(form.ctx), networkCount(networks))) {
      return false;
    }
    return version == 0 || matrix.storedForm(form, version);
  }
  /// Makes an alphabet of an older stream's code units and lets the class model and the calibration follow it.
  template <class Model, class Matrix>
  bool upgradeLabels(Context& ctx, const LegacyAlphabetOrder& order, Model& model, Matrix& matrix, Array<Label>& map) {
    return upgradeLegacyAlphabet(ctx, order, map) && model.remapLabels(ctx, labelCount(ctx), map) &&
           matrix.remapColumns(ctx, labelCount(ctx), map);
  }

  /// After loading: tells the networks how many outputs count, and refuses networks that do not fit the features and
  /// groups with labels that there are not. `stages` read the hidden layers of `networks`, `clusterNetworks` the same
  /// vectors as they do; both may be empty.
  bool connectNetworks(Context&, Blobs networks, Blobs stages, Blobs clusterNetworks = {});

  static u32 networkCount(Blobs);
  static u32 networkMemorySize(Context&, Blobs);
  static WeightBlob* blobAt(Blobs blobs, u32 group) { return group < blobs.size() ? blobs[group].get() : nullptr; }
};

}  // namespace tavorine
