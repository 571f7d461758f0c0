// What recognizers ask of the recognizer front, the ink analyzer and the decoder port without knowing their classes:
// the static tables of these, for `statics<FrontOperations>(ctx)`.
#pragma once

#include "tavorine/host_types.h"

namespace tavorine {

struct CandidateModel;
struct CharacterRecognizer;
struct HypothesisLattice;
struct HypothesisModel;
class InkProcessor;
class RecognitionPipeline;

/// All give null before the front's first run.
struct FrontOperations {
  static constexpr u32 typeId = TypeId::RecognizerFront;
  struct Statics {
    HypothesisLattice* (*lattice)(Context&, CharacterRecognizer* front);
    InkProcessor* (*inkProcessor)(Context&, CharacterRecognizer* front);
    CandidateModel* (*candidateModel)(Context&, CharacterRecognizer* front);
    HypothesisModel* (*hypothesisModel)(Context&, CharacterRecognizer* front);
  };
};

/// An analyzer that is attached to an ink processor does its work whenever the processor runs.
struct AnalyzerOperations {
  static constexpr u32 typeId = TypeId::InkAnalyzer;
  struct Statics {
    i32 (*attachToProcessor)(Context&, Object* analyzer, InkProcessor*);
    Object* (*cachedResultList)(Context&, Object* analyzer);
    void (*detachFromProcessor)(Context&, Object* analyzer);
  };
};

struct DecoderPortBlock {
  RecognitionPipeline* pipeline;
  u32 settingA;  ///< these two are the host's, and nobody reads them
  u16 settingB;
};
static_assert(sizeof(void*) != 4 || sizeof(DecoderPortBlock) == 12);

/// While a port is attached to a recognizer, the host delivers the recognizer's input to the port.
struct DecoderPortOperations {
  static constexpr u32 typeId = TypeId::DecoderPort;
  struct Statics {
    i32 (*attachPortObject)(Context&, Object* port, HostRecognizerRoot*);
    void (*detachPortObject)(Context&, Object* port, HostRecognizerRoot*);
    CharacterRecognizer* (*portRecognizer)(Context&, Object* port);
  };
};

}  // namespace tavorine
