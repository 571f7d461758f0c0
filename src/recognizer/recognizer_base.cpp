/*
 * Answers the host's resource calls for any recognizer by passing them on to the operation in the
 * method table of the object's own class. The base class fills in no resource operations, so on a
 * plain base object these calls fail.
 */
#include "recognizer/recognizer_base.h"

namespace tavorine {

namespace {

/// Hands a call of the host on to the recognizer's own operation.
template <auto Operation, class Result, class... Arguments>
Result forward(Context& ctx, Object* object, Arguments... arguments) {
  auto* recognizer = static_cast<RecognizerBase*>(object);
  if (auto* operation = methodsOf(*recognizer).*Operation) return operation(ctx, recognizer, arguments...);
  ctx.fail(ErrorInvalidOperation, object);
  // The empty value is 0 or null. For a count that looks like an empty list, and just the reported
  // error tells the two apart.
  return {};
}

using Methods = RecognizerBase::Methods;
constexpr ResourceContainer container = {
    .add = &forward<&Methods::addResource, i32, Object*>,
    .remove = &forward<&Methods::removeResource, i32, Object*>,
    .count = &forward<&Methods::resourceCount, u32>,
    .get = &forward<&Methods::resourceAt, Object*, u32>,
};

}  // namespace

constinit const RecognizerBase::Methods RecognizerBase::table = {
    .object = objectMethods<RecognizerBase>(),
    .resetRecognizerInput = [](Context&, RecognizerBase*, i32) { return 1; },
};
constinit const InterfaceEntry RecognizerBase::interfaces[] = {{ResourceContainer::interfaceId, &container}, {}};

}  // namespace tavorine
