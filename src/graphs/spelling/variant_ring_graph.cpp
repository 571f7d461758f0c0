/*
 * Gives each inner arc once as it is stored and once more, at an extra cost, for each other member
 * of its label's ring. The position in the ring goes into the low bits of the target state's id,
 * above which the inner id is shifted. Binding copies the rings into a table and measures the
 * longest to learn how many bits that takes, so it must succeed before arcs can be expanded. A
 * slot remembers the inner arc and the ring member, and an expansion can stop within a ring and go
 * on later.
 */
#include "graphs/spelling/variant_ring_graph.h"

#include <bit>

#include "graphs/label_mapped_graph.h"
#include "graphs/spelling/fan_out.h"

namespace tavorine {

bool StateCacheGraph659::init(Context& ctx, LinguisticGraph* inner) {
  if (!GraphDecorator::init(ctx, inner)) return false;
  const PropertyRecord* property;
  void* target;
  const u8 on = 1;
  // A chain without this property is no failure.
  if (findProperty(ctx, FoldDiacriticsProperty, &property, &target)) property->set(ctx, target, &on);
  return true;
}

bool StateCacheGraph659::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  alphabet_ = nullptr;
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie) || !knowsRelations(ctx, *alphabet)) return false;
  const u32 labelCount = alphabet->labelCount(ctx);
  const auto findNext = [&](Label label, Label& next) {
    // A label outside the alphabet becomes a ring of one, so walks over the table end at once.
    next = label < labelCount ? alphabet->nextInRing(ctx, label) : label;
    return true;
  };
  if (!widening_.reset(ctx, labelCount) || !nextInRing_.build(ctx, labelCount, findNext)) return false;

  u32 longestRing = 1;
  for (Label label = 0; label < labelCount; label++) {
    u32 length = 1;
    // The walk ends when it is back at its label, so the alphabet must supply closed rings. As it
    // starts from each label in turn, the pairs are allowed in both directions.
    for (Label member = nextInRing_[label]; member != label; member = nextInRing_[member], length++) {
      if (!widening_.allow(ctx, label, member)) return false;
    }
    longestRing = std::max(longestRing, length);
  }
  // A longest ring of 5 needs 3 bits for the positions 0 to 4. Inner state 7 reached at position 2
  // then gets the id 7 << 3 | 2 = 58.
  ownBits_ = u32(std::bit_width(longestRing));
  alphabet_ = alphabet;
  slots_.abandonAll();
  return true;
}

void StateCacheGraph659::unbindRecognizer(Context& ctx) {
  ownBits_ = 0;
  SplitStateGraph::unbindRecognizer(ctx);
}

bool StateCacheGraph659::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  return forEachInnerLabel(ctx, [&](Label label) {
    Label member = label;
    do {
      // Stepping before visiting makes the label itself the last of its ring. With no alphabet
      // bound the member stays the label, which is visited once.
      if (alphabet_) member = nextInRing_[member];
      if (!visit(ctx, member, user)) return false;
    } while (member != label && member != LabelNone);
    return true;
  });
}

Next StateCacheGraph659::nextArc(Context& ctx, const ExpansionRequest& request, RingSlot& place, GraphArc& out) {
  // The member is stepped as part of this test, and just when an arc is at hand. Coming back to
  // the arc's own label means that its ring is used up.
  if (!place.arc || (place.member = nextInRing_[place.member]) == place.arc->label) {
    place.arc = place.source.next(ctx, *inner());
    if (!place.arc) return place.source.failed() ? Next::Failure : Next::End;
    place.member = place.arc->label;
    place.ringPosition = 0;
  }
  out = *place.arc;
  out.target = out.target << ownBits_ | place.ringPosition;
  // Position 0 is the stored reading and keeps the inner arc's label, path and cost. The others
  // need a path cell of their own.
  if (place.ringPosition++ == 0) return Next::Arc;
  out.label = place.member;
  out.path = request.pathTrie->cacheCellForLabel(ctx, request.pathParent, place.member);
  addCost(out.cost, VariantCost);
  return out.path ? Next::Arc : Next::Failure;
}

i32 StateCacheGraph659::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  if (!alphabet_) return -1;
  RingSlot& place = slots_.slotFor(request);
  if (!place.progress.continues(request)) {
    place.source.open(request, innerState(request.state), request.pathParent);
    // Makes nextArc fetch a fresh inner arc instead of going on in the ring of an earlier request.
    place.arc = nullptr;
  }
  return deliverArcs(request, place.progress, [&](GraphArc& out) { return nextArc(ctx, request, place, out); });
}

constinit const LinguisticGraph::Methods StateCacheGraph659::table = splitStateMethods<StateCacheGraph659>();

}  // namespace tavorine
