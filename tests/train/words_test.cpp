// The trainer of the bundle learns the right thing only while its own sums agree with the product's.
#include <gtest/gtest.h>

#include "train/words/lessons.h"

namespace tavorine::train {
namespace {

/// Untrained, with opinions as strong as a trained one's, and with inputs that the trainer shifts and stretches.
WordNetwork randomNetwork(Source source) {
  Random random(source.id);
  WordNetwork network = {source, Perceptron(source.inputCount, 64, OutputCount, 0, random).frozen()};
  for (f32& weight : network.weights.second.values) weight *= 3;
  for (size_t i = 0; i < source.inputCount; i++) network.ranges.push_back({random.within(0.5f), 1 + random.share()});
  network.ranges[source.constantInput] = {0, 1};
  return network;
}

TEST(WordTrainer, CostsOfNodesAreThoseOfTheStoredBundle) {
  const WordNetwork networks[] = {randomNetwork(PenPath), randomNetwork(DirectionGrid)};
  LatticeReader product(storeBundle(networks, storeBundle(std::span(networks, 1), {})), networks);
  SampleFeatures sample;
  ASSERT_TRUE(product.read(readInk(TAVORINE_SAMPLES "/sentence.txt"), sample));
  const Matrix costs = product.labelCosts();
  ASSERT_GT(costs.rows, 100u);

  const std::vector<f32> ones(networks[0].weights.hiddenCount, 1);
  const std::vector<const f32*> noDropout(costs.rows, ones.data());
  Matrix hidden, outputs[2], together;
  for (size_t n = 0; n < 2; n++) scoreNodes(networks[n], sample.inputs[n], noDropout, hidden, outputs[n]);
  joinScores(outputs, together);

  // The product keeps its first weights in bytes, and its probabilities have 15 binary places: small ones are coarse.
  constexpr f32 LeastCompared = 0.002f;
  f64 sum = 0, count = 0;
  for (size_t node = 0; node < costs.rows; node++) {
    for (size_t label = 0; label < costs.width; label++) {
      if (std::min(outputs[0].row(node)[label], outputs[1].row(node)[label]) < LeastCompared) continue;
      const f32 difference = std::abs(costs.row(node)[label] + std::log(together.row(node)[label]));
      ASSERT_LT(difference, 0.5f) << "node " << node << ", label " << Labels[label];
      sum += difference;
      count++;
    }
  }
  EXPECT_GT(count, 10.0 * f64(costs.rows));
  EXPECT_LT(sum / count, 0.08);
}

TEST(WordTrainer, SharesAreThoseOfThePathsCountedByHand) {
  // Two pieces: each by itself (nodes 0 and 1), or both as one (node 2, which weighs half).
  const InkLattice lattice = {
      .hypotheses = {{0, 0, 0, true, false, 1, 1}, {1, 0, 1, false, true, 1, 0.1}, {2, 1, 1, true, true, 0.5, 1}},
      .predecessors = {0},
      .nodeWidths = {1, 1, 2}};
  Matrix weights(3, 2), shares;
  weights.values = {0.1f, 0.3f, 0.2f, 0.3f, 0.8f, 0.4f};

  // All paths: 0.4 * 0.5 through the two, 0.5 * 1.2 through the one.
  EXPECT_NEAR(shareAmongAll(lattice, 2, weights, shares), std::log(0.8), 1e-6);
  const f32 expected[] = {0.25f / 4, 0.25f * 3 / 4, 0.25f * 2 / 5, 0.25f * 3 / 5, 0.5f, 0.25f};
  for (size_t i = 0; i < std::size(expected); i++) EXPECT_NEAR(shares.values[i], expected[i], 1e-6) << i;

  const Letter withSpace[] = {{1, false}, {0, true}}, tooLong[] = {{0}, {0}, {0}};
  EXPECT_NEAR(shareAmongText(lattice, withSpace, weights, shares), std::log(0.3 * 0.2 * 0.1), 1e-6);
  EXPECT_EQ(shares.values, (std::vector<f32>{0, 1, 1, 0, 0, 0}));
  EXPECT_FALSE(std::isfinite(shareAmongText(lattice, tooLong, weights, shares)));
}

}  // namespace
}  // namespace tavorine::train
