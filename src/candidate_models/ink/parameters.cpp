/*
 * Measures, checks and stores the ink parameters. The stored form is described once, in templates
 * that take a Form: the same chain of calls reads, writes or sizes, so the order of the calls is
 * the layout of the data, and tests of form.version pick what a version has. Earlier parts feed
 * later ones: the raster blob settles noRasterNet in old versions, and the groups must be in place
 * before the calibration, whose rows are the main networks counted from them. check() holds the
 * counts to what their stored types can carry.
 */
#include "candidate_models/ink/parameters.h"

#include "core/object/stored_fields.h"
#include "engines/networks/stored_blob.h"

namespace tavorine {

namespace {

using Parameters = InkCandidateParameters;

// Goes group by group and skips sources that are off, so two groups with three and two main blobs
// give five visits. The count, the label limit and the check of the outputs all rest on this walk
// and so agree on what a main network is.
template <class Visit>
void forEachMainBlob(const Parameters& parameters, Visit visit) {
  for (const GroupModel& group : parameters.groupModels) {
    for (const SubModel& source : group.sources) {
      if (source.blobB) visit(*source.blobB);
    }
  }
}

u32 memoryOf(Context& ctx, const Owned<WeightBlob>& blob) {
  return blob ? blob->blobMemorySize(ctx) : 0;
}

u32 memoryOf(const FeatureNormalization& table) {
  return table.lows.memorySize() + table.highs.memorySize();
}

// Adds what hangs off the group. The array of group records is added apart, in memorySize().
u32 memoryOf(Context& ctx, const GroupModel& group) {
  u32 size = memoryOf(group.normalization);
  for (const GroupModel::Grids* grids : {&group.shapeGrids, &group.directionGrids}) {
    size += grids->columns.memorySize() + grids->rows.memorySize();
  }
  if (group.featureStageObject) size += group.featureStageObject->templateMemorySize(ctx);
  for (const SubModel& source : group.sources) {
    size += memoryOf(source.normalization) + memoryOf(ctx, source.blobA) + memoryOf(ctx, source.blobB) +
            memoryOf(ctx, source.blobC);
  }
  return size;
}

// Both arrays are stored behind a single count, taken from the first, so unequal lengths could not
// be told apart on reading. `most` is the largest count that the stored type holds.
bool arePaired(const Array<i16>& a, const Array<i16>& b, u32 most) {
  return a.count() == b.count() && a.count() <= most;
}

// The limits follow storedPair: grids are stored with an i16 count, normalization tables with a
// u16 one. Whoever changes a count type there must change the limit here.
bool isSound(const GroupModel& group) {
  const auto isSoundTable = [](const FeatureNormalization& table) {
    return arePaired(table.lows, table.highs, UINT16_MAX);
  };
  return arePaired(group.shapeGrids.columns, group.shapeGrids.rows, INT16_MAX) &&
         arePaired(group.directionGrids.columns, group.directionGrids.rows, INT16_MAX) &&
         isSoundTable(group.normalization) &&
         std::ranges::all_of(group.sources, isSoundTable, &SubModel::normalization);
}

// A sorted index keeps a group from ending before it begins, and its last entry must be the number
// of items, because the stored form derives that number from it. With the index {0, 2, 5} there
// are two groups, items 0 to 1 and 2 to 4, and five items are required.
bool hasSoundLabelTables(const Parameters& parameters) {
  const Array<u16>& index = parameters.segmentTableIndex;
  return parameters.labelSets.count() <= UINT16_MAX &&
         std::ranges::all_of(parameters.labelSets, [](auto& set) { return set.labels.count() <= UINT16_MAX; }) &&
         parameters.segmentTableCount() <= UINT16_MAX && std::ranges::is_sorted(index) &&
         (index.empty() || index.last() == parameters.segmentTableItems.count());
}

// A matrix without data passes. Otherwise its size must be exact: 100 columns, 5 main networks and
// cells of 2 bytes need 1000 bytes. The product is taken in 64 bits so that it cannot wrap into a
// false match.
template <class Cell>
bool hasAllCellsOrNone(const CalibrationMatrix<Cell>& matrix, const Parameters& parameters) {
  return !matrix.hasData() ||
         matrix.memorySize() == u64(parameters.calibrationColumns) * parameters.mainNetworkCount() * sizeof(Cell);
}

bool isFeatureStage(Context& ctx, u32 typeId) {
  Class* type = ctx.classOf(typeId);
  const void* table = type ? ctx.types->queryInterface(ctx, type, FeatureStage::interfaceId) : nullptr;
  // The query can also answer with a marker that is not null and yet no table, so both values mean
  // that the type does not qualify.
  return table && table != AnsweredWithoutTable;
}

}  // namespace

// Counted afresh at each call, so it follows groupModels as they stand, even halfway through
// reading.
u32 InkCandidateParameters::mainNetworkCount() const {
  u32 count = 0;
  forEachMainBlob(*this, [&](const WeightBlob&) { count++; });
  return count;
}

u16 InkCandidateParameters::classIndexLimit() const {
  u16 limit = LabelNone;
  // The last network visited wins, which is enough only because check() makes them all agree. One
  // output is not a label: 101 outputs give a limit of 100.
  forEachMainBlob(*this, [&](const WeightBlob& blob) { limit = u16(blob.shape().outputCount - 1); });
  return limit;
}

// The keyed table of the templates is not part of the sum, nor is this object's own size.
u32 InkCandidateParameters::memorySize(Context& ctx) const {
  u32 size = memoryOf(ctx, rasterStageBlob) + groupModels.memorySize() + labelSets.memorySize() +
             segmentTableIndex.memorySize() + segmentTableItems.memorySize() + pairCalibration.memorySize() +
             weightCalibration.memorySize();
  for (const GroupModel& group : groupModels) size += memoryOf(ctx, group);
  for (const LabelSet& set : labelSets) size += set.labels.memorySize();
  return size;
}

bool InkCandidateParameters::check(Context& ctx) const {
  // The limit has been cut to 16 bits, so the visit below compares it with the full output count.
  // A network with 65637 outputs gives a limit of 100, and 65637 is not 101, so it is refused.
  // Without main networks the visit never runs and the outputs count as agreeing.
  const u32 classCount = classIndexLimit();
  bool outputsAgree = true;
  forEachMainBlob(*this, [&](const WeightBlob& blob) {
    outputsAgree = outputsAgree && blob.shape().outputCount == classCount + 1 && classCount != LabelNone;
  });
  // The groups are stored behind a u8 count, hence at most 255. The type of the feature stage
  // matters only once there is a keyed table.
  const bool sound = outputsAgree && groupModels.count() <= UINT8_MAX && std::ranges::all_of(groupModels, isSound) &&
                     hasSoundLabelTables(*this) && hasAllCellsOrNone(pairCalibration, *this) &&
                     hasAllCellsOrNone(weightCalibration, *this) &&
                     (!templates.keyedTable || isFeatureStage(ctx, templates.featureStageType));
  return sound || ctx.fail(ErrorBadFormat, this);
}

// ---- stored form: what a version lacks keeps the default of its field ----

namespace {

/// A byte that tells whether something follows, and then that.
template <class Form, class Stored>
bool optionalPart(Form& form, bool isThere, Stored stored) {
  // A reader overwrites this value with the stored byte; what isThere says counts when writing or
  // sizing.
  u8 flag = isThere;
  // Zero ends the part successfully and leaves its fields as they are; any other value means that
  // the part follows.
  return form.number(flag) && (flag == 0 || stored());
}

template <class Form>
bool optionalBlob(Form& form, Owned<WeightBlob>& blob) {
  return optionalPart(form, bool(blob), [&] { return storedBlob(form, blob); });
}

template <class Count, class Form>
bool storedPair(Form& form, Array<i16>& first, Array<i16>& second) {
  // The layout is the count, then the whole first array, then the whole second: three pairs are
  // stored as 3, three firsts, three seconds.
  Count count = Count(first.count());
  return form.number(count) && form.array(first, u64(count)) && form.array(second, u64(count));
}

template <class Count, class Form, class Record, class Stored>
bool storedRecords(Form& form, Array<Record>& records, Stored stored) {
  Count count = Count(records.count());
  if (!form.number(count)) return false;
  for (u32 i = 0; i < count; i++) {
    // A reader grows the array one record at a time, so a count larger than the data bears out
    // fails at the first record that cannot be read, before room is made for the rest.
    if ((Form::reading && !records.resize(form.ctx, i + 1)) || !stored(form, records[i])) return false;
  }
  return true;
}

template <class Form>
bool storedNormalization(Form& form, FeatureNormalization& table) {
  // Presence is judged by the lows alone, which check() makes as many as the highs. An empty table
  // costs one byte and has no count.
  return optionalPart(form, !table.lows.empty(), [&] { return storedPair<u16>(form, table.lows, table.highs); });
}

template <class Form>
bool storedSource(Form& form, SubModel& source) {
  // The value is stored for a fixed weight only. Before version 259 neither number is there, and
  // the source keeps its fixed weight of 1.
  const auto weight = [&] {
    return form.number(source.weightKind) &&
           (source.weightKind != SubModel::FixedWeight || form.number(source.weightValue));
  };
  return storedNormalization(form, source.normalization) &&
         storedNumbers(form, source.appendRaster, source.appendBoundary) && (form.version < 259 || weight()) &&
         optionalBlob(form, source.blobA) && optionalBlob(form, source.blobB) && optionalBlob(form, source.blobC);
}

template <class Form>
bool storedImageMode(Form& form, GroupModel& group) {
  // In mode 0 the mode itself is all that is stored; the size of the image and the pen keep their
  // defaults.
  return form.number(group.imageMode) &&
         (group.imageMode == 0 ||
          (storedNumbers(form, group.imageWidth, group.imageHeight, group.rasterizerFlag, group.rasterizerScale)));
}

template <class Form>
bool storedProducers(Form& form, GroupModel& group) {
  return storedNumbers(form, group.extractorFlags, group.extractorWord) &&
         form.values(std::span(group.extractorParams)) && form.number(group.classifierFlags) &&
         form.values(std::span(group.classifierWords)) && form.number(group.classifierShort) &&
         storedPair<i16>(form, group.shapeGrids.columns, group.shapeGrids.rows) &&
         storedPair<i16>(form, group.directionGrids.columns, group.directionGrids.rows) &&
         storedNumbers(form, group.classifierByte, group.classifierSigned, group.analyzerMask) &&
         form.values(std::span(group.analyzerWords)) && form.values(std::span(group.analyzerShorts));
}

template <class Form>
bool storedGroup(Form& form, GroupModel& group) {
  const bool knowsStage = form.version >= 264;
  const auto stage = [&] { return form.object(group.featureStageObject, TypeId::InkBoxQuantizer); };
  if ((form.version >= 259 && !storedImageMode(form, group)) || !storedProducers(form, group) ||
      (knowsStage && !optionalPart(form, bool(group.featureStageObject), stage)) ||
      !storedNormalization(form, group.normalization)) {
    return false;
  }
  // StageSource is the last source, so as an end it stands for the six before it, which is what
  // versions below 264 hold; later ones hold all seven. A source added before it would shift the
  // old layout.
  return std::all_of(group.sources, group.sources + (knowsStage ? FeatureSourceCount : StageSource),
                     [&](SubModel& source) { return storedSource(form, source); });
}

template <class Form>
bool storedRasterStage(Form& form, Parameters& parameters) {
  RasterFeatureStage::Parameters& stage = parameters.rasterStageParams;
  if (!storedBlob(form, parameters.rasterStageBlob) ||
      !storedNumbers(form, stage.leftOffset, stage.leftVariance, stage.rightVariance)) {
    return false;
  }
  // Old versions store three numbers only. These five fields do not keep their defaults but get
  // set here; keepRejectClass and extendedLayout are left alone.
  if (form.version < 259) {
    stage.maxGroupStrokes = 2;
    stage.rejectClass = 1;
    stage.acceptThreshold = -1;
    stage.coverageMode = 1;
    stage.meanYMode = 1;
    return true;
  }
  // numberAs<u8> stores the two flags as single bytes, whatever type their fields have.
  return storedNumbers(form, stage.xReferenceMode, stage.maxGroupStrokes, stage.rejectClass, stage.acceptThreshold) &&
         form.template numberAs<u8>(stage.keepRejectClass) && form.template numberAs<u8>(stage.coverageMode) &&
         storedNumbers(form, stage.meanYMode, stage.extendedLayout);
}

template <class Form>
bool storedResampler(Form& form, Parameters& parameters) {
  // When this is 0, nothing else follows, and resampleThreshold keeps its default too, as it is
  // stored at the end of the same block.
  if (!form.number(parameters.resamplerOn)) return false;
  StrokeResampler::Parameters& resampler = parameters.resamplerParams;
  return parameters.resamplerOn == 0 ||
         (form.template numberAs<u16>(resampler.pointCount) &&
          storedNumbers(form, resampler.matchRadiusFactor, resampler.neighbourhoodFactor, resampler.sameStrokeWeight,
                        resampler.sineLimit, resampler.logisticOffset, resampler.logisticSlope, resampler.outputLow,
                        resampler.outputHigh, parameters.resampleThreshold));
}

template <class Form>
bool storedReadOut(Form& form, Parameters& parameters) {
  // Old versions lack the flag, so it is derived: 1 when no raster blob was stored. This needs
  // storedRasterStage to have had its turn.
  if (form.version < 262) parameters.noRasterNet = !parameters.rasterStageBlob;
  // The terms stand in the order of the data, not of the versions: the offset of version 266 comes
  // before the pair costs of 265. Of those, the second is stored before the first, and as both are
  // f32, a swap would go unnoticed.
  return (form.version < 262 || form.number(parameters.noRasterNet)) &&
         (form.version < 266 || form.number(parameters.endCostOffset)) &&
         (form.version < 265 ||
          (storedNumbers(form, parameters.pairAdjustOn, parameters.pairCostSecond, parameters.pairCostFirst)));
}

template <class Form>
bool storedLabelSet(Form& form, LabelSet& set) {
  u16 count = u16(set.labels.count());
  return form.number(count) && form.array(set.labels, count);
}

template <class Form>
bool storedLabelRules(Form& form, Parameters& parameters) {
  // The index has one entry more than there are groups, and the number of items is not stored but
  // read from its last entry. Two groups with the index {0, 2, 5} are followed by five items.
  // Without groups the index, the items and the blend are all left out.
  u16 groupCount = u16(parameters.segmentTableCount());
  return form.values(std::span(parameters.specialLabelPriors)) &&
         (form.version < 267 ||
          (storedNumbers(form, parameters.sizeRulesOn, parameters.dotSizeLimit, parameters.commaSizeLimit))) &&
         (form.version < 268 || form.number(parameters.markLabelsOn)) && form.number(groupCount) &&
         (groupCount == 0 || (form.array(parameters.segmentTableIndex, groupCount + 1u) &&
                              form.array(parameters.segmentTableItems, parameters.segmentTableIndex.last()) &&
                              form.number(parameters.segmentBlend)));
}

template <class Form>
bool storedPruningAndWeight(Form& form, Parameters& parameters) {
  return storedNumbers(form, parameters.pruneCostLimit, parameters.pruneMinCount, parameters.pruneMaxCount) &&
         (form.version < 265 || form.values(std::span(parameters.costThresholds))) &&
         storedNumbers(form, parameters.weightFromSpan, parameters.weightExponent);
}

template <class Form>
bool storedTemplates(Form& form, TemplateSettings& templates) {
  return form.object(templates.keyedTable, KeyedObjectTable::typeId) &&
         storedNumbers(form, templates.featureStageType, templates.keyedDistanceLimit, templates.keyedDistanceScale,
                       templates.keyedDistanceOffset);
}

template <class Form, class Cell>
bool storedMatrix(Form& form, CalibrationMatrix<Cell>& matrix, u32 columns, u32 rows) {
  // This is the matrix's own version, apart from form.version; 0 stands for a matrix without data,
  // and nothing follows it.
  u16 version = u16(matrix.version());
  if (!form.number(version)) return false;
  if (version == 0) return true;
  if constexpr (Form::reading) {
    // The claimed size is held against the form before memory is taken for it. The product needs
    // 64 bits: 65535 columns by 70000 rows are more than 32 bits can count.
    if (!form.canHold(u64(columns) * rows, sizeof(Cell))) return form.ctx.fail(ErrorBadFormat, columns);
    if (!matrix.create(form.ctx, columns, rows)) return false;
  }
  return matrix.storedForm(form, version);
}

template <class Form>
bool storedCalibration(Form& form, Parameters& parameters, const HostAlphabet* labelSource) {
  if (!form.number(parameters.calibrationKind)) return false;
  if (parameters.calibrationKind == Parameters::NoCalibration) return true;
  u16& columns = parameters.calibrationColumns;
  // Versions below 264 do not store the width: it is the label count of the alphabet, so reading
  // them without one fails as not ready. Through the reference the width also lands in the
  // parameters.
  if (form.version < 264) {
    if (!labelSource) return form.ctx.fail(ErrorNotReady);
    columns = u16(labelSource->labelCount(form.ctx));
  } else if (!form.number(columns)) {
    return false;
  }
  switch (parameters.calibrationKind) {
    case Parameters::PairCalibration:
      return storedMatrix(form, parameters.pairCalibration, columns, parameters.mainNetworkCount());
    case Parameters::WeightCalibration:
      return storedMatrix(form, parameters.weightCalibration, columns, parameters.mainNetworkCount());
    default:
      // A kind without a matrix here still takes up the two bytes of a matrix version. They are
      // written as 0, and the value read is dropped.
      u16 versionOfNoMatrix = 0;
      return form.number(versionOfNoMatrix);
  }
}

}  // namespace

// The chain stops at the first part that fails, and a reader then leaves behind what it had filled
// in so far. check() is not called here, so the fit of the parts is for the caller to ask about.
template <class Form>
bool storedParameters(Form& form, Parameters& parameters, TemplateSettings& templates,
                      const HostAlphabet* labelSource) {
  return storedNumbers(form, parameters.translateMode, parameters.scaleMode, parameters.inkSize) &&
         optionalPart(form, bool(parameters.rasterStageBlob), [&] { return storedRasterStage(form, parameters); }) &&
         (form.version < 259 || storedResampler(form, parameters)) &&
         storedRecords<u8>(form, parameters.groupModels, storedGroup<Form>) && storedReadOut(form, parameters) &&
         storedRecords<u16>(form, parameters.labelSets, storedLabelSet<Form>) && storedLabelRules(form, parameters) &&
         storedPruningAndWeight(form, parameters) &&
         optionalPart(form, bool(templates.keyedTable), [&] { return storedTemplates(form, templates); }) &&
         storedCalibration(form, parameters, labelSource);
}

// The templates are defined in this source file, so other files can link only to the forms
// instantiated here. A new kind of Form needs its own line.
template bool storedParameters(FormReader&, Parameters&, TemplateSettings&, const HostAlphabet*);
template bool storedParameters(FormWriter&, Parameters&, TemplateSettings&, const HostAlphabet*);
template bool storedParameters(FormSizer&, Parameters&, TemplateSettings&, const HostAlphabet*);

}  // namespace tavorine
