// A `GroupModel` at work: its feature producers, and for each of their vectors the networks that read it.
#pragma once

#include "candidate_models/ink/image_round_trip.h"
#include "candidate_models/ink/parameters.h"
#include "engines/features/feature_classifier.h"
#include "engines/features/ink_feature_extractor.h"
#include "engines/shapes/stroke_group_analyzer.h"

namespace tavorine {

/// What a main network may read after its source's features.
struct AppendedInputs {
  std::span<const f32> raster;
  f32 boundary[2] = {};  ///< at the start, at the end
};

struct SubModelRuntime {
  const SubModel* model = nullptr;
  std::span<i16> featureVector;  ///< empty: the source is not in use and has no networks
  u32 rasterCount = 0, boundaryCount = 0;
  Owned<NeuralNetwork> netB, netA, netC;  ///< the last two read the layers of the first
};

/// Must stay where it is after `init`.
class GroupRuntime {
 public:
  static constexpr i32 AllSources = -1;

  /// The attachment may switch producers off. Refuses networks and tables that do not fit the vectors.
  bool init(Context&, const InkCandidateParameters&, const GroupModel&, const CandidateModelAttachment&,
            u32 rasterFeatureCount);

  /// Runs the producers and sets the inputs of the main networks.
  bool computeFeatures(Context&, const PointSequenceList& ink, InkReference, const AppendedInputs&,
                       i32 onlySource = AllSources);

  const GroupModel& model() const { return *model_; }
  InkFeatureExtractor* extractor() { return hasExtractor_ ? &extractor_ : nullptr; }
  const i16* featureScratch() const { return features_.data(); }
  /// What stands for 1.0 in a source's vector. A source without a producer answers for the next one.
  i16 featureScale(Context&, u32 source);

  bool active = true;
  SubModelRuntime sources[FeatureSourceCount];
  ImageRoundTrip image;

 private:
  /// Where a source's vector lies in `features_`.
  struct Place {
    u32 start = 0, length = 0;
  };
  using Places = std::array<Place, FeatureSourceCount>;

  bool initExtractor(Context&, u16 flags, Places&);
  bool initClassifier(Context&, u16 flags, Places&);
  bool initAnalyzer(Context&, u16 mask, Places&);
  bool reserveVector(Context&, FeatureSource, u32 length, Places&);
  bool initNetworks(Context&, SubModelRuntime&, u32 labelSetCount, bool asFloat);
  bool computeClassifierFeatures(Context&, const PointSequenceList& ink, InkReference, i32 onlySource);
  bool setInputs(Context&, FeatureSource, const AppendedInputs&);
  i16* vectorOf(FeatureSource source) { return sources[source].featureVector.data(); }

  const GroupModel* model_ = nullptr;
  bool hasExtractor_ = false;
  InkFeatureExtractor extractor_;
  LightPart<FeatureClassifier> classifier_;
  LightPart<StrokeGroupAnalyzer> groupAnalyzer_;
  InkBoxQuantizer* groupStage_ = nullptr;
  Array<i16> features_;  ///< the extractor's whole vector, which its two sources share; then each other one
};

}  // namespace tavorine
