/*
 * Compares labels by the directions of their output weights and spreads them over clusters in a
 * fixed number of rounds. Each round measures how alike labels and centres are, assigns all labels
 * afresh, and turns the sum of a cluster's members into its new centre. Rows are brought to length
 * 1, so that a plain product is the cosine.
 */
#include "train/japanese/label_clusters.h"

#include <algorithm>
#include <numeric>

namespace tavorine::train {

namespace {

void normalizeRows(Matrix& matrix) {
  for (size_t i = 0; i < matrix.rows; i++) {
    const std::span row(matrix.row(i), matrix.width);
    // The tiny start value keeps a row of zeros, such as the centre of an empty cluster, from a
    // division by 0.
    const f32 length = std::sqrt(std::inner_product(row.begin(), row.end(), row.begin(), 1e-12f));
    for (f32& value : row) value /= length;
  }
}

/// A row for each label, of length 1.
Matrix outputWeights(const Ensemble& ensemble, u32 networkCount, size_t labelCount) {
  const size_t hiddenCount = ensemble.network(0).hiddenCount;
  Matrix weights(labelCount, networkCount * hiddenCount);
  for (u32 network = 0; network < networkCount; network++) {
    for (size_t unit = 1; unit < hiddenCount; unit++) {
      const f32* from = ensemble.network(network).second.values.row(unit);
      // A part common to all labels favours none of them, so it must not make them look alike.
      const f32 mean = std::accumulate(from, from + labelCount, 0.0f) / f32(labelCount);
      for (size_t label = 0; label < labelCount; label++) {
        weights.row(label)[network * hiddenCount + unit] = from[label] - mean;
      }
    }
  }
  normalizeRows(weights);
  return weights;
}

/// The most alike pairs of label and cluster come first, as long as the cluster has room.
std::vector<u16> assignLabels(const Matrix& likeness) {
  constexpr u16 None = UINT16_MAX;
  // About one and a half times the mean: 1000 labels in 50 clusters give 3 * 1000 / 100 + 1 = 31.
  // All clusters together have more room than there are labels, so no label stays at None.
  const size_t room = 3 * likeness.rows / (2 * likeness.width) + 1;
  std::vector<u32> pairs(likeness.values.size());
  std::iota(pairs.begin(), pairs.end(), 0);
  std::ranges::stable_sort(pairs, std::greater(), [&](u32 pair) { return likeness.values[pair]; });
  std::vector<u16> clusterOf(likeness.rows, None);
  std::vector<size_t> sizes(likeness.width);
  for (const u32 pair : pairs) {
    const size_t label = pair / likeness.width, cluster = pair % likeness.width;
    if (clusterOf[label] != None || sizes[cluster] == room) continue;
    clusterOf[label] = u16(cluster);
    sizes[cluster]++;
  }
  return clusterOf;
}

}  // namespace

std::vector<u16> clusterLabels(const Ensemble& ensemble, u32 networkCount, size_t labelCount, size_t clusterCount) {
  constexpr u32 RoundCount = 12;
  const Matrix weights = outputWeights(ensemble, networkCount, labelCount);
  Matrix centres(clusterCount, weights.width), likeness;
  for (size_t cluster = 0; cluster < clusterCount; cluster++) {
    // Starts from labels spread evenly: with 1000 labels and 50 clusters these are 0, 20, 40 and
    // so on.
    std::copy_n(weights.row(cluster * labelCount / clusterCount), weights.width, centres.row(cluster));
  }
  std::vector<u16> clusterOf;
  for (u32 round = 0; round < RoundCount; round++) {
    multiplyByTransposed(weights, centres, likeness);
    clusterOf = assignLabels(likeness);
    std::ranges::fill(centres.values, 0.0f);
    for (size_t label = 0; label < labelCount; label++) {
      f32* centre = centres.row(clusterOf[label]);
      std::transform(centre, centre + centres.width, weights.row(label), centre, std::plus());
    }
    normalizeRows(centres);
  }
  return clusterOf;
}

}  // namespace tavorine::train
