// CompositeRecognizer: ink and typed text in any mix. As input arrives it makes a row of classifiers, its children,
// each for one stretch of the input. To a decoder it is one recognizer whose positions are theirs, one child after the
// other. It decides by itself only what lies between two children, or between two of the groups that the host marks.
//
//   composite.cpp   resources, mode, children and stepping
//   input.cpp       which child gets a stroke or a text
//   queries.cpp     the decoder's questions, and the method table
//
// A unit is one stroke or one piece of text.
#pragma once

#include <optional>

#include "families/lam_alef_splitter.h"
#include "families/recognition_pipeline.h"
#include "families/resource_binder.h"
#include "tavorine/ink_input.h"

namespace tavorine {

class CompositeRecognizer final : public CharacterRecognizer {
 public:
  static constexpr u32 typeId = TypeId::CompositeRecognizer;
  enum class Mode : u32 {
    None,
    Mixed,  ///< one mixed classifier takes strokes and text
    Ink,    ///< strokes go to ink classifiers, text to typed-text classifiers
  };

  bool init(Context&) { return true; }

  // ---- resources and mode ----

  bool bindResources(Context&, ClassifierResource*, ClassifierResource*, ClassifierResource*);
  u32 countBoundResources(Context&) const { return bound_.count(); }
  ClassifierResource* getBoundResource(Context& ctx, u32 index) const { return bound_.at(ctx, index); }
  ClassifierResource* getClassifierResource(Context&);
  bool setInputMode(Context&, u32 flags);
  u32 getInputMode(Context&) const { return u32(mode_); }
  bool setRecognizerFlags(Context&, u32 flags);
  bool setLabelFilter(Context&, LabelFilterResource*);
  bool isLabelAllowed(Context&, Label);

  // ---- input ----

  bool resetClassifierInput(Context&, i32 keepBuffers);
  bool setChildInputWord(Context&, u32 word);
  bool beginInputGroup(Context&, u32 kind);
  bool endInputGroup(Context&, u32 kind);
  bool endInputPart(Context&);
  bool addTypedText(Context&, const void* text, u32 byteLength);
  template <class T>
  bool setGuideByGap(Context&, T x, T top, T width, T gap);
  template <class T>
  bool setGuideByKind(Context&, u32 kind, T baseline, T third, T height);
  template <class T>
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);

  // ---- steps ----

  void configureStepping(Context&);
  bool getInkVerticalExtent(Context&, i32* top, i32* bottom);
  bool prepareRecognition(Context&);
  bool classifyInk(Context&, i32 limit, i32 offset, u8* done);

  // ---- questions ----

  i32 getCandidateListSize(Context&) const;
  bool selectSegment(Context&, i32 position, i32 span, u8 costsOnly, LinguisticGraph*);
  bool isQueryLabelEnabled(Context&, const PathStep*);
  bool checkSegmentLabel(Context&, PathStep*);
  bool addContextCost(Context&, PathStep*);
  bool checkBoundary(Context&, PathStep*);
  bool addBoundaryCost(Context&, PathStep*);
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8 beforeInk, CallerItemBuffer*);
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16 previousSpan, Label previousLabel,
                         i32 position, u16 span, Label, MarkerKind);

  /// Hosts are told of a table, though the class has no functions of its own.
  static constexpr struct Statics { void* none; } statics = {};
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  struct Child {
    Owned<CharacterRecognizer> recognizer;
    u32 firstUnit;
    bool isTyped;
    bool isFreeText;  ///< it may hold several lines
    bool startsNewPart;
    i32 base = 0;  ///< its first position; known once it has been stepped
  };
  struct Group {
    InkGroupClass kind;
    u32 firstUnit;
  };
  /// Both ends of two segments that follow each other: those of the previous one, then those of the new one.
  struct Boundary {
    i32 previousStart, previousEnd, start, end;
  };
  using Question = bool (CharacterRecognizer::*)(Context&, PathStep&);

  /// Decoders ask the same for many labels of one segment.
  struct RememberedCost {
    struct Key {
      i32 position, previousPosition;
      u16 span, previousSpan;
      i8 shape, previousShape;
      StepKind kind;
      u32 column, row;
      bool operator==(const Key&) const = default;
    };
    std::optional<Key> key;
    Cost cost = 0;
  };

  ClassifierResource* chosenResource() const;
  Class* childClass(Context&, bool forText);
  Child* addChild(Context&, bool forText);
  Child* childForStroke(Context&);
  void dropEmptyChild();
  bool noteUnits(Context&, const Child&);
  void forgetAnswers();

  /// Null beyond the positions there are.
  const Child* childAt(i32 position) const;
  /// Counted from 1. Group 0 is what comes before the first one: free text.
  u32 groupOfUnit(u32 unit) const;
  u32 groupAt(i32 position) const;
  InkGroupClass kindOf(u32 group) const;
  bool areCharacters(u32 group, u32 other) const;
  const Child* childBetween(i32 previousPosition, i32 position) const;
  static i32 askedPosition(const Child& between, i32 previousPosition, i32 position);
  bool isBetweenParts(const Boundary&) const;
  bool liesWithinParts(const Boundary&) const;
  SourcePosition placeOf(Context&, i32 position, u8 beforeInk, SourcePosition ResultItem::*end) const;
  template <auto Operation, auto Otherwise, class Result, class... Arguments>
  static Result askChildAt(Context&, CharacterRecognizer* self, i32 position, Arguments...);
  static bool askChild(Context&, const Child&, Question, PathStep&, i32 localPosition);
  bool splitLamAlef(Context&, Question, PathStep&);
  template <class Compute>
  static bool remembered(RememberedCost&, const RememberedCost::Key&, PathStep&, Compute);
  bool askAboutBoundary(Context&, Question, PathStep&, const Boundary&) const;
  bool mayPartWords(Context&, const PathStep&, const Boundary&) const;
  bool joinCostOfParts(PathStep&, const Boundary&) const;
  bool breakCostOfParts(Context&, PathStep&, const Boundary&) const;

  u32 flags_ = 0;
  BoundResources bound_;
  LabelFilterResource* filter_ = nullptr;
  Mode mode_ = Mode::None;
  bool isIdeographic_ = false;  ///< words need no gap between them, and a gap need not part them
  u32 childWord_ = 0;

  u32 groupKind_ = 0;  ///< of the open group; 0: none
  bool wantsNewPart_ = false;
  struct GapGuide {
    f32 x, top, width, gap;
  };
  struct KindGuide {
    u32 kind;
    f32 baseline, third, height;
  };
  std::optional<GapGuide> gapGuide_;
  std::optional<KindGuide> kindGuide_;
  Array<Group> groups_;
  u32 unitCount_ = 0;

  Array<Child> children_;
  u32 currentChild_ = 0;       ///< the first that is not done
  u32 steppedChildren_ = 0;    ///< those whose base is known
  Array<u32> unitOfPosition_;  ///< for each position that is available: the last unit that it or one before it covers

  bool splitsLamAlef_ = false;
  LamAlefLabels lamAlef_;
  i32 selectedPosition_ = -1, selectedSpan_ = -1;
  Array<u8> enabledLabels_;  ///< on the selected segment, as far as they were asked for
  RememberedCost joinCost_, breakCost_, contextCost_;
};

}  // namespace tavorine
