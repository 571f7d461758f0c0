// `ProcessedInk`: the record that an ink processor collects its input in and transforms in place at every run. Filters
// and the analyzer write it; everybody else reads it through `ProcessedInkView`.
//
// Whatever moves, adds or drops points or strokes goes through `inkRunStep`, which keeps the arrays in step.
#pragma once

#include "families/class_model.h"
#include "families/processed_ink_view.h"
#include "ink/measures/stroke_measures.h"

namespace tavorine {

/// Ruled lines.
struct LineGuide {
  u32 lineCount;
  f32 firstBaseline, spacing, height, reserved[2];
};

inline constexpr u32 MostStrokes = 65535;  ///< strokes are numbered in 16 bits
inline constexpr f64 MillimetresPerInch = 25.4;
inline constexpr u32 NoStrokeTag = 0xFFFFFFFF;
inline constexpr u32 NoSource = 0xFFFFFFFF;
inline constexpr SourcePosition NoPosition = {0xFFFF, 0xFFFF, 0xFFFF};

/// The part of the record that outlasts a reset which keeps storage.
struct InkValues {
  HostAlphabet* symbolSet = nullptr;
  const ClassModel* classModel = nullptr;  ///< of the attached model, or null
  u32 inputFlags = 0;
  f32 resolution = 0;     ///< dots per inch, 0 unknown
  f32 typicalSize = -1;   ///< of a stroke, after the filters
  f32 gapUnit = -1;       ///< the least gap between words, in line heights
  f32 axisStepRatio = 0;  ///< the share of steps that run along an axis: high on a coarse tablet
  f32 cornerRatio = 0;    ///< the share of points where two such steps meet at a right angle
  f64 sizeEstimate = 0;   ///< of the writing, before the filters
  f64 sizeEstimateHigh = 0;
  u8 processingDisabled = 0;  ///< the filters that recognise, or read what was recognised, do nothing
  f32 shearValue = 0;         ///< the slant that was removed by the gaps between characters, as dx / dy
};

struct ProcessedInk : InkValues {
  Array<InkSegment> segments;
  WideSequenceList ink;

  // For each stroke. The last three are filled by a run, and may be shorter until then.
  Array<u32> strokeTags;
  Array<i32> strokeAlternatives;  ///< the list whose box it frames; -1: it is writing
  Array<f32> shapeValues;         ///< above 0: it encloses another
  Array<f32> strokeWeights;       ///< how much of it was recognised as text
  Array<u8> strokeFlags;          ///< 1: it belongs to a unit that runs from right to left

  Array<AlternativeList> alternativeLists;
  i32 reservedLists[3] = {-1, -1, -1};  ///< the lists of the gap labels: line break, space, no-break space
  Array<LineGuide> lineGuides;
  Array<LineMetrics> lineMetrics;
  Array<GapGuide> gapGuides;
  Array<SegmentResult> segmentResults;

  // The way back to the input: point of the ink -> `pointMap` -> `pointSources` -> a position.
  Array<u32> pointMap;      ///< for each point its number when it came in; empty: still the same
  Array<u32> pointSources;  ///< for each point that came in its index in the two tables
  Array<u32> unitSources;   ///< the same for each alternative list; `NoSource` for those that a run made
  /// Both end with a spare `NoPosition` unless they are empty. Of points that were given several times in a row the
  /// first table names the first, the second the last.
  Array<SourcePosition> sourcePositions, recordedSourcePositions;

  const ProcessedInk* previous = nullptr;  ///< the record of the run before, during a run

