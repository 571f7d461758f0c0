// Finds strokes that run on from one ruled cell into another. Each stroke is cut into pieces where that costs least, by
// dynamic programming: a piece pays a fee and for how far it sticks out of the cell that suits it best. For n points
// and c cells that is n² c steps at worst.
#pragma once

#include "ink/analysis/analysis_result.h"

namespace tavorine {

/// Appends a record for each cut. The higher the stored parameter, the lower the fee.
bool findGuideCuts(Context&, const ProcessedInk&, f32 parameter, AnalysisResults&);

}  // namespace tavorine
