/*
 * Runs the ink of a node, or loose ink, through the groups that take part and leaves the results
 * in their networks' inputs. `init` builds the raster stage first, because the groups must know
 * how many raster features to expect. For a node, `resampleNodeInk` has to come before
 * `computeNodeFeatures`: its measure decides whether groups that read outlines take part, and it
 * sets two of the weights that `weightOf` hands out. `forgetInk` marks the raster stage's result
 * as stale, and the next node scored brings it up to date.
 */
#include "candidate_models/ink/group_set.h"

namespace tavorine {

namespace {

// Stroke ends are indices and carry over unchanged; the points widen from 16-bit integers to
// floats without loss.
bool copyAsFloat(Context& ctx, const PointSequenceList& ink, WideSequenceList& out) {
  clearWideSequenceList(out);
  if (!out.ends.assign(ctx, ink.ends) || !out.points.resizeForOverwrite(ctx, ink.points.count())) return false;
  std::ranges::transform(ink.points, out.points.begin(), [](Point<i16> p) { return Point<f32>{f32(p.x), f32(p.y)}; });
  return true;
}

}  // namespace

bool GroupSet::init(Context& ctx, const InkCandidateParameters& parameters,
                    const CandidateModelAttachment& attachment) {
  if (parameters.rasterStageBlob && !initRasterStage(ctx, parameters, attachment)) return false;
  if (parameters.resamplerOn) {
    resampler_ = create<StrokeResampler>(ctx, parameters.resamplerParams);
    resampleLimit_ = parameters.resampleThreshold;
    if (!resampler_) return false;
  }
  // All groups get their final place here, before the first `init`, since a group must not move
  // afterwards.
  if (!groups_.resize(ctx, parameters.groupModels.count())) return false;
  for (u32 i = 0; i < groups_.count(); i++) {
    const GroupModel& model = parameters.groupModels[i];
    if (!groups_[i].init(ctx, parameters, model, attachment, rasterFeatures_.count())) return false;
    for (const SubModel& source : model.sources) {
      anyClassNetwork_ = anyClassNetwork_ || source.blobA;
      anySecondaryNetwork_ = anySecondaryNetwork_ || source.blobC;
    }
  }
  return true;
}

bool GroupSet::initRasterStage(Context& ctx, const InkCandidateParameters& parameters,
                               const CandidateModelAttachment& attachment) {
  RasterFeatureStage::Parameters block = parameters.rasterStageParams;
  block.blob = parameters.rasterStageBlob.get();
  rasterStage_ = create<RasterFeatureStage>(ctx, block);
  inkProcessor_ = attachment.inkProcessor;
  lattice_ = attachment.lattice;
  return rasterStage_ && rasterStage_->attachSource(ctx, inkProcessor_, lattice_) &&
         rasterFeatures_.resize(ctx, rasterStage_->groupClassCount(ctx));
}

void GroupSet::forgetInk(Context& ctx) {
  // The stage builds on what it found in the ink before. When it has missed that, it must begin anew.
  if (rasterStage_ && rasterDirty_) rasterStage_->attachSource(ctx, inkProcessor_, lattice_);
  // Cleared again by `computeRasterFeatures`. If it is still set at the next call, the stage never
  // ran on the ink in between.
  rasterDirty_ = true;
}

// Groups without extractor flags set no limit; when no active group has any, INT16_MAX remains.
u32 GroupSet::strokeLimit() const {
  u32 limit = INT16_MAX;
  for (const GroupRuntime& group : groups_) {
    if (group.active && group.model().extractorFlags != 0) limit = std::min(limit, group.model().strokeLimit());
  }
  return limit;
}

bool GroupSet::resampleNodeInk(Context& ctx, const NodeInk& ink) {
  // Without a resampler the measure stays 0, below the default limit of 0.04, so groups that read
  // outlines sit out; the weights stay 0 and 1.
  if (!resampler_) return true;
  if (!ink.copyPieces(ctx, pieces_) || !resampler_->resampleAllStrokes(ctx, &pieces_)) return false;
  resampleMeasure_ = resampler_->retraceAverage(ctx);
  resamplerWeightA_ = resampler_->retraceComplement(ctx);
  resamplerWeightB_ = resampler_->retraceValue(ctx);
  return true;
}

f32 GroupSet::weightOf(const SubModelRuntime& source) const {
  switch (source.model->weightKind) {
    case SubModel::FixedWeight:
      return source.model->weightValue;
    case SubModel::ResamplerWeightA:
      return resamplerWeightA_;
    case SubModel::ResamplerWeightB:
      return resamplerWeightB_;
    default:
      return 1;
  }
}

// The stage runs once for each ink, at the first node; later nodes are only scored. The flag falls
// after a successful run, so a failed one is tried again.
bool GroupSet::computeRasterFeatures(Context& ctx, u32 node) {
  if (!rasterStage_) return true;
  if (rasterDirty_ && !rasterStage_->runRasterStage(ctx)) return false;
  rasterDirty_ = false;
  return rasterStage_->scoreHypothesis(ctx, node, rasterFeatures_.data());
}

bool GroupSet::computeNodeFeatures(Context& ctx, u32 node, const NodeInk& ink, bool mayBeginStroke, bool mayEndStroke) {
  if (!computeRasterFeatures(ctx, node)) return false;
  // The boundary inputs are 1 or -1, never 0: a node that begins a stroke still gets -1 at the
  // start if `mayBeginStroke` is false.
  const AppendedInputs appended = {
      rasterFeatures_,
      {mayBeginStroke && ink.beginsStroke() ? 1.0f : -1.0f, mayEndStroke && ink.endsStroke() ? 1.0f : -1.0f}};
  return std::ranges::all_of(groups_, [&](GroupRuntime& group) {
    // True here means "go on with the next group"; false would end the loop and report an error.
    if (!takesPart(group)) return true;
    ImageRoundTrip& image = group.image;
    if (!image.isOn()) return group.computeFeatures(ctx, ink.fitted(), ink.reference(), appended);
    // Order matters: the run reads the pieces just copied, and the outlines come with a reference
    // of their own that replaces the node's.
    return ink.copyPieces(ctx, image.rasterInk()) && image.run(ctx, ink.line()) &&
           group.computeFeatures(ctx, image.outlines(), image.reference(), appended);
  });
}

bool GroupSet::computeInkFeatures(Context& ctx, const PointSequenceList& ink, u8 onlyGroup, i32 source,
                                  InkReference reference, bool& computed) {
  computed = true;
  // Nodes share this buffer, so it may still hold the last node's scores.
  std::ranges::fill(rasterFeatures_, 0.0f);
  for (u32 i = 0; i < groups_.count(); i++) {
    GroupRuntime& group = groups_[i];
    if (!group.active || (onlyGroup != AllGroups && onlyGroup != i)) continue;
    // The limit itself is already too many: with 50, ink of 49 strokes passes. This is no error,
    // so the result is true and only `computed` tells. Groups before this one have their inputs
    // set by then.
    if (group.model().extractorFlags != 0 && group.model().strokeLimit() <= ink.count()) {
      computed = false;
      return true;
    }
    if (!takesPart(group)) continue;
    ImageRoundTrip& image = group.image;
    if (image.isOn() && !(copyAsFloat(ctx, ink, image.rasterInk()) && image.run(ctx, std::nullopt))) return false;
    // The caller's reference is used even for outlines. The boundary inputs are left out and so
    // are 0.
    if (!group.computeFeatures(ctx, image.isOn() ? image.outlines() : ink, reference, {rasterFeatures_}, source)) {
      return false;
    }
  }
  return true;
}

}  // namespace tavorine
