// IdeographicInkClassifier: reads rows of ideographs and syllables. A character has too many strokes to try every run
// of them, so strokes are first joined into units, such as the left and the right half of a character. Every run of
// units, up to the longest character, is a segment whose labels are scored as common/ideographic_model.h tells.
//
//   input.cpp         what the host hands over: ink and resource
//   model.cpp         networks and tables, made from the resource
//   segmentation.cpp  one step of a run: new units, and which runs of them are worth reading
//   scoring.cpp       the labels of a segment
//   queries.cpp       what decoders ask
//
// A position is a unit. Segment (p, k) has the units from p - k to p. Places and sizes are kept in 256ths of the ink's
// unit; divided by the scale of the writing they compare with those of a `PositionClass`.
#pragma once

#include <optional>

#include "classifiers/common/feature_recognizer.h"
#include "classifiers/common/guided_ink.h"
#include "classifiers/common/ideographic_costs.h"
#include "classifiers/ideographic_ink/stroke_units.h"
#include "resources/ideographic_ink_resource.h"

namespace tavorine {

class IdeographicInkClassifier final : public FeatureRecognizer {
 public:
  static constexpr u32 typeId = TypeId::IdeographicInkClassifier;
  static constexpr i32 UsualListSize = 200;

  // ---- input ----

  bool resetClassifierInput(Context&, i32 keep);
  bool setGuideByGap(Context&, f32 x, f32 top, f32 width, f32 gap);
  bool setGuideByKind(Context&, u32 kind, f32 baseline, f32 third, f32 height);
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  bool setGuideByGapI32(Context&, i32 x, i32 top, i32 width, i32 gap);
  bool setGuideByKindI32(Context&, u32 kind, i32 baseline, i32 third, i32 height);
  bool addStrokeI32(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  bool closeInputGroup(Context&, u32 kind);
  bool getInkVerticalExtent(Context&, i32* top, i32* bottom);
  bool attachClassifierResource(Context&, ClassifierResource*);
  /// Under a filter the virtual labels are not.
  bool isLabelAllowed(Context&, Label);

  // ---- model ----

  bool setRecognizerFlags(Context&, u32 flags);
  const ClassModel* getLabelClasses(Context&);
  bool prepareRecognition(Context&);

  // For training tools.
  WeightBlob* getResourceParameter(Context&, u32 group, u32 source);
  NeuralNetwork* getRecognizerParameter(Context&, u32 group, u32 source);
  NeuralNetwork* getRecognizerParameterWide(Context&, u32 group, u32 source);
  const WideSequenceList* ink(Context&) { return &ink_.strokes(); }
  u32 labelSetCount(Context&) { return resource_ ? resource().classLists.count() : 0; }
  const LabelSet* labelSets(Context&) { return resource_ ? resource().classLists.data() : nullptr; }
  bool computeInkFeatures(Context&, const PointSequenceList*, u8 group, i32 source, i16, i16, u8* computed);

  // ---- steps ----

  void configureStepping(Context&);
  bool classifyInk(Context&, i32 limit, i32 offset, u8* done);
  i32 getProgressScale(Context&);
  i32 getProgress(Context&);
  /// Runs the networks on a segment. The weight is its number of strokes, as far as a byte holds it.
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
  f32 getSegmentProbability(Context&, i32, i32) { return 1; }
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousSpan, Label previousLabel,
                         i32 position, u16 span, Label, MarkerKind);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  static constexpr f32 Fine = 256;  ///< parts of the ink's unit, and of a scale
  static constexpr i32 LongestSpan = 255;

  /// Where the characters of a shape begin below the top of the row and how large they are, in 256ths of a scale.
  struct PositionClass {
    i32 offset, height, width;
  };

  struct Segment {
    Box box;
    f32 width, height;  ///< with the pen, which is one unit wide
    f32 mass;           ///< of its costs
    f64 spanFactor;

    // Of the row, if it has the given shape:
    f32 heightRatio(const PositionClass& shape) const { return height * Fine / f32(shape.height); }
    f32 topOffset(const PositionClass& shape, f32 scale) const { return box.minY - f32(shape.offset) * scale; }
  };

  // input.cpp
  const ClassifierResource517& resource() const { return *static_cast<const ClassifierResource517*>(resource_); }
  void rewindSegmentTables();

  // model.cpp
  bool buildIdeographicModel(Context&);
  bool measureClasses(Context&);

  // segmentation.cpp
  ScoreTable::Layout wantedLayout() const;
  bool takeNewInk(Context&);
  bool scorePositions(Context&, i32 start, i32 end);
  /// The box of the units from `first` to `last`, in 256ths.
  Box placeOf(i32 first, i32 last) const;
  Segment measureSegment(Context&, i32 position, i32 span) const;
  bool mayBeCharacter(i32 position, i32 span);

  // scoring.cpp
  bool runNetworks(Context&, i32 position, i32 span);
  void scoreSegment(Context&, i32 position, i32 span);
  void scoreSegmentLabels(Context&);
  void scoreLoop(Context&, i32 position);
  void poolLookalikes(Context&, std::span<const Label> group);

  // queries.cpp
  struct Neighbours;
  const Segment* readSegment(i32 position, i32 span) const;
  const PositionClass* positionClass(i8 shape) const;
  const GuidedInk::Group& groupOf(i32 unit) const { return ink_.groupOf(i32(units_.firstStroke(unit))); }
  std::optional<Neighbours> findNeighbours(const PathStep&) const;
  GuidedInk::Parting partingOf(const PathStep&) const;
  i64 classCost(const PathStep&, const PositionClass&) const;
  i64 gapCost(const Neighbours&, bool joins, f32 share = 1) const;
  i64 wordBreakCost(const PathStep&) const;
  i64 boundaryCost(const PathStep&) const;
  i64 contextCost(const PathStep&) const;
  i64 verticalMisfit(const PathStep&, const Neighbours&) const;
  i64 horizontalMisfit(const Neighbours&) const;
  i64 enclosingCost(const PathStep&) const;

  GuidedInk ink_;
  std::optional<IdeographicModel> model_;
  Array<PositionClass> positionClasses_;  ///< by shape

  StrokeUnits units_;
  SegmentRows<Segment> segments_;
  IdeographicCosts found_;
};

}  // namespace tavorine
