/*
 * Passes each call on to its detectors in the order in which they were added, and for a score
 * keeps the lowest cost together with its kind. All of them are handed the same position, so the
 * active ones must hold entries for the same strokes in the same order.
 */
#include "ink/analysis/detectors/detector_list.h"

namespace tavorine {

constinit const StrokeDetector::Methods StrokeDetector::table = {.object = objectMethods<StrokeDetector>()};
constinit const StrokeDetector::Methods DetectorList::table = detectorMethods<DetectorList>();
constinit const DetectorList::Statics DetectorList::statics = {.addDetector = slot<&DetectorList::addDetector>};

bool DetectorList::addDetector(Context& ctx, StrokeDetector* detector) {
  // Room is made first, so that on failure the detector has not been taken over and is still the
  // caller's.
  if (!detectors_.reserve(ctx, u64(detectors_.count()) + 1)) return false;
  detectors_.appendReserved({ctx, detector});
  return true;
}

void DetectorList::setParameters(Context& ctx, const f32* parameters) {
  for (auto& detector : detectors_) detector->setParameters(ctx, parameters);
}

void DetectorList::clearStrokes(Context& ctx) {
  for (auto& detector : detectors_) detector->clearStrokes(ctx);
}

bool DetectorList::appendStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
  // Stops at the first failure, so the detectors after it do not get this stroke and their
  // positions no longer match. An empty list succeeds.
  return std::ranges::all_of(detectors_, [&](auto& detector) { return detector->appendStroke(ctx, ink, stroke); });
}

void DetectorList::clearSelection(Context& ctx) {
  for (auto& detector : detectors_) detector->clearSelection(ctx);
}

void DetectorList::selectStrokes(Context& ctx, u32 first, u32 last, u8 horizontal) {
  for (auto& detector : detectors_) detector->selectStrokes(ctx, first, last, horizontal);
}

void DetectorList::setStrokeValue(Context& ctx, u32 position, f32 value) {
  for (auto& detector : detectors_) detector->setStrokeValue(ctx, position, value);
}

f64 DetectorList::scoreStroke(Context& ctx, u32 position, i32* kind, f64 scale) {
  f64 best = UnlikeAMark;
  i32 bestKind = -1;
  for (u32 i = 0; i < detectors_.count(); i++) {
    // This has no start value, so a detector must set its kind even when it is inactive.
    i32 ownKind;
    const f64 cost = detectors_[i]->scoreStroke(ctx, position, &ownKind, scale);
    // The first answer is taken whatever it costs. Costs of 2.5, 0.8 and 0.8 give the kind of the
    // second detector.
    if (i != 0 && !(cost < best)) continue;
    best = cost;
    bestKind = ownKind;
  }
  if (kind) *kind = bestKind;
  return best;
}

}  // namespace tavorine
