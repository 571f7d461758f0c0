/*
 * Keeps the classifier resources and the label filter that were added, and makes from them the
 * member, the character recognizer that the pipeline uses. With a binder the member has a fixed
 * class and can take several resources; without one, the single held resource names the class.
 * Attaching only stores a resource and clears memberCurrent_; isMemberCurrent then reports the
 * member as outdated until prepareMemberList has bound it again. Detaching reaches into an
 * existing member at once.
 */
#include "recognizer/typed_member_list.h"

#include <algorithm>

#include "tavorine/properties.h"

namespace tavorine {

constinit const TypedMemberList::Statics TypedMemberList::statics = {
    .isMemberCurrent = slot<&TypedMemberList::isMemberCurrent>,
    .prepareMemberList = [](Context& ctx, TypedMemberList* list, RecognitionPipeline* pipeline) -> i32 {
      return list->prepareMemberList(ctx, *pipeline);
    },
};
constinit const InterfaceEntry TypedMemberList::interfaces[] = {
    {ResourceConsumer::interfaceId, &resourceConsumer<TypedMemberList>}, {}};

bool TypedMemberList::init(Context& ctx, Class* memberClass) {
  memberClass_ = memberClass;
  if (memberClass) {
    const void* table = ctx.types->queryInterface(ctx, memberClass, ResourceBinder::interfaceId);
    // The answer may be a marker instead of a table, and the marker must not be used as a pointer.
    if (table != AnsweredWithoutTable) binder_ = static_cast<const ResourceBinder*>(table);
  }
  return true;
}

// ---- resources ----

bool TypedMemberList::acceptsResource(Context& ctx, ResourceBase* resource, ResourceListOwner*) {
  if (ctx.isInstanceOf(resource, ClassifierResource::typeId)) {
    u32 version[2] = {0x01000000, 0};
    static_cast<ClassifierResource*>(resource)->getVersionRecord(ctx, version);
    // With a binder bit 2 is asked for, otherwise bit 1: a value of 1 passes only without a
    // binder, 3 passes in both cases. The 0 set above refuses a resource that writes nothing.
    return (version[1] & (binder_ ? 2 : 1)) != 0;
  }
  return ctx.isInstanceOf(resource, LabelFilterResource::typeId) &&
         static_cast<LabelFilterResource*>(resource)->acceptsLabelSet(ctx, nullptr);
}

bool TypedMemberList::attachResource(Context& ctx, ResourceBase* resource, ResourceListOwner* owner) {
  if (ctx.isInstanceOf(resource, ClassifierResource::typeId)) {
    return attachClassifier(ctx, static_cast<ClassifierResource*>(resource), owner);
  }
  if (ctx.isInstanceOf(resource, LabelFilterResource::typeId)) {
    return attachFilter(ctx, static_cast<LabelFilterResource*>(resource), owner);
  }
  return true;
}

/// Resources of different kinds belong together when they name the same group.
bool TypedMemberList::mayStandBeside(Context& ctx, ClassifierResource* held, ClassifierResource* added) {
  // A groupWord of 0 names no group, so two zeros do not match. Without a binder the answer is
  // always no, and each new resource replaces the one before.
  return binder_ && held->getResourceKind(ctx) != added->getResourceKind(ctx) && held->groupWord != 0 &&
         held->groupWord == added->groupWord;
}

bool TypedMemberList::attachClassifier(Context& ctx, ClassifierResource* added, ResourceListOwner* owner) {
  // Asked before anything is dropped, so a refusal leaves the held resources as they were.
  if (labelFilter_ && !labelFilter_->acceptsClassifierResource(ctx, added)) return ctx.fail(ErrorNotReady, added);
  // Runs backwards because detachResource closes the gap. When B of A, B, C goes, C moves to index
  // 1, which has been visited, and A is next.
  for (u32 i = heldCount_; i-- > 0;) {
    ClassifierResource* held = heldResources_[i];
    if (mayStandBeside(ctx, held, added)) continue;
    detachResource(ctx, held, owner);
    owner->dropResource(ctx, held);
  }
  // Tested after the loop, so that a replacement still fits into a full list.
  if (heldCount_ == ResourceBinder::MaxResources) return ctx.fail(ErrorNotImplemented, added);
  heldResources_[heldCount_++] = added;
  memberCurrent_ = false;
  return true;
}

bool TypedMemberList::attachFilter(Context& ctx, LabelFilterResource* added, ResourceListOwner* owner) {
  // All held resources must agree before the old filter is let go.
  for (ClassifierResource* held : held()) {
    if (!added->acceptsClassifierResource(ctx, held)) return ctx.fail(ErrorNotReady, added);
  }
  // Adding the same filter again must not drop it.
  if (LabelFilterResource* old = labelFilter_; old && old != added) {
    detachResource(ctx, old, owner);
    owner->dropResource(ctx, old);
  }
  labelFilter_ = added;
  memberCurrent_ = false;
  return true;
}

void TypedMemberList::detachResource(Context& ctx, ResourceBase* resource, ResourceListOwner*) {
  ClassifierResource** end = heldResources_ + heldCount_;
  ClassifierResource** found = std::find(heldResources_, end, resource);
  if (found == end && resource != labelFilter_) return;
  // The reading is forgotten while the member still has the resource that it was made with.
  if (member_ && member_->pipeline) member_->pipeline->forgetReading(ctx);
  memberCurrent_ = false;
  if (found == end) {
    labelFilter_ = nullptr;
    if (member_) member_->setLabelFilter(ctx, nullptr);
    return;
  }
  std::copy(found + 1, end, found);
  // The free slot must become null, because bindMember passes all three slots whatever the count.
  // A, B, C without B is bound as A, C, null.
  heldResources_[--heldCount_] = nullptr;
  if (!member_) return;
  if (binder_) {
    // The result can be ignored here: memberCurrent_ is already false, so prepareMemberList binds
    // again before the next use.
    bindMember(ctx);
  } else {
    member_->attachClassifierResource(ctx, nullptr);
  }
}

// ---- the member ----

bool TypedMemberList::bindMember(Context& ctx) {
  return binder_->bindResources(ctx, member_.get(), heldResources_[0], heldResources_[1], heldResources_[2]) != 0;
}

TypedMemberList::State TypedMemberList::isMemberCurrent(Context& ctx) {
  if (heldCount_ == 0) {
    // Only this case sets an error; an outdated member is an ordinary answer that the caller mends
    // by preparing it.
    ctx.fail(ErrorNoTarget);
    return State::NoResource;
  }
  // The member's own filter is compared too, which notices one that was changed on the member
  // directly.
  if (!member_ || !memberCurrent_ || member_->getLabelFilter(ctx) != labelFilter_) return State::Outdated;
  if (!binder_) {
    return member_->getClassifierResource(ctx) == heldResources_[0] ? State::Current : State::Outdated;
  }
  if (binder_->boundResourceCount(ctx, member_.get()) != heldCount_) return State::Outdated;
  // The counts are equal here, so it is enough that each bound resource is also held; their order
  // does not matter.
  for (u32 i = heldCount_; i-- > 0;) {
    const auto* bound = binder_->boundResource(ctx, member_.get(), i);
    if (std::ranges::find(held(), bound) == held().end()) return State::Outdated;
  }
  return State::Current;
}

bool TypedMemberList::prepareMemberList(Context& ctx, RecognitionPipeline& pipeline) {
  if (heldCount_ == 0) return ctx.fail(ErrorNoTarget);
  pipeline.forgetReading(ctx);
  // The pipeline lets go of the member before it is changed or replaced. If a later step fails,
  // the pipeline has no recognizer and the member stays outdated.
  pipeline.attachPipelineRecognizer(nullptr);
  memberCurrent_ = false;

  u32 inkMode = 1;
  // The highest mode wins and is at least 1: modes 0 and 2 give 2.
  for (ClassifierResource* held : held()) inkMode = std::max(inkMode, held->getMemberMode(ctx));
  const PropertyRecord* setting;
  void* target;
  if (!findPipelineProperty(InkModeProperty, pipeline, &setting, &target) || !setting->set(ctx, target, &inkMode)) {
    return false;
  }

  Class* wanted = binder_ ? memberClass_ : heldResources_[0]->getClassifierClass(ctx);
  // A member of the right class is kept and only bound anew; another class needs a new object.
  if (!member_ || member_->methodTable->getClass(ctx, member_.get()) != wanted) {
    member_.reset();
    member_ = {ctx, static_cast<CharacterRecognizer*>(ctx.types->newObject(ctx, wanted))};
    if (!member_) return false;
  }
  const bool bound = binder_ ? bindMember(ctx) : member_->attachClassifierResource(ctx, heldResources_[0]);
  if (!bound || !member_->setLabelFilter(ctx, labelFilter_)) return false;
  // Attached only once resources and filter are in place, so the pipeline does not get a
  // half-bound member.
  pipeline.attachPipelineRecognizer(member_.get());
  memberCurrent_ = true;
  return true;
}

}  // namespace tavorine
