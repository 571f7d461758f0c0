/*
 * Answers, for one step between two neighbouring nodes, how far the separators of the input and
 * the groups of the nodes settle it. The entry point for the kind of step asks its questions in
 * order, and a later one relies on the earlier ones not having applied: after the separators come
 * the groups, then the classes of those groups. The answer is accepted, refused or left open.
 * Costs go straight into the shared step, on top of what it already holds, so an entry point
 * should run once for a step.
 */
#include "lattice/step_prechecks.h"

#include "families/recognition_pipeline.h"

namespace tavorine {
namespace {

constexpr Cost SpaceBetweenBoxedItems = 5 * CostUnit;
constexpr Cost WordsAtNoBreakSpace = 5 * CostUnit;

}  // namespace

// The start counts as the first node.
StepPrecheck::StepPrecheck(Context& context, const LatticeParameters& parameters, const LatticeSources& sources,
                           const LatticeGraph& graph, PathStep& step)
    : ctx(context),
      parameters_(parameters),
      sources_(sources),
      step_(step),
      separators_(graph.separatorsOf({step.position, step.hypothesis})),
      previous_(step.previousPosition == StartPosition
                    ? graph.node(0)
                    : graph.nodeOf({step.previousPosition, step.previousHypothesis})),
      current_(graph.nodeOf({step.position, step.hypothesis})) {}

// ---- the kinds of step ----

Precheck StepPrecheck::join() {
  if (inPattern()) {
    const RecognitionPipeline* pipeline = step_.recognizer ? step_.recognizer->pipeline : nullptr;
    if (separators_.lineBreakBefore && pipeline && pipeline->option67) step_.lineBreakJoined = 1;
    return PrecheckAccepted;
  }
  if (separators_.lineBreakBefore) {
    // With direct separator costs, or when either label passes labelTest, the break keeps the two
    // apart. Otherwise the join costs one unit and the step records that it crosses a break.
    if (parameters_.directSeparatorCosts || !labelsHaveNoCase()) return refuse();
    step_.lineBreakJoined = 1;
    return add(CostUnit);
  }
  if (separators_.anySpace()) {
    // The join gets what the space leaves over. At a probability of 0.75 for the space it is
    // priced at 0.25; at 1 nothing is left and it is refused.
    return parameters_.directSeparatorCosts ? addProbability(1 - separators_.probability) : add(CostUnit);
  }
  if (separators_.softBreakBefore) return PrecheckAccepted;
  return inSameGroup() ? PrecheckOpen : joinAcrossGroups();
}

Precheck StepPrecheck::joinAcrossGroups() {
  if (!bothInk()) return besideItem();
  if (bothAreCharacters()) return PrecheckAccepted;
  return parameters_.directSeparatorCosts ? refuse() : add(CostUnit);
}

Precheck StepPrecheck::lineBreak() {
  if (inPattern() || separators_.lineBreakBefore || separators_.softBreakBefore) return PrecheckAccepted;
  if (separators_.anySpace()) return refuse();
  if (inSameGroup()) {
    const InkGroupClass groupClass = strokeGroupClass();
    return groupClass == InkGroupClass::Word || groupClass == InkGroupClass::Line ? refuse() : PrecheckOpen;
  }
  if (!bothInk()) return besideItem();
  return bothAreCharacters() ? refuse() : PrecheckOpen;
}

Precheck StepPrecheck::anySpace(StepKind kind) {
  if (inPattern() || separators_.lineBreakBefore) return PrecheckAccepted;
  if (separators_.anySpace()) {
    if (kind == StepKind::Space && !separators_.spaceBefore) {
      // Only a grammar has no-break spaces of its own. Without one, no path would lead past what cannot be joined.
      const bool canBeJoined = !parameters_.directSeparatorCosts || separators_.probability < 1;
      // At probability 1 with direct costs, join() prices the step at 1 - 1 = 0 and refuses it, so
      // the space has to stay possible, for five units.
      return canBeJoined ? refuse() : add(WordsAtNoBreakSpace);
    }
    return separators_.probability == 1 ? PrecheckAccepted : addProbability(separators_.probability);
  }
  if (separators_.softBreakBefore) return addFromTable(parameters_.markStepCosts);
  if (!inSameGroup()) return spaceAcrossGroups(kind);
  return strokeGroupClass() == InkGroupClass::Word ? refuse() : PrecheckOpen;
}

Precheck StepPrecheck::spaceAcrossGroups(StepKind kind) {
  if (bothInk()) {
    if (!bothAreCharacters()) return PrecheckAccepted;
  } else if (!previous_.noBox && !current_.noBox) {
    // This cost is added before the question of lines, so it stays in the step even when the
    // answer below is left open.
    if (!previous_.isInk() && !current_.isInk()) addCost(*step_.cost, SpaceBetweenBoxedItems);
    if (besideItem() == PrecheckOpenAtItem) return PrecheckOpenAtItem;
  }
  if (parameters_.directSeparatorCosts) return addFromTable(parameters_.stepCosts);
  if (kind == StepKind::Space && labelsHaveNoCase()) step_.labelsOutside = 1;
  // Without direct costs the table can charge one unit at most, the same as join() asks between
  // groups that are not both characters.
  return addFromTable(parameters_.stepCosts, CostUnit);
}

Precheck StepPrecheck::gap() {
  return !separators_.any() && inSameGroup() ? PrecheckOpen : refuse();
}

// ---- questions ----

/// The model can only measure between boxes on one line.
Precheck StepPrecheck::besideItem() const {
  const bool measurable =
      !previous_.noBox && !current_.noBox && groupOf(previous_).lineIndex == groupOf(current_).lineIndex;
  return measurable ? PrecheckOpenAtItem : PrecheckAccepted;
}

bool StepPrecheck::bothAreCharacters() const {
  return segmentClass(groupOf(previous_)) == InkGroupClass::Character &&
         segmentClass(groupOf(current_)) == InkGroupClass::Character;
}

InkGroupClass StepPrecheck::strokeGroupClass() const {
  // The previous node can stand for both, because the callers ask only after inSameGroup() has
  // held.
  const InkSegment& group = groupOf(previous_);
  return group.kind() == SegmentKind::StrokeGroup ? segmentClass(group) : InkGroupClass::None;
}

bool StepPrecheck::labelsHaveNoCase() const {
  return !sources_.labelSource->labelTest(ctx, step_.previousLabel) &&
         !sources_.labelSource->labelTest(ctx, step_.label);
}

// ---- answers ----

Precheck StepPrecheck::refuse() {
  forbidStep(step_);
  return PrecheckRefused;
}

Precheck StepPrecheck::add(Cost cost) {
  return addToStep(step_, cost) ? PrecheckAccepted : PrecheckRefused;
}

Precheck StepPrecheck::addProbability(f32 probability) {
  // Less likely means dearer, and a probability of 1 adds nothing. Zero has no finite logarithm,
  // so it is refused before the call.
  return probability > 0 ? add(roundTo<Cost>(-CostUnit * ctx.maths->hostLog(f64(probability)))) : refuse();
}

// A category that the table lacks is impossible whatever the cap.
Precheck StepPrecheck::addFromTable(const StepTable<Cost>& table, Cost cap) {
  const Cost cost = std::min(costOfStep(table, step_), cap);
  // The cap also lowers an impossible table cost to a possible one, so the categories need their
  // own test here.
  if (cost >= CostImpossible || !fitsStepTables(step_)) return refuse();
  addCost(*step_.cost, cost);
  return *step_.cost < CostImpossible ? PrecheckAccepted : PrecheckRefused;
}

}  // namespace tavorine
