// How much each piece of a lattice counts as each letter, over all paths at once: the forward-backward algorithm of
// hidden Markov models, on a graph. The cost is that of the lattice's links, times the letters of a known text.
#pragma once

#include <span>

#include "train/vectors.h"

namespace tavorine::train {

/// The lattice of one sample, as far as training needs it. Hypotheses stand behind all their predecessors.
struct InkLattice {
  struct Hypothesis {
    u32 node;
    u32 firstLink, endLink;  ///< its `predecessors`
    bool isFirst, isLast;
    f64 weight;       ///< whatever letter it is
    f64 spaceWeight;  ///< as the first letter of a word that is not the first
  };
  std::vector<Hypothesis> hypotheses;
  std::vector<u32> predecessors;
  std::vector<f32> nodeWidths;  ///< in line heights

  size_t nodeCount() const { return nodeWidths.size(); }
  std::span<const u32> before(const Hypothesis& hypothesis) const {
    return std::span(predecessors).subspan(hypothesis.firstLink, hypothesis.endLink - hypothesis.firstLink);
  }
};

struct Letter {
  u16 label;
  bool followsSpace;
};

// `weights` and `shares` have a row for each node and a column for each label. Both functions give the logarithm of the
// weight of all paths, which is not finite when there is none.

/// Over the paths that spell the text.
f64 shareAmongText(const InkLattice&, std::span<const Letter> text, const Matrix& weights, Matrix& shares);
/// Over all paths, with any of the first `labelCount` labels on any node.
f64 shareAmongAll(const InkLattice&, size_t labelCount, const Matrix& weights, Matrix& shares);

}  // namespace tavorine::train
