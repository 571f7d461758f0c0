// MixedClassifier: what the two classifiers have in common that read characters written one by one, as into the boxes
// of a form, among typed text. Nothing has to be cut, so a position is a segment of the input and has one hypothesis. A
// typed character can be nothing but itself; for a written one the class of the script scores the labels.
//
//   input.h       the input as items and segments
//   scoring.cpp   taking input, and a step of a run but for the labels of ink
//   queries.cpp   what decoders ask and both answer alike
#pragma once

#include "classifiers/common/common_answers.h"
#include "classifiers/common/feature_recognizer.h"
#include "classifiers/mixed/input.h"
#include "engines/features/stroke_fitting.h"
#include "families/class_model.h"

namespace tavorine {

class MixedClassifier : public FeatureRecognizer {
 public:
  static constexpr i32 UsualListSize = 150;

  // ---- input ----

  bool resetClassifierInput(Context&, i32 keep);
  bool setGuideByGap(Context&, f32 x, f32 top, f32 width, f32 gap);
  bool setGuideByKind(Context&, u32 kind, f32 baseline, f32 third, f32 height);
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  bool addTypedText(Context&, const void* text, u32 length);
  bool closeInputGroup(Context& ctx, u32 kind) { return input_.closeGroup(ctx, kind); }
  bool getInkVerticalExtent(Context&, i32* top, i32* bottom);

  // ---- steps ----

  void configureStepping(Context&);
  i32 getProgress(Context&) { return stepsFor(positionCount_, stepSize()); }

  // ---- queries; whatever span they name, the answer is for its last position ----

  i32 getPositionCount(Context&) { return positionCount_; }
  bool selectSegment(Context& ctx, i32 position, i32, u8 costsOnly, LinguisticGraph* graph) {
    return FeatureRecognizer::selectSegment(ctx, position, 0, costsOnly, graph);
  }
  f32 getRankedLabelScore(Context& ctx, i32 position, i32, Label label) {
    return FeatureRecognizer::getRankedLabelScore(ctx, position, 0, label);
  }
  bool checkSegmentLabel(Context&, PathStep*);
  bool addContextCost(Context&, PathStep*);
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousSpan, Label previousLabel,
                         i32 position, u16 span, Label, MarkerKind);

  static const InterfaceEntry interfaces[];

 protected:
  /// Where the scripts differ in what is done here.
  struct Script {
    u32 resourceTypeId;
    Bars bars;
    f64 placeWeight, sizeWeight;  ///< of a character beside its neighbour
    bool knowsDotsByShape;        ///< else only the full stop's width counts on the guide
    bool spellsRequiredBreaks;    ///< also where the decoder parts words without a space
  };
  explicit MixedClassifier(const Script& script) : script_(&script) { leastStepCost = 0; }

  /// The input stays, and is read anew.
  bool bindResource(Context&, ClassifierResource*);

  /// A step, once the model is built. `scoreInk(position, extent, rows)` fills the rows of a written character.
  template <class ScoreInk>
  bool takeStep(Context&, u32 networkCount, bool hasProbabilities, i32 limit, i32 offset, u8* done, ScoreInk scoreInk);
  i32 progressScale(u32 networkCount) const;

  /// What the user has put before a step's position.
  enum class Before { Nothing, Separator, OptionalBreak, Unknown };
  Before before(const PathStep&) const;
  /// Whether the text's line may break there, if that is what the step asks.
  bool allowsLineBreak(const PathStep&) const;
  /// A word begins there, by the categories of both labels.
  static Cost newWordCost(Before, const PathStep&);

  MixedInput input_;

 private:
  /// Of a written character; with a guide `centreY` counts from its base line. The pen is one unit wide.
  struct Place {
    f32 centreX, centreY, width, height;
  };

  // scoring.cpp
  void forgetPositions();
  bool beginStep(Context&, u32 networkCount, bool hasProbabilities, i32 limit, i32 offset, i32& end);
  void scoreTyped(Context&, const InputSegment&, const ScoreTable::Rows&) const;
  void measureInk(i32 position, const Box&);
  void scoreAgainstGuide(const WritingGuide&, const Box&);

  // queries.cpp
  bool isWritten(i32 position) const { return scores_.isRead(position, 0) && !input_.segment(position).isTyped(); }
  f64 misfit(const Place&, u32 shape, const Place& other, u32 otherShape) const;

  const Script* script_;
  const ClassModel* shapes_ = nullptr;
  i32 positionCount_ = 0;  ///< a segment that gets another stroke is taken back; `scores_` has it until the next step
  Array<Place> places_;
  bool hasGuideCosts_ = false;
  Array<Cost> guideCosts_;  ///< by label, while the input is one character on a guide
};

template <class ScoreInk>
bool MixedClassifier::takeStep(Context& ctx, u32 networkCount, bool hasProbabilities, i32 limit, i32 offset, u8* done,
                               ScoreInk scoreInk) {
  i32 end;
  if (!beginStep(ctx, networkCount, hasProbabilities, limit, offset, end)) return false;
  for (i32 position = positionCount_; position < end; position++) {
    const InputSegment& segment = input_.segment(position);
    const ScoreTable::Rows rows = scores_.fill(position, 0);
    if (segment.isTyped()) {
      scoreTyped(ctx, segment, rows);
      continue;
    }
    const StrokeExtent extent = StrokeExtent::of(input_.strokes(), segment.firstStroke, segment.endStroke);
    if (!scoreInk(position, extent, rows)) return false;
    measureInk(position, extent.bounds());
  }
  if (positionCount_ < end) scores_.close(positionCount_ = end);
  *done = positionCount_ == input_.completeCount();
  return true;
}

}  // namespace tavorine
