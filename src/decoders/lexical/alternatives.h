// How lists of alternatives are carried over a step, and how two become one where paths meet.
#pragma once

#include "decoders/lexical/hypothesis.h"

namespace tavorine {

class SearchLabels;

/// The hypothesis's last step alone, as the beginning of a text with this score.
void beginList(PathAlternatives, const SearchHypothesis&, Cost score, const SearchLabels&);

/// Each alternative of the parent followed by the hypothesis's last step, which costs `stepCost`.
void extendList(PathAlternatives, PathAlternatives ofParent, const SearchHypothesis&, Cost stepCost,
                const SearchLabels&);

/// Whose first entry heads a merged list.
enum class Head { ByScore, Own, Other };

/// Leaves the best of both lists in `own`, each text once. Of equal scores the other's comes first.
void mergeLists(PathAlternatives own, PathAlternatives other, Head);

}  // namespace tavorine
