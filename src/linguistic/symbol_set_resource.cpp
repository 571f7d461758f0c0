/*
 * Lets a resource answer through another one and keeps track of such views. Each view holds a use
 * of what it wraps and joins a linked list that begins at the wrapped resource's `firstView`; the
 * destructor takes it out again. `isInUseBeyondViews` walks that list to tell uses by views from
 * others. Size and property queries go to the wrapped resource, while loading and saving are
 * refused.
 */
#include "linguistic/symbol_set_resource.h"

#include <algorithm>

namespace tavorine {

bool SymbolSetResource::init(Context& ctx, LabeledResource* wrapped) {
  if (!wrapped) return ctx.fail(ErrorInvalidArgument);
  wrapped_ = Used(ctx, wrapped);
  nextView_ = std::exchange(wrapped->firstView, this);
  leadWord = wrapped->leadWord;
  std::copy_n(wrapped->name, NameSize, name);
  resourceWord = wrapped->resourceWord;
  groupWord = wrapped->groupWord;
  return true;
}

// `wrapped_` is empty when `init` was refused. Members are destroyed after this body, so the use
// still holds while the list is walked.
SymbolSetResource::~SymbolSetResource() {
  if (!wrapped_) return;
  // A resource that was loaded again has forgotten its views.
  SymbolSetResource** link = &wrapped_->firstView;
  while (*link && *link != this) link = &(*link)->nextView_;
  if (*link) *link = nextView_;
}

// Each view accounts for one use, which the loop takes off. With 3 uses and two views that are
// themselves unused, 1 remains and the answer is yes. A view may be wrapped in turn, hence the
// recursion.
bool SymbolSetResource::isInUseBeyondViews(Context& ctx, LabeledResource& resource) {
  if (!resource.firstView) return ctx.uses->isInUse(ctx, &resource) != 0;
  i64 otherUses = resource.uses;
  for (SymbolSetResource* view = resource.firstView; view; view = view->nextView_, otherUses--) {
    if (isInUseBeyondViews(ctx, *view)) return true;
  }
  return otherUses > 0;
}

u32 SymbolSetResource::resourceMemorySize(Context& ctx) const {
  const u32 wrappedSize = wrapped_->methods().base.resourceMemorySize(ctx, wrapped_.get());
  return wrappedSize == UnknownMemorySize ? wrappedSize : wrappedSize + u32(sizeof *this);
}

bool SymbolSetResource::findProperty(Context& ctx, u32 id, const PropertyRecord** record, void** target) {
  return ctx.queries->findProperty(ctx, wrapped_.get(), id, record, target) != 0;
}

/// Answered because the parent would answer, and store a resource that nothing can load.
static constexpr Persistable refused = {
    .load = [](Context& ctx, Object* self, StreamReader*, u32) -> i32 {
      return bool(ctx.fail(ErrorInvalidOperation, self));
    },
    .version = [](Context&) -> u32 { return 0; },
    .addSerializedSize = [](Context& ctx, Object* self, u32, u32*) -> i32 {
      return bool(ctx.fail(ErrorInvalidOperation, self));
    },
    .save = [](Context& ctx, Object* self, StreamWriter*) -> i32 {
      return bool(ctx.fail(ErrorInvalidOperation, self));
    },
};

constinit const LabeledResource::Methods SymbolSetResource::table = forwardingMethods<SymbolSetResource>();
constinit const InterfaceEntry SymbolSetResource::interfaces[] = {{Persistable::interfaceId, &refused}, {}};

}  // namespace tavorine
