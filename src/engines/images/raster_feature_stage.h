// `RasterFeatureStage` looks for the marks that are written after the body of a character: dots, accents, bars. A run
// classifies every small group of consecutive strokes and keeps those that look like a mark; a node of the lattice then
// gets, for each class of mark, how strongly one is seen near it.
#pragma once

#include "engines/images/bitmap_feature_extractor.h"
#include "families/processed_ink_view.h"

namespace tavorine {

struct HypothesisLattice;
class NeuralNetwork;
class WeightBlob;

class RasterFeatureStage final : public Object {
 public:
  static constexpr u32 typeId = TypeId::RasterFeatureStage;
  enum Coverage : u32 { OwnStrokes, OtherStrokes };  ///< which groups count for a node; any other value: all
  struct Parameters {
    WeightBlob* blob;  ///< borrowed; it must outlive the stage
    /// In line heights. A mark counts in full from `leftOffset` left of the node's middle up to the middle, and fades
    /// on both sides like a bell curve.
    f32 leftOffset, leftVariance, rightVariance;
    u8 xReferenceMode, maxGroupStrokes;
    u16 rejectClass;      ///< the network's output for "no mark"
    f32 acceptThreshold;  ///< for all other outputs together; negative: they must outweigh the reject class
    u32 keepRejectClass;
    u32 coverageMode;
    u8 meanYMode, extendedLayout;
  };
  RasterFeatureStage();
  ~RasterFeatureStage();
  bool init(Context&, const Parameters&);

  /// Both are borrowed. The next run looks at the whole ink.
  bool attachSource(Context&, Object* inkProcessor, HypothesisLattice*);
  /// Once after each run of the ink processor: what is known of segments that did not change is carried over.
  bool runRasterStage(Context&, Progress = nullptr, void* user = nullptr);
  u16 groupClassCount(Context&) const { return classCount_; }
  /// Writes `groupClassCount` values from -1 to 1. Fails for a node that is not ink on a line.
  bool scoreHypothesis(Context&, u32 node, f32* out) const;

  NeuralNetwork* groupNetwork(Context&) const { return network_.get(); }
  WeightBlob* weightBlob(Context&) const { return settings_.blob; }
  BitmapFeatureExtractor* bitmapExtractor(Context&) const { return extractor_.get(); }

  struct Methods {
    ObjectMethods object;
    i32 (*attachSource)(Context&, Object*, Object* inkProcessor, HypothesisLattice*);
    u16 (*groupClassCount)(Context&, Object*);
    i32 (*scoreHypothesis)(Context&, Object*, u32 node, f32* out);
    NeuralNetwork* (*groupNetwork)(Context&, Object*);
    WeightBlob* (*weightBlob)(Context&, Object*);
    BitmapFeatureExtractor* (*bitmapExtractor)(Context&, Object*);
  };
  static const Methods table;
  static const SingleRunInterface singleRun;
  static const InterfaceEntry interfaces[];

 private:
  /// An accepted group of strokes.
  struct Mark {
    u32 segment;
    u32 firstStroke, lastStroke;
    f32 meanX;
    bool carried;  ///< while marks pass to the next segmentation: it has its new place
  };
  void carryMarksOver(Context&);
  void carryMarks(Context&, u32 from, u32 to, i64 lastOffset);
  bool findMarks(Context&, u32 segment, u32 knownStrokes);
  bool looksLikeMark(Context&) const;
  bool addMark(Context&, const Mark&);
  f32 nearness(Context&, f32 offset) const;
  const LineMetrics* lineOf(Context&, const InkSegment&) const;

  Parameters settings_{};
  ProcessedInkView view_;
  HypothesisLattice* lattice_ = nullptr;
  Owned<BitmapFeatureExtractor> extractor_;
  Array<f32, GrowExactly> features_;
  Owned<NeuralNetwork> network_;
  u16 classCount_ = 0;
  Array<Mark> marks_;
  Array<f32> probabilities_;  ///< `classCount_` for each mark
  bool complete_ = false;     ///< the last run got through, so the next can build on it
};
static_assert(sizeof(void*) != 4 || sizeof(RasterFeatureStage::Parameters) == 36);

}  // namespace tavorine
