// For the tests of those who split steps at ligatures of lam and alef: a recognizer with the scene's labels and
// classes, and a log of what it and the inner object are asked.
#pragma once

#include <string>

#include "families/character_recognizer.h"
#include "families/classifier_resource.h"
#include "support/lattice_scene.h"

namespace tavorine {

struct SplitRecognizer : CharacterRecognizer {
  explicit SplitRecognizer(LatticeScene& scene) : CharacterRecognizer{} {
    buildSceneClasses(scene.ctx, classes);
    resource.labelSet = {scene.ctx, scene.alphabet.as<HostAlphabet>()};
    operations.getLabelClasses = [](Context&, CharacterRecognizer* self) -> const ClassModel* {
      return &of(self).classes;
    };
    operations.getClassifierResource = [](Context&, CharacterRecognizer* self) { return &of(self).resource; };
    operations.selectSegment = [](Context&, CharacterRecognizer* self, i32 position, i32 span, u8,
                                  LinguisticGraph*) -> i32 {
      of(self).log.push_back("select " + std::to_string(position) + "/" + std::to_string(span));
      return position != of(self).refusedPosition;
    };
    methodTable = &operations.object;
  }
  ~SplitRecognizer() { static_cast<void>(resource.labelSet.give()); }
  static SplitRecognizer& of(CharacterRecognizer* self) { return *static_cast<SplitRecognizer*>(self); }

  /// A space before a label that ends at position 3; an end that lies on hypothesis 1 has the ligature.
  PathStep stepBetween(u16 previousHypothesis, u16 hypothesis) {
    return {.position = 3,
            .previousPosition = 2 - hypothesis,
            .hypothesis = hypothesis,
            .previousHypothesis = previousHypothesis,
            .kind = StepKind::Space,
            .recognizer = this,
            .label = hypothesis ? ArabicLamAlef : SmallA,
            .previousLabel = previousHypothesis ? ArabicLamAlef : SmallA,
            .cost = &cost,
            .bound = CostImpossible};
  }
  /// Logs "position/hypothesis label shape category" of both ends, and the kind.
  static void logStep(const PathStep& step) {
    const auto end = [](i32 position, u16 hypothesis, Label label, i8 shape, u32 category) {
      const char* name = label == ArabicLam ? " lam " : label == ArabicAlef ? " alef " : " other ";
      return std::to_string(position) + "/" + std::to_string(hypothesis) + name + std::to_string(shape) + " " +
             std::to_string(category);
    };
    of(step.recognizer)
        .log.push_back(
            end(step.previousPosition, step.previousHypothesis, step.previousLabel, step.previousClass, step.row) +
            (step.kind == StepKind::Join ? " joins " : " then ") +
            end(step.position, step.hypothesis, step.label, step.currentClass, step.column));
  }

  Methods operations{};
  CompactModel512 classes;
  ClassifierResource resource{};
  i32 refusedPosition = -1;
  Cost cost = 0;
  std::vector<std::string> log;
};

}  // namespace tavorine
