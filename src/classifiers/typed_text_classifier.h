// Lets decoders read typed text as if it were handwriting, only that nothing about it is in doubt: every character is a
// segment that can be nothing but itself. Blanks and line breaks are no segments; they answer what lies between two.
//
// Without a resource the classifier makes one of its own, whose alphabet grows with the text. With any other resource a
// character that its alphabet lacks counts as a space: no decoder finds a way past a segment without a label, and the
// ink around it would be lost too.
#pragma once

#include "classifiers/common/allowed_labels.h"
#include "families/recognition_pipeline.h"
#include "resources/punctuation_resource.h"

namespace tavorine {

class TypedTextClassifier final : public CharacterRecognizer {
 public:
  static constexpr u32 typeId = TypeId::TypedTextClassifier;
  static constexpr i32 UsualListSize = 150;

  TypedTextClassifier() : CharacterRecognizer{} { leastStepCost = 0; }
  bool init(Context&) { return true; }

  // ---- input ----

  /// Forgets the text, and the symbols that it brought into a punctuation resource.
  bool resetClassifierInput(Context&, i32 keep);
  /// Adds a piece of UTF-8 text after what is there. All or nothing.
  bool addTypedText(Context&, const void* text, u32 length);
  /// Adds the symbols of another alphabet to a punctuation resource, so that a decoder may read the text in them.
  /// Other resources stay as they are.
  bool learnSymbols(Context&, const HostAlphabet&);

  /// For whoever asks whether a text can be read: a character that the alphabet lacks stays, and nothing is read.
  void readAllOrNothing() { readsAllOrNothing_ = true; }

  // ---- resource and label filter ----

  /// The text typed so far goes.
  bool attachClassifierResource(Context&, ClassifierResource*);
  ClassifierResource* getClassifierResource(Context&);
  /// The same resource, ready or not.
  ClassifierResource* boundResource() const { return resource_; }
  const ClassModel* getLabelClasses(Context&);
  bool setLabelFilter(Context&, LabelFilterResource* filter) {
    allowed_.setFilter(filter);
    return true;
  }
  LabelFilterResource* getLabelFilter(Context&) { return allowed_.filter(); }
  bool isLabelAllowed(Context&, Label);

  // ---- steps ----

  bool setRecognizerFlags(Context&, u32 flags) {
    flags_ = flags;
    return true;
  }
  u32 getRecognizerFlags(Context&) { return flags_; }
  void configureStepping(Context&);
  bool getInkVerticalExtent(Context&, i32* top, i32* bottom) {
    *top = *bottom = 0;
    return true;
  }
  bool prepareRecognition(Context&);
  bool classifyInk(Context&, i32 limit, i32 offset, u8* done);
  i32 getProgressScale(Context&);
  i32 getProgress(Context&);
  i32 getPositionCount(Context&) { return positionCount_; }

  // ---- queries ----

  i32 getSpanCount(Context&, i32) { return 1; }
  bool selectSegment(Context&, i32, i32, u8, LinguisticGraph*) { return true; }
  i32 positionGroupAt(Context&, i32) { return lineBreakCount_; }
  bool isQueryLabelEnabled(Context&, const PathStep*) { return true; }
  bool addBoundaryCost(Context&, PathStep*);
  bool checkBoundary(Context&, PathStep*);
  bool checkSegmentLabel(Context&, PathStep*);
  bool addContextCost(Context&, PathStep*) { return true; }
  f32 getLabelProbability(Context&, i32 position, i32, Label label) { return isReadAs(position, label); }
  f32 getSegmentProbability(Context&, i32, i32) { return 1; }
  Label getRankedLabel(Context&, i32 position, i32, u32 rank);
  f32 getRankedLabelScore(Context&, i32, i32, Label) { return 1; }
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousSpan, Label previousLabel,
                         i32 position, u16 span, Label, MarkerKind);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// A run of separators. It counts as its strongest kind: line break, then space, then no-break space.
  struct Break {
    StepKind kind = StepKind::Join;  ///< Join: there is none
    u32 first = 0, length = 0;       ///< in `separators_`
  };
  struct Segment {
    Label label;   ///< `LabelNone` when the alphabet lacks the character
    u32 piece;     ///< the text that it came with
    u32 ordinal;   ///< its place in that text, from 1; separators count too
    Break before;  ///< what parts it from the segment before it
  };

  bool addCharacter(Context&, const TextCursor& character, u32 piece, u32 ordinal);
  bool addSeparator(Context&, StepKind);
  Label labelOrNew(Context&, const TextCursor& symbol);
  bool makeOwnResource(Context&);
  void forgetText(Context&, i32 keep);

  i32 segmentCount() const { return i32(segments_.count()); }
  bool learnLetters(Context&, const HostAlphabet&);
  i32 stepSize() const;
  const Break& breakBefore(i32 position) const;
  bool isParted(i32 position, StepKind kind) const;
  bool isReadAs(i32 position, Label) const;

  ClassifierResource* resource_ = nullptr;
  PunctuationResource* punctuation_ = nullptr;  ///< the resource, when it is one
  Used<PunctuationResource> own_;               ///< made here; results mark it too and must not end it
  Label apostrophe_ = LabelNone, quote_ = LabelNone;
  AllowedLabels allowed_;
  u32 flags_ = 0;
  bool readsAllOrNothing_ = false;

  Array<Segment> segments_;
  Array<Label> separators_;  ///< of the whole text
  Break end_;                ///< what stands after the last segment
  i32 lineBreakCount_ = 0;   ///< in the whole text, as of the last run
  i32 positionCount_ = 0;    ///< segments that the decoder may ask about
  Array<Label> letters_;     ///< for each label, the virtual ones included, the plain letter that it shows, if any
};

}  // namespace tavorine
