// Decorator: an object that holds another one of its family and answers through it, except for what it changes. Here
// is what all of them share: making, copying and storing the inner object, and table slots that hand a call on.
//
//   class MyView final : public Decorator<HypothesisModel> {
//    public:
//     static constexpr u32 typeId = ...;
//     using Decorator::init;
//     ...
//   };
//   constinit const MyView::Methods MyView::table = {
//       .object = objectMethods<MyView>(),
//       .memorySize = forwarded<&Methods::memorySize>,
//       .attach = slot<&MyView::attach>,
//   };
#pragma once

#include "core/object/making.h"
#include "core/object/stored_form.h"

namespace tavorine {

/// A nested object that will be called through the table of its family: a stream that holds another one is refused.
template <class Family, class Form>
bool storedMember(Form& form, Owned<Family>& member) {
  if constexpr (Form::reading && requires { &Family::isMember; }) {
    constexpr u32 anyObject = 3;
    Owned<Object> read;
    if (!form.object(read, anyObject)) return false;
    if (!Family::isMember(form.ctx, read.get())) return form.ctx.fail(ErrorBadFormat, read.get());
    member = Owned<Family>(form.ctx, static_cast<Family*>(read.give()));
    return true;
  } else {
    return form.object(member, Family::familyId);
  }
}

template <class Family>
class Decorator : public Family {
 public:
  static constexpr u32 wrongBlockError = ErrorNone;
  struct Parameters {
    Family* inner;  ///< taken over
  };

  /// Without an inner object: it can be loaded, and until then its forwarded operations answer 0.
  bool init(Context&) { return true; }
  bool init(Context& ctx, const Decorator& source) {
    inner_ = createInnerObject(ctx, source.inner(), const_cast<Decorator*>(&source));
    return bool(inner_);
  }
  bool init(Context& ctx, const Parameters& block) {
    inner_ = Owned<Family>(ctx, block.inner);
    return true;
  }

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    return storedMember(form, inner_);
  }

  Family* inner() const { return inner_.get(); }
  /// Hands the inner object back; the decorator is left without one.
  Owned<Family> detachInner() { return std::move(inner_); }

 protected:
  /// The body of `findProperty` for a decorator that shows the properties of its inner object.
  bool findInnerProperty(Context& ctx, u32 id, const PropertyRecord** record, void** target) {
    return inner_ && ctx.queries->findProperty(ctx, inner(), id, record, target) != 0;
  }

 private:
  Owned<Family> inner_;
};

namespace kit {

template <auto Slot>
struct ForwardedSlot {
  template <class Result, class Family, class... Arguments>
  constexpr operator TableFunction<Result, Family*, Arguments...>() const {
    return [](Context& ctx, Family* self, Arguments... arguments) -> Result {
      Family* inner = static_cast<Decorator<Family>*>(self)->inner();
      return inner ? (inner->methods().*Slot)(ctx, inner, arguments...) : Result();
    };
  }
};

template <auto Value>
struct ConstantSlot {
  template <class Result, class... Arguments>
  constexpr operator TableFunction<Result, Arguments...>() const {
    return [](Context&, Arguments...) -> Result { return Result(Value); };
  }
};

}  // namespace kit

/// For a decorator's table: the inner object's operation of that slot, with the same arguments.
template <auto Slot>
inline constexpr kit::ForwardedSlot<Slot> forwarded{};

/// For any table: an operation that does nothing and always gives this answer.
template <auto Value>
inline constexpr kit::ConstantSlot<Value> always{};
inline constexpr kit::ConstantSlot<0> ignored{};

}  // namespace tavorine
