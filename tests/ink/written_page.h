// Ink processors and made-up writing, for the tests of this folder and the benchmark.
#pragma once

#include <cmath>
#include <vector>

#include "ink/filters/chord_line_filters.h"
#include "ink/filters/gap_shear.h"
#include "ink/filters/line_grouping.h"
#include "ink/filters/segment_joining.h"
#include "ink/filters/skew_line_filter.h"
#include "ink/filters/slant_correction.h"
#include "ink/filters/smoothing.h"
#include "ink/filters/stroke_weights.h"
#include "ink/filters/word_gap_filters.h"
#include "ink/lines/drift_line_assembler.h"
#include "ink/lines/fit_line_assembler.h"
#include "ink/lines/fit_line_segmenter.h"
#include "ink/processor/ink_processor.h"

namespace tavorine {

using Pen = std::vector<Point<f32>>;
using Page = std::vector<Pen>;

/// Small letters are 100 high and stand on y = 0 before the row is moved to (x, y). Each stroke is a wave of upright
/// bars, like an "m".
inline Page writtenRow(u32 strokes, f32 x = 0, f32 y = 0, u32 pointsOfBar = 5) {
  // x runs on through bars and strokes, so strokes follow each other at the same step of 40 as the
  // bars inside one: the first has bars at 0, 40, 80 and 120, the second starts at 160.
  Page row(strokes);
  for (Pen& pen : row) {
    for (u32 bar = 0; bar < 4; bar++, x += 40) {
      for (u32 i = 0; i < pointsOfBar; i++) {
        // With pointsOfBar = 1 the divisor would be zero, so 2 is the least. With 5, along is 0,
        // 25, 50, 75, 100; even bars run from y - 100 to y and odd ones back, so each bar starts
        // at the height where the last one ended.
        const f32 along = f32(i) / f32(pointsOfBar - 1) * 100;
        pen.push_back({x, y - (bar % 2 ? along : 100 - along)});
      }
    }
  }
  return row;
}

// The page is taken by value, so the caller's page stays as it was.
template <class Move>
Page moved(Page page, Move move) {
  for (Pen& pen : page) {
    for (Point<f32>& point : pen) point = move(point);
  }
  return page;
}

/// About the origin; a positive angle makes a row fall to the right.
inline Page turned(const Page& page, f32 degrees) {
  const f32 cosine = f32(std::cos(radiansOf(degrees))), sine = f32(std::sin(radiansOf(degrees)));
  return moved(page, [&](Point<f32> p) { return Point<f32>{cosine * p.x - sine * p.y, sine * p.x + cosine * p.y}; });
}

inline Page operator+(Page a, const Page& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Both coordinates are passed as pointers into the one point array, with the size of a point as
// stride. The pen must hold at least one point, since pen[0] is used for the addresses.
inline bool addStroke(Context& ctx, InkProcessor& processor, const Pen& pen, u32 tag = NoStrokeTag) {
  return processor.addStrokeTagged(ctx, &pen[0].x, sizeof pen[0], &pen[0].y, sizeof pen[0], i32(pen.size()), tag);
}
// Stops at the first stroke that is refused; the later ones are not added. An empty page gives
// true.
inline bool addPage(Context& ctx, InkProcessor& processor, const Page& page) {
  return std::ranges::all_of(page, [&](const Pen& pen) { return addStroke(ctx, processor, pen); });
}

/// Finds lines with the second segmenter, and resamples.
inline InkProcessorParams usualParams(HostAlphabet* alphabet = nullptr) {
  // useSecondSegmenter is set here, but secondSegmenter and the filters are left for makeProcessor
  // to fill in.
  return {.symbolSet = alphabet,
          .resourceKind = ClassifierKind::Ink,
          .sizeQuantileLow = 0.96f,
          .sizeQuantileHigh = 0.96f,
          .sizeMargin = 2.1f,
          .sizeInkScale = 20,
          .useSecondSegmenter = 1,
          .orderingTolerance = 0.25f,
          .resample = 1,
          .maximumStep = 10};
}

template <class Assembler, class Segmenter>
Owned<Assembler> makeAssembler(Context& ctx, typename Assembler::Parameters params,
                               const typename Segmenter::Parameters& segmenterParams) {
  Owned<Segmenter> segmenter = create<Segmenter>(ctx, segmenterParams);
  if (!segmenter) return {};
  params.segmenter = segmenter.get();
  Owned<Assembler> assembler = create<Assembler>(ctx, params);
  // Only a finished assembler takes over the segmenter. If create fails, the Owned here still has
  // it and frees it on return.
  if (assembler) static_cast<void>(segmenter.give());
  return assembler;
}

inline Owned<ParamGraph682> usualAssembler(Context& ctx) {
  return makeAssembler<ParamGraph609, ParamGraph608>(ctx, {}, {.lineCost = 3, .splitWeight = 8});
}

using Chain = std::vector<Owned<InkFilter>>;

template <class... Filters>
Chain chainOf(Filters... filters) {
  // Each push moves the ownership into the chain. The fold keeps the order of the arguments, in
  // which makeProcessor then lists the filters.
  Chain chain;
  (chain.push_back(std::move(filters)), ...);
  return chain;
}

inline Owned<InkFilter> usualLineFilter(Context& ctx) {
  return create<InkFilter586>(ctx, SkewLineBlock{.fullBoundExtrema = 40, .lowestAngle = -10, .highestAngle = 10});
}

/// Slant, guides, line, smoothing.
inline Chain usualChain(Context& ctx) {
  return chainOf(create<InkFilter588>(ctx, SlantBlock{-45, 45}), create<InkFilter587>(ctx), usualLineFilter(ctx),
                 create<InkFilter613>(ctx, SmoothingSettings{.minTolerance = 0.08f, .maxTolerance = 0.08f}));
}

/// Empty when memory was lacking, for this or for a filter.
inline Owned<InkProcessor> makeProcessor(Context& ctx, InkProcessorParams params, const Chain& chain = {}) {
  // The chain goes on owning its filters; only their addresses go into the parameters. The
  // assembler below is handed over, but again only on success.
  std::vector<InkFilter*> filters;
  for (const Owned<InkFilter>& filter : chain) filters.push_back(filter.get());
  Owned<ParamGraph682> assembler = usualAssembler(ctx);
  if (!assembler) return {};
  params.secondSegmenter = assembler.get();
  params.filters = filters.data();
  params.filterCount = u32(filters.size());
  Owned<InkProcessor> processor = create<InkProcessor>(ctx, params);
  if (processor) static_cast<void>(assembler.give());
  return processor;
}

}  // namespace tavorine
