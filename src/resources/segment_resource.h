// SegmentClassifierResource: what the segment classifier is made from. Beside a network for each group of features
// (`networksA`, without output stages) it has one that judges whole strokes, and the curves by which gaps cost.
#pragma once

#include "resources/alphabetic_resource.h"

namespace tavorine {

class SegmentClassifierResource final : public AlphabeticResource {
 public:
  static constexpr u32 typeId = TypeId::SegmentClassifierResource;
  static constexpr u32 formatVersion = 518;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 59,
                                                    .classifierId = TypeId::SegmentClassifier,
                                                    .classifierIndex = ClassifierIndex::Segments,
                                                    .kind = ClassifierKind::Segments,
                                                    .memberConstant = 0};

  SegmentClassifierResource() : AlphabeticResource{} { tightExtents = 0; }

  bool applyLevelDefaults(Context&, RecognitionPipeline&);
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&);
  bool fillClassifierOptions(Context&, ClassifierOptionRecord*);
  /// Changes what is stored; a classifier sees it once that is loaded again.
  bool setClassifierScale(Context&, const f32*);
  u32 resourceMemorySize(Context&);
  template <class Form>
  bool storedForm(Form&);

  /// Not 0: the trajectory's network has the features of the whole ink first, and the pen's states last.
  u8 optionByte1 = 0;

  Owned<WeightBlob> baseNetwork;  ///< tells what a stroke looks like as a character
  /// How far its verdict carries, in body heights: the variances to the left and to the right, and how far to the left
  /// it counts in full.
  f32 baseFactors[3] = {};

  /// Per class: over how many positions it may run; 255 for none.
  Array<u8> labelSpanLow, labelSpanHigh;
  u8 spanLowMin = NoSpan, spanHighMax = 0;  ///< over all classes; found when loading

  f32 scoreFactorA = 0, scoreFactorB = 0;      ///< centre and steepness of the curve for a gap within a character
  f32 workingFactorA = 0, workingFactorB = 0;  ///< its centre and slope; found when loading
  /// Centre and steepness of the curves for the gap before ink without text, before a word, and within a word. The
  /// other six are kept for whoever stored them, and so are the two fields below.
  f32 scoreParams[12] = {};
  u16 tailParams[3] = {};
  Owned<WeightBlob> extraModels[2][3];  ///< for the extractor's two groups

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  static constexpr u8 NoSpan = 255;

  template <class Form>
  bool storedModels(Form&);
  bool countClasses(Context&);
  void findWorkingValues();

  f32 optionValues_[6] = {0.005f, 0.0025f, 0.001f, 0.0005f, 0.00025f, 0.0001f};
};

}  // namespace tavorine
