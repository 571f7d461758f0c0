// Takes ink down the product's own road (ink processor, cuts, lattice, features) and copies what the networks would
// get.
#pragma once

#include "labelled_ink.h"
#include "train/training_engine.h"
#include "train/words/forward_backward.h"
#include "train/words/model_file.h"

namespace tavorine::train {

struct SampleFeatures {
  InkLattice lattice;
  std::vector<Matrix> inputs;  ///< for each network; a row for each node, padded with 0
};

class LatticeReader {
 public:
  /// Copies the inputs of those networks of the bundle that have the sources of these.
  LatticeReader(const StoredBundle&, std::span<const WordNetwork>);
  ~LatticeReader();

  /// False: the ink is not one line of writing.
  bool read(const std::vector<Stroke>&, SampleFeatures&);
  /// What the bundle makes of the ink read last: for each node -ln p of each label, or infinity.
  Matrix labelCosts();

 private:
  struct Road;
  std::unique_ptr<Road> road_;
};

}  // namespace tavorine::train
