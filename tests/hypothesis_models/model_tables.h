// What every hypothesis model is held to, as tables that each model's test file fills: costs worked out by hand, the
// laws of cutting, and stored forms.
#pragma once

#include <functional>
#include <string>

#include "support/lattice_scene.h"
#include "support/stored_bytes.h"

namespace tavorine {

using MakeModel = std::function<Owned<HypothesisModel>(LatticeScene&)>;
using DrawInk = std::function<void(LatticeScene&)>;  ///< may also change the scene's settings

/// A model with the scene's class model and the usual parameters, changed as a row needs them.
template <class Model>
MakeModel modelWith(typename Model::Parameters parameters,
                    const std::function<void(typename Model::Parameters&)>& change = {}) {
  if (change) change(parameters);
  return [=](LatticeScene& scene) -> Owned<HypothesisModel> { return scene.makeModel<Model>(parameters); };
}

/// One group on a line of height 100 with its base at 100, a stroke for each box.
DrawInk boxesOnLine(const std::vector<Box>& boxes, f32 gapUnit = -1);
/// Two strokes 50 wide and 100 high, so many line heights apart.
DrawInk twoBoxesApart(f32 gap, f32 gapUnit = -1);

// ---- costs ----

struct CostAnswer {
  Cost cost;
  bool possible = true;
  bool labelsOutside = false;
  friend bool operator==(const CostAnswer&, const CostAnswer&) = default;
};
void PrintTo(const CostAnswer&, std::ostream*);  ///< for GoogleTest, which would show bytes
inline constexpr CostAnswer Refused{0, false}, Impossible{CostImpossible, false};

using CostQuestion = std::function<CostAnswer(LatticeScene&)>;
CostQuestion stepCost(const SceneStep& = {});
CostQuestion plainStepCost(const SceneStep& = {});
CostQuestion geometryCost(const SceneStep& = {});
/// Refused when the lattice has dropped it. Asks for one shape and for all, which must agree.
CostQuestion costOfHypothesis(i32 position, u8 span, u8 shape = SmallShape);

struct CostRow {
  std::string rule;
  MakeModel model;
  DrawInk ink;
  CostQuestion question;
  CostAnswer expected;
};
/// Builds a scene for each row.
void checkCosts(const std::vector<CostRow>&);

// ---- cutting ----

/// On scribbles in several groups, some strokes from right to left: no piece is empty, the pieces cover every point,
/// and rebuilt ink leads back to the old. Then a run with each allocation failing must leave an empty lattice, and the
/// run after it the whole one. Ink on no line must be read, or refused with a reason.
void checkCutting(const MakeModel&);

// ---- stored forms ----

/// Whole, cut short and damaged; whatever loads is used on some ink. A copy must store the same bytes.
void checkStoredForm(const MakeModel&);

/// The body of the scene's class model, as it follows its version and the number of labels.
StoredBytes& addSceneClasses(StoredBytes&);
/// A stream written by hand, of any version, must load as that model. The loader has the scene's label source.
void checkLoadsAs(const StoredBytes&, const MakeModel& expected);

}  // namespace tavorine
