// All that is stored of an InkCandidateModel: how ink is turned into features, the weights of the networks that read
// them, and the rules that turn their outputs into costs. A trainer fills this in; what it leaves alone is switched
// off.
#pragma once

#include "engines/images/raster_feature_stage.h"
#include "engines/matching/ink_box_quantizer.h"
#include "engines/matching/stroke_resampler.h"
#include "engines/networks/weight_blob.h"
#include "families/candidate_model.h"
#include "resources/calibration_matrix.h"
#include "resources/keyed_object_table.h"

namespace tavorine {

/// The vectors of features that a group can take from ink. Each has networks of its own.
enum FeatureSource : u32 {
  TrajectorySource,     ///< extractor, flags 0x000F
  RasterSource,         ///< extractor, flags 0xF000
  RunSource,            ///< feature classifier, flags 0x000F
  ShapeGridSource,      ///< feature classifier, flags 0x3000
  DirectionGridSource,  ///< feature classifier, flags 0xC000
  GeometrySource,       ///< group analyzer: lines, arcs and polygons
  StageSource,          ///< stage object: likeness to its templates
  FeatureSourceCount
};

/// The networks of one source. The main network reads the source's features, then what is appended, in this order.
struct SubModel {
  /// How much the source counts. The last two follow how far the ink runs back over itself; other kinds weigh 1.
  enum WeightKind : u8 { FixedWeight, ResamplerWeightA, ResamplerWeightB };

  FeatureNormalization normalization;  ///< not used by the extractor's sources: the group has theirs
  u8 appendRaster = 0;                 ///< what the raster stage knows of marks near the node
  u8 appendBoundary = 0;               ///< 1 or -1 twice: the node begins a stroke, it ends one
  Owned<WeightBlob> blobA;             ///< class network: an output for each label set; reads the same inputs
  Owned<WeightBlob> blobB;             ///< main network: label c is output c + 1; without it the source is off
  Owned<WeightBlob> blobC;             ///< secondary network: confidences, from the main network's hidden layer
  u8 weightKind = FixedWeight;
  f32 weightValue = 1;
};

/// One way of looking at ink.
struct GroupModel {
  // ---- the ink is drawn with a broad pen first, and the outlines are read ----
  u8 imageMode = 0;
  i32 imageWidth = 0, imageHeight = 0;
  u8 rasterizerFlag = 0;    ///< the value of inked pixels
  f32 rasterizerScale = 0;  ///< pen width and margin, in image widths

  // ---- `InkFeatureExtractor` ----
  u16 extractorFlags = 0;
  u32 extractorWord = 0;        ///< features of the whole ink
  i16 extractorParams[4] = {};  ///< points of the path, zones, zone size, binary places

  // ---- `FeatureClassifier` ----
  struct Grids {
    Array<i16> columns, rows;  ///< of each grid
  };
  u16 classifierFlags = 0;
  /// Feature bits of whole ink, guide, runs, shapes and directions; then points, and the cell of the crossing search.
  u32 classifierWords[7] = {};
  i16 classifierShort = 0;  ///< runs
  Grids shapeGrids, directionGrids;
  u8 classifierByte = 0;    ///< tight extents
  i8 classifierSigned = 0;  ///< variant

  // ---- `StrokeGroupAnalyzer` ----
  u16 analyzerMask = 0;
  u32 analyzerWords[2] = {};   ///< feature bits, points
  i16 analyzerShorts[2] = {};  ///< groups, largest subset

  Owned<InkBoxQuantizer> featureStageObject;
  FeatureNormalization normalization;  ///< of the extractor's whole vector
  SubModel sources[FeatureSourceCount];

  /// Strokes that the extractor's path has room for: three points each.
  u32 strokeLimit() const { return u32(std::max(1, extractorParams[0] / 3)); }
};

/// Comparing ink with stored examples of the likely labels.
struct TemplateSettings {
  Used<KeyedObjectTable> keyedTable;  ///< none: off
  u32 featureStageType = TypeId::QuickFeatureStage;
  Cost keyedDistanceLimit = 75000;  ///< labels that cost this much are left alone
  f32 keyedDistanceScale = 9.6f;    ///< the cost grows by (distance - offset) * scale
  f32 keyedDistanceOffset = 10000;
};

struct InkCandidateParameters {
  // ---- ink is brought into a square ----
  enum FitMode : u8 { WhenNeeded = 0, Always = 1, Never = 255 };  ///< other values: always
  u8 translateMode = WhenNeeded, scaleMode = WhenNeeded;
  u16 inkSize = 0;

