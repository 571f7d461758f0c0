// The folder of labelled ink that models learn from.
#pragma once

#include "labelled_ink.h"

namespace tavorine::train {

struct TrainingInk {
  std::filesystem::path folder;
  /// When given, three tenths of the writers are kept out of the training, the same in every file, and their ink is
  /// written to this folder.
  std::filesystem::path heldOutFolder;

  std::vector<LabelledInk> read(const char* name) const;
};

}  // namespace tavorine::train
