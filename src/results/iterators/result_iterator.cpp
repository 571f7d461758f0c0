/*
 * Binds an iterator to the store it reads and, where there is one, to the result that owns the
 * store. Subclasses call `init` first and then check the source for their own needs.
 */
#include "results/iterators/result_iterator.h"

namespace tavorine {

// The root cannot be stepped; subclasses bring their own `isAtEnd` and `next`.
constinit const ResultIterator::Methods ResultIterator::table = {
    .object = objectMethods<ResultIterator>(), .isAtEnd = nullptr, .next = nullptr};
constinit const InterfaceEntry ResultIterator::interfaces[] = {{HostIteratorInterfaceId, nullptr}, {}};

bool ResultIterator::init(Context& ctx, Object* source) {
  if (!source) return true;
  if (ctx.isInstanceOf(source, IterableResult::typeId)) {
    result_ = Used(ctx, static_cast<IterableResult*>(source));
    store_ = result_->store.get();
  } else if (ctx.isInstanceOf(source, LabelHelper627::typeId)) {
    // A bare store gets no mark, so whoever passes it must keep it alive.
    store_ = static_cast<LabelHelper627*>(source);
  } else if (ctx.isInstanceOf(source, ResultIterator::typeId)) {
    const auto* iterator = static_cast<ResultIterator*>(source);
    // The child takes its own mark on the result, so it does not lean on the parent iterator for
    // that.
    result_ = Used(ctx, iterator->result_.get());
    store_ = iterator->store_;
  } else {
    return ctx.fail(ErrorInvalidArgument, source);
  }
  return true;
}

const HostAlphabet* ResultIterator::alphabet() const {
  // The result is asked first, since until it is detached its labels index the owner's alphabet.
  if (result_) return result_->alphabet();
  return store_ ? store_->symbolSet.get() : nullptr;
}

}  // namespace tavorine
