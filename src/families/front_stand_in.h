// A recognizer that takes the place of a recognizer front and hands most questions on to it.
#pragma once

#include "families/character_recognizer.h"
#include "families/front_operations.h"

namespace tavorine {

/// What the candidate decoder begins with.
struct FrontStandIn : CharacterRecognizer {
  CharacterRecognizer* front = nullptr;
};

/// The lattice of a front, or of the front that the recognizer stands in for; else null.
inline HypothesisLattice* latticeOf(Context& ctx, CharacterRecognizer& recognizer) {
  CharacterRecognizer* front = &recognizer;
  if (ctx.isInstanceOf(front, TypeId::CandidateDecoder)) front = static_cast<FrontStandIn*>(front)->front;
  return ctx.isInstanceOf(front, TypeId::RecognizerFront) ? statics<FrontOperations>(ctx).lattice(ctx, front) : nullptr;
}

}  // namespace tavorine
