// What a recognition hands to the host: the label store, and a mark on the classifier resource whose alphabet the
// labels index. A result that must outlive the recognition is detached: it takes over all its texts and alternatives
// and lets go of everything else.
#pragma once

#include "families/classifier_resource.h"
#include "results/store/label_store.h"

namespace tavorine {

class ScoredResultIterator;

class IterableResult final : public SharedObject {
 public:
  static constexpr u32 typeId = TypeId::Result;
  using Arguments = void(ClassifierResource* owner);
  bool init(Context&, ClassifierResource* owner);

  Part<LabelHelper627> store;
  Used<ClassifierResource> owner;  ///< empty once detached
  u8 detached = 0;
  u8 kind = 0;  ///< set by whoever asked for the result

  /// The alphabet that the labels index now; null when the resource has none.
  const HostAlphabet* alphabet() const;

  /// The second score of the best text; -1 when there is none.
  f32 firstCandidateScore(Context&);
  Owned<ScoredResultIterator> openResultIterator(Context&);
  void detachResult(Context&);

  struct Statics {
    f32 (*firstCandidateScore)(Context&, IterableResult*);
    ScoredResultIterator* (*openResultIterator)(Context&, IterableResult*);
    void (*detachResult)(Context&, IterableResult*);
  };
  static const Statics statics;
  static const InterfaceEntry interfaces[];
};

}  // namespace tavorine
