// What stands between two words of a result: the separators that the input had there, or else the space or line break
// that the boxes suggest.
#pragma once

#include "lattice/lattice_builder.h"

namespace tavorine {

struct SeparatorWriter {
  struct ReadLabel {
    HypothesisAt place;
    Label label;
  };

  /// Backwards from `end`, and what fits above index 0. Gives the new first index.
  i32 write(Context&, Label* labels, i32 end, ReadLabel previous, ReadLabel current, MarkerKind) const;

  const LatticeSources& sources;
  const ClassModel& classes;
  const LatticeGraph& graph;
  bool keepsLineBreaks;  ///< else they become spaces
};

}  // namespace tavorine
