// How an engine's user writes into a recognizer and runs it.
#include <cmath>

#include "core/object/held.h"
#include "host/engine.h"
#include "host/runtime/recognizer_root.h"
#include "host/runtime/state.h"

namespace tavorine::host {

using runtime::InputRecorder;
using runtime::RecognizerRoot;

namespace {

// A null recognizer ends here as ErrorInvalidArgument; Engine::input hands one on when the object
// is of another kind. Callers have to test the pointer before they touch the recognizer's input.
RecognizerRoot* rootOf(Context& ctx, HostRecognizerRoot* recognizer) {
  return recognizer ? static_cast<RecognizerRoot*>(recognizer)
                    : static_cast<RecognizerRoot*>(ctx.fail(ErrorInvalidArgument));
}

/// Adds one entry to the recognizer's input, through the same functions that record a recognizer's input elsewhere.
template <class T, class... Parameters, class... Arguments>
bool addInput(Context& ctx, HostRecognizerRoot* recognizer,
              i32 (*InkInput<T>::*operation)(Context&, tavorine::Object*, Parameters...), Arguments... arguments) {
  RecognizerRoot* root = rootOf(ctx, recognizer);
  // The member pointer picks one function from the table for coordinate type T, and that function
  // gets the recognizer's own input as its object. A result other than 0 counts as success.
  // Parameters and Arguments are deduced apart, so an argument may still convert to what the
  // table's function takes.
  return root && (InputRecorder::inkInput<T>.*operation)(ctx, &root->input(), arguments...) != 0;
}

// The fold stops at the first number that is infinite or not a number, so a call with several bad
// ones reports a single error.
template <class... Numbers>
bool areFinite(Context& ctx, Numbers... numbers) {
  return (std::isfinite(numbers) && ...) || ctx.fail(ErrorInvalidArgument);
}

}  // namespace

// ---- input ----

bool Input::modeFlags(u32 flags) {
  RecognizerRoot* root = rootOf(ctx_, recognizer_);
  // The answer below depends on there being a recognizer and on nothing else.
  if (root) root->setModeFlags(ctx_, flags);
  return root != nullptr;
}

bool Input::inputFlags(u32 flags) {
  return addInput(ctx_, recognizer_, &InkInput<f32>::setInputValue, flags);
}

bool Input::resolution(f32 dotsPerInch) {
  // The check comes first, so a number that is not finite leaves the recognizer's input as it was.
  // The guides and alternatives below keep the same order.
  return areFinite(ctx_, dotsPerInch) && addInput(ctx_, recognizer_, &InkInput<f32>::setInputCoordinate, dotsPerInch);
}

bool Input::beginGroup(u32 kind) {
  return addInput(ctx_, recognizer_, &InkInput<f32>::beginInkGroup, kind);
}
bool Input::endGroup(u32 kind) {
  return addInput(ctx_, recognizer_, &InkInput<f32>::endInkGroup, kind);
}

bool Input::endSection() {
  RecognizerRoot* root = rootOf(ctx_, recognizer_);
  // This function lives in the table of modes, which addInput does not reach, so the root is
  // looked up by hand.
  return root && InputRecorder::modes.endSection(ctx_, &root->input()) != 0;
}

bool Input::guideByGap(f32 x, f32 top, f32 width, f32 gap) {
  return areFinite(ctx_, x, top, width, gap) &&
         addInput(ctx_, recognizer_, &InkInput<f32>::setGuideByGap, x, top, width, gap);
}

bool Input::guideByKind(u32 kind, f32 baseline, f32 third, f32 height) {
  return areFinite(ctx_, baseline, third, height) &&
         addInput(ctx_, recognizer_, &InkInput<f32>::setGuideByKind, kind, baseline, third, height);
}

bool Input::guideLines(u32 count, f32 first, f32 spacing, f32 height, f32 fourth, f32 fifth) {
  return areFinite(ctx_, first, spacing, height, fourth, fifth) &&
         addInput(ctx_, recognizer_, &InkInput<f32>::setGuideRecord, count, first, spacing, height, fourth, fifth);
}

template <class T>
bool Input::stroke(std::span<const Point<T>> points, std::optional<u32> tag) {
  // The count is passed on as an i32, hence the upper limit. An empty stroke has to be refused
  // before points[0] is used below.
  if (points.empty() || points.size() > INT32_MAX) return ctx_.fail(ErrorInvalidArgument, points.size());
  for (const Point<T>& point : points) {
    // Every point is checked before the stroke is added, so a bad last point does not leave half a
    // stroke behind. The casts let whole numbers go through the same test.
    if (!areFinite(ctx_, f64(point.x), f64(point.y))) return false;
  }
  constexpr i32 stride = sizeof(Point<T>);
  const i32 count = i32(points.size());
  // Both coordinates are read in place, each stepping over whole points. If a point is just two
  // f32, the stride is 8: x lies at bytes 0, 8, 16 and y at 4, 12, 20.
  const T *xs = &points[0].x, *ys = &points[0].y;
  // A stroke without a tag takes a function of its own, so a tag of 0 is still a tag.
  return tag ? addInput(ctx_, recognizer_, &InkInput<T>::addStrokeTagged, xs, stride, ys, stride, count, *tag)
             : addInput(ctx_, recognizer_, &InkInput<T>::addStroke, xs, stride, ys, stride, count);
}
// The template's body is in this file alone, so a further coordinate type needs a line here or its
// users will not link.
template bool Input::stroke(std::span<const Point<f32>>, std::optional<u32>);
template bool Input::stroke(std::span<const Point<i32>>, std::optional<u32>);
template bool Input::stroke(std::span<const Point<i16>>, std::optional<u32>);

bool Input::text(std::string_view utf8) {
  // Without this check the cast below would wrap: a length of 4294967297 would be passed on as 1.
  if (utf8.size() > UINT32_MAX) return ctx_.fail(ErrorInvalidArgument);
  return addInput(ctx_, recognizer_, &InkInput<f32>::addTypedText, utf8.data(), u32(utf8.size()));
}

bool Input::alternatives(std::span<const Alternative> texts, f32 x, f32 y, f32 width, f32 height) {
  if (texts.size() > UINT32_MAX) return ctx_.fail(ErrorInvalidArgument);
  return areFinite(ctx_, x, y, width, height) && addInput(ctx_, recognizer_, &InkInput<f32>::addTextAlternatives,
                                                          texts.data(), u32(texts.size()), x, y, width, height);
}

// ---- runs ----

Input Engine::input(Object& recognizer) {
  // An object of the wrong kind is not reported here. It yields an Input without a recognizer, and
  // the first call on that Input fails.
  const bool takesInput = recognizer.isA(HostRecognizerRoot::typeId);
  return {context(), takesInput ? recognizer.as<HostRecognizerRoot>() : nullptr};
}

bool Engine::run(Object& recognizer, Progress progress) {
  Context& ctx = context();
  // The callback may close the recognizer, and end both the caller's Object and itself. So we hold our own.
  const Used<tavorine::Object> running(ctx, recognizer.get());
  // An object that is gone and one that cannot run by itself both end in ErrorInvalidOperation.
  const auto* operations = running ? interfaceOf<SingleRunInterface>(ctx, running.get()) : nullptr;
  if (!operations) return ctx.fail(ErrorInvalidOperation, recognizer.handle());
  // The callback gets the address of the by-value parameter, which lives until run returns. An
  // empty Progress passes no callback.
  if (operations->run(ctx, running.get(), progress ? &passProgress : nullptr, &progress)) return true;
  // A run that fails or is stopped leaves the recognizer marked as changed, just as restart does.
  // `running` still holds the object here, even if the callback has closed the caller's.
  runtime::markChanged(ctx, running.get());
  return false;
}

bool Engine::restart(Object& recognizer) {
  if (!recognizer.isA(HostRecognizerRoot::typeId)) return context().fail(ErrorInvalidArgument, recognizer.handle());
  runtime::markChanged(context(), recognizer.get());
  return true;
}

bool Engine::clearInput(Object& recognizer, bool keepBuffers) {
  if (!recognizer.isA(HostRecognizerRoot::typeId)) return context().fail(ErrorInvalidArgument, recognizer.handle());
  return recognizer.as<RecognizerRoot>()->clearInput(context(), keepBuffers);
}

}  // namespace tavorine::host
