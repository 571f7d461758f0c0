/*
 * Prices steps in which ink has no letter or a letter has no ink, and leaves the labels themselves
 * to an inner model. `attach` must supply the lattice first; then `evaluatePosition` measures
 * positions as they are reached and fills `skipCosts_` for one position and span, which the step
 * methods read until the next call. The final position is answered here without the inner model.
 * `packLabelKey` rebuilds the same window from the same costs, so the ink it flags as left out is
 * the ink that was priced as such.
 */
#include "candidate_models/terminal_label_candidates.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "families/step_tables.h"

namespace tavorine {

namespace {

// Bits that may be combined: a struck-out position that is left out gets both flags, 3 together.
enum EntryFlag : u8 { LeftOut = 1, StruckOut = 2, Retraced = 4 };

/// The low 21 bits of its key, with their sign.
i32 positionOf(const SegmentEntry& entry) {
  // The unsigned shift drops the upper 11 bits and brings bit 20 to the top; the signed shift back
  // copies it down, so 0x1FFFFF becomes -1.
  return i32(u32(entry.key) << 11) >> 11;
}

}  // namespace

using Model = TerminalLabelCandidateModel;

// Only the settings are taken over, not the lattice or the measured costs, so the new object must
// be attached before it can evaluate anything.
bool Model::init(Context& ctx, const Model& source) {
  tableRows_ = source.tableRows_;
  skipSlots_ = source.skipSlots_;
  return Decorator::init(ctx, source);
}

bool Model::init(Context& ctx, const Parameters& block) {
  tableRows_ = block.tableRows;
  skipSlots_ = block.skipSlots;
  return Decorator::init(ctx, Decorator::Parameters{block.inner});
}

bool Model::attach(Context& ctx, const CandidateModelAttachment& attachment) {
  forgetPositions();
  // Stays null unless the inner model attaches, so that after a failure `evaluatePosition` reports
  // that it isn't ready and doesn't use an old lattice.
  lattice_ = nullptr;
  if (!inner() || !inner()->attach(ctx, attachment)) return false;
  lattice_ = attachment.lattice;
  constexpr char endOfText = EndOfText;
  terminalLabel_ = labelOfUtf8(ctx, *attachment.labelSource, {&endOfText, 1});
  return true;
}

bool Model::reset(Context& ctx) {
  forgetPositions();
  return inner() && inner()->reset(ctx);
}

void Model::forgetPositions() {
  positionCosts_.clear();
  // `skipCosts_` rest on the costs just dropped. No real position equals `NoPosition`, so the next
  // evaluation prices them anew.
  lastPosition_ = NoPosition;
}

// ---- what skipping costs ----

bool Model::evaluatePosition(Context& ctx, i32 position, u8 span, u8 reuse, LinguisticGraph* maskReceiver,
                             HypothesisFilter accept, void* user) {
  if (!lattice_) return ctx.fail(ErrorNotReady, this);
  const u32 count = lattice_->positionCount(ctx);
  // With 7 lattice positions and one extra the limit is 8, and position 7 is the final one. An
  // empty lattice gets no extra position.
  positionLimit_ = count == 0 ? 0 : count + finalExtra_;
  // Room for all positions is reserved at once, which `appendReserved` below depends on.
  if (!positionCosts_.reserve(ctx, positionLimit_) || !skipCosts_.resize(ctx, skipSlots_)) return false;
  if (span == 0) {
    // The inner model is not asked about the final position.
    if (u32(position) + 1 < positionLimit_ &&
        !inner()->evaluatePosition(ctx, position, span, reuse, maskReceiver, accept, user)) {
      return false;
    }
    // Entries are appended in order, so that the index is the position: after 0 to 2, a call for 5
    // measures 3, 4 and 5. Only span 0 does this; unmeasured positions count at the plain price.
    for (i32 next = i32(positionCosts_.count()); next <= position && u32(next) < positionLimit_; next++) {
      positionCosts_.appendReserved(measurePosition(ctx, next));
    }
  }
  if (position != lastPosition_ || span != lastSpan_) priceSkips(position, span);
  lastPosition_ = position;
  lastSpan_ = span;
  return true;
}

Model::PositionCost Model::measurePosition(Context& ctx, i32 position) const {
  InkMark mark;
  f32 confidence;
  // Without an answer `mark` and `confidence` are unset, so the plain price must be returned
  // before they are read.
  if (!lattice_->groupLabelKind(ctx, position, 0, &mark, &confidence)) return {};
  if (mark != InkMark::StruckOut) return {.isRetraced = mark == InkMark::Retraced};
  // Free from a confidence of three quarters on, at the full price up to a half.
  const f32 weight = std::clamp((confidence - 0.5f) * 4, 0.0f, 1.0f);
  // A confidence of 0.625 gives a weight of 0.5, and thus 10 of the 20 cost units.
  return {.cost = roundTo<Cost>(f64((1 - weight) * PlainPositionCost)), .isStruckOut = true};
}

Model::Window Model::windowBefore(i32 position, u8 span) const {
  Window window;
  // Near the start a span may reach before position 0; the window is then empty. Otherwise
  // position 7 with span 3 gives 4, 5 and 6.
  window.count = position < span ? 0 : span;
  for (u32 i = 0; i < window.count; i++) window.positions[i] = position - span + i32(i);
  // Comparing positions after costs leaves no ties, so pricing and flagging agree on the order.
  std::sort(window.positions, window.positions + window.count,
            [&](i32 a, i32 b) { return std::pair(costAt(a).cost, a) < std::pair(costAt(b).cost, b); });
  return window;
}

/// Skipped letters stand for the dearest positions of the window; the cheapest ones are left out.
void Model::priceSkips(i32 position, u8 span) {
  const Window window = windowBefore(position, span);
  Cost leftOut = 0;
  for (u32 i = 0; i < window.count; i++) leftOut += costAt(window.positions[i]).cost;
  for (u32 skipped = 0; skipped < skipSlots_; skipped++) {
    const u32 covered = std::min<u32>(skipped, span);
    // With span 2 and window costs of 4 and 20 units, no skip costs 24, one costs 15 + 4 = 19, two
    // cost 30, and three cost 20 + 30 = 50.
    skipCosts_[skipped] = ExtraCost * Cost(skipped - covered) + CoveredCost * Cost(covered) + leftOut;
    if (skipped < window.count) leftOut -= costAt(window.positions[window.count - 1 - skipped]).cost;
  }
}

// ---- steps ----

template <class Price>
bool Model::addSkipAndLabelCost(PathStep& step, Price price) const {
  // Also catches steps that come before any evaluation, when the table is still empty.
  if (step.skipCount >= skipCosts_.count()) return forbidStep(step);
  addCost(*step.cost, skipCosts_[step.skipCount]);
  if (!isFinal(step.position)) return price();
  // The test for `LabelNone` matters when the alphabet has no end label: two missing labels would
  // otherwise match.
  if (step.label != terminalLabel_ || step.label == LabelNone) *step.cost = CostImpossible;
  return true;
}

/// A search without a graph leaves nothing out.
bool Model::addStepCost(Context& ctx, PathStep& step) {
  // `addStepCostCapped` has no such limit. The sum is made in i64 so that it can't wrap.
  if (step.costsOnly && i64(step.skipCount) + step.span > 0) return forbidStep(step);
  return addSkipAndLabelCost(step, [&] { return inner()->addStepCost(ctx, step); });
}

bool Model::addStepCostCapped(Context& ctx, PathStep& step) {
  return addSkipAndLabelCost(step, [&] { return inner()->addStepCostCapped(ctx, step); });
}

Cost Model::labelCost(Context& ctx, const LabelCostQuery& query) {
  if (query.rankLimit && query.hypothesis != 0) return CostImpossible;
  if (!isFinal(query.position)) return inner()->labelCost(ctx, query);
  return query.label == terminalLabel_ && query.label != LabelNone ? 0 : CostImpossible;
}

// ---- questions about the last position of a hypothesis ----

void Model::allowedLabels(Context& ctx, i32 position, u32 hypothesis, u8* mask, i32 count) {
  if (!isFinal(position)) return inner()->allowedLabels(ctx, position, hypothesis, mask, count);
  // Only this entry is set, the others stay as the caller left them; a label beyond the mask
  // writes nothing.
  if (terminalLabel_ < count) mask[terminalLabel_] = 1;
}

bool Model::stateWeight(Context& ctx, i32 position, u32, f32* weight) {
  // The label is read on the last position whatever the span, so the inner model is asked for
  // hypothesis 0, here and in the next four methods.
  return !isFinal(position) && inner()->stateWeight(ctx, position, 0, weight);
}

Label Model::candidateLabel(Context& ctx, i32 position, u32, u16 rank) {
  return isFinal(position) ? LabelNone : inner()->candidateLabel(ctx, position, 0, rank);
}

f32 Model::candidateProbability(Context& ctx, i32 position, u32, Label label) {
  return isFinal(position) ? 0 : inner()->candidateProbability(ctx, position, 0, label);
}

f32 Model::candidateDetail(Context& ctx, i32 position, u32, Label label, u8 index) {
  return isFinal(position) ? 0 : inner()->candidateDetail(ctx, position, 0, label, index);
}

f32 Model::firstCandidateDetail(Context& ctx, i32 position, u32) {
  return isFinal(position) ? 0 : inner()->firstCandidateDetail(ctx, position, 0);
}

u32 Model::packLabelKey(Context& ctx, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out, u32 capacity) {
  if (!lattice_) return 0;
  const u32 count = lattice_->packLabelKey(ctx, position, hypothesis, skipCount, out, capacity);
  // `count` may exceed `capacity`; only entries that were written may be touched.
  const std::span entries(out, std::min(count, capacity));
  if (entries.empty()) return count;
  for (SegmentEntry& entry : entries) {
    if (costAt(positionOf(entry)).isRetraced) entry.flags |= Retraced;
  }
  const Window window = windowBefore(position, lattice_->spanOf(ctx, position, u32(hypothesis)));
  // The dearest `skipCount` positions stand for letters, so only the cheaper ones are flagged: of
  // three with one skip, the first two.
  for (u32 i = 0; i + skipCount < window.count; i++) {
    const i32 leftOut = window.positions[i];
    // Searches backwards from the entry before the last, so the last is never flagged as left out.
    // The list isn't empty here, which makes `rbegin() + 1` valid.
    const auto entry = std::ranges::find(entries.rbegin() + 1, entries.rend(), leftOut, positionOf);
    if (entry == entries.rend()) continue;
    entry->flags |= LeftOut;
    if (costAt(leftOut).isStruckOut) entry->flags |= StruckOut;
  }
  return count;
}

constinit const CandidateModel::Methods Model::table = [] {
  Methods methods = decoratorMethods<Model>();
  methods.reset = slot<&Model::reset>;
  methods.packLabelKey = slot<&Model::packLabelKey>;
  methods.setEndOption = slot<&Model::setEndOption>;
  return methods;
}();
constinit const InterfaceEntry Model::interfaces[] = {{Persistable::interfaceId, &persistable<Model>}, {}};

}  // namespace tavorine
