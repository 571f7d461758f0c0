// What a host's user can do about labels: list those of a resource, and edit a filter that allows or forbids texts.
#include "core/labels/label_list.h"
#include "core/labels/text_services.h"
#include "recognizer/api/call.h"
#include "recognizer/api/public_tables.h"
#include "resources/label_filter_resource.h"

namespace tavorine {

namespace {

i32 getLabelCount(u32 engine, u32 handle) {
  // Accepts an object of any class, since LabelList is an interface that different resources may
  // offer. operations answers null both for a bad handle and for an object without labels, so one
  // test covers both.
  const Call resource(engine, handle);
  const auto* labels = resource.operations<LabelList>();
  return labels ? i32(labels->getLabelCount(resource.ctx(), resource.get())) : -1;
}

i32 getLabel(u32 engine, u32 handle, u32 index, u32 encodingHandle, CallerTextBuffer* text) {
  const Call resource(engine, handle);
  const auto* labels = resource.operations<LabelList>();
  HostTextEncoding* encoding = labels ? encodingOf(resource.ctx(), encodingHandle) : nullptr;
  return encoding && isWritableRecord(resource.ctx(), text) &&
         labels->getLabel(resource.ctx(), resource.get(), encoding, index, text);
}

using ChangeAll = bool (LabelFilterResource::*)(Context&);
using ChangeText = bool (LabelFilterResource::*)(Context&, const TextCursor*);

// The method is a template argument, so each instance is a plain function with the signature that
// the table needs.
template <ChangeAll Change>
i32 changeAll(u32 engine, u32 handle) {
  const Call<LabelFilterResource> filter(engine, handle);
  return filter && filter.isFree() && (filter.get()->*Change)(filter.ctx());
}

template <ChangeText Change>
bool changeEachCluster(Context& ctx, LabelFilterResource& filter, const TextRef& text) {
  TextCursor cluster;
  if (!statics<HostTextIterator>(ctx).startCursor(ctx, &text, &cluster)) return false;
  // Ends when no cluster is left. Blank clusters are passed over, so a text of nothing else
  // succeeds without a change. If Change fails partway, nothing here takes back the clusters
  // before it.
  while (advanceGraphemeCluster(ctx, cluster) != 0) {
    if (!isBlankCluster(cluster) && !(filter.*Change)(ctx, &cluster)) return false;
  }
  return true;
}

// With EachCluster the text "ab" leads to two calls of Change, for "a" and for "b"; without it
// there is one call, for "ab".
template <ChangeText Change, bool EachCluster>
i32 changeText(u32 engine, u32 handle, const char* bytes, u32 length) {
  const Call<LabelFilterResource> filter(engine, handle);
  if (!filter || !filter.isFree()) return 0;
  Context& ctx = filter.ctx();
  OwnedText text(ctx);
  if (!statics<HostTextDecoder>(ctx).decodeCallerText(ctx, bytes, length, &text)) return 0;
  // An empty text is refused, since it would name nothing to mark or unmark.
  if (text.length == 0) return bool(ctx.fail(ErrorInvalidArgument, bytes));
  if (EachCluster) return changeEachCluster<Change>(ctx, *filter.get(), utf8Text(ctx, text));
  const TextCursor whole = wholeTextCursor(utf8Text(ctx, text));
  return (filter.get()->*Change)(ctx, &whole);
}

}  // namespace

constinit const LabelListApi labelListApi = {.getLabelCount = &getLabelCount, .getLabel = &getLabel};

// Six entries come from two templates: everything at once, each cluster of a text, or the text as
// a whole, each with a mark and an unmark form.
constinit const LabelFilterApi labelFilterApi = {
    .labelFilterOpB = &changeAll<&LabelFilterResource::unmarkAll>,
    .labelFilterOpA = &changeAll<&LabelFilterResource::markAll>,
    .labelFilterClusterOpD = &changeText<&LabelFilterResource::unmarkText, true>,
    .labelFilterClusterOpC = &changeText<&LabelFilterResource::markText, true>,
    .labelFilterTextOpD = &changeText<&LabelFilterResource::unmarkText, false>,
    .labelFilterTextOpC = &changeText<&LabelFilterResource::markText, false>,
};

}  // namespace tavorine
