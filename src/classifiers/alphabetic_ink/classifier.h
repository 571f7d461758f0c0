// AlphabeticInkClassifier: reads handwriting in alphabets. Ink is cut between strokes only: every run of neighbouring
// strokes, up to the longest letter, is a segment that may be one character. Networks score the labels of each, and a
// decoder asks for the costs of going from one segment to the next.
//
//   input.cpp         what the host hands over: ink and resource
//   model.cpp         networks and tables, made from the resource
//   segmentation.cpp  one step of a run: new strokes, and how surely they belong together
//   scoring.cpp       the labels of a segment
//   queries.cpp       what decoders ask
//
// A position is a stroke. Segment (p, k) has the strokes from p - k to p. Places and sizes are kept in 64ths of the
// ink's unit, shares and probabilities in Q15. The pen counts as one unit wide, so costs between segments change a
// little with the unit, which should be small beside a letter.
#pragma once

#include <optional>

#include "classifiers/alphabetic_ink/network_inputs.h"
#include "classifiers/alphabetic_ink/stroke_bonds.h"
#include "classifiers/common/feature_recognizer.h"
#include "classifiers/common/guided_ink.h"
#include "classifiers/common/label_networks.h"
#include "classifiers/common/step_answers.h"

namespace tavorine {

class AlphabeticInkClassifier final : public FeatureRecognizer {
 public:
  static constexpr u32 typeId = TypeId::AlphabeticInkClassifier;
  static constexpr i32 UsualListSize = 200;

  AlphabeticInkClassifier() : FeatureRecognizer{} { leastStepCost = 0; }

  // ---- input ----

  bool resetClassifierInput(Context&, i32 keep);
  bool setGuideByGap(Context&, f32 x, f32 top, f32 width, f32 gap);
  bool setGuideByKind(Context&, u32 kind, f32 baseline, f32 third, f32 height);
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  bool closeInputGroup(Context&, u32 kind);
  bool attachClassifierResource(Context&, ClassifierResource*);
  bool getInkVerticalExtent(Context&, i32* top, i32* bottom);

  // ---- model ----

  bool setRecognizerFlags(Context&, u32 flags);
  const ClassModel* getLabelClasses(Context&);
  bool prepareRecognition(Context&);

  // ---- steps ----

  void configureStepping(Context&);
  bool classifyInk(Context&, i32 limit, i32 offset, u8* done);
  i32 getProgressScale(Context&);
  i32 getProgress(Context&);
  /// Runs the networks on a segment. The weight is not set.
  bool classifyStrokeRange(Context&, i32 position, i32 span, f32* weight);

  // ---- queries ----

  i32 getPositionCount(Context&) { return scores_.positionCount(); }
  i32 getSpanCount(Context&, i32 position);
  bool selectSegment(Context&, i32 position, i32 span, u8 costsOnly, LinguisticGraph*);
  bool addBoundaryCost(Context&, PathStep*);
  bool checkBoundary(Context&, PathStep*);
  bool checkSegmentLabel(Context&, PathStep*);
  bool addContextCost(Context&, PathStep*);
  f32 getLabelProbability(Context&, i32 position, i32 span, Label);
  f32 getSegmentProbability(Context&, i32 position, i32 span);
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousSpan, Label previousLabel,
                         i32 position, u16 span, Label, MarkerKind);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// What the height and place of a shape are measured by, in 64ths of a line's height.
  struct Reference {
    i32 height = 64, offset = 0;  ///< the offset is that of the lower edge below the base line
    u32 code = 0;
    bool isReliable = false;
    bool isShape = false;  ///< else it stands in for a label without a shape, or with one that has no height
    f32 centre() const { return f32(offset) - f32(height) / 2; }
  };
  /// Places in `Model::references`.
  struct LabelShapes {
    u8 primary, secondary;
  };

