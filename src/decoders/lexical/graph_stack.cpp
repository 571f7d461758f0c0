/*
 * Builds the stack of graphs, binds it to a recognizer and answers the search's questions about
 * arcs and labels. The first resource added creates the union and the grammar graph; later ones
 * only become members of that union. Adding or removing a resource unbinds the stack, so bind must
 * succeed again before a search. Binding rebuilds the decorators on top, starts the paths afresh
 * and copies the search groups. Arc requests then go to the top, or straight to the union where
 * that gives the same arcs.
 */
#include "decoders/lexical/graph_stack.h"

#include "decoders/lexical/decorator_selection.h"
#include "families/classifier_resource.h"
#include "graphs/grammar_graph.h"
#include "graphs/graph_union.h"
#include "graphs/label_table.h"

namespace tavorine {

// ---- resources ----

bool GraphStack::makeBottom(Context& ctx) {
  Owned<GraphUnion> members = create<GraphUnion>(ctx);
  if (!members) return false;
  GraphUnion* const bottom = members.get();
  Owned<LinguisticGraph> top = std::move(members);
  // The members are set only once both graphs exist, so after a failure top_ is still null and the
  // next add tries again. union_ and grammar_ do not own anything; they point into the chain that
  // top_ owns.
  grammar_ = wrapIn<GrammarGraph>(ctx, top);
  if (!grammar_) return false;
  union_ = bottom;
  top_ = std::move(top);
  return true;
}

bool GraphStack::add(Context& ctx, LabeledResource& resource, const ClassifierResource* classifier,
                     const RecognitionPipeline& pipeline) {
  if (!resource.resourceAlphabet(ctx)) return ctx.fail(ErrorNotReady, &resource);
  if (!top_ && !makeBottom(ctx)) return false;
  Owned<LinguisticGraph> member = makeMemberGraph(ctx, resource, classifier, pipeline);
  if (!member || !union_->addMember(ctx, member)) return false;
  changed(ctx);
  return true;
}

void GraphStack::remove(Context& ctx, i32 index) {
  // Before the first add the count is 0, so this also keeps the null union_ from being used.
  if (index < 0 || index >= resourceCount(ctx)) return;
  changed(ctx);
  union_->removeMember(ctx, u32(index));
}

LabeledResource* GraphStack::resourceAt(Context& ctx, i32 index) {
  return index >= 0 && index < resourceCount(ctx) ? union_->memberAt(ctx, u32(index))->groupResource(ctx, 0) : nullptr;
}

LabeledResource* GraphStack::resourceOfGroup(Context& ctx, i32 group) {
  return group >= 0 && group < resourceCount(ctx) ? top_->groupResource(ctx, u32(group)) : nullptr;
}

// ---- binding ----

void GraphStack::changed(Context& ctx) {
  if (top_) top_->unbindRecognizer(ctx);
  isCurrent_ = false;
}

void GraphStack::unbind(Context& ctx) {
  changed(ctx);
  memory_.clear();
  paths.release();
}

bool GraphStack::bind(Context& ctx, CharacterRecognizer& recognizer, ClassifierResource& classifier,
                      RecognitionPipeline& pipeline, bool wordsArePartedBySpaces) {
  // Cleared first, so that each early return leaves the stack marked as not ready.
  isCurrent_ = false;
  memory_.clear();
  // Past this check, top_ and grammar_ are known to exist.
  if (resourceCount(ctx) == 0) return ctx.fail(ErrorNotReady);
  const Label grammarLabel = classifier.grammarLabel(ctx);
  // The classifier's own grammar label wins. A space stands in only if it has none and words are
  // parted by spaces; otherwise LabelNone is passed on.
  grammar_->setGrammarLabel(ctx, grammarLabel == LabelNone && wordsArePartedBySpaces ? LabelSpace : grammarLabel);
  // The order matters: the paths are reset before the graphs are bound to them, and the decorators
  // may replace top_, so binding and counting groups must come after that.
  if (!paths.reset(ctx, classifier.labelCount(ctx)) ||
      !rebuildTopDecorators(ctx, top_, grammar_, classifier, pipeline) ||
      !top_->bindRecognizer(ctx, recognizer, paths) || paths.outOfMemory ||
      !groups_.resizeForOverwrite(ctx, top_->groupCount(ctx))) {
    return false;
  }
  groupFlags_ = 0;
  for (u32 i = 0; i < groups_.count(); i++) {
    groups_[i] = *top_->searchGroup(ctx, i);
    groupFlags_ |= groups_[i].flags;
  }
  isPlain_ = top_.get() == grammar_;
  // A decorator may add arcs with joiners, which are hidden too, without naming them among its labels.
  const bool hasJoiner = labelOfCodePoint(ctx, *classifier.labelSet, ZeroWidthJoiner) != LabelNone;
  // The walk over all labels comes last, and is made only if neither of the cheaper tests has
  // settled the matter.
  mayHideArcs_ = !isPlain_ || hasJoiner || findHiddenLabel(ctx);
  // The request points into this object, at its paths and its arc buffer, so a bound stack must
  // not be moved. requestFor fills in what differs from call to call.
  request_ = {.pathTrie = &paths, .arcs = arcs_, .capacity = ArcBufferSize};
  return isCurrent_ = true;
}

bool GraphStack::findHiddenLabel(Context& ctx) {
  // Returning 0 marks a label that the grammar graph does not show. The union is asked, and not
  // the top, so that labels are judged before the grammar graph has dealt with them.
  const auto isShown = [](Context&, Label label, void* grammar) -> i32 {
    return label == LabelNone || static_cast<const GrammarGraph*>(grammar)->isShown(label);
  };
  return !union_->forEachLabel(ctx, isShown, grammar_);
}

// ---- what a search asks ----

bool GraphStack::learnArcs(Context& ctx, GraphState state, u8 skipCount, i32 position, i32 span,
                           std::span<const GraphArc>& arcs) {
  ExpansionRequest& request = requestFor(state, skipCount, position, span);
  if (!isPlain_) return memory_.fetch(ctx, *top_, request, arcs);
  // Learned arcs are found again by state alone, at other positions too, so the mask of this
  // segment must not thin them out.
  request.ignoresMask = 1;
  // Within a word, and with nothing to hide, the grammar graph would only hand the arcs on one by one.
  return memory_.learn(ctx, mayHideArcs_ || state.has(AtWordStart) ? *top_ : *union_, request, arcs);
}

bool GraphStack::resolveClass(Context& ctx, const GraphArc& arc, i32 position, u16 hypothesis,
                              std::span<const ClassArc>& found) {
  ClassRequest request = {.state = arc.state(),
                          .classLabel = arc.label,
                          .pathTrie = &paths,
                          .pathParent = arc.path ? arc.path->parent : nullptr,
                          .position = position,
                          .segment = hypothesis,
                          .arcs = classArcs_,
                          .skip = 0,
                          .capacity = ArcBufferSize};
  // A negative count means failure and gives an empty span with false; 0 gives an empty span with
  // true. The span lies in classArcs_, which the next call overwrites.
  const i32 count = top_->expandLabelClass(ctx, request);
  found = {classArcs_, u32(std::max(count, 0))};
  return count >= 0;
}

bool GraphStack::markLabels(Context& ctx, std::span<u8> mask) {
  std::ranges::fill(mask, 0);
  const auto mark = [](Context&, Label label, void* user) {
    const std::span<u8> marks = *static_cast<std::span<u8>*>(user);
    // A class label may stand for many labels, which are not resolved here, so every byte is set.
    // Labels beyond the end of the mask are passed over.
    if (isClassLabel(label)) std::ranges::fill(marks, 1);
    if (label < marks.size()) marks[label] = 1;
    return 1;
  };
  return top_->forEachLabel(ctx, mark, &mask);
}

}  // namespace tavorine
