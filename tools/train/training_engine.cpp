/*
 * Loads the component into a new engine and turns a false result into a std::runtime_error that
 * names the step.
 */
#include "train/training_engine.h"

#include <stdexcept>
#include <string>

#include "component.h"

namespace tavorine::train {

TrainingEngine::TrainingEngine() {
  require(loadComponent(TavorineHWR), "component");
}

void require(bool succeeded, const char* what) {
  if (!succeeded) throw std::runtime_error(std::string("failed: ") + what);
}

}  // namespace tavorine::train
