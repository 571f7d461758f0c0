// What the ink processor has made of the input, as lattice, models and decoders read it: segments of level, evenly
// scaled writing, and for every point the place in the input that it came from.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/held.h"
#include "families/labels.h"
#include "tavorine/ink_input.h"
#include "tavorine/source_range.h"

namespace tavorine {

struct CandidateModel;
struct HypothesisModel;

struct LabelAlternative {
  Label label;
  f32 score;
};

/// A typed item, or a box with the labels that it may hold.
struct AlternativeList {
  f32 x = 0, y = 0, width = 0, height = 0;
  Array<LabelAlternative> entries;
};

/// A ruled cell.
struct GapGuide {
  f32 x, top, width, gap;
};

struct LineMetrics {
  f32 baseline, height, slope, estimatedBaseline, estimatedHeight;
  u8 fromGuide;
};

/// What a filter recognised before the lattice is built.
struct SegmentResult {
  static constexpr u32 MostLabels = 20;
  Array<ResultItem> ranges;  ///< `input` is a stroke of the processed ink, `point` a point of that stroke
  f32 minX = 0, maxX = 0, minY = 0, maxY = 0;
  Label labels[MostLabels] = {};  ///< the best first
  struct {
    f32 score, secondValue;
  } scores[MostLabels] = {};
  Cost costs[MostLabels] = {};
  u32 classCounts[MostLabels] = {};  ///< 0 to 2 shape bands known for the label
  f32 classTops[MostLabels][2] = {}, classBottoms[MostLabels][2] = {};
};

enum class SegmentKind : u8 { StrokeGroup, TypedItem, Break, GroupSeparator, SoftBreak };

/// A group of strokes, a typed item or a break.
struct InkSegment {
  enum Flag : u8 { KindMask = 0x0F, MadeByInput = 0x10, StruckOut = 0x20, Retraced = 0x40, ByAnalyzer = 0x80 };
  SegmentKind kind() const { return SegmentKind(kindAndFlags & KindMask); }

  u8 kindAndFlags = 0;
  u8 analysisFlags = 0;
  u16 confidence = 0;  ///< of OneQ13
  i32 lineIndex = -1;  ///< its LineMetrics; until the run its line guide
  i32 gapGuideIndex = -1;
  InkGroupClass inputGroupCode = InkGroupClass::None;  ///< as the input said
  InkGroupClass groupClass = InkGroupClass::None;      ///< as the run made it: Text becomes Line when cut into lines
  u32 firstStroke = 0;
  u32 lastStroke = 0;                   ///< inclusive; of a typed item: the index of its AlternativeList
  u32 firstResult = 0, endResult = 0;   ///< its SegmentResults
  u8 groupMark = 0;                     ///< set by the analyzer
  SegmentResult* resultLink = nullptr;  ///< set when there is only one
  u8 horizontal = 0;                    ///< the writing runs along x
  i32 identicalSegment = -1;            ///< the same segment in the previous record
  i32 prefixValue = 0;                  ///< strokes that it begins with like the previous one; -1 none
  // The processor's own.
  bool guideResolved = false;  ///< `lineIndex` names no line guide any more
  bool linksResult = false;    ///< `resultLink` is to point at its first result, wherever that comes to lie
};

/// The class that lattice and separator rules go by.
inline InkGroupClass segmentClass(const InkSegment& segment) {
  return segment.inputGroupCode;
}

/// An ink processor together with its table for this interface. It is small and is copied.
struct ProcessedInkView {
  struct Methods {
    static constexpr u32 interfaceId = TypeId::ProcessedInkView;
    i32 (*attachModel)(Context&, Object*, CandidateModel* candidateModel, HypothesisModel* hypothesisModel);       // 0
    u32 (*segmentCount)(Context&, Object*);                                                                        // 1
    const InkSegment* (*segment)(Context&, Object*, u32 index);                                                    // 2
    u32 (*previousSegmentCount)(Context&, Object*);                                                                // 3
    const InkSegment* (*previousSegment)(Context&, Object*, u32 index);                                            // 4
    const WideSequenceList* (*ink)(Context&, Object*);                                                             // 5
    u32 (*inputFlags)(Context&, Object*);                                                                          // 6
    i32 (*replaceInk)(Context&, Object*, WideSequenceList* newInk, Array<u32>* pointMap, const u16* strokeOrder);  // 7
    const AlternativeList* (*alternativeList)(Context&, Object*, u32 index);                                       // 8
    const LineMetrics* (*lineMetrics)(Context&, Object*, u32 index);                                               // 9
    const GapGuide* (*gapGuide)(Context&, Object*, u32 index);                                                     // 10
    f32 (*typicalSize)(Context&, Object*);                                                                         // 11
    f32 (*gapUnit)(Context&, Object*);                                                                             // 12
    f32 (*shapeDescriptor)(Context&, Object*, u32 stroke);                                                         // 13
    f32 (*strokeWeight)(Context&, Object*, u32 stroke);                                                            // 14
    u8 (*strokeFlag)(Context&, Object*, u32 stroke);                                                               // 15
    u8 (*boxStrokeFlag)(Context&, Object*, u32 list);                                                              // 16
    const SourcePosition* (*sourcePosition)(Context&, Object*, u32 stroke, u32 point);                             // 17
    const SourcePosition* (*recordedSourcePosition)(Context&, Object*, u32 stroke, u32 point);                     // 18
    const SourcePosition* (*unitSourcePosition)(Context&, Object*, u32 list);                                      // 19
    i32 (*attachedModelIsTerminal)(Context&, Object*);                                                             // 20
    i32 (*lineBreakItem)(Context&, Object*);                                                                       // 21
    i32 (*spaceItem)(Context&, Object*);                                                                           // 22
    i32 (*markItem)(Context&, Object*);                                                                            // 23
  };

