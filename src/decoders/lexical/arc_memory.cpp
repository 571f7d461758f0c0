/*
 * Appends the arcs of each state asked for to one array, and `learn` also notes in the table where
 * they lie. `clear` only zeroes the count, so both are emptied here at the next use.
 */
#include "decoders/lexical/arc_memory.h"

namespace tavorine {

bool ArcMemory::fetch(Context& ctx, LinguisticGraph& graph, ExpansionRequest& request,
                      std::span<const GraphArc>& found) {
  if (stateCount_ == 0) arcs_.clear();
  const u32 first = arcs_.count();
  if (!forEachArc(ctx, graph, request, [&](const GraphArc& arc) { return arcs_.append(ctx, arc); })) return false;
  // Taken after the last append, since growing may move the array.
  found = arcs_.all().subspan(first);
  return true;
}

bool ArcMemory::learn(Context& ctx, LinguisticGraph& graph, ExpansionRequest& request,
                      std::span<const GraphArc>& found) {
  if (stateCount_ == MostStates || arcs_.count() >= MostArcs) clear();
  if (stateCount_ == 0 && !places_.assign(ctx, PlaceCount, {NoState, Free, 0})) return false;
  if (!fetch(ctx, graph, request, found)) return false;
  places_[placeOf(request.state)] = {request.state, u32(found.data() - arcs_.data()), u32(found.size())};
  stateCount_++;
  return true;
}

}  // namespace tavorine
