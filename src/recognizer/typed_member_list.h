// The part of a recognizer that makes its character recognizer, the member, from the classifier resources and the label
// filter that the host added. The member is either of a class that is given and binds several resources at once, or of
// the class that the one held resource names.
#pragma once

#include "families/recognition_pipeline.h"
#include "families/resource_binder.h"
#include "recognizer/resource_list_owner.h"
#include "resources/label_filter_resource.h"

namespace tavorine {

class TypedMemberList final : public Object {
 public:
  static constexpr u32 typeId = TypeId::TypedMemberList;
  using Arguments = void(Class* memberClass);  ///< null: the resource names the class

  bool init(Context&, Class* memberClass);

  // ---- resources ----

  bool acceptsResource(Context&, ResourceBase*, ResourceListOwner*);
  bool attachResource(Context&, ResourceBase*, ResourceListOwner*);
  void detachResource(Context&, ResourceBase*, ResourceListOwner*);

  // ---- the member ----

  enum class State : i32 { NoResource = -1, Outdated = 0, Current = 1 };
  /// Reports when there is no classifier resource.
  State isMemberCurrent(Context&);
  /// Makes the member or binds it anew, and attaches it to the pipeline.
  bool prepareMemberList(Context&, RecognitionPipeline&);
  /// Null before it was prepared.
  CharacterRecognizer* member() const { return member_.get(); }

  struct Statics {
    i32 (*isMemberCurrent)(Context&, TypedMemberList*);
    i32 (*prepareMemberList)(Context&, TypedMemberList*, RecognitionPipeline*);
  };
  static const Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  std::span<ClassifierResource* const> held() const { return {heldResources_, heldCount_}; }
  bool mayStandBeside(Context&, ClassifierResource* held, ClassifierResource* added);
  bool attachClassifier(Context&, ClassifierResource*, ResourceListOwner*);
  bool attachFilter(Context&, LabelFilterResource*, ResourceListOwner*);
  bool bindMember(Context&);

  Class* memberClass_ = nullptr;
  const ResourceBinder* binder_ = nullptr;  ///< of the member class
  ClassifierResource* heldResources_[ResourceBinder::MaxResources] = {};
  u32 heldCount_ = 0;
  LabelFilterResource* labelFilter_ = nullptr;
  Owned<CharacterRecognizer> member_;
  bool memberCurrent_ = true;  ///< the member has exactly what is held
};

}  // namespace tavorine
