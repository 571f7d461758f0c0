// Reads handwriting in alphabets. Ink is cut between strokes only: every run of neighbouring strokes, up to the longest
// letter, is a segment that may be one character. Networks score the labels of each, and a decoder asks for the costs
// of going from one segment to the next.
//
//   input.cpp         what the host hands over: ink, resource, label filter
//   model.cpp         networks and tables, made from the resource
//   segmentation.cpp  one step of a run: new strokes, and how surely they belong together
//   scoring.cpp       the labels of a segment
//   queries.cpp       what decoders ask
//
// A position is a stroke. Segment (p, k) has the strokes from p - k to p. Places and sizes are kept in the 64ths of a
// Frame, shares and probabilities in Q15.
#pragma once

#include <optional>

#include "classifiers/allowed_labels.h"
#include "classifiers/alphabetic_ink/network_inputs.h"
#include "classifiers/alphabetic_ink/stroke_bonds.h"
#include "classifiers/guided_ink.h"
#include "classifiers/label_networks.h"
#include "classifiers/step_answers.h"
#include "engines/features/quick_feature_stage.h"
#include "families/recognition_pipeline.h"

namespace tavorine {

class AlphabeticInkClassifier final : public CharacterRecognizer {
 public:
  static constexpr u32 typeId = TypeId::AlphabeticInkClassifier;
  static constexpr i32 UsualListSize = 200;

  bool init(Context&) { return true; }

  // ---- input ----

  bool resetClassifierInput(Context&, i32 keep);
  bool setGuideByGap(Context&, f32 x, f32 top, f32 width, f32 gap);
  bool setGuideByKind(Context&, u32 kind, f32 baseline, f32 third, f32 height);
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  bool closeInputGroup(Context&, u32 kind);
  bool attachClassifierResource(Context&, ClassifierResource*);
  ClassifierResource* getClassifierResource(Context&) { return resource_; }
  bool setLabelFilter(Context&, LabelFilterResource*);
  LabelFilterResource* getLabelFilter(Context&) { return allowed_.filter(); }
  bool isLabelAllowed(Context&, Label);
  bool getInkVerticalExtent(Context&, i32* top, i32* bottom);

  // ---- model ----

  bool setRecognizerFlags(Context&, u32 flags);
  u32 getRecognizerFlags(Context&) { return flags_; }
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

  i32 getPositionCount(Context&) { return positionCount_; }
  i32 getSpanCount(Context&, i32 position);
  bool selectSegment(Context&, i32 position, i32 span, u8 costsOnly, LinguisticGraph*);
  bool isQueryLabelEnabled(Context&, const PathStep*);
  bool addBoundaryCost(Context&, PathStep*);
  bool checkBoundary(Context&, PathStep*);
  bool checkSegmentLabel(Context&, PathStep*);
  bool addContextCost(Context&, PathStep*);
  f32 getLabelProbability(Context&, i32 position, i32 span, Label);
  f32 getSegmentProbability(Context&, i32 position, i32 span);
  Label getRankedLabel(Context&, i32 position, i32 span, u32 rank);
  f32 getRankedLabelScore(Context&, i32 position, i32 span, Label);
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousSpan, Label previousLabel,
                         i32 position, u16 span, Label, MarkerKind);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  static constexpr size_t NothingSelected = SIZE_MAX;

  /// Labels with rules of their own, `LabelNone` where the alphabet lacks them.
  enum SpecialLabel : u32 {
    Apostrophe,
    Quote,
    Hyphen,
    LowLine,
    BarLeft,
    BarRight,
    Enclosing,
    FullStop,
    SmallO,
    CapitalO,
    Zero,
    SpecialLabelCount
  };
  struct SpecialLabels {
    Label labels[SpecialLabelCount];
    SpecialLabels() { std::ranges::fill(labels, LabelNone); }
    Label operator[](SpecialLabel which) const { return labels[which]; }
  };

  /// What the height and place of a shape are measured by, in 64ths of a line's height.
  struct Reference {
    i32 height, offset;  ///< the offset is that of the lower edge below the base line
    u32 code;
    bool isReliable;
    f32 centre() const { return f32(offset) - f32(height) / 2; }
  };
  /// Places in `Model::references`.
  struct LabelShapes {
    u8 primary, secondary;
  };

  /// The scores of a segment's labels while they are worked out.
  struct LabelScores {
    Array<i32> of;        ///< by label, -1 none
    Array<Label> listed;  ///< the labels that the networks know apart, best first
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
    Array<u8> usable;                  ///< by label, for each step
    Array<Label> outputs;              ///< those of the networks that the step reads
    LabelScores scores;
    u8 noShape() const { return u8(references.count() - 1); }
  };

  /// Stored examples, where the resource has them.
  struct Templates {
    Used<KeyedObjectTable> table;
    Array<Label> keys;  ///< for each label its entry
    Owned<FeatureStageA> stage;
    u8 isMeasured = 0;  ///< the stage has the features of the present segment
  };

  struct Stroke {
    StrokeExtent extent;
    f32 leftward, rightward;  ///< how far the pen moved either way
  };

  /// Where places are measured from, and how large a unit is. Both come from the first stroke, whose size lies between
  /// 64 and 128 units unless it is a mere dot, so that ink has the same costs wherever it lies and when it is twice or
  /// half as large.
  struct Frame {
    Point<f32> origin{};
    f32 scale = 64;

    Frame() = default;
    explicit Frame(const Box& firstStroke);
    Box place(const Box& box) const {
      return {(box.minX - origin.x) * scale, (box.minY - origin.y) * scale, (box.maxX - origin.x) * scale,
              (box.maxY - origin.y) * scale};
    }
  };

