/*
 * Adds arcs for ligatures to those of an inner graph. For an arc that the inner graph gives, the
 * records that begin with its label are tried one after the other, and the following letters are
 * looked for behind it, one level deeper for each; a full match becomes an arc of its own, and the
 * first arc is given last. The position in this search is kept in members between calls, so that a
 * full buffer can interrupt it anywhere. Binding must come first, as it sets the label count that
 * the search checks replacements against.
 */
#include "graphs/options/ligature_graph.h"

#include "graphs/label_path_trie.h"
#include "graphs/label_table.h"

namespace tavorine {

namespace {

// An empty list passes whatever its pointer is. The size is worked out in 64 bits, since a count
// of 2^29 records of 8 bytes would already wrap to 0 in 32.
bool isReadable(Context& ctx, const LigatureList& list) {
  if (list.count == 0 || ctx.isReadable(list.records, u64(list.count) * sizeof(LigatureRecord))) return true;
  return ctx.fail(ErrorInvalidArgument, list.records);
}

}  // namespace

// ---- the graph ----

bool LigatureGraph::init(Context& ctx, LinguisticGraph* inner, std::span<const LigatureRecord> records) {
  return records_.assign(ctx, records) && GraphDecorator::init(ctx, inner);
}

bool LigatureGraph::init(Context& ctx, const Parameters& block) {
  return isReadable(ctx, block.ligatures) && init(ctx, block.inner, {block.ligatures.records, block.ligatures.count});
}

bool LigatureGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet) return false;
  labelCount_ = alphabet->labelCount(ctx);
  // What a half-given expansion has stored belongs to the former binding, so it must not be
  // continued.
  progress_.abandon();
  if (!widening_.reset(ctx, labelCount_)) return false;
  for (const LigatureRecord& record : records_) {
    for (Label letter : {record.first, record.second, record.third}) {
      // The inner graph has to spell the letters before they can be replaced, so a mask that
      // allows the replacement must allow them too. The LabelNone of a sequence of two is no label
      // of the alphabet and adds no rule.
      if (!widening_.allow(ctx, letter, record.replacement)) return false;
    }
  }
  return inner()->bindRecognizer(ctx, recognizer, trie);
}

// The replacements come after the inner graph's labels, and one that several records share is
// visited once for each of them. A visitor that returns false ends the round.
bool LigatureGraph::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  return inner()->forEachLabel(ctx, visit, user) &&
         std::ranges::all_of(records_, [&](const LigatureRecord& each) { return visit(ctx, each.replacement, user); });
}

/// Goes behind the arc of the present level.
void LigatureGraph::openLevel(const ExpansionRequest& request) {
  const GraphArc& arc = *arcs_[level_++];
  // With the arc's path as the parent, a visible letter that follows directly has that very node
  // as its path's parent, which `nextArc` checks.
  readers_[level_].open(request, arc.state(), arc.path);
}

/// Records come from a stream: one that would give a label that no ink can stand for is passed over.
bool LigatureGraph::openNextRecord(const ExpansionRequest& request) {
  // An arc without a path has no label to begin a sequence with. `nextRecord_` already points
  // behind the record that is chosen here, which is why others read it at `nextRecord_` - 1.
  while (arcs_[0]->path && nextRecord_ < records_.count()) {
    const LigatureRecord& record = records_[nextRecord_++];
    if (record.first != arcs_[0]->label) continue;
    if (record.replacement >= labelCount_ && !isClassLabel(record.replacement)) continue;
    openLevel(request);
    return true;
  }
  return false;
}

// Takes the target from the last arc and the cost from all of them: costs of 3, 4 and 5 give 12.
Next LigatureGraph::makeLigature(Context& ctx, const ExpansionRequest& request, GraphArc& out) const {
  out = *arcs_[level_];
  for (u32 level = 0; level < level_; level++) addCost(out.cost, arcs_[level]->cost);
  out.kind = arcs_[level_ - 1]->kind;
  out.label = records_[nextRecord_ - 1].replacement;
  // The replacement is entered beside the first letter, not behind the last: a-b-c with a record
  // that turns b-c into x gives a-x.
  out.path = request.pathTrie->cacheCellForLabel(ctx, arcs_[0]->path->parent, out.label);
  return out.path ? Next::Arc : Next::Failure;
}

