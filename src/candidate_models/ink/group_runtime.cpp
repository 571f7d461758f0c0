/*
 * Prepares the feature extractors and networks of one group model and turns ink into network
 * inputs. Setting up lays the vectors of all sources end to end in one shared array and then
 * creates the networks that read from them. For each piece of ink the chosen stages write their
 * vectors, and after that the matching networks receive them together with the appended raster and
 * boundary values. The networks are not run here. The runtime keeps pointers into the group model,
 * which must therefore outlive it.
 */
#include "candidate_models/ink/group_runtime.h"

#include "engines/features/feature_groups.h"

namespace tavorine {

namespace {

constexpr f32 UsualOutlineSide = 8192;

u16 without(u16 flags, u16 group, bool isOff) {
  return isOff ? u16(flags & ~group) : flags;
}

// An empty table passes, since lowsOf then hands out null instead of a pointer that would be read
// too far. A table longer than the vector is accepted.
bool covers(Context& ctx, const FeatureNormalization& table, u32 length) {
  return table.lows.empty() || table.lows.count() >= length || ctx.fail(ErrorBadFormat, &table);
}

const i16* lowsOf(const FeatureNormalization& table) {
  return table.lows.empty() ? nullptr : table.lows.data();
}

const i16* highsOf(const FeatureNormalization& table) {
  return table.highs.empty() ? nullptr : table.highs.data();
}

// Both ends of the range count, so the sources of one stage must have neighbouring numbers. A
// stage that fills several vectors thus runs when just one of them is asked for.
bool selects(i32 onlySource, FeatureSource first, FeatureSource last) {
  return onlySource == GroupRuntime::AllSources || (onlySource >= i32(first) && onlySource <= i32(last));
}

}  // namespace

// ---- setting up ----

bool GroupRuntime::init(Context& ctx, const InkCandidateParameters& parameters, const GroupModel& model,
                        const CandidateModelAttachment& options, u32 rasterFeatureCount) {
  // The helpers below read the model through model_, so this comes before them.
  model_ = &model;
  // Options can only take feature groups away from what the model asks for; they never add one.
  u16 extractorFlags = without(model.extractorFlags, PointFeatureBits, options.noPointFeatures);
  extractorFlags = without(extractorFlags, RasterFeatureBits, options.noStrokeFeatures);
  u16 classifierFlags = without(model.classifierFlags, RunFeatureBits, options.noClassifierGroupA);
  classifierFlags = without(classifierFlags, ShapeGridBits, options.noClassifierGroupB);
  classifierFlags = without(classifierFlags, DirectionGridBits, options.noClassifierGroupC);
  groupStage_ = options.noStageObject ? nullptr : model.featureStageObject.get();

  // Holds offsets rather than pointers, because features_ may move each time a stage adds its
  // vector.
  Places places;
  // The extractor must come first: it sizes features_ from the start and places its vectors from
  // offset 0, while the other stages append behind whatever is there.
  if (!initExtractor(ctx, extractorFlags, places) || !initClassifier(ctx, classifierFlags, places) ||
      !initAnalyzer(ctx, options.noGroupAnalyzer ? u16(0) : model.analyzerMask, places) ||
      (groupStage_ && !reserveVector(ctx, StageSource, groupStage_->quantizerFeatureCount(ctx), places))) {
    return false;
  }
  const f32 outlineSide =
      parameters.scaleMode == InkCandidateParameters::Always ? parameters.inkSize : UsualOutlineSide;
  // hasExtractor_ is settled by initExtractor above, so the image cannot be set up earlier.
  // Without an extractor the model's stroke limit does not apply.
  if (model.imageMode && !image.init(ctx, model, outlineSide, hasExtractor_ ? model.strokeLimit() : UINT32_MAX)) {
    return false;
  }
  for (u32 k = 0; k < FeatureSourceCount; k++) {
    SubModelRuntime& source = sources[k];
    source.model = &model.sources[k];
    // Both tests are needed: the extractor sets places whether or not a source has a network, and
    // a source with a network may have had its stage switched off by an option.
    if (places[k].length == 0 || !source.model->blobB) continue;
    // features_ has its final size by now, so the spans stay valid.
    source.featureVector = features_.all().subspan(places[k].start, places[k].length);
    source.rasterCount = source.model->appendRaster ? rasterFeatureCount : 0;
    source.boundaryCount = source.model->appendBoundary ? 2 : 0;
    if (!initNetworks(ctx, source, parameters.labelSets.count(), options.floatNetworks)) return false;
  }
  return true;
}

// Trajectory and raster features are two windows on one vector that the extractor writes in a
// single call. That is why the whole vector is checked against the group's own normalization table
// and not against one for each source.
bool GroupRuntime::initExtractor(Context& ctx, u16 flags, Places& places) {
  if ((flags & (PointFeatureBits | RasterFeatureBits)) == 0) return true;
  const auto [pointCount, zoneCount, zoneSize, fractionBits] = model_->extractorParams;
  if (!extractor_.initFeatureExtractor(ctx, 0, flags, model_->extractorWord, 0, pointCount, zoneCount, zoneSize,
                                       fractionBits)) {
    return false;
  }
  hasExtractor_ = true;
  // Room is not reserved source by source here; the resize below covers the full length for both
  // windows.
  places[TrajectorySource] = {0, u32(trajectoryFeatureCount(flags, pointCount))};
  places[RasterSource] = {u32(basePointFeatureCount(flags, pointCount)),
                          u32(rasterFeatureCount(flags, pointCount, zoneCount))};
  const u32 length = u32(featureCountForFlags(flags, pointCount, zoneCount));
  return covers(ctx, model_->normalization, length) && features_.resize(ctx, length);
}

// Without any of the three feature groups no classifier is made, and computeFeatures skips this
// stage.
bool GroupRuntime::initClassifier(Context& ctx, u16 flags, Places& places) {
  if ((flags & (RunFeatureBits | ShapeGridBits | DirectionGridBits)) == 0) return true;
  const GroupModel& model = *model_;
  const FeatureClassifierSettings settings = {.featureMask = flags,
                                              .globalFeatureBits = model.classifierWords[0],
                                              .guideFeatureBits = model.classifierWords[1],
                                              .runFeatureBits = model.classifierWords[2],
                                              .shapeFeatureBits = model.classifierWords[3],
                                              .directionFeatureBits = model.classifierWords[4],
                                              .targetPointCount = i32(model.classifierWords[5]),
                                              .crossingCellSteps = i32(model.classifierWords[6]),
                                              .runCount = model.classifierShort,
                                              .shapeGridCount = i16(model.shapeGrids.columns.count()),
                                              .shapeGridColumns = model.shapeGrids.columns.data(),
                                              .shapeGridRows = model.shapeGrids.rows.data(),
                                              .directionGridCount = i16(model.directionGrids.columns.count()),
                                              .directionGridColumns = model.directionGrids.columns.data(),
                                              .directionGridRows = model.directionGrids.rows.data(),
                                              .tightExtents = model.classifierByte,
                                              .variant = model.classifierSigned};
  // The settings must be in place before the classifier is asked for its feature counts. Each
  // count becomes the length of one source's vector.
  return classifier_.init(ctx) && classifier_->initFeatureClassifier(ctx, settings) &&
         reserveVector(ctx, RunSource, u32(classifier_->featureCountGroupA()), places) &&
         reserveVector(ctx, ShapeGridSource, u32(classifier_->featureCountGroupB()), places) &&
         reserveVector(ctx, DirectionGridSource, u32(classifier_->featureCountGroupC()), places);
}

// The analyzer is set up before its feature count is read. With no mode bit in the mask neither
// analyzer nor vector exists.
bool GroupRuntime::initAnalyzer(Context& ctx, u16 mask, Places& places) {
  if ((mask & StrokeGroupAnalyzer::AnyMode) == 0) return true;
  const GroupModel& model = *model_;
  return groupAnalyzer_.init(ctx) &&
         groupAnalyzer_->setupStrokeGroupAnalyzer(ctx, mask, model.analyzerWords[0], i32(model.analyzerWords[1]),
                                                  model.analyzerShorts[0], model.analyzerShorts[1]) &&
         reserveVector(ctx, GeometrySource, u32(groupAnalyzer_->groupFeatureCount()), places);
}

// A source without a main network takes no room and is no error. Otherwise the vector goes at the
// end: with 40 values present and a length of 12, the place is 40 to 51 and features_ grows to 52.
// The sum is formed in 64 bits so that it cannot wrap before resize sees it.
bool GroupRuntime::reserveVector(Context& ctx, FeatureSource source, u32 length, Places& places) {
  if (!model_->sources[source].blobB) return true;
  places[source] = {features_.count(), length};
  return covers(ctx, model_->sources[source].normalization, length) &&
         features_.resize(ctx, u64(features_.count()) + length);
}

// Inputs are the start of the feature vector, then raster values, then boundary values. With a
// vector of 50, 8 raster and 2 boundary values, a network may have 10 to 60 inputs; one with 48
// reads the first 38 features.
bool GroupRuntime::initNetworks(Context& ctx, SubModelRuntime& source, u32 labelSetCount, bool asFloat) {
  const SubModel& model = *source.model;
  const NetworkShape& shape = model.blobB->shape();
  const u32 appended = source.rasterCount + source.boundaryCount;
  // The first comparison guards the second, whose unsigned subtraction would wrap if there were
  // fewer inputs than appended values. Network A needs one output more than there are label sets,
  // and C as many outputs as B.
  if (shape.inputCount < appended || shape.inputCount - appended > source.featureVector.size() ||
      (model.blobA && model.blobA->shape().outputCount != labelSetCount + 1) ||
      (model.blobC && model.blobC->shape().outputCount != shape.outputCount)) {
    return ctx.fail(ErrorBadFormat, &model);
  }
  // B comes first because A is created on its inputs and C on its hidden layer. This is also why
  // setInputs feeds B alone.
  source.netB = asFloat ? model.blobB->createFloatNetwork(ctx) : model.blobB->createNetwork(ctx);
  return source.netB && (!model.blobA || (source.netA = model.blobA->createOnInputsOf(ctx, *source.netB, asFloat))) &&
         (!model.blobC || (source.netC = model.blobC->createOnHiddenOf(ctx, *source.netB, asFloat)));
}

// Relies on the order of the source numbers and tries the stages in turn. A trajectory source
// without an extractor takes the classifier's scale if there is a classifier. Geometry skips the
// stage object and gets the analyzer's scale, or 0 without an analyzer.
i16 GroupRuntime::featureScale(Context& ctx, u32 source) {
  if (source <= RasterSource && hasExtractor_) return extractor_.scale();
  if (source <= DirectionGridSource && classifier_) return classifier_->featureClassifierScale();
  if (source <= StageSource && source != GeometrySource && groupStage_) return groupStage_->quantizerScale(ctx);
  return source <= StageSource && groupAnalyzer_ ? StrokeGroupAnalyzer::groupFeatureScale() : i16(0);
}

// ---- features ----

bool GroupRuntime::computeFeatures(Context& ctx, const PointSequenceList& ink, InkReference reference,
                                   const AppendedInputs& appended, i32 onlySource) {
  // All strokes of the list are used. Every stage finishes before the first network is fed, so
  // when a stage fails, no network input has been changed by this call.
  const i32 strokeCount = i32(ink.count());
  if (hasExtractor_ && selects(onlySource, TrajectorySource, RasterSource) &&
      !extractor_.extractFeatures(ctx, features_.data(), &ink, 0, strokeCount, reference.refBase, reference.refHeight,
                                  lowsOf(model_->normalization), highsOf(model_->normalization))) {
    return false;
  }
  if (classifier_ && selects(onlySource, RunSource, DirectionGridSource) &&
      !computeClassifierFeatures(ctx, ink, reference, onlySource)) {
    return false;
  }
  // Room for this source is reserved only after the analyzer was set up, so having a vector
  // implies that groupAnalyzer_ exists. The geometry has to be computed before its features can be
  // written.
  if (vectorOf(GeometrySource) && selects(onlySource, GeometrySource, GeometrySource)) {
    if (!groupAnalyzer_->computeGroupGeometry(ctx, &ink, 0, strokeCount)) return false;
    const FeatureNormalization& table = model_->sources[GeometrySource].normalization;
    groupAnalyzer_->writeGroupFeatures(lowsOf(table), highsOf(table), vectorOf(GeometrySource));
  }
  // Here too the vector implies the stage object, because init reserves it only when groupStage_
  // is set. Computing comes before writing.
  if (vectorOf(StageSource) && selects(onlySource, StageSource, StageSource)) {
    if (!groupStage_->computeShapeFeatures(ctx, &ink, reference.refBase, reference.refHeight)) return false;
    const FeatureNormalization& table = model_->sources[StageSource].normalization;
    groupStage_->writeQuantizedFeatures(ctx, lowsOf(table), highsOf(table), vectorOf(StageSource));
  }
  // Selection is checked again for each source: the extractor may have filled both of its windows
  // although one was asked for, and only that one's network is to change.
  for (u32 k = 0; k < FeatureSourceCount; k++) {
    const FeatureSource source = FeatureSource(k);
    if (vectorOf(source) && selects(onlySource, source, source) && !setInputs(ctx, source, appended)) return false;
  }
  return true;
}

bool GroupRuntime::computeClassifierFeatures(Context& ctx, const PointSequenceList& ink, InkReference reference,
                                             i32 onlySource) {
  // Leaves out sources that have no vector or were not asked for, so the ink is loaded once and
  // serves one to three extractions.
  const auto extract = [&](FeatureSource source, auto operation) {
    if (!vectorOf(source) || !selects(onlySource, source, source)) return;
    const FeatureNormalization& table = model_->sources[source].normalization;
    (classifier_.get()->*operation)(lowsOf(table), highsOf(table), vectorOf(source));
  };
  const bool loaded =
      classifier_->loadFeatureClassifierInput(ctx, &ink, 0, i32(ink.count()), reference.refBase, reference.refHeight);
  if (loaded) {
    // The letters run in opposite directions: RunSource gets its length from featureCountGroupA
    // but its values from extractFeatureVectorC, and DirectionGridSource the other way round.
    extract(RunSource, &FeatureClassifier::extractFeatureVectorC);
    extract(ShapeGridSource, &FeatureClassifier::extractFeatureVectorB);
    extract(DirectionGridSource, &FeatureClassifier::extractFeatureVectorA);
  }
  // Runs after a failed load as well, which is why the outcome is kept and returned only
  // afterwards.
  classifier_->resetFeatureClassifier();
  return loaded;
}

/// A network may be shorter than the vector; what is appended stands at its end all the same.
bool GroupRuntime::setInputs(Context& ctx, FeatureSource k, const AppendedInputs& appended) {
  const SubModelRuntime& source = sources[k];
  NeuralNetwork& network = *source.netB;
  // Places are counted back from the end. With 48 inputs, 2 boundary and 8 raster values, the
  // boundary starts at 46 and the raster at 38, leaving 0 to 37 for features. The check in
  // initNetworks keeps these subtractions from wrapping.
  const u32 boundaryStart = network.shape().inputCount - source.boundaryCount;
  const u32 rasterStart = boundaryStart - source.rasterCount;
  return network.setInputsI16(ctx, 0, source.featureVector.data(), rasterStart, featureScale(ctx, k)) &&
         network.setInputsF32(ctx, rasterStart, appended.raster.data(), source.rasterCount) &&
         network.setInputsF32(ctx, boundaryStart, appended.boundary, source.boundaryCount);
}

}  // namespace tavorine
