// What classifiers answer alike, so that each writes down only what it does in its own way.
#pragma once

#include "families/recognition_pipeline.h"
#include "tavorine/properties.h"

namespace tavorine {

/// The keys of a result have no room for more.
inline constexpr u32 MostPositions = 1 << 19;

/// Steps that it takes to get through so many positions; a size of 0 means all at once.
constexpr i32 stepsFor(i32 positions, i32 stepSize) {
  return positions == 0 ? 0 : stepSize == 0 ? 1 : (positions - 1) / stepSize + 1;
}

/// The answer of `getInputRange`, from the first and the last place of a position in the input. Keys in falling order
/// ask for what lies between two segments.
template <class StartOf, class EndOf>
void writeInputRange(i32 firstKey, i32 lastKey, CallerItemBuffer& out, const StartOf& startOf, const EndOf& endOf) {
  const bool hasRoom = out.items && out.count > 0;
  out.count = 1;
  if (!hasRoom) return;
  const i32 first = firstKey >> 1, last = lastKey >> 1;
  if (firstKey <= lastKey) {
    out.items[0] = {startOf(first), endOf(last)};
  } else if (last >= first) {
    out.items[0] = {endOf(first), endOf(first)};
  } else {
    out.items[0] = {last >= 0 ? endOf(last) : startOf(first), startOf(first)};
  }
}

/// The label that `writeSegmentLabels` gives for a marker when the input says nothing else; none for a word break.
constexpr Label labelOfMarker(MarkerKind kind) {
  return kind == MarkerKind::NoBreakSpace ? LabelNoBreakSpace : kind == MarkerKind::Space ? LabelSpace : LabelNone;
}

/// Writes a label before `end` if there is one and there is room, and gives the new end.
inline i32 prependLabel(Label* labels, i32 end, Label label) {
  if (label != LabelNone && end > 0) labels[--end] = label;
  return end;
}

/// The answers that follow from a segment's hypothesis being its span, and from keys that number both ends of each
/// position.
constexpr CharacterRecognizer::Methods spanNumbering() {
  using Self = CharacterRecognizer;
  return {
      .getSpanIndex = [](Context&, Self*, i32, i32 hypothesis) { return hypothesis; },
      .getQueryCandidateCount = [](Context&, Self*, const PathStep*) { return 1u; },
      .getQueryCandidate = [](Context&, Self*, const PathStep* step, u32) { return u32(step->span); },
      .segmentStartKey = [](Context&, Self*, i32 position, i32 span) { return 2 * (position - span); },
      .segmentEndKey = [](Context&, Self*, i32 position, i32) { return 2 * position + 1; },
      .positionOfKey = [](Context&, Self*, i32 key) { return key >> 1; },
      .isAlternative = [](Context&, Self*, i32, i32) { return 0u; },
      .getFullInputRange =
          [](Context& ctx, Self* self, CallerItemBuffer* out) {
            self->getInputRange(ctx, 0, 2 * self->getPositionCount(ctx) - 1, 0, out);
          },
  };
}

/// The table of a class that has an operation for each question whose answer differs. A segment's hypothesis is its
/// span, so every span that ends at a position is one hypothesis, and the secondary operations are the primary ones.
/// Slots that only some classifiers fill are for the class to add.
template <class T>
constexpr CharacterRecognizer::Methods classifierMethods() {
  using Self = CharacterRecognizer;
  CharacterRecognizer::Methods methods = spanNumbering();
  methods.object = objectMethods<T>();
  methods.attachClassifierResource = slot<&T::attachClassifierResource>;
  methods.getClassifierResource = slot<&T::getClassifierResource>;
  methods.setRecognizerFlags = slot<&T::setRecognizerFlags>;
  methods.getRecognizerFlags = slot<&T::getRecognizerFlags>;
  methods.setLabelFilter = slot<&T::setLabelFilter>;
  methods.getLabelFilter = slot<&T::getLabelFilter>;
  methods.isLabelAllowed = slot<&T::isLabelAllowed>;
  methods.getLabelClasses = slot<&T::getLabelClasses>;
  methods.configureStepping = slot<&T::configureStepping>;
  methods.getInkVerticalExtent = slot<&T::getInkVerticalExtent>;
  methods.prepareRecognition = slot<&T::prepareRecognition>;
  methods.classifyInk = slot<&T::classifyInk>;
  methods.getProgressScale = slot<&T::getProgressScale>;
  methods.getProgress = slot<&T::getProgress>;
  methods.getPositionCount = slot<&T::getPositionCount>;
  methods.getSpanCount = slot<&T::getSpanCount>;
  methods.getSpanCountSecondary = slot<&T::getSpanCount>;
  methods.hypothesisCount = slot<&T::getSpanCount>;
  methods.getCandidateListSize = [](Context&, Self* self) {
    const i32(&setting)[5] = self->pipeline->listSetting;
    return setting[ListMode] == 0 && setting[ListBeamWidth] != RecognitionPipeline::Unset ? setting[ListBeamWidth]
                                                                                          : T::UsualListSize;
  };
  methods.selectSegment = slot<&T::selectSegment>;
  methods.checkPosition = [](Context&, Self*, i32) { return 1; };
  methods.isQueryLabelEnabled = slot<&T::isQueryLabelEnabled>;
  methods.addBoundaryCost = slot<&T::addBoundaryCost>;
  methods.addBoundaryCostSecondary = slot<&T::addBoundaryCost>;
  methods.checkBoundary = slot<&T::checkBoundary>;
  methods.checkBoundarySecondary = slot<&T::checkBoundary>;
  methods.checkSegmentLabel = slot<&T::checkSegmentLabel>;
  methods.checkSegmentLabelSecondary = slot<&T::checkSegmentLabel>;
  methods.addContextCost = slot<&T::addContextCost>;
  methods.addContextCostSecondary = slot<&T::addContextCost>;
  methods.getLabelProbability = slot<&T::getLabelProbability>;
  methods.getSegmentProbability = slot<&T::getSegmentProbability>;
  methods.getRankedLabel = slot<&T::getRankedLabel>;
  methods.getInputRange = slot<&T::getInputRange>;
  methods.writeSegmentLabels = slot<&T::writeSegmentLabels>;
  methods.getRankedLabelScore = slot<&T::getRankedLabelScore>;
  methods.groupHasTracer = [](Context&, Self*, u32) { return 0; };
  return methods;
}

/// The slots through which training tools reach a classifier's networks, which form one group.
template <class T>
constexpr void addNetworkAccess(CharacterRecognizer::Methods& methods) {
  methods.hasRecognizerParameters = [](Context&, CharacterRecognizer*) { return 1u; };
  methods.parameterHook = methods.parameterHookSecondary = [](Context&, CharacterRecognizer*, u32) { return 1; };
  methods.getResourceParameter = slot<&T::getResourceParameter>;
  methods.getRecognizerParameter = slot<&T::getRecognizerParameter>;
  methods.computeInkFeatures = slot<&T::computeInkFeatures>;
}
/// And those for the clusters of ideographs.
template <class T>
constexpr void addClusterAccess(CharacterRecognizer::Methods& methods) {
  methods.getRecognizerParameterWide = slot<&T::getRecognizerParameterWide>;
  methods.ink = slot<&T::ink>;
  methods.labelSetCount = slot<&T::labelSetCount>;
  methods.labelSets = slot<&T::labelSets>;
}

}  // namespace tavorine