  /// The scores of a segment's labels while they are worked out.
  struct LabelScores {
    Array<i32> of;        ///< by label, -1 none
    Array<Label> listed;  ///< the labels that the networks know apart
    i64 total, kept;      ///< what the networks gave, and what the labels have of it
    void change(Label label, f64 score) {
      const i32 old = std::exchange(of[label], truncateTo<i32>(score));
      kept += of[label] - old;
    }
  };

  struct Model {
    NetworkInputs inputs;
    LabelNetworks networks;
    Owned<NeuralNetwork> pairNetwork;  ///< may be missing
    Array<Reference> references;       ///< by shape; the last one serves labels without a shape
    Array<LabelShapes> shapesOf;       ///< by label
    Array<Label> outputs;              ///< those of the networks that the step reads
    Array<i32> outputScores;           ///< what they say of each
    LabelScores scores;
    u8 noShape() const { return u8(references.count() - 1); }
  };

  struct Segment {
    f32 left, right, centre, width, height;  ///< the centre by y

    // If it has the given shape:
    f32 lineHeight(const Reference& shape) const { return 64 * height / f32(shape.height); }
    f32 baseLine(const Reference& shape) const {
      return centre - f32(shape.offset - shape.height / 2) * lineHeight(shape) / 64;
    }
  };

  /// Costs by the place of the whole ink on its guide, for the segment that has all strokes.
  struct GuideCosts {
    i32 span = -1;
    Array<Cost> costs;
  };

  // input.cpp
  const ClassifierResource514& resource() const { return *static_cast<const ClassifierResource514*>(resource_); }
  void forgetPositions();

  // model.cpp
  bool buildModel(Context&);
  bool fillModel(Context&, Model&) const;

  // segmentation.cpp
  ScoreTable::Layout wantedLayout() const;
  bool reserveTables(Context&, i32 positionCount);
  bool markUsableLabels(Context&);
  bool relateStroke(Context&, i32 position);
  bool comparePair(Context&, i32 a, i32 b);
  StrokeExtent extentOf(i32 position, i32 span) const;
  /// The box of a segment in 64ths.
  Box placeOf(i32 position, i32 span) const;

  // scoring.cpp
  bool scorePosition(Context&, i32 position, i32 end);
  void measureSegment(i32 position, i32 span);
  bool classifySegment(Context&, i32 position, i32 span);
  void scoreSegment(Context&, i32 position, i32 span, i32 likelihood);
  void readNetworks(Context&);
  void adjustLookalikes();
  Label rankLabels(const ScoreTable::Rows&);
  void weighBars(Context&, i32 position, i32 span);
  void writeCosts(Context&, const ScoreTable::Rows&, i32 position, i32 span, i32 likelihood, i32 leastScore);
  void addInnerGaps(i32 position, i32 span, std::span<i64> gapCosts) const;
  void scoreAgainstGuide(i32 position, i32 span);

  // queries.cpp
  struct Neighbours;
  struct Gaps;
  bool ignoresGeometry() const { return flags_ & NoClassPreselection; }
  const Segment* readSegment(i32 position, i32 span) const;
  const Reference& referenceOf(i8 shape) const;
  std::optional<Neighbours> findNeighbours(const PathStep&) const;
  GuidedInk::Parting partingOf(const PathStep&) const;
  i64 partingCost(const Gaps&, i32 leastGap) const;
  i64 wordBreakCost(const PathStep&) const;
  i64 boundaryCost(const PathStep&) const;
  i64 contextCost(const PathStep&) const;
  i64 enclosingCost(const PathStep&) const;
  template <i64 (AlphabeticInkClassifier::*costOf)(const PathStep&) const>
  bool answer(StepAnswers::Question, PathStep&);

  GuidedInk ink_;
  std::optional<Model> model_;

  bool isOneLine_ = false;  ///< the ink has no second line, so heights tell nothing
  Array<StrokeExtent> strokes_;
  StrokeBonds bonds_;  ///< only with a pair network
  SegmentRows<Segment> segments_;
  GuideCosts guideCosts_;
  StepAnswers answers_;
};

}  // namespace tavorine
