/*
 * Turns a table of stored values into costs and puts decorators around a front's three models. The
 * rows are copied into one flat array when the table is made. An application sets up the model and
 * lattice views first, then works out the costs from the pipeline's settings, just before the
 * candidate model is wrapped.
 */
#include "recognizer/front/tuning_table.h"

#include <algorithm>

#include "candidate_models/terminal_label_candidates.h"
#include "core/maths/fixed_maths.h"
#include "core/object/making.h"
#include "families/recognition_pipeline.h"
#include "lattice/lattice_range_view.h"

namespace tavorine {

namespace {

constexpr TuningApplier applier = {.applyTuning = slot<&TuningTable::applyTuning>};

}  // namespace

constinit const InterfaceEntry TuningTable::interfaces[] = {
    {Persistable::interfaceId, &persistable<TuningTable>}, {TuningApplier::interfaceId, &applier}, {}};

bool TuningTable::init(Context& ctx, const Parameters& block) {
  if (!values_.resize(ctx, u32(block.rowCount) * block.columnCount)) return false;
  rowCount_ = block.rowCount;
  columnCount_ = block.columnCount;
  scaleBySetting_ = block.scaleBySetting;
  for (u32 row = 0; block.valueRows && row < rowCount_; row++) {
    // Row r starts at r * columnCount_: with 3 columns, row 2 fills values 6 to 8. A null row is
    // skipped.
    if (block.valueRows[row]) std::copy_n(block.valueRows[row], columnCount_, values_.data() + row * columnCount_);
    ctx.environment->freeMemory(ctx, block.valueRows[row]);
  }
  ctx.environment->freeMemory(ctx, block.valueRows);
  return true;
}

bool TuningTable::computeCosts(Context& ctx, const RecognitionPipeline& pipeline) {
  if (!costs_.resizeForOverwrite(ctx, values_.count())) return false;
  // With scaleBySetting_, a threshold of 205 gives (205 + 50) / 255 = 1, so the full -fixedLog(1);
  // lower thresholds make each value cheaper.
  const f32 scale = scaleBySetting_ ? f32(-fixedLog(1)) * (f32(pipeline.strokeGapThreshold + 50) / 255) : CostUnit;
  std::ranges::transform(values_, costs_.begin(), [=](f32 value) {
    // The largest float marks an entry that must stay impossible, so it is neither scaled nor
    // rounded.
    return value == std::numeric_limits<f32>::max() ? CostImpossible : roundTo<Cost>(scale * value);
  });
  return true;
}

bool TuningTable::applyTuning(Context& ctx, const TuningBlock& block) {
  constexpr u32 LevelsPerBand = 50;
  const u32 level = block.pipeline->tolerance50;
  if (level == 0) return true;
  Owned<HypothesisModel>& model = *block.hypothesisModel;
  if (model && !wrapObject(ctx, model, TypeId::SpecialLabelModelView)) return false;

  Owned<HypothesisLattice>& lattice = *block.lattice;
  // Level 49 gives 1, level 50 gives 2 and level 120 gives 3, but never more than the table has
  // rows.
  const LatticeRangeView::Parameters range = {lattice.get(), std::min<u32>(level / LevelsPerBand + 1, rowCount_)};
  if (lattice && !wrapObject(ctx, lattice, TypeId::LatticeRangeView, range)) return false;

  Owned<CandidateModel>& candidates = *block.candidateModel;
  const TerminalLabelCandidateModel::Parameters skips = {candidates.get(), rowCount_, columnCount_};
  return !candidates || (computeCosts(ctx, *block.pipeline) &&
                         wrapObject(ctx, candidates, TypeId::TerminalLabelCandidateModel, skips));
}

}  // namespace tavorine
