// What classifiers answer alike, so that each writes down only what it does in its own way.
#pragma once

#include "families/recognition_pipeline.h"

namespace tavorine {

/// Steps that it takes to get through so many positions; a size of 0 means all at once.
constexpr i32 stepsFor(i32 positions, i32 stepSize) {
  return positions == 0 ? 0 : stepSize == 0 ? 1 : (positions - 1) / stepSize + 1;
}

/// The table of a class that has an operation for each question whose answer differs. A segment's hypothesis is its
/// span, so every span that ends at a position is one hypothesis, and the secondary operations are the primary ones.
/// Slots that only some classifiers fill are for the class to add.
template <class T>
constexpr CharacterRecognizer::Methods classifierMethods() {
  using Self = CharacterRecognizer;
  return {
      .object = objectMethods<T>(),
      .attachClassifierResource = slot<&T::attachClassifierResource>,
      .getClassifierResource = slot<&T::getClassifierResource>,
      .setRecognizerFlags = slot<&T::setRecognizerFlags>,
      .getRecognizerFlags = slot<&T::getRecognizerFlags>,
      .setLabelFilter = slot<&T::setLabelFilter>,
      .getLabelFilter = slot<&T::getLabelFilter>,
      .isLabelAllowed = slot<&T::isLabelAllowed>,
      .getLabelClasses = slot<&T::getLabelClasses>,
      .configureStepping = slot<&T::configureStepping>,
      .getInkVerticalExtent = slot<&T::getInkVerticalExtent>,
      .prepareRecognition = slot<&T::prepareRecognition>,
      .classifyInk = slot<&T::classifyInk>,
      .getProgressScale = slot<&T::getProgressScale>,
      .getProgress = slot<&T::getProgress>,
      .getPositionCount = slot<&T::getPositionCount>,
      .getSpanCount = slot<&T::getSpanCount>,
      .getSpanCountSecondary = slot<&T::getSpanCount>,
      .getSpanIndex = [](Context&, Self*, i32, i32 hypothesis) { return hypothesis; },
      .hypothesisCount = slot<&T::getSpanCount>,
      .getCandidateListSize =
          [](Context&, Self* self) {
            const i32(&setting)[5] = self->pipeline->listSetting;
            return setting[ListMode] == 0 && setting[ListBeamWidth] != RecognitionPipeline::Unset
                       ? setting[ListBeamWidth]
                       : T::UsualListSize;
          },
      .selectSegment = slot<&T::selectSegment>,
      .getQueryCandidateCount = [](Context&, Self*, const PathStep*) { return 1u; },
      .getQueryCandidate = [](Context&, Self*, const PathStep* step, u32) { return u32(step->span); },
      .checkPosition = [](Context&, Self*, i32) { return 1; },
      .isQueryLabelEnabled = slot<&T::isQueryLabelEnabled>,
      .addBoundaryCost = slot<&T::addBoundaryCost>,
      .addBoundaryCostSecondary = slot<&T::addBoundaryCost>,
      .checkBoundary = slot<&T::checkBoundary>,
      .checkBoundarySecondary = slot<&T::checkBoundary>,
      .checkSegmentLabel = slot<&T::checkSegmentLabel>,
      .checkSegmentLabelSecondary = slot<&T::checkSegmentLabel>,
      .addContextCost = slot<&T::addContextCost>,
      .addContextCostSecondary = slot<&T::addContextCost>,
      .getLabelProbability = slot<&T::getLabelProbability>,
      .getSegmentProbability = slot<&T::getSegmentProbability>,
      .getRankedLabel = slot<&T::getRankedLabel>,
      .segmentStartKey = [](Context&, Self*, i32 position, i32 span) { return 2 * (position - span); },
      .segmentEndKey = [](Context&, Self*, i32 position, i32) { return 2 * position + 1; },
      .positionOfKey = [](Context&, Self*, i32 key) { return key >> 1; },
      .isAlternative = [](Context&, Self*, i32, i32) { return 0u; },
      .getInputRange = slot<&T::getInputRange>,
      .getFullInputRange =
          [](Context& ctx, Self* self, CallerItemBuffer* out) {
            self->getInputRange(ctx, 0, 2 * self->getPositionCount(ctx) - 1, 0, out);
          },
      .writeSegmentLabels = slot<&T::writeSegmentLabels>,
      .getRankedLabelScore = slot<&T::getRankedLabelScore>,
      .groupHasTracer = [](Context&, Self*, u32) { return 0; },
  };
}

}  // namespace tavorine
