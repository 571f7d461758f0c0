// How a host's user tunes an ink analyzer and reads what it has found.
#include "recognizer/api/call.h"
#include "recognizer/api/public_tables.h"
#include "recognizer/ink_analyzer.h"

namespace tavorine {

namespace {

// Valid indices run from 0 to AnalysisParameterCount - 1; a failed check reports the index and
// counts as false.
bool isParameter(Context& ctx, u32 index) {
  return index < AnalysisParameterCount || ctx.fail(ErrorInvalidArgument, index);
}

// Answers -1 for a bad handle or index, which cannot be mistaken for a value set here, since
// setParameter accepts only 0 to 1.
f32 getParameter(u32 engine, u32 handle, u32 index) {
  const Call<InkAnalyzer> analyzer(engine, handle);
  return analyzer && isParameter(analyzer.ctx(), index) ? analyzer->parameter(analyzer.ctx(), index) : -1;
}

i32 setParameter(u32 engine, u32 handle, u32 index, f32 value) {
  const Call<InkAnalyzer> analyzer(engine, handle);
  if (!analyzer || !isParameter(analyzer.ctx(), index)) return 0;
  // Written as a negated range so that NaN, which fails both comparisons, is refused along with
  // -0.1 and 1.5.
  if (!(value >= 0 && value <= 1)) return bool(analyzer.ctx().fail(ErrorInvalidArgument, index));
  analyzer->setParameter(analyzer.ctx(), index, value);
  return 1;
}

// The list stays the analyzer's, so it is lent rather than handed out.
u32 getResultList(u32 engine, u32 handle) {
  const Call<InkAnalyzer> analyzer(engine, handle);
  return analyzer ? lend(analyzer.ctx(), analyzer->cachedResultList(analyzer.ctx())) : 0;
}

// Each call makes a new cursor that belongs to the user; if no handle can be made for it, handOut
// lets it end.
u32 createCursor(u32 engine, u32 handle) {
  const Call<ResultList> list(engine, handle);
  return list ? handOut(list.ctx(), create<ResultCursor>(list.ctx(), list.get())) : 0;
}

i32 cursorCopyItems(u32 engine, u32 handle, CallerItemBuffer* items) {
  const Call<ResultCursor> cursor(engine, handle);
  return cursor && cursor.isBeforeEnd() && isWritableRecord(cursor.ctx(), items) &&
         cursor->copyItems(cursor.ctx(), items);
}

}  // namespace

constinit const AnalyzerParamApi analyzerParamApi = {
    .getParameter = &getParameter,
    .setParameter = &setParameter,
    .getResultList = &getResultList,
};

constinit const ResultListApi resultListApi = {.createCursor = &createCursor};

// The first two entries accept any HostIterator, while the kind and the items need a ResultCursor.
constinit const ResultCursorApi resultCursorApi = {
    .cursorIsAtEnd = &isIteratorAtEnd<HostIterator>,
    .cursorNext = &moveIterator<HostIterator>,
    .cursorGetKind = &numberAt<&ResultCursor::recordKind>,
    .cursorCopyItems = &cursorCopyItems,
};

}  // namespace tavorine