  struct Segment {
    f32 left, right, centre, width, height;  ///< the centre by y
    i32 likelihood;                          ///< of being one character
    bool isSkipped;                          ///< given up before it was classified
    Label ranked[RankCount];                 ///< its best labels

    // If it has the given shape:
    f32 lineHeight(const Reference& shape) const { return 64 * height / f32(shape.height); }
    f32 baseLine(const Reference& shape) const {
      return centre - f32(shape.offset - shape.height / 2) * lineHeight(shape) / 64;
    }
  };

  /// How the tables are laid out. When that changes all ink is read anew.
  struct Layout {
    i32 spanCount = 1;
    i32 ringSize = 0;  ///< costs are kept for so many positions; 0: for all
    u32 labelCount = 0;
    u32 valueCount = 0;  ///< confidences of each ranked label
    bool operator==(const Layout&) const = default;
  };

  /// Costs by the place of the whole ink on its guide, for the segment that has all strokes.
  struct GuideCosts {
    i32 span = -1;
    Array<Cost> costs;
  };

  // input.cpp
  const HostAlphabet& alphabet() const { return *resource_->labelSet; }
  void forgetPositions();

  // model.cpp
  bool buildModel(Context&);
  bool fillModel(Context&, Model&) const;
  bool prepareTemplates(Context&);

  // segmentation.cpp
  bool keepsNetworkValues() const { return flags_ & (NoClassPreselection | NoCandidateTrim | NoCandidateTrimToo); }
  i32 stepSize() const;
  Layout wantedLayout() const;
  bool reserveTables(Context&, i32 positionCount);
  void markUsableLabels(Context&);
  void measureStroke(Context&, i32 position);
  bool relateStroke(Context&, i32 position);
  bool comparePair(Context&, i32 a, i32 b);
  StrokeExtent extentOf(i32 position, i32 span) const;
  Box placeOf(i32 position, i32 span) const { return frame_.place(extentOf(position, span).bounds()); }
  i32 spanCountAt(i32 position) const { return std::min(position + 1, layout_.spanCount); }
  Segment& segmentAt(i32 position, i32 span) { return segments_[segmentIndex(position, span)]; }
  const Segment& segmentAt(i32 position, i32 span) const { return segments_[segmentIndex(position, span)]; }
  size_t segmentIndex(i32 position, i32 span) const {
    return size_t(position) * size_t(layout_.spanCount) + size_t(span);
  }
  /// Where the labels of a segment begin in `costs_` and `probabilities_`.
  size_t costIndex(i32 position, i32 span) const {
    return segmentIndex(layout_.ringSize ? position % layout_.ringSize : position, span) * layout_.labelCount;
  }
  /// `valueCount` rows of one value for each ranked label.
  size_t confidenceIndex(i32 position, i32 span) const {
    return segmentIndex(position, span) * layout_.valueCount * RankCount;
  }

  // scoring.cpp
  bool isUsable(Label label) const { return label != LabelNone && model_->usable[label]; }
  Label outputOf(Label) const;
  bool scorePosition(Context&, i32 position);
  void measureSegment(i32 position, i32 span);
  bool classifySegment(Context&, i32 position, i32 span);
  void scoreSegment(Context&, i32 position, i32 span);
  void readNetworks(Context&);
  i32 networkScore(Context&, Label output) const;
  void adjustLookalikes();
  Label rankLabels(Segment&);
  void storeConfidences(Context&, i32 position, i32 span);
  void weighBars(i32 position, i32 span);
  void writeCosts(Context&, i32 position, i32 span, i32 leastScore);
  void addInnerGaps(i32 position, i32 span, std::span<i64> gapCosts) const;
  i64 exampleDistance(Context&, Label, i32 score);
  void scoreAgainstGuide(i32 position, i32 span);

  // queries.cpp
  struct Neighbours;
  struct Gaps;
  enum class GroupBreak { None, Between, Inside };
  bool ignoresGeometry() const { return flags_ & NoClassPreselection; }
  const Segment* readSegment(i32 position, i32 span) const;
  bool holdsCosts(i32 position, i32 span) const;
  Label labelOnInk(Label) const;
  const Reference& referenceOf(i8 shape) const;
  std::optional<Neighbours> findNeighbours(const PathStep&) const;
  GroupBreak groupBreak(const PathStep&) const;
  i64 partingCost(const Gaps&, i32 leastGap) const;
  i64 wordBreakCost(const PathStep&) const;
  i64 boundaryCost(const PathStep&) const;
  i64 contextCost(const PathStep&) const;
  i64 enclosingCost(const PathStep&) const;
  template <i64 (AlphabeticInkClassifier::*costOf)(const PathStep&) const>
  bool answer(StepAnswers::Question, PathStep&);

  ClassifierResource514* resource_ = nullptr;
  SpecialLabels special_;
  u32 flags_ = 0;
  AllowedLabels allowed_;
  GuidedInk ink_;
  std::optional<Model> model_;
  Templates templates_;

  Layout layout_;
  bool isOneLine_ = false;  ///< the ink has no second line, so heights tell nothing
  i32 positionCount_ = 0;
  Frame frame_;
  Array<Stroke> strokes_;
  StrokeBonds bonds_;  ///< only with a pair network
  Array<Segment> segments_;
  Array<f32> confidences_;  ///< of the ranked labels
  Array<Cost> costs_;       ///< for each segment that the ring holds, by label
  Array<f32> probabilities_;
  size_t selected_ = NothingSelected;  ///< where the selected segment's labels begin in `costs_`
  GuideCosts guideCosts_;
  StepAnswers answers_;
};

}  // namespace tavorine
