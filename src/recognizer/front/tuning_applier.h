// Answered by those of a bundle's tuning objects that change the models of a recognizer front.
#pragma once

#include "core/object/held.h"
#include "families/candidate_model.h"

namespace tavorine {

class RecognitionPipeline;

/// The applier may replace each of the three, by a decorator around it.
struct TuningBlock {
  RecognitionPipeline* pipeline;
  Owned<HypothesisModel>* hypothesisModel;
  Owned<HypothesisLattice>* lattice;
  Owned<CandidateModel>* candidateModel;
};

struct TuningApplier {
  static constexpr u32 interfaceId = TypeId::TuningApplier;
  i32 (*applyTuning)(Context&, Object*, const TuningBlock&);
};

}  // namespace tavorine
