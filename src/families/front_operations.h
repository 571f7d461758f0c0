// What recognizers ask of the recognizer front and of the ink analyzer, whose classes lie above theirs: the static
// tables of both, for `statics<FrontOperations>(ctx)`.
#pragma once

#include "tavorine/host_types.h"

namespace tavorine {

struct CandidateModel;
struct CharacterRecognizer;
struct HypothesisLattice;
struct HypothesisModel;
class InkProcessor;

/// Type 546. All give null before the front's first run.
struct FrontOperations {
  static constexpr u32 typeId = TypeId::RecognizerFront;
  struct Statics {
    HypothesisLattice* (*lattice)(Context&, CharacterRecognizer* front);
    InkProcessor* (*inkProcessor)(Context&, CharacterRecognizer* front);
    CandidateModel* (*candidateModel)(Context&, CharacterRecognizer* front);
    HypothesisModel* (*hypothesisModel)(Context&, CharacterRecognizer* front);
  };
};

/// Type 324. An analyzer that is attached to an ink processor does its work whenever the processor runs.
struct AnalyzerOperations {
  static constexpr u32 typeId = TypeId::InkAnalyzer;
  struct Statics {
    i32 (*attachToProcessor)(Context&, Object* analyzer, InkProcessor*);
    Object* (*cachedResultList)(Context&, Object* analyzer);
    void (*detachFromProcessor)(Context&, Object* analyzer);
  };
};

}  // namespace tavorine
