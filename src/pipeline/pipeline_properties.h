// The pipeline's 24 settings, as its owners offer them to the host.
#pragma once

#include "families/recognition_pipeline.h"

namespace tavorine {

extern const PipelineProperties pipelineProperties;

void restoreDefaultSettings(Context&, RecognitionPipeline&);

}  // namespace tavorine