  // ---- how far the ink runs back over itself ----
  u8 resamplerOn = 0;
  StrokeResampler::Parameters resamplerParams = {};
  f32 resampleThreshold = 0;  ///< above it the groups in image mode take part

  // ---- small marks near a node ----
  Owned<WeightBlob> rasterStageBlob;                      ///< none: no raster stage
  RasterFeatureStage::Parameters rasterStageParams = {};  ///< its blob is not read

  // ---- networks and their outputs ----
  Array<GroupModel> groupModels;  ///< at most 255
  u8 noRasterNet = 0;             ///< the softmax runs over the allowed labels only
  f32 endCostOffset = 0;          ///< added to the cost of a gap, in units of -ln p
  u8 pairAdjustOn = 0;            ///< the best letter's other case costs at most so much more:
  f32 pairCostFirst = 10;         ///< the lower one
  f32 pairCostSecond = 10;        ///< the upper one
  Array<LabelSet> labelSets;      ///< the classes of the class networks

  // ---- labels that the networks do not tell apart ----
  enum Prior : u32 { LowLine, ProlongedSound, IdeographOne, BarLeftShare, BarRightShare, RoundnessExponent };
  f32 specialLabelPriors[6] = {1, 1, 1, 1, 1, 1};
  u8 sizeRulesOn = 0;  ///< dots and commas are no larger than so many line heights:
  f32 dotSizeLimit = 10, commaSizeLimit = 10;
  u8 markLabelsOn = 0;  ///< gaps that a graph names cost what the ink symbols for them do
  /// Groups of labels that look alike; group i has the items from index[i] to index[i + 1]. Empty: none.
  Array<u16> segmentTableIndex;
  Array<Label> segmentTableItems;
  f32 segmentBlend = 0;  ///< how much of its group's best probability a label gets

  // ---- which labels stay ----
  static constexpr u16 NoRank = 65535;
  Cost pruneCostLimit = CostImpossible;
  u16 pruneMinCount = NoRank, pruneMaxCount = NoRank;
  Cost costThresholds[3] = {CostImpossible, CostImpossible, CostImpossible};  ///< in words outside the lexicon

  // ---- costs are multiplied by n ^ weightExponent ----
  u8 weightFromSpan = 0;  ///< n counts positions, not strokes
  f32 weightExponent = 0;

  TemplateSettings templates;

  // ---- confidences: a column for each label, a row for each main network ----
  enum CalibrationKind : u32 { NoCalibration, PairCalibration, WeightCalibration };
  u32 calibrationKind = NoCalibration;  ///< what the matrix of its kind lacks is neutral
  u16 calibrationColumns = 0;
  PairMatrix pairCalibration;
  WeightMatrix weightCalibration;

  u32 segmentTableCount() const { return segmentTableIndex.empty() ? 0 : segmentTableIndex.count() - 1; }
  std::span<const Label> segmentTableGroup(u32 i) const {
    return {segmentTableItems.data() + segmentTableIndex[i], segmentTableItems.data() + segmentTableIndex[i + 1]};
  }
  u32 mainNetworkCount() const;
  /// Labels that the main networks have outputs for; `LabelNone` without any.
  u16 classIndexLimit() const;
  u32 memorySize(Context&) const;
  /// Whether the parts fit each other and can be stored; reports when not. What depends on the alphabet or on the
  /// lengths of the vectors is checked when a model is attached.
  bool check(Context&) const;
};

/// The stored form. The templates are apart because a copy of a model may have its own. Old versions need the alphabet.
template <class Form>
bool storedParameters(Form&, InkCandidateParameters&, TemplateSettings&, const HostAlphabet* labelSource);

}  // namespace tavorine
