// A StrokeStatsModel for a LatticeScene, whose own class model is of the other kind.
#pragma once

#include "hypothesis_models/stroke_stats_model.h"
#include "model_tables.h"

namespace tavorine {

/// A character that fills its cell, and one of half the size in its middle.
inline constexpr ShapeBand ideographicBands[] = {{0, 1, 1}, {0.25f, 0.5f, 0.5f}};

inline MakeModel strokeStatsModelWith(StrokeStatsModel::Parameters parameters) {
  return [=](LatticeScene& scene) mutable -> Owned<HypothesisModel> {
    scene.know<StrokeStatsModel>();
    ClassModelHolder<CompactModel768> holder;
    const std::vector<i8> zeros(SceneLabelCount);
    holder.make(scene.ctx, SceneLabelCount)->build(scene.ctx, {std::vector<u32>{0}, zeros, zeros, ideographicBands});
    parameters.classModelInputs = SceneLabelCount;
    parameters.classModel = holder.give();
    return create<StrokeStatsModel>(scene.ctx, parameters);
  };
}

}  // namespace tavorine
