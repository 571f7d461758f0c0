/*
 * Turns the strokes of a segment into one feature vector for each group. The groups and their
 * lengths are settled in init, which places all vectors in one block; their addresses then stay
 * fixed, so that networks can read them in place. Fitted strokes go through measure, where one
 * extractor serves the trajectory and raster groups together and a feature classifier serves the
 * rest.
 */
#include "classifiers/common/segment_features.h"

#include "engines/networks/fixed_matrix.h"
#include "families/character_recognizer.h"

namespace tavorine {

bool SegmentFeatures::init(Context& ctx, const FeatureResource& resource, u32 options, u32 pairFeatures) {
  resource_ = &resource;
  // Working copies: the options can only take bits away, so a group that the resource lacks cannot
  // be switched on by them.
  u16 extractorFlags = resource.featureFlags, classifierFlags = resource.classifierFlags;
  if (options & NoPointFeatures) extractorFlags &= u16(~PointFeatureBits);
  if (options & NoStrokeFeatures) extractorFlags &= u16(~RasterFeatureBits);
  if (options & NoClassifierGroupA) classifierFlags &= u16(~RunFeatureBits);
  if (options & NoClassifierGroupB) classifierFlags &= u16(~ShapeGridBits);
  if ((options & NoClassifierGroupC) || !resource.knowsDirectionGrid) classifierFlags &= u16(~DirectionGridBits);

  const i16 pointCount = resource.featureSizeA, zoneCount = resource.featureSizeB;
  u32 lengths[FeatureGroupCount] = {u32(trajectoryFeatureCount(extractorFlags, pointCount)),
                                    u32(rasterFeatureCount(extractorFlags, pointCount, zoneCount))};
  const bool extracts = lengths[TrajectoryFeatures] || lengths[RasterFeatures];
  // Pair features need the extractor too, even when neither of its two groups is on.
  if ((extracts || pairFeatures) && !resource.initExtractor(ctx, extractor_, extractorFlags, pairFeatures))
    return false;
  if (classifierFlags & (RunFeatureBits | ShapeGridBits | DirectionGridBits)) {
    if (!classifier_.init(ctx) ||
        !classifier_->initFeatureClassifier(ctx, resource.featureClassifierSettings(classifierFlags))) {
      return false;
    }
    // The lengths are known only after the classifier has been set up. Without it they stay 0.
    lengths[RunFeatures] = u32(classifier_->featureCountGroupA());
    lengths[ShapeGridFeatures] = u32(classifier_->featureCountGroupB());
    lengths[DirectionGridFeatures] = u32(classifier_->featureCountGroupC());
  }
  const u32 extracted = extracts ? u32(featureCountForFlags(extractorFlags, pointCount, zoneCount)) : 0;
  // The extraction later gets bare pointers to the lows and highs, so here is the place to make
  // sure that each table covers all its features.
  if (!resource.pointFeatureBounds.covers(extracted) || !resource.runFeatureBounds.covers(lengths[RunFeatures]) ||
      !resource.shapeFeatureBounds.covers(lengths[ShapeGridFeatures]) ||
      !resource.directionFeatureBounds.covers(lengths[DirectionGridFeatures])) {
    return ctx.fail(ErrorBadFormat, &resource);
  }

  // Behind each vector a network may read on for a whole step of its kernels.
  const auto roomFor = [](u32 length) { return FixedMatrix::paddedCount(length) + FixedMatrix::paddedCount(1); };
  i16* starts[FeatureGroupCount] = {};
  const auto arrange = [&](BlockLayout& layout) {
    // One stretch holds everything that the extractor writes, trajectory and raster features
    // together, so the loop below starts behind these two groups.
    layout.place(starts[TrajectoryFeatures], roomFor(extracted));
    for (u32 group = RunFeatures; group < FeatureGroupCount; group++) {
      layout.place(starts[group], roomFor(lengths[group]));
    }
  };
  if (!BlockLayout::allocate(ctx, block_, arrange)) return false;
  // The raster vector is a view into that stretch: after 40 base point features it begins at index
  // 40. Without extraction its start stays null.
  if (extracts) starts[RasterFeatures] = starts[TrajectoryFeatures] + basePointFeatureCount(extractorFlags, pointCount);
  for (u32 group = 0; group < FeatureGroupCount; group++) vectors_[group] = {starts[group], lengths[group]};
  return true;
}

bool SegmentFeatures::read(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, const StrokeExtent& extent) {
  const StrokeFitter fitter(extent, fitSettings());
  // Fitted strokes are appended, so those of the last segment have to go first.
  clearPointSequenceList(fitted_);
  for (u32 stroke = first; stroke < end; stroke++) {
    if (!fitter.fit(ctx, ink.sequence(stroke), fitted_)) return false;
  }
  return measure(ctx, fitted_);
}

bool SegmentFeatures::measure(Context& ctx, const PointSequenceList& ink, i32 source, i16 bodyHeight) {
  const i32 end = i32(ink.count());
  // A group is filled only if it is on and the caller asked for it or for all.
  const auto isWanted = [&](u32 group) { return has(group) && (source == AllGroups || u32(source) == group); };
  const FeatureBoundsTable& points = resource_->pointFeatureBounds;
  // Asking for either group refreshes both, since one call writes the whole stretch. It is handed
  // the start of the trajectory vector even when only the raster group is wanted.
  if ((isWanted(TrajectoryFeatures) || isWanted(RasterFeatures)) &&
      !extractor_.extractFeatures(ctx, vectors_[TrajectoryFeatures].data(), &ink, 0, end, 0, bodyHeight, points.lows(),
                                  points.highs())) {
    return false;
  }
  if (!isWanted(RunFeatures) && !isWanted(ShapeGridFeatures) && !isWanted(DirectionGridFeatures)) return true;

  // A failure is kept and returned at the end, because the classifier must be reset in that case
  // too. The vectors then keep their old contents.
  const bool loaded = classifier_->loadFeatureClassifierInput(ctx, &ink, 0, end, 0, bodyHeight);
  const auto extract = [&](u32 group, auto write, const FeatureBoundsTable& bounds) {
    if (loaded && isWanted(group)) (*classifier_.*write)(bounds.lows(), bounds.highs(), vectors_[group].data());
  };
  // The letters run the other way than those of the counts in init: the run features are counted
  // as group A there and written as vector C here.
  extract(RunFeatures, &FeatureClassifier::extractFeatureVectorC, resource_->runFeatureBounds);
  extract(ShapeGridFeatures, &FeatureClassifier::extractFeatureVectorB, resource_->shapeFeatureBounds);
  extract(DirectionGridFeatures, &FeatureClassifier::extractFeatureVectorA, resource_->directionFeatureBounds);
  classifier_->resetFeatureClassifier();
  return loaded;
}

}  // namespace tavorine