// Take a record for f-i and an inner arc f. The record opens level 1, an arc i there completes the
// ligature, which is returned, and the next call reads on at level 1. When that level ends, the
// remaining records are tried on f, and when none is left f itself is given.
Next LigatureGraph::nextArc(Context& ctx, const ExpansionRequest& request, GraphArc& out) {
  for (;;) {
    if (level_ == 0 && arcs_[0] && !openNextRecord(request)) {
      // The null makes the next round read a new first arc instead of trying records on this one
      // again.
      out = *std::exchange(arcs_[0], nullptr);
      return Next::Arc;
    }
    const GraphArc* arc = arcs_[level_] = readers_[level_].next(ctx, *inner());
    if (!arc) {
      if (readers_[level_].failed()) return Next::Failure;
      if (level_ == 0) return Next::End;
      // Back at level 1 the search goes on with the next second letter; back at level 0 the first
      // arc is still set, so its next record is tried.
      level_--;
    } else if (level_ == 0) {
      nextRecord_ = 0;
    } else {
      // Letters with a hidden arc between them, such as a space, are no sequence.
      const LigatureRecord& record = records_[nextRecord_ - 1];
      if (arc->label != (level_ == 1 ? record.second : record.third)) continue;
      if (!arc->path || arc->path->parent != arcs_[level_ - 1]->path) continue;
      // `level_` stays as it is, so that further arcs with the same label each give a ligature
      // too.
      if (level_ == 2 || record.third == LabelNone) return makeLigature(ctx, request, out);
      openLevel(request);
    }
  }
}

i32 LigatureGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  // A request that does not continue the last one starts from the state's first arc; otherwise
  // levels, readers and record stay where the full buffer stopped them.
  if (!progress_.continues(request)) {
    level_ = 0;
    arcs_[0] = nullptr;
    readers_[0].open(request);
  }
  return deliverArcs(request, progress_, [&](GraphArc& out) { return nextArc(ctx, request, out); });
}

constinit const LinguisticGraph::Methods LigatureGraph::table = [] {
  auto methods = decoratorMethods<LigatureGraph>();
  methods.bindRecognizer = slot<&LigatureGraph::bindRecognizer>;
  methods.forEachLabel = slot<&LigatureGraph::forEachLabel>;
  methods.expandStateArcs = slot<&LigatureGraph::expandStateArcs>;
  methods.restrictLabels = slot<&LigatureGraph::restrictLabels>;
  return methods;
}();

// ---- the option ----

bool GraphOption669::init(Context& ctx, const Parameters& list) {
  if (!isReadable(ctx, list) || !records_.assign(ctx, {list.records, list.count})) return false;
  // Freed only after the copy has succeeded. If the check or the copy fails, the records are still
  // the caller's.
  ctx.environment->freeMemory(ctx, list.records);
  return true;
}

bool GraphOption669::wrapGraph(Context& ctx, const GraphStackHolder& holder) {
  // Without a graph to wrap there is nothing to do, which counts as success.
  return !holder.topGraph || wrapIn<LigatureGraph>(ctx, *holder.topGraph, records_.all());
}

/// An option that cannot be read keeps what it had.
template <class Form>
bool GraphOption669::storedForm(Form& form) {
  u32 count = records_.count();
  if (!form.number(count)) return false;
  Array<Label> labels;
  constexpr u32 LabelsInRecord = sizeof(LigatureRecord) / sizeof(Label);
  if constexpr (Form::reading) {
    // The labels go into an array of their own first, so that `records_` is still untouched if
    // reading them fails.
    if (!form.array(labels, u64(count) * LabelsInRecord) || !records_.resize(form.ctx, count)) return false;
    // Four labels make a record, in the order in which they are written below: record 1 begins at
    // labels[4].
    for (u32 i = 0; i < count; i++) std::memcpy(&records_[i], &labels[i * LabelsInRecord], sizeof(LigatureRecord));
    return true;
  } else {
    return std::ranges::all_of(records_, [&](const LigatureRecord& record) {
      return form.number(record.first) && form.number(record.second) && form.number(record.third) &&
             form.number(record.replacement);
    });
  }
}

static constexpr GraphFactoryOption ligatureFactory = {.wrapGraph = slot<&GraphOption669::wrapGraph>};
constinit const InterfaceEntry GraphOption669::interfaces[] = {
    {Persistable::interfaceId, &persistable<GraphOption669>}, {GraphFactoryOption::interfaceId, &ligatureFactory}, {}};

}  // namespace tavorine
