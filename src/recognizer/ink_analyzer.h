// `InkAnalyzer` finds strokes that strike out or scribble over others. The host gives it a model bundle and ink and
// runs it like a recognizer; or adds it to a recognizer, which then reads the ink without what is struck out. Either
// way its engine works inside the ink processor of a recognizer front, and in one at a time.
#pragma once

#include "families/front_operations.h"
#include "ink/analysis/analysis_engine.h"
#include "recognizer/recognizer_base.h"
#include "recognizer/typed_member_list.h"

namespace tavorine {

class InkAnalyzer final : public RecognizerBase {
 public:
  static constexpr u32 typeId = TypeId::InkAnalyzer;

  bool init(Context&);
  bool findProperty(Context&, u32 id, const PropertyRecord** record, void** owner);

  bool resetRecognizerInput(Context&, i32 keep);
  bool addResource(Context&, Object*);
  bool removeResource(Context&, Object*);
  u32 resourceCount(Context& ctx) { return owner_->count(ctx); }
  ResourceBase* resourceAt(Context& ctx, u32 index) { return owner_->get(ctx, index); }

  /// Ink that was added since the last run is refused: the host must start again.
  bool runInkAnalyzer(Context&, Progress, void* user);

  /// Index and value are in range.
  f32 parameter(Context& ctx, u32 index) const { return engine_->getAnalysisParameter(ctx, index); }
  void setParameter(Context&, u32 index, f32 value);

  /// It leaves the processor that it was in, and forgets what it found there.
  bool attachToProcessor(Context&, InkProcessor*);
  /// The same list until the next run.
  ResultList* cachedResultList(Context&);
  void detachFromProcessor(Context&) { engine_->link().disconnect(); }

  static const AnalyzerOperations::Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool startAgain(Context&);
  bool takeInk(Context&, bool isNewMember);

  // The front borrows from the resources, so it ends first.
  Owned<AnalysisEngine> engine_;
  Used<ResultList> resultList_;
  Part<ResourceListOwner> owner_;
  Part<TypedMemberList> frontMembers_;
  LightPart<RecognitionPipeline> pipeline_;
};

using InkAnalyzerStatics = AnalyzerOperations::Statics;

}  // namespace tavorine
