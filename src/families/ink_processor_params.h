// What an ink processor is made from. A model bundle stores these settings; the recognizer front adds its own.
#pragma once

#include "families/ink_filter.h"
#include "families/line_finding.h"

namespace tavorine {

struct InkProcessorParams {
  // Set by the front.
  HostAlphabet* symbolSet;
  ClassifierKind resourceKind;  ///< with `Mixed` a box of alternatives gets no stroke that frames it
  u8 ideographicFlag;           ///< only handed on
  u32 reserved;
  u8 defaultGroupKind;     ///< not 0: groups of unknown class count as one line
  u8 secondSegmenterMode;  ///< not 0: of the second segmenter only the inner one is used, and no stroke moves

  // The size of the writing is a quantile of the strokes' rises and falls. The high estimate leans towards the high
  // quantile and grows by t = sizeMargin / (samples / sizeInkScale + 1): the less ink, the more.
  f32 sizeQuantileLow, sizeQuantileHigh, sizeMargin, sizeInkScale;

  u8 useFirstSegmenter;       ///< cuts groups of unknown class into lines, as they were written
  u8 useSecondSegmenter;      ///< the same, and brings the strokes of each line together
  u8 orderBySecondSegmenter;  ///< orders the strokes of each line by their place
  f32 orderingTolerance;      ///< in size estimates
  /// Both may be null. The processor owns them once it is made; when that fails they stay the caller's.
  ParamGraph680* firstSegmenter;
  ParamGraph682* secondSegmenter;

  u8 shapeDescriptors;  ///< looks for strokes that enclose others
  u8 resample;          ///< walks the strokes at steps of `maximumStep`, after the filters
  f32 maximumStep;
  u8 estimateTypicalSize;
  f32 typicalSizeQuantile;
  u8 reorderStrokes;  ///< for scripts that run from right to left

  InkFilter* const* filters;  ///< in the order in which they are applied; the processor makes copies
  u32 filterCount;
};
static_assert(sizeof(void*) != 4 || sizeof(InkProcessorParams) == 80);

}  // namespace tavorine
