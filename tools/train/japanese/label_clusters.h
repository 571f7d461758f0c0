// Clusters of labels that look alike, so that the classifier can leave most labels out after a quick look at the ink.
#pragma once

#include "train/ensemble.h"

namespace tavorine::train {

/// The cluster of each of the first `labelCount` labels. Two labels are alike when their output weights point the same
/// way; the method is k-means on the sphere, with a limit to the size of a cluster.
std::vector<u16> clusterLabels(const Ensemble&, u32 networkCount, size_t labelCount, size_t clusterCount);

}  // namespace tavorine::train
