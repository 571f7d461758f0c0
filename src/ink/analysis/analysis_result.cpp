/*
 * Turns the strokes of one finding into ranges of input and appends them as a record: each stroke
 * that has points gives one range, and the ranges are sorted by their start before neighbours are
 * joined.
 */
#include "ink/analysis/analysis_result.h"

#include <tuple>

namespace tavorine {

namespace {

void sortItems(std::span<ResultItem> items) {
  std::ranges::sort(items, {}, [](const ResultItem& item) {
    return std::tuple(i16(item.start.group), i16(item.start.input), i16(item.start.point));
  });
}

// Works in place and needs sorted items, since each is compared only with the one kept last.
// Within a group, an item that ends at input 3 and one that starts at 4 become one; a start at 3
// or 5 stays apart.
void mergeItems(Array<ResultItem>& items) {
  u32 count = 0;
  for (const ResultItem& item : items) {
    ResultItem* before = count ? &items[count - 1] : nullptr;
    if (before && item.start.group == before->end.group && item.start.input == before->end.input + 1) {
      before->end = item.end;
    } else {
      items[count++] = item;
    }
  }
  items.truncate(count);
}

}  // namespace

bool appendStrokeResult(Context& ctx, AnalysisResults& results, const ProcessedInk& ink, i32 kind, Array<i32>& strokes,
                        f64 score) {
  AnalysisResult result = {.kind = kind, .strokes = std::move(strokes), .score = f32(score)};
  // Makes room for one item per stroke, so the appends in the loop need no check.
  if (!result.items.reserve(ctx, result.strokes.count())) return false;
  std::ranges::sort(result.strokes);
  for (const i32 each : result.strokes) {
    const u32 stroke = u32(each), points = u32(ink.ink.sequence(stroke).size());
    if (points == 0) continue;
    result.items.appendReserved({startPositionOf(ink, stroke, 0), endPositionOf(ink, stroke, points - 1)});
  }
  sortItems(result.items);
  mergeItems(result.items);
  return results.append(ctx, std::move(result));
}

}  // namespace tavorine
