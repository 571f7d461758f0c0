/*
 * A result's ranges become spans of points, and the spans become its box. Apart from that, the
 * class model gives each label up to two height bands.
 */
#include "ink/measures/result_measures.h"

namespace tavorine {

u32 pointIndexOf(const WideSequenceList& ink, SourcePosition rangeEnd) {
  if (rangeEnd.input >= ink.count()) return ink.points.count();
  const u32 start = ink.startOf(rangeEnd.input), size = ink.ends[rangeEnd.input] - start;
  // An empty stroke gives its start, since size - 1 would wrap round; that is the index where the
  // next stroke's points begin.
  return size == 0 ? start : start + std::min<u32>(rangeEnd.point, size - 1);
}

StrokePoints pointsOfRange(const WideSequenceList& ink, const ResultItem& range) {
  const u32 first = pointIndexOf(ink, range.start);
  const u32 end = std::min(pointIndexOf(ink, range.end) + 1, ink.points.count());
  return first < end ? ink.points.all().subspan(first, end - first) : StrokePoints();
}

void measureResultBox(const WideSequenceList& ink, SegmentResult& result) {
  Box box = EmptyBox;
  for (const ResultItem& range : result.ranges) {
    const StrokePoints points = pointsOfRange(ink, range);
    if (!points.empty()) unionBox(box, boundsOfPointsF32(points));
  }
  setBoxOfResult(result, box);
}

void setShapeBands(SegmentResult& result, u32 slot, const ClassModel* model) {
  const Label label = result.labels[slot];
  u32& count = result.classCounts[slot];
  // Set first, so that the early returns below leave a count that fits the bands written. A label
  // without a first shape gets no second.
  count = 0;
  if (!model) return;
  for (const Array<i8>* shapes : {&model->labelPrimaryShape, &model->labelSecondaryShape}) {
    const i32 shape = label < shapes->count() ? (*shapes)[label] : -1;
    if (shape < 0 || u32(shape) >= model->shapeBands.count()) return;
    const ShapeBand& band = model->shapeBands[u32(shape)];
    // A band with bottom 0.25 and height 1 runs from -1.5 to 0.5.
    const f32 bottom = -1 - 2 * band.bottom;
    result.classBottoms[slot][count] = bottom;
    result.classTops[slot][count++] = bottom + 2 * band.height;
  }
}

}  // namespace tavorine
