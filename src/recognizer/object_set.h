// Gathers what one pipeline needs: a classifier resource, a label filter, a language, any number of lexicons and
// grammars, and whole lists of such resources. From them it makes the pipeline's recognizer and decoder, and tells both
// what leaves the set. An owner embeds it or allocates one.
#pragma once

#include "core/object/light_object.h"
#include "families/recognition_pipeline.h"
#include "linguistic/language_resource.h"
#include "recognizer/resource_list.h"
#include "resources/label_filter_resource.h"

namespace tavorine {

class ObjectSet final : public LightQueryObject {
 public:
  static const LightClassRecord record;

  /// Two optional bytes: `noIdeographicResources` and `mixedAlphabeticOnly`.
  bool init(Context&, InitCursor&);
  ~ObjectSet();
  const void* query(u32 id) const;

  /// Whether the set takes such an object. Reports nothing.
  bool accepts(Context&, Object*);
  /// All or nothing.
  bool add(Context&, Object*);
  /// Does not look into the lists.
  bool contains(Context&, const Object*);
  /// A list takes its resources with it.
  bool remove(Context&, Object*);
  /// What is held directly and in no list, then the lists.
  u32 count(Context&);
  Object* get(Context&, i32 index);

  /// Makes both parts or keeps those that still fit. `created` tells whether the recognizer is new; `reportMissing`
  /// whether a missing classifier resource is an error to report. The pipeline must end before the set.
  bool bindPipelineParts(Context&, RecognitionPipeline&, bool reportMissing, bool& created);

  Owned<CharacterRecognizer> removalObserver;
  Owned<RecognitionDecoder> linguisticCompanion;

 private:
  template <class Visit>
  bool visitMembers(Context&, Visit visit);
  bool suits(Context&, ClassifierResource*) const;
  bool addClassifier(Context&, ClassifierResource*);
  bool addFilter(Context&, LabelFilterResource*);
  bool addList(Context&, ResourceList*);
  void removeLinguisticResourceAt(Context&, u32 index);
  bool makeRecognizer(Context&);
  bool makeDecoder(Context&, RecognitionPipeline&);

  Part<HostList> nestedLists_;
  Used<ClassifierResource> heldClassifier_;
  Used<LabelFilterResource> labelFilterResource_;
  Array<Used<LabeledResource>> linguisticResources_;
  Used<SimpleResource317> simpleResource_;
  bool noIdeographicResources_ = false, mixedAlphabeticOnly_ = false;
};

/// What the query gives for id 3.
struct ObjectSetOperations {
  static constexpr u32 queryId = 3;
  i32 (*objectSetAccepts)(Context&, ObjectSet*, Object*);
  i32 (*objectSetAdd)(Context&, ObjectSet*, Object*);
  i32 (*objectSetContains)(Context&, ObjectSet*, const Object*);
  i32 (*objectSetRemove)(Context&, ObjectSet*, Object*);
  u32 (*objectSetCount)(Context&, ObjectSet*);
  Object* (*objectSetGet)(Context&, ObjectSet*, i32 index);
};

}  // namespace tavorine
