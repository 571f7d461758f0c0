// A scene whose model makes each stroke a segment, and what the lattice's tests ask of it.
#pragma once

#include <gtest/gtest.h>

#include "hypothesis_models/whole_stroke_model.h"
#include "support/lattice_scene.h"

namespace tavorine {

struct StrokeScene : LatticeScene {
  /// Hypotheses with an inner gap of more than so many line heights are dropped.
  explicit StrokeScene(f32 widestInnerGap = 1000) {
    model = makeModel<HypothesisModel684>(
        {.innerGapCentre = widestInnerGap, .gapSlope = 1000, .innerGapCap = CostImpossible, .innerGapLimit = CostUnit});
  }

  /// A group of letters 80 wide, 100 apart, from x = 0 on.
  static std::vector<ScriptedStroke> letters(u32 count) {
    std::vector<ScriptedStroke> strokes;
    for (u32 i = 0; i < count; i++) strokes.push_back(boxStroke(f32(100 * i), 0, f32(100 * i + 80), 100));
    return strokes;
  }
  void type(Label label, f32 probability = 1, const Box& box = {}, i32 line = -1) {
    ink->addItem(ctx, {{label, probability}}, box, line);
  }

  /// The strokes of a hypothesis as digits.
  std::string strokesOf(i32 position, u32 hypothesis) {
    std::string strokes;
    for (const Piece& piece : piecesOf(position, hypothesis)) strokes += char('0' + piece.stroke);
    return strokes;
  }
  /// All paths to the last position, such as "0 13 2"; a star marks alternative hypotheses.
  std::multiset<std::string> paths(u8 spanLimit = 255) {
    std::multiset<std::string> found;
    const std::function<void(i32, u16, const std::string&)> walk = [&](i32 position, u16 from,
                                                                       const std::string& path) {
      if (position == positionCount() - 1) found.insert(path.substr(1));
      for (u8 span = 0; span < std::min(spanLimit, lattice->spanClassesAt(ctx, -1)); span++) {
        for (u16 i = 0; i < lattice->successorCount(ctx, position, from, span); i++) {
          const i32 next = position + 1 + span;
          const u16 to = lattice->successorAt(ctx, position, from, span, i);
          walk(next, to, path + " " + strokesOf(next, to) + (lattice->isAlternative(ctx, next, to) ? "*" : ""));
        }
      }
    };
    walk(StartPosition, StartHypothesis, "");
    return found;
  }
};

}  // namespace tavorine
