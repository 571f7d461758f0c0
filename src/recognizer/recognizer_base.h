// The root of all recognizers that a host creates and feeds with ink. The host keeps the ink; a recognizer names the
// target that is to get it, and holds resources.
#pragma once

#include "core/object/class_kit.h"
#include "families/buffer_capacity.h"

namespace tavorine {

class RecognizerBase : public HostRecognizerRoot {
 public:
  static constexpr u32 typeId = TypeId::RecognizerBase;
  struct Methods {
    using Self = RecognizerBase;
    ObjectMethods object;
    i32 (*acceptsHostObject)(Context&, Self*, Object* input);  ///< whether it reads such input
    Class* (*recognizerClass)(Context&, Self*);                ///< the family of its targets
    i32 (*resetRecognizerInput)(Context&, Self*, i32 keep);    ///< called by the host; `keep` keeps storage
    i32 (*addResource)(Context&, Self*, Object*);
    i32 (*removeResource)(Context&, Self*, Object*);
    u32 (*resourceCount)(Context&, Self*);
    Object* (*resourceAt)(Context&, Self*, u32 index);
  };

  bool init(Context&) { return true; }

  static constexpr OwnExtension extension = {typeId, &bufferCapacityExtension};
  static const Methods table;
  static const InterfaceEntry interfaces[];
};
static_assert(offsetof(RecognizerBase::Methods, resetRecognizerInput) ==
              offsetof(HostRecognizerRoot::Methods, resetInput));

}  // namespace tavorine
