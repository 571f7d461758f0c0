// What the resources of the two classifiers for alphabets have in common: four groups of features with a network and
// perhaps an output stage each, and labels with up to two shapes.
#pragma once

#include "resources/calibration_matrix.h"
#include "resources/compact_model.h"
#include "resources/feature_resource.h"

namespace tavorine {

struct AlphabeticResource : FeatureResource {
  static constexpr u32 GroupCount = 4;
  static constexpr u32 OldestVersion = 268;
  using Parameters = NoParameters;

  bool init(Context&, Parameters) { return true; }

  u8 hasSecondSet = 0;
  /// One for each `FeatureGroup` that is on; the second set is output stages on top of the first.
  Owned<WeightBlob> networksA[GroupCount], networksB[GroupCount];
  CompactModel512 compactModel;
  PairMatrix calibration;

  Blobs stages() const { return hasSecondSet ? Blobs(networksB) : Blobs(); }

 protected:
  /// The beam's width is for the speed level that the pipeline has.
  bool applyLevel(Context&, RecognitionPipeline&, i32 beamWidth) const;
  bool applyAlternativeLevel(Context&, RecognitionPipeline&, i32 beamWidth) const;

  template <class Form>
  bool storedNetworkSets(Form& form, bool padded) {
    return storedNetworks(form, networksA, padded) && (hasSecondSet == 0 || storedNetworks(form, networksB, padded));
  }
  template <class Form>
  bool storedScaleAndGroups(Form& form) {
    u16 count = u16(groupCount());
    return form.number(scaleMode) && form.number(hasScale) && (hasScale == 0 || form.number(scale)) &&
           form.number(count) && (count == 0 || storedGroups(form, count));
  }
  /// Of what the fields here hold.
  u32 partsMemorySize(Context&) const;

  template <class T>
  static constexpr Methods alphabeticMethods() {
    Methods methods = classifierResourceMethods<T>();
    methods.classCount = [](Context&, Self* self) -> u32 { return static_cast<T*>(self)->outputCount; };
    methods.getModelAt = [](Context&, Self* self, u32, u32 source) {
      return blobAt(static_cast<T*>(self)->networksA, source);
    };
    methods.subModelBlobC = [](Context&, Self* self, u32, u32 source) {
      return blobAt(static_cast<T*>(self)->stages(), source);
    };
    methods.keyedTable = [](Context& ctx, Self* self) { return static_cast<T*>(self)->examples(ctx); };
    methods.setKeyedTable = [](Context& ctx, Self* self, KeyedObjectTable* examples) {
      static_cast<T*>(self)->attachedObject = Used<SharedObject>(ctx, examples);
    };
    return methods;
  }
};

}  // namespace tavorine
