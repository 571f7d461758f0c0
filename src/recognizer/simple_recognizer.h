// The simple recognizer for handwriting: one character recognizer, of whatever class the added classifier resource
// names.
#pragma once

#include "recognizer/recognizer_with_parts.h"
#include "recognizer/typed_member_list.h"

namespace tavorine {

class RecognizerB final : public RecognizerWithParts {
 public:
  static constexpr u32 typeId = TypeId::SimpleRecognizer;
  static constexpr u32 inputId = HostInkInputId;

  bool init(Context&);
  bool findProperty(Context& ctx, u32 id, const PropertyRecord** record, void** owner) {
    return findPartProperty(ctx, id, record, owner);
  }
  bool run(Context&, Progress, void* user);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Part<TypedMemberList> members_;
};

}  // namespace tavorine
