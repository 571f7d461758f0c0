// The processor's answers to `ProcessedInkView`.
#include "families/candidate_model.h"
#include "families/hypothesis_model.h"
#include "ink/processor/ink_processor.h"

namespace tavorine {

namespace {

// The cast is unchecked, so the methods in the table below may only be called with an object that
// is an `InkProcessor`.
InkProcessor& processorOf(Object* object) {
  return *static_cast<InkProcessor*>(object);
}
ProcessedInk& recordOf(Object* object) {
  return processorOf(object).record();
}

// The pointer leads into the array itself, so it holds only as long as the array keeps its
// elements in place. An index equal to the count already gives null.
template <class T>
const T* elementOrNull(const Array<T>& array, u32 index) {
  return index < array.count() ? &array[index] : nullptr;
}
// Returns a copy. The callers choose `missing` to suit the value: 0 for shape values and flags,
// but -1 for stroke weights, where an absent weight must differ from a weight of 0.
template <class T>
T elementOr(const Array<T>& array, u32 index, T missing) {
  return index < array.count() ? array[index] : missing;
}

// Searches backwards from an alternative list to its stroke: the position of the first entry equal
// to `list` is the stroke's index. With `strokeAlternatives` {-1, 4, 7} and list 7 the answer is
// `strokeFlags[2]`.
u8 boxStrokeFlag(Context&, Object* object, u32 list) {
  const ProcessedInk& ink = recordOf(object);
  const i32* frame = std::ranges::find(ink.strokeAlternatives, i32(list));
  if (frame == ink.strokeAlternatives.end()) return 0;
  // The position was found in another array, so it is checked again here against the length of
  // `strokeFlags`.
  return elementOr(ink.strokeFlags, u32(frame - ink.strokeAlternatives.begin()), u8(0));
}

// A unit past the end and a unit stored with `NoSource` get the same answer: the first of two
// static entries, the second being `NoPosition`. Being static, they outlive the call. Any other
// source is used as an index unchecked, so `unitSources` must only hold valid ones.
const SourcePosition* unitSourcePosition(Context&, Object* object, u32 list) {
  static constexpr SourcePosition nowhere[] = {{}, NoPosition};
  const ProcessedInk& ink = recordOf(object);
  const u32 source = elementOr(ink.unitSources, list, NoSource);
  return source == NoSource ? nowhere : &ink.sourcePositions[source];
}

}  // namespace

constinit const ProcessedInkView::Methods InkProcessor::viewMethods = {
    .attachModel = [](Context& ctx, Object* self, CandidateModel* model, HypothesisModel* provider) -> i32 {
      processorOf(self).attached_ = model;
      // Both pointers are replaced on each call, so attaching without a provider also drops the
      // class model of the call before.
      recordOf(self).classModel = provider ? provider->classModel(ctx) : nullptr;
      return 1;
    },
    .segmentCount = [](Context&, Object* self) { return recordOf(self).segments.count(); },
    .segment = [](Context&, Object* self, u32 index) { return elementOrNull(recordOf(self).segments, index); },
    .previousSegmentCount = [](Context&, Object* self) -> u32 {
      const ProcessedInk* previous = processorOf(self).alternateRecord();
      // An earlier run without segments answers 0, so the absence of an earlier run needs a number
      // of its own.
      return previous ? previous->segments.count() : 0xFFFFFFFF;
    },
    .previousSegment = [](Context&, Object* self, u32 index) -> const InkSegment* {
      const ProcessedInk* previous = processorOf(self).alternateRecord();
      // Null stands both for no earlier run and for an index past its end; only
      // `previousSegmentCount` tells them apart.
      return previous ? elementOrNull(previous->segments, index) : nullptr;
    },
    .ink = [](Context&, Object* self) -> const WideSequenceList* { return &recordOf(self).ink; },
    .inputFlags = [](Context&, Object* self) { return recordOf(self).inputFlags; },
    .replaceInk = [](Context& ctx, Object* self, WideSequenceList* ink, Array<u32>* map, const u16* order) -> i32 {
      return inkRunStep(ctx, recordOf(self), ink, map, order);
    },
    .alternativeList = [](Context&, Object* self, u32 i) { return elementOrNull(recordOf(self).alternativeLists, i); },
    .lineMetrics = [](Context&, Object* self, u32 index) { return elementOrNull(recordOf(self).lineMetrics, index); },
    .gapGuide = [](Context&, Object* self, u32 index) { return elementOrNull(recordOf(self).gapGuides, index); },
    .typicalSize = [](Context&, Object* self) { return recordOf(self).typicalSize; },
    .gapUnit = [](Context&, Object* self) { return recordOf(self).gapUnit; },
    .shapeDescriptor = [](Context&, Object* self, u32 i) { return elementOr(recordOf(self).shapeValues, i, 0.0f); },
    .strokeWeight = [](Context&, Object* self, u32 i) { return elementOr(recordOf(self).strokeWeights, i, -1.0f); },
    .strokeFlag = [](Context&, Object* self, u32 i) { return elementOr(recordOf(self).strokeFlags, i, u8(0)); },
    .boxStrokeFlag = &boxStrokeFlag,
    .sourcePosition = [](Context&, Object* self, u32 i, u32 k) { return &startPositionOf(recordOf(self), i, k); },
    .recordedSourcePosition = [](Context&, Object* self, u32 i, u32 k) { return &endPositionOf(recordOf(self), i, k); },
    .unitSourcePosition = &unitSourcePosition,
    .attachedModelIsTerminal = [](Context& ctx, Object* self) -> i32 {
      return ctx.isInstanceOf(processorOf(self).attached_, TypeId::TerminalLabelCandidateModel);
    },
    .lineBreakItem = [](Context&, Object* self) { return recordOf(self).reservedLists[0]; },
    .spaceItem = [](Context&, Object* self) { return recordOf(self).reservedLists[1]; },
    .markItem = [](Context&, Object* self) { return recordOf(self).reservedLists[2]; },
};

}  // namespace tavorine
