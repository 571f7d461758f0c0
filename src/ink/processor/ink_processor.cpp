// The life of an ink processor, and the tables through which others reach it.
#include "ink/processor/ink_processor.h"

#include "core/object/making.h"

namespace tavorine {

void InkProcessorLink::connect(InkProcessor& processor) {
  // Connecting again to the same processor must not go through disconnect(), which would drop its
  // optional filters and its replacement.
  if (processor_ == &processor) return;
  disconnect();
  // A processor has one link at most. The older link is released from its side too, so that it
  // cannot disconnect the new one later.
  if (processor.link_) processor.link_->disconnect();
  processor_ = &processor;
  processor.link_ = this;
}

void InkProcessorLink::disconnect() {
  InkProcessor* processor = std::exchange(processor_, nullptr);
  if (!processor) return;
  processor->link_ = nullptr;
  // What was set on the processor for the time of the link goes with it; the filters from init()
  // stay.
  processor->optionalFilterA_ = processor->optionalFilterB_ = nullptr;
  processor->replacement_.reset();
}

bool InkProcessor::init(Context& ctx, const Parameters& params) {
  params_ = params;
  if (params.shapeDescriptors && !shapes_.init(ctx)) return false;
  if (!filters_.reserve(ctx, params.filterCount)) return false;
  for (u32 i = 0; i < params.filterCount; i++) {
    InkFilter* pattern = params.filters ? params.filters[i] : nullptr;
    if (!isChainFilter(ctx, pattern)) return ctx.fail(ErrorArgumentMismatch, pattern);
    // The patterns are only copied from, so each processor has filters of its own. A failure half
    // way leaves those made so far in filters_.
    Owned<InkFilter> copy = createInnerObject(ctx, pattern, this);
    if (!copy) return false;
    filters_.appendReserved(std::move(copy));
  }
  record().symbolSet = params.symbolSet;
  firstSegmenter_ = {ctx, params.firstSegmenter};
  secondSegmenter_ = {ctx, params.secondSegmenter};
  return true;
}

void InkProcessor::destroy(Context& ctx) {
  // Clears the link's pointer, so that a later disconnect() does not reach into a processor that
  // is gone.
  if (link_) link_->processor_ = nullptr;
  for (InkFilter* filter : {optionalFilterA_, optionalFilterB_}) {
    if (filter) filter->reset(ctx, 0);
  }
}

void InkProcessor::setSecondSegmenter(Context& ctx, ParamGraph682* segmenter) {
  static_cast<void>(replacement_.give());
  // Only a segmenter other than the one from init() is held as a replacement; secondSegmenter_
  // itself does not change.
  if (segmenter != secondSegmenter_.get()) replacement_ = {ctx, segmenter};
}

bool InkProcessor::makeAlternateRecord(Context&) {
  hasAlternate_ = true;
  // A second call empties the alternate again. It takes over the symbol set, class model and input
  // flags, but no ink, guides or resolution.
  ProcessedInk& alternate = *alternateRecord() = {};
  alternate.symbolSet = record().symbolSet;
  alternate.classModel = record().classModel;
  alternate.inputFlags = record().inputFlags;
  return true;
}

void InkProcessor::dropAlternateRecord() {
  if (hasAlternate_) *alternateRecord() = {};
  hasAlternate_ = false;
}

void InkProcessor::swapRecords(Context&) {
  // The index goes between 0 and 1 and no ink is copied, so a second swap restores the first
  // state. Without an alternate nothing happens.
  if (hasAlternate_) current_ = 1 - current_;
}

constinit const InkProcessor::Statics InkProcessor::statics = {
    .secondSegmenter = slot<&InkProcessor::secondSegmenter>,
    .setSecondSegmenter = slot<&InkProcessor::setSecondSegmenter>,
    .optionalFilterA = slot<&InkProcessor::optionalFilterA>,
    .setOptionalFilterA = slot<&InkProcessor::setOptionalFilterA>,
    .optionalFilterB = slot<&InkProcessor::optionalFilterB>,
    .setOptionalFilterB = slot<&InkProcessor::setOptionalFilterB>,
    .stopAfterB = slot<&InkProcessor::stopAfterB>,
    .setStopAfterB = slot<&InkProcessor::setStopAfterB>,
    .attachedObject = slot<&InkProcessor::attachedObject>,
    .ideographicFlag = slot<&InkProcessor::ideographicFlag>,
    .enableProcessing = slot<&InkProcessor::enableProcessing>,
    .makeAlternateRecord = slot<&InkProcessor::makeAlternateRecord>,
    .swapRecords = slot<&InkProcessor::swapRecords>,
    .filterCount = slot<&InkProcessor::filterCount>,
    .filter = slot<&InkProcessor::filter>,
};

constinit const InterfaceEntry InkProcessor::interfaces[] = {
    {InkInputShort, &shortInput},
    {InkInputFullThree, &fullInput},
    {SingleRunInterface::interfaceId, &singleRun},
    {ProcessedInkView::Methods::interfaceId, &viewMethods},
    {WeightedTask::interfaceId, &task},
    {},
};

}  // namespace tavorine
