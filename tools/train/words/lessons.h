// What the networks have to learn from one sample whose text is known but not where its letters are.
//
// Every node of the sample's lattice is scored. Over the paths that spell the text each node gets a share in being each
// letter, and over all paths another. The networks learn to move the second towards the first (maximum mutual
// information), and a little to call everything off the true paths "no character". Nobody cuts letters out by hand: at
// first a rough idea of their widths has to do.
#pragma once

#include "train/words/feature_reader.h"

namespace tavorine::train {

struct Loss {
  f32 ofNodes;  ///< how much each node counts on its own
  f32 offPath;  ///< and of that, where it is no letter
  f32 ofPaths;  ///< how much the paths count
  bool guessesWidths;
};

/// The nodes of a sample that one network has something to learn from, a row each.
struct Lesson {
  Matrix inputs, errors;
  std::vector<const f32*> hiddenFactors;  ///< that the errors were made with
};

struct Lessons {
  std::vector<Lesson> ofNetworks;  ///< empty: no path spells the text
  f64 loss = 0;
  size_t letterCount = 0;
};

/// The probabilities that a network gives the labels of each node. The inputs are left as the network takes them.
void scoreNodes(const WordNetwork&, Matrix& inputs, std::span<const f32* const> hiddenFactors, Matrix& hidden,
                Matrix& outputs);
/// Their geometric mean, as the product takes the mean of the networks' costs.
void joinScores(std::span<const Matrix> outputs, Matrix& together);

/// For one thread.
class LessonMaker {
 public:
  /// The bundle's networks must have the sources of those that will learn.
  LessonMaker(const StoredBundle&, std::span<const WordNetwork>);

  /// Null: the ink is not one line of writing.
  const SampleFeatures* features(const std::vector<Stroke>&);
  /// The letters are placed by all networks together, as they will be read.
  Lessons lessons(std::span<const WordNetwork>, const LabelledInk&, const Loss&, Random&);

 private:
  void addNode(size_t network, size_t node, const Loss&, Random&, Lesson&) const;

  LatticeReader product_;
  SampleFeatures sample_;
  std::vector<std::vector<const f32*>> hiddenFactors_;
  std::vector<Matrix> outputs_;
  Matrix hidden_, together_;
  Matrix wanted_, given_, givenTogether_;  ///< shares: among the paths of the text, and among all
};

}  // namespace tavorine::train
