/*
 * Turns a stretch of the ink trace into inputs for one network per feature group, and runs those
 * networks. init checks once that each network's input count equals the sum of the blocks that
 * load will write, so load can place them by offset without further tests. load copies the points
 * into a reused buffer, measures the features of all groups from it and then fills each network.
 * run evaluates what load has set, so it must come after it; the scores are read through
 * networks().
 */
#include "classifiers/segment/segment_networks.h"

#include "classifiers/segment/line_frame.h"
#include "families/character_recognizer.h"

namespace tavorine {

namespace {

constexpr u32 BoundaryInputCount = 2;

/// The other order of the trajectory's features is one of the long form with the features of the whole ink.
bool canReorder(const FeatureResource& resource) {
  constexpr u16 ShortForm = 0x2;
  return !(resource.featureFlags & ShortForm) && globalFeatureCount(resource.featureFlags) != 0;
}

}  // namespace

bool SegmentNetworks::init(Context& ctx, const SegmentClassifierResource& resource, u32 options, u32 contextLength) {
  resource_ = &resource;
  if (!features_.init(ctx, resource, options) ||
      !networks_.initWithOwnInputs(ctx, features_, resource.networksA, options & NoClassPreselection)) {
    return false;
  }
  // The check is only needed where loadFeatures will really use the other order, which is for the
  // trajectory group.
  if (resource.optionByte1 && features_.has(TrajectoryFeatures) && !canReorder(resource)) {
    return ctx.fail(ErrorBadFormat, &resource);
  }
  for (const u32 group : networks_.groups()) {
    const NetworkShape& shape = networks_.network(group)->shape();
    // With 40 features, a context of 12 and the bit for boundaries, 40 + 12 + 2 = 54 inputs are
    // required. There must also be at least one output more than the resource has classes.
    const size_t inputCount = features_.vector(group).size() + (shape.networkTag & IgnoresContext ? 0 : contextLength) +
                              (shape.networkTag & ReadsBoundaries ? BoundaryInputCount : 0);
    if (shape.inputCount != inputCount || shape.outputCount <= resource.outputCount) {
      return ctx.fail(ErrorBadFormat, resource.networksA[group].get());
    }
  }
  return true;
}

bool SegmentNetworks::takePoints(Context& ctx, const InkTrace& trace, i32 first, i32 last) {
  clearPointSequenceList(points_);
  // Room for all points and stroke ends is made here because the appends below rely on it.
  if (!reservePointSequenceList(ctx, points_, trace.pointsOf(first, last).size(), trace.strokeCountOf(first, last))) {
    return false;
  }
  // Far along a line x would not fit 16 bits; features do not depend on it.
  const Box box = trace.boxOf(first, last);
  // The shift is a whole number, the same for every point, so the shape stays: with a box from
  // 40000.7, a point at 40010.9 is stored as 10.
  const f32 shift = box.minX < INT16_MIN || box.maxX > INT16_MAX ? f32(truncateTo<i32>(f64(box.minX))) : 0;
  trace.forEachPart(first, last, [&](std::span<const Point<f32>> part) {
    for (const auto [x, y] : part)
      points_.points.appendReserved({truncateTo<i16>(f64(x - shift)), truncateTo<i16>(f64(y))});
    // Each end is the running total of points: parts of 5 and 3 points give 5 and 8.
    points_.ends.appendReserved(points_.points.count());
  });
  return true;
}

void SegmentNetworks::loadFeatures(Context& ctx, u32 group) {
  const std::span<const i16> vector = features_.vector(group);
  u32 next = 0;
  // Puts a slice of the vector behind those already set; next is the offset within the network's
  // inputs.
  const auto append = [&](u32 start, u32 end) {
    networks_.network(group)->setInputsI16(ctx, next, vector.data() + start, end - start, features_.scaleOf(group));
    next += end - start;
  };
  if (group != TrajectoryFeatures || !resource_->optionByte1) return append(0, u32(vector.size()));
  constexpr u32 FirstPenState = 6;
  // The slices cover the vector exactly once, so its length stays what init has checked. For 30
  // points the order is 210 to the end, 0 to 6, 36 to 210, then 6 to 36.
  const u32 pointCount = u32(resource_->featureSizeA), endOfPoints = 7 * pointCount;
  append(endOfPoints, u32(vector.size()));
  append(0, FirstPenState);
  append(FirstPenState + pointCount, endOfPoints);
  append(FirstPenState, FirstPenState + pointCount);
}

bool SegmentNetworks::load(Context& ctx, const InkTrace& trace, i32 first, i32 last, std::span<const f32> context) {
  if (!takePoints(ctx, trace, first, last) ||
      !features_.measure(ctx, points_, SegmentFeatures::AllGroups, LineFrame::BodyHeight)) {
    return false;
  }
  for (const u32 group : networks_.groups()) {
    NeuralNetwork& network = *networks_.network(group);
    const NetworkShape& shape = network.shape();
    loadFeatures(ctx, group);
    if (!(shape.networkTag & IgnoresContext)) {
      // The context starts right behind the features, whichever order these were written in.
      network.setInputsF32(ctx, u32(features_.vector(group).size()), context.data(), u32(context.size()));
    }
    if (shape.networkTag & ReadsBoundaries) {
      // The group's own scale stands for 1, so the network reads a boundary as 1 and its absence
      // as -1.
      const i16 one = features_.scaleOf(group);
      const auto isBoundary = [&](i32 position) {
        return trace[position].has(TracePosition::StrokeStart) ? one : i16(-one);
      };
      // A segment ends with a stroke if the next position starts one, so the trace must have an
      // entry after the last position.
      const i16 boundaries[BoundaryInputCount] = {isBoundary(first), isBoundary(last + 1)};
      network.setInputsI16(ctx, shape.inputCount - BoundaryInputCount, boundaries, BoundaryInputCount, one);
    }
  }
  return true;
}

void SegmentNetworks::run(Context& ctx) {
  const Label gapClass = resource_->labelSet->reservedLabel2;
  for (const u32 group : networks_.groups()) {
    NeuralNetwork& network = *networks_.network(group);
    // The split is used only if an output follows the gap class. With gap class 90, 92 outputs are
    // split, but 91 get one softmax over all of them.
    if (gapClass + 1u < network.shape().outputCount) {
      network.evaluateSoftmaxSplit(ctx, gapClass);
    } else {
      network.evaluateSoftmax(ctx);
    }
  }
}

}  // namespace tavorine
