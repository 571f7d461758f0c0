// What the resources of the feature classifiers have in common: how ink is turned into features, networks that score
// them, group by group, and stored examples. The classifiers read the fields directly; they were checked against each
// other when the resource was loaded.
#pragma once

#include <span>

#include "engines/features/feature_classifier.h"
#include "engines/features/ink_feature_extractor.h"
#include "engines/networks/stored_blob.h"
#include "families/classifier_resource.h"
#include "resources/keyed_object_table.h"

namespace tavorine {

/// Each group of features has a network of its own. The first two come from the `InkFeatureExtractor`, the others from
/// the `FeatureClassifier`.
enum FeatureGroup : u32 { TrajectoryFeatures, RasterFeatures, RunFeatures, ShapeGridFeatures, DirectionGridFeatures };

struct FeatureResource : ClassifierResource {
  // ---- arguments of `initFeatureExtractor` ----
  u16 featureFlags = 0;
  i16 featureSizeA = 0, featureSizeB = 0, featureSizeC = 0,
      featureSizeD = 0;  ///< points, zones, zone size, binary places

  // ---- settings of the `FeatureClassifier` ----
  u16 classifierFlags = 0;
  i16 classifierParamA = 0, classifierParamB = 0, classifierParamC = 0;  ///< points, cell of the crossing search, runs
  i16 classifierLimitA = 0, classifierLimitB = 0;                        ///< columns and rows of the shape grid
  i8 classifierOption = 1;

  u16 outputCount = 0;                ///< class c of the networks is label c
  Used<SharedObject> attachedObject;  ///< usually examples, see `examples`

  /// The flags to use are what the recognizer's options leave of `featureFlags` and `classifierFlags`. `pairFeatures`
  /// are the features of stroke pairs.
  bool initExtractor(Context&, InkFeatureExtractor&, u32 usedFlags, u32 pairFeatures) const;
  FeatureClassifierSettings featureClassifierSettings(u32 usedFlags) const;
  /// Vectors for a classifier to compare ink with; null when something else is attached.
  KeyedObjectTable* examples(Context&) const;

 protected:
  bool hasGroup(u32 group) const;
  /// A network for each group that is on. Some older streams pad before each of them.
  template <class Form>
  bool storedNetworks(Form& form, std::span<Owned<WeightBlob>> networks, bool padded) {
    for (u32 group = 0; group < networks.size(); group++) {
      if (hasGroup(group) && ((padded && !form.align(4)) || !storedBlob(form, networks[group]))) return false;
    }
    return true;
  }
  template <class Form>
  bool storedAttachment(Form& form) {
    u8 hasObject = bool(attachedObject);
    return form.number(hasObject) &&
           (hasObject == 0 || (form.align(4) && form.object(attachedObject, SharedObject::typeId)));
  }
  /// One cell for each label and each network that there is.
  template <class Form, class Matrix>
  bool storedCalibration(Form& form, Matrix& matrix, std::span<const Owned<WeightBlob>> networks) {
    u16 version = u16(matrix.version());
    if (!form.number(version)) return false;
    if (Form::reading && version != 0 && !matrix.create(form.ctx, labelCount(form.ctx), networkCount(networks))) {
      return false;
    }
    return version == 0 || matrix.storedForm(form, version);
  }

  static u32 networkCount(std::span<const Owned<WeightBlob>>);
  /// After loading: tells the networks how many outputs count, and refuses those that do not fit the features. A second
  /// set reads the hidden layers of the first one.
  bool connectNetworks(Context&, std::span<const Owned<WeightBlob>> first, std::span<const Owned<WeightBlob>> second);
  static u32 networkMemorySize(Context&, std::span<const Owned<WeightBlob>>);
};

}  // namespace tavorine
