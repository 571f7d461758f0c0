// What an object from outside answers to take part in the runs of a full recognizer. It is added like a resource.
#pragma once

#include "tavorine/host_types.h"

namespace tavorine {

class RecognitionPipeline;

/// Each operation may refuse, which ends what the recognizer was doing.
struct RecognizerAttachment {
  static constexpr u32 interfaceId = TypeId::RecognizerAttachment;
  i32 (*attach)(Context&, Object*, Object* recognizer, u8* retain);   ///< `retain`: the recognizer is to hold it
  i32 (*detach)(Context&, Object*, Object* recognizer, u8* release);  ///< `release`: it is to let go of that hold
  i32 (*runStarting)(Context&, Object*, RecognitionPipeline*);
  i32 (*beforeResourceDefaults)(Context&, Object*, RecognitionPipeline*);
  i32 (*beforePipelineRuns)(Context&, Object*, RecognitionPipeline*);
  i32 (*afterPipelineRan)(Context&, Object*, RecognitionPipeline*);
};

}  // namespace tavorine
