// Sorts labels by their scores, so that equal ones come out in the same order everywhere.
#pragma once

#include "core/hoare_sort.h"
#include "tavorine/types.h"

namespace tavorine {

/// The least key comes first.
template <class KeyOf>
void sortLabels(std::span<Label> labels, const KeyOf& keyOf) {
  hoareSort(labels, keyOf);
}

}  // namespace tavorine
