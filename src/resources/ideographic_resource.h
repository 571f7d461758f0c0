// What the resources of the two classifiers for ideographs have in common. Their alphabets have thousands of labels, so
// small networks first choose among clusters of labels, and the large ones score only the members of the best clusters.
#pragma once

#include "families/candidate_model.h"
#include "families/character_recognizer.h"
#include "resources/calibration_matrix.h"
#include "resources/feature_resource.h"

namespace tavorine {

struct IdeographicResource : FeatureResource {
  static constexpr u32 LevelCount = 16;
  using Parameters = NoParameters;

  IdeographicResource() { knowsDirectionGrid = true; }
  bool init(Context&, Parameters) { return true; }

  bool applyLevelDefaults(Context&, RecognitionPipeline&);

  u8 hasPreSet = 0;
  Array<LabelSet> classLists;  ///< the clusters; cluster c is class c of `networksPre`
  /// One for each `FeatureGroup` that is on: for clusters, and for labels.
  Owned<WeightBlob> networksPre[FeatureGroupCount], networksA[FeatureGroupCount];
  WeightMatrix calibration;

  // By speed level: the recognizer's options, the width of the beam, the clusters that are kept.
  u32 levelOptions[LevelCount] = {Fewest, Fewest, Fewest, Fewest, Fewer, Fewer, Fewer, Fewer, Fewer};
  i32 levelLimit[LevelCount] = {40, 45, 50, 50, 50, 50, 50, 50, 50, 50, 50, 50, 50, 100, 200, 200};
  i32 levelTuning[LevelCount] = {27, 28, 31, 34, 37, 40, 43, 46, 49, 52, 55, 60, 70, 90, 150, 500};

  Blobs clusterNetworks() const { return hasPreSet ? Blobs(networksPre) : Blobs(); }

 protected:
  bool applyAlternativeLevel(Context&, RecognitionPipeline&, i32 beamWidth, i32 clusterCount) const;

  // ---- parts of the stored forms ----

  template <class Form>
  bool storedBoundsTables(Form& form) {
    u16 unused = 0;
    return (form.version < 513 ? form.number(unused) : storedBounds(form, pointFeatureBounds)) &&
           storedBounds(form, runFeatureBounds) && storedBounds(form, shapeFeatureBounds) &&
           storedBounds(form, directionFeatureBounds);
  }
  /// The lists and their networks, where `hasPreSet` says that there are any.
  template <class Form>
  bool storedClusters(Form& form, bool padded) {
    if (!hasPreSet) return true;
    u16 count = u16(classLists.count());
    if (!form.number(count)) return false;
    for (u32 cluster = 0; cluster < count; cluster++) {
      if (Form::reading && !classLists.append(form.ctx, {})) return false;
      Array<Label>& labels = classLists[cluster].labels;
      u16 labelCount = u16(labels.count());
      if (!form.number(labelCount) || !form.array(labels, labelCount)) return false;
    }
    return storedNetworks(form, networksPre, padded);
  }
  template <class Form>
  bool storedLevels(Form& form) {
    return form.values(std::span(levelOptions)) && form.values(std::span(levelLimit)) &&
           form.values(std::span(levelTuning));
  }
  /// After loading: `connectNetworks`, and the same care for the clusters.
  bool connectParts(Context&, Blobs stages);
  /// Of what the fields here hold.
  u32 partsMemorySize(Context&) const;

  template <class T>
  static constexpr Methods ideographicMethods() {
    Methods methods = classifierResourceMethods<T>();
    methods.classCount = [](Context&, Self* self) -> u32 { return static_cast<T*>(self)->outputCount; };
    methods.groupNormalization = [](Context&, Self* self, u32) -> void* {
      return &static_cast<T*>(self)->pointFeatureBounds;
    };
    methods.subModelNormalization = [](Context&, Self* self, u32, u32 source) -> void* {
      return static_cast<T*>(self)->classifierBounds(source);
    };
    methods.subModelBlobA = [](Context&, Self* self, u32, u32 source) {
      return blobAt(static_cast<T*>(self)->networksA, source);
    };
    methods.getModelAt = [](Context&, Self* self, u32, u32 source) {
      return blobAt(static_cast<T*>(self)->networksPre, source);
    };
    return methods;
  }

 private:
  // Options that leave groups of features out.
  static constexpr u32 Fewest = NoClassifierGroupA | NoClassifierGroupB, Fewer = NoClassifierGroupB;

  FeatureBoundsTable* classifierBounds(u32 group);
  bool maySpareNetworks() const;

  template <class Form>
  static bool storedBounds(Form& form, FeatureBoundsTable& bounds) {
    if (!form.number(bounds.present)) return false;
    if (!bounds.present) return true;
    i16 count = i16(bounds.low.count());
    if (!form.number(count)) return false;
    if (count < 0) return form.ctx.fail(ErrorBadFormat, &bounds);
    return form.array(bounds.low, u16(count)) && form.array(bounds.high, u16(count));
  }
};

}  // namespace tavorine
