/*
 * Adds up the weights of all paths through a lattice in one pass forward and one back, and gives
 * each state the part of that total which runs through it. For a known text a slot is a letter, so
 * a path has to spell the letters in order; for all paths a single slot is enough. Both callers
 * gather the shares by node, as hypotheses can share one.
 */
#include "train/words/forward_backward.h"

#include <cmath>
#include <numeric>

namespace tavorine::train {

namespace {

/// Paths go through states (hypothesis, slot). `Step` is how far the slot moves from one hypothesis to the next: 1 when
/// slots are the letters of a text, 0 when there is just one. `take(hypothesis, slot, share)` gets the results.
template <size_t Step, class Weigh, class Take>
f64 forwardBackward(const InkLattice& lattice, size_t slots, Weigh weigh, Take take) {
  const size_t count = lattice.hypotheses.size();
  // `forward` holds the weight of all ways to reach a state, with its own weight included.
  std::vector<f64> own(count * slots), forward(count * slots), backward(count * slots);
  f64 total = 0;
  for (size_t h = 0; h < count; h++) {
    const InkLattice::Hypothesis& hypothesis = lattice.hypotheses[h];
    f64* const sums = &forward[h * slots];
    sums[0] = hypothesis.isFirst;
    for (const u32 before : lattice.before(hypothesis)) {
      // Slot 0 gets nothing from predecessors when Step is 1, so a text can begin only at a first
      // hypothesis.
      for (size_t slot = Step; slot < slots; slot++) sums[slot] += forward[before * slots + slot - Step];
    }
    for (size_t slot = 0; slot < slots; slot++) sums[slot] *= own[h * slots + slot] = weigh(hypothesis, slot);
    if (hypothesis.isLast) total += sums[slots - 1];
  }
  // Zero, subnormal, infinite and NaN totals all count as no path; `take` is then not called.
  if (!std::isnormal(total)) return -INFINITY;

  for (size_t h = count; h-- > 0;) {
    const InkLattice::Hypothesis& hypothesis = lattice.hypotheses[h];
    f64* const sums = &backward[h * slots];
    sums[slots - 1] += hypothesis.isLast;
    for (size_t slot = 0; slot < slots; slot++) {
      // `sums` does not hold the state's own weight yet, while `forward` does, so it counts once.
      // With two paths of 0.3 and 0.1, a state on the first alone gets 0.75.
      take(hypothesis, slot, forward[h * slots + slot] * sums[slot] / total);
      sums[slot] *= own[h * slots + slot];
    }
    for (const u32 before : lattice.before(hypothesis)) {
      for (size_t slot = Step; slot < slots; slot++) backward[before * slots + slot - Step] += sums[slot];
    }
  }
  return std::log(total);
}

}  // namespace

f64 shareAmongText(const InkLattice& lattice, std::span<const Letter> text, const Matrix& weights, Matrix& shares) {
  shares = Matrix(weights.rows, weights.width);
  return forwardBackward<1>(
      lattice, text.size(),
      [&](const InkLattice::Hypothesis& hypothesis, size_t i) {
        return weights.row(hypothesis.node)[text[i].label] * hypothesis.weight *
               (text[i].followsSpace ? hypothesis.spaceWeight : 1);
      },
      [&](const InkLattice::Hypothesis& hypothesis, size_t i, f64 share) {
        // Added up, because a letter may occur twice in the text and a node in several hypotheses.
        shares.row(hypothesis.node)[text[i].label] += f32(share);
      });
}

f64 shareAmongAll(const InkLattice& lattice, size_t labelCount, const Matrix& weights, Matrix& shares) {
  // Labels do not affect which hypotheses may follow, so each node's weights are summed first and
  // its share is split afterwards. With weights 0.3 and 0.1 and a node share of 0.8 the factor is
  // 2, which gives 0.6 and 0.2.
  std::vector<f64> anyLabel(weights.rows), nodeShares(weights.rows);
  for (size_t node = 0; node < weights.rows; node++) {
    anyLabel[node] = std::accumulate(weights.row(node), weights.row(node) + labelCount, 0.0);
  }
  const f64 logTotal = forwardBackward<0>(
      lattice, 1,
      [&](const InkLattice::Hypothesis& hypothesis, size_t) { return anyLabel[hypothesis.node] * hypothesis.weight; },
      [&](const InkLattice::Hypothesis& hypothesis, size_t, f64 share) { nodeShares[hypothesis.node] += share; });
  shares = Matrix(weights.rows, weights.width);
  for (size_t node = 0; node < weights.rows; node++) {
    const f32 factor = f32(nodeShares[node] / anyLabel[node]);
    for (size_t label = 0; label < labelCount; label++) shares.row(node)[label] = factor * weights.row(node)[label];
  }
  return logTotal;
}

}  // namespace tavorine::train
