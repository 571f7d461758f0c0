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
  Matrix inputs[SourceCount];  ///< a row for each node, padded with 0
};

class LatticeReader {
 public:
  LatticeReader();
  ~LatticeReader();

  /// False: the ink is not one line of writing.
  bool read(const std::vector<Stroke>&, SampleFeatures&);

 private:
  struct Road;
  std::unique_ptr<Road> road_;
};

}  // namespace tavorine::train
