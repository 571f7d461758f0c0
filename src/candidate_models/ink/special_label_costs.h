// Costs of labels that shape alone does not tell apart. The networks say "a level bar" or "a ring"; where it lies,
// which way it was drawn and how large it is decide what it may be.
#pragma once

#include "candidate_models/ink/node_ink.h"
#include "candidate_models/ink/special_labels.h"

namespace tavorine {

/// On a table as the networks left it. `allowed` has a byte for each label. Fills the three entries after the labels.
void adjustSpecialLabelCosts(Context&, const InkCandidateParameters&, const SpecialLabels&, const NodeInk&,
                             std::span<const u8> allowed, bool mayBeGap, std::span<Cost> costs);

}  // namespace tavorine
