// The arcs of the states that a search has been in. A hypothesis is expanded once for each span, and its state comes
// again at the next positions; to go down the whole stack of graphs each time takes longer than the networks do.
//
// A hash table with open addressing, at most half full. When it is, or has too many arcs, it forgets all.
#pragma once

#include "core/array.h"
#include "families/linguistic_graph.h"

namespace tavorine {

class ArcMemory {
 public:
  void clear() { stateCount_ = 0; }
  void release() { *this = {}; }

  /// False: the state is not known. The arcs hold until the graph is asked again.
  bool find(GraphState state, std::span<const GraphArc>& found) const {
    if (stateCount_ == 0) return false;
    const Place& place = places_[placeOf(state)];
    if (place.firstArc == Free) return false;
    found = {arcs_.data() + place.firstArc, place.arcCount};
    return true;
  }
  /// Asks the graph about a state that is not known. False: that failed, or there is no memory.
  bool learn(Context&, LinguisticGraph&, ExpansionRequest&, std::span<const GraphArc>& found);
  /// The same, but it is not remembered.
  bool fetch(Context&, LinguisticGraph&, ExpansionRequest&, std::span<const GraphArc>& found);

 private:
  static constexpr u32 PlaceBits = 12, PlaceCount = 1 << PlaceBits;
  static constexpr u32 MostStates = PlaceCount / 2, MostArcs = 32768;
  static constexpr u32 Free = 0xFFFFFFFF;

  struct Place {
    GraphState state;
    u32 firstArc, arcCount;
  };

  /// Where the state is, or would go.
  u32 placeOf(GraphState state) const {
    u32 place = (state.id * 0x9E3779B9 + state.stateWord * 0x85EBCA6B) >> (32 - PlaceBits);
    while (places_[place].state != state && places_[place].firstArc != Free) place = (place + 1) % PlaceCount;
    return place;
  }

  Array<Place, GrowExactly> places_;
  u32 stateCount_ = 0;
  Array<GraphArc> arcs_;
};

}  // namespace tavorine
