// An engine with the types that classifier resources are made of.
#pragma once

#include "host/engine.h"

namespace tavorine::train {

struct TrainingEngine : host::Engine {
  TrainingEngine();
};

/// Throws when something did not succeed, which in a trainer only a lack of memory or a fault can be.
void require(bool succeeded, const char* what);

}  // namespace tavorine::train
