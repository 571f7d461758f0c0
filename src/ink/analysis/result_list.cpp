/*
 * Findings are copied into a list, and a cursor steps through that list for the host. The host
 * asks `isAtEnd` before it reads, since the readers count on a record being there, and then calls
 * `next`.
 */
#include "ink/analysis/result_list.h"

namespace tavorine {

constinit const InterfaceEntry ResultList::interfaces[] = {{TypeId::AnalysisListApi, nullptr}, {}};

bool ResultList::appendCopy(Context& ctx, const AnalysisResult& source) {
  AnalysisResult copy = {.kind = source.kind, .score = source.score};
  return copy.items.assign(ctx, source.items.all()) && records_.append(ctx, std::move(copy));
}

constinit const ResultCursor::Methods ResultCursor::table = {
    .base = {.object = objectMethods<ResultCursor>(),
             .isAtEnd = slot<&ResultCursor::isAtEnd>,
             .next = slot<&ResultCursor::next>},
    .recordKind = slot<&ResultCursor::recordKind>,
    .copyItems = slot<&ResultCursor::copyItems>,
    .recordScore = slot<&ResultCursor::recordScore>,
};
constinit const InterfaceEntry ResultCursor::interfaces[] = {
    {HostIteratorInterfaceId, nullptr}, {TypeId::AnalysisCursorApi, nullptr}, {}};

bool ResultCursor::init(Context& ctx, ResultList* list) {
  if (!ctx.isInstanceOf(list, ResultList::typeId)) return ctx.fail(ErrorArgumentMismatch, list);
  list_ = Used(ctx, list);
  return true;
}

bool ResultCursor::next(Context&) {
  // May go past the end, where `isAtEnd` stays true.
  index_++;
  return true;
}

bool ResultCursor::copyItems(Context& ctx, CallerItemBuffer* buffer) const {
  const Array<ResultItem>& items = record().items;
  // A count of 0 only asks for the size, and the pointer is not looked at. With room for 3 of 5
  // items, 3 are copied and the count becomes 5, by which the caller sees that some are missing.
  if (buffer->count != 0) {
    const u32 count = std::min(buffer->count, items.count());
    if (!buffer->items || !ctx.isWritable(buffer->items, u64(count) * sizeof(ResultItem))) {
      return ctx.fail(ErrorBadBuffer, buffer->items);
    }
    std::copy_n(items.data(), count, buffer->items);
  }
  buffer->count = items.count();
  return true;
}

}  // namespace tavorine