  u32 strokeCount() const { return ink.count(); }
  bool isWritten(u32 stroke) const { return strokeAlternatives[stroke] < 0; }
};

/// Empties the record and keeps its storage and its `InkValues`.
void clearProcessedInk(ProcessedInk&);
/// After a failure the copy is empty.
bool copyProcessedInk(Context&, const ProcessedInk& from, ProcessedInk& to);
/// `strokeOffset` is added to the stroke numbers of its ranges.
bool copySegmentResult(Context&, const SegmentResult& from, SegmentResult& to, i32 strokeOffset = 0);

// ---- segments ----

/// 0 for a group that has lost its strokes, and for other segments.
inline u32 strokeCountOf(const InkSegment& segment) {
  const bool hasStrokes = segment.kind() == SegmentKind::StrokeGroup && segment.firstStroke <= segment.lastStroke;
  return hasStrokes ? segment.lastStroke - segment.firstStroke + 1 : 0;
}
inline u32 endStrokeOf(const InkSegment& segment) {
  return segment.firstStroke + strokeCountOf(segment);
}
inline std::span<Point<f32>> pointsOf(ProcessedInk& ink, const InkSegment& segment) {
  return pointsOfStrokes(ink.ink, segment.firstStroke, endStrokeOf(segment));
}
/// Calls `visit(points)` for each stroke of a stroke group that frames no box.
template <class Visit>
void forEachWrittenStroke(const ProcessedInk& ink, Visit visit) {
  for (const InkSegment& segment : ink.segments) {
    for (u32 stroke = segment.firstStroke, end = endStrokeOf(segment); stroke < end; stroke++) {
      if (ink.isWritten(stroke)) visit(ink.ink.sequence(stroke));
    }
  }
}
inline u32 resultCountOf(const InkSegment& segment) {
  return segment.endResult > segment.firstResult ? segment.endResult - segment.firstResult : 0;
}
inline void setKind(InkSegment& segment, SegmentKind kind) {
  segment.kindAndFlags = u8((segment.kindAndFlags & ~InkSegment::KindMask) | u8(kind));
}
/// One that no input stands for.
inline InkSegment insertedSegment(SegmentKind kind) {
  return {.kindAndFlags = u8(kind)};
}
/// A stroke group that may hold several lines.
inline bool isUnclassified(const InkSegment& segment) {
  return segment.kind() == SegmentKind::StrokeGroup &&
         (segment.groupClass == InkGroupClass::None || segment.groupClass == InkGroupClass::Text);
}
/// Character, word, line or text.
constexpr bool isTextGroupClass(InkGroupClass code) {
  return code >= InkGroupClass::Character && code <= InkGroupClass::Text;
}
/// For filters: a stroke group with line metrics.
inline bool isLined(const InkSegment& segment) {
  return segment.kind() == SegmentKind::StrokeGroup && segment.lineIndex >= 0;
}
inline bool hasBox(const AlternativeList& list) {
  return list.x != 0 || list.y != 0 || list.width != 0 || list.height != 0;
}
/// Null when it has none, or its line index names line metrics already.
inline const LineGuide* lineGuideOf(const ProcessedInk& ink, const InkSegment& segment) {
  return segment.lineIndex >= 0 && !segment.guideResolved ? &ink.lineGuides[u32(segment.lineIndex)] : nullptr;
}
/// Whether the list begins with a line feed, a space or a no-break space.
bool beginsWithBlank(const ProcessedInk&, const AlternativeList&);

// ---- results ----

inline std::span<SegmentResult> resultsOf(ProcessedInk& ink, const InkSegment& segment) {
  const u32 count = resultCountOf(segment);
  return count ? ink.segmentResults.all().subspan(segment.firstResult, count) : std::span<SegmentResult>();
}
/// Points the `resultLink` of each segment that asks for it at its result.
void linkResults(ProcessedInk&);

// ---- the way back to the input ----

u32 sourceIndexOf(const ProcessedInk&, u32 stroke, u32 point);
/// Where a range of input that begins with this point begins.
inline const SourcePosition& startPositionOf(const ProcessedInk& ink, u32 stroke, u32 point) {
  return ink.sourcePositions[sourceIndexOf(ink, stroke, point)];
}
/// Where one that ends with this point ends.
inline const SourcePosition& endPositionOf(const ProcessedInk& ink, u32 stroke, u32 point) {
  return ink.recordedSourcePositions[sourceIndexOf(ink, stroke, point)];
}

// ---- replacing the ink ----

/// Room for so many more points and strokes. It grows by half, so that a whole page is added in linear time.
bool reserveMoreInk(Context&, WideSequenceList&, u64 points, u64 strokes);

/// Gives the record a new ink. With `pointMap` the strokes stay the same, and each new point names the present one that
/// it stands for. With `strokeOrder` each new stroke names the present one that it is; strokes may be left out, and the
/// segments are the caller's to renumber. On success ink and map are taken over and left empty; else nothing changes.
bool inkRunStep(Context&, ProcessedInk&, WideSequenceList* newInk, Array<u32>* pointMap, const u16* strokeOrder);
/// Builds the ink of the strokes that `order` names and hands it to `inkRunStep`.
bool reorderStrokes(Context&, ProcessedInk&, std::span<const u16> order);

}  // namespace tavorine
