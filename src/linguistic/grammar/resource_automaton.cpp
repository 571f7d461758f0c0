/*
 * Copies the graph of a resource into a mutable automaton, state by state, with the labels
 * translated into those of the grammar. Labels sit on states in the resource but on arcs in the
 * automaton, so each arc takes the label of its target, and the level made from its cost goes into
 * the same number. The result is minimized before it is used.
 */
#include "linguistic/grammar/resource_automaton.h"

#include "core/labels/text_services.h"
#include "linguistic/grammar/level_costs.h"

namespace tavorine {

namespace {

/// For each label of the resource the grammar's, or none.
bool translateLabels(Context& ctx, RegexParser& grammar, const HostAlphabet& alphabet, Array<Label>& labels) {
  // Indexed by the resource's label. Hidden labels keep LabelNone, which later drops the arcs that
  // carry them.
  if (!labels.assign(ctx, alphabet.labelCount(ctx), LabelNone)) return false;
  for (u32 i = 0; i < labels.count(); i++) {
    if (alphabet.isHiddenLabel(ctx, Label(i))) continue;
    OwnedText text(ctx);
    if (!alphabet.textOfLabel(ctx, Label(i), text)) return false;
    labels[i] = grammar.labelOf(ctx, wholeTextCursor(utf8Text(ctx, text)));
    if (labels[i] == LabelNone) return false;
  }
  return true;
}

/// The costs of a resource for as long as it is read.
class ReadCosts {
 public:
  ReadCosts(Context& ctx, LabeledResource& resource) : ctx_(ctx), resource_(resource) {}
  // A copy would free the same table twice.
  ReadCosts(const ReadCosts&) = delete;
  ~ReadCosts() {
    if (table_) resource_.freeCostTable(ctx_, table_);
  }
  // Called only for resources whose arcs have costs; otherwise the table stays null and the
  // destructor has nothing to free.
  bool open() { return (table_ = resource_.createCostTable(ctx_, ClassifierKind::Mixed)) != nullptr; }
  CostTable* table() const { return table_; }

 private:
  Context& ctx_;
  LabeledResource& resource_;
  CostTable* table_ = nullptr;
};

}  // namespace

bool readResourceAutomaton(Context& ctx, RegexParser& grammar, LabeledResource& resource, MutableAutomaton& automaton) {
  const HostAlphabet* alphabet = resource.resourceAlphabet(ctx);
  if (!alphabet) return ctx.fail(ErrorNotReady, &resource);
  Array<Label> labels;
  if (!translateLabels(ctx, grammar, *alphabet, labels)) return false;

  const u32 stateCount = resource.stateCount(ctx);
  // Tested as unsigned, before the count is turned into an i32.
  if (stateCount == 0 || stateCount > u32(MutableAutomaton::MaxStates)) {
    return ctx.fail(stateCount == 0 ? ErrorNotReady : ErrorSyntaxTooComplex, stateCount);
  }
  // The arcs below use the resource's state numbers unchanged, so the automaton must come in
  // empty. State 0 of the resource becomes the start.
  automaton.startState = automaton.addStates(ctx, i32(stateCount));

  u8 consecutive = 0;  // then arcs have no costs
  const i32 room = resource.maxSuccessorCount(ctx, &consecutive);
  ReadCosts costTable(ctx, resource);
  if (!consecutive && !costTable.open()) return false;
  Array<u32> targets;
  Array<Cost> costs;
  // The extra entry keeps the arrays from being empty when no state has successors, as a resource
  // may still write the first entry.
  if (room < 0 || !targets.resize(ctx, u64(room) + 1) || !costs.resize(ctx, u64(room) + 1)) return false;
  for (u32 state = 0; state < stateCount; state++) {
    if (resource.stateIsFinal(ctx, state) && !automaton.finals.insert(ctx, i32(state))) return false;
    ResourceExpansion expansion = {.state = state,
                                   .targets = targets.data(),
                                   .labels = nullptr,
                                   .costTable = costTable.table(),
                                   .costs = costs.data(),
                                   .consecutive = &consecutive};
    const i32 count = resource.expandState(ctx, expansion);
    if (count < 0) return false;
    for (i32 i = 0; i < count; i++) {
      // Consecutive successors are given by the first alone: with 7 in targets[0] and a count of 3
      // they are 7, 8 and 9.
      const u32 target = consecutive ? targets[0] + u32(i) : targets[size_t(i)];
      const Label symbol = resource.stateLabel(ctx, target);
      // The arc is left out, and with it whatever can be reached only through it.
      if (symbol >= labels.count() || labels[symbol] == LabelNone) continue;
      const u32 level = ArcTriple::levelBits(consecutive ? 0 : levelOfCost(costs[size_t(i)]));
      if (!automaton.appendArc(ctx, i32(state), labels[symbol] | level, i32(target))) return false;
    }
  }
  automaton.finishArcs();
  // A lexicon is a tree with a state for each word's end, and whatever follows it would need arcs from every one.
  return automaton.minimize(ctx) && automaton.isolateStart(ctx);
}

}  // namespace tavorine
