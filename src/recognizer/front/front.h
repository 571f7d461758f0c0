// RecognizerFront, the character recognizer of model bundles. From the bundle that its mode picks it builds, when first
// needed, the four objects that read free handwriting:
//
//   ink processor      cleans the strokes and finds their lines
//   hypothesis model   cuts them into pieces, and prices gaps, sizes and heights
//   lattice            every way of putting the pieces together
//   candidate model    which characters each of these may be
//
// To a decoder it is a recognizer like any other, and hands each question to the one that knows.
//
//   front.cpp     resources, building and tearing down, the step
//   input.cpp     the tables through which ink arrives
//   queries.cpp   the decoder's questions, and the method table
#pragma once

#include "core/task_runner.h"
#include "families/candidate_model.h"
#include "families/character_recognizer.h"
#include "families/front_operations.h"
#include "families/processed_ink_view.h"
#include "families/resource_binder.h"
#include "tavorine/ink_input.h"

namespace tavorine {

class RecognizerFront final : public CharacterRecognizer {
 public:
  static constexpr u32 typeId = TypeId::RecognizerFront;
  /// Which of the bound resources reads.
  enum class Mode : u32 { OnlyOne, PreferMixed, PreferInk, Analysis };

  bool init(Context&) { return true; }

  // ---- resources and mode ----

  bool bindResources(Context&, ClassifierResource*, ClassifierResource*, ClassifierResource*);
  u32 boundResourceCount(Context&) const { return boundResources_.count(); }
  ClassifierResource* boundResource(Context& ctx, u32 index) const { return boundResources_.at(ctx, index); }
  bool attachClassifierResource(Context&, ClassifierResource*);
  ClassifierResource* getClassifierResource(Context&) const;
  bool setRecognitionMode(Context&, u32 flags);
  /// The ink processor for an analyzer to work in.
  Object* modeInkProcessor(Context&);
  bool setLabelFilter(Context&, LabelFilterResource*);
  void propertyChanged(Context&, u32 id);

  // ---- input ----

  bool resetInput(Context&, i32 keep);
  /// Calls an operation of the ink processor's input, after building it if need be.
  template <auto Operation, class... Arguments>
  bool feed(Context& ctx, Arguments... arguments) {
    if (!inkProcessor_ && !buildRecognitionContext(ctx)) return false;
    const auto* input = interfaceOf<InkInput<f32>>(ctx, inkProcessor_.get(), InkInputFullThree);
    // NOLINTNEXTLINE(clang-analyzer-core.NullDereference): every ink processor has this interface
    return (input->*Operation)(ctx, inkProcessor_.get(), arguments...) != 0;
  }

  // ---- a run ----

  void configureStepping(Context&);
  bool prepareRecognition(Context&);
  bool classifyInk(Context& ctx, i32, i32, u8* done) { return step(ctx, nullptr, done); }
  bool beginTask(Context&, TaskRunner*);
  bool runTask(Context& ctx, TaskRunner* runner, void* argument) {
    return step(ctx, runner, static_cast<RunParams*>(argument)->done);
  }

  // ---- the questions that take more than handing on ----

  bool getInkVerticalExtent(Context&, i32* top, i32* bottom);
  bool selectSegment(Context&, i32 position, i32 span, u8 costsOnly, LinguisticGraph* maskObject);
  i32 positionGroupAt(Context&, i32 position);
  bool checkPosition(Context&, i32 position);
  void getFullInputRange(Context&, CallerItemBuffer*);
  bool nodeBox(Context&, i32 position, i32 hypothesis, u8* noBox, Box*);
  bool beginDecoding(Context&, const u8* hideEnd);

  static const FrontOperations::Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool buildRecognitionContext(Context&);
  bool makeModels(Context&);
  bool makeInkProcessor(Context&);
  bool attachModels(Context&);
  CandidateModelAttachment candidateAttachment(Context&) const;
  bool pushProperty(Context&, u32 id);
  /// Lets the four objects go, with their ink. The mode stays.
  void tearDown(Context&);
  bool step(Context&, TaskRunner*, u8* done);

  static const RecognitionModeInterface modeInterface;

  BoundResources boundResources_;
  ClassifierResource* activeResource_ = nullptr;  ///< what the objects below were built from
  u32 optionBits_ = 0;
  LabelFilterResource* labelFilterResource_ = nullptr;
  Mode mode_ = Mode::OnlyOne;

  // All four are there, or none.
  Owned<Object> inkProcessor_;
  Owned<HypothesisModel> hypothesisModel_;
  Owned<HypothesisLattice> lattice_;
  Owned<CandidateModel> candidateModel_;
  ProcessedInkView inkView_;
  Array<u8> labelMask_;  ///< the labels that some hypothesis of the selected span may be
};

/// The front's tables for ink, by interface.
extern const InkInput<f32> frontInputF32;
extern const InkInput<i32> frontInputI32;
extern const InkInput<i16> frontInputI16;
extern const ShortInkInput<f32> frontShortInputF32;
extern const ShortInkInput<i32> frontShortInputI32;
extern const ShortInkInput<i16> frontShortInputI16;

}  // namespace tavorine