  Object* object = nullptr;
  const Methods* methods = nullptr;

  /// Empty when the object has no such view.
  static ProcessedInkView of(Context& ctx, Object* processor) {
    return {processor, processor ? interfaceOf<Methods>(ctx, processor) : nullptr};
  }
  explicit operator bool() const { return methods != nullptr; }

  /// Keeps the first, and the class model of the second.
  bool attachModel(Context& ctx, CandidateModel* candidateModel, HypothesisModel* hypothesisModel) const {
    return methods->attachModel(ctx, object, candidateModel, hypothesisModel) != 0;
  }
  u32 segmentCount(Context& ctx) const { return methods->segmentCount(ctx, object); }
  const InkSegment* segment(Context& ctx, u32 index) const { return methods->segment(ctx, object, index); }
  /// Of the run before; 0xFFFFFFFF when there is none.
  u32 previousSegmentCount(Context& ctx) const { return methods->previousSegmentCount(ctx, object); }
  const InkSegment* previousSegment(Context& ctx, u32 index) const {
    return methods->previousSegment(ctx, object, index);
  }
  const WideSequenceList* ink(Context& ctx) const { return methods->ink(ctx, object); }
  u32 inputFlags(Context& ctx) const { return methods->inputFlags(ctx, object); }
  /// At most one of the last two: for each new point the present point that it stands for, the strokes staying the
  /// same; or for each new stroke the present one that it is. On success the record has taken ink and map over.
  bool replaceInk(Context& ctx, WideSequenceList* newInk, Array<u32>* pointMap, const u16* strokeOrder) const {
    return methods->replaceInk(ctx, object, newInk, pointMap, strokeOrder) != 0;
  }
  const AlternativeList* alternativeList(Context& ctx, u32 index) const {
    return methods->alternativeList(ctx, object, index);
  }
  /// Null when there are none at all.
  const LineMetrics* lineMetrics(Context& ctx, u32 index) const { return methods->lineMetrics(ctx, object, index); }
  const GapGuide* gapGuide(Context& ctx, u32 index) const { return methods->gapGuide(ctx, object, index); }
  /// -1: unknown.
  f32 typicalSize(Context& ctx) const { return methods->typicalSize(ctx, object); }
  /// The least gap between words, in line heights; -1: unknown.
  f32 gapUnit(Context& ctx) const { return methods->gapUnit(ctx, object); }
  /// 0 without descriptors.
  f32 shapeDescriptor(Context& ctx, u32 stroke) const { return methods->shapeDescriptor(ctx, object, stroke); }
  /// -1 without weights.
  f32 strokeWeight(Context& ctx, u32 stroke) const { return methods->strokeWeight(ctx, object, stroke); }
  /// Right to left.
  u8 strokeFlag(Context& ctx, u32 stroke) const { return methods->strokeFlag(ctx, object, stroke); }
  u8 boxStrokeFlag(Context& ctx, u32 list) const { return methods->boxStrokeFlag(ctx, object, list); }
  /// Where a point came from. The record after it may be read too: the table ends with one that equals no place.
  const SourcePosition* sourcePosition(Context& ctx, u32 stroke, u32 point) const {
    return methods->sourcePosition(ctx, object, stroke, point);
  }
  /// The same before any renumbering.
  const SourcePosition* recordedSourcePosition(Context& ctx, u32 stroke, u32 point) const {
    return methods->recordedSourcePosition(ctx, object, stroke, point);
  }
  /// Of a typed item.
  const SourcePosition* unitSourcePosition(Context& ctx, u32 list) const {
    return methods->unitSourcePosition(ctx, object, list);
  }
  bool attachedModelIsTerminal(Context& ctx) const { return methods->attachedModelIsTerminal(ctx, object) != 0; }
  /// These three: the alternative list of the gap label; -1 none.
  i32 lineBreakItem(Context& ctx) const { return methods->lineBreakItem(ctx, object); }
  i32 spaceItem(Context& ctx) const { return methods->spaceItem(ctx, object); }
  i32 markItem(Context& ctx) const { return methods->markItem(ctx, object); }
};
static_assert(sizeof(ProcessedInkView::Methods) == 24 * sizeof(void*));

}  // namespace tavorine
